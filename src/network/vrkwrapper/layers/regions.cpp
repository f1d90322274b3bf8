// Layers that pool regions of a feature map, find regions around landmarks, or move points into and out of them.
#include "network/oplib/regions.h"

#include <cmath>
#include <limits>

#include "network/kernels/points.h"
#include "network/vrkwrapper/layers/frame.h"

namespace qmt::vrkwrapper {
namespace {

using namespace oplib;
using kernels::IntSpan;
using kernels::Region;
using kernels::SampledAxis;

constexpr int64_t kRecordLength = 5, kBoxLength = 4;  // with and without the index of an image

// The first bottom is the feature map. The second has a record for each region, and the top a grid of bins.
struct RegionPooling : Type {
  int32_t pooled_h = 0, pooled_w = 0;
  float spatial_scale = 1;
  int32_t sample_num = 1;  // along a side of a bin, for the types that sample

  void ReadGrid(const auto& read) {
    read(pooled_h, FIELD(pooled_h));
    read(pooled_w, FIELD(pooled_w));
    read(spatial_scale, FIELD(spatial_scale));
  }

  void ReadSamples(const auto& read, const Settings& layer) {
    read(sample_num, FIELD(sample_num));
    layer.Require(sample_num <= SampledAxis::kMaxSamples);
  }

  void ShapeBins(Operands& io, int64_t channels) const {
    io.Require(pooled_h >= 1 && pooled_w >= 1);
    io.out(0).reshape4D(pooled_w, pooled_h, channels, io.in(1).batch());
  }

  // The records as the operators take them.
  static TensorDesc RecordView(const Operands& io) {
    TensorDesc view;
    tensor_desc_init_2d(&view, io.in(0).elem_type, io.in(1).channels(), io.in(1).batch());
    return view;
  }

  static RegionList CheckedRegions(const Work& work, int64_t record_length) {
    work.RequireFloat();
    const RegionList regions{.records = work.in(1).data, .length = record_length, .count = work.in(1).batch()};
    work.Require(regions.Fits(work.in(0).batch()));
    return regions;
  }

  RegionBins Bins(const Work& work) const {
    const Operand& map = work.in(0);
    return {.map = map.data,
            .channels = map.channels(),
            .height = map.height(),
            .width = map.width(),
            .rows = pooled_h,
            .columns = pooled_w,
            .out = work.out(0).data};
  }
};

struct ROIPooling : RegionPooling {
  ROIPoolingDesc desc;

  void Read(const Settings& layer) override {
    ReadGrid(layer.Block(FIELD(roi_pooling_param)));
    layer.Check(roipooling_set_param(&desc, pooled_w, pooled_h, spatial_scale));
  }

  void Shape(Operands& io) const override {
    const TensorDesc records = RecordView(io);
    if (records.width() < kRecordLength) {
      LogError(io.unit(), "The channels of roi must equal to or be greater than 5, but actually it is %zu.",
               records.dims[0]);
      io.Refuse();
    }
    io.Infer(roipooling_infer_shape, &desc, &io.in(0), &records);
    io.Check(roipooling_check(&desc, &io.in(0), &records, &io.out(0)));
  }

  // Nobody reads the places of the maxima, so they lie in the workspace too, behind their values.
  void Prepare(Work& work) const override {
    const TensorDesc records = RecordView(work);
    uint64_t value_bytes = 0, place_bytes = 0;
    work.Check(roipooling_get_workspace_size(work.context(), &desc, &work.in(0), &records, &work.out(0), &value_bytes,
                                             &place_bytes));
    work.workspace_bytes = value_bytes + place_bytes;
  }

  void Run(Work& work) const override {
    const TensorDesc records = RecordView(work);
    work.Check(roipooling_forward(work.context(), &desc, &kOne, &work.in(0), work.in(0).data, &records, work.in(1).data,
                                  &kZero, &work.out(0), work.out(0).data, work.workspace<float>(),
                                  work.workspace<int32_t>() + work.out(0).count));
  }
};
LAYER_CLASSES(ROIPoolingBase, ROIPoolingParameterBase, ROIPoolingX86_ARM, ROIPoolingParameterX86_ARM,
              ROIPoolingExecutorX86_ARM);

// A place on an axis, between two pixels of the map.
struct Mix {
  int64_t low, high;
  double low_weight;

  double Of(float low_value, float high_value) const { return low_value * low_weight + high_value * (1 - low_weight); }
};

// A bin of ROIAlign along one axis: its edges, and the whole places between them.
struct AlignedBin {
  Mix edges[2];
  int64_t begin, end;
};

// A region of ROIAlign along one axis, in pixels of the map. What lies outside the map counts as its border.
struct AlignedAxis {
  float start, bin_size;
  int64_t extent;  // of the map

  int64_t Pixel(float place) const { return static_cast<int64_t>(IntoMap(place, extent)); }

  AlignedBin Bin(int64_t bin) const {
    const float from = std::fma(static_cast<float>(bin), bin_size, start);
    const float to = std::fma(static_cast<float>(bin + 1), bin_size, start);
    const float first = std::ceil(from), last = std::floor(to);
    const Mix near_edge = {.low = Pixel(std::floor(from)), .high = Pixel(first), .low_weight = first - from};
    const Mix far_edge = {
        .low = Pixel(last), .high = Pixel(std::ceil(to)), .low_weight = to > last ? last + 1 - to : 0};
    const int64_t begin = Pixel(first);
    return {.edges = {near_edge, far_edge}, .begin = begin, .end = first <= last ? Pixel(last) + 1 : begin};
  }
};

double Corner(const Plane& plane, const Mix& y, const Mix& x) {
  const double upper = y.low_weight, left = x.low_weight;
  return upper * left * plane(y.low, x.low) + upper * (1 - left) * plane(y.low, x.high) +
         (1 - upper) * left * plane(y.high, x.low) + (1 - upper) * (1 - left) * plane(y.high, x.high);
}

// Over the pixels of a bin, the places where its edges cross their rows and columns, and its corners.
float AlignedMaximum(const Plane& plane, const AlignedBin& rows, const AlignedBin& columns) {
  constexpr float kLowest = std::numeric_limits<float>::lowest();
  float most = kLowest;
  const auto take = [&](double value) { most = kernels::Greater(most, static_cast<float>(value)); };
  for (int64_t y = rows.begin; y < rows.end; ++y)
    for (int64_t x = columns.begin; x < columns.end; ++x) take(plane(y, x));
  for (const Mix& y : rows.edges)
    for (int64_t x = columns.begin; x < columns.end; ++x) take(y.Of(plane(y.low, x), plane(y.high, x)));
  for (const Mix& x : columns.edges) {
    for (int64_t y = rows.begin; y < rows.end; ++y) take(x.Of(plane(y, x.low), plane(y, x.high)));
    for (const Mix& y : rows.edges) take(Corner(plane, y, x));
  }
  return most > kLowest ? most : 0;
}

struct ROIAlign : RegionPooling {
  AlignedAxis AxisOf(float low, float high, int64_t bins, int64_t extent) const {
    const float start = low * spatial_scale, length = std::max(high * spatial_scale - start, 0.f);
    return {.start = start, .bin_size = length / static_cast<float>(bins), .extent = extent};
  }

  void Read(const Settings& layer) override { ReadGrid(layer.Block(FIELD(roi_align_param))); }

  void Shape(Operands& io) const override {
    if (io.building() && io.in_count() != 2) LogError(io.unit(), "ROIAlign: The number of bottoms must be 2");
    if (io.building() && io.out_count() != 1) LogError(io.unit(), "ROIAlign: The number of tops must be 1");
    io.Require(io.in(1).image_size() >= kRecordLength);
    ShapeBins(io, io.in(0).channels());
  }

  void Run(Work& work) const override {
    const RegionList regions = CheckedRegions(work, work.in(1).image_size());
    for (int64_t i = 0; i < regions.count; ++i) {
      const Region r = regions[i];
      const AlignedAxis vertical = AxisOf(r.y1, r.y2, pooled_h, work.in(0).height());
      const AlignedAxis horizontal = AxisOf(r.x1, r.x2, pooled_w, work.in(0).width());
      Bins(work).Fill(i, r.image, [&](const Plane& plane, int64_t row, int64_t column) {
        return AlignedMaximum(plane, vertical.Bin(row), horizontal.Bin(column));
      });
    }
  }
};
LAYER_CLASSES(ROIAlignBase, ROIAlignParameterBase, ROIAlignX86_ARM, ROIAlignParameterX86_ARM, ROIAlignExecutorX86_ARM);

struct ROIAlignPooling : RegionPooling {
  void Read(const Settings& layer) override {
    const auto read = layer.Block(FIELD(roi_align_pooling_param));
    ReadGrid(read);
    ReadSamples(read, layer);
  }

  void Shape(Operands& io) const override {
    if (io.in(1).channels() != kRecordLength)
      LogError(io.unit(), "The channels of roi must be 5, but actually it is %zu%s", io.in(1).dims[2],
               io.building() ? "." : "");
    io.Require(io.in(1).channels() >= kRecordLength);
    ShapeBins(io, io.in(0).channels());
  }

  void Run(Work& work) const override {
    const Operand &map = work.in(0), &records = work.in(1);
    work.Check(roialignpooling_forward(&map, work.out(0).count, map.data, map.channels(), map.height(), map.width(),
                                       pooled_h, pooled_w, records.data, work.out(0).data, records.channels(),
                                       sample_num, spatial_scale));
  }
};
LAYER_CLASSES(ROIAlignPoolingBase, ROIAlignPoolingParameterBase, ROIAlignPoolingX86_ARM,
              ROIAlignPoolingParameterX86_ARM, ROIAlignPoolingExecutorX86_ARM);

// Samples far outside the map count as 0.
float32x4_t MeanOfSamples(const FourPlanes& planes, const SampledAxis& vertical, const SampledAxis& horizontal,
                          int64_t row, int64_t column) {
  float32x4_t sum = vdupq_n_f32(0);
  for (int64_t i = 0; i < vertical.samples; ++i)
    if (const auto y = vertical.Place(row, i, planes.height))
      for (int64_t j = 0; j < horizontal.samples; ++j)
        if (const auto x = horizontal.Place(column, j, planes.width)) sum += planes.Between(*y, *x);
  return sum / vdupq_n_f32(static_cast<float>(vertical.samples * horizontal.samples));
}

struct ROIAlignPoolingPod : RegionPooling {
  void Read(const Settings& layer) override {
    const auto read = layer.Block(FIELD(roi_align_pooling_pod_param));
    ReadGrid(read);
    ReadSamples(read, layer);
  }

  void Shape(Operands& io) const override {
    if (io.in(1).channels() < kBoxLength || io.in(1).channels() > kRecordLength) {
      LogError(io.unit(), "The channels of roi must be 5 or 4, but actually it is %zu.", io.in(1).dims[2]);
      LogError(io.unit(), "When channels = 4, the roi data only have x1, y1, x2, y2, without batch_index.");
    }
    io.Require(io.in(1).channels() >= kBoxLength);
    ShapeBins(io, io.in(0).channels());
  }

  void Run(Work& work) const override {
    // Not before the run: RpnProposal_BrenaNet2 announces six values, and then gives five.
    work.Require(work.in(1).channels() <= kRecordLength);
    const RegionList regions = CheckedRegions(work, work.in(1).channels());
    for (int64_t i = 0; i < regions.count; ++i) {
      const Region r = regions[i];
      const SampledAxis vertical(r.y1, r.y2, spatial_scale, pooled_h, sample_num);
      const SampledAxis horizontal(r.x1, r.x2, spatial_scale, pooled_w, sample_num);
      work.Require(std::max(vertical.samples, horizontal.samples) <= SampledAxis::kMaxSamples);
      Bins(work).FillByFours(i, r.image, [&](const FourPlanes& planes, int64_t row, int64_t column) {
        return MeanOfSamples(planes, vertical, horizontal, row, column);
      });
    }
  }
};
LAYER_CLASSES(ROIAlignPoolingPodBase, ROIAlignPoolingPodParameterBase, ROIAlignPoolingPodX86_ARM,
              ROIAlignPoolingPodParameterX86_ARM, ROIAlignPoolingPodExecutorX86_ARM);

// ROIPooling of a region that is scaled about its centre and may be halved. Pixels in a mask around the centre count
// as 0.
struct ROIMaskPooling : RegionPooling {
  enum Half : int32_t { kLeft = 1, kRight = 2, kTop = 3, kBottom = 4 };
  int32_t half_part = 0;
  float roi_scale = 1, mask_scale = 0;

  struct Axis {
    kernels::RoiAxis bins;
    IntSpan mask;

    bool Masks(int64_t pixel) const { return pixel >= mask.begin && pixel < mask.end; }
  };

  Axis AxisOf(float low, float high, Half low_half, Half high_half, int64_t bins, int64_t extent) const {
    const float length = std::max(high - low + 1, 1.f), centre = (low + high) * 0.5f;
    const float reach = length * roi_scale * 0.5f, mask_reach = length * mask_scale * 0.5f;
    const float from = half_part == high_half ? centre : centre - reach;
    const float to = half_part == low_half ? centre : centre + reach;
    const double mask_begin = std::round((centre - mask_reach) * spatial_scale);
    const double mask_end = mask_scale > 0 ? std::round((centre + mask_reach) * spatial_scale) + 1. : mask_begin;
    return {kernels::RoiAxis::Rounded(from, to, spatial_scale, bins), IntSpan(mask_begin, mask_end, extent)};
  }

  static float MaskedMaximum(const Plane& plane, const Axis& vertical, const Axis& horizontal, int64_t row,
                             int64_t column) {
    const auto pixel = [&](int64_t y, int64_t x) { return vertical.Masks(y) && horizontal.Masks(x) ? 0 : plane(y, x); };
    return BinMaximum(vertical.bins.Bin(row, plane.height), horizontal.bins.Bin(column, plane.width), pixel).value;
  }

  void Read(const Settings& layer) override {
    const auto read = layer.Block(FIELD(roi_mask_pooling_param));
    ReadGrid(read);
    read(half_part, FIELD(half_part));
    read(roi_scale, FIELD(roi_scale));
    read(mask_scale, FIELD(mask_scale));
  }

  void Shape(Operands& io) const override {
    io.Require(io.in(1).image_size() >= kRecordLength);
    ShapeBins(io, io.in(0).channels());
  }

  void Run(Work& work) const override {
    const RegionList regions = CheckedRegions(work, work.in(1).image_size());
    for (int64_t i = 0; i < regions.count; ++i) {
      const Region r = regions[i];
      const Axis vertical = AxisOf(r.y1, r.y2, kTop, kBottom, pooled_h, work.in(0).height());
      const Axis horizontal = AxisOf(r.x1, r.x2, kLeft, kRight, pooled_w, work.in(0).width());
      Bins(work).Fill(i, r.image, [&](const Plane& plane, int64_t row, int64_t column) {
        return MaskedMaximum(plane, vertical, horizontal, row, column);
      });
    }
  }
};
LAYER_CLASSES(ROIMaskPoolingBase, ROIMaskPoolingParameterBase, ROIMaskPoolingX86_ARM, ROIMaskPoolingParameterX86_ARM,
              ROIMaskPoolingExecutorX86_ARM);

// Every bin of every output channel has a channel of the map to itself, in the order of the output.
struct PositionSensitive : RegionPooling {
  int32_t output_dim = 0, group_size = 0;

  void ReadGroups(const auto& read) {
    spatial_scale = 0;
    read(spatial_scale, FIELD(spatial_scale));
    read(output_dim, FIELD(output_dim));
    read(group_size, FIELD(group_size));
    pooled_h = group_size;
    pooled_w = group_size;
  }

  uint64_t UsedChannels() const { return Bytes(output_dim, group_size, group_size); }
  void RequireOperands(const Operands& io) const {
    io.Require(io.in(0).dims[2] >= UsedChannels() && io.in(1).channels() >= kRecordLength);
  }

  // The bins of one region from value(plane, row, column).
  void Fill(const Work& work, int64_t region, int64_t image, auto value) const {
    const RegionBins bins = Bins(work);
    const int64_t count = UsedChannels();
    for (int64_t i = 0; i < count; ++i)
      bins.out[region * count + i] = value(bins.PlaneOf(image, i), i / group_size % group_size, i % group_size);
  }
};

struct PSROIPooling : PositionSensitive {
  PSROIPoolingDesc desc;

  void Read(const Settings& layer) override {
    float roi_scale = 1;
    const auto read = layer.Block(FIELD(psroi_pooling_param));
    ReadGroups(read);
    read(roi_scale, FIELD(roi_scale));
    layer.Check(psroipooling_set_param(&desc, output_dim, group_size, group_size, spatial_scale, roi_scale));
  }

  void Shape(Operands& io) const override {
    if (io.building() && io.in(0).dims[2] != UsedChannels())
      LogError(io.unit(),
               "The psroi_pooling's input channel is %ld, but outptu_dim * pooled_height * pooled_width is %ld.",
               io.in(0).channels(), static_cast<int64_t>(UsedChannels()));
    RequireOperands(io);
    const TensorDesc records = RecordView(io);
    io.Infer(psroipooling_infer_shape, &desc, &io.in(0), &records);
    io.Check(psroipooling_check(&desc, &io.in(0), &records, &io.out(0)));
  }

  void Run(Work& work) const override {
    const RegionList regions = CheckedRegions(work, work.in(1).channels());
    for (int64_t i = 0; i < regions.count; ++i) {
      const Region r = regions[i];
      const kernels::PsRoiAxis vertical(r.y1, r.y2, desc.roi_scale, spatial_scale, group_size);
      const kernels::PsRoiAxis horizontal(r.x1, r.x2, desc.roi_scale, spatial_scale, group_size);
      Fill(work, i, r.image, [&](const Plane& plane, int64_t row, int64_t column) {
        return kernels::BinMean(vertical.Bin(row, plane.height), horizontal.Bin(column, plane.width), plane);
      });
    }
  }
};
LAYER_CLASSES(PSROIPoolingBase, PSROIPoolingParameterBase, PSROIPoolingX86_ARM, PSROIPoolingParameterX86_ARM,
              PSROIPoolingExecutorX86_ARM);

// The mean of the samples inside a bin. The bin is cut to the map, and the samples keep their distance.
struct PSROIAlignPooling : PositionSensitive {
  struct Bin {
    float begin, end, step;
  };

  Bin BinOf(float low, float high, int64_t bin, int64_t extent) const {
    const float start = spatial_scale * low;
    const float size = std::max((high + 1) * spatial_scale - start, 0.1f) / static_cast<float>(group_size);
    return {.begin = IntoMap(static_cast<float>(bin) * size + start, extent),
            .end = IntoMap(static_cast<float>(bin + 1) * size + start, extent),
            .step = size / static_cast<float>(sample_num + 1)};
  }

  float Mean(const Plane& plane, const Bin& rows, const Bin& columns) const {
    float sum = 0;
    int32_t count = 0;
    for (int32_t i = 1; i <= sample_num; ++i)
      for (int32_t j = 1; j <= sample_num; ++j) {
        const float y = rows.begin + static_cast<float>(i) * rows.step;
        const float x = columns.begin + static_cast<float>(j) * columns.step;
        if (!(y < rows.end && x < columns.end)) break;
        sum += plane.Between(y, x);
        ++count;
      }
    return count > 0 ? sum / static_cast<float>(count) : 0;
  }

  void Read(const Settings& layer) override {
    const auto read = layer.Block(FIELD(psroi_align_pooling_param));
    ReadGroups(read);
    ReadSamples(read, layer);
  }

  void Shape(Operands& io) const override {
    if (io.in(0).dims[2] != UsedChannels())
      LogError(io.unit(),
               "The psroi_align_poolng's input channel is %zu, but output_dim * pooled_height * pooled_width is %zu.",
               io.in(0).dims[2], UsedChannels());
    RequireOperands(io);
    ShapeBins(io, output_dim);
  }

  void Run(Work& work) const override {
    const RegionList regions = CheckedRegions(work, work.in(1).channels());
    for (int64_t i = 0; i < regions.count; ++i) {
      const Region r = regions[i];
      Fill(work, i, r.image, [&](const Plane& plane, int64_t row, int64_t column) {
        return Mean(plane, BinOf(r.y1, r.y2, row, plane.height), BinOf(r.x1, r.x2, column, plane.width));
      });
    }
  }
};
LAYER_CLASSES(PSROIAlignPoolingBase, PSROIAlignPoolingParameterBase, PSROIAlignPoolingX86_ARM,
              PSROIAlignPoolingParameterX86_ARM, PSROIAlignPoolingExecutorX86_ARM);

// From the 106 landmarks of each image, a square region around the mouth and around each eye.
struct AlignmentToRoi : Type {
  static constexpr int64_t kPoints = 106;
  float mouth_scale = 1, eye_scale = 1;
  int32_t max_width = 256, max_height = 256;

  struct Box {
    float left, top, right, bottom;

    float Side() const { return std::max(right - left, bottom - top); }
  };

  void WriteSquare(int64_t image, const Box& around, float side, const Operand& top_blob) const {
    const float left = (around.left + around.right) * 0.5f - side * 0.5f;
    const float top = (around.top + around.bottom) * 0.5f - side * 0.5f;
    float* record = top_blob.data + image * kRecordLength;
    *record++ = static_cast<float>(image);
    for (float edge : {std::max(left, 0.f), std::max(top, 0.f), std::min(left + side, static_cast<float>(max_width)),
                       std::min(top + side, static_cast<float>(max_height))})
      *record++ = static_cast<float>(base::Saturate<int32_t>(edge));
  }

  void Read(const Settings& layer) override {
    const auto read = layer.Block(FIELD(alignment_to_roi_param));
    read(mouth_scale, FIELD(mouth_scale));
    read(eye_scale, FIELD(eye_scale));
    read(max_width, FIELD(max_width));
    read(max_height, FIELD(max_height));
  }

  void Shape(Operands& io) const override {
    if (io.building() && io.in_count() != 1)
      LogError(io.unit(), "AlignmentToRoi: The number of bottoms must be 1, but which is: %zu.", io.in_count());
    if (io.building() && io.out_count() != 3)
      LogError(io.unit(), "AlignmentToRoi: The number of tops must be 3, but which is: %zu.", io.out_count());
    io.Require(io.in(0).image_size() >= 2 * kPoints);
    for (size_t i = 0; i < 3; ++i) io.out(i).reshape4D(1, 1, kRecordLength, io.in(0).batch());
  }

  void Run(Work& work) const override {
    work.RequireFloat();
    for (int64_t image = 0; image < work.in(0).batch(); ++image) {
      const float* points = work.in(0).data + image * work.in(0).image_size();
      const auto x = [=](int point) { return points[2 * point]; };
      const auto y = [=](int point) { return points[2 * point + 1]; };
      const Box mouth = {.left = x(84), .top = y(87), .right = x(90), .bottom = y(93)};
      // From the brow to the lower lid. Both sides are the further left of the eye's corner and the brow's end.
      const Box eyes[] = {
          {.left = std::min(x(52), x(33)), .top = y(35), .right = std::min(x(55), x(37)), .bottom = y(73)},
          {.left = std::min(x(58), x(38)), .top = y(40), .right = std::min(x(61), x(42)), .bottom = y(76)}};
      WriteSquare(image, mouth, mouth_scale * (mouth.Side() * 1.5f), work.out(0));
      for (size_t i = 0; i < 2; ++i)
        WriteSquare(image, eyes[i], static_cast<float>(eyes[i].Side() * (eye_scale * 1.2)), work.out(1 + i));
    }
  }
};
LAYER_CLASSES(AlignmentToRoiBase, AlignmentToRoiParameterBase, AlignmentToRoiX86_ARM, AlignmentToRoiParameterX86_ARM,
              AlignmentToRoiExecutorX86_ARM);

// Moves the points (x, y) of each row between the image and a frame of a fixed size, which shows the box of that row.
template <float move(float place, float low, float length, float frame_extent)>
struct PointTransform : InPlaceType {
  int32_t roi_pooled_h = 0, roi_pooled_w = 0;

  void ReadFrame(const auto& read) {
    read(roi_pooled_h, FIELD(roi_pooled_h));
    read(roi_pooled_w, FIELD(roi_pooled_w));
  }

  void Shape(Operands& io) const override {
    const Operand &points = io.in(0), &boxes = io.in(1);
    if (boxes.channels() != kBoxLength)
      LogError(io.unit(), "The size of rects 4, but actually it is %zu", boxes.dims[2]);
    io.Require(points.plane_size() == 1 && points.channels() % 2 == 0 && boxes.count >= kBoxLength * points.dims[3]);
    io.out(0).copyShapeFrom(points);
  }

  void Run(Work& work) const override {
    work.RequireFloat();
    const float *from = work.in(0).data, *box = work.in(1).data;
    float* to = work.out(0).data;
    work.Require(to != box);
    for (int64_t row = 0; row < work.in(0).batch(); ++row, box += kBoxLength)
      for (int64_t point = 0; point < work.in(0).channels() / 2; ++point, from += 2, to += 2) {
        to[0] = move(from[0], box[0], box[2] - box[0], static_cast<float>(roi_pooled_w));
        to[1] = move(from[1], box[1], box[3] - box[1], static_cast<float>(roi_pooled_h));
      }
  }
};

struct ROITransform : PointTransform<kernels::FrameToBox> {
  void Read(const Settings& layer) override { ReadFrame(layer.Block(FIELD(roi_transform_param))); }
};
LAYER_CLASSES(ROITransformBase, ROITransformParameterBase, ROITransformX86_ARM, ROITransformParameterX86_ARM,
              ROITransformExecutorX86_ARM);

struct MainTransform : PointTransform<kernels::BoxToFrame> {
  void Read(const Settings& layer) override { ReadFrame(layer.Block(FIELD(main_transform_param))); }
};
LAYER_CLASSES(MainTransformBase, MainTransformParameterBase, MainTransformX86_ARM, MainTransformParameterX86_ARM,
              MainTransformExecutorX86_ARM);

}  // namespace

LayerRows RegionLayers() {
  return {
      Row<ROIPooling>("ROIPooling"),
      Row<ROIAlign>("ROIAlign"),
      Row<ROIAlignPooling>("ROIAlignPooling"),
      Row<ROIAlignPoolingPod>("ROIAlignPoolingPod"),
      Row<ROIMaskPooling>("ROIMaskPooling"),
      Row<PSROIPooling>("PSROIPooling"),
      Row<PSROIAlignPooling>("PSROIAlignPooling"),
      Row<AlignmentToRoi>("AlignmentToRoi"),
      Row<ROITransform>("ROITransform"),
      Row<MainTransform>("MainTransform"),
  };
}

}  // namespace qmt::vrkwrapper
