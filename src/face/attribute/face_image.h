// From a face in a frame to the input of an attribute network: an upright face image, a window of it, planes of floats.
#pragma once

#include <vector>

#include "cv_face.h"
#include "image/cimage/image.h"
#include "image/cimage/working_image.h"

namespace kvsdk {

// What the face image shows where the frame ends.
enum FaceBorder { kBlackBorder = 0, kGrayBorder = 1 };

inline bool CanCutFace(int landmark_count) { return landmark_count == 21 || landmark_count == 106; }

// The face upright in 178 x 218 pixels, by its 21 or 106 landmarks. CV_E_INVALID_ARGUMENT for landmarks that show no
// face: another count, no points, a coordinate that is not finite, both eyes in one place.
int CutFace(const cv_image_t& frame, const cv_face_landmarks_t& landmarks, FaceBorder border, ImagePtr* face);

// A packed copy of a window of the image, in the given format and size.
int CutWindow(const cv_image_t& image, const cv_rect_t& window, cv_pixel_format format, int width, int height,
              WorkingImage* cut);

// A packed image of one or three bytes per pixel as planes in the order of these bytes: each byte v as it is, as
// (v - mean) / deviation of its plane, or as v * 3.2 / 255 - 1.6.
inline int PlanesOf(const cv_image_t& image) { return image.pixel_format == CV_PIX_FMT_GRAY8 ? 1 : 3; }
void ToPlanar(const cv_image_t& image, float* planes);
void NormalizeToPlanarMeanStd(const cv_image_t& image, const std::vector<float>& mean,
                              const std::vector<float>& deviation, float* planes);
void NormalizeToPlanarScaled(const cv_image_t& image, float* planes);

}  // namespace kvsdk
