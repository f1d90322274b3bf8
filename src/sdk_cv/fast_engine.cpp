// The fast engine: every function describes the images of a batch to an entry point of fastcv/, plane by plane.
#include "fastcv/colour.h"
#include "sdk_cv/engine.h"
#include "sdk_cv/planes.h"

namespace sdk_cv {
namespace {

namespace fc = QMT::fastcv;
using u8 = unsigned char;

// Describes a plane to the library by its size, layout and address; the pixels stay where they
// are, so the header is good only as long as the image. The casts are needed because a braced list
// does not allow a signed value to narrow silently into size_t.
fc::Mat Header(const Plane& plane) {
  return {plane.rows,     plane.cols,
          plane.channels, static_cast<size_t>(plane.element_size),
          plane.data,     static_cast<size_t>(plane.step)};
}

// Calls run(i) for every image of the batch until one fails.
template <class Run>
int ForImages(const IMat& in, Run run) {
  // Stays 0 for an empty batch, which therefore counts as a success.
  int status = 0;
  // The loop ends at the first status other than 0, and that status is returned. If the second of
  // three images fails, the first is already written and the third is untouched. Only the input is
  // counted, so the output needs at least as many images.
  for (int i = 0; i < in.Number() && status == 0; ++i) status = run(i);
  return status;
}

// The entry point is a template argument and not a parameter. Each conversion thus becomes a
// function of its own with the plain signature that the table below stores, and no object has to
// carry the choice.
template <fc::Status (*kEntry)(const fc::Mat& src, fc::Mat* dst)>
int Convert(const IMat& in, IMat& out) {
  return ForImages(in, [&](int i) {
    // The entry point wants a pointer, so the target header needs a name. It lives for one image
    // only: pixels written through it reach out, but a change to the header itself would be lost.
    fc::Mat dst = Header(WholeImage(out, i));
    return kEntry(Header(WholeImage(in, i)), &dst);
  });
}

// Each row gives the format pairs it serves, the converter and the text for a failure. The
// template arguments are element type and channels of the source, then of the target, and must
// agree with every pair in the row. Pairs share a row when the bytes move alike: RGB24 to BGRA and
// BGR24 to RGBA both swap the outer colours. Gray to colour can also be shared between the two
// orders. From colour to gray or YUV the order matters, since red and blue have different weights,
// so BGR sources must not be added to an RGB row.
constexpr EngineFunction<FormatPair> kCvt[] = {
    {{{PIX_FMT_GRAY8, PIX_FMT_RGB24}, {PIX_FMT_GRAY8, PIX_FMT_BGR24}},
     Convert<fc::GRAY2BGRImage<u8, 1, u8, 3>>,
     "cvt fail from gray to bgr or rgb"},
    {{{PIX_FMT_GRAY8, PIX_FMT_RGBA}, {PIX_FMT_GRAY8, PIX_FMT_BGRA}},
     Convert<fc::GRAY2BGRImage<u8, 1, u8, 4>>,
     "cvt fail from gray to bgra or rgba"},
    {{{PIX_FMT_BGR24, PIX_FMT_GRAY8}}, Convert<fc::BGR2GRAYImage<u8, 3, u8, 1>>, "cvt fail from bgr24 to gray"},
    {{{PIX_FMT_BGRA, PIX_FMT_GRAY8}}, Convert<fc::BGR2GRAYImage<u8, 4, u8, 1>>, "cvt fail from bgra to gray"},
    {{{PIX_FMT_RGB24, PIX_FMT_BGR24}, {PIX_FMT_BGR24, PIX_FMT_RGB24}},
     Convert<fc::BGR2RGBImage<u8, 3, u8, 3>>,
     "cvt fail bgr24 <-> rgb24"},
    {{{PIX_FMT_RGB24, PIX_FMT_BGRA}, {PIX_FMT_BGR24, PIX_FMT_RGBA}},
     Convert<fc::BGR2RGBImage<u8, 3, u8, 4>>,
     "cvt fail from bgr24 to rgba or rgb24 to bgra"},
    {{{PIX_FMT_RGBA, PIX_FMT_BGR24}, {PIX_FMT_BGRA, PIX_FMT_RGB24}},
     Convert<fc::BGR2RGBImage<u8, 4, u8, 3>>,
     "cvt fail from bgra to rgb24 or rgba to bgr24"},
    {{{PIX_FMT_RGBA, PIX_FMT_BGRA}, {PIX_FMT_BGRA, PIX_FMT_RGBA}},
     Convert<fc::BGR2RGBImage<u8, 4, u8, 4>>,
     "cvt fail from bgra to rgba or rgba to bgra"},
    {{{PIX_FMT_BGR24, PIX_FMT_NV12}}, Convert<fc::BGR2NV12Image<u8, 3, u8, 1>>, "cvt fail from bgr to nv12"},
    {{{PIX_FMT_BGRA, PIX_FMT_NV12}}, Convert<fc::BGR2NV12Image<u8, 4, u8, 1>>, "cvt fail from bgra to nv12"},
    {{{PIX_FMT_BGR24, PIX_FMT_NV21}}, Convert<fc::BGR2NV21Image<u8, 3, u8, 1>>, "cvt fail from bgr to nv21"},
    {{{PIX_FMT_BGRA, PIX_FMT_NV21}}, Convert<fc::BGR2NV21Image<u8, 4, u8, 1>>, "cvt fail from bgra to nv21"},
    {{{PIX_FMT_BGR24, PIX_FMT_YUV420P}}, Convert<fc::BGR2I420Image<u8, 3, u8, 1>>, "cvt fail from bgr to yuv420p"},
    {{{PIX_FMT_BGRA, PIX_FMT_YUV420P}}, Convert<fc::BGR2I420Image<u8, 4, u8, 1>>, "cvt fail from bgra to yuv420p"},
    {{{PIX_FMT_RGB24, PIX_FMT_RGBA}, {PIX_FMT_BGR24, PIX_FMT_BGRA}},
     Convert<fc::BGR2BGRAImage<u8, 3, u8, 4>>,
     "cvt fail from bgr to bgra or rgb to rgba"},
    {{{PIX_FMT_RGB24, PIX_FMT_NV12}}, Convert<fc::RGB2NV12Image<u8, 3, u8, 1>>, "cvt fail from rgb to nv12"},
    {{{PIX_FMT_RGBA, PIX_FMT_NV12}}, Convert<fc::RGB2NV12Image<u8, 4, u8, 1>>, "cvt fail from rgba to nv12"},
    {{{PIX_FMT_RGB24, PIX_FMT_NV21}}, Convert<fc::RGB2NV21Image<u8, 3, u8, 1>>, "cvt fail from rgb to nv21"},
    {{{PIX_FMT_RGBA, PIX_FMT_NV21}}, Convert<fc::RGB2NV21Image<u8, 4, u8, 1>>, "cvt fail from rgba to nv21"},
    {{{PIX_FMT_RGB24, PIX_FMT_YUV420P}}, Convert<fc::RGB2I420Image<u8, 3, u8, 1>>, "cvt fail from rgb to yuv420p"},
    {{{PIX_FMT_RGBA, PIX_FMT_YUV420P}}, Convert<fc::RGB2I420Image<u8, 4, u8, 1>>, "cvt fail from rgba to yuv420p"},
    {{{PIX_FMT_RGBA, PIX_FMT_RGB24}, {PIX_FMT_BGRA, PIX_FMT_BGR24}},
     Convert<fc::BGRA2BGRImage<u8, 4, u8, 3>>,
     "cvt fail from bgra to bgr or rgba to rgb"},
    {{{PIX_FMT_NV12, PIX_FMT_BGR24}}, Convert<fc::NV122BGRImage<u8, 1, u8, 3>>, "cvt fail from nv12 to bgr"},
    {{{PIX_FMT_NV12, PIX_FMT_BGRA}}, Convert<fc::NV122BGRImage<u8, 1, u8, 4>>, "cvt fail from nv12 to bgra"},
    {{{PIX_FMT_NV12, PIX_FMT_RGB24}}, Convert<fc::NV122RGBImage<u8, 1, u8, 3>>, "cvt fail from nv12 to rgb"},
    {{{PIX_FMT_NV12, PIX_FMT_RGBA}}, Convert<fc::NV122RGBImage<u8, 1, u8, 4>>, "cvt fail from nv12 to rgba"},
    {{{PIX_FMT_NV21, PIX_FMT_BGR24}}, Convert<fc::NV212BGRImage<u8, 1, u8, 3>>, "cvt fail from nv21 to bgr"},
    {{{PIX_FMT_NV21, PIX_FMT_BGRA}}, Convert<fc::NV212BGRImage<u8, 1, u8, 4>>, "cvt fail from nv21 to bgra"},
    {{{PIX_FMT_NV21, PIX_FMT_RGB24}}, Convert<fc::NV212RGBImage<u8, 1, u8, 3>>, "cvt fail from nv21 to rgb"},
    {{{PIX_FMT_NV21, PIX_FMT_RGBA}}, Convert<fc::NV212RGBImage<u8, 1, u8, 4>>, "cvt fail from nv21 to rgba"},
    {{{PIX_FMT_YUV420P, PIX_FMT_BGR24}}, Convert<fc::I4202BGRImage<u8, 1, u8, 3>>, "cvt fail from yuv420p to bgr"},
    {{{PIX_FMT_YUV420P, PIX_FMT_BGRA}}, Convert<fc::I4202BGRImage<u8, 1, u8, 4>>, "cvt fail from yuv420p to bgra"},
    {{{PIX_FMT_YUV420P, PIX_FMT_RGB24}}, Convert<fc::I4202RGBImage<u8, 1, u8, 3>>, "cvt fail from yuv420p to rgb"},
    {{{PIX_FMT_YUV420P, PIX_FMT_RGBA}}, Convert<fc::I4202RGBImage<u8, 1, u8, 4>>, "cvt fail from yuv420p to rgba"},
    {{{PIX_FMT_RGB24, PIX_FMT_ARGB}, {PIX_FMT_BGR24, PIX_FMT_ABGR}},
     Convert<fc::BGR2ABGRImage<u8, 3, u8, 4>>,
     "cvt fail from bgr24 to abgr or rgb24 to argb"},
    {{{PIX_FMT_ARGB, PIX_FMT_RGB24}, {PIX_FMT_ABGR, PIX_FMT_BGR24}},
     Convert<fc::BGR2ABGRImage<u8, 4, u8, 3>>,
     "cvt fail from abgr to bgr24  or argb to rgb24"},
    {{{PIX_FMT_RGB565, PIX_FMT_BGR24}}, Convert<fc::RGB5652BGRImage<u8, 2, u8, 3>>, "cvt fail from rgb565 to bgr"},
    {{{PIX_FMT_RGB565, PIX_FMT_GRAY8}}, Convert<fc::RGB5652GRAYImage<u8, 2, u8, 1>>, "cvt fail from rgb565 to gray8"},
    {{{PIX_FMT_ABGR, PIX_FMT_GRAY8}}, Convert<fc::ABGR2GRAYImage<u8, 4, u8, 1>>, "cvt fail from abgr to gray8"},
    {{{PIX_FMT_GRAY8, PIX_FMT_ABGR}}, Convert<fc::ABGR2GRAYImage<u8, 1, u8, 4>>, "cvt fail from gray8 to abgr"},
};

}  // namespace

// Gives out the one description of this engine. The reference stays valid until the program ends,
// so callers can keep it and must not free it.
const ImageEngine& FastcvCpuEngine() {
  // Built on the first call, and the language makes sure that this happens once even if several
  // threads arrive together. Only the name, the devices and the conversion table are set here;
  // other members keep their defaults. Designated initialisers must follow the order in which the
  // members are declared.
  static const ImageEngine engine{
      .name = "fastcv_cpu", .support_devices = {DEV_CPU, DEV_CVFLOW, DEV_NNIE}, .cvt = kCvt};
  return engine;
}
}  // namespace sdk_cv
