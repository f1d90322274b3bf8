// What the detector and the tracker do alike to the face records that they hand out.
#pragma once

#include <memory>

#include "base/api_log.h"
#include "cv_face.h"
#include "face/common/landmarks.h"
#include "face/pose/pose.h"

// Frees the records, as many as there are, and the array.
void ReleaseFaces(cv_face_result_t* faces, int count);

struct FacesDeleter {
  int count;
  void operator()(cv_face_result_t* faces) const { ReleaseFaces(faces, count); }
};
using FaceArray = std::unique_ptr<cv_face_result_t[], FacesDeleter>;
FaceArray NewFaces(int count);  // zeroed

// The box around the landmarks: of more than 106 the first 120 and the last 13 count.
cv_rect_t RectFromLandmarks(const cv_face_landmarks_t& landmarks);

// The square around the first 106 landmarks; with a margin around 21, which hold no contour.
cv_rect_t SquareFromLandmarks(const cv_face_landmarks_t& landmarks);

// Pose and eye distance from the first 106 landmarks. Returns the estimator's code; after a failure the pose stays.
cv_result_t MeasurePose(const base::ApiLog& log, posesdk::PoseBase* estimator, cv_face_result_t& face);

// The extra points: the groups of 285 points from a dense set, which also cuts the record's own landmarks to 106; the
// first 106 landmarks with the arc over the forehead; or all landmarks. With too few for one, the next takes its place.
enum class ExtraPoints { kLandmarks, kForehead, kDense };
void AddExtraPoints(const base::ApiLog& log, ExtraPoints wanted, cv_face_result_t& face);

// Carries the records from the working image back into the given one, which was resized and turned for it.
void ProcessResult(cv_face_result_t* faces, int count, const cv_image_t& working, int orientation,
                   const cv_image_t& given);
