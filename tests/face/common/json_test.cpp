#include "face/common/json.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <climits>
#include <clocale>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

using namespace kvsdk;
using testing::ElementsAre;

namespace {

std::optional<Json> Parse(const char* text) {
  std::istringstream in(text);
  return Json::Parse(in);
}

}  // namespace

TEST(Json, WrongKindsReadAsNothing) {
  const Json value =
      *Parse(R"({"text": "7", "number": -2.9, "huge": 1e20, "yes": true, "list": [1, "b"], "null": null})");
  EXPECT_EQ(value["text"].Integer(), 0);
  EXPECT_EQ(value["number"].Integer(), -2);
  EXPECT_EQ(value["huge"].Integer(), INT_MAX);
  EXPECT_EQ(value["number"].Text(), "");
  EXPECT_FALSE(value["number"].Bool());
  EXPECT_TRUE(value["yes"].Bool());
  EXPECT_EQ(value["list"][0].Number(), 1);
  for (const Json& null : {value["none"], value["null"], value["text"]["key"], value["list"]["key"], value["list"][2],
                           value[size_t{0}], Json()["key"]["key"]})
    EXPECT_TRUE(null.IsNull());

  for (const char* broken : {"", "{", "{} 1", "{} // comment", "nan"}) EXPECT_FALSE(Parse(broken)) << broken;
  EXPECT_TRUE(Parse("[1]\n"));
}

TEST(Json, NumbersDoNotGoByTheLocale) {
  // The decimal point of Pashto has two bytes. The C library reads a locale from a file: here six texts and characters
  // behind the places where they begin.
  constexpr uint32_t kHead[] = {0x20031114, 6, 32, 35, 38, 40, 44, 48};
  constexpr char kValues[] = "\xD9\xAB\0\xD9\xAC\0\3\0k\6\0\0l\6\0\0UTF-8";
  const std::string folder = testing::TempDir() + "locale" + std::to_string(getpid());
  std::filesystem::create_directories(folder + "/pashto");
  std::ofstream(folder + "/pashto/LC_NUMERIC", std::ios::binary)
      .write(reinterpret_cast<const char*>(kHead), sizeof kHead)
      .write(kValues, sizeof kValues);
  setenv("LOCPATH", folder.c_str(), 1);
  EXPECT_TRUE(std::setlocale(LC_NUMERIC, "pashto"));
  EXPECT_STREQ(std::localeconv()->decimal_point, "\xD9\xAB");
  const std::optional<Json> value = Parse("[-1.25e1]");
  std::setlocale(LC_NUMERIC, "C");
  unsetenv("LOCPATH");
  std::filesystem::remove_all(folder);
  ASSERT_TRUE(value);
  EXPECT_EQ((*value)[0].Number(), -12.5);
}

namespace {

struct Settings {
  bool flag = true;
  int count = 5;
  float low = 0, high = 0;
  std::array<float, 3> mean{9, 9, 9};
  std::vector<std::vector<int>> sizes{{1}};
  std::vector<std::string> names;
};

constexpr JsonField<Settings> kFields[] = {
    {"flag", IfSameKind<&Settings::flag>},
    {"count", IfPresent<&Settings::count>},
    {"high", Always<&Settings::high>},
    {"low", PresentOr<&Settings::low, &Settings::high>},
    {"mean", Always<&Settings::mean>},
    {"sizes", Always<&Settings::sizes>},
    {"names", [](const Json& value, Settings& settings) { return AppendTexts(value, &settings.names); }},
};

}  // namespace

TEST(Json, TableFillsARecord) {
  Settings settings;
  EXPECT_TRUE(ReadFields(*Parse(R"({"flag": 0, "count": "x", "high": 0.5, "mean": [1, 2, 3, 4],
                                    "sizes": [[2.7], 3, []], "names": ["a", 1]})"),
                         kFields, settings));
  EXPECT_TRUE(settings.flag);
  EXPECT_EQ(settings.count, 0);
  EXPECT_EQ(settings.low, 0.5f);
  EXPECT_THAT(settings.mean, ElementsAre(1, 2, 3));
  EXPECT_THAT(settings.sizes, ElementsAre(std::vector{2}, std::vector<int>(), std::vector<int>()));
  EXPECT_THAT(settings.names, ElementsAre("a", ""));

  Settings defaults;
  EXPECT_FALSE(ReadFields(*Parse("[]"), kFields, defaults)) << "names are neither a text nor a list";
  EXPECT_EQ(defaults.count, 5);
  EXPECT_THAT(defaults.mean, ElementsAre(9, 9, 9));
  EXPECT_THAT(defaults.sizes, ElementsAre());
}
