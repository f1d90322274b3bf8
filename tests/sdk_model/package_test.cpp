#include "sdk_model/package.h"

#include <gmock/gmock.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "sdk_model/packages.h"

using protector::Bytes;
using testing::ElementsAre;

namespace {

// Name "T", version 1.2, the settings "param" in "p.json" and a network "n".
const Bytes kMeta = {0x0A, 0x01, 0x54, 0x12, 0x04, 0x08, 0x01, 0x10, 0x02, 0x1A, 0x11, 0x0A,
                     0x05, 0x70, 0x61, 0x72, 0x61, 0x6D, 0x10, 0x01, 0x1A, 0x06, 0x70, 0x2E,
                     0x6A, 0x73, 0x6F, 0x6E, 0x1A, 0x05, 0x0A, 0x01, 0x6E, 0x10, 0x02};

const std::string kLongFolder(90, 'a'), kLongName = kLongFolder + "/" + std::string(90, 'b');

// The same package, made by the system's own program, with one more file.
std::unique_ptr<protector::ModelLoader> OpenTarOfTheSystem(const std::string& format = "ustar") {
  const auto folder = std::filesystem::temp_directory_path() / ("cvface-tar-" + std::to_string(getpid()));
  std::filesystem::create_directories(folder / kLongFolder);
  std::ofstream(folder / kLongName) << "long";
  std::ofstream(folder / "meta.conf").write(reinterpret_cast<const char*>(kMeta.data()), std::ssize(kMeta));
  std::ofstream(folder / "p.json") << "{}";
  const std::string tar = folder.string() + ".tar";
  EXPECT_EQ(std::system(("tar --format=" + format + " -cf " + tar + " -C " + folder.string() + " .").c_str()), 0);
  protector::ModelLoader* loader = nullptr;
  cv_common_load_model(tar.c_str(), &loader);
  std::filesystem::remove_all(folder);
  std::filesystem::remove(tar);
  return std::unique_ptr<protector::ModelLoader>(loader);
}

// A zip with its content as it is, and behind the entry's name a field that nobody needs.
Bytes WithoutCompression(const Bytes& zip, const Bytes& content) {
  const size_t local = 30 + 11, central = 46 + 11, end = 22;  // the entry is called "package.tar"
  Bytes stored(zip.begin(), zip.begin() + local);
  stored[28] = 4;
  stored.resize(local + 4);
  stored.insert(stored.end(), content.begin(), content.end());
  const auto directory = static_cast<uint32_t>(stored.size()), size = static_cast<uint32_t>(content.size());
  stored.insert(stored.end(), zip.end() - central - end, zip.end());
  for (const size_t method : {size_t{8}, directory + size_t{10}}) {
    stored[method] = 0;
    std::memcpy(&stored[method + 10], &size, 4);
  }
  std::memcpy(&stored[directory + central + 16], &directory, 4);
  return stored;
}

}  // namespace

TEST(Package, EveryWrappingHoldsTheSame) {
  const Bytes tar = protector::WriteTar({{"meta.conf", kMeta}, {"p.json", ToBytes("{}")}});
  const Bytes zip = protector::WriteZip(tar), stored = WithoutCompression(zip, tar);
  const std::unique_ptr<protector::ModelLoader> loaders[] = {Open(tar),
                                                             Open(zip),
                                                             Open(stored),
                                                             Open(protector::WriteEnvelope(tar, {1, 2, 3})),
                                                             Open(protector::WriteEnvelope(zip, {})),
                                                             OpenTarOfTheSystem()};
  for (const auto& loader : loaders) {
    ASSERT_TRUE(loader);
    char name[256];
    cv_common_model_get_name(loader.get(), name);
    EXPECT_STREQ(name, "T");
    EXPECT_EQ(loader->MajorVersion(), 1u);
    EXPECT_EQ(loader->MinorVersion(), 2u);
    EXPECT_THAT(loader->NamesOfType(kv_model::CUSTOM), ElementsAre("param"));
    std::string text;
    const auto read = [](const std::string& file, std::istream& in, void* context) {
      return file == "p.json" && in >> *static_cast<std::string*>(context);
    };
    EXPECT_TRUE(ReadParameterEntry(*loader, "param", read, &text));
    EXPECT_EQ(text, "{}");
  }
  Bytes damaged = stored;
  damaged[damaged.size() / 2] ^= 1;
  EXPECT_FALSE(Open(damaged));
}

TEST(Package, JoinsTheTwoPartsOfALongName) {
  const auto loader = OpenTarOfTheSystem();
  ASSERT_TRUE(loader);
  const protector::ByteView* file = loader->resource().FindFile(kLongName);
  ASSERT_TRUE(file);
  EXPECT_EQ(Bytes(file->begin(), file->end()), ToBytes("long"));
  EXPECT_FALSE(OpenTarOfTheSystem("gnu")) << "a dialect that has files for long names";
}

TEST(Package, TellsFilesFromOtherEntries) {
  for (const auto& [type, is_file] : {std::pair{'0', true}, {'\0', true}, {'7', true}, {'5', false}, {'x', false}}) {
    Bytes tar = protector::WriteTar({{"a", ToBytes("1")}, {"meta.conf", kMeta}});
    tar[156] = type;
    char* const checksum = reinterpret_cast<char*>(&tar[148]);
    std::snprintf(checksum, 7, "%06lo", std::strtol(checksum, nullptr, 8) + type - '0');
    EXPECT_EQ(protector::TarModelResource(tar).FindFile("a") != nullptr, is_file) << type;
  }
}

TEST(Package, SealsWithTheStandardCipher) {
  Bytes expected = {'K',  'V',  'E',  'F',  1, 0, 0, 0, 0, 0, 0, 0,   // version, key id
                    0xC2, 0x41, 0x24, 0x35, 3, 0, 0, 0, 0, 0, 0, 0};  // CRC, length
  expected.resize(40);
  for (uint8_t byte : {0x1D, 0xDE, 0x93}) expected.push_back(byte);
  EXPECT_EQ(protector::WriteEnvelope(ToBytes("abc"), {}), expected);
  const Bytes zeros =
      protector::WriteEnvelope(Bytes(67), {});  // the key stream itself, with 3 bytes of its second block
  EXPECT_EQ(Bytes(zeros.end() - 3, zeros.end()), (Bytes{0x58, 0xAE, 0x0C}));
}

TEST(Package, TheFirstOfTwoEqualNamesCounts) {
  const protector::TarModelResource resource(
      protector::WriteTar({{"./a", ToBytes("first")}, {"a", ToBytes("second")}, {"meta.conf", kMeta}}));
  const protector::ByteView* file = resource.FindFile("a");
  ASSERT_TRUE(file);
  EXPECT_EQ(Bytes(file->begin(), file->end()), ToBytes("first"));
  EXPECT_FALSE(resource.FindFile("./a"));
}
