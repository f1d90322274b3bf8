/*
 * Fits landmarks to new detections in the detector's image and moves them to the frame, then
 * refits them from frame to frame and derives each face's box from them. Track lets ChooseFaces
 * pick whose turn it is, fits those, and rebuilds the list without weak or doubled faces. The
 * chosen results are pointers into the target list, so the list must not change between choosing
 * and fitting.
 */
#include "face/track/tracker_based_aligner.h"

#include <algorithm>
#include <utility>

#include "face/align/operations.h"
#include "face/common/frame_part.h"
#include "face/common/refusal.h"

namespace kvsdk {

// The threshold is read through the member because the parameter is already moved from; this
// relies on aligner_ being declared before threshold_.
TrackerBasedAligner::TrackerBasedAligner(std::shared_ptr<AlignerBase> aligner)
    : aligner_(std::move(aligner)), threshold_(aligner_->GetAlignThreshold()) {}

bool TrackerBasedAligner::IsSameFace(const cv_rect_t& a, const cv_rect_t& b) const {
  return detection::Overlap(detection::ToBox(a), detection::ToBox(b), detection::Measure::kSmallerOfEdges) > 0.6f;
}

cv_rect_t TrackerBasedAligner::BoxOf(const Target& target, const cv_image_t& image) const {
  const std::vector<Point3f>* points = &target.result.points;
  cv_rect_t box;
  cv_rect_t* out = &box;
  aligner_->GetFaceRectsFromArray(&points, &out, 1, image.width, image.height);
  return box;
}

int TrackerBasedAligner::AddTargets(const cv_image_t* image, cv_detection_result_t* detections, int count, int limit,
                                    const cv_image_t* frame, int quarter_turns, const cv_rect_t* crop) {
  NoteImageSize(*image);
  const FramePart part(*image, quarter_turns, *frame, crop);
  const size_t held = targets_.size();
  AlignerImage readable;
  for (int i = 0; i < count && (limit < 0 || targets_.size() < static_cast<size_t>(limit)); ++i) {
    // Only targets held before this call are compared here. The span is made anew each time, as
    // appending can move the list in memory.
    if (IsAmong(std::span(targets_).first(held), part.BoxInFrame(detections[i].rect))) continue;
    // Prepared at the first detection that needs it, so a call that brings nothing new does not
    // touch the image.
    if (!readable.get()) RequireOk(readable.Prepare(*aligner_, image), "the image can be read");
    Target target;
    landmarks_result* result = &target.result;
    int& orientation = detections[i].orientation;  // -1 when the detector does not tell
    aligner_->AlignBatch(readable.get(), {detections[i].rect}, &result, 90 * std::max(orientation, 0));
    if (!(result->score >= threshold_)) continue;
    if (const std::vector<int> hint = aligner_->GetAuxiliaryList(); hint.size() == 1) orientation = hint[0];
    target.detection = detections[i];
    target.detection.just_fitted = 1;
    // The box is taken while the points are still in the detector's image, whose size BoxOf is
    // given; the points move to the frame afterwards.
    target.detection.rect = part.BoxInFrame(BoxOf(target, *image));
    for (Point3f& point : result->points) part.MoveToFrame(point);
    if (!result->affine_matrix.empty()) part.MoveMatrix(result->affine_matrix.data());
    Append(std::move(target), limit);
  }
  return static_cast<int>(targets_.size() - held);
}

// With a period, the faces take turns.
std::vector<landmarks_result*> TrackerBasedAligner::ChooseFaces() {
  // Needs at least one target when a period is set, as the remainder below divides by this number.
  const int turn = std::min(period, static_cast<int>(targets_.size()));
  std::erase_if(counters_, [&](const auto& counter) {
    return std::ranges::none_of(targets_, [&](const Target& target) { return target.id == counter.first; });
  });
  std::vector<landmarks_result*> chosen;
  for (Target& target : targets_) {
    const int id = static_cast<int>(target.id);
    target.detection.just_fitted = 0;
    if ((!only.empty() && !only.contains(id)) || except.contains(id)) continue;
    if (period >= 1) {
      // Starting from the id spreads the work: with three faces, a period of 3 and ids 3, 4 and 5,
      // the counters start at 0, 1 and 2, and the faces are first fitted in the fourth, third and
      // second frame.
      int& counter = counters_.try_emplace(target.id, static_cast<int>(target.id % turn)).first->second;
      if (only.empty() && counter < turn) {
        ++counter;
        continue;
      }
      // Starts at 1 because the fitted frame counts too: a turn of 3 then skips two frames.
      counter = 1;
    }
    target.detection.just_fitted = 1;
    chosen.push_back(&target.result);
  }
  only.clear();
  except.clear();
  return chosen;
}

void TrackerBasedAligner::Track(const cv_image_t* frame) {
  if (targets_.empty()) return;
  AlignerImage readable;
  RequireOk(readable.Prepare(*aligner_, frame), "the frame can be read");
  std::vector<landmarks_result*> chosen = ChooseFaces();
  aligner_->Align(readable.get(), chosen.data(), static_cast<int>(chosen.size()));

  Targets kept;
  for (Target& target : targets_) {
    // Written as a negation so that a score that is not a number also drops the target. Faces not
    // fitted in this frame are judged by their last score.
    if (!(target.result.score >= threshold_)) continue;
    const cv_rect_t box = BoxOf(target, *frame);
    target.detection.rect = box;
    const auto covers = [&](const Target& other) {
      return GetDuplicateRemovalMode() == 0 ? IsSameFace(box, other.detection.rect)
                                            : Overlap(box, other.detection.rect) > 0.5f;
    };
    // Of two targets on one face, the earlier in the list stays.
    if (std::ranges::none_of(kept, covers)) kept.push_back(std::move(target));
  }
  targets_.swap(kept);
}

}  // namespace kvsdk
