/*
 * Reads the settings of a landmark network, runs it on a batch of crops and stores points and a
 * score for each face. Decode leaves the points in crop coordinates; MapResultsToImage then moves
 * them into the image in place, so a second call without a new Decode would map them twice.
 */
#include "face/align/aligner_deep.h"

#include "base/errors.h"
#include "face/align/network_output.h"
#include "face/common/package.h"

namespace kvsdk {

AlignerDeep::AlignerDeep(protector::ModelLoader& loader) : NetworkAligner("AlignerDeep") {
  static constexpr JsonField<AlignerDeep> kFields[] = {
      {"crop_ratio",
       [](const Json& v, AlignerDeep& a) {
         Convert(v, &a.crop_ratio_);
         return true;
       }},
      {"mean_pose", [](const Json& v, AlignerDeep& a) { return ReadPoints(v, a.mean_pose_); }},
      {"align_threshold", IfPresent<&AlignerDeep::align_threshold>},
      {"quality_threshold", IfPresent<&AlignerDeep::quality_threshold>},
  };
  if (!ReadSettings<AlignerDeep>(loader, "param", kFields, *this)) throw core::CV_Common_Exception(CV_E_MODEL_FAILED);
  LoadAlignNetwork(loader);
}

void AlignerDeep::Decode(float* input, int count, landmarks_result** faces) {
  std::vector<protector::ShadowBlob> inputs;
  inputs.emplace_back(input, protector::ShadowBlob::shape_t{count, channels_, height_, width_});
  const std::vector<protector::ShadowBlob> outputs = RequireOutputs(network_->Run(inputs, false));
  // One output means landmarks alone, and the score becomes 1; a second output supplies the score.
  if (outputs.size() > 2 || outputs[0].num() != count)
    throw core::CV_Common_Exception("output_blobs.size() == 1 || output_blobs.size() == 2", CV_E_OPERATION_FAILED);
  for (int i = 0; i < count; ++i) {
    landmarks_result& face = *faces[i];
    face.points.resize(points_count_);
    FillPoints(FaceOutput(outputs[0], count, 0)[i], face.points);
    face.score = outputs.size() == 2 ? FaceOutput(outputs[1], count, 1)[i][0] : 1;
    face.input_size = width_;
  }
}

void AlignerDeep::MapResultsToImage(const Transforms& transforms, landmarks_result** faces) {
  for (size_t i = 0; i < transforms.size(); ++i) {
    landmarks_result& face = *faces[i];
    // Has to come before the transform, which overwrites the crop coordinates.
    face.extra_points = face.points;
    TransformPoints3(transforms[i].crop_to_image, face.points);
    face.affine_matrix.resize(36);  // the readers take the first nine
    // Entries 9 to 35 keep their old values, or are zero where the vector has just grown.
    std::copy_n(transforms[i].image_to_crop, 9, face.affine_matrix.begin());
  }
}

}  // namespace kvsdk
