// The crops of crop.h out of an IMat, through the image operations of sdk_cv: also for images whose first channel is
// alpha, and on the device that those choose.
//
// Each gives one array with the patches one after the other: a gray plane for CV_PIX_FMT_GRAY8; for BGR888 and RGB888
// planes of blue, green, red. Every plane has mean 0 and deviation 1. `transforms` has a place for each face. Images
// and patches of other formats throw base::ImageError.
#pragma once

#include <memory>
#include <vector>

#include "cv_face.h"
#include "face/common/landmarks.h"
#include "image/sdk_cv/imat.h"
#include "image/sdk_framework/geometry.h"

// Squares over the longer side, widened by `ratio` of it on every side, each turned by its own angle.
std::unique_ptr<float[]> FastCropFacesByAngle(const sdk_cv::IMat& image, const std::vector<cv_rect_t>& rects,
                                              const std::vector<float>& degrees, int input_width, int input_height,
                                              cv_pixel_format format, imgbase::CropTransformPair* transforms,
                                              float ratio);

// Boxes widened by `ratio` of their size on every side, turned by 0, 90, 180 or 270 degrees.
std::unique_ptr<float[]> FastCropFacesByOrientation(const sdk_cv::IMat& image, const std::vector<cv_rect_t>& rects,
                                                    int input_width, int input_height, cv_pixel_format format,
                                                    imgbase::CropTransformPair* transforms, int orientation,
                                                    float ratio);

// Faces fitted to a mean shape in pixels of the patch. A transform from the call before stays while the face moves by
// no more than `threshold` diagonals; start with the identity.
std::unique_ptr<float[]> FastCropFacesByLandmarks(const sdk_cv::IMat& image,
                                                  const std::vector<std::vector<Point3f>>& landmarks,
                                                  const std::vector<imgbase::Point_<float>>& mean_shape,
                                                  int input_width, int input_height, cv_pixel_format format,
                                                  imgbase::CropTransformPair* transforms, bool similarity,
                                                  float threshold);
