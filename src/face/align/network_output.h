// The outputs of a landmark network, face by face.
#pragma once

#include <span>

#include "face/common/landmarks.h"
#include "face/common/outputs.h"
#include "sdk_model/shadow_blob.h"

namespace kvsdk {

// Each face has its equal share of the values, at least `needed`.
class FaceOutput {
 public:
  FaceOutput(const protector::ShadowBlob& blob, int faces, size_t needed)
      : values_(Floats(blob, needed * faces)), size_(blob.count / faces) {}

  std::span<const float> operator[](int face) const { return {values_ + face * size_, size_}; }

 private:
  const float* values_;
  size_t size_;
};

// As many points as there are values; the others are 0. z stays.
inline void FillPoints(std::span<const float> values, std::span<Point3f> points) {
  for (size_t i = 0; i < points.size(); ++i) {
    const bool given = 2 * i + 1 < values.size();
    points[i].x = given ? values[2 * i] : 0;
    points[i].y = given ? values[2 * i + 1] : 0;
  }
}

}  // namespace kvsdk
