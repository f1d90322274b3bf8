// Stages that look closer at one part of a face whose landmarks are known: square crops around the part, one network
// run over all of them, and the answer carried back into the image.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "cv_face.h"
#include "face/align/input_settings.h"
#include "face/common/landmarks.h"
#include "face/common/refusal.h"
#include "image/sdk_framework/geometry.h"
#include "sdk_model/model.h"
#include "sdk_model/model_loader.h"

namespace kvsdk {

struct landmark_stage_result {
  std::vector<imgbase::Point_<float>> points;  // pixels of the image
  std::vector<float> scores;
};

class AlignmentLandmarkBase {
 public:
  virtual ~AlignmentLandmarkBase() = default;

  // Takes the network "align" and the settings "param". False when the package does not serve.
  virtual bool Init(protector::ModelLoader& package);

  // Fills an empty record for a face with at least 106 points. `key` names the face across calls, so that its crop can
  // stand still; below 0 it never does. False when the face does not tell where the part is. Throws when the image
  // cannot be read or the network fails. The record stays then.
  bool Align(const cv_image_t* image, const cv_extra_landmarks_t* face, int key, cv_landmark_result_t* result);

  // 0 for an image that the stages can work on, else its code after a line in the log.
  static int CheckImage(const cv_image_t* image) { return kvsdk::CheckImage("AlignmentLandmarkBase", image); }

  uint32_t input_flag = 0;  // the caller's word; no stage acts on it

 protected:
  using Points = std::vector<imgbase::Point_<float>>;
  using Crops = std::vector<imgbase::CropTransformPair>;
  using Blobs = std::vector<protector::ShadowBlob>;

  // A square in the frame of the landmarks.
  struct PartRegion {
    imgbase::Point_<float> centre;
    float side;
    bool mirrored = false;  // left and right are exchanged in the crop
    bool steady = false;    // the crop of the last call stays while the square hardly moves
  };
  // Nothing when the part cannot be cut out.
  virtual std::optional<PartRegion> GetPartRegion(int item, const Points& face) const = 0;
  virtual landmark_stage_result DecodeOutput(const Crops& crops, const Blobs& outputs) const {
    return DecodePoints(crops, outputs);
  }

  bool LoadNetwork(protector::ModelLoader& package, const char* name);
  // One crop for each item. False when the face does not tell where they are.
  bool PlaceCrops(const cv_extra_landmarks_t* face, int key, Crops* crops);
  // `mask`, a value per pixel of a crop, becomes a second input.
  Blobs WarpNormalizeRun(const cv_image_t* image, const Crops& crops, std::vector<float>* mask = nullptr) const;
  landmark_stage_result DecodePoints(const Crops& crops, const Blobs& outputs) const;

  std::unique_ptr<protector::CaffeModel> network_;
  protector::ShadowBlob::shape_t shape_{};  // of the network's input; the first number is that of the items

 private:
  struct Held {
    Points corner_and_centre;
    imgbase::CropTransformPair crop;
  };
  void StabilizeItemRegion(int item, int key, const PartRegion& region, imgbase::CropTransformPair* crop);

  InputSettings input_;
  bool is_int8 = false, is_int16 = false;     // the network takes whole numbers
  std::map<std::pair<int, int>, Held> held_;  // by item and key
};

}  // namespace kvsdk
