/*
 * Runs a landmark network whose set of outputs depends on the package, and spreads the outputs
 * over the faces of a batch. Decode calls RunNetwork, checks the number of outputs, lets
 * DecodePoints write points and defaults, and then lets the optional outputs replace those
 * defaults. MapResultsToImage moves the points from the crop into the image and stores the crop
 * matrix, which PreviousTransform can read back from the same record later. The has_ flags fix the
 * place of each output, so settings and network have to agree.
 */
#include "face/align/aligner_occlusion.h"

#include <algorithm>
#include <cmath>

#include "base/errors.h"
#include "base/numeric.h"
#include "face/align/crop.h"
#include "face/align/network_output.h"
#include "face/common/package.h"

namespace kvsdk {
namespace {

// ---- What an output tells about each face ----

void DecodeScores(const protector::ShadowBlob& output, int count, landmarks_result** faces) {
  const FaceOutput scores(output, count, 1);
  for (int i = 0; i < count; ++i) faces[i]->score = scores[i][0];
}

// Two scores for each point: that it is hidden, and that it is visible. Points without them count as visible.
void DecodeOcclusion(const protector::ShadowBlob& output, size_t size, int count, landmarks_result** faces) {
  const FaceOutput pairs(output, count, 0);
  for (int i = 0; i < count; ++i) {
    landmarks_result& face = *faces[i];
    face.occlusion.assign(size, 1);
    face.point_values.assign(size, 1.f);
    // The network may give fewer pairs than there are points, for example none for region points.
    // Points past the last pair keep the values assigned above.
    for (size_t p = 0; p < std::min(size, pairs[i].size() / 2); ++p) {
      const float hidden = pairs[i][2 * p], visible = pairs[i][2 * p + 1], most = std::max(hidden, visible);
      // A softmax of the two scores. The larger one is subtracted first, so exp never sees a
      // positive number and cannot overflow. Hidden 1 and visible 3 give e = 1 and a value of 1 /
      // (exp(-2) + 1), about 0.88.
      const float e = std::exp(visible - most);
      face.occlusion[p] = hidden <= visible;
      face.point_values[p] = e / (std::exp(hidden - most) + e);
    }
  }
}

// Two scores for each eye, of which the second tells how open it is.
void DecodeEyes(const protector::ShadowBlob& output, float threshold, int count, landmarks_result** faces) {
  const FaceOutput scores(output, count, 4);
  // Reads entries 1 and 3 of the four, one for each eye.
  for (int i = 0; i < count; ++i)
    for (int eye : {0, 1}) faces[i]->eye_scores[eye] = RemapScoreAtThreshold(scores[i][2 * eye + 1], threshold);
}

void DecodeMouths(const protector::ShadowBlob& output, float threshold, int count, landmarks_result** faces) {
  const FaceOutput scores(output, count, 1);
  for (int i = 0; i < count; ++i) faces[i]->mouth_score = RemapScoreAtThreshold(scores[i][0], threshold);
}

}  // namespace

// ---- Settings ----

struct AlignerOcclusion::Settings {
  using Field = JsonField<AlignerOcclusion>;

  static constexpr Field kFields[] = {
      {"mean_pose", [](const Json& v, AlignerOcclusion& a) { return ReadMeanPose(v, a.mean_pose_); }},
      {"crop_ratio",
       [](const Json& v, AlignerOcclusion& a) {
         a.crop_ratio_ = static_cast<float>(v.Number());
         return true;
       }},
      {"has_score", IfSameKind<&AlignerOcclusion::has_score>},
      {"has_occlusion", IfSameKind<&AlignerOcclusion::has_occlusion>},
      {"has_eye_score", IfSameKind<&AlignerOcclusion::has_eye_score>},
      {"eye_threshold", IfSameKind<&AlignerOcclusion::eye_threshold>},
      {"has_mouth_score", IfSameKind<&AlignerOcclusion::has_mouth_score>},
      {"mouth_threshold", IfSameKind<&AlignerOcclusion::mouth_threshold>},
      {"has_roi", IfSameKind<&AlignerOcclusion::has_roi>},
      {"roi_scale", IfSameKind<&AlignerOcclusion::roi_scale>},
      {"top_layer", IfSameKind<&AlignerOcclusion::top_layer>},
      {"align_from", AppendedIfPresent<&AlignerOcclusion::align_from>},
      {"align_to", AppendedIfPresent<&AlignerOcclusion::align_to>},
      {"is_int8", IfSameKind<&AlignerOcclusion::is_int8>},
      {"is_int16",
       [](const Json& v, AlignerOcclusion& a) {
         // RunNetwork and HasSecondStage recognise whole-number input by is_int8 alone, so it has
         // to follow this flag. A false value clears both, and a value that is not a boolean
         // changes nothing.
         if (v.IsBool()) a.is_int16 = a.is_int8 = v.Bool();
         return true;
       }},
      {"force_point_count", IfSameKind<&AlignerOcclusion::force_point_count>},
      {"align_threshold", IfPresent<&AlignerOcclusion::align_threshold>},
      {"quality_threshold", IfPresent<&AlignerOcclusion::quality_threshold>},
      {"roll_smooth_threshold", IfPresent<&AlignerOcclusion::roll_smooth_threshold>},
  };
};

AlignerOcclusion::AlignerOcclusion(protector::ModelLoader& loader, int top_layer_switch)
    : NetworkAligner("AlignerOcclusion"), top_layer_switch_(top_layer_switch) {
  Require(ReadSettings<AlignerOcclusion>(loader, "param", Settings::kFields, *this) &&
              ReadSettings<InputSettings>(loader, "param", kInputFields, input_),
          "the entry \"param\" can be read");
  // HasSecondStage looks only at align_from, while RunNetwork reads align_to[0]; one list without
  // the other is therefore refused here.
  Require(align_from.empty() == align_to.empty(), "align_from.empty() == align_to.empty()");
  LoadAlignNetwork(loader);
  if (!input_.Serves(channels_, "input_channel==norm_mean.size()&&input_channel==norm_std.size()"))
    throw core::CV_Common_Exception(CV_E_MODEL_FAILED);
  // A forced count has to be in place before the total is built on it.
  if (force_point_count > 0) points_count_ = force_point_count;
  total_count_ = points_count_;
  // Each region has two outputs, boxes and then points. A box row holds five values, of which
  // DecodeRegions reads the last four as edges. A point row holds x and y in turn, so a row of 96
  // values adds 48 points to the total.
  for (int region = 0; region < RegionCount(); ++region) {
    const auto box = network_->GetOutputDimension(BoxOutput(region));
    const auto points = network_->GetOutputDimension(BoxOutput(region) + 1);
    Require(box[1] == 5, "roi_param_dim[1] == 5");
    Require(points[0] == box[0], "roi_point_dim[0] == roi_param_dim[0]");
    total_count_ += points[1] / 2;
  }
}

std::vector<int> AlignerOcclusion::GetSupportedFormats() {
  return {CV_PIX_FMT_GRAY8, CV_PIX_FMT_BGR888, CV_PIX_FMT_BGRA8888, CV_PIX_FMT_RGB888, CV_PIX_FMT_RGBA8888};
}

int AlignerOcclusion::SetConfig(int key, uint32_t value, uint32_t* effective) {
  switch (key) {
    case kTopLayer:
      // Here and for the crop threshold, a value out of range is replaced and not refused: by 0
      // for the switch, by 20 for the threshold, which is stored as 0.02. The caller learns the
      // replacement through `effective`.
      value = value < 2 ? value : 0;
      top_layer_switch_ = value;
      break;
    case kCropThreshold:
      value = value <= 1000 ? value : 20;
      transform_threshold_ = static_cast<float>(value) / 1000;
      break;
    case kPointCount:
      if (value > 1000) return CV_E_INVALID_ARGUMENT;
      // From here on the total leaves no room for region points, so DecodeRegions writes none.
      force_point_count = points_count_ = total_count_ = static_cast<int>(value);
      break;
    case kStagedRun:
      if (value > 1) return CV_E_INVALID_ARGUMENT;
      staged_run_ = value;
      break;
    default:
      return CV_E_INVALID_ARGUMENT;
  }
  if (effective) *effective = value;
  return CV_OK;
}

int AlignerOcclusion::GetConfig(Key key) const {
  if (key == kTopLayer) return static_cast<int>(top_layer_switch_);
  if (key == kCropThreshold) return static_cast<int>(transform_threshold_ * 1000.0);
  return staged_run_;
}

imgbase::CropTransformPair AlignerOcclusion::PreviousTransform(const landmarks_result& face) const {
  // MapResultsToImage stores exactly nine values. A record of another size, such as an empty one,
  // has no crop to go on from and gets the default pair.
  if (face.affine_matrix.size() != 9) return {};
  const imgbase::CropTransformPair pair = CropTransform(face.affine_matrix.data());
  return IsFinite(pair) ? pair : imgbase::CropTransformPair{};  // a record that never had a crop may hold zeros
}

// ---- Runs ----

std::vector<protector::ShadowBlob> AlignerOcclusion::RunNetwork(float* input, int count, bool to_top_layer,
                                                                protector::ShadowBlob* first_points) {
  const protector::ShadowBlob::shape_t shape = {count, channels_, height_, width_};
  std::vector<protector::ShadowBlob> inputs;
  if (is_int8)
    inputs.push_back(ToIntegers(input, shape, is_int16 ? sdk_cv::ELEMENT_TYPE_INT16 : sdk_cv::ELEMENT_TYPE_UINT8));
  else
    inputs.emplace_back(input, shape);

  // A staged run computes only the layers from align_from to align_to. Without it the whole
  // network runs, or the part up to the top layer. Whole-number input has no second stage, so it
  // takes the latter way whatever staged_run_ says.
  const bool only_second = HasSecondStage() && staged_run_;
  std::vector<protector::ShadowBlob> outputs =
      RequireOutputs(only_second ? network_->Run(inputs, align_from, align_to, false)
                                 : network_->Run(inputs, nullptr, to_top_layer ? top_layer.c_str() : nullptr, false));
  if (!HasSecondStage()) return outputs;
  // Saved before output 0 is replaced by the refined points, which Decode expects in that place.
  // After a staged run first_points stays empty, and DecodePoints then leaves extra_points alone.
  if (!only_second) *first_points = outputs[0];
  outputs[0] = network_->GetBlobByName(align_to[0], false);
  return outputs;
}

void AlignerOcclusion::Decode(float* input, int count, landmarks_result** faces) {
  // staged_run_ overrides the stop at the top layer, but only for floating-point input.
  const bool to_top_layer = StopsAtTopLayer() && !(staged_run_ && !is_int8);
  // Regions are not decoded after a stop at the top layer, so the faces then get no entries for
  // region points.
  const size_t size = static_cast<size_t>(to_top_layer ? points_count_ : total_count_);
  protector::ShadowBlob first_points;
  const std::vector<protector::ShadowBlob> outputs = RunNetwork(input, count, to_top_layer, &first_points);
  // Has to come before the outputs are indexed, since their places follow from the has_ flags
  // alone. With score, occlusion and regions but no eyes or mouths, the boxes start at output 3
  // and 3 + 2 * 3 = 9 outputs are expected.
  if (outputs[0].num() != count || static_cast<int>(outputs.size()) != OutputCount())
    throw core::CV_Common_Exception("the outputs of the network \"align\" do not fit its settings",
                                    CV_E_OPERATION_FAILED);

  // Goes first, because it resets the face, eye and mouth scores that the calls below fill in.
  DecodePoints(outputs[0], first_points, size, count, faces);
  if (has_score) DecodeScores(outputs[ScoreOutput()], count, faces);
  if (has_occlusion) DecodeOcclusion(outputs[OcclusionOutput()], size, count, faces);
  if (has_eye_score) DecodeEyes(outputs[EyesOutput()], eye_threshold, count, faces);
  if (has_mouth_score) DecodeMouths(outputs[MouthOutput()], mouth_threshold, count, faces);
  if (!to_top_layer) DecodeRegions(outputs, count, faces);
}

void AlignerOcclusion::DecodePoints(const protector::ShadowBlob& output, const protector::ShadowBlob& first_points,
                                    size_t size, int count, landmarks_result** faces) const {
  const FaceOutput points(output, count, 0);
  for (int i = 0; i < count; ++i) {
    landmarks_result& face = *faces[i];
    face.points.resize(size);
    // Fills only the first points_count_ entries; those behind them belong to the regions.
    FillPoints(points[i], std::span(face.points).first(points_count_));
    if (first_points.data) {
      face.extra_points.resize(size);
      FillPoints(FaceOutput(first_points, count, 0)[i], std::span(face.extra_points).first(points_count_));
    }
    face.input_size = width_;
    face.score = 1;
    face.eye_scores[0] = face.eye_scores[1] = 1;
    face.mouth_score = 0;
    // Without an occlusion output, values already in the record stay as long as there is one for
    // each point. With another size they would no longer line up with the points, so they are
    // dropped.
    if (!has_occlusion && face.occlusion.size() != size) {
      face.occlusion.clear();
      face.point_values.clear();
    }
  }
}

void AlignerOcclusion::DecodeRegions(const std::vector<protector::ShadowBlob>& outputs, int count,
                                     landmarks_result** faces) const {
  size_t first = points_count_;  // of the region, among the points of a face
  for (int region = 0; region < RegionCount(); ++region) {
    const FaceOutput boxes(outputs[BoxOutput(region)], count, 5), refined(outputs[BoxOutput(region) + 1], count, 0);
    const bool mirrored = region == 2;
    // Limited by the room left in the face as well as by the output, so the loop below cannot
    // write past the end of its points.
    const size_t n = std::min(refined[0].size() / 2, total_count_ - first);
    for (int i = 0; i < count; ++i) {
      const float *box = boxes[i].data() + 1, *q = refined[i].data();
      const float left = box[0], top = box[1], right = box[2], bottom = box[3];
      for (size_t p = 0; p < n; ++p) {
        // With a roi_scale of 48, a value of 12 lies a quarter of the way across. In a box from 40
        // to 80 that is x = 50, or x = 70 in the mirrored region. Only x is mirrored.
        const float across = q[2 * p] / roi_scale, down = q[2 * p + 1] / roi_scale;
        Point3f& point = faces[i]->points[first + p];
        point.x = left + (mirrored ? 1 - across : across) * (right - left);
        point.y = top + down * (bottom - top);
      }
    }
    first += n;
  }
}

void AlignerOcclusion::MapResultsToImage(const Transforms& transforms, landmarks_result** faces) {
  // After a full run with two stages extra_points already holds the points of the first stage and
  // must not be overwritten. Otherwise it takes the crop coordinates, before the points move into
  // the image.
  const bool keep_crop_points = !HasSecondStage() || staged_run_;
  for (size_t i = 0; i < transforms.size(); ++i) {
    const imgbase::CropTransformPair& pair = transforms[i];
    landmarks_result& face = *faces[i];
    if (keep_crop_points) face.extra_points = face.points;
    TransformPoints3(pair.crop_to_image, face.points);
    face.affine_matrix.assign(pair.image_to_crop, pair.image_to_crop + 9);
  }
}

}  // namespace kvsdk
