// The segmentation family on a package file, or on a small package made on the spot.
#pragma once

#include <string>

#include "api/stage_package.h"

// The network returns the normalised crop of 16 x 16 pixels without its dark half, which becomes 0.
inline constexpr char kBrightMouth[] = "input data 1 1 16 16\nkernel VRK3.fp32.relu map data\noutput map\n";

struct Segmenter {
  explicit Segmenter(const char* path) { result = cv_face_segment_create_handle(&handle, path); }
  Segmenter(const std::string& network, const std::string& settings) {
    const PackageOnDisk file(StagePackage("segmentation", network, settings));
    result = cv_face_segment_create_handle(&handle, file.path.c_str());
  }
  Segmenter(const Segmenter&) = delete;
  ~Segmenter() { cv_face_destroy_segment(handle); }

  cv_handle_t handle = nullptr;
  cv_result_t result;
};

struct Segments {
  explicit Segments(int count) : count(count) {}
  Segments(const Segments&) = delete;
  ~Segments() { cv_face_segment_release(segments, count); }
  const cv_face_segment_t& operator[](int i) const { return segments[i]; }
  int At(int i, int x, int y) const {
    const cv_image_t& mask = *segments[i].mask;
    return static_cast<const uint8_t*>(mask.data)[y * mask.stride + x];
  }

  cv_face_segment_t* segments = nullptr;
  int count;
};
