// Builds model packages.
#include <algorithm>
#include <bit>
#include <cstring>
#include <filesystem>
#include <sstream>

#include "face/common/json.h"
#include "sdk_model/model_loader.h"
#include "sdk_model/package.h"
#include "tools/command.h"

namespace {

constexpr char kHelp[] = R"(usage: kvpack [--zip] [--seal] SPEC.json OUT

Builds the model package OUT: compressed with --zip, enciphered with --seal. SPEC.json describes it, with paths that are
relative to it:

{"name": "M_Test_Vostrel", "version": [1, 2], "models": [
  {"name": "parameters", "type": "custom", "files": ["parameters.json"]},
  {"name": "rpn", "type": "caffe", "dir": "rpn", "outputs": ["bbox", "score"], "keep": []},
  {"name": "pca", "type": "pca", "mean": [1, 2], "projection": [[1, 0, 2], [0, 1, 3]]},
  {"name": "svm", "type": "svm", "files": ["svm.txt"]},
  {"name": "normal", "type": "norm", "src": [0.2, 0.4, 0.8], "dst": [0, 0.5, 1]}]}

custom  settings, handed to the component that asks for them
caffe   a network: "dir" holds model.vncr, made by vrk3_compiler, or rel.prototxt.bin with model.bin, or both forms.
        "outputs" are those that a run returns, in this order; without them the network decides.
        "keep" names blobs that a run must leave readable; model.vncr says so itself.
pca     subtracts the mean and multiplies with the projection, which has a row for each value of the mean
svm     a text file of libsvm
norm    maps scores "src", which increase, to "dst"
)";

using kvsdk::Json;
using protector::Bytes;
using Path = std::filesystem::path;

[[noreturn]] void Fail(const std::string& reason) { throw std::runtime_error(reason); }

std::string Text(const Json& object, const char* key) {
  if (!object[key].IsText()) Fail("\"" + std::string(key) + "\" has to be a text");
  return object[key].Text();
}

// A list of texts or numbers, which the description calls `name`.
template <class T>
std::vector<T> Items(const Json& list, const char* name) {
  constexpr bool kTexts = std::is_same_v<T, std::string>;
  bool good = list.IsList();
  for (size_t i = 0; i < list.size(); ++i) good &= kTexts ? list[i].IsText() : list[i].IsNumber();
  if (!good) Fail("\"" + std::string(name) + "\" has to be a list of " + (kTexts ? "texts" : "numbers"));
  std::vector<T> items;
  Convert(list, &items);
  return items;
}

// The first 12 bytes of a SHA-256 digest: equal payloads get equal nonces, different ones different nonces.
std::array<uint8_t, 12> Nonce(Bytes message) {
  constexpr uint32_t kRound[64] = {
      0x428a2f98, 0x71374491, 0xb5c0fbcf, 0xe9b5dba5, 0x3956c25b, 0x59f111f1, 0x923f82a4, 0xab1c5ed5,
      0xd807aa98, 0x12835b01, 0x243185be, 0x550c7dc3, 0x72be5d74, 0x80deb1fe, 0x9bdc06a7, 0xc19bf174,
      0xe49b69c1, 0xefbe4786, 0x0fc19dc6, 0x240ca1cc, 0x2de92c6f, 0x4a7484aa, 0x5cb0a9dc, 0x76f988da,
      0x983e5152, 0xa831c66d, 0xb00327c8, 0xbf597fc7, 0xc6e00bf3, 0xd5a79147, 0x06ca6351, 0x14292967,
      0x27b70a85, 0x2e1b2138, 0x4d2c6dfc, 0x53380d13, 0x650a7354, 0x766a0abb, 0x81c2c92e, 0x92722c85,
      0xa2bfe8a1, 0xa81a664b, 0xc24b8b70, 0xc76c51a3, 0xd192e819, 0xd6990624, 0xf40e3585, 0x106aa070,
      0x19a4c116, 0x1e376c08, 0x2748774c, 0x34b0bcb5, 0x391c0cb3, 0x4ed8aa4a, 0x5b9cca4f, 0x682e6ff3,
      0x748f82ee, 0x78a5636f, 0x84c87814, 0x8cc70208, 0x90befffa, 0xa4506ceb, 0xbef9a3f7, 0xc67178f2};
  const uint64_t bits = __builtin_bswap64(uint64_t{message.size()} * 8);
  message.push_back(0x80);
  message.resize((message.size() + 8 + 63) / 64 * 64);
  std::memcpy(&message[message.size() - 8], &bits, 8);

  std::array<uint32_t, 8> hash = {0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a,
                                  0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19};
  for (size_t at = 0; at < message.size(); at += 64) {
    uint32_t w[64];
    std::memcpy(w, &message[at], 64);
    for (int i = 0; i < 16; ++i) w[i] = __builtin_bswap32(w[i]);
    for (int i = 16; i < 64; ++i)
      w[i] = w[i - 16] + w[i - 7] + (std::rotr(w[i - 15], 7) ^ std::rotr(w[i - 15], 18) ^ (w[i - 15] >> 3)) +
             (std::rotr(w[i - 2], 17) ^ std::rotr(w[i - 2], 19) ^ (w[i - 2] >> 10));
    auto [a, b, c, d, e, f, g, h] = hash;
    for (int i = 0; i < 64; ++i) {
      const uint32_t t1 =
          h + (std::rotr(e, 6) ^ std::rotr(e, 11) ^ std::rotr(e, 25)) + ((e & f) ^ (~e & g)) + kRound[i] + w[i];
      const uint32_t t2 = (std::rotr(a, 2) ^ std::rotr(a, 13) ^ std::rotr(a, 22)) + ((a & b) ^ (a & c) ^ (b & c));
      h = g, g = f, f = e, e = d + t1, d = c, c = b, b = a, a = t1 + t2;
    }
    const uint32_t sums[8] = {a, b, c, d, e, f, g, h};
    for (int i = 0; i < 8; ++i) hash[i] += sums[i];
  }
  std::array<uint8_t, 12> nonce;
  for (int i = 0; i < 3; ++i) {
    const uint32_t word = __builtin_bswap32(hash[i]);
    std::memcpy(&nonce[4 * i], &word, 4);
  }
  return nonce;
}

void AddRow(const std::vector<float>& row, kv_model::Matrix* matrix) {
  if (matrix->rows() && matrix->cols() != row.size()) Fail("rows of different lengths");
  matrix->set_rows(matrix->rows() + 1);
  matrix->set_cols(static_cast<uint32_t>(row.size()));
  matrix->mutable_data()->Add(row.begin(), row.end());
}

template <class Message>
Bytes Serialize(const Message& message) {
  const std::string text = message.SerializeAsString();
  return Bytes(text.begin(), text.end());
}

// Adds one model to the description and its files to the list.
void AddModel(const Json& model, const Path& folder, kv_model::ModelFile* entry,
              std::vector<protector::PackageFile>* files) {
  const std::string name = entry->name(), type = Text(model, "type");
  const auto add = [&](const std::string& file, Bytes data) {
    for (const auto& other : *files)
      if (other.name == name + "/" + file) Fail("two files are called " + other.name);
    files->push_back({name + "/" + file, std::move(data)});
  };
  if (type == "custom" || type == "svm") {
    entry->set_type(type == "svm" ? kv_model::SVM : kv_model::CUSTOM);
    for (const std::string& file : Items<std::string>(model["files"], "files")) {
      add(Path(file).filename().string(), tools::ReadFile(folder / file));
      entry->add_file(files->back().name);
    }
  } else if (type == "caffe") {
    entry->set_type(kv_model::CAFFE);
    entry->add_file(name);
    const Path network = folder / Text(model, "dir");
    const size_t before = files->size();
    for (const char* form : {"rel.prototxt.bin", "model.bin", "model.vncr"})
      if (exists(network / form)) add(form, tools::ReadFile(network / form));
    if (files->size() == before) Fail("no network in " + network.string());
    const auto blobs = [&model](const char* key) {
      return model[key].IsNull() ? std::vector<std::string>() : Items<std::string>(model[key], key);
    };
    for (const std::string& blob : blobs("outputs")) entry->mutable_caffe_param()->add_output_name(blob);
    for (const std::string& blob : blobs("keep")) entry->mutable_caffe_param()->add_keep_blob(blob);
  } else if (type == "pca") {
    entry->set_type(kv_model::PCA);
    entry->add_file(name + "/pca.bin");
    kv_model::PCAParam param;
    AddRow(Items<float>(model["mean"], "mean"), param.mutable_mean());
    if (!model["projection"].IsList()) Fail("\"projection\" has to be a list of rows");
    for (size_t i = 0; i < model["projection"].size(); ++i)
      AddRow(Items<float>(model["projection"][i], "projection"), param.mutable_projection());
    add("pca.bin", Serialize(param));
  } else if (type == "norm") {
    entry->set_type(kv_model::NORM);
    const auto src = Items<float>(model["src"], "src"), dst = Items<float>(model["dst"], "dst");
    entry->mutable_normalization_param()->mutable_threshold_src()->Add(src.begin(), src.end());
    entry->mutable_normalization_param()->mutable_threshold_dst()->Add(dst.begin(), dst.end());
  } else {
    Fail("unknown type " + type);
  }
}

Bytes Pack(const Path& description, bool zip, bool seal) {
  const Bytes text = tools::ReadFile(description);
  std::istringstream in(std::string(text.begin(), text.end()));
  std::string error;
  const auto spec = Json::Parse(in, &error);
  if (!spec) Fail(description.string() + ": " + error);
  kv_model::ModelMeta meta;
  meta.set_name(Text(*spec, "name"));
  const auto version = Items<int>((*spec)["version"], "version");
  if (version.size() != 2 || std::ranges::min(version) < 0) Fail("\"version\" has to be two numbers");
  meta.mutable_version()->set_major_number(static_cast<uint32_t>(version[0]));
  meta.mutable_version()->set_minor_number(static_cast<uint32_t>(version[1]));

  std::vector<protector::PackageFile> files(1);
  const Json models = (*spec)["models"];
  if (!models.IsList()) Fail("\"models\" has to be a list");
  for (size_t i = 0; i < models.size(); ++i) {
    kv_model::ModelFile* entry = meta.add_model_file();
    entry->set_name(Text(models[i], "name"));
    try {
      AddModel(models[i], description.parent_path(), entry, &files);
    } catch (const std::runtime_error& failure) {
      Fail(entry->name() + ": " + failure.what());
    }
  }
  files[0] = {"meta.conf", Serialize(meta)};

  Bytes package = protector::WriteTar(files);
  if (zip) package = protector::WriteZip(package);
  if (seal) package = protector::WriteEnvelope(package, Nonce(package));
  return package;
}

// Whether the library opens the package and makes all its models. It tells what it cannot. Networks in a form for
// another engine are not tried.
bool Loads(const Bytes& package) {
  protector::ModelLoader loader;
  if (loader.LoadBuffer(package.data(), package.data() + package.size()) != 0) return false;
  loader.SetNetConfig("", {KV_COMPILED_GRAPH, nullptr});
  return std::ranges::all_of(loader.resource().meta().model_file(), [&](const kv_model::ModelFile& entry) {
    if (entry.type() == kv_model::CUSTOM) return true;
    if (entry.type() == kv_model::CAFFE && !loader.resource().FindFile(entry.name() + "/model.vncr")) return true;
    return std::unique_ptr<protector::Model>(loader.LoadByName(entry.name())) != nullptr;
  });
}

}  // namespace

int main(int argc, char** argv) {
  std::vector<std::string> arguments(argv + 1, argv + argc);
  if (arguments == std::vector<std::string>{"--help"}) return std::fputs(kHelp, stdout) < 0;
  const bool zip = std::erase(arguments, "--zip") > 0, seal = std::erase(arguments, "--seal") > 0;
  if (arguments.size() != 2) {
    std::fputs("usage: kvpack [--zip] [--seal] SPEC.json OUT; --help describes SPEC.json\n", stderr);
    return 1;
  }
  return tools::Run("kvpack", [&] {
    const Bytes package = Pack(arguments[0], zip, seal);
    if (!Loads(package)) return 1;
    tools::WriteFile(arguments[1], package);
    return 0;
  });
}
