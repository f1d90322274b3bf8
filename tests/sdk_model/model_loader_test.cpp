#include "sdk_model/model_loader.h"

#include <gmock/gmock.h>

#include <iterator>

#include "base/allocations.h"
#include "base/logged.h"
#include "cv_face.h"
#include "sdk_model/packages.h"

using protector::WriteTar;

namespace {

struct FakeNetwork : protector::CaffeModel {
  bool Init(protector::TarModelResource&, const std::string& name, cv_model_net_config_t config) override {
    if (name == "worse") throw 7;
    key = package_name + "_" + name;
    threads = config.option ? config.option->thread_count : 0;
    return name != "bad";
  }
  std::string key;
  uint32_t threads = 0;
};

struct Reading {
  size_t stop_after;
  std::string text{};
  size_t calls = 0;
};

bool Collect(const std::string&, std::istream& in, void* context) {
  auto* reading = static_cast<Reading*>(context);
  in.seekg(0, std::ios::end);  // readers may move about
  in.seekg(1, std::ios::beg);
  reading->text.append(std::istreambuf_iterator<char>(in), {});
  return ++reading->calls < reading->stop_after;
}

}  // namespace

TEST(ReadParameterEntry, HandsOverTheFilesInOrder) {
  kv_model::ModelMeta meta;
  AddEntry(&meta, "two", kv_model::CUSTOM, {"a", "b"});
  AddEntry(&meta, "none", kv_model::CUSTOM, {});
  AddEntry(&meta, "missing", kv_model::CUSTOM, {"a", "nowhere"});
  AddEntry(&meta, "network", kv_model::CAFFE, {"a"});
  meta.add_model_file()->set_name("typeless");
  const auto loader = Open(WriteTar({{"meta.conf", ToBytes(meta)}, {"a", ToBytes("-1")}, {"b", ToBytes("-2")}}));
  ASSERT_TRUE(loader);

  const struct {
    const char* name;
    size_t stop_after;
    bool result;
    const char* text;
  } cases[] = {
      {"two", 99, true, "12"},    {"two", 1, false, "1"},      {"none", 99, true, ""},    {"missing", 99, false, "1"},
      {"network", 99, false, ""}, {"typeless", 99, false, ""}, {"nobody", 99, false, ""},
  };
  for (const auto& row : cases) {
    Reading reading{row.stop_after};
    EXPECT_EQ(ReadParameterEntry(*loader, row.name, Collect, &reading), row.result) << row.name;
    EXPECT_EQ(reading.text, row.text) << row.name;
  }
  EXPECT_FALSE(ReadParameterEntry(static_cast<protector::ModelLoader*>(nullptr), "two", Collect, nullptr));
}

TEST(ModelLoader, MakesNetworksOfTheConfiguredKind) {
  constexpr int kKey = 77;
  protector::ModelKindRegistry::Instance().Register(kKey, [] { return new FakeNetwork; });
  kv_model::ModelMeta meta;
  meta.set_name("P");
  AddEntry(&meta, "net", kv_model::CUSTOM, {});  // settings and a network may share a name
  for (const char* name : {"net", "other", "bad", "worse"}) AddEntry(&meta, name, kv_model::CAFFE, {});
  const auto loader = Open(WriteTar({{"meta.conf", ToBytes(meta)}}));
  ASSERT_TRUE(loader);

  {
    cv_model_net_option_t local{};
    local.thread_count = 3;
    EXPECT_EQ(cv_common_set_model_config(loader.get(), nullptr, {kKey, nullptr}), CV_OK);
    EXPECT_EQ(cv_common_set_model_config(loader.get(), "net", {kKey, &local}), CV_OK);
    EXPECT_EQ(cv_common_set_model_config(loader.get(), "nobody", {kKey, nullptr}), CV_E_INVALID_ARGUMENT);
    EXPECT_EQ(cv_common_set_model_config(nullptr, "net", {kKey, nullptr}), CV_E_INVALID_ARGUMENT);
  }
  const auto net = Load<FakeNetwork>(*loader, "net"), other = Load<FakeNetwork>(*loader, "other");
  ASSERT_TRUE(net && other);
  EXPECT_EQ(net->key, "P_net");
  EXPECT_EQ(net->threads, 3u);
  EXPECT_EQ(other->threads, 0u);
  EXPECT_THROW(net->GetOutput(false), kvsdk::core::unimplement);

  testing::internal::CaptureStderr();
  for (const char* name : {"bad", "worse", "nobody"}) EXPECT_FALSE(loader->LoadByName(name)) << name;
  EXPECT_EQ(cv_common_set_model_config(loader.get(), "net", {12345, nullptr}), CV_OK);
  EXPECT_FALSE(loader->LoadByName("net"));
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "[sdk_common] load model failed:bad\n[sdk_common] load model failed:worse\n"
            "[sdk_common] load model failed:net\n");
  EXPECT_EQ(LoggedBy([&] { loader->LoadByName("bad"); }), "[sdk_common] load model failed:bad");
}

TEST(ModelLoader, RefusesWhatIsMissing) {
  protector::ModelLoader* loader = nullptr;
  const uint8_t byte = 0;
  EXPECT_EQ(cv_common_load_model(nullptr, &loader), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_load_model("x", nullptr), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_load_model_from_buffer(nullptr, nullptr, &loader), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_load_model_from_buffer(&byte, &byte, &loader), CV_E_INVALID_ARGUMENT);
  for (const char* path : {"no/such/file", "/", "/dev/null"}) {
    EXPECT_EQ(cv_common_load_model(path, &loader), CV_E_MODEL_FAILED) << path;
    EXPECT_FALSE(loader);
  }
  EXPECT_EQ(LoggedBy([&] { cv_common_load_model("no/such/file", &loader); }),
            "[sdk_common] load package failed: it cannot be opened");
  cv_common_unload_model(nullptr);
  cv_common_model_get_name(nullptr, nullptr);
}

TEST(ModelLoader, SaysWhenThereIsNoMemory) {
  kv_model::ModelMeta meta;
  AddEntry(&meta, "norm", kv_model::NORM, {});
  const protector::Bytes package = protector::WriteZip(WriteTar({{"meta.conf", ToBytes(meta)}}));
  testing::internal::CaptureStderr();
  int code = CV_E_OUT_OF_MEMORY, left = 0;
  for (; code == CV_E_OUT_OF_MEMORY; ++left) {
    allocations.left = left;
    const auto loader = Open(package, &code);
    allocations.left = -1;
  }
  testing::internal::GetCapturedStderr();
  EXPECT_EQ(code, CV_OK);
  EXPECT_GT(left, 5);
}
