#include "face/attribute/extractors.h"

#include <gmock/gmock.h>

#include <cmath>
#include <sstream>

#include "face/attribute/attribute_package.h"

using posesdk::AttributeTable;
using testing::FloatNear;
using testing::Pointwise;

namespace {

kvsdk::Json Parse(const std::string& text) {
  std::istringstream in(text);
  return kvsdk::Json::Parse(in).value();
}

AttributeTable Table(const std::vector<Category>& categories,
                     AttributeTable::Calculators known = AttributeTable::kAll) {
  AttributeTable table;
  table.Read(Parse(CategoriesText(categories)), known);
  return table;
}

}  // namespace

TEST(Extractors, TurnSlicesIntoValues) {
  const float third = std::log(0.3f), half = std::log(0.55f), rest = std::log(0.05f);
  const struct {
    const char* calculator;
    int first, last;
    std::vector<float> feature, expected;
  } cases[] = {
      {"", 1, 2, {1, 2, 3, 4}, {2, 3}},
      {"unknown", 3, 2, {}, {}},
      {"age", 1, 3, {9, 10, 10, 10, 9}, {29.499f}},
      {"age", -5, -6, {}, {-0.501f}},
      {"normalize", 0, 1, {0, std::log(3.f)}, {0.25f, 0.75f}},
      {"normalize", 0, 1, {-200, -200}, {0.5f, 0.5f}},
      {"normalize", 1, 0, {}, {}},
      {"smile", 0, 4, {0, 0, 0, 0, 3}, {0.833925f}},
      {"smile", 0, 4, {0, 0, 2, 0, 3}, {0.1f}},
      {"smile", 0, 4, {100, 0, 0, 0, 103}, {0.952574f}},
      {"smile", 0, 4, {rest, third, rest, rest, half}, {0.55f}},  // the second class does not contradict
      {"smile", 0, 4, {half, third, rest, rest, rest}, {0.05f}},
  };
  for (const auto& [calculator, first, last, feature, expected] : cases) {
    AttributeTable table = Table({{.name = "c", .first = first, .last = last, .calculator = calculator}});
    ASSERT_TRUE(table.Examine()) << calculator;
    EXPECT_THAT(table.Extract(feature.data())[0], Pointwise(FloatNear(1e-5f), expected)) << calculator;
  }
  const float feature[] = {1, 2};
  const AttributeTable plain =
      Table({{.name = "c", .first = 0, .last = 1, .calculator = "normalize"}}, AttributeTable::kAgeOnly);
  EXPECT_THAT(plain.Extract(feature)[0], testing::ElementsAre(1, 2));
}

TEST(Extractors, BeautyTakesTheTableOfThePerson) {
  const Category beauty = {.name = "attractive", .first = 0, .last = 2, .calculator = "attractive"};
  const kvsdk::Json tables = Parse(R"({"male":[0,10,20,30,40,50,60,70,80,90,99],
      "female":[1,11,21,31,41,51,61,71,81,91,99], "child":[2,12,22,32,42,52,62,72,82,92,99]})");
  const auto load = [&](AttributeTable& table) {
    dynamic_cast<posesdk::AttributeExtractorBeauty&>(*table.extractors[0]).LoadRemapTables(tables);
  };
  AttributeTable table = Table({beauty, {"age", 3, 3}, {"gender", 4, 5}}), nobody = Table({beauty, {"age", 3, 3}});
  const float adult[] = {1, 1, 0, 30, 1, 0};
  EXPECT_EQ(table.Extract(adult)[0][0], -1);  // no tables yet
  load(table);
  load(nobody);
  EXPECT_EQ(nobody.Extract(adult)[0][0], -1);

  const struct {
    float sum, age, female, expected;
  } cases[] = {{2.5, 30, 0, 25},    {2.5, 30, 0.5, 25}, {2.5, 30, 1, 26},   {2.5, 11.4f, 1, 27},
               {2.5, 11.6f, 0, 25}, {2.5, -40, 0, 27},  {9.5, 30, 0, 94.5}, {10, 30, 0, 100},
               {1e30f, 30, 0, 100}, {-3, 30, 1, 1},     {NAN, 30, 1, 1}};
  for (const auto& [sum, age, female, expected] : cases) {
    const float feature[] = {sum - 1, 1, 1000, age, 0.5, female};  // the last value of its slice does not count
    EXPECT_NEAR(table.Extract(feature)[0][0], expected + 0.499, 1e-4) << sum << " " << age << " " << female;
  }
}

TEST(Extractors, KnowHowManyValuesTheyRead) {
  const Category beauty = {.name = "b", .first = 0, .last = 3, .calculator = "attractive"};
  const struct {
    std::vector<Category> categories;
    int64_t needed;  // -1: refused
  } cases[] = {
      {{}, 0},
      {{{"a", 10, 20}, {"b", 0, 1}}, 21},
      {{{"a", 50, 49}}, 0},
      {{{"a", -1, 3}}, -1},
      {{{"a", 0, INT32_MAX, {"x"}}}, int64_t{1} << 31},
      {{{.name = "s", .first = 2, .last = 5, .calculator = "smile"}}, -1},
      {{beauty}, 3},
      {{beauty, {"age", 1, 0}, {"gender", 9, 8}}, 10},  // an empty slice, but both of its ends are read
      {{beauty, {"age", 1, 0}, {"gender", 0, -1}}, -1},
  };
  for (const auto& [categories, needed] : cases) {
    AttributeTable table = Table(categories);
    EXPECT_EQ(table.Examine() ? table.values_needed : -1, needed) << CategoriesText(categories);
  }
}
