// Builds model packages.
#include <algorithm>
#include <filesystem>
#include <sstream>

#include "base/sha256.h"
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
caffe   a network. "dir" holds it in one of two forms, or in both; the library then takes the first.
        - For the layer engine: the description rel.prototxt.bin and the weights model.bin, two messages of the type
          NetParameter. Weights go by layer name, so a description with "blobs" serves as both files.
          protoc makes them from a text.
        - For the runtime: model.vncr, made by vrk3_compiler.
        Without "dir" it stands for the network PACKAGE_MODEL, by the two names, that is compiled into the library.
        "outputs" are those that a run returns, in this order. Without them the layer engine goes by their names, the
        runtime by the order in model.vncr.
        "keep" names blobs that a run must leave readable; model.vncr says so itself. The layer engine reuses memory
        only when "keep" names a blob, and needs many times as much otherwise: name an output there.
pca     subtracts the mean and multiplies with the projection, which has a row for each value of the mean
svm     a text file of libsvm
norm    maps scores "src", which increase, to "dst"

docs/own-package.md makes a package for each engine, step by step, and tells what to look at when one does not load.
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
std::array<uint8_t, 12> Nonce(const Bytes& payload) {
  uint8_t digest[base::kSha256Bytes];
  base::Sha256(payload.data(), payload.size(), digest);
  std::array<uint8_t, 12> nonce;
  std::copy_n(digest, nonce.size(), nonce.begin());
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
    if (!model["dir"].IsNull()) {
      entry->add_file(name);
      const Path network = folder / Text(model, "dir");
      const size_t before = files->size();
      for (const char* form : {"rel.prototxt.bin", "model.bin", "model.vncr"})
        if (exists(network / form)) add(form, tools::ReadFile(network / form));
      if (files->size() == before) Fail("no network in " + network.string());
    }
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

bool Loads(protector::ModelLoader& loader, const std::string& name) {
  return std::unique_ptr<protector::Model>(loader.LoadByName(name)) != nullptr;
}

// Whether every form that a network has loads, each on its own engine.
bool NetworkLoads(protector::ModelLoader& loader, const std::string& name) {
  const auto has = [&](const char* file) { return loader.resource().FindFile(name + "/" + file) != nullptr; };
  const auto loads_on = [&](uint32_t engine) {
    cv_model_net_option_t option = {};
    option.conv_algorithm_mode = 1;  // nothing is timed
    loader.SetNetConfig(name, {engine, &option});
    return Loads(loader, name);
  };
  if ((has("rel.prototxt.bin") || has("model.bin")) && !loads_on(KV_LAYERS)) return false;
  return !has("model.vncr") || loads_on(KV_COMPILED_GRAPH);
}

// Whether the library opens the package and makes all its models. It tells what it cannot.
bool Loads(const Bytes& package) {
  protector::ModelLoader loader;
  if (loader.LoadBuffer(package.data(), package.data() + package.size()) != 0) return false;
  return std::ranges::all_of(loader.resource().meta().model_file(), [&](const kv_model::ModelFile& entry) {
    if (entry.type() == kv_model::CUSTOM) return true;
    return entry.type() == kv_model::CAFFE ? NetworkLoads(loader, entry.name()) : Loads(loader, entry.name());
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
