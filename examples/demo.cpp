// Finds the faces of a photo, prints a line for each and writes the photo with the faces marked.
#include <cstdio>
#include <string>

#include "cv_face.h"
#include "picture.h"

int main(int count, char** arguments) {
  if (count != 3) return std::fprintf(stderr, "usage: %s PHOTO MARKED.png\n", arguments[0]), 2;
  Picture photo = Picture::Read(arguments[1]);
  if (photo.pixels.empty()) return std::fprintf(stderr, "%s is no picture that can be read\n", arguments[1]), 1;

  cv_handle_t detector = nullptr;
  cv_result_t result = cv_face_create_detector(&detector, nullptr, 0);
  if (result != CV_OK) return std::fprintf(stderr, "no detector: %d\n", result), 1;
  cv_face_result_t* faces = nullptr;
  int found = 0;
  result = cv_face_detect(detector, photo.pixels.data(), CV_PIX_FMT_RGB888, photo.width, photo.height, 3 * photo.width,
                          CV_ORIENTATION_0, &faces, &found);
  if (result != CV_OK) return std::fprintf(stderr, "detection failed: %d\n", result), 1;

  std::printf("%d %s\n", found, found == 1 ? "face" : "faces");
  for (int i = 0; i < found; ++i) {
    const cv_face_result_t& face = faces[i];
    const auto [left, top, right, bottom] = face.rect;
    std::printf("%d %d %d %d  score %.2f  yaw %.0f  pitch %.0f  roll %.0f\n", left, top, right, bottom, face.score,
                face.pose.yaw, face.pose.pitch, face.pose.roll);
    photo.Box(left, top, right, bottom, {0, 255, 0});
    for (int p = 0; p < face.landmarks.count; ++p)
      photo.Dot(face.landmarks.points[p].x, face.landmarks.points[p].y, photo.width / 600, {255, 255, 0});
  }
  cv_face_release_detector_result(faces, found);
  cv_face_destroy_detector(detector);

  if (!photo.WritePng(arguments[2])) return std::fprintf(stderr, "%s cannot be written\n", arguments[2]), 1;
  std::printf("marked: %s\n", arguments[2]);
  return 0;
}
