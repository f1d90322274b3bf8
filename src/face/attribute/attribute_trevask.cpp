/*
 * Makes a feature of each image with the feature engine and cuts the values of the categories out
 * of it. Init creates the engine from the package and then reads the attribute settings and, where
 * needed, the beauty tables from the same package. DetectBatch does the work for all images;
 * Detect runs it and keeps the first answer.
 */
#include "face/attribute/attribute_trevask.h"

#include <algorithm>
#include <utility>

#include "face/common/package.h"
#include "image/cimage/image.h"

namespace posesdk {

cv_result_t AttributeTrevask::Init(protector::ModelLoader& loader) {
  verif_engine::Engine* engine = nullptr;
  if (const int code = cv_common_feature_extractor_create_from_model(&loader, &engine)) return code;
  extractor_handle_.reset(engine);
  engine->model = nullptr;  // the caller closes the package
  const bool read =
      kvsdk::ReadJsonEntry(loader, "attribute_param", [&](const auto& json) { return ReadAttributeParam(json); });
  return read && table_.Examine() && ReadBeautyTables(loader) ? CV_OK : CV_E_MODEL_FAILED;
}

bool AttributeTrevask::ReadAttributeParam(const kvsdk::Json& json) {
  table_.Read(json, AttributeTable::kAll);
  // `first` can only go down from 100. A single slice from 120 to 129 gives 129 - 100 + 1 = 30,
  // while values_needed is 130; DetectBatch asks for the larger of the two. Without extractors the
  // result is -100, which demands nothing.
  int32_t first = 100, last = -1;
  for (const auto& extractor : table_.extractors) {
    first = std::min(first, extractor->feature_start_);
    last = std::max(last, extractor->feature_end_);
  }
  required_feature_length_ = int64_t{last} - first + 1;
  return true;
}

bool AttributeTrevask::ReadBeautyTables(protector::ModelLoader& loader) {
  const auto category = std::ranges::find(table_.categories, "attractive", &AttributeCategory::name);
  if (category == table_.categories.end()) return true;
  // Read adds one extractor for each category, so the position in one list is valid in the other.
  // The cast fails when the settings name another calculator for "attractive", and then no tables
  // are needed.
  auto* beauty = dynamic_cast<AttributeExtractorBeauty*>(table_.extractors[category - table_.categories.begin()].get());
  if (!beauty) return true;
  const auto load = [&](const kvsdk::Json& json) {
    beauty->LoadRemapTables(json);
    return true;
  };
  return kvsdk::ReadJsonEntry(loader, "attribute_remap_param", load) && beauty->HasTables();
}

cv_result_t AttributeTrevask::DetectBatch(const cv_image_t* images, std::vector<kvsdk::AttributeValues>& results) {
  cv_feature_header_t** records = nullptr;
  if (const int code = cv_common_feature_extractor_extract(extractor_handle_.get(), images, 0, &records)) return code;
  const int count = CountOf(images);
  // Takes the records over at once, so the early return in the loop frees them too.
  const FeatureArray owner(records, {count});
  // Collected aside, so that one short feature in the middle of a batch does not leave half of the
  // answers in `results`.
  std::vector<kvsdk::AttributeValues> found;
  for (int i = 0; i < count; ++i) {
    const std::span<const float> feature = ValuesOf(records[i]);
    if (std::ssize(feature) < std::max(required_feature_length_, table_.values_needed)) return CV_E_MODEL_FAILED;
    found.push_back(table_.Extract(feature.data()));
  }
  results = std::move(found);
  return CV_OK;
}

cv_result_t AttributeTrevask::Detect(const cv_image_t* image, kvsdk::AttributeValues& results) {
  std::vector<kvsdk::AttributeValues> batch;
  if (const int code = DetectBatch(image, batch)) return code;
  results = std::move(batch[0]);
  return CV_OK;
}

}  // namespace posesdk
