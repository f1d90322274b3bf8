// What every landmark aligner offers: it crops faces, runs a network on the crops and returns landmarks.
#pragma once

#include <vector>

#include "cv_face.h"
#include "face/common/landmarks.h"
#include "image/sdk_framework/geometry.h"

namespace kvsdk {

// Used by one thread at a time. Images are GRAY8, BGR888, RGB888, BGRA8888 or RGBA8888; every call takes all faces of
// an image in one network run. A refused image or a network that does not fit throws CV_Common_Exception.
class AlignerBase {
 public:
  using Points = std::vector<imgbase::Point_<float>>;
  using PointSets = const std::vector<Point3f>* const*;

  virtual ~AlignerBase() = default;

  // Faces given as rectangles, all turned by the same 0, 90, 180 or 270 degrees.
  virtual void AlignBatch(const cv_image_t* image, const std::vector<cv_rect_t>& rects, landmarks_result** results,
                          int rotation) = 0;
  // Faces whose landmarks are known from the frame before. A face that hardly moves keeps its crop.
  virtual void Align(const cv_image_t* image, landmarks_result** results, int count) = 0;
  // Faces given as rectangles, each turned by its own angle.
  virtual void AlignRotatedRects(const cv_image_t* image, const std::vector<cv_rect_t>& rects,
                                 const std::vector<float>& degrees, landmarks_result** results) = 0;

  virtual int GetPointsCount() = 0;
  virtual int GetResultPointsCount() { return GetPointsCount(); }
  virtual float GetAlignThreshold() { return 0.1f; }
  virtual float GetQualityThreshold() { return 9.5f; }
  virtual float GetRollSmoothThreshold() { return 0.5f; }
  virtual Points GetMeanPose() = 0;
  virtual std::vector<int> GetSupportedFormats() { return {CV_PIX_FMT_GRAY8}; }  // the first one is the best

  // Squares around point sets, with a margin for sets of up to 21 points, which hold no contour.
  virtual void GetFaceRects(PointSets points, cv_rect_t* const* rects, int count, int width, int height);
  virtual void GetFaceRectsFromArray(PointSets points, cv_rect_t* const* rects, int count, int width, int height) {
    GetFaceRects(points, rects, count, width, height);
  }
  virtual std::vector<int> GetAuxiliaryList() { return {}; }

  // Second names of the operations above.
  void AlignByRect(const cv_image_t* image, const std::vector<cv_rect_t>& rects, landmarks_result** results,
                   int degrees) {
    AlignBatch(image, rects, results, degrees);
  }
  void AlignByPose(const cv_image_t* image, landmarks_result** results, int count) { Align(image, results, count); }
  void AlignByRotatedRect(const cv_image_t* image, const std::vector<cv_rect_t>& rects,
                          const std::vector<float>& degrees, landmarks_result** results) {
    AlignRotatedRects(image, rects, degrees, results);
  }
  int GetOutputPointsCount() { return GetResultPointsCount(); }
  void GetFaceRectsFromPoints(PointSets points, cv_rect_t* const* rects, int count, int width, int height) {
    GetFaceRects(points, rects, count, width, height);
  }
  void GetFaceRectsFromPointArrays(PointSets points, cv_rect_t* const* rects, int count, int width, int height) {
    GetFaceRectsFromArray(points, rects, count, width, height);
  }
  std::vector<int> GetExtraList() { return GetAuxiliaryList(); }
};

}  // namespace kvsdk
