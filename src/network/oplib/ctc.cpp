#include "network/oplib/ctc.h"

#include <cstdio>
#include <map>
#include <optional>
#include <vector>

#include "network/oplib/segments.h"

namespace oplib {
namespace {

constexpr int64_t kBlank = 0;

// Consecutive frames of one stream.
struct Frames {
  const float* first;
  int64_t count, classes, step;

  const float* operator[](int64_t frame) const { return first + frame * step; }
  Frames Part(int64_t begin, int64_t end) const { return {(*this)[begin], end - begin, classes, step}; }
};

struct Result {
  int64_t label, frame;
  float score;
};

// The three outputs from the first step of a sequence on.
struct Outputs {
  float *labels, *frames, *scores;
  int64_t next, step;

  void AddLabel(int64_t label) {
    labels[next] = static_cast<float>(label);
    next += step;
  }
  void Add(const Result& result) {
    if (frames) frames[next] = static_cast<float>(result.frame);
    if (scores) scores[next] = result.score;
    AddLabel(result.label);
  }
};

// Gives `best` the first greater score among the classes from `first_class` on. No probability can beat one above 0.5.
void Improve(const float* scores, int64_t first_class, int64_t classes, Result* best) {
  for (int64_t label = first_class; label < classes; ++label) {
    if (!(scores[label] > best->score)) continue;
    best->label = label;
    best->score = scores[label];
    if (best->score > 0.5f) return;
  }
}

// A label that wins several frames in a row is reported with the best of them.
void BestPath(const Frames& frames, Outputs* out) {
  Result pending{.label = kBlank, .frame = 0, .score = 0};
  for (int64_t frame = 0; frame < frames.count; ++frame) {
    Result winner{.label = kBlank, .frame = frame, .score = -INFINITY};
    Improve(frames[frame], kBlank, frames.classes, &winner);
    if (winner.label != pending.label && pending.label != kBlank) out->Add(pending);
    if (winner.label != pending.label || winner.score > pending.score) pending = winner;
  }
  if (pending.label != kBlank) out->Add(pending);
}

// visit(begin, end) for every run of frames whose blank stays below the threshold.
template <class Visit>
void ForEachSection(const Frames& frames, float threshold, Visit visit) {
  int64_t begin = 0;
  while (begin < frames.count) {
    int64_t end = begin;
    while (end < frames.count && !(frames[end][kBlank] >= threshold)) ++end;
    if (end > begin) visit(begin, end);
    begin = end + 1;
  }
}

// The frame of a label is the one behind its section, or the last.
void BestOfSections(const Frames& frames, float threshold, Outputs* out) {
  ForEachSection(frames, threshold, [&](int64_t begin, int64_t end) {
    Result best{.label = -1, .frame = std::min(end, frames.count - 1), .score = -1};
    for (int64_t frame = begin; frame < end; ++frame) Improve(frames[frame], kBlank + 1, frames.classes, &best);
    out->Add(best);
  });
}

struct Prefix {
  std::vector<int64_t> labels;
  float exact = 0;      // the probability that these are all labels of the section
  float continued = 0;  // that more follow
  // For each frame, the probability that the frames up to it give these labels and end in a blank, or in the last
  // label.
  std::vector<float> in_blank, in_label;

  uint64_t Bytes() const {
    return sizeof(Prefix) + labels.size() * sizeof(int64_t) + 2 * in_blank.size() * sizeof(float);
  }
};

Prefix EmptyPrefix(const Frames& section) {
  Prefix empty;
  empty.exact = 1;
  for (int64_t frame = 0; frame < section.count; ++frame) {
    empty.exact *= section[frame][kBlank];
    empty.in_blank.push_back(empty.exact);
  }
  empty.in_label.resize(section.count);
  empty.continued = 1 - empty.exact;
  return empty;
}

Prefix Extended(const Prefix& parent, int64_t label, const Frames& section) {
  Prefix prefix = parent;
  prefix.labels.push_back(label);
  const bool repeats = !parent.labels.empty() && parent.labels.back() == label;  // then a blank must stand between
  prefix.in_blank[0] = 0;
  prefix.in_label[0] = parent.labels.empty() ? section[0][label] : 0;
  float begun = prefix.in_label[0];
  for (int64_t f = 1; f < section.count; ++f) {
    const float ready = parent.in_blank[f - 1] + (repeats ? 0 : parent.in_label[f - 1]);
    prefix.in_label[f] = section[f][label] * (ready + prefix.in_label[f - 1]);
    prefix.in_blank[f] = section[f][kBlank] * (prefix.in_blank[f - 1] + prefix.in_label[f - 1]);
    begun += section[f][label] * ready;
  }
  prefix.exact = prefix.in_label.back() + prefix.in_blank.back();
  prefix.continued = begun - prefix.exact;
  return prefix;
}

std::vector<int64_t> LikelyLabels(const Frames& section) {
  std::vector<int64_t> labels;
  for (int64_t label = kBlank + 1; label < section.classes; ++label) {
    int64_t frame = 0;
    while (frame < section.count && !(section[frame][label] > 0.0001f)) ++frame;
    if (frame < section.count) labels.push_back(label);
  }
  return labels;
}

// Extends the most promising prefix, until none can beat the best labelling. On even probabilities the prefixes
// multiply with every frame: the search then gives up.
std::optional<std::vector<int64_t>> SearchPrefixes(const Frames& section) {
  constexpr uint64_t kMostBytes = 32 << 20;
  const std::vector<int64_t> candidates = LikelyLabels(section);
  Prefix current = EmptyPrefix(section), best = current;
  std::multimap<float, Prefix, std::greater<>> open;  // by `continued`
  uint64_t opened_bytes = 0;
  while (best.exact < current.continued) {
    float remaining = current.continued;
    for (int64_t label : candidates) {
      const Prefix prefix = Extended(current, label, section);
      remaining -= prefix.continued;
      if (prefix.exact > best.exact) best = prefix;
      if (prefix.continued > best.exact && std::ssize(prefix.labels) < section.count) {
        opened_bytes += prefix.Bytes();
        if (opened_bytes > kMostBytes) return std::nullopt;
        open.emplace(prefix.continued, prefix);
      }
      if (remaining <= best.exact) break;
    }
    if (open.empty()) break;
    current = std::move(open.extract(open.begin()).mapped());
  }
  return best.labels;
}

// False when a search has given up.
bool SearchSections(const Frames& frames, float threshold, Outputs* out) {
  bool complete = true;
  ForEachSection(frames, threshold, [&](int64_t begin, int64_t end) {
    const auto labels = complete ? SearchPrefixes(frames.Part(begin, end)) : std::nullopt;
    complete = labels.has_value();
    if (!complete) return;
    for (int64_t label : *labels) out->AddLabel(label);
  });
  return complete;
}

}  // namespace

OpStatus ctc_check(const TensorDesc* indicator, const TensorDesc* probabilities, const TensorDesc* output) {
  if (AnyNull(indicator, probabilities, output)) return kInvalidArguments;
  return Require(indicator->ndims == 2 && SameShape(indicator, output) && probabilities->ndims == 3 &&
                 probabilities->dims[1] == indicator->dims[0] && probabilities->dims[2] == indicator->dims[1] &&
                 InSet(indicator->elem_type, kWideFloatTypes) && SameType(indicator, probabilities));
}

OpStatus ctc_get_workspace_size(const OpContext* context, const TensorDesc* indicator, const TensorDesc* probabilities,
                                const TensorDesc* output) {
  return RequireFloat32(indicator, kNotSupported, context, probabilities, output);
}

OpStatus ctc_forward(const OpContext*, uint32_t mode, const TensorDesc* indicator_desc, const float* indicator,
                     const TensorDesc* probability_desc, const float* probabilities, const TensorDesc*, float* labels,
                     float* frames, float* scores, float threshold) {
  if (!IsFloat32(indicator_desc)) return kNotSupported;
  const int64_t classes = probability_desc->dims[0], streams = probability_desc->dims[1];
  const int64_t steps = probability_desc->dims[2];
  std::fill_n(labels, steps * streams, -1.f);
  if (probability_desc->count == 0) return kSuccess;

  bool complete = true;
  const auto decode = [&](int64_t stream, int64_t first_step, int64_t length) {
    const int64_t first = first_step * streams + stream;
    const Frames sequence{
        .first = probabilities + first * classes, .count = length, .classes = classes, .step = streams * classes};
    Outputs out{.labels = labels, .frames = frames, .scores = scores, .next = first, .step = streams};
    if (mode == kCtcBestPath) BestPath(sequence, &out);
    if (mode == kCtcBestPathThreshold) BestOfSections(sequence, threshold, &out);
    if (mode == kCtcPrefixSearch) complete = complete && SearchSections(sequence, threshold, &out);
  };
  if (!ForEachSegment(indicator, steps, streams, decode)) {
    std::fputs("equence length should be equal\n", stderr);
    return kUnknownError;
  }
  return Require(complete, kAllocationFailed);
}

}  // namespace oplib
