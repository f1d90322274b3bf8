/*
 * Puts plain C calls in front of an aligner object and answers with result codes. Creation goes
 * through one template that turns library exceptions into codes; the path variants first open a
 * package and hand its loader on. The align functions check their arguments, prepare one result
 * for each face and meet in Run, which gets a readable image, lets a lambda fill the results and
 * converts them to records that the caller owns. The last function needs no aligner: it computes a
 * square from landmark points alone.
 */
#include "face/align/operations.h"

#include <algorithm>
#include <cmath>

#include "base/errors.h"
#include "base/numeric.h"
#include "face/align/aligner_deep.h"
#include "face/align/aligner_occlusion.h"
#include "sdk_model/open_package.h"

using kvsdk::AlignerBase;

namespace {

// `make` returns a new object, which the caller owns from then on. *aligner is written only when
// `make` returns, so a failed creation leaves it as it was.
template <class Make>
int Create(protector::ModelLoader* loader, AlignerBase** aligner, Make make) {
  if (!loader || !aligner) return CV_E_INVALID_ARGUMENT;
  try {
    *aligner = make(*loader);
    return CV_OK;
  } catch (const kvsdk::core::CV_Common_Exception&) {
    // Only this exception type becomes a code; others, such as std::bad_alloc from new, pass on to
    // the caller.
    return kvsdk::core::ResultOfException(CV_E_OPERATION_FAILED);
  }
}

// A non-zero code from Open is returned as it is, without a call of `create`. The package is a
// local and goes away on return, after the aligner has been built from it.
int CreateFromPath(int (*create)(protector::ModelLoader*, AlignerBase**), const char* path, AlignerBase** aligner) {
  Package package;
  const int code = package.Open(path);
  return code ? code : create(package.get(), aligner);
}

// The common frame of the align operations: `align(image, results)` fills the results in place.
template <class Align>
int Run(AlignerBase& aligner, const cv_image_t* image, std::vector<kvsdk::landmarks_result> results, Align align,
        cv_landmark_result_t** out) {
  // May own the converted copy, so it has to live until `align` has returned.
  AlignerImage readable;
  if (const int code = readable.Prepare(aligner, image)) return code;
  // The pointers lead into `results`, which must not grow or move until `align` is done.
  std::vector<kvsdk::landmarks_result*> pointers;
  for (kvsdk::landmarks_result& result : results) pointers.push_back(&result);
  align(readable.get(), pointers.data());
  *out = ToRecords(results, kIdentityMatrix).release();
  return CV_OK;
}

}  // namespace

int AlignerImage::Prepare(AlignerBase& aligner, const cv_image_t* image) {
  const std::vector<int> formats = aligner.GetSupportedFormats();
  // The pixel format is compared as a number with the list; a match borrows the caller's image,
  // which then has to outlive this object.
  if (std::find(formats.begin(), formats.end(), static_cast<int>(image->pixel_format)) != formats.end()) {
    image_ = image;
    return CV_OK;
  }
  cv_image_t* copy = nullptr;
  // The first format is the target of the conversion, so an aligner has to list at least one.
  // Width and height stay those of the input.
  const int code = cv_image_allocate(image->width, image->height, static_cast<cv_pixel_format>(formats[0]), &copy);
  if (code) return code;
  // Ownership is taken before the conversion, so the copy is also freed when that fails. The image
  // from get() is meant for use only after CV_OK.
  copy_.reset(copy);
  image_ = copy;
  return cv_common_color_convert(image, copy);
}

int cv_common_alignment_deep_create(protector::ModelLoader* loader, AlignerBase** aligner) {
  return Create(loader, aligner, [](protector::ModelLoader& package) { return new kvsdk::AlignerDeep(package); });
}

int cv_common_alignment_occlusion_create(protector::ModelLoader* loader, AlignerBase** aligner) {
  return Create(loader, aligner,
                [](protector::ModelLoader& package) { return new kvsdk::AlignerOcclusion(package, 0); });
}

int cv_common_alignment_deep_create_from_path(const char* path, AlignerBase** aligner) {
  return CreateFromPath(cv_common_alignment_deep_create, path, aligner);
}

int cv_common_alignment_occlusion_create_from_path(const char* path, AlignerBase** aligner) {
  return CreateFromPath(cv_common_alignment_occlusion_create, path, aligner);
}

// Null is allowed, since delete ignores it.
void cv_common_alignment_deep_destroy(AlignerBase* aligner) { delete aligner; }

int cv_common_alignment_set_config(AlignerBase* aligner, int key, unsigned value, unsigned* effective) {
  // The cast gives null both for a null handle and for an aligner of another kind, so both end in
  // CV_E_INVALID_HANDLE.
  auto* occlusion = dynamic_cast<kvsdk::AlignerOcclusion*>(aligner);
  return occlusion ? occlusion->SetConfig(key, value, effective) : CV_E_INVALID_HANDLE;
}

void cv_common_alignment_release_net(AlignerBase* aligner) {
  // Null and other kinds of aligner are passed over without a report, as there is no result code.
  if (auto* occlusion = dynamic_cast<kvsdk::AlignerOcclusion*>(aligner)) occlusion->ReleaseNet();
}

int cv_common_alignment_deep_get_points_cout(AlignerBase* aligner, int* count) {
  if (!aligner) return CV_E_INVALID_HANDLE;
  if (!count) return CV_E_INVALID_ARGUMENT;
  *count = aligner->GetPointsCount();
  return CV_OK;
}

int cv_common_alignment_deep_get_points_count2(AlignerBase* aligner, int* count) {
  if (!aligner) return CV_E_INVALID_HANDLE;
  if (!count) return CV_E_INVALID_ARGUMENT;
  *count = aligner->GetResultPointsCount();
  return CV_OK;
}

int cv_common_alignment_deep_get_mean_pose(AlignerBase* aligner, cv_landmark_result_t** out) {
  if (!aligner) return CV_E_INVALID_HANDLE;
  if (!out) return CV_E_INVALID_ARGUMENT;
  AlignerBase::Points pose;
  try {
    pose = aligner->GetMeanPose();
  } catch (const kvsdk::core::unimplement&) {
    // An aligner without a mean pose says so by this exception. *out is not written then.
    return CV_E_NOT_SUPPORTED;
  }
  // The parentheses set the whole record to zero, so fields that are not filled below are 0. The
  // owner exists before the points are allocated, so the record is not lost if that allocation
  // throws. The caller gets an array of one record.
  LandmarksArray record(new cv_landmark_result_t[1](), {1});
  record[0].points = new Point3f[pose.size()];
  record[0].count = static_cast<int32_t>(pose.size());
  std::transform(pose.begin(), pose.end(), record[0].points, [](auto point) { return Point3f{point.x, point.y, 0}; });
  *out = record.release();
  return CV_OK;
}

int cv_common_alignment_align_by_rect(AlignerBase* aligner, const cv_image_t* image, const cv_rect_t* rects, int count,
                                      int rotate_degrees, cv_landmark_result_t** out) {
  if (!aligner) return CV_E_INVALID_HANDLE;
  if (!image || !image->data || !rects || count < 1 || !out) return CV_E_INVALID_ARGUMENT;
  return Run(
      *aligner, image, std::vector<kvsdk::landmarks_result>(count),
      [&](const cv_image_t* readable, auto** results) {
        aligner->AlignBatch(readable, {rects, rects + count}, results, rotate_degrees);
      },
      out);
}

int cv_common_alignment_align_by_rotated_rect(AlignerBase* aligner, const cv_image_t* image, const cv_rect_t* rects,
                                              const float* degrees, int count, cv_landmark_result_t** out) {
  if (!aligner) return CV_E_INVALID_HANDLE;
  if (!image || !image->data || !rects || !degrees || count < 1 || !out) return CV_E_INVALID_ARGUMENT;
  return Run(
      *aligner, image, std::vector<kvsdk::landmarks_result>(count),
      [&](const cv_image_t* readable, auto** results) {
        aligner->AlignRotatedRects(readable, {rects, rects + count}, {degrees, degrees + count}, results);
      },
      out);
}

int cv_common_alignment_align_by_pose(AlignerBase* aligner, const cv_image_t* image,
                                      const cv_landmark_result_t* previous, int count, cv_landmark_result_t** out) {
  if (!aligner) return CV_E_INVALID_HANDLE;
  if (!image || !image->data || !previous || count < 1 || !previous->points || !out) return CV_E_INVALID_ARGUMENT;
  // All records are examined before the first is converted, so one unreadable record refuses the
  // whole batch.
  if (!std::all_of(previous, previous + count, IsReadable)) return CV_E_INVALID_ARGUMENT;
  std::vector<kvsdk::landmarks_result> results;
  // Here the results enter Run already filled with the previous landmarks, where the two rectangle
  // functions pass fresh ones.
  for (int i = 0; i < count; ++i) results.push_back(FromRecord(previous[i], kIdentityMatrix));
  return Run(
      *aligner, image, std::move(results),
      [&](const cv_image_t* readable, auto** faces) { aligner->Align(readable, faces, count); }, out);
}

void cv_common_alignment_deep_release_result(cv_landmark_result_t* records, int count) {
  ReleaseLandmarks(records, count);
}

int cv_face_rect_from_landmarks(const cv_point2_t* points, int count, cv_rect_t* rect) {
  if (!points || !rect) return CV_E_INVALID_ARGUMENT;
  if (count != 5 && count != 21 && count != 106) return kUnsupportedPointCount;
  cv_point2_t few[21];
  if (count == 106) {
    // `few` is declared outside this block because `points` refers to it until the end of the
    // function.
    ConvertPoints106To21(points, few);
    points = few;
  }
  // In a set of 21 the eyes, nose and mouth corners are the last five, indices 16 to 20. A set of
  // 106 has become one of 21 by now, so it moves too.
  if (count != 5) points += 16;

  // Eyes and mouth of a face in a square of 40 units.
  constexpr float kSide = 40;
  const imgbase::Point_<float> reference[] = {
      {10.651996f, 10.455032f}, {29.486675f, 10.080263f}, {20.422268f, 30.324484f}};
  // The mouth counts as the middle between its corners, points 3 and 4; the nose, point 2, is not
  // used.
  const imgbase::Point_<float> face[] = {{points[0].x, points[0].y},
                                         {points[1].x, points[1].y},
                                         {(points[3].x + points[4].x) / 2, (points[3].y + points[4].y) / 2}};
  float to_square[9], to_image[9];
  // The three pairs determine a rotation, one scale and a shift. Only the inverse is used, to
  // carry the corners of the 40 unit square back into the image.
  imgbase::findNonreflectiveSimilarity(face, reference, 3, to_square, to_image);
  std::vector<imgbase::Point_<float>> corners = {{0, 0}, {0, kSide}, {kSide, kSide}, {kSide, 0}};
  imgbase::TransformPoints(to_image, corners, corners);
  float longest = 0, x = 0, y = 0;
  // The mean of the corners is the centre, and the longest edge, compared as a square, gives the
  // side. The tilt is dropped: a square of side 80 turned by 30 degrees gives an upright one of
  // 80, not its bounding box of about 109.
  for (int i = 0; i < 4; ++i) {
    const auto a = corners[i], b = corners[(i + 1) % 4];
    longest = std::max(longest, (a.x - b.x) * (a.x - b.x) + (a.y - b.y) * (a.y - b.y));
    x += a.x / 4;
    y += a.y / 4;
  }
  const float side = std::sqrt(longest);
  using base::Saturate;
  rect->left = Saturate<int>(x - side / 2);
  rect->top = Saturate<int>(y - side / 2);
  // Right and bottom are built from the finished left and top with the same converted side, so
  // width and height stay equal where no limit is reached. The 64 bit sum cannot overflow when
  // left is near the end of the int range.
  rect->right = Saturate<int>(int64_t{rect->left} + Saturate<int>(side));
  rect->bottom = Saturate<int>(int64_t{rect->top} + Saturate<int>(side));
  return CV_OK;
}
