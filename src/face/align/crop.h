// Faces cut out of an image and turned into the input of a network: planes blue, green, red, or one gray plane,
// normalised. Crops outside of the image show the border pixel of the warps.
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

// The crops that carry landmarks onto the mean pose, over as many points as the shorter list has: turned and scaled, or
// for aligners whose crop may lean.
imgbase::CropTransformPair EstimateSimilarityToMeanPose(const std::vector<Point3f>& landmarks,
                                                        const std::vector<imgbase::Point_<float>>& mean_pose);
imgbase::CropTransformPair EstimatePerspectiveToMeanPose(const std::vector<Point3f>& landmarks,
                                                         const std::vector<imgbase::Point_<float>>& mean_pose);

// Takes the candidate when it moves the corners of the crop by more than `threshold` diagonals. A crop that stays where
// it is shows the network the same pixels, and the landmarks stand still.
void UpdateTransformIfMoved(imgbase::CropTransformPair& current, const imgbase::CropTransformPair& candidate, int width,
                            int height, float threshold);

// The box with `ratio` of its size added on every side.
imgbase::FaceBox Widen(const cv_rect_t& rect, float ratio);

// The pair to the matrix from image to crop. It is not finite when the matrix cannot be inverted.
imgbase::CropTransformPair CropTransform(const float image_to_crop[9]);
bool IsFinite(const imgbase::CropTransformPair& pair);

// A square of `side` pixels around the centre, turned by `degrees`, onto a crop of `width` pixels. The centre comes to
// lie `shift` pixels of the crop off its middle.
imgbase::CropTransformPair TurnedSquare(imgbase::Point_<float> centre, float side, float degrees, int width,
                                        imgbase::Point_<float> shift = {0, 0});

// The same for the square over the longer side of a box, widened by `ratio` of it on every side.
imgbase::CropTransformPair TurnedSquareAround(const cv_rect_t& box, float ratio, float degrees, int width,
                                              imgbase::Point_<float> shift = {0, 0});

// ---- Patches ----

// Cuts a patch out of the image for each transform, one after the other into `patches`, as a network with an input of
// this shape wants to see them; the first number of the shape is not read. The codes are those of VisitImage.
int CutPatches(const cv_image_t* image, const std::vector<imgbase::CropTransformPair>& transforms,
               const protector::ShadowBlob::shape_t& shape, const InputSettings& settings, float* patches);
// The same into new memory, for an image that CheckImage has passed.
std::unique_ptr<float[]> CutPatches(const cv_image_t* image, const std::vector<imgbase::CropTransformPair>& transforms,
                                    const protector::ShadowBlob::shape_t& shape, const InputSettings& settings);
