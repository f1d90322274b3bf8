/*
 * Turns slices of a list of floats into attribute values, with one extractor for each category.
 * AttributeTable::Read builds categories and extractors as parallel lists, Examine asks every
 * extractor how many values it reads and keeps the largest number, and Extract runs them in order.
 * Examine has to succeed first, and the caller has to supply at least values_needed floats,
 * because extraction does not test the length. The extractors receive both lists since the beauty
 * value also depends on the slices for age and gender.
 */
#include "face/attribute/extractors.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <numeric>
#include <span>

#include "base/check.h"
#include "base/numeric.h"

namespace posesdk {
namespace {

constexpr int kSmileClass = 4;

// Indices of a feature, both ends inclusive.
struct Slice {
  int64_t first, last;

  // An end before the start gives an empty slice: 5 to 4 has size 0, and so has 5 to 2. The
  // members have 64 bits so that this sum cannot overflow for int indices.
  int64_t size() const { return std::max<int64_t>(last - first + 1, 0); }
  std::span<const float> In(const float* feature) const {
    return size() ? std::span(feature + first, size()) : std::span<const float>();
  }
};

Slice SliceOf(const AttributeExtractorBase& extractor) { return {extractor.feature_start_, extractor.feature_end_}; }

// The highest index plus one: slices 0 to 4 and 10 to 19 need 20 values. Empty slices are skipped,
// even with a negative start; a negative start of any other slice gives nullopt, which makes
// Examine fail.
std::optional<int64_t> ValuesNeededFor(std::initializer_list<Slice> slices) {
  int64_t needed = 0;
  for (const Slice& slice : slices) {
    if (!slice.size()) continue;
    if (slice.first < 0) return std::nullopt;
    needed = std::max(needed, slice.last + 1);
  }
  return needed;
}

// The sum begins at -0.501, so values of 0.9, 0.8 and 0.3 give 1.499 and an empty slice gives
// -0.501.
float AgeOf(std::span<const float> values) { return std::accumulate(values.begin(), values.end(), -0.501f); }

std::vector<float> Softmax(std::span<const float> values) {
  if (values.empty()) return {};
  const float largest = *std::ranges::max_element(values);
  // Subtracting the same number from every value leaves the shares unchanged, as the common factor
  // cancels. For 100 and 99 the exponentials become 1 and 0.368, the shares 0.731 and 0.269. Far
  // below zero the shift keeps the sum from becoming 0, by which the shares are divided.
  const float shift = std::abs(largest) > 64 ? largest : 0;  // only where the sum could leave the range of a float
  std::vector<float> shares;
  for (float value : values) shares.push_back(std::exp(value - shift));
  const float sum = std::accumulate(shares.begin(), shares.end(), 0.f);
  for (float& share : shares) share /= sum;
  return shares;
}

struct Person {
  Slice age, gender;
};

// Goes by the category name, not by the calculator. The search ends as soon as both are found; if
// a name occurs twice before that, the later one counts.
std::optional<Person> FindAgeAndGender(const Extractors& extractors, const Categories& categories) {
  std::optional<Slice> age, gender;
  for (size_t k = 0; k < categories.size(); ++k) {
    if (categories[k].name == "age") age = SliceOf(*extractors[k]);
    if (categories[k].name == "gender") gender = SliceOf(*extractors[k]);
    if (age && gender) return Person{*age, *gender};
  }
  return std::nullopt;
}

// Here feature_end_ is exclusive, unlike in SliceOf: 10 and 20 mean the ten values 10 to 19.
Slice BeautySlice(const AttributeExtractorBase& extractor) {
  return {extractor.feature_start_, int64_t{extractor.feature_end_} - 1};
}

std::unique_ptr<AttributeExtractorBase> MakeExtractor(const std::string& calculator,
                                                      AttributeTable::Calculators known) {
  if (calculator == "age") return std::make_unique<AttributeExtractorAge>();
  if (known == AttributeTable::kAll) {
    if (calculator == "normalize") return std::make_unique<AttributeExtractorNormalize>();
    if (calculator == "smile") return std::make_unique<AttributeExtractorSmile>();
    if (calculator == "attractive") return std::make_unique<AttributeExtractorBeauty>();
  }
  // An unknown or missing calculator is no error; the category then gets its slice as it is.
  return std::make_unique<AttributeExtractorBase>();
}

}  // namespace

std::vector<float> AttributeExtractorBase::Extract(const float* feature, const Extractors&, const Categories&) const {
  const std::span values = SliceOf(*this).In(feature);
  return {values.begin(), values.end()};
}

std::optional<int64_t> AttributeExtractorBase::ValuesNeeded(const Extractors&, const Categories&) const {
  return ValuesNeededFor({SliceOf(*this)});
}

std::vector<float> AttributeExtractorAge::Extract(const float* feature, const Extractors&, const Categories&) const {
  return {AgeOf(SliceOf(*this).In(feature))};
}

std::vector<float> AttributeExtractorNormalize::Extract(const float* feature, const Extractors&,
                                                        const Categories&) const {
  return Softmax(SliceOf(*this).In(feature));
}

std::vector<float> AttributeExtractorSmile::Extract(const float* feature, const Extractors&, const Categories&) const {
  const std::vector<float> shares = Softmax(SliceOf(*this).In(feature));
  // ValuesNeeded refuses slices of fewer than five values, so this index exists once Examine has
  // succeeded.
  const float smile = shares[kSmileClass];
  if (smile < 0.2) return {smile};
  // A clear smile is cut to 0.1 when a class other than 1 and the smile itself has more than 0.1.
  // Shares of 0.05, 0.3, 0.05, 0.05, 0.55 give 0.55, but with 0.15 for class 0 and 0.2 for class 1
  // the answer is 0.1.
  for (size_t i = 0; i < shares.size(); ++i)
    if (i != 1 && i != kSmileClass && shares[i] > 0.1) return {0.1f};
  return {smile};
}

std::optional<int64_t> AttributeExtractorSmile::ValuesNeeded(const Extractors&, const Categories&) const {
  if (SliceOf(*this).size() <= kSmileClass) return std::nullopt;
  return ValuesNeededFor({SliceOf(*this)});
}

std::vector<float> AttributeExtractorBeauty::Extract(const float* feature, const Extractors& extractors,
                                                     const Categories& categories) const {
  const std::optional<Person> person = FindAgeAndGender(extractors, categories);
  // The value is -1 when the age or gender category is absent or a table does not have its 11
  // entries.
  if (!person || !HasTables()) return {-1.f};
  const bool child = base::Saturate<int>(AgeOf(person->age.In(feature))) <= 10;
  // Only the two ends of the gender slice are compared: 0.3 and 0.7 select female, equal values
  // male.
  const bool female = feature[person->gender.first] < feature[person->gender.last];
  const std::span values = BeautySlice(*this).In(feature);
  return {static_cast<float>(Remap(female, child, std::accumulate(values.begin(), values.end(), 0.f)) + 0.499)};
}

std::optional<int64_t> AttributeExtractorBeauty::ValuesNeeded(const Extractors& extractors,
                                                              const Categories& categories) const {
  const std::optional<Person> person = FindAgeAndGender(extractors, categories);
  if (!person) return ValuesNeededFor({BeautySlice(*this)});
  const auto [male, female] = person->gender;
  // Extract reads both ends of the gender slice even when that slice is empty, and an empty slice
  // would be skipped here. Each end is therefore passed as a slice of one value, so that both are
  // covered by the examination.
  return ValuesNeededFor({BeautySlice(*this), person->age, {male, male}, {female, female}});
}

void AttributeExtractorBeauty::LoadRemapTables(const kvsdk::Json& json) {
  Convert(json["male"], &attractive_remap_male_);
  Convert(json["female"], &attractive_remap_female_);
  Convert(json["child"], &attractive_remap_child_);
}

bool AttributeExtractorBeauty::HasTables() const {
  return attractive_remap_male_.size() == 11 && attractive_remap_female_.size() == 11 &&
         attractive_remap_child_.size() == 11;
}

float AttributeExtractorBeauty::Remap(bool female, bool child, float x) const {
  base::Assert(HasTables(),
               "attractive_remap_male_.size() == 11 && attractive_remap_female_.size() == 11 && "
               "attractive_remap_child_.size() == 11");
  // The child table takes precedence over the choice by gender.
  const auto& grown_up = female ? attractive_remap_female_ : attractive_remap_male_;
  const auto& table = child ? attractive_remap_child_ : grown_up;
  // From 10 upwards the answer is 100 whatever the table holds; table[10] serves only as the upper
  // end of the last interval.
  if (x >= 10) return 100;
  // Written as a negation so that NaN also ends here and never reaches the conversion to int.
  if (!(x >= 0)) return table[0];
  const int i = static_cast<int>(x);
  // Linear between neighbours: with table[3] = 50 and table[4] = 60, an x of 3.4 gives 54. The
  // tests above keep i within 0 to 9, so i + 1 is a valid index.
  return std::fma(table[i + 1] - table[i], x - static_cast<float>(i), table[i]);
}

// Starts from an empty table, so a second call replaces the first one's categories and also resets
// values_needed.
void AttributeTable::Read(const kvsdk::Json& json, Calculators known) {
  *this = {};
  const kvsdk::Json names = json["category"];
  for (size_t k = 0; k < names.size(); ++k) {
    AttributeCategory& category = categories.emplace_back();
    category.name = names[k].Text();
    const kvsdk::Json settings = json[category.name];
    Convert(settings["labels"], &category.labels);
    AttributeExtractorBase& extractor = *extractors.emplace_back(MakeExtractor(settings["calculator"].Text(), known));
    extractor.feature_start_ = settings["feature_start"].Integer();
    extractor.feature_end_ = settings["feature_end"].Integer();
  }
}

// Runs as a separate pass after Read because an extractor may look up categories that stand after
// its own in the list.
bool AttributeTable::Examine() {
  for (const auto& extractor : extractors) {
    const std::optional<int64_t> needed = extractor->ValuesNeeded(extractors, categories);
    if (!needed) return false;
    values_needed = std::max(values_needed, *needed);
  }
  return true;
}

std::vector<std::vector<float>> AttributeTable::Extract(const float* feature) const {
  std::vector<std::vector<float>> values;
  for (const auto& extractor : extractors) values.push_back(extractor->Extract(feature, extractors, categories));
  return values;
}

}  // namespace posesdk
