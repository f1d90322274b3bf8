// From a picture to the input of the proposal network. What an image operation refuses ends the call with its code.
#pragma once

#include <string>
#include <vector>

#include "face/detect/config.h"
#include "image/cimage/image.h"

namespace kvsdk::detection {

// Here and below, a `spare` from the call before becomes the result when it has the right size and format.
ImagePtr NewImage(int width, int height, uint32_t format, ImagePtr spare = {});          // keeps the pixels of a spare
ImagePtr ConvertedImage(const cv_image_t& image, uint32_t format, ImagePtr spare = {});  // packed rows

// Whether the stages can read a GRAY8, BGR888 or NV21 image where it is: in this format and with packed rows.
bool IsReady(const cv_image_t& image, uint32_t format);

struct ResizePlan {
  float factor;                     // network pixels per image pixel
  int width, height;                // the picture as it is drawn
  int canvas_width, canvas_height;  // the picture that the network sees; the rest of it is 0
};

// The size for one entry of "scale". `even` asks for even sides, which the 4:2:0 formats need; the canvas of "fill_bnd"
// keeps those of the entry. CV_Common_Exception with code -4 for an entry that gives no size.
ResizePlan PlanResize(const std::string& policy, int width, int height, const std::vector<int>& entry, bool even);

ImagePtr DrawForNetwork(const cv_image_t& image, const ResizePlan& plan, bool nearest, ImagePtr spare = {});

int PixelBytes(uint32_t format);  // of GRAY8, BGR888 and BGRA8888; 0 for other formats

// Takes the nearest pixels, halves upwards. The images have one format, which PixelBytes knows. Returns 0, or -4 with a
// message on standard error.
int ResizeNearest(const cv_image_t* source, cv_image_t* target);

// GRAY8 and BGR888 always work, NV21 without scale factor and filling up. CV_Common_Exception with code -4 for settings
// that ask for anything else.
void CheckInputFormat(const VostrelParameters& params);

// The picture as network input: gray, or B, G, R, or Y, U, V, as (value * image_scale_factor - mean) / std or bytes,
// filled up with zeros to multiples of `size_divisor`. CV_Common_Exception with code -4 when it divides by a std of 0.
protector::ShadowBlob FillBlob(const cv_image_t& image, const VostrelParameters& params,
                               protector::ShadowBlob spare = {});

}  // namespace kvsdk::detection
