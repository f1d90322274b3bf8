// The three attribute families behind one face, so that a test can ask each the same.
#pragma once

#include <algorithm>
#include <array>
#include <string>

#include "cv_face.h"

// What no family writes: an answer that is not there shows as this.
inline constexpr int kUnwritten = -77;

struct Answer {
  cv_result_t code;
  int gender = kUnwritten;  // 1 male; in percent from the attribute detector
  float age = kUnwritten;
};

struct Entries {
  Entries() {
    features.fill(kUnwritten);
    emotions.fill(kUnwritten);
  }
  cv_result_t Detect(cv_handle_t handle, const cv_image_t& image, const cv_face_result_t* face) {
    return cv_face_attribute_detector_detect(handle, image.data, static_cast<cv_pixel_format>(image.pixel_format),
                                             image.width, image.height, image.stride, face, features.data(),
                                             emotions.data());
  }

  std::array<int, CV_FACE_ATTRIBUTE_ENTRIES> features, emotions;
};

inline cv_result_t Classify(cv_handle_t handle, const cv_image_t& image, const cv_face_result_t* faces, int count,
                            cv_face_attribute_classify_t* records) {
  return cv_face_attribute_classify_detect(handle, image.data, static_cast<cv_pixel_format>(image.pixel_format),
                                           image.width, image.height, image.stride, faces, count, &records);
}

inline cv_result_t DetectMatrix(cv_handle_t handle, const cv_image_t& image, const cv_face_result_t* faces, int count,
                                cv_face_matrix_attribute_t* records) {
  return cv_face_matrix_attribute_detect(handle, image.data, static_cast<cv_pixel_format>(image.pixel_format),
                                         image.width, image.height, image.stride, faces, count, &records, count);
}

struct Family {
  const char* name;
  cv_result_t (*create)(cv_handle_t* handle, const char* path, uint32_t flags);
  void (*destroy)(cv_handle_t handle);
  Answer (*ask)(cv_handle_t handle, const cv_image_t& image, const cv_face_result_t* face);
};

inline constexpr Family kAttributeDetector = {
    .name = "attribute_detector",
    .create = [](cv_handle_t* handle, const char* path,
                 uint32_t flags) { return cv_face_create_attribute_detector(handle, path, static_cast<int>(flags)); },
    .destroy = cv_face_destroy_attribute_detector,
    .ask =
        [](cv_handle_t handle, const cv_image_t& image, const cv_face_result_t* face) {
          Entries entries;
          const cv_result_t code = entries.Detect(handle, image, face);
          return Answer{code, entries.features[1], static_cast<float>(entries.features[0])};
        }};

inline constexpr Family kClassification = {
    .name = "attribute_classify",
    .create = cv_face_create_attribute_handle,
    .destroy = cv_face_destroy_attribute_handle,
    .ask = [](cv_handle_t handle, const cv_image_t& image, const cv_face_result_t* face) {
      cv_face_attribute_classify_t record{};
      record.age = record.gender = kUnwritten;
      const cv_result_t code = Classify(handle, image, face, 1, &record);
      return Answer{code, record.gender, record.age};
    }};

inline constexpr Family kMatrix = {
    .name = "attribute_matrix",
    .create = cv_face_create_matrix_attribute_detector,
    .destroy = cv_face_destroy_matrix_attribute_detector,
    .ask = [](cv_handle_t handle, const cv_image_t& image, const cv_face_result_t* face) {
      cv_face_matrix_attribute_t record = {.gender = kUnwritten, .age = kUnwritten, .unused = {}};
      const cv_result_t code = DetectMatrix(handle, image, face, 1, &record);
      return Answer{code, record.gender, record.age};
    }};

inline constexpr const Family* kFamilies[] = {&kAttributeDetector, &kClassification, &kMatrix};

struct AttributeHandle {
  AttributeHandle(const Family& family, const std::string& path, uint32_t flags = 0) : family(family) {
    result = family.create(&handle, path.c_str(), flags);
  }
  AttributeHandle(const AttributeHandle&) = delete;
  ~AttributeHandle() { family.destroy(handle); }

  Answer Ask(const cv_image_t& image, const cv_face_result_t& face) const { return family.ask(handle, image, &face); }

  const Family& family;
  cv_handle_t handle = nullptr;
  cv_result_t result;
};
