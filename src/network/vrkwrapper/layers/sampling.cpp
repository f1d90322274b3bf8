// Layers that read their bottom between its pixels.
#include "network/oplib/bilateral.h"
#include "network/oplib/resample.h"
#include "network/vrkwrapper/layers/frame.h"

namespace qmt::vrkwrapper {
namespace {

using namespace oplib;

// Bilinear resizing. Of the ways to give the size, a later one wins: a zoom factor, a shrink factor, height and width,
// a second bottom.
struct Interp : Type {
  // Read fills this once. Shape, Prepare and Run are const and only pass it on, so all of them see
  // the same settings.
  InterpDesc desc;

  // The four ways to give a size are optionals, because a default value could not be told from one
  // that was set. Padding and align_corners have plain defaults of 0 and true.
  void Read(const Settings& layer) override {
    std::optional<int32_t> zoom, shrink, height, width;
    int32_t pad_beg = 0, pad_end = 0;
    bool align_corners = true;
    const auto read = layer.Block(FIELD(interp_param));
    read(zoom, FIELD(zoom_factor));
    read(shrink, FIELD(shrink_factor));
    read(height, FIELD(height));
    read(width, FIELD(width));
    read(pad_beg, FIELD(pad_beg));
    read(pad_end, FIELD(pad_end));
    read(align_corners, FIELD(align_corners));

    // Height and width count only as a pair, so a height alone adds nothing to the number of ways.
    // The second bottom is recognised by the count of bottoms, as no shapes are known yet.
    const bool has_size = height && width, has_model = layer.parameter().bottoms().size() == 2;
    // More or fewer than one way is only logged and reading goes on. With a zoom factor and a
    // shrink factor, for example, ways is 2 and the next choice still settles on a mode.
    if (const int ways = zoom.has_value() + shrink.has_value() + has_size + has_model; ways != 1)
      LogError(layer.unit(), "Output dimension IS NOT SET. num_specs: %d.", ways);
    if (pad_beg != 0 || pad_end != 0) LogError(layer.unit(), "Only supports non-pos padding (cropping).");

    // A fixed size beats both factors, and a shrink factor beats a zoom factor. When nothing is
    // given the mode is kInterpZoom with a factor of 0, which goes to interp_set_param like any
    // other value.
    const InterpMode mode = has_size || has_model ? kInterpFixedSize : shrink ? kInterpShrink : kInterpZoom;
    // Width goes in before height. With a second bottom and no size in the settings, 1 x 1 is a
    // mere filler, since Shape then takes the extents from that bottom.
    layer.Check(interp_set_param(&desc, mode, zoom.value_or(0), shrink.value_or(0), has_size ? *width : 1,
                                 has_size ? *height : 1, pad_beg, pad_end, align_corners));
  }

  void Shape(Operands& io) const override {
    const Operand& in = io.in(0);
    // A second bottom lends only its width and height; channels and batch stay those of the first.
    // A 20 x 10 model and a first bottom with 3 channels and batch 2 give a top 20 wide and 10
    // high, with 3 channels and batch 2. The size in desc is not consulted here.
    if (io.in_count() == 2)
      io.out(0).reshape4D(io.in(1).width(), io.in(1).height(), in.channels(), in.batch());
    else
      io.Infer(interp_infer_shape, &desc, &in);
    io.Check(interp_check(&in, &io.out(0)));
  }

  void Prepare(Work& work) const override {
    // Run hands workspace_bytes on together with the workspace, so the size has to be settled in
    // this step.
    work.Check(interp_get_workspace_size(work.context(), &desc, &work.in(0), &work.out(0), &work.workspace_bytes));
  }

  void Run(Work& work) const override {
    const Operand &in = work.in(0), &out = work.out(0);
    work.Check(
        interp_forward(work.context(), &desc, &in, in.data, work.workspace_bytes, work.workspace(), &out, out.data));
  }
};
LAYER_CLASSES(InterpBase, InterpParameterBase, InterpX86_ARM, InterpParameterX86_ARM, InterpExecutorX86_ARM);

struct NNUpsample : Type {
  uint64_t factor = 2;

  // The setting is called resize. Without it the factor stays at 2.
  void Read(const Settings& layer) override { layer.Block(FIELD(nn_upsample_param))(factor, FIELD(resize)); }

  void Shape(Operands& io) const override {
    io.Infer(nnupsample_infer_shape, &io.in(0), factor);
    io.Check(nnupsample_check(&io.in(0), &io.out(0)));
  }

  void Prepare(Work& work) const override {
    // The function gets no place to put a size, so only its status matters here. Run accordingly
    // passes no workspace.
    work.Check(nnupsample_get_workspace_size(work.context(), &work.in(0), &work.out(0)));
  }

  void Run(Work& work) const override {
    const Operand &in = work.in(0), &out = work.out(0);
    work.Check(nnupsample_forward(work.context(), &kOne, &in, in.data, factor, &kOne, &out, out.data));
  }
};
LAYER_CLASSES(NNUpsampleBase, NNUpsampleParameterBase, NNUpsampleX86_ARM, NNUpsampleParameterX86_ARM,
              NNUpsampleExecutorX86_ARM);

// Bottoms: grid, image.
struct BilinearSample : Type {
  // The top is shaped first because the check looks at it too. The last line then demands two
  // values for each grid point, held as channels, and one grid for each image of the batch.
  void Shape(Operands& io) const override {
    const Operand &grid = io.in(0), &image = io.in(1);
    io.Infer(bilinearsample_infer_shape, &grid, &image);
    io.Check(bilinearsample_check(&grid, &image, &io.out(0)));
    io.Require(grid.channels() == 2 && grid.batch() == image.batch());
  }

  void Prepare(Work& work) const override {
    work.Check(bilinearsample_check_forward(work.context(), &work.in(0), &work.in(1), &work.out(0)));
  }

  void Run(Work& work) const override {
    const Operand &grid = work.in(0), &image = work.in(1), &out = work.out(0);
    work.Check(bilinearsample_forward(work.context(), &grid, grid.data, &image, image.data, &out, out.data));
  }
};
LAYER_CLASSES(BilinearSampleBase, BilinearSampleParameterBase, BilinearSampleX86_ARM, BilinearSampleParameterX86_ARM,
              BilinearSampleExecutorX86_ARM);

// Bottoms: volume, grid. The grid has a point of three values for each pixel of the top.
struct GridSample3D : Type {
  // The 0 of output_channel is no usable default: Read refuses anything below 1, so a description
  // has to give this setting. The other two may be left out.
  int32_t padding_mode = 0, output_channel = 0;
  bool align_corners = false;

  void Read(const Settings& layer) override {
    const auto read = layer.Block(FIELD(grid_sample_3d_param));
    read(padding_mode, FIELD(padding_mode));
    read(align_corners, FIELD(align_corners));
    read(output_channel, FIELD(output_channel));
    layer.Require(output_channel >= 1);
  }

  void Shape(Operands& io) const override {
    const Operand &volume = io.in(0), &grid = io.in(1);
    io.Require(grid.width() == 3 && grid.batch() == volume.batch());
    // The grid's width is used up by the three values of a point, so its height becomes the width
    // of the top and its channels become the height. A grid of width 3, height 64 and 48 channels
    // with output_channel 12 gives a top 64 wide and 48 high with 12 channels.
    io.out(0).reshape4D(grid.height(), grid.channels(), output_channel, volume.batch());
  }

  // The volume may hold floats of 32 or 16 bits. Any other element type is refused here, before
  // Run passes its data on.
  void Prepare(Work& work) const override { work.Require(IsFloat32(&work.in(0)) || work.in(0).elem_type == kFloat16); }

  void Run(Work& work) const override {
    const Operand &volume = work.in(0), &grid = work.in(1);
    work.Check(gridsample3d_forward(work.context(), volume.data, grid.data, padding_mode, align_corners, output_channel,
                                    &volume, &grid, work.out(0).data));
  }
};
LAYER_CLASSES(GridSample3DBase, GridSample3DParameterBase, GridSample3DX86_ARM, GridSample3DParameterX86_ARM,
              GridSample3DExecutorX86_ARM);

// The bottoms are pairs of an image and its flow, and there is a top for each pair. Messages name what does not fit.
struct WarpRules {
  // There are twice as many bottoms as pairs, and as many tops as pairs.
  size_t pairs;
  const char *count, *batch, *flow_channels, *height, *width;
};

// Compares one extent, chosen by a pointer to its accessor, of every bottom with that of the
// first. Images and flows are treated alike.
bool BottomsAgree(const Operands& io, int64_t (TensorDesc::*extent)() const) {
  for (const Operand& in : io.ins().items)
    if ((in.*extent)() != (io.in(0).*extent)()) return false;
  return true;
}

// Checks the bottoms of either warp and shapes its tops. Image i is bottom 2 * i and its flow is
// the one after it, so two pairs have images at 0 and 2 and flows at 1 and 3.
void ShapeWarp(Operands& io, const WarpRules& rules) {
  const auto require = [&](bool holds, const char* message) {
    // Require throws, so the first rule that is broken is the only one logged.
    if (!holds) LogError(io.unit(), "%s", message);
    io.Require(holds);
  };
  // This has to come first: the later rules index bottoms and tops up to the counts that it
  // establishes.
  require(io.in_count() == 2 * rules.pairs && io.out_count() == rules.pairs, rules.count);
  require(BottomsAgree(io, &TensorDesc::batch), rules.batch);
  for (size_t i = 0; i < rules.pairs; ++i) require(io.in(2 * i + 1).channels() == 2, rules.flow_channels);
  require(BottomsAgree(io, &TensorDesc::height), rules.height);
  require(BottomsAgree(io, &TensorDesc::width), rules.width);
  for (size_t i = 0; i < rules.pairs; ++i) {
    io.Require(io.in(2 * i).channels() == io.in(0).channels());
    // Each top gets the full shape of the first image, channels included. This holds for the
    // weights of ForwardWarp as well.
    io.out(i).copyShapeFrom(io.in(0));
  }
}

struct BackwardWarp : Type {
  // Both warps have the same stem, so cpu_file is what tells them apart.
  Traits traits() const override { return {.stem = "warp", .cpu_file = "backwardwarp_x86_arm"}; }

  void Shape(Operands& io) const override {
    ShapeWarp(io, {.pairs = 1,
                   .count = "Number of bottom blobs should be 2 and top blob should be 1",
                   .batch = "Num of the inputs should be the same",
                   .flow_channels = "The 2nd input Flow should have 2 channels: x-flow and y-flow",
                   .height = "Height of the inputs should be the same",
                   .width = "Width of the inputs should be the same"});
  }

  void Run(Work& work) const override {
    // The flow goes in as a bare pointer. The image's description can serve for both because
    // ShapeWarp has made sure that batch, height and width agree and that the flow has two
    // channels.
    work.Check(backwardwarp_forward(work.context(), &work.in(0), work.in(0).data, work.in(1).data, work.out(0).data));
  }
};
LAYER_CLASSES(WarpBase, WarpParameterBase, BackwardWarpX86_ARM, BackwardWarpParameterX86_ARM,
              BackwardWarpExecutorX86_ARM);

// Tops: the two images merged, and the weight that has arrived at each pixel.
struct ForwardWarp : Type {
  Traits traits() const override { return {.stem = "warp", .cpu_file = "forwardwarp_x86_arm"}; }

  void Shape(Operands& io) const override {
    ShapeWarp(io, {.pairs = 2,
                   .count = "Number of inputs should be 4 and outputs should be 2",
                   .batch = "Num of all inputs should be the same",
                   .flow_channels = "The Flow inputs should have 2 channels: x-flow and y-flow",
                   .height = "Height of all inputs should be the same",
                   .width = "Width of all inputs should be the same"});
  }

  // Scratch room for two blobs as large as the first image: an image of 192 bytes asks for 384.
  void Prepare(Work& work) const override { work.workspace_bytes = 2 * work.in(0).byte_size; }

  void Run(Work& work) const override {
    // The order is image, flow, image, flow, then merged image and weights. One description covers
    // them all, which relies on the equal extents that ShapeWarp enforces.
    const std::vector<float*>&in = work.ins().data, &out = work.outs().data;
    work.Check(
        forwardwarp_forward(work.context(), &work.in(0), in[0], in[1], in[2], in[3], out[0], out[1], work.workspace()));
  }
};
LAYER_CLASSES(WarpBase, WarpParameterBase, ForwardWarpX86_ARM, ForwardWarpParameterX86_ARM, ForwardWarpExecutorX86_ARM);

// Bottoms: guide, grid, image.
struct BilateralSliceApply : Type {
  int32_t coefficient_len = 0;
  bool has_offset = true;

  void Read(const Settings& layer) override {
    const auto read = layer.Block(FIELD(bilateral_slice_apply_param));
    // The default depends on the form of the description, so it is set before the setting is read:
    // 12 for a text, 2 for a message.
    coefficient_len = read.is_text() ? 12 : 2;
    read(coefficient_len, FIELD(coefficient_len));
    read(has_offset, FIELD(has_offset));
  }

  // It depends on the channels of the image, which can differ from net to net.
  BilateralSliceApplyDesc Describe(const Operands& io) const {
    // Shape, Prepare and Run each build this afresh. Read could not do it, as the blobs have no
    // shapes at that point.
    BilateralSliceApplyDesc desc;
    io.Check(bilateralsliceapply_set_param(&desc, &io.in(2), coefficient_len, has_offset));
    return desc;
  }

  void Shape(Operands& io) const override {
    const BilateralSliceApplyDesc desc = Describe(io);
    // The top follows from guide and image alone. The grid is first looked at by the check below.
    io.Infer(bilateralsliceapply_infer_shape, &desc, &io.in(0), &io.in(2));
    io.Check(bilateralsliceapply_check(&desc, &io.in(0), &io.in(1), &io.in(2), &io.out(0)));
  }

  void Prepare(Work& work) const override {
    const BilateralSliceApplyDesc desc = Describe(work);
    work.Check(bilateralsliceapply_get_workspace_size(work.context(), &desc, &work.in(0), &work.in(1), &work.in(2),
                                                      &work.workspace_bytes));
  }

  void Run(Work& work) const override {
    const BilateralSliceApplyDesc desc = Describe(work);
    const Operand &guide = work.in(0), &grid = work.in(1), &image = work.in(2), &out = work.out(0);
    work.Check(bilateralsliceapply_forward(work.context(), &guide, guide.data, &grid, grid.data, &image, image.data,
                                           &desc, work.workspace(), &out, out.data));
  }
};
LAYER_CLASSES(BilateralSliceApplyBase, BilateralSliceApplyParameterBase, BilateralSliceApplyX86_ARM,
              BilateralSliceApplyParameterX86_ARM, BilateralSliceApplyExecutorX86_ARM);

// Bottoms: grid, guide, the centres and the scales of the grid's cells, image.
struct AdaptiveBilateralSliceApply : Type {
  ABSADesc desc;

  Traits traits() const override { return {.stem = "absa"}; }

  void Read(const Settings& layer) override {
    const auto read = layer.Block(FIELD(slicing_param));
    // A text without depth_d gets a depth of 1. A message without it keeps -1 and is refused by
    // the next check, so a message has to name its depth.
    int32_t depth = read.is_text() ? 1 : -1;
    read(depth, FIELD(depth_d));
    layer.Require(depth >= 1);
    layer.Check(absa_set_param(&desc, depth));
  }

  void Shape(Operands& io) const override {
    const Operand &grid = io.in(0), &image = io.in(4);
    io.Infer(absa_infer_shape, &desc, &image);
    io.Check(absa_check(&desc, &image, &io.out(0)));
    // Extents are listed from the width on. The guide has one value for each pixel of the image,
    // centres and scales one for each cell: a 640 x 480 image with a 16 x 12 grid needs a guide of
    // {640, 480, 1, batch} and two blobs of {16, 12, 1, batch}. The type is qualified because the
    // method Shape hides its name in here.
    const oplib::Shape pixels = {image.width(), image.height(), 1, image.batch()};
    const oplib::Shape cells = {grid.width(), grid.height(), 1, image.batch()};
    io.Require(grid.dims[2] == Bytes(image.channels() + 1, image.channels(), desc.depth_d) &&
               grid.batch() == image.batch());
    io.Require(ShapeOf(&io.in(1)) == pixels && ShapeOf(&io.in(2)) == cells && ShapeOf(&io.in(3)) == cells);
  }

  void Prepare(Work& work) const override {
    work.Check(absa_get_workspace_size(work.context(), &desc, &work.in(0), &work.in(4), &work.out(0)));
  }

  void Run(Work& work) const override {
    const std::vector<float*>& in = work.ins().data;
    // Only grid and image are described to the kernel. Guide, centres and scales come as bare
    // pointers, so their extents rest on the comparisons in Shape.
    work.Check(absa_forward(work.context(), &desc, &work.in(0), &work.in(4), in[0], in[1], in[2], in[3], in[4],
                            &work.out(0), work.out(0).data));
  }
};
using ABSAX86_ARM = CpuLayer;
using ABSAParameterX86_ARM = CpuParameter;
using ABSAExecutorX86_ARM = CpuExecutor;

}  // namespace

// The layer types sit in an unnamed namespace, so other sources reach them through these rows. A
// new layer of this kind needs a row here.
LayerRows SamplingLayers() {
  return {
      Row<Interp>("Interp"),
      Row<NNUpsample>("NNUpsample"),
      Row<BilinearSample>("BilinearSample"),
      Row<GridSample3D>("GridSample3D"),
      Row<BackwardWarp>("BackwardWarp"),
      Row<ForwardWarp>("ForwardWarp"),
      Row<BilateralSliceApply>("BilateralSliceApply"),
      Row<AdaptiveBilateralSliceApply>("AdaptiveBilateralSliceApply"),
  };
}

}  // namespace qmt::vrkwrapper
