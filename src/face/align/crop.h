// Faces cut out of an image and turned into the input of a network: planes blue, green, red, or one gray plane,
// normalised. Crops outside of the image show the border pixel of the warps. Pixel types: those of VisitImage.
#pragma once

#include <memory>
#include <vector>

#include "cv_face.h"
#include "face/align/input_settings.h"
#include "face/common/landmarks.h"
#include "image/sdk_framework/geometry.h"
#include "image/sdk_framework/image_view.h"
#include "image/sdk_framework/warp.h"
#include "sdk_model/shadow_blob.h"

// ---- Planes ----

// To mean 0 and sample deviation 1, in place; returns the divisor. n is at least 1.
float SampleStdDev(float* values, int n);
void ConvertU8ToF32(const unsigned char* src, float* dst, int width, int height);
void CopyF32Plane(const float* src, float* dst, int width, int height);
// Into the first rows of a packed image of the same width, at mean 0 and deviation 1. base::ImageError for another.
void ConvertU8ImageToNormalizedF32(const imgbase::CImageRef<unsigned char>& src, imgbase::CImageRef<float>& dst);
// a * b pixels of three bytes into three planes.
void ConvertC3U8ToPlanarF32(const uint8_t* src, float* dst, int a, int b);
void NormalizePlanesStandard(float* data, int planes, int a, int b);
void NormalizePlanesStatic(float* data, int planes, int a, int b, const std::vector<float>& mean,
                           const std::vector<float>& deviation);
// The values cut to whole numbers of the type, for networks that take bytes or 16-bit integers.
protector::ShadowBlob ToIntegers(const float* values, const protector::ShadowBlob::shape_t& shape,
                                 sdk_cv::ElementType type);

// ---- Geometry ----

// The similarity that carries the landmarks onto the mean pose, over as many points as the shorter list has.
void EstimateSimilarityToMeanPose(const std::vector<Point3f>& landmarks,
                                  const std::vector<imgbase::Point_<float>>& mean_pose, float* to_mean,
                                  float* from_mean);

// Takes the candidate when it moves the corners of the crop by more than `threshold` diagonals. A crop that stays where
// it is shows the network the same pixels, and the landmarks stand still.
void UpdateTransformIfMoved(imgbase::CropTransformPair& current, const imgbase::CropTransformPair& candidate, int width,
                            int height, float threshold);

// Both steps, with a similarity or a perspective fit.
void FitToMeanPose(const std::vector<Point3f>& landmarks, const std::vector<imgbase::Point_<float>>& mean_pose,
                   imgbase::CropTransformPair& pair, int width, int height, bool similarity, float threshold);

// The box with `ratio` of its size added on every side.
imgbase::FaceBox Widen(const cv_rect_t& rect, float ratio);

// The pair to the matrix from image to crop. It is not finite when the matrix cannot be inverted.
imgbase::CropTransformPair CropTransform(const float image_to_crop[9]);
bool IsFinite(const imgbase::CropTransformPair& pair);

// A square of `side` pixels around the centre, turned by `degrees`, onto a crop of `width` pixels. The centre comes to
// lie `shift` pixels of the crop off its middle.
imgbase::CropTransformPair TurnedSquare(imgbase::Point_<float> centre, float side, float degrees, int width,
                                        imgbase::Point_<float> shift = {0, 0});

// ---- Crops ----

// The frame through the crop that fits the face to the mean pose, or through the one that the pair still holds.
template <class T>
void fast_align_warp_meanpose(const std::vector<Point3f>& landmarks,
                              const std::vector<imgbase::Point_<float>>& mean_pose, const imgbase::CImageRef<T>& image,
                              imgbase::CImageRef<T>& crop, imgbase::CropTransformPair& pair, const T* border,
                              bool similarity, int interpolate, float threshold);

template <class T>
std::unique_ptr<float[]> fast_align_getZscore_meanpose(const imgbase::CImageRef<T>& image,
                                                       const std::vector<std::vector<Point3f>>& faces,
                                                       const std::vector<imgbase::Point_<float>>& mean_pose,
                                                       int input_w, int input_h, int input_channel,
                                                       imgbase::CropTransformPair* pairs, bool similarity,
                                                       const InputSettings& input, float threshold);

// Boxes, each widened by `crop_ratio` of its size on every side, turned by 0, 90, 180 or 270 degrees.
template <class T>
std::unique_ptr<float[]> fast_align_getZscore_batch_deep(const imgbase::CImageRef<T>& image,
                                                         const std::vector<cv_rect_t>& rects, int input_w, int input_h,
                                                         int input_c, imgbase::CropTransformPair* transforms,
                                                         int degrees, const InputSettings& input, float crop_ratio);

namespace kvsdk {

// Squares over the longer side of each box, widened by `ratio` of it on every side, each turned by its own angle. For
// `shift` see TurnedSquare.
template <class T>
std::unique_ptr<float[]> CropFacePatches(const imgbase::CImageRef<T>& image, const std::vector<cv_rect_t>& rects,
                                         const std::vector<float>& degrees, int input_w, int input_h, int input_c,
                                         imgbase::CropTransformPair* transforms, const InputSettings& input,
                                         float ratio, imgbase::Point_<float> shift = {0, 0});

}  // namespace kvsdk

// The crops that the transforms describe, one after the other into `output`.
template <class T>
void WarpPerspective_Align(const imgbase::CImageRef<T>& image,
                           const std::vector<imgbase::CropTransformPair>& transforms, int width, int height,
                           int model_channels, const InputSettings& input, float* output);
