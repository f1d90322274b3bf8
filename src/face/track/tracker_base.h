// Trackers that follow single faces from frame to frame: what all of them offer. They never look for new faces; those
// come in as detections.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <set>
#include <span>
#include <utility>
#include <vector>

#include "base/check.h"
#include "cv_face.h"
#include "face/align/aligner.h"
#include "face/detect/boxes.h"
#include "face/detect/detector.h"
#include "face/track/track_state.h"

namespace kvsdk {

// A followed face. R is what its tracker knows of it: template_facial_result, track_state or landmarks_result.
template <class R>
struct TrackTarget {
  static constexpr uint64_t kNoId = UINT64_MAX;

  cv_detection_result_t detection{};  // its rect is the face in the frame
  R result;
  uint64_t id = kNoId;
  bool in_doubt = false;             // it has jumped, perhaps beside its face or into a part of it: only a search tells
  std::vector<uint64_t> replaces{};  // of a found face: the targets in whose place it comes
};

// Used by one thread at a time.
template <class R>
class TrackerBase {
 public:
  using Target = TrackTarget<R>;
  using Targets = std::vector<Target>;

  virtual ~TrackerBase() = default;

  // Takes up the detections that lie on no followed face, in their order, while there are fewer targets than `limit`
  // (a negative one is none), or in the place of misplaced targets. Returns how many were taken.
  //   image          what the detector saw: `crop` of the frame (null: all of it), resized, then turned
  //   detections     one that is taken up can get the orientation that its landmarks tell
  //   quarter_turns  0 to 3
  virtual int AddTargets(const cv_image_t* image, cv_detection_result_t* detections, int count, int limit,
                         const cv_image_t* frame, int quarter_turns, const cv_rect_t* crop) = 0;

  // Moves every target to this frame and drops those that it has lost. After an error the targets are as before.
  virtual void Track(const cv_image_t* frame) = 0;

  virtual int GetPointsCount() = 0;  // landmarks of a target

  void RemoveTargets(const std::set<uint64_t>& ids) {
    std::erase_if(targets_, [&](const Target& target) { return ids.count(target.id) != 0; });
  }

  // Takes over the incoming targets that lie on no followed face or replace one. The others stay in the list.
  void MergeTargets(Targets& incoming) {
    size_t held = targets_.size();
    for (Target& target : incoming) {
      if (!target.replaces.empty()) {  // they come first, as they took their places in the other tracker
        Replace(std::exchange(target.replaces, {}), target);
        held = targets_.size();
        continue;
      }
      const auto is_held = [&](const Target& other) { return other.id == target.id; };
      const auto before = std::span(targets_).first(held);
      if (IsAmong(before, target.detection.rect) || std::ranges::any_of(before, is_held)) continue;
      next_id_ = std::max(next_id_, target.id + 1);
      targets_.push_back(std::move(target));
    }
  }

  // Exchanges the lists.
  void SetTargets(Targets& targets) {
    targets_.swap(targets);
    for (const Target& target : targets_) next_id_ = std::max(next_id_, target.id + 1);
  }

  Targets& GetTargets() { return targets_; }
  size_t GetTargetCount() const { return targets_.size(); }

  // Whether a target is in doubt since the last search.
  bool IsInDoubt() const { return std::ranges::any_of(targets_, &Target::in_doubt); }
  void EndDoubt() {
    for (Target& target : targets_) target.in_doubt = false;
  }

  // Forgets the targets. Their ids are not given again.
  virtual void Reset() {
    targets_.clear();
    image_width_ = image_height_ = 0;
  }

  // What fits the landmarks, for its settings; null where nothing does.
  virtual AlignerBase* GetAligner() { return nullptr; }

  // Settings of single trackers; the others ignore them.
  virtual float GetAlignThreshold() { return 0; }
  virtual void SetAlignThreshold(float) {}
  int GetDuplicateRemovalMode() const { return duplicate_removal_mode_; }
  void SetDuplicateRemovalMode(int mode) { duplicate_removal_mode_ = mode; }

 protected:
  // Whether a new box is a face that is followed already.
  virtual bool IsSameFace(const cv_rect_t& a, const cv_rect_t& b) const { return Overlap(a, b) > 0.2f; }

  static float Overlap(const cv_rect_t& a, const cv_rect_t& b) {
    return detection::Overlap(detection::ToBox(a), detection::ToBox(b), detection::Measure::kUnionOfEdges);
  }

  bool IsAmong(std::span<const Target> targets, const cv_rect_t& rect) const {
    return std::ranges::any_of(targets, [&](const Target& target) { return IsSameFace(rect, target.detection.rect); });
  }

  // Puts a found face in the place of misplaced targets, with the id of the nearest. Not when all of them have gone or
  // lie where this one does.
  bool Replace(std::vector<uint64_t> misplaced, Target& target) {
    const auto is_meant = [&](const Target& other) { return std::ranges::count(misplaced, other.id) > 0; };
    const auto overlap = [&](const Target& other) {
      return is_meant(other) ? Overlap(other.detection.rect, target.detection.rect) : -1;
    };
    if (std::ranges::none_of(
            targets_, [](float common) { return common >= 0 && common < 0.5f; }, overlap))
      return false;
    const auto nearest = std::ranges::max_element(targets_, {}, overlap);
    const uint64_t id = target.id = nearest->id;
    *nearest = std::move(target);
    std::erase_if(targets_, [&](const Target& other) { return other.id != id && is_meant(other); });
    return true;
  }

  // Appends while there are fewer targets than `limit`, and numbers the target.
  bool Append(Target&& target, int limit) {
    if (!target.replaces.empty()) return Replace(target.replaces, target);
    if (limit >= 0 && targets_.size() >= static_cast<size_t>(limit)) return false;
    target.id = next_id_++;
    targets_.push_back(std::move(target));
    return true;
  }

  // Logs when detections come from images of another size than before.
  void NoteImageSize(const cv_image_t& image);

  Targets targets_;

 private:
  uint64_t next_id_ = 0;
  int image_width_ = 0, image_height_ = 0;  // 0: none seen
  int duplicate_removal_mode_ = 0;
};

// Builds a tracker with networks of its own at every call. Throws CV_Common_Exception when a package does not serve.
template <class R>
class TrackerBaseFactory {
 public:
  virtual ~TrackerBaseFactory() = default;
  virtual std::unique_ptr<TrackerBase<R>> Create() = 0;
};

template <class R>
void TrackerBase<R>::NoteImageSize(const cv_image_t& image) {
  if (image_width_ && (image_width_ != image.width || image_height_ != image.height)) {
    char text[96];
    std::snprintf(text, sizeof text, "track image size is not the same %dx%d vs %dx%d\n", image_width_, image_height_,
                  image.width, image.height);
    base::Trace(text);
  }
  image_width_ = image.width;
  image_height_ = image.height;
}

}  // namespace kvsdk
