// The layers at the end of detectors: proposals, default boxes, detections, and points from heat maps.
#include "network/oplib/detection.h"

#include <cmath>
#include <cstdio>

#include "network/kernels/limits.h"
#include "network/oplib/regions.h"
#include "network/vrkwrapper/layers/frame.h"

namespace qmt::vrkwrapper {
namespace {

using namespace oplib;

// In pixels of the image. Both corners belong to the box.
struct ProposalBox {
  float x1, y1, x2, y2;

  // As both corners belong to the box, one from 0 to 15 is 16 wide, and one whose corners coincide
  // still has a width of 1.
  float Width() const { return x2 - x1 + 1; }
  float Height() const { return y2 - y1 + 1; }
  // Crossed corners mean an empty box. Without the test, two boxes that lie apart on both axes
  // could seem to share something: sides of -2 and -2 would multiply to an area of 4.
  float Area() const { return x1 <= x2 && y1 <= y2 ? Width() * Height() : 0; }

  // The corners lie a full `width` apart, so Width() of the result is one more than the argument.
  // Around 8 with a width of 15 the corners are 0.5 and 15.5, and Width() gives 16.
  static ProposalBox Around(double x, double y, double width, double height) {
    return {float(x - 0.5 * width), float(y - 0.5 * height), float(x + 0.5 * width), float(y + 0.5 * height)};
  }
};
using RpnBox = ProposalBox;
using ProposalAnchorTable = std::vector<RpnBox>;

// The shared area over the area that both cover together. Two boxes of 10 by 10 pixels, one moved
// 5 to the right, share 50 of 150, which is a third. If both are empty the result is 0 and nothing
// is divided by zero.
float Overlap(const ProposalBox& a, const ProposalBox& b) {
  const float shared =
      ProposalBox{std::max(a.x1, b.x1), std::max(a.y1, b.y1), std::min(a.x2, b.x2), std::min(a.y2, b.y2)}.Area();
  const float together = a.Area() + b.Area() - shared;
  return together > 0 ? shared / together : 0;
}

// For each ratio of height to width, a box of each scale around the centre of the first cell.
ProposalAnchorTable GenerateAnchors(const std::vector<int32_t>& scales, const std::vector<float>& ratios,
                                    int32_t feat_stride) {
  const auto cell = static_cast<float>(feat_stride);
  ProposalAnchorTable anchors;
  for (float ratio : ratios) {
    // Picks sides whose area is about that of the cell. For a stride of 16 and a ratio of 0.5 the
    // width is the root of 512, rounded to 23, and the height is 11.5, rounded to 12. At scale 4
    // this becomes a box of 92 by 48 pixels from (-37.5, -15.5) to (53.5, 31.5). The 1 taken off
    // each side makes up for the inclusive corners.
    const auto width = static_cast<float>(std::round(std::sqrt(double{cell * cell / ratio})));
    const float height = std::round(width * ratio);
    for (float scale : scales)
      anchors.push_back(RpnBox::Around(0.5 * cell, 0.5 * cell, scale * width - 1, scale * height - 1));
  }
  // Scales change fastest, so with three scales the second ratio starts at anchor 3. This order
  // must match that of the channels in the bottoms, because Collect and Decode use the index of an
  // anchor to find its planes.
  return anchors;
}

struct Proposal {
  ProposalBox box;
  float score;
  int32_t place;  // counts the anchors of all cells, row by row
};

// Among equal scores the later one wins.
bool IsBetter(const Proposal& a, const Proposal& b) { return std::tie(a.score, a.place) > std::tie(b.score, b.place); }

// Moves the proposals that no better one overlaps too much to the front, until there are `most`.
std::span<Proposal> Suppress(std::span<Proposal> best_first, float threshold, size_t most) {
  // The first `kept` entries are the survivors. As `kept` is never greater than `i`, a survivor
  // overwrites only a place that has already been looked at. The span must arrive sorted, since
  // each entry is compared only with survivors ahead of it. An overlap equal to the threshold is
  // still allowed.
  size_t kept = 0;
  for (size_t i = 0; i < best_first.size() && kept < most; ++i) {
    const auto covers = [&](const Proposal& better) { return Overlap(better.box, best_first[i].box) > threshold; };
    if (std::ranges::none_of(best_first.first(kept), covers)) best_first[kept++] = best_first[i];
  }
  return best_first.first(kept);
}

// The best boxes in the first image, from three bottoms: for each cell the background scores and then the object
// scores of all anchors; four corrections for each anchor; height, width and scale of the image, a plane apart.
//
// The tops are shaped for the most proposals that there can be, and a run gives them the number that it has found.
struct RpnProposal : Type {
  int32_t feat_stride = 16;
  float score = 0;
  bool without_softmax = false;
  RpnProposalDesc desc;  // a count of 0 is no limit
  std::vector<int32_t> anchor_scales = {4, 8, 16};
  std::vector<float> anchor_ratios = {0.5, 1, 2};
  // Made once in Read and only looked up after that.
  ProposalAnchorTable anchors;

  // One axis of an anchor after its corrections.
  struct Corrected {
    float shift;  // of its centre, in sizes of the anchor
    double factor;
  };
  // The point where a variant changes the decoding. Here a shift is taken as it is, and a growth
  // of 0 gives a factor of 1, which leaves the size alone.
  virtual Corrected Correct(float shift, float growth) const { return {shift, std::exp(double{growth})}; }

  // Leaves the anchors with their fractions, so that each Read can decide whether to round them.
  void ReadWithExactAnchors(const Settings& layer) {
    const auto read = layer.Block(FIELD(rpn_proposal_param));
    read(feat_stride, FIELD(feat_stride));
    read(score, FIELD(score));
    read(without_softmax, FIELD_WITH_KEY(withoutsoftmax, "withOutSoftmax"));
    read(anchor_scales, FIELD(anchor_scales));
    read(anchor_ratios, FIELD(anchor_ratios));
    // Stands before the anchors are made, so overlong lists are refused before a table of their
    // product is built. Three scales and three ratios need 36 channels of corrections.
    layer.Require(Bytes(4, anchor_scales.size(), anchor_ratios.size()) <= kernels::kMaxExtent);  // channels
    anchors = GenerateAnchors(anchor_scales, anchor_ratios, feat_stride);

    int32_t before_suppression = 6000, after_suppression = 300, min_size = 16;
    float overlap = 0.7;
    const auto read_limit = read.Block(FIELD(test_desc_param));
    read_limit(before_suppression, FIELD(rpn_pre_nms_top_n));
    read_limit(after_suppression, FIELD(rpn_post_nms_top_n));
    read_limit(min_size, FIELD(rpn_min_size));
    read_limit(overlap, FIELD(rpn_nms_thresh));
    // Negative limits are raised to 0 and so mean no limit, as 0 does.
    layer.Check(rpnproposal_set_param(&desc, std::max(before_suppression, 0), std::max(after_suppression, 0),
                                      static_cast<float>(min_size), overlap));
  }

  void Read(const Settings& layer) override {
    ReadWithExactAnchors(layer);
    // std::round moves halves away from zero, so corners at -37.5 and 53.5 become -38 and 54, and
    // a width of 92 turns into 93.
    for (RpnBox& box : anchors) box = {std::round(box.x1), std::round(box.y1), std::round(box.x2), std::round(box.y2)};
  }

  // One place for each anchor in each cell: a map of 40 by 30 with 9 anchors has 10800. It is the
  // most that Collect can write.
  uint64_t Places(const Operands& io) const { return Bytes(io.in(0).plane_size(), anchors.size()); }

  void Shape(Operands& io) const override {
    const Operand &scores = io.in(0), &corrections = io.in(1), &image = io.in(2);
    uint64_t dims[4], anchor_dims[4];
    io.Check(rpnproposal_infer_shape(&scores, &desc, anchor_ratios.size(), anchor_scales.size(), nullptr, dims,
                                     anchor_dims));
    // Without a limit after suppression every place could survive, so the top gets a row for each.
    if (desc.post_nms_top_n == 0) dims[3] = Places(io);
    io.out(0).reshapeDims(dims);
    io.Check(rpnproposal_check(&desc, &scores, &corrections, &image, &io.out(0)));
    // Covers what Collect and Decode index without further tests: two scores and four corrections
    // for each anchor, a correction for each cell of the scores, and three planes of the image.
    // The map of corrections may be larger, since Decode steps by its own width.
    io.Require(scores.dims[2] >= 2 * anchors.size() && corrections.dims[2] >= 4 * anchors.size() &&
               corrections.height() >= scores.height() && corrections.width() >= scores.width() &&
               image.plane_count() > 2);
  }

  void Prepare(Work& work) const override {
    work.RequireFloat();
    // Room for the case that no place is dropped. Collect appends without a test of bounds and
    // relies on this size.
    work.workspace_bytes = Bytes(Places(work), sizeof(Proposal));
  }

  ProposalBox Decode(const Operand& corrections, int64_t anchor, int64_t y, int64_t x) const {
    const auto correction = [&](int64_t k) {
      // The corrections of an anchor lie in four planes in a row: number 1 of anchor 2 is in plane
      // 9.
      return corrections.data[(4 * anchor + k) * corrections.plane_size() + y * corrections.width() + x];
    };
    const auto left = static_cast<float>(feat_stride * x), top = static_cast<float>(feat_stride * y);
    const RpnBox& first = anchors[anchor];
    const RpnBox box = {first.x1 + left, first.y1 + top, first.x2 + left, first.y2 + top};
    const Corrected across = Correct(correction(0), correction(2)), down = Correct(correction(1), correction(3));
    // A shift counts in sizes of the anchor, a factor multiplies its size. An anchor from 0 to 15
    // has its centre at 8 and a width of 16; a shift of 0.25 moves the centre to 12, and a factor
    // of 2 widens it to 32, so the corners come out at -4 and 28.
    return ProposalBox::Around(std::fma(across.shift, box.Width(), float(box.x1 + 0.5 * box.Width())),
                               std::fma(down.shift, box.Height(), float(box.y1 + 0.5 * box.Height())),
                               float(box.Width() * across.factor), float(box.Height() * down.factor));
  }

  // All boxes that score well enough and, cut to the image, are large enough. They lie in the workspace.
  std::span<Proposal> Collect(const Work& work) const {
    const Operand &scores = work.in(0), &image = work.in(2);
    // The extents arrive as floats, and the small addition lifts one that falls just short of a
    // whole number before it becomes an integer. A height of 600 gives 599 as the last row.
    const auto last_pixel = [](float extent) {
      return static_cast<float>(base::Saturate<int32_t>(extent + 0.0001)) - 1;
    };
    const float last_y = last_pixel(image.data[0]), last_x = last_pixel(image.data[image.plane_size()]);
    // The least side is scaled like the image: 16 at a scale of 1.5 asks for 24 pixels. The small
    // amount taken off lets a side pass that misses the limit only by rounding.
    const double least_side = double{desc.min_size * image.data[2 * image.plane_size()]} - 0.0001;
    // Softmax over two scores exceeds `score` just when their difference exceeds this logarithm,
    // so no exponential is needed for each anchor. A score of 0.5 asks for a lead of 0, one of 0.9
    // for about 2.2. At 0 and 1 the value is infinite, which Propose refuses beforehand if the raw
    // scores are used.
    const auto least_lead = static_cast<float>(-std::log(double{1 / score - 1}));  // of a raw object score
    const auto cut = [](float place, float last) { return std::max(std::min(place, last), 0.f); };

    const int64_t anchor_count = anchors.size(), cells = scores.plane_size();
    Proposal* next = work.workspace<Proposal>();
    for (int64_t cell = 0; cell < cells; ++cell)
      for (int64_t anchor = 0; anchor < anchor_count; ++anchor) {
        const float background = scores.data[anchor * cells + cell];
        // The object scores follow the background planes of all anchors, so with 9 anchors that of
        // anchor 2 is in plane 11.
        const float object = scores.data[(anchor_count + anchor) * cells + cell];
        // Written as a negation so that a score that is not a number fails the comparison and is
        // skipped. This also keeps such scores away from the sort, which needs a consistent order.
        if (!(without_softmax ? object - background >= least_lead : object > score)) continue;
        // Cells are counted row by row: in a map 40 wide, cell 85 is row 2, column 5.
        const auto [x1, y1, x2, y2] = Decode(work.in(1), anchor, cell / scores.width(), cell % scores.width());
        const ProposalBox box = {cut(x1, last_x), cut(y1, last_y), cut(x2, last_x), cut(y2, last_y)};
        // Measured after the cut, so only the part inside the image counts. A box wholly to the
        // right of it collapses onto the last column with a width of 1.
        if (box.Width() >= least_side && box.Height() >= least_side)
          *next++ = {.box = box, .score = object, .place = static_cast<int32_t>(cell * anchor_count + anchor)};
      }
    return {work.workspace<Proposal>(), next};
  }

  std::span<Proposal> Propose(const Work& work) const {
    // Has to come before Collect, whose limit for raw scores would be infinite at these two
    // values.
    if (without_softmax && (score == 0 || score == 1)) {
      std::fputs("RPN without softmax NOT SUPPORTED score equal 0 or 1.\n", stderr);
      work.Refuse();
    }
    const std::span<Proposal> all = Collect(work);
    const size_t count = desc.pre_nms_top_n > 0 ? std::min<size_t>(desc.pre_nms_top_n, all.size()) : all.size();
    // Only the first `count` entries get sorted, which is all that Suppress is given. The order of
    // the rest is left open.
    std::partial_sort(all.begin(), all.begin() + count, all.end(), IsBetter);
    // The batch of the top, fixed in Shape, caps the survivors, so WriteTop cannot write more rows
    // than the top has room for.
    return Suppress(all.first(count), desc.nms_thresh, work.out(0).batch());
  }

  // A row of values(proposal) for each, and zeros behind them. The blob is as long as the rows.
  static void WriteTop(Work& work, size_t top, std::span<const Proposal> proposals, auto values) {
    float* next = work.out(top).data;
    for (const Proposal& proposal : proposals) next = std::ranges::copy(values(proposal), next).out;
    std::fill(next, work.out(top).data + work.out(top).count, 0.f);
    // The length of a row is taken from a sample call of `values`, so it follows the lambda. The
    // number of proposals becomes the batch and is 0 if nothing was found.
    work.top_blob(top).reshape4D(1, 1, values(Proposal{}).size(), proposals.size());
  }

  void Run(Work& work) const override {
    WriteTop(work, 0, Propose(work),
             [](const Proposal& p) { return std::array{0.f, p.box.x1, p.box.y1, p.box.x2, p.box.y2, p.score}; });
  }
};
LAYER_CLASSES(RpnProposalBase, RpnProposalParameterBase, RpnProposalX86_ARM, RpnProposalParameterX86_ARM,
              RpnProposalExecutorX86_ARM);

// Its anchors are not rounded, and its corrections are bounded. The scores do not stand beside the boxes: two further
// tops may take them and the numbers of the anchors.
struct RpnProposalBrenaNet2 : RpnProposal {
  float most_shift = 5, temperature = 1, most_factor = 5, least_factor = 0.2;

  Traits traits() const override { return {.stem = "rpnproposal", .cpu_file = "rpnproposal_brenanet2_x86_arm"}; }

  Corrected Correct(float shift, float growth) const override {
    // Growth is divided by the temperature before the exponential, and then both results are
    // bounded. With the values above, a growth of 1 gives 2.72, a growth of 10 is held at 5, and
    // one of -10 at 0.2. Shifts stay between -5 and 5.
    return {std::max(std::min(shift, most_shift), -most_shift),
            std::max(std::min(std::exp(growth * (1 / temperature)), most_factor), least_factor)};
  }

  void Read(const Settings& layer) override {
    // Calls the shared part directly, because RpnProposal::Read would round the anchors.
    ReadWithExactAnchors(layer);
    const auto read = layer.Block(FIELD(rpn_proposal_param));
    read(most_shift, FIELD(bbox_reg_xy_limit));
    read(temperature, FIELD(bbox_reg_hw_temp));
    read(most_factor, FIELD(bbox_reg_hw_ratio_thresh_hi));
    read(least_factor, FIELD(bbox_reg_hw_ratio_thresh_lo));
  }

  void Shape(Operands& io) const override {
    // Two tops are refused as well: Run writes either the boxes alone or all three tops.
    if (io.out_count() != 1 && io.out_count() != 3) {
      constexpr char kUnit[] = "vrkwrapper_m/src/vrkwrapper/x86_arm/parameters/rpnproposal_brenanet2_x86_arm_param";
      LogError(kUnit, "Size of top blobs should be 1(rois) or 3(rois, scores, anchor_ids)");
      Fail(kInvalidArguments, kUnit);
    }
    RpnProposal::Shape(io);
    // One value for each row of the first top, which must have its shape by now.
    for (size_t i = 1; i < io.out_count(); ++i) io.out(i).reshape4D(1, 1, 1, io.out(0).batch());
  }

  void Run(Work& work) const override {
    // The proposals stay in the workspace while all tops are written from the same span, so row i
    // means the same proposal in each.
    const std::span<const Proposal> found = Propose(work);
    WriteTop(work, 0, found, [](const Proposal& p) { return std::array{0.f, p.box.x1, p.box.y1, p.box.x2, p.box.y2}; });
    if (work.out_count() == 1) return;
    WriteTop(work, 1, found, [](const Proposal& p) { return std::array{p.score}; });
    // Undoes the numbering of Collect: with 9 anchors, place 767 is cell 85 and anchor 2, and the
    // remainder gives the 2.
    WriteTop(work, 2, found, [&](const Proposal& p) { return std::array{float(p.place % anchors.size())}; });
  }
};
LAYER_CLASSES(RpnProposalBase, RpnProposalParameterBase, RpnProposalBrenaNet2X86_ARM,
              RpnProposalBrenaNet2ParameterX86_ARM, RpnProposalBrenaNet2ExecutorX86_ARM);

// Of its bottoms, a feature map and the image, only the shapes count.
struct PriorBox : Type {
  PriorBoxDesc desc;

  void Read(const Settings& layer) override {
    // Sizes that the model omits go to the operator as 0, and missing lists as empty ones with a
    // length of 0.
    float min_size = 0, max_size = 0;
    std::vector<float> ratios, variances;
    bool flip = true, clip = true;
    const auto read = layer.Block(FIELD(prior_box_param));
    read(min_size, FIELD(min_size));
    read(max_size, FIELD(max_size));
    read(ratios, FIELD(aspect_ratio));
    read(variances, FIELD(variance));
    read(flip, FIELD(flip));
    read(clip, FIELD(clip));
    layer.Check(priorbox_set_param(&desc, ratios.data(), ratios.size(), variances.data(), variances.size(), flip, clip,
                                   min_size, max_size));
  }

  void Shape(Operands& io) const override {
    io.Infer(priorbox_infer_shape, &desc, &io.in(0), &io.in(1));
    io.Check(priorbox_check(&desc, &io.in(0), &io.in(1), &io.out(0)));
  }

  void Prepare(Work& work) const override {
    // Asks for no workspace. It only lets the operator refuse the shapes before a run.
    work.Check(priorbox_check_forward(work.context(), &desc, &work.in(0), &work.in(1), &work.out(0)));
  }

  void Run(Work& work) const override {
    work.Check(priorbox_forward(work.context(), &desc, &kOne, &work.in(0), &work.in(1), &kZero, &work.out(0),
                                work.out(0).data));
  }
};
LAYER_CLASSES(PriorBoxBase, PriorBoxParameterBase, PriorBoxX86_ARM, PriorBoxParameterX86_ARM, PriorBoxExecutorX86_ARM);

// From offsets, confidences and priors to a table of records. After a run the channels of the top tell how many
// detections were found, which can be more than the table holds.
struct DetectionOutput : Type {
  static constexpr uint64_t kRecords = 64;
  DetectionOutputDesc desc;

  void Read(const Settings& layer) override {
    uint32_t num_classes = 0;
    // A missing keep_top_k is 0 in a model in text form and -1 otherwise, and is passed on as
    // such.
    int32_t background_label_id = 0, top_k = 0, keep_top_k = layer.is_text() ? 0 : -1;
    float nms_threshold = 0.3, confidence_threshold = 0;
    const auto read = layer.Block(FIELD(detection_output_param));
    read(num_classes, FIELD(num_classes));
    read(background_label_id, FIELD(background_label_id));
    read(keep_top_k, FIELD(keep_top_k));
    read(confidence_threshold, FIELD(confidence_threshold));
    const auto read_nms = read.Block(FIELD(nms_param));
    read_nms(top_k, FIELD(top_k));
    read_nms(nms_threshold, FIELD(nms_threshold));
    layer.Check(detectionoutput_set_param(&desc, num_classes, background_label_id, top_k, keep_top_k, nms_threshold,
                                          confidence_threshold));
  }

  // The size of the table is fixed and does not depend on the bottoms, as the number of detections
  // is known only after a run.
  void Shape(Operands& io) const override { io.out(0).reshape4D(kDetectionRecordLength, kRecords, 1, 1); }

  void Prepare(Work& work) const override {
    // The operator takes the first two bottoms as rows. Run builds the same views again, so what
    // is checked here is what it later works on.
    const TensorDesc offsets = AsRows(work.in(0)), confidences = AsRows(work.in(1));
    work.Check(detectionoutput_check_forward(&desc, &offsets, &confidences, &work.in(2), &work.out(0)));
    work.Check(
        detectionoutput_get_workspace_size(work.context(), &desc, &work.in(0), &work.in(1), &work.in(2), &work.out(0)));
  }

  void Run(Work& work) const override {
    const TensorDesc offsets = AsRows(work.in(0)), confidences = AsRows(work.in(1));
    // A copy of the operand, which shares its data with the top. The operator can change the
    // dimensions of the copy while the records go straight into the top, and afterwards only the
    // channels are carried over to the blob.
    Operand table = work.out(0);
    table.Clear();
    work.Check(detectionoutput_forward(work.context(), &desc, &offsets, work.in(0).data, &confidences, work.in(1).data,
                                       &work.in(2), work.in(2).data, &table, table.data));
    work.top_blob(0).dims[2] = table.dims[2];
  }
};
LAYER_CLASSES(DetectionOutputBase, DetectionOutputParameterBase, DetectionOutputX86_ARM,
              DetectionOutputParameterX86_ARM, DetectionOutputExecutorX86_ARM);

struct HeatMap2Coord : Type {
  // Settings that the model leaves out keep the values that the descriptor starts with.
  HeatMap2CoordDesc desc;

  void Read(const Settings& layer) override {
    const auto read = layer.Block(FIELD(heatmap_param));
    read(desc.coord_h, FIELD(coord_h));
    read(desc.coord_w, FIELD(coord_w));
    read(desc.coord_reposition, FIELD(coord_reposition));
  }

  void Shape(Operands& io) const override {
    uint64_t dims[4];
    // The top is shaped from the heat maps alone; the settings play no part in it.
    io.Check(heatmap2coord_infer_shape(&io.in(0), dims, nullptr));
    io.out(0).reshapeDims(dims);
  }

  void Run(Work& work) const override {
    work.Check(
        heatmap2coord_forward(work.context(), &work.in(0), work.in(0).data, &desc, &work.out(0), work.out(0).data));
  }
};
LAYER_CLASSES(HeatMap2CoordBase, HeatMap2CoordParameterBase, HeatMap2CoordX86_ARM, HeatMap2CoordParameterX86_ARM,
              HeatMap2CoordExecutorX86_ARM);

}  // namespace

// The two proposal layers share most of their code but are registered under separate names, so a
// model picks the bounded variant by its layer type.
LayerRows DetectionLayers() {
  return {
      Row<RpnProposal>("RpnProposal"),     Row<RpnProposalBrenaNet2>("RpnProposal_BrenaNet2"),
      Row<PriorBox>("PriorBox"),           Row<DetectionOutput>("DetectionOutput"),
      Row<HeatMap2Coord>("HeatMap2Coord"),
  };
}

}  // namespace qmt::vrkwrapper
