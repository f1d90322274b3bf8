// run_calls CALL PORTRAIT MODELS: makes a call of the C interface as an application does, for tools/cost to count it.
// Everything that a first call sets up is set up before.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <stdexcept>
#include <string>
#include <vector>

#include "cv_face.h"
#include "examples/picture.h"
#include "tools/command.h"
#include "tools/measured.h"

namespace {

// Prepares one call of the face library and hands it to tools::Measure, which runs it three times,
// once for each core form. The portrait is centred in a frame, converted where the call wants
// another format than RGB, and passed to the path that the call's name selects. Every path makes
// its call at least once before the counted runs. Require turns a failed step into an exception,
// which unwinds out of the path.
void Require(bool done, const char* what) {
  if (!done) throw std::runtime_error(std::string(what) + " failed");
}

// image.data points into pixels. Returning a Frame by value keeps that true, because a moved
// vector keeps its buffer; a copy would still point at the pixels of the frame it was copied from.
struct Frame {
  cv_image_t image{};
  std::vector<uint8_t> pixels;

  // Four bytes a pixel are reserved whatever the format, which also covers NV21 with its one and a
  // half. Only the stride follows pixel_bytes.
  Frame(int width, int height, cv_pixel_format format, int pixel_bytes) : pixels(size_t(width) * height * 4) {
    image.data = pixels.data();
    image.pixel_format = format;
    image.width = width;
    image.height = height;
    image.stride = width * pixel_bytes;
  }
  Frame As(cv_pixel_format format, int pixel_bytes) const {
    Frame converted(image.width, image.height, format, pixel_bytes);
    Require(cv_common_image_color_convert(&image, &converted.image) == CV_OK, "converting");
    return converted;
  }
};

// The portrait in the middle of a picture of this size.
Frame Place(const Picture& portrait, int width, int height) {
  Frame frame(width, height, CV_PIX_FMT_RGB888, 3);
  // Negative when the portrait is larger than the frame, which then crops it on both sides: a
  // width of 800 in 640 gives left = -80, and x from 0 to 639 reads columns 80 to 719. Around a
  // smaller portrait the zeroed pixels stay black.
  const int left = (width - portrait.width) / 2, top = (height - portrait.height) / 2;
  for (int y = std::max(top, 0); y < std::min(top + portrait.height, height); ++y)
    for (int x = std::max(left, 0); x < std::min(left + portrait.width, width); ++x)
      std::memcpy(&frame.pixels[size_t(3) * (y * width + x)], &portrait.pixels[(y - top) * portrait.width + x - left],
                  3);
  return frame;
}

struct Faces {
  cv_face_result_t* faces = nullptr;
  int count = 0;
};

// The frames before are the same, so the face stands still.
void MeasureTracker(const Picture& portrait, int interval) {
  const Frame frame = Place(portrait, 1280, 720).As(CV_PIX_FMT_NV21, 1);
  cv_handle_t tracker = nullptr;
  Require(cv_face_create_tracker(&tracker, nullptr, CV_FACE_TRACK_106_POINTS | CV_FACE_TRACK_RESIZE_320) == CV_OK,
          "making a tracker");
  Require(cv_face_track_set_detect_interval(tracker, interval, nullptr) == CV_OK, "setting the interval");
  // The release is part of the body, so it is counted with the call and no result piles up between
  // frames.
  const auto track = [&] {
    Faces found;
    Require(cv_face_track(tracker, frame.image.data, CV_PIX_FMT_NV21, 1280, 720, 1280, CV_ORIENTATION_0, &found.faces,
                          &found.count) == CV_OK &&
                found.count == 1,
            "following");
    cv_face_release_tracker_result(found.faces, found.count);
  };
  // With the three counted runs this makes six frames, fewer than the interval of 20 that "follow"
  // sets.
  for (int i = 0; i < 3; ++i) track();
  tools::Measure(track);
  cv_face_destroy_tracker(tracker);
}

Faces Detect(cv_handle_t detector, const Frame& photo) {
  const cv_image_t& image = photo.image;
  Faces found;
  Require(cv_face_detect(detector, image.data, CV_PIX_FMT_RGB888, image.width, image.height, image.stride,
                         CV_ORIENTATION_0, &found.faces, &found.count) == CV_OK &&
              found.count == 1,
          "detecting");
  return found;
}

// The name is compared step by step, so an unknown one is refused only after the detector has been
// made and has run.
void Measure(const std::string& call, const Picture& portrait, const std::string& models) {
  if (call == "follow") return MeasureTracker(portrait, 20);
  if (call == "search") return MeasureTracker(portrait, 1);
  if (call == "gray") {
    const Frame frame = Place(portrait, 1280, 720).As(CV_PIX_FMT_RGBA8888, 4);
    // The result is dropped: this is the conversion's first run, and As checks its status, which
    // the counted body does not look at.
    frame.As(CV_PIX_FMT_GRAY8, 1);
    Frame gray(1280, 720, CV_PIX_FMT_GRAY8, 1);
    return tools::Measure([&] { cv_common_image_color_convert(&frame.image, &gray.image); });
  }

  const Frame photo = Place(portrait, 640, 480);
  cv_handle_t detector = nullptr;
  Require(cv_face_create_detector(&detector, nullptr, 0) == CV_OK, "making a detector");
  // Serves both remaining calls: it is the detector's first run, and its one face is what the
  // attributes are guessed from.
  const Faces found = Detect(detector, photo);
  if (call == "detect") return tools::Measure([&] { Detect(detector, photo); });

  Require(call == "attributes", "choosing a call");
  cv_handle_t attributes = nullptr;
  Require(cv_face_create_attribute_detector(&attributes, (models + "/attribute_detector.kv").c_str(), 0) == CV_OK,
          "opening attribute_detector.kv");
  const auto guess = [&] {
    int features[CV_FACE_ATTRIBUTE_ENTRIES], emotions[CV_FACE_ATTRIBUTE_ENTRIES];
    Require(cv_face_attribute_detector_detect(attributes, photo.image.data, CV_PIX_FMT_RGB888, 640, 480,
                                              photo.image.stride, found.faces, features, emotions) == CV_OK,
            "guessing");
  };
  guess();
  tools::Measure(guess);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 4) {
    std::fputs("usage: run_calls follow|search|detect|attributes|gray PORTRAIT MODELS\n", stderr);
    return 2;
  }
  return tools::Run("run_calls", [&] {
    Measure(argv[1], Picture::Read(argv[2]), argv[3]);
    return 0;
  });
}
