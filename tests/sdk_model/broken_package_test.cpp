// A package is a stranger's file. Whatever is in it, opening it ends with a code and one line on standard error, and
// takes memory in proportion to its size.
#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>
#include <random>

#include "base/allocations.h"
#include "cv_face.h"
#include "sdk_model/packages.h"
#include "sdk_model/value_models.h"

namespace {

using protector::Bytes;

// One model of every kind that needs no engine.
std::vector<protector::PackageFile> Files() {
  // The parts fit together, as CutAnywhere expects the whole to open: mean and projection are both
  // 1 by 1, and the two lines under SV match total_sv 2 and nr_sv 1 1. The norm entry names no
  // file, since its table stands in meta.conf.
  kv_model::ModelMeta meta;
  meta.set_name("T");
  meta.mutable_version()->set_major_number(1);
  AddEntry(&meta, "param", kv_model::CUSTOM, {"p.json"});
  AddEntry(&meta, "pca", kv_model::PCA, {"pca.bin"});
  AddEntry(&meta, "svm", kv_model::SVM, {"svm.txt"});
  auto* table = AddEntry(&meta, "norm", kv_model::NORM, {})->mutable_normalization_param();
  table->add_threshold_src(0.5f);
  table->add_threshold_dst(1);
  kv_model::PCAParam pca;
  pca.mutable_mean()->set_rows(1);
  pca.mutable_mean()->set_cols(1);
  pca.mutable_mean()->add_data(1);
  *pca.mutable_projection() = pca.mean();
  return {{"meta.conf", ToBytes(meta)},
          {"p.json", ToBytes("{}")},
          {"pca.bin", ToBytes(pca.SerializeAsString())},
          {"svm.txt", ToBytes("svm_type c_svc\nkernel_type rbf\ngamma 0.5\nnr_class 2\ntotal_sv 2\nrho 0.5\n"
                              "label 4 9\nnr_sv 1 1\nSV\n1 1:1 2:1\n-1 2:2\n")}};
}

// Opens the package and uses everything in it. Returns whether it opened.
bool Use(const Bytes& package) {
  int code;
  testing::internal::CaptureStderr();
  const auto loader = Open(package, &code);
  const std::string log = testing::internal::GetCapturedStderr();
  EXPECT_EQ(code, loader ? CV_OK : CV_E_MODEL_FAILED);
  EXPECT_EQ(std::ranges::count(log, '\n'), loader ? 0 : 1) << log;
  if (!loader) return false;
  // From here on the output is captured and dropped: a package that opens may still hold models
  // that do not load. For those the pointer is null, and so are the casts, so nothing is run.
  testing::internal::CaptureStderr();
  const auto read = [](const std::string&, std::istream& in, void*) {
    return std::distance(std::istreambuf_iterator<char>(in), {}) >= 0;
  };
  for (int type = 1; type <= 5; ++type)
    for (const std::string& name : loader->NamesOfType(type)) {
      ReadParameterEntry(*loader, name, read, nullptr);
      const std::unique_ptr<protector::Model> model(loader->LoadByName(name));
      float score = 0.7f;
      if (const auto* pca = dynamic_cast<protector::PCAModel*>(model.get())) pca->Project({1});
      if (const auto* svm = dynamic_cast<protector::SVMModel*>(model.get())) svm->Predict({1, 2});
      if (const auto* norm = dynamic_cast<protector::NormModel*>(model.get())) norm->Run(score);
    }
  testing::internal::GetCapturedStderr();
  return true;
}

Bytes First(const Bytes& bytes, size_t size) { return {bytes.begin(), bytes.begin() + static_cast<ptrdiff_t>(size)}; }

constexpr size_t kMuch = 1 << 20;

}  // namespace

TEST(BrokenPackage, CutAnywhere) {
  const Bytes tar = protector::WriteTar(Files()), zip = protector::WriteZip(tar);
  for (const Bytes& whole : {zip, protector::WriteEnvelope(zip, {})}) {
    EXPECT_TRUE(Use(whole));
    // Tries every length up to 64 and then each seventh. The full length is left out, since it has
    // to open.
    for (size_t size = 1; size < whole.size(); size += size < 64 ? 1 : 7) EXPECT_FALSE(Use(First(whole, size))) << size;
  }
  for (size_t size = 1; size < tar.size(); size += 101) Use(First(tar, size));  // the end may be missing
}

TEST(BrokenPackage, AnyByteChanged) {
  std::mt19937 random(1);
  const auto files = Files();
  const Bytes tar = protector::WriteTar(files), zip = protector::WriteZip(tar);
  allocations.largest = 0;
  const Bytes sealed = protector::WriteEnvelope(zip, {});
  for (size_t i = 0; i < sealed.size(); i += 3) {
    Bytes changed = sealed;
    // 1 to 255, never 0, so the xor always alters the byte. In the rounds below the new byte may
    // equal the old one, or the damage may go unnoticed, so there only the checks inside Use
    // count.
    changed[i] ^= static_cast<uint8_t>(1 + random() % 255);
    EXPECT_FALSE(Use(changed)) << i;
  }
  for (int round = 0; round < 1000; ++round) {
    Bytes flat = round % 2 ? tar : zip;
    flat[random() % flat.size()] = static_cast<uint8_t>(random());
    Use(flat);
    auto changed = files;  // damage that no checksum shows
    Bytes& data = changed[random() % changed.size()].data;
    // Writes to one, two or three places: the condition draws anew on each pass, and holds for i =
    // 0 whatever is drawn. Each file needs content, or the remainder by data.size() is undefined.
    for (size_t i = 0; i <= random() % 3; ++i) data[random() % data.size()] = static_cast<uint8_t>(random());
    Use(protector::WriteTar(changed));
  }
  EXPECT_LT(allocations.largest, kMuch);
}

TEST(BrokenPackage, NamesAndNesting) {
  kv_model::ModelMeta meta;
  AddEntry(&meta, "a\nb\x1b[2J", kv_model::CAFFE, {"../../etc/passwd"});
  const auto loader = Open(protector::WriteTar({{"meta.conf", ToBytes(meta)}}));
  ASSERT_TRUE(loader);
  testing::internal::CaptureStderr();
  EXPECT_FALSE(loader->LoadByName("a\nb\x1b[2J"));
  // The newline and the escape character are each shown as ?, which keeps the message on one line.
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "[sdk_common] load model failed:a?b?[2J\n");

  // Callers give the package's name 256 bytes.
  for (const auto& [name, opens] :
       {std::pair(std::string(255, 'x'), true), {std::string(256, 'x'), false}, {std::string("a\0b", 3), false}}) {
    // 255 characters and the closing zero fill the 256 bytes. The third name is built with an
    // explicit length, or it would end at its inner zero.
    meta.set_name(name);
    EXPECT_EQ(Use(protector::WriteTar({{"meta.conf", ToBytes(meta)}})), opens) << name;
  }

  // The byte 15 << 3 | 3 opens a protobuf group as field 15, and none is ever closed, so the
  // nesting is 524288 deep.
  const Bytes unknown_groups(1 << 19, 15 << 3 | 3);  // each inside the one before
  EXPECT_FALSE(Use(protector::WriteTar({{"meta.conf", unknown_groups}})));
}

TEST(BrokenPackage, LyingSizes) {
  const Bytes tar = protector::WriteTar(Files()), zip = protector::WriteZip(tar);
  const auto with = [](Bytes bytes, size_t at, std::initializer_list<uint8_t> value) {
    std::copy(value.begin(), value.end(), bytes.begin() + static_cast<ptrdiff_t>(at));
    return bytes;
  };
  // Counts back from the end: 22 bytes of end record, 46 of fixed directory header and 11 of the
  // entry's name. This holds for a zip of one entry without a comment. In that header the packed
  // size is at 20, the full size at 24 and the place of the entry at 42, lowest byte first.
  const size_t directory = zip.size() - 22 - 46 - 11;
  const Bytes cases[] = {
      with(zip, directory + 24, {0, 0, 0, 0x40}),           // a gibibyte of content
      with(zip, directory + 20, {0xff, 0xff, 0xff, 0xff}),  // packed size
      with(zip, directory + 42, {0xff, 0xff, 0xff, 0xff}),  // place of the entry
      with(protector::WriteEnvelope(tar, {}), 16, {0, 0, 0, 0, 0, 0, 0, 0x80}),
      protector::WriteEnvelope(protector::WriteEnvelope(tar, {}), {}),
      protector::WriteZip(zip),
      protector::WriteZip(Bytes(4 << 20)),  // shrinks to a thousandth
  };
  // Reset only after the cases are built, since the source of the last one alone takes 4 MiB, four
  // times kMuch.
  allocations.largest = 0;
  for (const Bytes& package : cases) EXPECT_FALSE(Use(package));
  EXPECT_LT(allocations.largest, kMuch);
}
