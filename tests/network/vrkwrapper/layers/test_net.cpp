/*
 * Turns a network written as a text into a loaded net for the layer tests, and catches the
 * engine's log. Load hands the text to the engine directly or as a message; for a message the text
 * is parsed, encoded field by field with the numbers in caffe.proto, and read back by protobuf.
 * Loading, reshaping and running go through Succeeds, which turns the engine's exceptions into
 * false. A net has to be loaded before it is filled, run or read. The schema has a relative path,
 * so the tests must start in the root of the sources.
 */
#include "network/vrkwrapper/layers/test_net.h"

#include <gtest/gtest.h>

#include <bit>
#include <fstream>
#include <map>
#include <sstream>

#include "base/android_log.h"
#include "network/vrkwrapper/messages.h"

namespace qmt::vrkwrapper {
namespace {

// The lite runtime of protobuf reads no texts and knows no names of fields, so the tests read the schema themselves.
// Messages and enumerations go by their last name.
struct Schema {
  struct Field {
    std::string type;
    uint32_t number;
  };
  std::map<std::string, std::map<std::string, Field>> fields;  // by message and name
  std::map<std::string, int> values;                           // by "Message.Enumeration.NAME"

  Schema() {
    std::ifstream file("src/network/vrkwrapper/caffe.proto");
    std::vector<std::string> scopes = {""};
    for (std::string line; std::getline(file, line);) {
      // Words are split at blanks. A field such as "optional int32 axis = 1;" has its "=" fourth
      // and its number fifth, an enumeration value has the "=" second. std::stoi stops at the
      // semicolon.
      std::string word[5];
      std::istringstream(line) >> word[0] >> word[1] >> word[2] >> word[3] >> word[4];
      if (word[0] == "message") scopes.push_back(word[1]);
      if (word[0] == "enum") scopes.push_back(scopes.back() + "." + word[1]);
      // A message written as {} on one line has no closing line of its own, so its scope ends at
      // once.
      if (word[0] == "}" || word[2] == "{}") scopes.pop_back();
      // Outside of any scope a line such as syntax = "proto2"; has the same form, and std::stoi
      // would throw on it.
      if (word[1] == "=" && scopes.size() > 1) values[scopes.back() + "." + word[0]] = std::stoi(word[2]);
      if (word[3] == "=") fields[scopes.back()][word[2]] = {word[1], static_cast<uint32_t>(std::stoi(word[4]))};
    }
  }
};

// Seven bits go into a byte, the lowest first, and the high bit says that more follow. 300 gives
// 0xAC, 0x02; 0 still gives one byte.
std::string Varint(uint64_t number) {
  std::string bytes;
  for (; number > 127; number >>= 7) bytes += static_cast<char>(number | 128);
  return bytes + static_cast<char>(number);
}

std::string Encode(const Schema& schema, const std::string& message, const PrototxtBlock& block);

std::string Encode(const Schema& schema, const std::string& message, const Schema::Field& field,
                   const PrototxtValue& value) {
  // A key is the field number times 8 plus the wire type: 0 for a varint, 2 for a length with
  // bytes, 5 for four raw bytes.
  const auto varint = [&](int64_t number) { return Varint(field.number * 8) + Varint(number); };
  const auto nested = [&](const std::string& bytes) {
    return Varint(field.number * 8 + 2) + Varint(bytes.size()) + bytes;
  };
  if (value.block()) return nested(Encode(schema, field.type, *value.block()));
  // The declared type decides before the look of the value: a string field keeps 5 as a text, and
  // a float field gets four bytes even for a whole number.
  if (field.type == "string") return nested(*value.text());
  if (float number; field.type == "float" && value.asFloat(&number))
    return Varint(field.number * 8 + 5) + std::string(std::bit_cast<std::array<char, 4>>(number).data(), 4);
  if (bool flag; value.asBool(&flag)) return varint(flag);
  if (long number; value.asInt64(&number)) return varint(number);
  const auto named = schema.values.find(message + "." + field.type + "." + *value.text());
  // A name that is no enumeration value of this message leaves no bytes, so the field stays unset.
  return named == schema.values.end() ? "" : varint(named->second);
}

std::string Encode(const Schema& schema, const std::string& message, const PrototxtBlock& block) {
  std::string bytes;
  // A message without fields has no entry in the map, and at() below would throw.
  if (!schema.fields.contains(message)) return bytes;
  for (const auto& [key, values] : block.entries)
    if (const auto field = schema.fields.at(message).find(key); field != schema.fields.at(message).end())
      for (const PrototxtValue& value : values) bytes += Encode(schema, message, field->second, value);
  return bytes;
}

PrototxtBlock Parsed(const std::string& text) {
  PrototxtBlock root;
  MemoryInputStream stream(text);
  EXPECT_TRUE(PrototxtReader::Parse(&root, &stream)) << text;
  return root;
}

bool InitFromMessage(NetModel& model, const std::string& text, const WeightsMap& weights) {
  caffe::NetParameter values;
  for (const auto& [name, floats] : weights) {
    caffe::LayerParameter* layer = values.add_layer();
    layer->set_name(name);
    layer->add_blobs()->mutable_data()->Add(floats.begin(), floats.end());
  }
  return model.InitFromCaffe(MessageOf(text), values);
}

}  // namespace

bool InitFromText(NetModel& model, const std::string& text, const WeightsMap& weights) {
  PrototxtBlock root;
  MemoryInputStream stream(text);
  return PrototxtReader::Parse(&root, &stream) && model.InitFromText(PrototxtNode(&root), weights);
}

caffe::NetParameter MessageOf(const std::string& text) {
  static const Schema schema;
  caffe::NetParameter message;
  // The partial parse accepts a text that leaves out required fields.
  EXPECT_TRUE(message.ParsePartialFromString(Encode(schema, "NetParameter", Parsed(text))));
  return message;
}

EngineLog::EngineLog() {
  static FILE* const nowhere = std::fopen("/dev/null", "w");
  // standard_error_ was initialised before this body runs, so it holds the old stream for the
  // destructor. The replacement is opened once and shared by later logs.
  stderr = nowhere;
  base::SetAndroidLogListener([this](int, const char*, const char* line) { text_ += std::string(line) + "\n"; });
}

EngineLog::~EngineLog() {
  // The listener holds the address of this object, so it has to go before the object does.
  base::SetAndroidLogListener(nullptr);
  stderr = standard_error_;
}

int EngineLog::status() const {
  const std::string_view failed = "vrk check failed, ";
  const size_t at = text_.find(failed);
  return at == std::string::npos ? 0 : std::stoi(text_.substr(at + failed.size()));
}

std::string Input(const std::string& name, const std::array<int64_t, 4>& nchw) {
  std::string text = "input: " + name + " input_shape {";
  for (int64_t extent : nchw) text += " dim: " + std::to_string(extent);
  return text + " }\n";
}

TestNet::TestNet(uint32_t element_type) : model({.element_type = element_type}) { model.SetConvAlgorithmMode(1); }

bool TestNet::Load(const std::string& text, const WeightsMap& weights, Form form) {
  const auto init = form == Form::kText ? InitFromText : InitFromMessage;
  // The chain stops at the first failure, so no net is built on a model that did not load.
  return Succeeds([&] { return init(model, text, weights) && net.init(model) && net.reshape(); });
}

bool TestNet::Reshape(const std::string& input, const std::array<int64_t, 4>& nchw) {
  return Succeeds([&] {
    SetShape(input, nchw);
    return net.reshape();
  });
}

bool TestNet::Run() {
  return Succeeds([&] {
    net.forward();
    return true;
  });
}

bool TestNet::Run(const std::string& start, const std::string& end) {
  return Succeeds([&] {
    net.forwardFromTo(start, end);
    return true;
  });
}

void TestNet::SetShape(const std::string& name, const std::array<int64_t, 4>& nchw) {
  // reshape4D takes the width first, the reverse of nchw.
  net.getTensorByName(name)->reshape4D(nchw[3], nchw[2], nchw[1], nchw[0]);
}

void TestNet::Set(const std::string& name, const Floats& values) {
  Tensor& tensor = *net.getTensorByName(name);
  // The call below passes a bare pointer, so a list that is too short has to be caught here.
  ASSERT_EQ(values.size(), tensor.count) << name;
  tensor.setFloatMemoryData(values.data());
}

Blob TestNet::Get(const std::string& name) const {
  const Tensor& tensor = *net.getTensorByName(name);
  Blob blob = {.nchw = {tensor.batch(), tensor.channels(), tensor.height(), tensor.width()},
               .values = Floats(tensor.count)};
  tensor.getFloatMemoryData(blob.values.data());
  return blob;
}

}  // namespace qmt::vrkwrapper
