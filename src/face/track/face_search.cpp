#include "face/track/face_search.h"

#include <algorithm>
#include <utility>

#include "face/common/refusal.h"
#include "face/detect/merge.h"

namespace kvsdk {
namespace {

using Faces = std::unique_ptr<cv_detection_result_t[]>;

int Detect(FaceDetector& detector, const cv_image_t& image, Faces& faces) {
  cv_detection_result_t* found = nullptr;
  int count = 0;
  detector.Detect(&image, &found, &count);
  faces.reset(found);
  return count;
}

// Keeps the faces that the second detector allows.
int Judge(FaceDetector& second, const cv_image_t& image, Faces& faces, int count) {
  Faces regions;
  const int region_count = Detect(second, image, regions);
  cv_detection_result_t* kept = nullptr;
  int kept_count = 0, kind = 0;
  RequireOk(MergeDetections(faces.get(), count, regions.get(), region_count, &image, &kept, &kept_count, &kind),
            "the faces are judged");
  if (kept != faces.get()) faces.reset(kept);
  return kept_count;
}

}  // namespace

int SearchSizeFromFlags(uint32_t flags) {
  for (int bit : {0x80, 0x08, 0x02, 0x04, 0x10, 0x20, 0x40})
    if (flags & static_cast<uint32_t>(bit)) return bit;
  return 0;
}

FaceSearch::Result FaceSearch::Find(const cv_image_t& frame, const track_param& param) const {
  Result result;
  const auto [left, top, right, bottom] = param.roi;
  result.region = {std::max(left, 0), std::max(top, 0), std::min(right, frame.width), std::min(bottom, frame.height)};
  const auto& region = result.region;
  const bool whole = left <= 0 && top <= 0 && right >= frame.width && bottom >= frame.height;
  result.cropped = !whole && region.left < region.right && region.top < region.bottom;

  WorkingImage& image = result.image;
  RequireOk(image.Wrap(frame), "the frame can be read");
  if (result.cropped) RequireOk(image.Crop(region), "the region is cut out");
  const int size = param.resize_mode ? param.resize_mode : resize_mode;
  RequireOk(image.Resize(static_cast<unsigned>(size)), "the frame is resized");
  RequireOk(image.Turn(param.orientation), "the frame is turned");

  int count = Detect(*detector, image.get(), result.faces);
  if (second_detector) count = Judge(*second_detector, image.get(), result.faces, count);
  if (count > 0 && callback) {
    int selected = count;
    callback(result.faces.get(), &selected, image.get().width, image.get().height);
    base::Assert(selected >= 0 && selected <= count, "select_count >= 0 && select_count <= detect_count");
    count = selected;
  }
  result.count = count;
  return result;
}

}  // namespace kvsdk
