// Finds the faces of a photo, or follows those of a video given as its frames. Prints a line for each face and writes
// the pictures with faces, landmarks, irises and lips marked.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>

#include "cv_face.h"
#include "picture.h"

namespace {

constexpr Color kGreen = {0, 255, 0}, kRed = {255, 0, 0}, kYellow = {255, 255, 0}, kCyan = {0, 255, 255},
                kViolet = {160, 0, 255};

// A failure ends the process with status 1 from any depth, so the code after each check can rely
// on its result. The message is built by the caller even when nothing went wrong.
void Require(bool done, const std::string& otherwise) {
  if (done) return;
  std::fprintf(stderr, "%s\n", otherwise.c_str());
  std::exit(1);
}

void RequireOk(cv_result_t result, const std::string& what) {
  Require(result == CV_OK, what + " failed with " + std::to_string(result));
}

// Guesses from looks.
void PrintAttributes(cv_handle_t guesser, const cv_image_t& image, const cv_face_result_t& face) {
  int attributes[CV_FACE_ATTRIBUTE_ENTRIES], expressions[CV_FACE_ATTRIBUTE_ENTRIES];
  RequireOk(cv_face_attribute_detector_detect(guesser, image.data, CV_PIX_FMT_RGB888, image.width, image.height,
                                              image.stride, &face, attributes, expressions),
            "guessing age, gender and smile");
  const int age = attributes[0], male = attributes[1], smile = attributes[5];
  // The package gives only the percentage for male, so a low one is turned round: male 30 prints
  // as female 70%, male 50 as male 50%.
  std::printf("  age %d  %s %d%%  smile %d%%\n", age, male < 50 ? "female" : "male", std::max(male, 100 - male), smile);
}

void MarkLandmarks(const cv_face_result_t& face, Picture& marked) {
  // Grows with the face: a width below 300 pixels gives 1, a 3 x 3 square, and 600 gives 3, a 7 x
  // 7 one.
  const int radius = 1 + (face.rect.right - face.rect.left) / 300;
  for (int i = 0; i < face.landmarks.count; ++i)
    marked.Dot(face.landmarks.points[i].x, face.landmarks.points[i].y, radius, kYellow);
}

void MarkIrises(const cv_image_t& image, const cv_face_result_t& face, Picture& marked) {
  float* found = nullptr;
  RequireOk(kv_iris_process(nullptr, &image, &found, &face, 1), "looking for irises");
  // The array has to go back through free, not delete[]; this holder does it on every way out.
  // Null after CV_OK means that the face could not be served, so it stays unmarked.
  const std::unique_ptr<float[], decltype(&std::free)> points(found, std::free);
  if (!points) return;
  for (int eye = 0; eye < 2; ++eye) {
    // Five points of three floats for each eye, so the second eye starts at 15. Point 0 is the
    // centre; the mean distance of points 1 to 4 from it becomes the radius.
    const float* centre = &points[eye * 5 * 3];
    float radius = 0;
    for (int rim = 1; rim < 5; ++rim)
      radius += std::hypot(centre[3 * rim] - centre[0], centre[3 * rim + 1] - centre[1]) / 4;
    marked.Circle(centre[0], centre[1], radius, kCyan);
  }
}

void MarkLips(cv_handle_t segmenter, const cv_image_t& image, const cv_face_result_t& face, Picture& marked) {
  cv_face_segment_t* mouth = nullptr;
  RequireOk(cv_face_segment_process(segmenter, &image, &face, 1, &mouth), "looking for lips");
  const cv_image_t& mask = *mouth->mask;
  // The offset moves mask pixels to their place in the picture. With a threshold of 0.5 the limit
  // is 127.5: a byte of 127 is lip, 128 is not. The mask can reach beyond the picture, where Dot
  // draws nothing.
  for (int y = 0; y < mask.height; ++y)
    for (int x = 0; x < mask.width; ++x)
      if (static_cast<const uint8_t*>(mask.data)[y * mask.stride + x] < mouth->mask_threshold[0] * 255)
        marked.Dot(mouth->offset_x + static_cast<float>(x), mouth->offset_y + static_cast<float>(y), 0, kViolet);
  cv_face_segment_release(mouth, 1);
}

}  // namespace

int main(int count, char** arguments) {
  Require(count >= 3, "usage: demo FOLDER PICTURE...");
  const std::string folder = arguments[1];
  // The count includes the program name and the folder, so one picture makes 3 and is a photo; two
  // or more are frames.
  const bool video = count > 3;
  // A phone stores its photos as the sensor lies, so all four ways are tried. The frames of a video stand upright.
  const int orientation =
      video ? CV_ORIENTATION_0 : CV_ORIENTATION_0 | CV_ORIENTATION_90 | CV_ORIENTATION_180 | CV_ORIENTATION_270;
  // finder holds either a tracker or a detector, so the same flag has to pick the create, search,
  // release and destroy functions.
  cv_handle_t finder = nullptr, guesser = nullptr, segmenter = nullptr;
  RequireOk(video ? cv_face_create_tracker(&finder, nullptr, CV_FACE_TRACK_106_POINTS)
                  : cv_face_create_detector(&finder, nullptr, 0),
            "opening the models for faces");
  RequireOk(cv_face_create_attribute_detector(&guesser, CVFACE_MODELS "/attribute_detector.kv", 0),
            "opening attribute_detector.kv");
  RequireOk(kv_iris_create_handle(), "opening the model for irises");
  RequireOk(cv_face_segment_create_handle(&segmenter, CVFACE_MODELS "/mouth_mask.kv"), "opening mouth_mask.kv");

  for (int frame = 1; frame < count - 1; ++frame) {
    const std::string path = arguments[frame + 1];
    // Marks go on a copy, because the models still read the original while one face after another
    // is drawn.
    Picture picture = Picture::Read(path), marked = picture;
    Require(!picture.pixels.empty(), path + " is no picture that can be read");
    // The zeroed fields mean CPU memory and a single image in one block. The pixels are only
    // borrowed from picture, and their rows are packed, as the lip search demands for RGB888.
    cv_image_t image{};
    image.data = picture.pixels.data();
    image.pixel_format = CV_PIX_FMT_RGB888;
    image.width = picture.width;
    image.height = picture.height;
    image.stride = 3 * picture.width;

    cv_face_result_t* faces = nullptr;
    int found = 0;
    RequireOk((video ? cv_face_track : cv_face_detect)(finder, image.data, CV_PIX_FMT_RGB888, image.width, image.height,
                                                       image.stride, orientation, &faces, &found),
              "looking for faces");
    std::printf("%d %s\n", found, found == 1 ? "face" : "faces");
    for (int i = 0; i < found; ++i) {
      const cv_face_result_t& face = faces[i];
      const auto [left, top, right, bottom] = face.rect;
      if (video) std::printf("id %d  ", face.id);
      // The line stays open here; PrintAttributes completes and ends it.
      std::printf("%d %d %d %d  score %.2f  yaw %ld  pitch %ld  roll %ld", left, top, right, bottom, face.score,
                  std::lround(face.pose.yaw), std::lround(face.pose.pitch), std::lround(face.pose.roll));
      PrintAttributes(guesser, image, face);
      marked.Box(left, top, right, bottom, kGreen);
      // Digits cover the rows from y - 1 to y + 13, so starting 20 pixels higher keeps them clear
      // of the box's upper edge.
      if (video) marked.Number(left, top - 20, face.id, kRed);
      MarkLandmarks(face, marked);
      MarkIrises(image, face, marked);
      MarkLips(segmenter, image, face, marked);
    }
    (video ? cv_face_release_tracker_result : cv_face_release_detector_result)(faces, found);

    // A photo gives faces.png, a video faces1.png, faces2.png and so on. The folder has to exist
    // already.
    const std::string written = folder + "/faces" + (video ? std::to_string(frame) : "") + ".png";
    Require(marked.WritePng(written), written + " cannot be written");
    std::printf("marked: %s\n", written.c_str());
  }
  cv_face_destroy_segment(segmenter);
  kv_iris_destroy();
  cv_face_destroy_attribute_detector(guesser);
  (video ? cv_face_destroy_tracker : cv_face_destroy_detector)(finder);
  return 0;
}
