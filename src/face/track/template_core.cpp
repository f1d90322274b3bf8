/*
 * Follows faces by matching a stored exemplar of each against a larger search region in the next
 * image. The constructor reads and checks the settings and lays out the anchors. Init crops the
 * faces and keeps the features that the network leaves in the shared tensor. Track puts these
 * back, runs the network on the search regions, lets DecodeScoreMap pick the best place and has
 * Move write it to the state. EstimateRoll can correct the angles from the same crops that Init
 * takes. All three send their crops through Run.
 */
#include "face/track/template_core.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <span>
#include <utility>

#include "base/errors.h"
#include "face/align/crop.h"
#include "face/common/outputs.h"
#include "face/common/package.h"
#include "face/common/refusal.h"

namespace kvsdk {
namespace {

// The side of a square with as much area as the box and its surroundings.
float ContextSide(float width, float height, float context_amount) {
  // A box of 100 by 100 with an amount of 0.5 gets a margin of 100, and so a side of sqrt(200 *
  // 200) = 200.
  const float margin = context_amount * (width + height);
  return std::sqrt((width + margin) * (height + margin));
}

// Setting the lowest bit turns an even side into the next odd one, 200 into 201, so that the
// square has a middle pixel.
int OddSide(float side) { return RoundPixel(side) | 1; }

// How many times larger or smaller.
float Change(float ratio) { return std::max(ratio, 1 / ratio); }

}  // namespace

// ---- Construction ----

struct TemplateCore::Settings {
  using Core = TemplateCore;
  // The reader of rotate_cls_threshold looks at has_rotate, which the entry above it fills in, so
  // the two have to keep their order. The threshold is demanded only of a package with has_rotate
  // on.
  static constexpr JsonField<Core> kFields[] = {
      {"interpolate",
       [](const Json& v, Core& c) {
         return ReadChoice(v, {"bilinear", "nearest"}, &c.interpolate);
       }},
      {"iou_smooth_threshold", Required<&Core::iou_smooth_threshold>},
      {"use_bilateral_smooth", IfSameKind<&Core::use_bilateral_smooth>},
      {"has_rotate", IfSameKind<&Core::has_rotate>},
      {"rotate_cls_threshold",
       [](const Json& v, Core& c) { return !c.has_rotate || Required<&Core::rotate_cls_threshold>(v, c); }},
      {"two_thread_maxsamplerate", [](const Json& v, Core&) { return !v.IsNull(); }},  // nothing reads it
      {"total_stride", Required<&Core::total_stride>},
      {"context_amount", Required<&Core::context_amount>},
      {"ratios", Required<&Core::ratios>},
      {"score_size", Required<&Core::score_size>},
      {"penalty_k", Required<&Core::penalty_k>},
      {"window_influence", Required<&Core::window_influence>},
      {"lr", Required<&Core::lr>},
      {"roll_from", AppendedIfPresent<&Core::roll_from>},
      {"roll_to", AppendedIfPresent<&Core::roll_to>},
      {"init_from", Appended<&Core::init_from>},
      {"init_to", Appended<&Core::init_to>},
      {"track_from", Appended<&Core::track_from>},
      {"track_to", Appended<&Core::track_to>},
      {"shared_tensor", Required<&Core::shared_tensor>},
      {"batch_mode", Required<&Core::batch_mode>},
  };
};

TemplateCore::TemplateCore(protector::ModelLoader& package) {
  Require(ReadSettings<TemplateCore>(package, "param", Settings::kFields, *this), "param");
  track_net_ = LoadNetwork(package, "track");
  Require(track_net_ != nullptr, "track");
  for (int input : {kExemplar, kInstance}) {
    const auto [n, c, h, w] = track_net_->GetInputDimension(input);
    Require(h == w && h > 0, input == kExemplar ? "input0_dim[2] == input0_dim[3]" : "input1_dim[2] == input1_dim[3]");
    sizes_[input] = h;
  }
  const int exemplar = sizes_[kExemplar], instance = sizes_[kInstance];
  // MakeAnchors relies on these checks: it divides by the stride and by score_size - 1, and takes
  // the root of an area divided by a ratio. A context_amount of 0 or more keeps its other divisor
  // at 1 or above.
  Require(total_stride >= 1 && total_stride <= instance, "total_stride");
  Require((instance - exemplar) % total_stride == 0, "(instance_size - exemplar_size) % total_stride == 0");
  Require(score_size >= 2 && score_size <= instance, "score_size");
  Require(context_amount >= 0, "context_amount");
  Require(std::ranges::all_of(ratios, [](float ratio) { return ratio > 0; }), "ratios");

  // Init reads this tensor after a run and Track writes it before one, so it has to be open to
  // both.
  track_net_->SetBlobReadWrite(shared_tensor);
  feature_shape_ = track_net_->GetBlobByName(shared_tensor, false).shape;
  // The shape is kept for a single face; Track puts the number of faces in its first place.
  feature_shape_[0] = 1;
  MakeAnchors();
}

void TemplateCore::MakeAnchors() {
  // Sides in steps of the map: an exemplar without its surroundings, in the shape of each ratio.
  const int64_t scale =
      RoundPixel(static_cast<float>(sizes_[kExemplar]) / (context_amount * 2 + 1)) / int64_t{total_stride};
  const float area = static_cast<float>(int64_t{total_stride} * total_stride);
  // A ratio is height by width. With an exemplar of 128, a context_amount of 0.5 and a stride of
  // 8, `scale` is 64 / 8 = 8. A ratio of 4 then gives a width of sqrt(64 / 4) = 4 and a height of
  // 16, so the anchor is 32 by 128.
  for (float ratio : ratios) {
    const int64_t width = RoundPixel(std::sqrt(area / ratio));
    const int64_t height = base::Saturate<int>(static_cast<float>(width) * ratio);
    anchor_sizes_.push_back({static_cast<float>(width * scale), static_cast<float>(height * scale)});
  }
  // A raised cosine, high in the middle and 0 at both ends: a score_size of 5 gives 0, 0.5, 1,
  // 0.5, 0. DecodeScoreMap multiplies the values for row and column to favour places near the
  // centre.
  for (int i = 0; i < score_size; ++i)
    window_.push_back(static_cast<float>(0.5 - 0.5 * std::cos(i * 2 * std::numbers::pi / (score_size - 1))));
}

// ---- Crops and runs ----

void TemplateCore::GetSubWindow(const cv_image_t* image, const std::vector<Region>& regions, int out_size,
                                float* out) const {
  // `out` needs room for one plane of out_size by out_size per region, in the order of the
  // regions.
  std::vector<imgbase::CropTransformPair> transforms;
  for (const auto& [x, y, side, angle] : regions)
    transforms.push_back(TurnedSquare({x, y}, static_cast<float>(side), angle, out_size));
  const InputSettings settings = {.interpolate = interpolate, .normalize = InputSettings::kNone};
  RequireOk(CutPatches(image, transforms, {1, 1, out_size, out_size}, settings, out), "the image can be read");
}

TemplateCore::Region TemplateCore::ExemplarRegion(const cv_rect_t& box, float angle) const {
  const CentredBox face(box);
  return {face.x, face.y, OddSide(ContextSide(face.width, face.height, context_amount)), angle};
}

// Runs a part of the network for all regions: at once, or for one after the other. `before` and `after` get the number
// of the first region and how many there are, `after` also what the network answered.
template <class Before, class After>
void TemplateCore::Run(const cv_image_t* image, const std::vector<Region>& regions, Input input, const Names& from,
                       const Names& to, Before before, After after) {
  // The group is either the whole list or one region, so the last group is never a partial one.
  // Without regions the loop does not start, and neither callback is called.
  const int total = static_cast<int>(regions.size()), group = batch_mode ? total : 1;
  std::vector<protector::ShadowBlob> inputs;  // the one that this part does not read stays zero
  for (int size : sizes_) inputs.emplace_back(protector::ShadowBlob::shape_t{group, 1, size, size});
  for (int first = 0; first < total; first += group) {
    const std::vector<Region> part(regions.begin() + first, regions.begin() + first + group);
    GetSubWindow(image, part, sizes_[input], Floats(inputs[input], 0));
    // This has to come directly before the run, as Track uses it to load the features that belong
    // to this very group.
    before(first, group);
    after(first, group, RequireOutputs(track_net_->Run(inputs, from, to, false)));
  }
}

// ---- Operations ----

void TemplateCore::Init(const cv_image_t* image, const std::vector<cv_rect_t>& boxes, const std::vector<float>& angles,
                        std::vector<track_state>& states) {
  // `angles` needs an entry for each box, as both are read by the same index.
  std::vector<Region> regions;
  for (size_t i = 0; i < boxes.size(); ++i) regions.push_back(ExemplarRegion(boxes[i], angles[i]));
  const auto [n, c, h, w] = feature_shape_;
  const size_t size = size_t(c) * h * w;
  std::vector<std::vector<float>> features;
  const auto keep = [&](int, int count, const auto&) {
    // The tensor is shared by all groups, so the values are copied out before the next group runs.
    // The outputs themselves are not used here.
    const protector::ShadowBlob blob = track_net_->GetBlobByName(shared_tensor, false);
    const float* values = Floats(blob, size * count);
    for (int i = 0; i < count; ++i, values += size) features.emplace_back(values, values + size);
  };
  Run(
      image, regions, kExemplar, init_from, init_to, [](int, int) {}, keep);

  states.resize(boxes.size());
  for (size_t i = 0; i < boxes.size(); ++i) {
    states[i].rect = boxes[i];
    states[i].angle = angles[i];
    states[i].feature = std::move(features[i]);
  }
}

void TemplateCore::Track(const cv_image_t* image, std::vector<track_state>& states) {
  std::vector<Region> regions;
  std::vector<float> scales;  // pixels of the search region for one of the image
  for (const track_state& state : states) {
    Region region = ExemplarRegion(state.rect, state.angle);
    // The search region keeps the zoom of the exemplar, so that the face has the same size in
    // both. With inputs of 128 and 256 and an exemplar region of 201, the scale is 128 / 201 =
    // 0.637 and the margin 64 / 0.637 = 100.5, which gives a side of 402, made odd as 403.
    const float scale = static_cast<float>(sizes_[kExemplar]) / static_cast<float>(region.side);
    const float margin = static_cast<float>(sizes_[kInstance] - sizes_[kExemplar]) * 0.5f / scale;
    region.side = OddSide(2 * margin + static_cast<float>(region.side));
    regions.push_back(region);
    scales.push_back(scale);
  }

  const auto set_features = [&](int first, int count) {
    protector::ShadowBlob blob({count, feature_shape_[1], feature_shape_[2], feature_shape_[3]});
    const size_t size = blob.count / count;
    for (int i = 0; i < count; ++i) {
      const std::vector<float>& feature = states[first + i].feature;  // a caller's record can hold a shorter one
      // The smaller length keeps the copy inside both the record and this face's share of the
      // blob.
      std::copy_n(feature.data(), std::min(size, feature.size()), Floats(blob, 0) + i * size);
    }
    track_net_->SetBlobByName(shared_tensor, blob);
  };
  std::vector<Match> matches;
  const auto decode = [&](int first, int count, const std::vector<protector::ShadowBlob>& outputs) {
    // With has_rotate the first output is not the scores, and both indices move up by one. The
    // sizes are checked before the pointers below are worked out from them: 2 scores and 4 deltas
    // per anchor and face.
    const size_t scores = has_rotate ? 1 : 0, deltas = scores + 1, anchors = AnchorCount();
    Require(anchors > 0 && outputs.size() > deltas && outputs[scores].count == 2 * anchors * count &&
                outputs[deltas].count == 4 * anchors * count,
            "score_offset == 2 * ncol && delta_offset == 4 * ncol", CV_E_OPERATION_FAILED);
    for (int i = 0; i < count; ++i)
      matches.push_back(DecodeScoreMap(Floats(outputs[scores], 0) + 2 * anchors * i,
                                       Floats(outputs[deltas], 0) + 4 * anchors * i, CentredBox(states[first + i].rect),
                                       scales[first + i]));
  };
  Run(image, regions, kInstance, track_from, track_to, set_features, decode);
  // The states change only after the last group is decoded, so they stay as they were if Run is
  // left early.
  for (size_t i = 0; i < states.size(); ++i) Move(states[i], matches[i]);
}

void TemplateCore::Move(track_state& state, const Match& match) const {
  // The search region was turned, and with it the way that the face has gone.
  const double angle = Radians(state.angle);
  const float cosine = static_cast<float>(std::cos(angle)), sine = static_cast<float>(std::sin(angle));
  const CentredBox from(state.rect);
  CentredBox to(match.rect);
  const float dx = to.x - from.x, dy = to.y - from.y;
  // After a quarter turn, a shift of (10, 0) in the search region is one of (0, 10) in the image.
  to.x = from.x + cosine * dx - sine * dy;
  to.y = from.y + sine * dx + cosine * dy;
  state.rect = to.ToRect();
  state.score = match.score;
  if (use_bilateral_smooth) {
    const auto f = [](int edge) { return static_cast<float>(edge); };
    // The smoothed box replaces the rect, and is thus also where the next Track will look.
    const auto [l, t, r, b] = state.filter->Filter(
        {f(state.rect.left), f(state.rect.top), f(state.rect.right), f(state.rect.bottom)}, iou_smooth_threshold);
    state.rect = {RoundPixel(l), RoundPixel(t), RoundPixel(r), RoundPixel(b)};
  }
  // This comes last so that it encloses the final rect, smoothed or not. The rect itself is that
  // of the unturned face, and `angle` is in radians here.
  state.bound_rect = CentredBox(state.rect).UprightExtent(static_cast<float>(angle)).ToRect();
}

void TemplateCore::EstimateRoll(const cv_image_t* image, const std::vector<cv_rect_t>& boxes,
                                std::vector<float>& angles) {
  if (!has_rotate) return;
  std::vector<Region> regions;
  for (size_t i = 0; i < boxes.size(); ++i) regions.push_back(ExemplarRegion(boxes[i], angles[i]));
  // The corrections go to a copy, which replaces the caller's angles once all groups are through.
  std::vector<float> turned = angles;
  const auto turn = [&](int first, int count, const std::vector<protector::ShadowBlob>& outputs) {
    const FaceOutput classes(outputs[0], count, 1);
    for (int i = 0; i < count; ++i) {
      CorrectRoll(classes[i], rotate_cls_threshold, &turned[first + i]);
    }
  };
  // Both lists are needed for a pass of its own; otherwise the layers of Init run, and their first
  // output is read for the roll.
  const bool own_layers = !roll_from.empty() && !roll_to.empty();
  Run(
      image, regions, kExemplar, own_layers ? roll_from : init_from, own_layers ? roll_to : init_to, [](int, int) {},
      turn);
  angles.swap(turned);
}

TemplateCore::Match TemplateCore::DecodeScoreMap(const float* scores, const float* deltas, const CentredBox& face,
                                                 float scale) const {
  const size_t count = AnchorCount();
  const float face_width = face.width * scale, face_height = face.height * scale;
  const float size = ContextSide(face_width, face_height, 0.5f), ratio = face_width / face_height;
  // The likeliest place; the face where it was, when no score is a number.
  float best = -INFINITY, rate = 0, score = 0;
  CentredBox found(0, 0, 0, 0);  // from the centre of the search region
  // Under these conditions the penalty can only lower a value, since `change` is at least 1. The
  // value without it is then an upper bound, and a place whose bound does not beat `best` can be
  // skipped before the costly exponentials.
  const bool penalty_lowers = penalty_k >= 0 && window_influence <= 1 && ratio > 0;
  size_t i = 0;
  for (const auto [width, height] : anchor_sizes_)
    for (int row = 0; row < score_size; ++row)
      for (int column = 0; column < score_size; ++column, ++i) {
        // Softmax of two scores, the second of which speaks for a face: 0 and 2 give 1 / (1 +
        // exp(-2)) = 0.88.
        const float probability = 1 / (1 + std::exp(scores[i] - scores[count + i]));
        const auto value_of = [&](float trust) {
          return trust * (1 - window_influence) + window_[row] * window_[column] * window_influence;
        };
        if (penalty_lowers && value_of(probability) <= best) continue;  // most places lose even without it
        const float w = std::exp(deltas[2 * count + i]) * width, h = std::exp(deltas[3 * count + i]) * height;
        // A place twice as large in the same shape has a change of 2 * 1 = 2; a penalty_k of 0.1
        // then leaves exp(-0.1) = 0.9 of its probability.
        const float change = Change(ContextSide(w, h, 0.5f) / size) * Change(ratio / (w / h));
        const float trust = std::exp(-(change - 1) * penalty_k) * probability;
        const float value = value_of(trust);
        // Negated so that a value that is not a number is passed over as well. Of equal values the
        // first stays.
        if (!(value > best)) continue;
        // With a score_size of 25 and a stride of 8, index 12 is the centre at 0 and index 0 lies
        // at -96.
        const auto cell = [&](int index) { return static_cast<float>((index - score_size / 2) * total_stride); };
        best = value;
        score = probability;
        rate = trust * lr;
        found = {deltas[i] * width + cell(column), deltas[count + i] * height + cell(row), w, h};
      }
  // Only the size is blended; the position is taken over at once. With a trust of 0.9 and an lr of
  // 0.3 the rate is 0.27, so a width going from 100 to 120 becomes 105.4. A doubtful match changes
  // the size less.
  const auto blend = [&](float old, float now) { return old / scale * (1 - rate) + now / scale * rate; };
  const CentredBox box(face.x + found.x / scale, face.y + found.y / scale, blend(face_width, found.width),
                       blend(face_height, found.height));
  // The score is the bare probability, without the penalty and the window that chose the place.
  return {box.ToRect(), score};
}

}  // namespace kvsdk
