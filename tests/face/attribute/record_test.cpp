#include "face/attribute/feature/record.h"

#include <gmock/gmock.h>

#include <cmath>
#include <cstring>
#include <string>
#include <vector>

#include "face/attribute/feature/similarity.h"

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::FloatEq;

namespace {

FeaturePtr Plain(const std::vector<float>& values, uint32_t version = 10002) { return NewFeature(version, values); }

FeaturePtr Permuted(const std::vector<float>& values) {
  FeaturePtr record = Plain(values);
  EXPECT_EQ(cv_common_feature_permute(record.get()), CV_OK);
  return record;
}

std::vector<float> Values(const FeaturePtr& record) {
  const std::span values = ValuesOf(record.get());
  return {values.begin(), values.end()};
}

std::string Encode(const cv_feature_header_t* record) {
  std::vector<char> text((record->len + 2) / 3 * 4 + 1);
  EXPECT_EQ(cv_common_feature_encode_base64(record, text.data()), CV_OK);
  return text.data();
}

}  // namespace

TEST(FeatureRecord, GoesToTextAndBack) {
  EXPECT_EQ(Encode(Plain({0.6f, 0, 0.8f}).get()), "EicAAAAAAAAYAAAAmpkZPwAAAADNzEw/");
  EXPECT_EQ(Encode(Plain({1}).get()), "EicAAAAAAAAQAAAAAACAPw==");
  EXPECT_EQ(Encode(Plain({1, -1}).get()), "EicAAAAAAAAUAAAAAACAPwAAgL8=");
  for (int count : {0, 1, 2, 3, 64, 128}) {
    FeaturePtr record = Plain(std::vector(count, -0.3f));
    record->reserved = 77;
    record->version |= kFeaturePermuted;
    const FeaturePtr back(cv_common_feature_decode_base64(Encode(record.get()).c_str()));
    ASSERT_TRUE(back) << count;
    EXPECT_EQ(std::memcmp(back.get(), record.get(), record->len), 0) << count;
  }
  const cv_feature_header_t empty{};
  EXPECT_EQ(Encode(&empty), "");
}

TEST(FeatureRecord, IsNotMadeOfOtherTexts) {
  const char* texts[] = {
      nullptr,
      "",
      "EicAAAAAAAAYAAAAmpkZ",                  // cut short
      "EicAAAAAAAAYAAAAmpkZPwAAAADNzEw/AAAA",  // too long
      "EicAAAAAAAAYAAAAmpkZPwAAAADNzEw=",      // a byte less
      "EicAAAAAAAAQAAAAAACAPwAA",              // two bytes more
      "EicAAAAAAAAQAAAAAACAPw=A",
      "EicAAAAAAAAQAAAAAAC\xC3Pw==",
      "Ei=AAAAAAAAQAAAAAACAPw==",
      "EicAAAAAAAALAAAA",  // a length of 11
      "EicAAAAAAAD/////",  // of -1
      "EicAAAAAAAD///9/",  // of two gigabytes
  };
  for (const char* text : texts) EXPECT_FALSE(FeaturePtr(cv_common_feature_decode_base64(text))) << text;
}

TEST(Base64Decode, EndsAtThePaddingAndTakesOtherCharactersAs255) {
  const std::pair<std::string, std::vector<uint8_t>> cases[] = {
      {"", {}}, {"AQIDBA==AQID", {1, 2, 3, 4}}, {"AQI", {1, 2}}, {"AAA\xC3", {0, 0, 255}}, {"A*AA", {3, 240, 0}},
  };
  for (const auto& [text, expected] : cases) {
    std::vector<uint8_t> bytes((text.size() + 3) / 4 * 3);
    size_t count = 77;
    Base64Decode(text.data(), text.size(), bytes.data(), &count);
    bytes.resize(count);
    EXPECT_EQ(bytes, expected) << text;
  }
}

TEST(FeatureRecord, PermutingKeepsTheStepOfEachValue) {
  const FeaturePtr ends = Permuted({-2, -1, NAN, 0, 1, INFINITY});
  EXPECT_EQ(ends->version, 0x80000000u + 10002);
  EXPECT_THAT(Values(ends), ElementsAre(73, 73, 73, 329, 404, 404));

  std::vector<float> middles;
  for (int step = 0; step < 512; ++step) middles.push_back((step - 255.5f) / 256);
  const FeaturePtr all = Permuted(middles);
  cv_feature_header_t* plain = nullptr;
  ASSERT_EQ(cv_common_feature_depermute(all.get(), &plain), CV_OK);
  const FeaturePtr back(plain);
  EXPECT_EQ(back->version, 10002u);
  EXPECT_THAT(Values(back), ElementsAreArray(middles));

  plain = nullptr;
  EXPECT_EQ(cv_common_feature_depermute(back.get(), &plain), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_feature_depermute(Permuted({}).get(), &plain), CV_E_INVALID_ARGUMENT);
  for (float no_step : {512.f, -1.f}) {
    ValuesOf(all.get())[3] = no_step;
    EXPECT_EQ(cv_common_feature_depermute(all.get(), &plain), kNoFeatureStep);
  }
  EXPECT_EQ(plain, nullptr);
}

TEST(FeatureRecord, IsNormalisedOnlyWhenItHasALength) {
  const FeaturePtr record = Plain({3, 0, 4});
  EXPECT_EQ(cv_common_feature_normalize(record.get()), CV_OK);
  EXPECT_THAT(Values(record), ElementsAre(FloatEq(0.6f), 0, FloatEq(0.8f)));
  for (const std::vector<float>& values : {std::vector<float>{}, {0, 0}, {1, NAN}, {1, 1e30f}}) {
    const FeaturePtr refused = Plain(values);
    EXPECT_EQ(cv_common_feature_normalize(refused.get()), CV_E_OPERATION_FAILED);
    EXPECT_THAT(Values(refused), testing::Pointwise(testing::NanSensitiveFloatEq(), values));
  }
  EXPECT_EQ(cv_common_feature_normalize(Permuted({1}).get()), CV_E_INVALID_ARGUMENT);
}

TEST(FeatureRecord, IsComparedPlainOrPermuted) {
  const auto damaged = [] {
    FeaturePtr record = Permuted({1});
    ValuesOf(record.get())[0] = 600;
    return record;
  };
  const struct {
    FeaturePtr a, b;
    int code;
    float score = 9;  // untouched
  } cases[] = {
      {Plain({1, 2}), Plain({3, -4}), CV_OK, -5},
      {Plain({1}), Permuted({1}), CV_OK, 0.998046875f},
      {Permuted({1}), Permuted({1}), CV_OK, 0.99609375f},
      {Permuted({1, 0}), Permuted({-1, 0}), CV_OK, -0.99609375f},
      {Permuted({}), Permuted({}), CV_OK, 0},
      {Plain({1}), Plain({1}, 10003), CV_E_INVALID_ARGUMENT},
      {Plain({1}), Plain({1, 1}), CV_E_INVALID_ARGUMENT},
      {Permuted({1}), Permuted({1, 1}), CV_E_INVALID_ARGUMENT},
      {Plain({1}), nullptr, CV_E_INVALID_ARGUMENT},
      {Plain({1}), damaged(), kNoFeatureStep},
      {Permuted({1}), damaged(), kNoFeatureStep},
  };
  for (const auto& row : cases) {
    float there = 9, back = 9;
    EXPECT_EQ(cv_common_feature_compare(row.a.get(), row.b.get(), &there), row.code) << &row - cases;
    EXPECT_EQ(cv_common_feature_compare(row.b.get(), row.a.get(), &back), row.code) << &row - cases;
    EXPECT_EQ(there, row.score) << &row - cases;
    EXPECT_EQ(back, row.score) << &row - cases;
  }
}
