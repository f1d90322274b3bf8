// The mouth: its landmarks, and the mask of the lips.
#pragma once

#include <array>

#include "base/numeric.h"
#include "face/pose/landmark_stage.h"

namespace kvsdk {

class AlignmentLandmarkMouth : public AlignmentLandmarkBase {
 public:
  bool Init(protector::ModelLoader& package) override;

  // A mouth smaller than this is refused; the crop is `ratio` times as large as the mouth.
  void SetRegionParameters(int minimum_size, float ratio) {
    minimum_size_ = minimum_size;
    ratio_ = ratio;
  }

 protected:
  std::optional<PartRegion> GetPartRegion(int item, const Points& face) const override;

 private:
  int minimum_size_ = 0;
  float ratio_ = 1.5f;
};

// Where a map over a crop lies in the image.
struct MapBox {
  int left, top, width, height;
  float to_map[9];  // from a pixel of the box
};
// Nothing when the box has no pixels, or more than any mouth.
std::optional<MapBox> LocateMap(int width, int height, const float image_to_map[9], const float map_to_image[9]);

inline uint8_t ProbabilityToByte(float value) { return base::Saturate<uint8_t>(value * 255); }

// Its network "segmentation" gives every pixel of the crop the probability that it is no bare lip. The settings can ask
// for the outline of the lips as a second input.
class AlignmentLandmarkMouthMask final : public AlignmentLandmarkMouth {
 public:
  bool Init(protector::ModelLoader& package) override;

  // For a face with 106 or 282 points; `key` as in Align. An image record without pixels gets new ones, which the
  // caller frees with delete[]; else it must have room. False when the mouth cannot be cut out. Throws when the image
  // cannot be read or the network fails. Nothing is written then.
  //
  // The probabilities in floats, over the crop that the matrices describe.
  bool GetMaskAffineMat(const cv_image_t* image, const cv_extra_landmarks_t* landmarks, int key, cv_image_t* map,
                        float image_to_crop[9], float crop_to_image[9]);
  // The probabilities in bytes, over an upright box of the image.
  bool GetMask(const cv_image_t* image, const cv_extra_landmarks_t* landmarks, int key, cv_image_t* mask,
               float top_left[2]);

  // Below which probability a pixel is bare lip, in two steps.
  bool GetMaskThreshold(float* first, float* second) const;

 private:
  struct Probabilities {
    int width, height;
    protector::ShadowBlob blob;
    imgbase::CropTransformPair crop;
  };
  std::optional<Probabilities> Segment(const cv_image_t* image, const cv_extra_landmarks_t* landmarks, int key);
  std::vector<float> DrawLips(const cv_extra_landmarks_t& landmarks, const imgbase::CropTransformPair& crop) const;

  std::array<float, 2> occ_threshold = {0.5f, 0.5f};
  float crop_ratio = 1.5f;
  bool use_mask = false;
};

}  // namespace kvsdk

// The mask as flat functions. A missing stage gives CV_E_INVALID_HANDLE, any other missing argument and another number
// of points CV_E_INVALID_ARGUMENT, a refused image its code, and a mouth that cannot be cut out CV_E_OPERATION_FAILED.
// A network that fails throws.
int cv_common_alignment_mouth_mask_create(protector::ModelLoader* loader, kvsdk::AlignmentLandmarkMouthMask** stage);
int cv_common_alignment_get_mask_affine_mat(kvsdk::AlignmentLandmarkMouthMask* stage, const cv_image_t* image,
                                            const cv_extra_landmarks_t* landmarks, int key, cv_image_t* map,
                                            float image_to_crop[9], float crop_to_image[9]);
int cv_common_alignment_get_mask_threshold(const kvsdk::AlignmentLandmarkMouthMask* stage, float* first, float* second);
