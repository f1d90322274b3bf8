// The faces that a tracker follows, and what becomes of those that a search finds.
//
// At a cut or a sudden move a face can leave its target behind, beside it or in a part of it. The landmarks fitted
// there still pass for a face, so the next frames do not tell that the target is misplaced. Only a search does, as it
// finds the face itself. So a found face is one of three:
//
//   followed   A target lies on it as it should, and no other that has jumped. Nothing changes.
//   recovered  Otherwise, when a misplaced target lies on it. It takes the place and the id of the nearest target, and
//              the others go.
//   new        No target lies on it, or those that do were lost before it came from the thread that searches. It gets
//              an id of its own, if there is room.
//
// The boxes that were found are judged first, as landmarks take long to fit: IsFollowed. Then the landmarks are:
// Append, and MergeTargets for what another thread has found.
#pragma once

#include <algorithm>
#include <cstdint>
#include <set>
#include <span>
#include <utility>
#include <vector>

#include "face/common/turned_box.h"
#include "face/detect/boxes.h"
#include "face/detect/detector.h"

namespace kvsdk {

// A followed face. R is what its tracker knows of it: template_facial_result, track_state or landmarks_result.
template <class R>
struct TrackTarget {
  static constexpr uint64_t kNoId = UINT64_MAX;

  cv_detection_result_t detection{};  // its rect is the face in the frame
  R result;
  uint64_t id = kNoId;
  bool in_doubt = false;             // it has jumped since the last search, and may be misplaced
  std::vector<uint64_t> replaces{};  // of a found face: the targets that may be misplaced on it
};

template <class R>
class TargetList {
 public:
  using Target = TrackTarget<R>;
  using Targets = std::vector<Target>;

  virtual ~TargetList() = default;

  virtual int GetPointsCount() = 0;  // landmarks of a target

  Targets& GetTargets() { return targets_; }
  size_t GetTargetCount() const { return targets_.size(); }

  void RemoveTargets(const std::set<uint64_t>& ids) {
    std::erase_if(targets_, [&](const Target& target) { return ids.count(target.id) != 0; });
  }

  // Exchanges the lists.
  void SetTargets(Targets& targets) {
    targets_.swap(targets);
    for (const Target& target : targets_) next_id_ = std::max(next_id_, target.id + 1);
  }

  // Whether a target has jumped since the last search.
  bool IsInDoubt() const { return std::ranges::any_of(targets_, &Target::in_doubt); }
  void EndDoubt() {
    for (Target& target : targets_) target.in_doubt = false;
  }

  // After a search in a copy of another list, which had these ids: leaves only what was found. A recovered face gets an
  // id of its own too, in case that it comes too late to replace anything there.
  void KeepFound(const std::set<uint64_t>& known);

  // Takes over what was found there. Faces that are followed here, or are too many, stay in the argument.
  void MergeTargets(Targets& found, int limit);

 protected:
  // Whether two boxes are one face.
  virtual bool IsSameFace(const cv_rect_t& a, const cv_rect_t& b) const { return Overlap(a, b) > 0.2f; }

  static float Overlap(const cv_rect_t& a, const cv_rect_t& b) {
    return detection::Overlap(detection::ToBox(a), detection::ToBox(b), detection::Measure::kUnionOfEdges);
  }

  bool IsAmong(std::span<const Target> targets, const cv_rect_t& rect) const {
    return std::ranges::any_of(targets, [&](const Target& target) { return IsSameFace(rect, target.detection.rect); });
  }

  // By how much a target looks as before, from 0 to 1. Below the middle it has jumped.
  static void NoteLikeness(Target& target, float likeness) { target.in_doubt |= likeness < 0.5f; }

  // Whether a target follows the face of `box`, one of all that were found. If not, `misplaced` gets the targets on it.
  bool IsFollowed(const std::vector<cv_rect_t>& found, const cv_rect_t& box, std::vector<uint64_t>& misplaced);

  // Takes up a found face that is not followed and has its landmarks. `limit`: of targets; a negative one is none.
  // Returns whether it was taken.
  bool Append(Target&& face, int limit);

  Targets targets_;

 private:
  bool Holds(uint64_t id) const { return std::ranges::count(targets_, id, &Target::id) > 0; }
  bool Recover(std::vector<uint64_t> misplaced, Target& face);

  uint64_t next_id_ = 0;
};

template <class R>
bool TargetList<R>::IsFollowed(const std::vector<cv_rect_t>& found, const cv_rect_t& box,
                               std::vector<uint64_t>& misplaced) {
  // All shares were tried on clips with jumps, cuts, crossing heads, and small faces before large ones.
  constexpr float kTouched = 0.3f;  // a jump ends near the face, and covers at least this much of the smaller box
  constexpr float kInside = 0.6f;   // a target in a part of the face lies in it with most of its box ...
  constexpr float kLarger = 1.6f;   // ... and the face is this much larger; boxes of one face differ by less
  // But 21 landmarks have no contour, and cover less than the box that a search finds.
  const int points = GetPointsCount();
  const float larger = points > 0 && points <= 21 ? 1.5f * kLarger : kLarger;

  const auto area = [](const cv_rect_t& rect) { return CentredBox(rect).width * CentredBox(rect).height; };
  bool sure = false, in_doubt = false;
  for (const Target& target : targets_) {
    const cv_rect_t& place = target.detection.rect;
    const bool same = IsSameFace(box, place);
    const auto overlap = [&](const cv_rect_t& other) { return Overlap(other, place); };
    const cv_rect_t& nearest = *std::ranges::max_element(found, {}, overlap);
    if (overlap(nearest) > overlap(box)) {  // the target is another face's, such as a small one before this large one
      if (same) return true;
      continue;
    }
    const float covered =
        detection::Overlap(detection::ToBox(box), detection::ToBox(place), detection::Measure::kSmallerOfEdges);
    const bool jumped = target.in_doubt && covered > kTouched;
    const bool part = covered > kInside && area(box) > larger * area(place);
    if ((jumped || part) && &nearest != &box) continue;  // it gives way to the first of two that are equally near
    if (same || jumped || part) misplaced.push_back(target.id);
    sure |= same && !jumped && !part;
    in_doubt |= jumped;
  }
  return sure && !in_doubt;  // what has jumped has to go even from a face that another target follows
}

template <class R>
bool TargetList<R>::Append(Target&& face, int limit) {
  if (!face.replaces.empty()) return Recover(face.replaces, face);
  if (limit >= 0 && targets_.size() >= static_cast<size_t>(limit)) return false;
  face.id = next_id_++;
  targets_.push_back(std::move(face));
  return true;
}

// Puts the face in the place of the targets, some of which are there. Not when all lie where its landmarks do: then
// they are not misplaced.
template <class R>
bool TargetList<R>::Recover(std::vector<uint64_t> misplaced, Target& face) {
  constexpr float kSamePlace = 0.5f;
  const auto is_meant = [&](const Target& target) { return std::ranges::count(misplaced, target.id) > 0; };
  const auto overlap = [&](const Target& target) {
    return is_meant(target) ? Overlap(target.detection.rect, face.detection.rect) : -1;
  };
  const auto is_elsewhere = [](float share) { return share >= 0 && share < kSamePlace; };
  if (std::ranges::none_of(targets_, is_elsewhere, overlap)) return false;
  const auto nearest = std::ranges::max_element(targets_, {}, overlap);
  const uint64_t id = face.id = nearest->id;
  *nearest = std::move(face);
  std::erase_if(targets_, [&](const Target& target) { return target.id != id && is_meant(target); });
  return true;
}

template <class R>
void TargetList<R>::KeepFound(const std::set<uint64_t>& known) {
  std::erase_if(targets_, [&](const Target& target) { return known.count(target.id) && target.replaces.empty(); });
  for (Target& face : targets_)
    if (!face.replaces.empty()) face.id = next_id_++;
}

template <class R>
void TargetList<R>::MergeTargets(Targets& found, int limit) {
  Targets added;
  for (Target& face : found) {
    std::vector<uint64_t> misplaced = std::exchange(face.replaces, {});
    std::erase_if(misplaced, [&](uint64_t id) { return !Holds(id); });
    if (!misplaced.empty()) {
      Recover(misplaced, face);
      continue;
    }
    const bool has_room = limit < 0 || targets_.size() + added.size() < static_cast<size_t>(limit);
    if (has_room && !Holds(face.id) && !IsAmong(targets_, face.detection.rect)) added.push_back(std::move(face));
  }
  for (Target& face : added) {
    next_id_ = std::max(next_id_, face.id + 1);
    targets_.push_back(std::move(face));
  }
}

}  // namespace kvsdk
