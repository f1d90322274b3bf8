/*
 * Wraps the attribute classifiers in C functions and turns the vectors of scores they return into
 * plain records that the caller owns. A handle comes from a create function and goes back through
 * destroy; detection writes arrays that go back through the release function for their kind, with
 * their length. The batch and single calls share one path, the other two detect directly, and all
 * of them end in ToCategories. Arrays under construction sit in smart pointers until the last
 * step, so an early exit frees them.
 */
#include "face/attribute/operations.h"

#include <algorithm>
#include <utility>

#include "base/android_log.h"
#include "base/api_log.h"
#include "face/attribute/attribute_trevask.h"
#include "face/common/package.h"
#include "image/cimage/image.h"

namespace {

// The object is handed over only after Init succeeds. Otherwise unique_ptr deletes it, *out stays
// as it was, and the caller gets what RefusePackage returns, not Init's own code.
template <class Classifier, class Base>
cv_result_t Create(protector::ModelLoader* loader, Base** out) {
  if (!loader || !out) return CV_E_INVALID_ARGUMENT;
  auto classifier = std::make_unique<Classifier>();
  if (classifier->Init(*loader) != CV_OK) {
    base::AndroidLog(base::kAndroidInfo, base::kLogTag, "failed to init attribute detector.\n");
    return kvsdk::RefusePackage();
  }
  *out = classifier.release();
  return CV_OK;
}

// Into a record of zeros. Values that have no label are dropped.
void FillCategory(const AttributeCategory& category, const std::vector<float>& values,
                  cv_attribute_category_t* record) {
  // The copy stops one short of the field, so its last byte keeps the zero that ends the text.
  category.name.copy(record->category, sizeof record->category - 1);
  // Sized by the category, not by the values, so label_count holds even when fewer values come in.
  // The loop stops at the shorter of the two.
  record->labels = new cv_attribute_label_t[category.labels.size()]();
  record->label_count = static_cast<int32_t>(category.labels.size());
  for (size_t j = 0; j < std::min(values.size(), category.labels.size()); ++j) {
    cv_attribute_label_t& label = record->labels[j];
    category.labels[j].copy(label.label, sizeof label.label - 1);
    label.score = values[j];
    // The index starts at 0 and moves only for a strictly larger score. Scores 0.2, 0.7, 0.7 move
    // it from 0 to 1 and leave it there.
    if (values[j] > values[record->label_index]) record->label_index = static_cast<int32_t>(j);
  }
}

void ToCategories(const kvsdk::AttributeBase& classifier, const kvsdk::AttributeValues& values,
                  cv_attribute_category_t** categories, int* count) {
  // Values and categories are paired by position; the surplus of the longer list is left out.
  const int size = static_cast<int>(std::min(values.size(), classifier.Categories().size()));
  // If an allocation in FillCategory throws, the deleter frees the records made so far, and the
  // caller's pointers have not been touched.
  CategoryArray records(new cv_attribute_category_t[size](), {size});
  for (int k = 0; k < size; ++k) FillCategory(classifier.Categories()[k], values[k], &records[k]);
  *categories = records.release();
  *count = size;
}

// Each result owns categories and these own labels, which a plain delete[] would leave behind. The
// count travels with the pointer, because the array can't tell its length.
struct ResultsDeleter {
  int count;
  void operator()(cv_attribute_result_t* results) const { cv_face_attribute_release_results(results, count); }
};
using ResultArray = std::unique_ptr<cv_attribute_result_t[], ResultsDeleter>;

bool HasSize(const cv_image_t* image) { return image && image->width >= 1 && image->height >= 1; }

}  // namespace

cv_result_t cv_face_attribute_create(protector::ModelLoader* loader, kvsdk::AttributeFace** out) {
  return Create<kvsdk::AttributeFace>(loader, out);
}

cv_result_t cv_face_attribute_create_from_path(const char* path, kvsdk::AttributeFace** out) {
  return kvsdk::CreateFromFile(path, cv_face_attribute_create, out);
}

cv_result_t cv_face_attribute_trevask_create(protector::ModelLoader* loader, kvsdk::AttributeBase** out) {
  return Create<posesdk::AttributeTrevask>(loader, out);
}

cv_result_t cv_face_attribute_trevask_create_from_path(const char* path, kvsdk::AttributeBase** out) {
  return kvsdk::CreateFromFile(path, cv_face_attribute_trevask_create, out);
}

// Takes the handles of both kinds, an AttributeFace by conversion to its base. Null does nothing.
void cv_face_attribute_destroy(kvsdk::AttributeBase* classifier) { delete classifier; }

cv_result_t cv_face_attribute_detect_batch(kvsdk::AttributeBase* classifier, const cv_image_t* images,
                                           cv_attribute_result_t** results) {
  if (!classifier) return CV_E_INVALID_HANDLE;
  if (!images || !images->data || !results) return CV_E_INVALID_ARGUMENT;
  const int count = CountOf(images);
  // Declared outside the block so that the BGR copy lives until DetectBatch has read it. BGR888
  // and RGBA8888 images need no copy.
  ImagePtr converted;
  if (images->pixel_format != CV_PIX_FMT_BGR888 && images->pixel_format != CV_PIX_FMT_RGBA8888) {
    cv_image_t* bgr = nullptr;
    int code = cv_image_allocate_ex(count, images->width, images->height, 0, CV_PIX_FMT_BGR888,
                                    static_cast<cv_device_t>(images->device), &bgr);
    // Taken over before the code is looked at, so the copy is also freed when the colour
    // conversion fails.
    converted.reset(bgr);
    if (!code) code = cv_common_color_convert(images, bgr);
    if (code) return code;
    images = bgr;
  }
  std::vector<kvsdk::AttributeValues> values;
  if (const int code = classifier->DetectBatch(images, values)) return code;
  ResultArray made(new cv_attribute_result_t[count](), {count});
  // Reads values up to count - 1, so DetectBatch has to leave one entry for each image.
  for (int i = 0; i < count; ++i) ToCategories(*classifier, values[i], &made[i].categories, &made[i].category_count);
  *results = made.release();
  return CV_OK;
}

cv_result_t cv_face_attribute_detect_single(kvsdk::AttributeBase* classifier, const cv_image_t* image,
                                            cv_attribute_category_t** categories, int* count) {
  if (!classifier) return CV_E_INVALID_HANDLE;
  if (!categories || !count) return CV_E_INVALID_ARGUMENT;
  cv_attribute_result_t* results = nullptr;
  // The image pointer is checked in there. The whole batch is classified, though only the first
  // result is handed out.
  if (const int code = cv_face_attribute_detect_batch(classifier, image, &results)) return code;
  *categories = std::exchange(results[0].categories, nullptr);
  *count = results[0].category_count;
  // The first result's categories were exchanged for null, so this frees everything but what the
  // caller now owns. It needs the count of the whole batch, not 1.
  cv_face_attribute_release_results(results, CountOf(image));
  return CV_OK;
}

cv_result_t cv_face_attribute_detect_image(kvsdk::AttributeBase* classifier, const cv_image_t* image,
                                           cv_attribute_category_t** categories, int* count) {
  if (!classifier) return CV_E_INVALID_HANDLE;
  if (!HasSize(image) || !categories || !count) return CV_E_INVALID_ARGUMENT;
  kvsdk::AttributeValues values;
  // On failure the code is passed on and the caller's pointers stay unwritten.
  if (const int code = classifier->Detect(image, values)) return code;
  ToCategories(*classifier, values, categories, count);
  return CV_OK;
}

cv_result_t cv_face_attribute_detect_with_landmarks(kvsdk::AttributeFace* classifier, const cv_image_t* frame,
                                                    const cv_face_landmarks_t* landmarks,
                                                    cv_attribute_category_t** categories, int* count) {
  if (!classifier) return CV_E_INVALID_HANDLE;
  if (!HasSize(frame) || !landmarks || !categories || !count) return CV_E_INVALID_ARGUMENT;
  kvsdk::AttributeValues values;
  if (const int code = classifier->DetectByLandmarks(frame, *landmarks, values)) return code;
  ToCategories(*classifier, values, categories, count);
  return CV_OK;
}

void cv_face_attribute_release_categories(cv_attribute_category_t* categories, int count) {
  for (int k = 0; categories && k < count; ++k) delete[] categories[k].labels;
  delete[] categories;
}

void cv_face_attribute_release_results(cv_attribute_result_t* results, int count) {
  // The count must be the length of the array, as the categories of each result are freed before
  // the array itself.
  for (int i = 0; results && i < count; ++i)
    cv_face_attribute_release_categories(results[i].categories, results[i].category_count);
  delete[] results;
}
