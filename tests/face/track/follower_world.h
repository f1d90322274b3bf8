// A tracker of single faces over a gray frame. Its template matching sees all faces go to the right.
#pragma once

#include <algorithm>
#include <memory>
#include <vector>

#include "face/track/template_net.h"
#include "face/track/tracker_base.h"

inline std::vector<int> Edges(const cv_rect_t& rect) { return {rect.left, rect.top, rect.right, rect.bottom}; }

template <class Tracker>
struct FollowerWorld {
  FollowerWorld() {
    frame.data = pixels.data();
    frame.width = frame.stride = 640;
    frame.height = 480;
  }
  FollowerWorld(const FollowerWorld&) = delete;

  std::unique_ptr<kvsdk::TemplateCore> MakeCore() {
    constexpr char kSettings[] = R"(,"total_stride":1,"score_size":31,"has_rotate":true,"rotate_cls_threshold":0.5)";
    return PlayedCore(kSettings, 15, 31, [this](int faces, auto, auto&) {
      const int whole = static_cast<int>(cells), place = 15 * 31 + 15 + whole;
      std::vector<float> turns, scores(2 * 961 * faces), deltas(4 * 961 * faces);
      for (int i = 0; i < faces; ++i) {
        turns.insert(turns.end(), {0, 0, 0, i == lying ? 9.f : 0});
        std::fill_n(&scores[(2 * i + 1) * 961], 961, -9.f);
        scores[(2 * i + 1) * 961 + place] = i == alike ? 9 : likeness;
        deltas[4 * i * 961 + place] = (cells - static_cast<float>(whole)) / 8;  // in widths of an anchor
      }
      return FakeNet::Blobs{Blob({faces, 4, 1, 1}, turns), Blob({faces, 2 * 961, 1, 1}, scores),
                            Blob({faces, 4 * 961, 1, 1}, deltas)};
    });
  }

  int Add(std::vector<cv_rect_t> boxes, int limit = -1) {
    std::vector<cv_detection_result_t> detections(boxes.size());
    for (size_t i = 0; i < boxes.size(); ++i) {
      detections[i].rect = boxes[i];
      detections[i].label = static_cast<int>(i);
    }
    return tracker->AddTargets(&frame, detections.data(), static_cast<int>(boxes.size()), limit, &frame, 0, nullptr);
  }
  std::vector<uint64_t> Ids() {
    std::vector<uint64_t> ids;
    for (const auto& target : tracker->GetTargets()) ids.push_back(target.id);
    return ids;
  }
  std::vector<int> Face(int i) { return Edges(tracker->GetTargets()[i].detection.rect); }

  std::vector<uint8_t> pixels = std::vector<uint8_t>(640 * 480, 100);
  cv_image_t frame{};
  int lying = -1;      // the new face that is found to lie on its side
  int alike = 0;       // the face that is most like it was
  float likeness = 8;  // of the others
  float cells = 0;     // that the faces go in each frame: for a face of 20 pixels one is 41 / 15 pixels
  std::unique_ptr<Tracker> tracker;
};
