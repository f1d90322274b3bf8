// A world for frame-level trackers: a person is one pixel whose value is the person's number, with a face of 9 x 9
// pixels around it. Detector and single-face tracker read it from there.
#pragma once

#include <functional>
#include <map>
#include <vector>

#include "face/track/frame_tracker.h"

namespace world {

struct Place {
  int x, y;
};
using People = std::map<uint8_t, Place>;

struct Frame {
  cv_image_t image{};
  std::vector<uint8_t> pixels;

  explicit Frame(const People& people, int width = 96, int height = 64) : pixels(width * height) {
    image.data = pixels.data();
    image.width = image.stride = width;
    image.height = height;
    image.pixel_format = CV_PIX_FMT_GRAY8;
    image.count = 1;
    for (const auto& [number, place] : people) pixels[place.y * width + place.x] = number;
  }
};

inline People PeopleIn(const cv_image_t& image) {
  People people;
  const auto* pixels = static_cast<const uint8_t*>(image.data);
  for (int y = 0; y < image.height; ++y)
    for (int x = 0; x < image.width; ++x)
      if (const uint8_t number = pixels[y * image.stride + x]) people[number] = {x, y};
  return people;
}

inline cv_detection_result_t FaceOf(uint8_t number, Place at) {
  return {{at.x - 4, at.y - 4, at.x + 5, at.y + 5}, 1, number, -1, -1, -1, 0, 0};
}

struct Detector : FaceDetector {
  std::function<void()> before = [] {};  // every search
  int preset = -1;

  bool Init(protector::ModelLoader&) override { return true; }
  bool Load(protector::ModelLoader&) override { return true; }
  void Detect(const cv_image_t* image, cv_detection_result_t** results, int* count) override {
    before();
    const People people = PeopleIn(*image);
    *count = static_cast<int>(people.size());
    *results = new cv_detection_result_t[people.size()];
    for (int i = 0; const auto& [number, place] : people) (*results)[i++] = FaceOf(number, place);
  }
  void SelectThresholdPreset(int number) override { preset = number; }
};

// What AddTargets got, for trackers of one thread.
struct Added {
  int width, height, quarter_turns;
  cv_rect_t crop;
};

template <class R>
struct FaceFollower : kvsdk::TrackerBase<R> {
  explicit FaceFollower(std::function<void()> before = [] {}) : before(std::move(before)) {}

  int AddTargets(const cv_image_t* image, cv_detection_result_t* detections, int count, int limit, const cv_image_t*,
                 int quarter_turns, const cv_rect_t* crop) override {
    added = {image->width, image->height, quarter_turns, crop ? *crop : cv_rect_t{}};
    int taken = 0;
    for (int i = 0; i < count; ++i)
      if (!this->IsAmong(this->targets_, detections[i].rect)) taken += this->Append({detections[i], {}}, limit);
    return taken;
  }
  void Track(const cv_image_t* frame) override {
    before();
    const People people = PeopleIn(*frame);
    std::erase_if(this->targets_, [&](auto& target) {
      const auto person = people.find(static_cast<uint8_t>(target.detection.label));
      if (person == people.end()) return true;
      const cv_rect_t now = FaceOf(person->first, person->second).rect, before = target.detection.rect;
      if (std::abs(now.left - before.left) > reach || std::abs(now.top - before.top) > reach) return true;
      target.detection = FaceOf(person->first, person->second);
      return false;
    });
  }
  int GetPointsCount() override { return 0; }

  std::function<void()> before;
  int reach = 1 << 20;  // how far a face can go from frame to frame, in pixels across or down
  Added added{};
};

template <class R>
struct Factory : kvsdk::TrackerBaseFactory<R> {
  std::vector<std::function<void()>> before;  // of each follower's Track, in the order of their making
  std::vector<FaceFollower<R>*> made;
  int reach = 1 << 20;

  std::unique_ptr<kvsdk::TrackerBase<R>> Create() override {
    auto follower = std::make_unique<FaceFollower<R>>();
    if (made.size() < before.size()) follower->before = before[made.size()];
    follower->reach = reach;
    made.push_back(follower.get());
    return follower;
  }
};

}  // namespace world
