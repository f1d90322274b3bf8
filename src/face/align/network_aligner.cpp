/*
 * Turns face boxes or known landmarks into one crop per face, runs the network once over the whole
 * batch and carries the landmarks back into the image. LoadAlignNetwork must come first, as the
 * crops are built to the input size it reads. The entry points check the image, build their
 * transforms and hand over to Run, which passes the same transforms to the cutting and to the
 * mapping back, so results keep the order of the faces.
 */
#include "face/align/network_aligner.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "base/errors.h"
#include "base/numeric.h"
#include "face/align/crop.h"
#include "face/common/package.h"
#include "face/common/refusal.h"
#include "image/sdk_framework/warp.h"

namespace kvsdk {
namespace {

// Extends the shorter side of a rectangle about its centre; an odd pixel goes to the top or to the left.
cv_rect_t MakeSquare(cv_rect_t rect) {
  // In 64 bits, since the distance between two ints may not fit in one.
  const int64_t w = std::abs(int64_t{rect.right} - rect.left), h = std::abs(int64_t{rect.top} - rect.bottom);
  const auto extend = [](int64_t by, int& low, int& high) {
    low = base::Saturate<int>(low - (by + 1) / 2);
    high = base::Saturate<int>(high + by / 2);
  };
  // Both tests use the sizes from before, so at most one side grows. At 100 x 61 the missing 39
  // rows split into 20 above and 19 below.
  if (w > h) extend(w - h, rect.top, rect.bottom);
  if (h > w) extend(h - w, rect.left, rect.right);
  return rect;
}

}  // namespace

void AlignerBase::GetFaceRects(PointSets points, cv_rect_t* const* rects, int count, int width, int height) {
  for (int i = 0; i < count; ++i)
    *rects[i] = SquareAround(*points[i], static_cast<float>(width - 1), static_cast<float>(height - 1));
}

// The division by w makes perspective matrices work; with a last row of 0, 0, 1 it changes
// nothing. Scaling by 2 with an offset of (10, 20) takes (3, 4, 5) to (16, 28, 5).
void TransformPoints3(const float m[9], std::vector<Point3f>& points) {
  for (Point3f& point : points) {
    const auto [x, y, z] = point;
    const float w = m[6] * x + m[7] * y + m[8];
    point = {(m[0] * x + m[1] * y + m[2]) / w, (m[3] * x + m[4] * y + m[5]) / w, z};
  }
}

void NetworkAligner::LoadAlignNetwork(protector::ModelLoader& loader) {
  network_ = LoadNetwork(loader, "align");
  if (!network_) throw core::CV_Common_Exception(CV_E_MODEL_FAILED);
  const auto input = network_->GetInputDimension(0);
  channels_ = input[1];
  height_ = input[2];
  width_ = input[3];
  Require(channels_ == 1 || channels_ == 3,
          "!\"fast_align_getZscore_deep only can process 1 or 3 channels model input!\"");
  Require(height_ > 0 && width_ > 0, "input_h > 0 && input_w > 0");
  // Two output values make one point, so 212 values give 106 points.
  points_count_ = network_->GetOutputDimension(0)[1] / 2;
}

void NetworkAligner::RequireReadable(const cv_image_t* image) const {
  const auto [code, condition] = RefusalOf(name_, image);
  RequireOk(code, condition.c_str());
}

void NetworkAligner::Run(const cv_image_t* image, const Transforms& crops, landmarks_result** results) {
  // Without faces the network is not run and `results` is not touched.
  if (crops.empty()) return;
  const int count = static_cast<int>(crops.size());
  const std::unique_ptr<float[]> input = CutPatches(image, crops, {count, channels_, height_, width_}, input_);
  // The patches are freed when Run returns, so Decode must not keep the pointer.
  Decode(input.get(), count, results);
  MapResultsToImage(crops, results);
}

void NetworkAligner::AlignBatch(const cv_image_t* image, const std::vector<cv_rect_t>& rects,
                                landmarks_result** results, int rotation) {
  Require(rotation == 0 || rotation == 90 || rotation == 180 || rotation == 270, "rotation", CV_E_INVALID_ARGUMENT);
  RequireReadable(image);
  Transforms crops;
  // Squaring comes before widening, so the ratio adds equally on all sides: 100 x 61 becomes 100 x
  // 100, then 150 x 150 at ratio 0.25.
  for (const cv_rect_t& rect : rects)
    crops.push_back(imgbase::CropRectTransform(Widen(MakeSquare(rect), crop_ratio_), width_, height_, rotation));
  Run(image, crops, results);
}

// `results` is input as well: each face must arrive with its last landmarks, which place the crop
// before Run has them replaced.
void NetworkAligner::Align(const cv_image_t* image, landmarks_result** results, int count) {
  RequireReadable(image);
  Transforms crops;
  for (const landmarks_result* face : std::span(results, count)) {
    imgbase::CropTransformPair& crop = crops.emplace_back(PreviousTransform(*face));
    UpdateTransformIfMoved(crop, EstimateSimilarityToMeanPose(face->points, mean_pose_), width_, height_,
                           transform_threshold_);
  }
  Run(image, crops, results);
}

// Landmarks don't cover the forehead, so their middle lies below that of the face.
imgbase::Point_<float> NetworkAligner::MeanShift() const {
  // The minmax calls below need at least one point.
  if (mean_pose_.empty()) return {0, 0};
  const auto [left, right] = std::ranges::minmax(mean_pose_, {}, &imgbase::Point_<float>::x);
  const auto [top, bottom] = std::ranges::minmax(mean_pose_, {}, &imgbase::Point_<float>::y);
  // Half the sum of the extremes is the middle of the pose. In a crop 112 high, points from y = 40
  // to 100 give (140 - 112) / 2 = 14 pixels down.
  return {(left.x + right.x - static_cast<float>(width_)) / 2, (top.y + bottom.y - static_cast<float>(height_)) / 2};
}

// A box around landmarks comes to lie in its crop where the mean pose does. With the box in the middle the network
// would see every face too high, answer too low, and drift off a face whose next box comes from this answer.
void NetworkAligner::AlignRotatedRects(const cv_image_t* image, const std::vector<cv_rect_t>& rects,
                                       const std::vector<float>& degrees, landmarks_result** results) {
  Require(rects.size() == degrees.size(), "rects.size() == degrees.size()", CV_E_INVALID_ARGUMENT);
  // TurnedSquareAround takes a single width for both directions.
  Require(width_ == height_, "input_w == input_h", CV_E_OPERATION_FAILED);
  RequireReadable(image);
  const imgbase::Point_<float> shift = MeanShift();
  Transforms crops;
  for (size_t i = 0; i < rects.size(); ++i)
    crops.push_back(TurnedSquareAround(rects[i], crop_ratio_, degrees[i], width_, shift));
  Run(image, crops, results);
}

}  // namespace kvsdk
