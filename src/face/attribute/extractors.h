// A network answers a face with one flat list of values, its feature. Each attribute category (age, gender, smile, ...)
// has a slice of that list, and an extractor that turns the slice into the values of the category.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "face/common/json.h"

struct AttributeCategory {
  std::string name;
  std::vector<std::string> labels;  // label j belongs to value j of the category
};

namespace posesdk {

class AttributeExtractorBase;
// Extractor k belongs to category k.
using Extractors = std::vector<std::unique_ptr<AttributeExtractorBase>>;
using Categories = std::vector<AttributeCategory>;

// The slice as it is.
class AttributeExtractorBase {
 public:
  virtual ~AttributeExtractorBase() = default;

  // The feature has at least ValuesNeeded values.
  virtual std::vector<float> Extract(const float* feature, const Extractors&, const Categories&) const;
  // The last index that Extract reads, plus 1. Nothing when it cannot work on any feature.
  virtual std::optional<int64_t> ValuesNeeded(const Extractors&, const Categories&) const;

  int32_t feature_start_ = 0, feature_end_ = 0;  // both inclusive; empty when the end lies before the start
};

// One value: the sum of the slice, less 0.501.
class AttributeExtractorAge : public AttributeExtractorBase {
 public:
  std::vector<float> Extract(const float* feature, const Extractors&, const Categories&) const override;
};

// The softmax of the slice.
class AttributeExtractorNormalize : public AttributeExtractorBase {
 public:
  std::vector<float> Extract(const float* feature, const Extractors&, const Categories&) const override;
};

// One value: the fifth of the softmax, held down to 0.1 when a class that contradicts a smile is likely too.
class AttributeExtractorSmile : public AttributeExtractorBase {
 public:
  std::vector<float> Extract(const float* feature, const Extractors&, const Categories&) const override;
  std::optional<int64_t> ValuesNeeded(const Extractors&, const Categories&) const override;
};

// One value: the sum of the slice without its last value, mapped through the table for children, women or men. It is -1
// without the tables, and without the categories "age" and "gender".
class AttributeExtractorBeauty : public AttributeExtractorBase {
 public:
  std::vector<float> Extract(const float* feature, const Extractors&, const Categories&) const override;
  std::optional<int64_t> ValuesNeeded(const Extractors&, const Categories&) const override;

  void LoadRemapTables(const kvsdk::Json& json);
  bool HasTables() const;                               // each with the scores at 0 to 10
  float Remap(bool female, bool child, float x) const;  // needs the tables

 private:
  std::vector<float> attractive_remap_male_, attractive_remap_female_, attractive_remap_child_;
};

// The categories of a classifier with their extractors: the entry "attribute_param" of its package.
struct AttributeTable {
  enum Calculators { kAgeOnly, kAll };

  // Replaces the table. A calculator that is not among the known ones gives the slice as it is.
  void Read(const kvsdk::Json& json, Calculators known);
  // Sets `values_needed`. False when an extractor cannot work.
  bool Examine();
  // A list of values for each category.
  std::vector<std::vector<float>> Extract(const float* feature) const;

  Extractors extractors;
  Categories categories;
  int64_t values_needed = 0;
};

}  // namespace posesdk
