#include "face/detect/proposals.h"

#include <climits>
#include <cmath>
#include <compare>
#include <cstdio>
#include <limits>
#include <span>

#include "base/check.h"
#include "base/errors.h"
#include "base/heap.h"
#include "face/common/outputs.h"

namespace kvsdk::detection {
namespace {

constexpr float kAnyScore = -std::numeric_limits<float>::infinity();

// The cells of an output level.
struct Grid {
  int width, height;

  explicit Grid(const protector::ShadowBlob& map) : width(map.shape[3]), height(map.shape[2]) {}
  int64_t plane() const { return int64_t{width} * height; }
  bool operator==(const Grid&) const = default;
};

// The first channels of a map over the grid. More behind them do no harm. A map of just these may have been reshaped
// into a list, or into one with the channels below each other: the order is the same. A row that holds a whole
// channel is a list, a shorter one lies on another grid.
const float* ChannelsOver(const Grid& grid, const protector::ShadowBlob& map, int64_t channels) {
  const Grid own(map);
  const int64_t count = channels * grid.plane();
  const bool is_list = own.width == 1 || (own.height == 1 && own.width >= grid.plane());
  const bool reshaped = map.count == count && (own.width == grid.width || is_list);
  if (own != grid && !reshaped)
    throw core::CV_Common_Exception("network output \"" + map.name + "\" has another grid than its boxes", -4);
  return Floats(map, static_cast<size_t>(count));
}

// The score of class c of anchor a stands in channel first + c * class_step + a * anchor_step.
struct ScoreChannels {
  int first, classes, class_step, anchor_step;

  static ScoreChannels SecondHalf(int anchors) { return {anchors, 1, 0, 1}; }  // backgrounds, then faces
  static ScoreChannels Odd() { return {1, 1, 0, 2}; }                          // background and face in turn
  static ScoreChannels ClassByClass(int anchors, const protector::ShadowBlob& scores) {
    return {0, scores.shape[1] / anchors, anchors, 1};
  }
  bool BeginBehindBackgrounds() const { return first > 0 && anchor_step == 1; }
};

struct ClassScore {
  float score;
  int index;
};

// Anchors are counted by level, column, row and place in the cell.
struct Anchor {
  int level, x, y, index;
  auto operator<=>(const Anchor&) const = default;
};

struct Candidate : ClassScore {
  Anchor anchor;
  ClassScore second;
};

// Orders for the choice of the best.
bool ByScore(const Candidate& a, const Candidate& b) { return a.score > b.score; }
bool EarlierFirst(const Candidate& a, const Candidate& b) {
  return a.score > b.score || (a.score == b.score && a.anchor < b.anchor);
}
bool LaterFirst(const Candidate& a, const Candidate& b) {
  return a.score > b.score || (a.score == b.score && a.anchor > b.anchor);
}

class ScoreMap {
 public:
  ScoreMap() = default;
  ScoreMap(const protector::ShadowBlob& blob, const ScoreChannels& channels, int anchors, const Grid& grid)
      : channels_(channels), plane_(grid.plane()) {
    const int64_t last = channels.first + int64_t{channels.classes - 1} * channels.class_step +
                         int64_t{anchors - 1} * channels.anchor_step;
    values_ = ChannelsOver(grid, blob, last + 1);
  }

  explicit operator bool() const { return values_; }

  // The first of the best classes; `lowest` and -1 when none is better than that.
  ClassScore Best(int anchor, int64_t cell, float lowest) const {
    ClassScore best{lowest, -1};
    const float* score = values_ + (channels_.first + int64_t{anchor} * channels_.anchor_step) * plane_ + cell;
    for (int c = 0; c < channels_.classes; ++c, score += channels_.class_step * plane_)
      if (*score > best.score) best = {*score, c};
    return best;
  }

 private:
  const float* values_ = nullptr;
  ScoreChannels channels_{};
  int64_t plane_ = 0;
};

// The maps of one output level over its grid.
struct LevelView : Grid {
  int stride_x, stride_y;
  const std::vector<std::vector<float>>* anchors;
  const float* deltas = nullptr;
  ScoreMap scores{}, second{};
};

// How the best anchors are chosen.
struct Choice {
  bool (*better)(const Candidate&, const Candidate&);
  int64_t limit;
  float threshold = kAnyScore;
  float lowest = kAnyScore;  // a class must have more than this
  bool classless = false;    // an anchor without such a class counts with the score `lowest`
};

class Levels {
 public:
  explicit Levels(const VostrelParameters& params)
      : params_(params), anchors_(params.anchors.empty() ? 0 : static_cast<int>(params.anchors[0].size())) {}

  int anchors() const { return anchors_; }  // of a cell
  int size() const { return static_cast<int>(levels_.size()); }

  void Add(const protector::ShadowBlob& scores, const ScoreChannels& channels, const protector::ShadowBlob& deltas) {
    const size_t s = levels_.size();
    const auto complete = [](const std::vector<float>& anchor) { return anchor.size() >= 4; };
    if (s >= params_.anchors.size() || s >= params_.stride_x.size() ||
        params_.anchors[s].size() < static_cast<size_t>(anchors_) ||
        !std::all_of(params_.anchors[s].begin(), params_.anchors[s].begin() + anchors_, complete))
      throw core::CV_Common_Exception("an output level has no stride or too few anchors", -4);

    LevelView level{Grid(deltas), params_.stride_x[s], params_.stride_y[s], &params_.anchors[s]};
    level.scores = ScoreMap(scores, channels, anchors_, level);
    level.deltas = ChannelsOver(level, deltas, 4 * anchors_);
    if (channels.classes < 1 || (channels.BeginBehindBackgrounds() && IsForMoreAnchors(level, scores, deltas)))
      throw core::CV_Common_Exception("the proposal network is made for another number of anchors", -4);
    levels_.push_back(level);
    blobs_.insert(blobs_.end(), {scores, deltas});
  }

  // A second classification of every anchor.
  void AddSecond(int level, const protector::ShadowBlob& scores, const ScoreChannels& channels) {
    levels_[level].second = ScoreMap(scores, channels, anchors_, levels_[level]);
    blobs_.push_back(scores);
  }

  // The best anchors of the levels from `first` to before `last`, ranked.
  std::vector<Candidate> Best(const Choice& choice, int first, int last) const {
    std::vector<Candidate> best;
    for (int s = first; s < last; ++s) {
      const LevelView& level = levels_[s];
      for (int x = 0; x < level.width; ++x)
        for (int y = 0; y < level.height; ++y)
          for (int a = 0; a < anchors_; ++a) {
            const int64_t cell = int64_t{y} * level.width + x;
            const ClassScore score = level.scores.Best(a, cell, choice.lowest);
            if (!(score.score >= choice.threshold) || (score.index < 0 && !choice.classless)) continue;
            best.push_back({score, {s, x, y, a}, level.second ? level.second.Best(a, cell, -1) : ClassScore{-1, -1}});
            base::RiseInHeap(std::span(best), best.size() - 1, 0, choice.better);
            if (static_cast<int64_t>(best.size()) <= choice.limit) continue;
            base::SwapWithFront(std::span(best).first(best.size() - 1), best.back(), choice.better);
            best.pop_back();
          }
    }
    base::SortHeap(std::span(best), choice.better);
    return best;
  }
  std::vector<Candidate> Best(const Choice& choice) const { return Best(choice, 0, size()); }

  // Boxes in the network input.
  Box AnchorBox(const Anchor& anchor) const {
    const LevelView& level = levels_[anchor.level];
    const std::vector<float>& box = (*level.anchors)[anchor.index];
    const float x = static_cast<float>(int64_t{anchor.x} * level.stride_x);
    const float y = static_cast<float>(int64_t{anchor.y} * level.stride_y);
    return {x + box[0], y + box[1], x + box[2], y + box[3]};
  }
  Box DecodedBox(const Anchor& anchor) const {
    const LevelView& level = levels_[anchor.level];
    const int64_t plane = level.plane();
    const float* first = level.deltas + 4 * anchor.index * plane + int64_t{anchor.y} * level.width + anchor.x;
    const float deltas[] = {first[0], first[plane], first[2 * plane], first[3 * plane]};
    return DecodeDelta(AnchorBox(anchor), deltas);
  }

 private:
  // Two scores and four corrections for each of them. Some of the backgrounds would pass for faces.
  bool IsForMoreAnchors(const Grid& grid, const protector::ShadowBlob& scores,
                        const protector::ShadowBlob& deltas) const {
    return scores.count > 2 * anchors_ * grid.plane() && scores.count % (2 * grid.plane()) == 0 &&
           deltas.count == 2 * scores.count;
  }

  const VostrelParameters& params_;
  int anchors_;
  std::vector<LevelView> levels_;
  std::vector<protector::ShadowBlob> blobs_;  // keeps what the views point to
};

bool RunsOff(const Box& box, float width, float height) {
  return box.left < 0 || box.right < 0 || box.top < 0 || box.bottom < 0 || box.left > width || box.right > width ||
         box.top > height || box.bottom > height;
}

// A scale between image and input needs two pixels each way.
bool HasScale(const BoxSizes& sizes) { return sizes.input_width > 1 && sizes.input_height > 1; }

DetectionRecord Record(const Box& box, const Candidate& candidate) {
  return {box, candidate.score, 0, candidate.second.score, candidate.second.index};
}

std::vector<DetectionRecord> Suppress(const std::vector<DetectionRecord>& records, Measure measure, float threshold,
                                      int limit) {
  std::vector<int> kept = NmsSuppressRecords(records, measure, threshold);
  kept.resize(std::min<size_t>(kept.size(), std::max(limit, 0)));
  return Pick(records, kept);
}

// The level of a network that answers by position.
void AddOnlyLevel(const Outputs& outputs, const ScoreChannels& channels, Levels* levels) {
  if (outputs.size() < 2) throw core::CV_Common_Exception("the proposal network has too few outputs", -4);
  levels->Add(outputs[1], channels, outputs[0]);
}

// The best anchors whatever their score. Ten scores go to the log.
std::vector<Candidate> BestTraced(const Levels& levels, int limit) {
  constexpr int kTraced = 10;
  std::vector<Candidate> best = levels.Best({EarlierFirst, std::max(limit, kTraced)});
  for (size_t i = 0; i < std::min<size_t>(best.size(), kTraced); ++i) {
    char text[64];
    std::snprintf(text, sizeof text, "score[%02zu] = %f\n", i, best[i].score);
    base::Trace(text);
  }
  best.resize(std::min<size_t>(best.size(), std::max(limit, 0)));
  return best;
}

// Groups 0, 3, 2 and 1 are the orientations 0 to 3.
int Orientation(const float* values, const Grid& grid, const Anchor& anchor, int anchors) {
  const int64_t cell = int64_t{anchor.y} * grid.width + anchor.x;
  float ordered[4];
  for (int i = 0; i < 4; ++i)
    ordered[i] = values[((4 - i) % 4 * int64_t{anchors} + anchor.index) * grid.plane() + cell];
  return static_cast<int>(std::max_element(ordered, ordered + 4) - ordered);
}

protector::ShadowBlob NamedOutput(const VostrelParameters& params, protector::CaffeModel& net, int level, size_t name) {
  const std::vector<std::string>& names = params.rpn_output_name[level];
  if (name >= names.size()) throw core::CV_Common_Exception("\"rpn_output_name\" has too few names", -4);
  return net.GetBlobByName(names[name], false);
}

// The levels of a network that answers by name: scores of classes, or of background and face.
Levels NamedLevels(const VostrelParameters& params, protector::CaffeModel& net, bool classes) {
  Levels levels(params);
  if (levels.anchors() == 0) return levels;
  ScoreChannels channels = ScoreChannels::SecondHalf(levels.anchors());
  for (int s = 0; s < static_cast<int>(params.rpn_output_name.size()); ++s) {
    const protector::ShadowBlob scores = NamedOutput(params, net, s, 0);
    if (classes && s == 0) channels = ScoreChannels::ClassByClass(levels.anchors(), scores);
    levels.Add(scores, channels, NamedOutput(params, net, s, 1));
  }
  return levels;
}

void AddSecondScores(const VostrelParameters& params, protector::CaffeModel& net, Levels* levels) {
  if (levels->size() == 0 || params.rpn_output_name[0].size() != 3) return;
  ScoreChannels channels{};
  for (int s = 0; s < levels->size(); ++s) {
    const protector::ShadowBlob scores = NamedOutput(params, net, s, 2);
    if (s == 0) channels = ScoreChannels::ClassByClass(levels->anchors(), scores);
    if (channels.classes < 1) return;
    levels->AddSecond(s, scores, channels);
  }
}

// Classes of the package's list get one label for nearly square boxes and one for the others.
int LabelOf(const VostrelParameters& params, int index, const DetectionRecord& record) {
  constexpr int kFace = 1, kSquare = 37017, kOblong = 221488;
  if (params.keep_label) return index;
  if (!params.class_map.contains(index)) return kFace;
  const double ratio = (record.right - record.left) / (record.bottom - record.top);
  return ratio > 0.8 && ratio < 1.2 ? kSquare : kOblong;
}

}  // namespace

std::vector<DetectionRecord> RpnPost(const VostrelParameters& params, const Outputs& outputs, const BoxSizes& sizes) {
  Levels levels(params);
  if (levels.anchors() == 0 || !HasScale(sizes)) return {};
  AddOnlyLevel(outputs, ScoreChannels::SecondHalf(levels.anchors()), &levels);
  if (params.rpn_output_orientation && outputs.size() < 3)
    throw core::CV_Common_Exception("the proposal network has no orientations", -4);
  const Grid grid(outputs[0]);
  const float* orientations =
      params.rpn_output_orientation ? ChannelsOver(grid, outputs[2], 4 * levels.anchors()) : nullptr;

  std::vector<DetectionRecord> records;
  for (const Candidate& candidate : BestTraced(levels, params.rpn_pre_topk)) {
    if (candidate.score < params.rpn_thres) break;
    if (params.rpn_drop_boxes_runoff_image &&
        RunsOff(levels.AnchorBox(candidate.anchor), sizes.input_width, sizes.input_height))
      continue;
    records.push_back(Record(MapToImage(levels.DecodedBox(candidate.anchor), sizes), candidate));
    if (orientations) records.back().orientation = Orientation(orientations, grid, candidate.anchor, levels.anchors());
  }
  return Suppress(records, Measure::kUnion, params.rpn_nms, params.rpn_aft_topk);
}

std::vector<DetectionRecord> AllInOnePost(const VostrelParameters& params, protector::CaffeModel& net,
                                          const BoxSizes& sizes, float threshold) {
  Levels levels = NamedLevels(params, net, /*classes=*/true);
  AddSecondScores(params, net, &levels);
  if (!HasScale(sizes)) return {};
  const int64_t limit = params.rpn_pre_topk < 0 ? INT64_MAX : int64_t{levels.size()} * params.rpn_pre_topk;

  std::vector<DetectionRecord> records;
  for (const Candidate& candidate : levels.Best({ByScore, limit, threshold, -1, true})) {
    DetectionRecord record = Record(MapToImage(levels.DecodedBox(candidate.anchor), sizes), candidate);
    record.label = LabelOf(params, candidate.index, record);
    record.orientation = params.ignore_orientation ? 0 : candidate.index;
    records.push_back(std::move(record));
  }
  return Suppress(records, Measure::kUnion, params.rpn_nms, params.rpn_aft_topk);
}

std::vector<DetectionRecord> MultiLevelRpnPost(const VostrelParameters& params, protector::CaffeModel& net,
                                               const BoxSizes& sizes) {
  const Levels levels = NamedLevels(params, net, /*classes=*/false);
  if (!HasScale(sizes)) return {};
  std::vector<Candidate> best;
  for (int s = 0; s < levels.size(); ++s) {
    const std::vector<Candidate> level =
        levels.Best({LaterFirst, std::max(params.rpn_pre_topk, 0), params.rpn_thres}, s, s + 1);
    best.insert(best.end(), level.begin(), level.end());
  }
  std::sort(best.begin(), best.end(), EarlierFirst);

  std::vector<DetectionRecord> records;
  std::vector<Box> apart;  // with `velquorn2` the levels lie side by side, so that they do not meet
  for (const Candidate& candidate : best) {
    const Box box = levels.DecodedBox(candidate.anchor);
    records.push_back(Record(
        params.velquorn2 ? Clamp(box, 0, sizes.input_width, sizes.input_height) : MapToImage(box, sizes), candidate));
    const Box& kept = records.back();
    const float shift = candidate.anchor.level * std::max(sizes.image_width, sizes.image_height);
    apart.push_back({kept.left + shift, kept.top + shift, kept.right + shift, kept.bottom + shift});
  }
  // An overlap that is no number suppresses.
  const std::vector<int> kept = Survivors(static_cast<int>(records.size()), [&](int better, int i) {
    return params.velquorn2 ? !(Overlap(apart[better], apart[i], Measure::kUnionOfEdges) < params.rpn_nms)
                            : !(Overlap(records[better], records[i], Measure::kUnion) <= params.rpn_nms);
  });
  std::vector<DetectionRecord> result;
  for (int i : kept) {
    if (static_cast<int64_t>(result.size()) >= params.rpn_aft_topk) break;
    const Box& box = records[i];
    if (std::min(box.right - box.left, box.bottom - box.top) + 1 > params.rpn_min_proposal_size)
      result.push_back(std::move(records[i]));
  }
  return result;
}

std::vector<DetectionRecord> DecodeFasterRCNN(const VostrelParameters& params, const Outputs& outputs,
                                              float input_width, float input_height) {
  Levels levels(params);
  if (levels.anchors() == 0) return {};
  AddOnlyLevel(outputs, ScoreChannels::Odd(), &levels);

  std::vector<DetectionRecord> records;
  for (const Candidate& candidate : BestTraced(levels, params.rpn_pre_topk)) {
    if (candidate.score < params.rpn_thres) break;
    const Box box = levels.DecodedBox(candidate.anchor);
    if (params.rpn_drop_boxes_runoff_image && RunsOff(box, input_width, input_height)) continue;
    records.push_back(Record(Clamp(box, 1, input_width, input_height), candidate));
  }
  return Suppress(records, Measure::kUnion, params.rpn_nms, params.rpn_aft_topk);
}

std::vector<DetectionRecord> ProProposals(const VostrelParameters& params, const Outputs& outputs,
                                          const BoxSizes& sizes) {
  Levels levels(params);
  if (levels.anchors() == 0 || !HasScale(sizes)) return {};
  AddOnlyLevel(outputs, ScoreChannels::SecondHalf(levels.anchors()), &levels);

  const float above = std::nextafter(params.rpn_thres, std::numeric_limits<float>::infinity());
  std::vector<DetectionRecord> records;
  for (const Candidate& candidate : levels.Best({EarlierFirst, std::max(params.rpn_pre_topk, 0), above}))
    records.push_back(Record(MapToImage(levels.DecodedBox(candidate.anchor), sizes), candidate));
  return Suppress(records, Measure::kUnion, params.rpn_nms, params.rpn_aft_topk);
}

std::vector<DetectionRecord> ProAllInOne(const VostrelParameters& params, protector::CaffeModel& net,
                                         const BoxSizes& sizes) {
  const Levels levels = NamedLevels(params, net, /*classes=*/true);
  if (!HasScale(sizes)) return {};
  const int64_t limit = int64_t{levels.size()} * std::max(params.rpn_pre_topk, 0);
  std::vector<DetectionRecord> records;
  for (const Candidate& candidate : levels.Best({EarlierFirst, limit, params.rpn_thres, -1})) {
    records.push_back(Record(MapToImage(levels.DecodedBox(candidate.anchor), sizes), candidate));
    records.back().label = 1;
    records.back().orientation = candidate.index;
  }
  return Suppress(records, Measure::kSmaller, params.det_nms, INT_MAX);
}

}  // namespace kvsdk::detection
