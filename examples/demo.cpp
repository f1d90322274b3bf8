// Finds the faces of a photo, or follows those of a video given as its frames. Prints a line for each face and writes
// the pictures with the faces marked.
#include <cstdio>
#include <string>

#include "cv_face.h"
#include "picture.h"

int main(int count, char** arguments) {
  if (count < 3) return std::fprintf(stderr, "usage: %s FOLDER PICTURE...\n", arguments[0]), 2;
  const bool video = count > 3;
  cv_handle_t handle = nullptr;
  cv_result_t result = video ? cv_face_create_tracker(&handle, nullptr, CV_FACE_TRACK_106_POINTS)
                             : cv_face_create_detector(&handle, nullptr, 0);
  if (result != CV_OK) return std::fprintf(stderr, "no models: %d\n", result), 1;

  for (int frame = 1; frame < count - 1; ++frame) {
    Picture picture = Picture::Read(arguments[frame + 1]);
    if (picture.pixels.empty())
      return std::fprintf(stderr, "%s is no picture that can be read\n", arguments[frame + 1]), 1;
    cv_face_result_t* faces = nullptr;
    int found = 0;
    result =
        (video ? cv_face_track : cv_face_detect)(handle, picture.pixels.data(), CV_PIX_FMT_RGB888, picture.width,
                                                 picture.height, 3 * picture.width, CV_ORIENTATION_0, &faces, &found);
    if (result != CV_OK) return std::fprintf(stderr, "no answer: %d\n", result), 1;

    std::printf("%d %s\n", found, found == 1 ? "face" : "faces");
    for (int i = 0; i < found; ++i) {
      const cv_face_result_t& face = faces[i];
      const auto [left, top, right, bottom] = face.rect;
      if (video) std::printf("id %d  ", face.id);
      std::printf("%d %d %d %d  score %.2f  yaw %.0f  pitch %.0f  roll %.0f\n", left, top, right, bottom, face.score,
                  face.pose.yaw, face.pose.pitch, face.pose.roll);
      picture.Box(left, top, right, bottom, {0, 255, 0});
      if (video) picture.Number(left, top - 20, face.id, {255, 0, 0});
      for (int p = 0; p < face.landmarks.count; ++p)
        picture.Dot(face.landmarks.points[p].x, face.landmarks.points[p].y, 1 + (right - left) / 300, {255, 255, 0});
    }
    (video ? cv_face_release_tracker_result : cv_face_release_detector_result)(faces, found);

    const std::string marked = std::string(arguments[1]) + "/faces" + (video ? std::to_string(frame) : "") + ".png";
    if (!picture.WritePng(marked)) return std::fprintf(stderr, "%s cannot be written\n", marked.c_str()), 1;
    std::printf("marked: %s\n", marked.c_str());
  }
  (video ? cv_face_destroy_tracker : cv_face_destroy_detector)(handle);
  return 0;
}
