// The portable engine: the kernels of vrkcv/. An operation runs on it only when the context says so.
#include "base/half.h"
#include "sdk_cv/engine.h"
#include "sdk_cv/planes.h"
#include "vrkcv/colour.h"

namespace sdk_cv {
namespace {

namespace arm = vrk::cv::arm;
using u8 = unsigned char;

// The kernel is a template argument, so every table row gets a plain function of (in, out) without
// a stored pointer. A kernel receives one data pointer per image. For the 4:2:0 formats it
// therefore has to find the chroma itself, from that pointer, the height and the stride.
template <void (*kKernel)(int height, int width, int in_stride, const u8* in, int out_stride, u8* out)>
int Convert(const IMat& in, IMat& out) {
  // A batch is converted image by image. Steps()[1] is the distance between rows, so padded rows
  // are passed on as they are. The kernels return nothing, hence the constant 0.
  for (int i = 0; i < in.Number(); ++i) {
    kKernel(in.Rows(), in.Cols(), in.Steps()[1], in.Data(i), out.Steps()[1], out.Data(i));
  }
  return 0;
}

// Half floats travel as their raw 16 bits in uint16_t.
template <class In, class Out, void (*kConvert)(const In* in, Out* out, uint64_t count)>
int ConvertType(const IMat& in, IMat& out) {
  // The conversion treats an image as one flat array and knows no row stride, so gaps between rows
  // would be taken for values and shift all that follows.
  base::Check(in.Contiguous(), "in.Contiguous()");
  base::Check(out.Contiguous(), "out.Contiguous()");
  // Steps()[0] is the size of one input image in bytes. A float image of 2 rows with 3 values each
  // has 24 bytes, so 24 / 4 = 6 elements are converted, and 12 bytes are written as half floats.
  for (int i = 0; i < in.Number(); ++i) kConvert(in.Data<In>(i), out.Data<Out>(i), in.Steps()[0] / sizeof(In));
  return 0;
}

// Each row lists (source, destination) pairs and the function that serves them. Pairs share a
// kernel when only the names of the channels differ: RGB24 to RGBA runs BGR2BGRA, because the
// order of the colours stays and only alpha is added. That does not hold for gray, where red and
// blue have different weights, so BGR2GRAY is listed for BGR24 alone. The numbers after u8 follow
// the channels of input and output, with 1 for the 4:2:0 formats.
constexpr EngineFunction<FormatPair> kCvt[] = {
    {{{PIX_FMT_GRAY8, PIX_FMT_BGR24}, {PIX_FMT_GRAY8, PIX_FMT_RGB24}}, Convert<arm::GRAY2BGR<u8, 1, 3>>},
    {{{PIX_FMT_GRAY8, PIX_FMT_BGRA}}, Convert<arm::GRAY2BGRA<u8, 1, 4>>},
    {{{PIX_FMT_GRAY8, PIX_FMT_RGBA}}, Convert<arm::GRAY2RGBA<u8, 1, 4>>},
    {{{PIX_FMT_BGR24, PIX_FMT_GRAY8}}, Convert<arm::BGR2GRAY<u8, 3, 1>>},
    {{{PIX_FMT_BGRA, PIX_FMT_GRAY8}}, Convert<arm::BGRA2GRAY<u8, 4, 1>>},
    {{{PIX_FMT_BGR24, PIX_FMT_RGB24}}, Convert<arm::BGR2RGB<u8, 3, 3>>},
    {{{PIX_FMT_RGB24, PIX_FMT_BGR24}}, Convert<arm::RGB2BGR<u8, 3, 3>>},
    {{{PIX_FMT_BGR24, PIX_FMT_RGBA}}, Convert<arm::BGR2RGBA<u8, 3, 4>>},
    {{{PIX_FMT_RGB24, PIX_FMT_BGRA}}, Convert<arm::RGB2BGRA<u8, 3, 4>>},
    {{{PIX_FMT_BGRA, PIX_FMT_RGB24}}, Convert<arm::BGRA2RGB<u8, 4, 3>>},
    {{{PIX_FMT_RGBA, PIX_FMT_BGR24}}, Convert<arm::RGBA2BGR<u8, 4, 3>>},
    {{{PIX_FMT_BGRA, PIX_FMT_RGBA}}, Convert<arm::BGRA2RGBA<u8, 4, 4>>},
    {{{PIX_FMT_RGBA, PIX_FMT_BGRA}}, Convert<arm::RGBA2BGRA<u8, 4, 4>>},
    {{{PIX_FMT_BGR24, PIX_FMT_NV12}}, Convert<arm::BGR2NV12<u8, 3, 1>>},
    {{{PIX_FMT_BGRA, PIX_FMT_NV12}}, Convert<arm::BGRA2NV12<u8, 4, 1>>},
    {{{PIX_FMT_BGR24, PIX_FMT_NV21}}, Convert<arm::BGR2NV21<u8, 3, 1>>},
    {{{PIX_FMT_BGRA, PIX_FMT_NV21}}, Convert<arm::BGRA2NV21<u8, 4, 1>>},
    {{{PIX_FMT_BGR24, PIX_FMT_YUV420P}}, Convert<arm::BGR2I420<u8, 3, 1>>},
    {{{PIX_FMT_BGRA, PIX_FMT_YUV420P}}, Convert<arm::BGRA2I420<u8, 4, 1>>},
    {{{PIX_FMT_BGR24, PIX_FMT_BGRA}}, Convert<arm::BGR2BGRA<u8, 3, 4>>},
    {{{PIX_FMT_RGB24, PIX_FMT_RGBA}}, Convert<arm::BGR2BGRA<u8, 3, 4>>},
    {{{PIX_FMT_RGB24, PIX_FMT_NV12}}, Convert<arm::RGB2NV12<u8, 3, 1>>},
    {{{PIX_FMT_RGBA, PIX_FMT_NV12}}, Convert<arm::RGBA2NV12<u8, 4, 1>>},
    {{{PIX_FMT_RGB24, PIX_FMT_NV21}}, Convert<arm::RGB2NV21<u8, 3, 1>>},
    {{{PIX_FMT_RGBA, PIX_FMT_NV21}}, Convert<arm::RGBA2NV21<u8, 4, 1>>},
    {{{PIX_FMT_RGB24, PIX_FMT_YUV420P}}, Convert<arm::RGB2I420<u8, 3, 1>>},
    {{{PIX_FMT_RGBA, PIX_FMT_YUV420P}}, Convert<arm::RGBA2I420<u8, 4, 1>>},
    {{{PIX_FMT_BGRA, PIX_FMT_BGR24}}, Convert<arm::BGRA2BGR<u8, 4, 3>>},
    {{{PIX_FMT_RGBA, PIX_FMT_RGB24}}, Convert<arm::BGRA2BGR<u8, 4, 3>>},
    {{{PIX_FMT_NV12, PIX_FMT_BGR24}}, Convert<arm::NV122BGR<u8, 1, 3>>},
    {{{PIX_FMT_NV12, PIX_FMT_BGRA}}, Convert<arm::NV122BGRA<u8, 1, 4>>},
    {{{PIX_FMT_NV12, PIX_FMT_RGB24}}, Convert<arm::NV122RGB<u8, 1, 3>>},
    {{{PIX_FMT_NV12, PIX_FMT_RGBA}}, Convert<arm::NV122RGBA<u8, 1, 4>>},
    {{{PIX_FMT_NV21, PIX_FMT_BGR24}}, Convert<arm::NV212BGR<u8, 1, 3>>},
    {{{PIX_FMT_NV21, PIX_FMT_BGRA}}, Convert<arm::NV212BGRA<u8, 1, 4>>},
    {{{PIX_FMT_NV21, PIX_FMT_RGB24}}, Convert<arm::NV212RGB<u8, 1, 3>>},
    {{{PIX_FMT_NV21, PIX_FMT_RGBA}}, Convert<arm::NV212RGBA<u8, 1, 4>>},
    {{{PIX_FMT_YUV420P, PIX_FMT_BGR24}}, Convert<arm::I4202BGR<u8, 1, 3>>},
    {{{PIX_FMT_YUV420P, PIX_FMT_BGRA}}, Convert<arm::I4202BGRA<u8, 1, 4>>},
    {{{PIX_FMT_YUV420P, PIX_FMT_RGB24}}, Convert<arm::I4202RGB<u8, 1, 3>>},
    {{{PIX_FMT_YUV420P, PIX_FMT_RGBA}}, Convert<arm::I4202RGBA<u8, 1, 4>>},
    {{{PIX_FMT_BGR24, PIX_FMT_ABGR}, {PIX_FMT_RGB24, PIX_FMT_ARGB}}, Convert<arm::BGR2ABGR<u8, 3, 4>>},
    {{{PIX_FMT_ABGR, PIX_FMT_BGR24}, {PIX_FMT_ARGB, PIX_FMT_RGB24}}, Convert<arm::ABGR2BGR<u8, 4, 3>>},
    {{{PIX_FMT_RGB565, PIX_FMT_BGR24}}, Convert<arm::RGB5652BGR<u8, 2, 3>>},
    {{{PIX_FMT_RGB565, PIX_FMT_GRAY8}}, Convert<arm::RGB5652GRAY<u8, 2, 1>>},
    {{{PIX_FMT_ABGR, PIX_FMT_GRAY8}}, Convert<arm::ABGR2GRAY<u8, 4, 1>>},
    {{{PIX_FMT_GRAY8, PIX_FMT_ABGR}}, Convert<arm::GRAY2ABGR<u8, 1, 4>>},
};

// The order of the pair has to agree with the template arguments: the first type is what
// ConvertType reads, the second what it writes.
constexpr EngineFunction<std::pair<ElementType, ElementType>> kCvtType[] = {
    {{{ELEMENT_TYPE_FLOAT, ELEMENT_TYPE_FLOAT16}}, ConvertType<float, uint16_t, FloatArrayToHalf>},
    {{{ELEMENT_TYPE_FLOAT16, ELEMENT_TYPE_FLOAT}}, ConvertType<uint16_t, float, HalfArrayToFloat>},
};

}  // namespace

// Built on the first call, which the language makes thread-safe for a local static, and then
// shared by all callers as a constant. Only the two conversion tables are filled in; crop, rotate,
// flip and the other operations keep the defaults of ImageEngine.
const ImageEngine& VrkcvCpuEngine() {
  static const ImageEngine engine{
      .name = "dazaz_avi", .support_devices = {DEV_CPU, DEV_CVFLOW, DEV_NNIE}, .cvt = kCvt, .cvt_type = kCvtType};
  return engine;
}

}  // namespace sdk_cv
