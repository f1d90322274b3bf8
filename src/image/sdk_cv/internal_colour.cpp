// The internal engine: colour conversions.
#include <algorithm>
#include <cstring>

#include "image/imgcore/pixel.h"
#include "image/sdk_cv/internal_engine.h"
#include "image/sdk_cv/planes.h"
#include "image/sdk_framework/convert.h"
#include "image/sdk_framework/map_pixels.h"

namespace sdk_cv {
namespace {

using imgcore::Bgr;
using imgcore::Bgra;
using imgcore::Rgb;
using imgcore::Rgba;

// The chroma samples of a 4:2:0 image in one row: both kinds are `step` bytes apart.
struct Chroma {
  // u and v point at the first sample of each kind. With interleaved chroma they are neighbours
  // and step is 2; in YUV420P each kind has its own plane and step is 1.
  uint8_t *u, *v;
  int step;
};

// NV12 begins its pairs with U and NV21 with V, so the two differ only in which pointer is the
// later one.
Chroma ChromaOf(const IMat& m, int i) {
  const PlaneList planes = PlanesOf(m, i);
  uint8_t* first = planes.planes[1].data;
  if (m.Format() == PIX_FMT_YUV420P) return {first, planes.planes[2].data, 1};
  return m.Format() == PIX_FMT_NV12 ? Chroma{first, first + 1, 2} : Chroma{first + 1, first, 2};
}

// Widened before the multiplication, so large images do not overflow int. For 4:2:0 and GRAY8 it
// is also the number of luma bytes.
ptrdiff_t Pixels(const IMat& m) { return ptrdiff_t{m.Rows()} * m.Cols(); }

// Copies the luma as it is and moves the chroma sample by sample, with the steps of ChromaOf
// hiding the order on both sides. A 4x4 image has 16 luma bytes and 16 / 4 = 4 samples each of U
// and V. The images must not share memory: from NV12 to NV21 the first write would destroy a V not
// yet read.
int Reorder420(const IMat& in, IMat& out) {
  CheckContiguous(in, out);
  CheckEvenSizes(in, out);
  for (int i = 0; i < in.Number(); ++i) {
    std::memcpy(out.Data(i), in.Data(i), Pixels(in));
    const Chroma from = ChromaOf(in, i), to = ChromaOf(out, i);
    for (ptrdiff_t k = 0; k < Pixels(in) / 4; ++k) {
      to.u[k * to.step] = from.u[k * from.step];
      to.v[k * to.step] = from.v[k * from.step];
    }
  }
  return 0;
}

int Yuv420ToGray(const IMat& in, IMat& out) {
  CheckContiguous(in, out);
  for (int i = 0; i < in.Number(); ++i) std::memcpy(out.Data(i), in.Data(i), Pixels(in));
  return 0;
}

// Chroma of 128 means no colour. As U and V get the same value, their order does not matter and
// one function serves all three 4:2:0 formats. A 4x4 image gets 16 luma bytes and 8 bytes of 128.
int GrayToYuv420(const IMat& in, IMat& out) {
  CheckContiguous(in, out);
  for (int i = 0; i < in.Number(); ++i) {
    std::memcpy(out.Data(i), in.Data(i), Pixels(in));
    std::memset(out.Data(i) + Pixels(in), 128, Pixels(in) / 2);
  }
  return 0;
}

// Packed 4:2:2. Luma lies at every second byte from kLuma on, between U and V in turn.
template <int kLuma>
int PairsToGray(const IMat& in, IMat& out) {
  // Pixels are numbered through the whole image without regard to rows, which holds only if there
  // are no gaps between them.
  CheckContiguous(in, out);
  for (int i = 0; i < in.Number(); ++i) {
    const uint8_t* from = in.Data(i) + kLuma;
    uint8_t* to = out.Data(i);
    for (ptrdiff_t k = 0; k < Pixels(in); ++k) to[k] = from[2 * k];
  }
  return 0;
}

template <int kLuma>
int PairsToBgr(const IMat& in, IMat& out) {
  CheckContiguous(in, out);
  // The sums are in thousandths, to stay in integers. Clamping comes before the cast, which would
  // otherwise wrap; the division cuts off the rest: luma 235 without colour gives 1164 * 219 =
  // 254916, stored as 254.
  const auto byte = [](int thousandths) { return static_cast<uint8_t>(std::clamp(thousandths, 0, 255000) / 1000); };
  for (int i = 0; i < in.Number(); ++i) {
    const uint8_t* from = in.Data(i);
    uint8_t* to = out.Data(i);
    const auto store = [&](ptrdiff_t pixel, int u, int v) {
      const int y = 1164 * (from[2 * pixel + kLuma] - 16);
      to[3 * pixel] = byte(y + 2018 * u);
      to[3 * pixel + 1] = byte(y - 391 * u - 813 * v);
      to[3 * pixel + 2] = byte(y + 1596 * v);
    };
    const ptrdiff_t count = Pixels(in);
    for (ptrdiff_t k = 0; k + 1 < count; k += 2) {
      // Two pixels share one U and one V. With kLuma 0 the bytes are Y U Y V, so U is at 1 and V
      // at 3; with kLuma 1 they are U Y V Y, so U is at 0 and V at 2.
      const int u = from[2 * k + 1 - kLuma] - 128, v = from[2 * k + 3 - kLuma] - 128;
      store(k, u, v);
      store(k + 1, u, v);
    }
    // The V of this pair would lie past the end of the image, so the neutral 0 stands in for it.
    if (count % 2 != 0) store(count - 1, from[2 * count - 1 - kLuma] - 128, 0);  // has no V
  }
  return 0;
}

// Pixel by pixel, by the layouts of imgcore/pixel.h.
template <class In, class Out, bool kPackedOnly = true>
int ConvertPixels(const IMat& in, IMat& out) {
  // ConvertRows gets the row steps of both images, so with kPackedOnly false padded rows work too.
  // In kCvt only BGR24 to RGBA makes use of that.
  if (kPackedOnly) CheckContiguous(in, out);
  for (int i = 0; i < in.Number(); ++i) {
    imgcore::ConvertRows<In, Out>(in.Rows(), in.Cols(), in.Steps()[1], in.Data(i), out.Steps()[1], out.Data(i));
  }
  return 0;
}

template <class Pixel, class Layout>
int ToGray(const IMat& in, IMat& out) {
  // The run is handed on as plain bytes and read by Layout, so a different pixel size would make
  // the reading drift off the pixels.
  static_assert(sizeof(Pixel) == Layout::kSize);
  CheckContiguous(in, out);
  for (int i = 0; i < in.Number(); ++i) {
    auto gray = ViewOf<uint8_t>(out, i);
    imgbase::MapRuns(ViewOf<Pixel>(in, i), gray, [](const Pixel* from, uint8_t* to, ptrdiff_t count) {
      imgcore::FineLumaRow<Layout>(reinterpret_cast<const uint8_t*>(from), to, count);
    });
  }
  return 0;
}

template <class Pixel>
int FromGray(const IMat& in, IMat& out) {
  CheckContiguous(in, out);
  for (int i = 0; i < in.Number(); ++i) {
    auto colour = ViewOf<Pixel>(out, i);
    imgbase::MapPixels(ViewOf<uint8_t>(in, i), colour, [](uint8_t gray) -> Pixel {
      // Has to be decided at compile time, as a pixel of three bytes takes no fourth value. The
      // 255 makes the result opaque.
      if constexpr (sizeof(Pixel) == 4) {
        return {gray, gray, gray, 255};
      } else {
        return {gray, gray, gray};
      }
    });
  }
  return 0;
}

// Between colour and 4:2:0, by the conversions of sdk_framework/. They refuse missing images only.
template <class Pixel, bool (*kEncode)(const imgbase::CImageRef<Pixel>&, uint8_t*)>
int Encode(const IMat& in, IMat& out) {
  // One chroma sample stands for 2x2 pixels, hence the even sizes. The encoder gets only a start
  // address for its output, so that has to be without gaps.
  CheckContiguous(in, out);
  CheckEvenSizes(in, out);
  for (int i = 0; i < in.Number(); ++i) kEncode(ViewOf<Pixel>(in, i), out.Data(i));
  return 0;
}

template <class Pixel, bool (*kDecode)(const uint8_t*, imgbase::CImageRef<Pixel>&)>
int Decode(const IMat& in, IMat& out) {
  CheckContiguous(in, out);
  CheckEvenSizes(in, out);
  for (int i = 0; i < in.Number(); ++i) {
    // Needs a name because kDecode takes a non-const reference; the pixels written through it land
    // in out.
    auto colour = ViewOf<Pixel>(out, i);
    kDecode(in.Data(i), colour);
  }
  return 0;
}

using Bgr888 = imgbase::Pixel_BGR_888;
using Bgra8888 = imgbase::Pixel_BGRA_8888;

// Each pair is source, then destination. Nothing ties the template arguments to the formats beside
// them: with Bgr and Rgb mixed up a row still compiles and swaps red and blue. A function may
// stand for several pairs only if it reads the formats itself, as Reorder420 does, or does not
// depend on them.
constexpr EngineFunction<FormatPair> kCvt[] = {
    {{{PIX_FMT_RGB24, PIX_FMT_GRAY8}}, ToGray<imgbase::Pixel_RGB_888, Rgb>},
    {{{PIX_FMT_RGBA, PIX_FMT_GRAY8}}, ToGray<imgbase::Pixel_RGBA_8888, Rgba>},
    {{{PIX_FMT_BGR24, PIX_FMT_GRAY8}}, ToGray<Bgr888, Bgr>},
    {{{PIX_FMT_BGRA, PIX_FMT_GRAY8}}, ToGray<Bgra8888, Bgra>},
    {{{PIX_FMT_GRAY8, PIX_FMT_BGR24}}, FromGray<Bgr888>},
    {{{PIX_FMT_GRAY8, PIX_FMT_BGRA}}, FromGray<Bgra8888>},
    {{{PIX_FMT_BGR24, PIX_FMT_YUV420P}}, Encode<Bgr888, imgbase::bgrImageToI420>},
    {{{PIX_FMT_BGR24, PIX_FMT_NV12}}, Encode<Bgr888, imgbase::bgrImageToNV12>},
    {{{PIX_FMT_BGR24, PIX_FMT_NV21}}, Encode<Bgr888, imgbase::bgrImageToNV21>},
    {{{PIX_FMT_BGRA, PIX_FMT_YUV420P}}, Encode<Bgra8888, imgbase::bgraImageToI420>},
    {{{PIX_FMT_BGRA, PIX_FMT_NV12}}, Encode<Bgra8888, imgbase::bgraImageToNV12>},
    {{{PIX_FMT_BGRA, PIX_FMT_NV21}}, Encode<Bgra8888, imgbase::bgraImageToNV21>},
    {{{PIX_FMT_YUV420P, PIX_FMT_BGR24}}, Decode<Bgr888, imgbase::i420ToBgrImage>},
    {{{PIX_FMT_NV12, PIX_FMT_BGR24}}, Decode<Bgr888, imgbase::nv12ToBgrImage>},
    {{{PIX_FMT_NV21, PIX_FMT_BGR24}}, Decode<Bgr888, imgbase::nv21ToBgrImage>},
    {{{PIX_FMT_YUV420P, PIX_FMT_BGRA}}, Decode<Bgra8888, imgbase::i420ToBgraImage>},
    {{{PIX_FMT_NV12, PIX_FMT_BGRA}}, Decode<Bgra8888, imgbase::nv12ToBgraImage>},
    {{{PIX_FMT_NV21, PIX_FMT_BGRA}}, Decode<Bgra8888, imgbase::nv21ToBgraImage>},
    {{{PIX_FMT_BGR24, PIX_FMT_RGB565}}, ConvertPixels<Bgr, imgcore::LittleEndianBgr565>},
    {{{PIX_FMT_BGRA, PIX_FMT_BGR24}}, ConvertPixels<Bgra, Bgr>},
    {{{PIX_FMT_BGR24, PIX_FMT_BGRA}}, ConvertPixels<Bgr, Bgra>},
    {{{PIX_FMT_BGR24, PIX_FMT_RGBA}}, ConvertPixels<Bgr, Rgba, false>},
    {{{PIX_FMT_BGR24, PIX_FMT_RGB24}}, ConvertPixels<Bgr, Rgb>},
    {{{PIX_FMT_RGB24, PIX_FMT_BGR24}}, ConvertPixels<Rgb, Bgr>},
    {{{PIX_FMT_RGBA, PIX_FMT_BGR24}}, ConvertPixels<Rgba, Bgr>},
    {{{PIX_FMT_GRAY8, PIX_FMT_NV12}, {PIX_FMT_GRAY8, PIX_FMT_NV21}, {PIX_FMT_GRAY8, PIX_FMT_YUV420P}}, GrayToYuv420},
    {{{PIX_FMT_NV12, PIX_FMT_GRAY8}, {PIX_FMT_NV21, PIX_FMT_GRAY8}, {PIX_FMT_YUV420P, PIX_FMT_GRAY8}}, Yuv420ToGray},
    {{{PIX_FMT_NV12, PIX_FMT_YUV420P}, {PIX_FMT_NV21, PIX_FMT_YUV420P}}, Reorder420},
    {{{PIX_FMT_YUV420P, PIX_FMT_NV12}, {PIX_FMT_YUV420P, PIX_FMT_NV21}}, Reorder420},
    {{{PIX_FMT_NV21, PIX_FMT_NV12}, {PIX_FMT_NV12, PIX_FMT_NV21}}, Reorder420},
    {{{PIX_FMT_YUYV, PIX_FMT_GRAY8}}, PairsToGray<0>},
    {{{PIX_FMT_UYVY, PIX_FMT_GRAY8}}, PairsToGray<1>},
    {{{PIX_FMT_YUYV, PIX_FMT_BGR24}}, PairsToBgr<0>},
    {{{PIX_FMT_UYVY, PIX_FMT_BGR24}}, PairsToBgr<1>},
};

}  // namespace

// The rest of the file has internal linkage, so the conversions reach an engine through this call
// alone.
void AddColourOperations(ImageEngine& engine) { engine.cvt = kCvt; }

}  // namespace sdk_cv
