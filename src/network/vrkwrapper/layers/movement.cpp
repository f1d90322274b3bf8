// Layers that move values to other places and compute none.
#include <algorithm>
#include <array>
#include <cstring>

#include "network/kernels/window.h"
#include "network/oplib/layout.h"
#include "network/vrkwrapper/layers/frame.h"

namespace qmt::vrkwrapper {
namespace {

using namespace oplib;

// For the layers here that handle the memory themselves and can move both sizes of element. They
// must ask before they take the values for floats or halves.
bool HasFloatsOrHalves(const Operand& operand) {
  return operand.elem_type == kFloat32 || operand.elem_type == kFloat16;
}

// Joins its bottoms along one dim. Bottoms with 3 and 5 channels, joined along the channels, give
// a top with 8.
struct Concat : Type {
  // Counted from the innermost dim, as the operator wants it, whereas the description counts axes
  // from the outermost. Read converts between the two.
  int64_t dim = 0;

  Traits traits() const override { return {.empty_bottoms = true, .keeps_entry_list = true}; }

  // `concat_dim` is read last and so wins over `axis` when both are given. RaisedAxis is applied
  // to `axis` alone, and `concat_dim` is taken as it is written. With neither, the channels are
  // joined.
  void Read(const Settings& layer) override {
    int32_t axis = 1;
    const auto read = layer.Block(FIELD(concat_param));
    read(axis, FIELD(axis));
    axis = RaisedAxis(axis);
    read(axis, FIELD(concat_dim));
    dim = DimOfAxis(axis);
    if (!IsAxis(axis))
      LogError(layer.unit(), "Concat: Invalid concat dim %d. Layer info: %s %s",
               layer.is_text() ? axis : static_cast<int>(dim), layer.parameter().type().c_str(),
               layer.parameter().name().c_str());
  }

  // The check comes second because it takes the shape that the inference gives the top.
  void Shape(Operands& io) const override {
    io.Infer(concat_infer_shape, dim, io.in_count(), io.ins().descs.data());
    io.Check(concat_check(dim, io.in_count(), io.ins().descs.data(), &io.out(0)));
  }

  void Run(Work& work) const override {
    const Operand& out = work.out(0);
    work.Check(concat_forward(work.context(), dim, &kOne, work.in_count(), work.ins().descs.data(),
                              work.ins().data.data(), &kZero, &out, out.data));
  }
};
LAYER_CLASSES(ConcatBase, ConcatParameterBase, ConcatX86_ARM, ConcatParameterX86_ARM, ConcatExecutorX86_ARM);

// Cuts the bottom along one axis into as many parts as there are tops. Unlike Concat it hands the
// operator the axis itself, not the dim, so DimOfAxis must not be applied here.
struct Slice : Type {
  int32_t axis = 0;              // the batch, although the schema says 1
  std::vector<uint64_t> points;  // none for equal parts

  // As in Concat, the older field `slice_dim` is read last, wins over `axis`, and is not passed
  // through RaisedAxis.
  void Read(const Settings& layer) override {
    const auto read = layer.Block(FIELD(slice_param));
    read(axis, FIELD(axis));
    axis = RaisedAxis(axis);
    read(axis, FIELD(slice_dim));
    // A point is where the next part begins. Points 2 and 5 along an extent of 9 give parts of 2,
    // 3 and 4.
    read(points, FIELD(slice_point));
  }

  void Shape(Operands& io) const override {
    uint64_t ndims = 4;
    // One flat list with four dims for each top, filled by a single call. Top i begins at 4 * i,
    // so with three tops the list has 12 entries and the last top starts at 8.
    std::vector<uint64_t> dims(4 * io.out_count(), 1);
    io.Check(slice_infer_shape(axis, io.out_count(), points.size(), points.data(), &io.in(0), &ndims, dims.data()));
    for (size_t i = 0; i < io.out_count(); ++i) {
      // The comparison is of blobs, by address. A part written into the memory of the bottom could
      // destroy values that the other parts still need.
      if (const BlobDesc* top = io.parameter().top(i); top == io.parameter().bottom(0))
        LogError(io.unit(), "Slice does not support in-place operation. %s", top->name.c_str());
      io.out(i).reshapeDims(&dims[4 * i]);
    }
  }

  // The list gets its size here, once, so that a run need not allocate. Run copies into it without
  // growing it and takes the number of parts from it, so Prepare must come first.
  void Prepare(Work& work) const override { work.state<std::vector<void*>>().resize(work.out_count()); }

  void Run(Work& work) const override {
    auto& parts = work.state<std::vector<void*>>();
    // The operator wants an array of void pointers, and an array of float pointers cannot be
    // passed as one. The pointers are therefore converted one by one, and afresh in each run.
    std::ranges::copy(work.outs().data, parts.begin());
    const Operand& in = work.in(0);
    work.Check(slice_forward(work.context(), axis, parts.size(), &in, in.data, work.outs().descs.data(), parts.data()));
  }
};
LAYER_CLASSES(SliceBase, SliceParameterBase, SliceX86_ARM, SliceParameterX86_ARM, SliceExecutorX86_ARM);

// Dim i of the top is dim order[i] of the bottom.
using Order = std::array<uint64_t, 4>;

// From the axes of the bottom that a description lists for the first axes of the top. The others stay where they are.
Order OrderOf(const std::vector<int32_t>& axes, const Settings& layer) {
  // Both the starting point, which leaves unnamed axes in place, and the pattern for the final
  // check.
  constexpr Order kSame = {0, 1, 2, 3};
  // Comes before the loop, where a fifth axis would be written outside the array.
  layer.Require(axes.size() <= kSame.size());
  Order order = kSame;
  // Axes count from the outermost, dims from the innermost, so both sides are converted. The axes
  // 0, 2, 3, 1 give the order {2, 0, 1, 3}: the channels become the innermost dim. The axes 1, 0
  // give {0, 1, 3, 2}, which swaps batch and channels and leaves the planes alone.
  for (size_t i = 0; i < axes.size(); ++i) order[DimOfAxis(i)] = DimOfAxis(axes[i]);
  // Refuses an axis that is used twice, also when it was not named twice. The single axis 1 gives
  // {0, 1, 2, 2}, because the channels move to the front while their own place still holds them.
  layer.Require(std::ranges::is_permutation(order, kSame));
  return order;
}

struct Permute : Type {
  // Has no value until Read has set it.
  Order order;

  void Read(const Settings& layer) override {
    std::vector<int32_t> axes;
    layer.Block(FIELD(permute_param))(axes, FIELD(order));
    // OrderOf would accept a shorter list and fill it up. Here the list must name all four axes,
    // so a description without one is refused too.
    layer.Require(axes.size() == order.size());
    order = OrderOf(axes, layer);
  }

  void Shape(Operands& io) const override {
    io.Infer(permute_infer_shape, order.size(), order.data(), &io.in(0));
    io.Check(permute_check(order.size(), order.data(), &io.in(0), &io.out(0)));
  }

  // Asks with the same order and shapes that Run uses, since the workspace is measured for exactly
  // these.
  void Prepare(Work& work) const override {
    work.Check(permute_get_workspace_size(work.context(), order.size(), order.data(), &work.in(0), &work.out(0),
                                          &work.workspace_bytes));
  }

  void Run(Work& work) const override {
    const Operand &in = work.in(0), &out = work.out(0);
    work.Check(permute_forward(work.context(), order.size(), order.data(), &kOne, &in, in.data, &kZero, &out, out.data,
                               work.workspace()));
  }
};
LAYER_CLASSES(PermuteBase, PermuteParameterBase, PermuteX86_ARM, PermuteParameterX86_ARM, PermuteExecutorX86_ARM);

// How far apart the neighbours along each dim of the top lie in the bottom.
struct TransposeStrideRecord {
  // Counted in elements, not bytes, because Gather adds them to typed pointers. Here x belongs to
  // the innermost dim of the top and n to the outermost.
  uint64_t x, y, c, n;
};

// Like Permute, but also for half floats, and it may leave axes unnamed.
struct Transpose : Type {
  Order order;

  // An empty list is allowed and gives a plain copy.
  void Read(const Settings& layer) override {
    std::vector<int32_t> axes;
    layer.Block(FIELD(transpose_param))(axes, FIELD(dim));
    order = OrderOf(axes, layer);
  }

  void Shape(Operands& io) const override {
    const uint64_t* dims = io.in(0).dims;
    // With the order {2, 0, 1, 3}, a bottom 5 wide and 4 high with 3 channels and 2 images becomes
    // 3 wide and 5 high with 4 channels and 2 images.
    io.out(0).reshape4D(dims[order[0]], dims[order[1]], dims[order[2]], dims[order[3]]);
  }

  // Writes the top from front to back and fetches each value from where it lies in the bottom. The
  // top must be dense and must not share memory with the bottom, because values would be
  // overwritten before they are read.
  template <class Element>
  void Gather(const Operand& in, const Operand& out) const {
    // In the example above, a dense bottom has the strides 1, 5, 20 and 60, so the steps are x =
    // 20, y = 1, c = 5 and n = 60. The value of the top at n = 0, c = 1, y = 2, x = 1 comes from 5
    // + 2 + 20 = 27, which is channel 1, row 1, column 2 of the bottom.
    const TransposeStrideRecord step = {
        .x = in.strides[order[0]], .y = in.strides[order[1]], .c = in.strides[order[2]], .n = in.strides[order[3]]};
    const Element* from = in.As<Element>();
    Element* to = out.As<Element>();
    // The target pointer simply advances, so the loops must stay nested in the memory order of the
    // top, with x innermost.
    for (int64_t n = 0; n < out.batch(); ++n)
      for (int64_t c = 0; c < out.channels(); ++c)
        for (int64_t y = 0; y < out.height(); ++y)
          for (int64_t x = 0; x < out.width(); ++x) *to++ = from[n * step.n + c * step.c + y * step.y + x * step.x];
  }

  void Run(Work& work) const override {
    // Halves are moved as 16-bit integers, since no arithmetic is done on them. This must come
    // before RequireFloat, which is meant for the remaining case.
    if (work.in(0).elem_type == kFloat16) return Gather<uint16_t>(work.in(0), work.out(0));
    work.RequireFloat();
    Gather<float>(work.in(0), work.out(0));
  }
};
LAYER_CLASSES(TransposeBase, TransposeParameterBase, TransposeX86_ARM, TransposeParameterX86_ARM,
              TransposeExecutorX86_ARM);

// The width becomes the outermost axis.
struct Exchange : Type {
  void Shape(Operands& io) const override {
    io.Infer(exchange_infer_shape, &io.in(0));
    io.Check(exchange_check(&io.in(0), &io.out(0)));
  }

  void Prepare(Work& work) const override {
    // Exchange needs no workspace, so this step is a check of types and shapes before the first
    // run.
    work.Check(exchange_check_forward(work.context(), &work.in(0), &work.out(0)));
  }

  void Run(Work& work) const override {
    const Operand &in = work.in(0), &out = work.out(0);
    work.Check(exchange_forward(work.context(), &in, in.data, &out, out.data));
  }
};
LAYER_CLASSES(ExchangeBase, ExchangeParameterBase, ExchangeX86_ARM, ExchangeParameterX86_ARM, ExchangeExecutorX86_ARM);

// Cuts a window of `crop_w` by `crop_h` out of the middle of each plane. A width of 10 cropped to
// 6 loses 2 columns on either side.
struct Crop : Type {
  using Message = caffe::CropParameter;
  // CENTER is the one name a text can use. Another name leads to a value that Read passes on as
  // unsupported.
  static constexpr Named kTypes[] = {{"CENTER", Message::CENTER}};
  CropDesc desc;

  void Read(const Settings& layer) override {
    int32_t type = Message::CENTER;
    uint64_t crop_w = 0, crop_h = 0;
    const auto read = layer.Block(FIELD(crop_param));
    read(type, FIELD(type), kTypes);
    read(crop_w, FIELD(crop_w));
    read(crop_h, FIELD(crop_h));
    // The type is translated, not judged, here. An unsupported one reaches the setter, whose
    // result goes through Check together with that for the sizes.
    layer.Check(crop_set_param(&desc, type == Message::CENTER ? kCropCentre : kCropUnsupported, crop_w, crop_h));
  }

  void Shape(Operands& io) const override {
    io.Infer(crop_infer_shape, &desc, &io.in(0));
    io.Check(crop_check(&desc, &io.in(0), &io.out(0)));
  }

  void Prepare(Work& work) const override {
    // Despite its name the call hands back no size. It serves as a check, and Run passes no
    // workspace.
    work.Check(crop_get_workspace_size(work.context(), &desc, &work.in(0), &work.out(0)));
  }

  void Run(Work& work) const override {
    const Operand &in = work.in(0), &out = work.out(0);
    work.Check(crop_forward(work.context(), &desc, &kOne, &in, in.data, &kZero, &out, out.data));
  }
};
LAYER_CLASSES(CropBase, CropParameterBase, CropX86_ARM, CropParameterX86_ARM, CropExecutorX86_ARM);

// Repeats the bottom along one axis. With 3 channels, axis 1 and 2 tiles the top has 6 channels;
// the defaults leave the shape as it is.
struct Tile : Type {
  TileDesc desc;

  void Read(const Settings& layer) override {
    int32_t axis = 1, tiles = 1;
    const auto read = layer.Block(FIELD(tile_param));
    read(axis, FIELD(axis));
    read(tiles, FIELD(tiles));
    if (!IsAxis(axis)) LogError(layer.unit(), "Invalid axis: %d", static_cast<int>(DimOfAxis(axis)));
    // The descriptor counts dims from the innermost, so the axis is converted on the way in.
    layer.Check(tile_set_param(&desc, DimOfAxis(axis), tiles));
  }

  void Shape(Operands& io) const override {
    io.Infer(tile_infer_shape, &desc, &io.in(0));
    io.Check(tile_check(&desc, &io.in(0), &io.out(0)));
  }

  void Run(Work& work) const override {
    const Operand &in = work.in(0), &out = work.out(0);
    work.Check(tile_forward(work.context(), &desc, &in, in.data, &out, out.data));
  }
};
LAYER_CLASSES(TileBase, TileParameterBase, TileX86_ARM, TileParameterX86_ARM, TileExecutorX86_ARM);

// One bottom: its images from the last to the first. Two: the segments that the first marks in the sequences of the
// second, each backwards.
struct Reverse : Type {
  void Shape(Operands& io) const override {
    // Run knows two forms, with one bottom and with two, and takes any count other than one for
    // the second.
    io.Require(io.in_count() <= 2);
    // With two bottoms the first holds only the marks. The values, and so the shape of the top,
    // come from the second.
    io.out(0).copyShapeFrom(io.in(io.in_count() == 2 ? 1 : 0));
    // The operator serves the form with two bottoms alone, so there is nothing to check for one.
    // While the layer is being built the check is left out, and later calls of Shape make it.
    if (io.in_count() == 2 && !io.building()) io.Check(reverse_check(&io.in(0), &io.in(1), &io.out(0)));
  }

  void Run(Work& work) const override {
    const Operand& out = work.out(0);
    // This form bypasses the operator and copies bytes, so the element type does not matter.
    if (work.in_count() == 1) return ReverseImages(work.in(0), out);
    const Operand &indicator = work.in(0), &in = work.in(1);
    out.Clear();  // the operator writes only segments
    work.Check(
        reverse_forward(work.context(), &kOne, &indicator, indicator.data, &in, in.data, &kZero, &out, out.data));
  }

  // Of three images, 0 goes to place 2, 1 stays at 1, and 2 goes to 0. The top needs memory of its
  // own: in place, the first copy would overwrite the last image before it is read.
  static void ReverseImages(const Operand& in, const Operand& out) {
    // The outermost dim counts the images, also when there are fewer than four dims. The images
    // must be of equal size and lie back to back for the division to give the bytes of one.
    const uint64_t images = in.dims[in.ndims - 1], bytes = in.byte_size / images;
    for (uint64_t n = 0; n < images; ++n)
      std::memcpy(out.As<char>() + (images - 1 - n) * bytes, in.As<char>() + n * bytes, bytes);
  }
};
LAYER_CLASSES(ReverseBase, ReverseParameterBase, ReverseX86_ARM, ReverseParameterX86_ARM, ReverseExecutorX86_ARM1);
using ReverseExecutorX86_ARM2 = CpuExecutor;

// Left and right.
struct Mirror : Type {
  void Run(Work& work) const override {
    work.RequireFloat();
    const Operand &in = work.in(0), &out = work.out(0);
    // `row` is the offset of a row's first value, not its number: at a width of 5 it runs 0, 5,
    // 10. The source and target of reverse_copy must not overlap, so the layer cannot run in
    // place.
    for (uint64_t row = 0; row < in.count; row += in.width())
      std::reverse_copy(in.data + row, in.data + row + in.width(), out.data + row);
  }
};
LAYER_CLASSES(MirrorBase, MirrorParameterBase, MirrorX86_ARM, MirrorParameterX86_ARM, MirrorExecutorX86_ARM);

// The first channel of every group, then the second of every group, and so on.
struct ChannelShuffle : Type {
  // The default of one group keeps the channels in their order.
  uint32_t group = 1;

  void Read(const Settings& layer) override { layer.Block(FIELD(channel_shuffle_param))(group, FIELD(group)); }

  // Groups of one channel change nothing. With larger ones, channels that are left over would meet others.
  void Shape(Operands& io) const override {
    const int64_t channels = io.in(0).channels();
    // Five channels in three groups pass, since 5 / 3 = 1 and groups of one move nothing. Seven in
    // three are refused: with two members to a group, channel 6 would land at 6 / 2 + 0 = 3, where
    // channel 1 already goes. The first two conditions keep the divisors here and in Run from
    // being zero.
    io.Require(group >= 1 && group <= channels && (channels % group == 0 || channels / group == 1));
    io.out(0).copyShapeFrom(io.in(0));
  }

  void Run(Work& work) const override {
    const Operand &in = work.in(0), &out = work.out(0);
    if (!HasFloatsOrHalves(in)) {
      LogError(work.unit(), "Unsupport data type in channelshuffle.\n");
      work.Check(kNotSupported);
    }
    // Whole planes are copied as bytes, so floats and halves share one loop. `members` is the
    // number of channels in a group.
    const int64_t channels = in.channels(), members = channels / group, bytes = in.byte_size / in.plane_count();
    // Steps from image to image: `first` is the number of an image's first plane, counted through
    // the whole batch.
    for (int64_t first = 0; first < in.plane_count(); first += channels)
      for (int64_t c = 0; c < channels; ++c) {
        // The quotient is the group and the remainder the position within it. With 6 channels in 3
        // groups, the channels 0 to 5 go to 0, 3, 1, 4, 2, 5, so the top holds 0, 2, 4, 1, 3, 5.
        const int64_t shuffled = c / members + c % members * group;
        std::memcpy(out.As<char>() + (first + shuffled) * bytes, in.As<char>() + (first + c) * bytes, bytes);
      }
  }
};
LAYER_CLASSES(ChannelShuffleBase, ChannelShuffleParameterBase, ChannelShuffleX86_ARM, ChannelShuffleParameterX86_ARM,
              ChannelShuffleExecutorX86_ARM);

// Each factor * factor channels become one, with a square for every pixel. Channels that are left over are dropped.
struct PixelShuffle : Type {
  // Kept in 64 bits, so that the products with extents below are computed in 64 bits too.
  int64_t factor = 1;

  void Read(const Settings& layer) override {
    int32_t upscale_factor = 1;
    layer.Block(FIELD(pixelshuffle_param))(upscale_factor, FIELD(upscale_factor));
    // Must hold before Shape, which divides by the square of the factor.
    layer.Require(upscale_factor >= 1);
    factor = upscale_factor;
  }

  void Shape(Operands& io) const override {
    const Operand& in = io.in(0);
    // With factor 2, nine channels of 4 by 3 pixels become 9 / 4 = 2 channels of 8 by 6. The ninth
    // is never read.
    io.out(0).reshape4D(in.width() * factor, in.height() * factor, in.channels() / (factor * factor), in.batch());
  }

  void Run(Work& work) const override {
    work.RequireFloat();
    const Operand &in = work.in(0), &out = work.out(0);
    float* to = out.data;
    for (int64_t n = 0; n < out.batch(); ++n)
      for (int64_t c = 0; c < out.channels(); ++c)
        for (int64_t y = 0; y < out.height(); ++y) {
          // A row of the top draws on `factor` neighbouring planes. With factor 2, channel 1 and
          // row 3, the first plane is (1 * 2 + 1) * 2 = 6 and the bottom's row is 3 / 2 = 1, so
          // the pixels alternate between planes 6 and 7. Images are stepped over by the bottom's
          // own channel count, which skips the dropped channels.
          const int64_t first_plane = n * in.channels() + (c * factor + y % factor) * factor;
          const float* row = in.data + first_plane * in.plane_size() + y / factor * in.width();
          // One pixel of the bottom's row yields `factor` neighbours in the top. The target only
          // advances, so the loops must follow the memory order of the top.
          for (int64_t x = 0; x < in.width(); ++x)
            for (int64_t plane = 0; plane < factor; ++plane) *to++ = row[plane * in.plane_size() + x];
        }
  }
};
LAYER_CLASSES(PixelShuffleBase, PixelShuffleParameterBase, PixelShuffleX86_ARM, PixelShuffleParameterX86_ARM,
              PixelShuffleExecutorX86_ARM);

// Serves two layer types. The direction is fixed at compile time and decides both which message
// holds the factor and what the operator does with it.
template <SubpixelDirection direction>
struct Subpixel : Type {
  SubpixelDesc desc;

  void Read(const Settings& layer) override {
    int32_t factor = 1;
    if (direction == kSubpixelUp)
      layer.Block(FIELD(subpixel_up_param))(factor, FIELD(upsample));
    else
      layer.Block(FIELD(subpixel_down_param))(factor, FIELD(downsample));
    layer.Check(subpixel_set_param(&desc, direction, factor));
  }

  void Shape(Operands& io) const override {
    io.Infer(subpixel_infer_shape, &desc, &io.in(0));
    io.Check(subpixel_check(&desc, &io.in(0), &io.out(0)));
  }

  void Prepare(Work& work) const override {
    // A check only: the operator takes no workspace.
    work.Check(subpixel_check_forward(work.context(), &desc, &work.in(0), &work.out(0)));
  }

  void Run(Work& work) const override {
    const Operand &in = work.in(0), &out = work.out(0);
    work.Check(subpixel_forward(work.context(), &desc, &in, in.data, &out, out.data));
  }
};
LAYER_CLASSES(SubpixelDownBase, SubpixelDownParameterBase, SubpixelDownX86_ARM, SubpixelDownParameterX86_ARM,
              SubpixelDownExecutorX86_ARM);
LAYER_CLASSES(SubpixelUpBase, SubpixelUpParameterBase, SubpixelUpX86_ARM, SubpixelUpParameterX86_ARM,
              SubpixelUpExecutorX86_ARM);

// A border that mirrors each plane at its first and last pixels.
struct ReflectionPad : Type {
  ReflectionPadDesc desc;

  void Read(const Settings& layer) override {
    const Sides pads = layer.Block(FIELD(pad_param)).SidesOf(FIELD(pad), FIELD(pad_h), FIELD(pad_w));
    Pair pad = pads.EachIfBoth();
    if (layer.is_text() && pads.w && !pads.shared) pad.w = *pads.w;  // a text may give the width alone
    // Run negates the pads to find where its window begins, so they must not be negative.
    layer.Require(pad.h >= 0 && pad.w >= 0);
    // The setter takes the width first, the other way round from how the pads are read above.
    layer.Check(reflectionpad_set_param(&desc, pad.w, pad.h));
  }

  void Shape(Operands& io) const override {
    // The edge pixel itself is not repeated, so a pad can use one pixel less than the extent. A
    // row a b c d with a pad of 2 becomes c b a b c d c b. A pad of 3 reaches d, and a pad of 4
    // would need a pixel that does not exist.
    io.Require(desc.pad_h < io.in(0).height() && desc.pad_w < io.in(0).width());
    io.Infer(reflectionpad_infer_shape, &desc, &io.in(0));
    if (!io.building()) io.Check(reflectionpad_check(&desc, &io.in(0), &io.out(0)));
  }

  void Run(Work& work) const override {
    const Operand &in = work.in(0), &out = work.out(0);
    // Must come before the choice below, which takes whatever is not a half for a float.
    if (!HasFloatsOrHalves(in)) {
      LogError(work.unit(), "RefectionPad only supports FLOAT16 && FLOAT32 now.\n");
      work.Check(kNotSupported);
    }
    in.elem_type == kFloat16 ? Pad<uint16_t>(in, out) : Pad<float>(in, out);
  }

  // The window begins before the plane by the pads and has the size of the top, so a single copy
  // makes both border and middle. With a width of 4 and a pad of 2 it covers the columns -2 to 5;
  // -2 and -1 are read from 2 and 1, and 4 and 5 from 2 and 1. Halves are only moved, hence the
  // integer type.
  template <class Element>
  void Pad(const Operand& in, const Operand& out) const {
    for (int64_t plane = 0; plane < in.plane_count(); ++plane)
      kernels::CopyWindow<1, kernels::Beyond::kMirror>(in.As<Element>() + plane * in.plane_size(), in.height(),
                                                       in.width(), -desc.pad_h, -desc.pad_w, out.height(), out.width(),
                                                       out.As<Element>() + plane * out.plane_size());
  }
};
LAYER_CLASSES(ReflectionPadBase, ReflectionPadParameterBase, ReflectionPadX86_ARM, ReflectionPadParameterX86_ARM,
              ReflectionPadExecutorX86_ARM);

}  // namespace

// Subpixel has two rows, one for each direction. The other structs have one.
LayerRows MovementLayers() {
  return {
      Row<Concat>("Concat"),
      Row<Slice>("Slice"),
      Row<Permute>("Permute"),
      Row<Transpose>("Transpose"),
      Row<Exchange>("Exchange"),
      Row<Crop>("Crop"),
      Row<Tile>("Tile"),
      Row<Reverse>("Reverse"),
      Row<Mirror>("Mirror"),
      Row<ChannelShuffle>("ChannelShuffle"),
      Row<PixelShuffle>("PixelShuffle"),
      Row<Subpixel<kSubpixelDown>>("SubpixelDown"),
      Row<Subpixel<kSubpixelUp>>("SubpixelUp"),
      Row<ReflectionPad>("ReflectionPad"),
  };
}

}  // namespace qmt::vrkwrapper
