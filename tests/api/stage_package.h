// A model package with one small network, and a face to work on.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "cv_face.h"
#include "network/runtime/compiler/compiler.h"
#include "sdk_model/packages.h"

// Compiles the network text and packs it with its settings into a tar archive in memory. The entry
// called net tells which stage the network serves, such as "segmentation".
inline protector::Bytes StagePackage(const char* net, const std::string& network, const std::string& settings,
                                     const vrk::WeightMap& weights = {}) {
  std::string error;
  const auto bytes = vrk::CompileNetwork(network, weights, false, &error);
  // A compile error fails the test but does not stop it, as the function has to return a value.
  EXPECT_EQ(error, "");
  kv_model::ModelMeta meta;
  AddEntry(&meta, "param", kv_model::CUSTOM, {"settings.json"});
  AddEntry(&meta, net, kv_model::CAFFE, {"net"});
  // The paths must match the entries above.
  return protector::WriteTar(
      {{"meta.conf", ToBytes(meta)}, {"settings.json", ToBytes(settings)}, {"net/model.vncr", bytes}});
}

// All points lie at (50, 40) until a test moves them.
struct StageFace {
  explicit StageFace(int count = 106) : points(count, {50, 40, 0}) {
    // The record points to extra, and extra into the vector. Copies of the record share both, so
    // this object must outlive them, and points must not be resized.
    extra.points = points.data();
    extra.count = count;
    // The diagonal of a 3 x 3 matrix: with the identity, the points are picture coordinates as
    // they stand.
    for (int i : {0, 4, 8}) extra.affine_mat[i] = 1;
    record.landmarks.extra = &extra;
  }
  StageFace(const StageFace&) = delete;

  std::vector<cv_point3_t> points;
  cv_face_extra_landmarks_t extra{};
  cv_face_result_t record{};
};
