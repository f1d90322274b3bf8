#include "sdk_model/model_loader.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <new>
#include <streambuf>

#include "base/android_log.h"
#include "sdk_model/caffe_model_hardcode.h"
#include "sdk_model/caffe_model_vrk.h"
#include "sdk_model/caffe_model_vrk3.h"
#include "sdk_model/package.h"
#include "sdk_model/value_models.h"

namespace protector {
namespace {

// Codes of a load.
constexpr int kNoMemory = -3, kBadPackage = -8;

template <class Open>
int Load(Open open) {
  const auto fail = [](const char* reason, int code) {
    base::PrintModelFailure("[sdk_common] load package failed: %s", reason);
    return code;
  };
  try {
    open();
    return 0;
  } catch (const PackageError& error) {
    return fail(error.what(), kBadPackage);
  } catch (const std::bad_alloc&) {
    return fail("out of memory", kNoMemory);
  }
}

Bytes ReadFile(const char* path) {
  const std::unique_ptr<FILE, int (*)(FILE*)> file(std::fopen(path, "rb"), std::fclose);
  if (!file) throw PackageError{"it cannot be opened"};
  Bytes bytes;
  uint8_t piece[65536];
  while (const size_t size = std::fread(piece, 1, sizeof(piece), file.get())) {
    bytes.insert(bytes.end(), piece, piece + size);
    if (bytes.size() > kMaxPackageBytes) throw PackageError{"it is too large"};
  }
  if (std::ferror(file.get())) throw PackageError{"it cannot be read"};
  return bytes;
}

// A network for the given engine, or for the first one that is there and whose form the package has. The networks
// compiled to code are only for entries that bring none of their own.
CaffeModel* CreateNetwork(const TarModelResource& resource, const kv_model::ModelFile& entry, uint32_t engine) {
  constexpr struct {
    uint32_t engine;
    const char* file;
  } kForms[] = {{KV_LAYERS, "/rel.prototxt.bin"}, {KV_COMPILED_GRAPH, "/model.vncr"}};
  ModelKindRegistry& registry = ModelKindRegistry::Instance();
  const auto has = [&](const auto& form) { return entry.file_size() && resource.FindFile(entry.file(0) + form.file); };
  if (engine == KV_HARDCODE && std::ranges::any_of(kForms, has)) engine = 0;
  if (engine) return registry.Create(static_cast<int>(engine));
  for (const auto& form : kForms)
    if (has(form))
      if (CaffeModel* model = registry.Create(static_cast<int>(form.engine))) return model;
  return nullptr;
}

template <class ValueModel>
std::unique_ptr<Model> Make(const TarModelResource& resource, const kv_model::ModelFile& entry) {
  auto model = std::make_unique<ValueModel>();
  return model->Init(resource, entry) ? std::move(model) : nullptr;
}

std::unique_ptr<Model> MakeNetwork(TarModelResource& resource, const kv_model::ModelFile& entry,
                                   cv_model_net_config_t config) {
  std::unique_ptr<CaffeModel> model(CreateNetwork(resource, entry, config.engine));
  if (!model) return nullptr;
  model->package_name = resource.meta().name();
  return model->Init(resource, entry.name(), config) ? std::move(model) : nullptr;
}

// A stream over bytes that somebody else keeps.
class ViewBuffer : public std::streambuf {
 public:
  explicit ViewBuffer(ByteView bytes) {
    char* begin = const_cast<char*>(reinterpret_cast<const char*>(bytes.data()));
    setg(begin, begin, begin + bytes.size());
  }

 protected:
  pos_type seekoff(off_type offset, std::ios_base::seekdir from, std::ios_base::openmode) override {
    const char* base = from == std::ios_base::beg ? eback() : from == std::ios_base::cur ? gptr() : egptr();
    return seekpos(base - eback() + offset, std::ios_base::in);
  }
  pos_type seekpos(pos_type position, std::ios_base::openmode) override {
    if (position < 0 || position > egptr() - eback()) return pos_type(off_type(-1));
    setg(eback(), eback() + position, egptr());
    return position;
  }
};

}  // namespace

ModelLoader::ModelLoader() : resource_(std::make_unique<TarModelResource>()) {}
ModelLoader::~ModelLoader() = default;

int ModelLoader::LoadFile(const char* path) {
  return Load([&] { resource_ = std::make_unique<TarModelResource>(ReadFile(path)); });
}

int ModelLoader::LoadBuffer(const void* begin, const void* end) {
  return Load([&] {
    const auto *first = static_cast<const uint8_t*>(begin), *last = static_cast<const uint8_t*>(end);
    if (last <= first || static_cast<size_t>(last - first) > kMaxPackageBytes) throw PackageError{"wrong size"};
    resource_ = std::make_unique<TarModelResource>(Bytes(first, last));
  });
}

int ModelLoader::SetNetConfig(const std::string& name, const cv_model_net_config_t& config) {
  bool found = name.empty();
  for (const auto& entry : resource_->meta().model_file()) {
    if (!name.empty() && entry.name() != name) continue;
    NetConfig& stored = configs_[entry.name()];
    stored.engine = config.engine;
    stored.option = config.option ? std::optional(*config.option) : std::nullopt;
    found = true;
  }
  return found ? 0 : -1;
}

Model* ModelLoader::LoadByName(const std::string& name) {
  const kv_model::ModelFile* entry = resource_->FindEntry(name, false);
  if (!entry) return nullptr;  // components ask for optional entries this way
  std::unique_ptr<Model> model;
  try {
    if (entry->type() == kv_model::PCA) {
      model = Make<PCAModel>(*resource_, *entry);
    } else if (entry->type() == kv_model::SVM) {
      model = Make<SVMModel>(*resource_, *entry);
    } else if (entry->type() == kv_model::NORM) {
      model = Make<NormModel>(*resource_, *entry);
    } else {
      const NetConfig& config = configs_[name];
      model = MakeNetwork(*resource_, *entry, {config.engine, config.option ? &*config.option : nullptr});
    }
  } catch (const std::bad_alloc&) {
    throw;         // no fault of the package
  } catch (...) {  // engines throw what they like
  }
  if (!model) LogFailure("load model", name);
  return model.release();
}

uint32_t ModelLoader::MajorVersion() const { return resource_->meta().version().major_number(); }
uint32_t ModelLoader::MinorVersion() const { return resource_->meta().version().minor_number(); }
const std::string& ModelLoader::ModelName() const { return resource_->meta().name(); }

std::vector<std::string> ModelLoader::NamesOfType(int type) const {
  std::vector<std::string> names;
  for (const auto& entry : resource_->meta().model_file())
    if (entry.has_type() && entry.type() == type) names.push_back(entry.name());
  return names;
}

ModelKindRegistry& ModelKindRegistry::Instance() {
  static auto& registry = *new ModelKindRegistry;
  return registry;
}

ModelKindRegistry::ModelKindRegistry() {
  creators_[KV_HARDCODE] = [] { return new CaffeModelHardCode; };
  creators_[KV_LAYERS] = [] { return new CaffeModelVRK; };
  creators_[KV_COMPILED_GRAPH] = [] { return new CaffeModelVRK3; };
}

void ModelKindRegistry::Register(int key, std::function<CaffeModel*()> creator) {
  const std::scoped_lock lock(mutex_);
  creators_[key] = std::move(creator);
}

CaffeModel* ModelKindRegistry::Create(int key) {
  const std::scoped_lock lock(mutex_);
  const auto creator = creators_.find(key);
  return creator == creators_.end() ? nullptr : creator->second();
}

}  // namespace protector

bool ReadParameterEntry(protector::ModelLoader& loader, const std::string& name, ParameterReader reader,
                        void* context) {
  const protector::TarModelResource& resource = loader.resource();
  const kv_model::ModelFile* entry = resource.FindEntry(name, true);
  if (!entry) return false;
  for (const std::string& file : entry->file()) {
    const protector::ByteView* bytes = resource.FindFile(file);
    if (!bytes) return false;
    protector::ViewBuffer buffer(*bytes);
    std::istream in(&buffer);
    if (!reader(file, in, context)) return false;
  }
  return true;
}

namespace {

template <class Open>
int OpenLoader(protector::ModelLoader** out, Open open) {
  *out = nullptr;
  std::unique_ptr<protector::ModelLoader> loader;
  int code = protector::Load([&] { loader = std::make_unique<protector::ModelLoader>(); });
  if (code == 0) code = open(*loader);
  if (code == 0) *out = loader.release();
  return code;
}

}  // namespace

int cv_common_load_model(const char* path, protector::ModelLoader** out) {
  if (!path || !out) return -1;
  return OpenLoader(out, [&](protector::ModelLoader& loader) { return loader.LoadFile(path); });
}

int cv_common_load_model_from_buffer(const void* begin, const void* end, protector::ModelLoader** out) {
  if (!begin || !end || !out) return -1;
  return OpenLoader(out,
                    [&](protector::ModelLoader& loader) { return end > begin ? loader.LoadBuffer(begin, end) : -1; });
}

int cv_common_set_model_config(protector::ModelLoader* loader, const char* name, cv_model_net_config_t config) {
  return loader ? loader->SetNetConfig(name ? name : "", config) : -1;
}

void cv_common_unload_model(protector::ModelLoader* loader) { delete loader; }

void cv_common_model_get_name(protector::ModelLoader* loader, char* name) {
  if (loader && name) std::strcpy(name, loader->ModelName().c_str());
}
