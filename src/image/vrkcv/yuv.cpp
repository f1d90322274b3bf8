// The entry points of the YUV 4:2:0 conversions: where the planes lie, and what is wrong with the arguments.
#include <cstdlib>
#include <cstring>

#include "base/vrk_log.h"
#include "image/vrkcv/colour.h"
#include "image/vrkcv/yuv_rows.h"

namespace vrk::cv::arm {
namespace {

using u8 = unsigned char;

// These texts are only printed. The tests are the ones passed to Report::Check, and editing one
// does not change the other.
constexpr char kBufferText[] = "Error in (height > 0 && width > 0 && inWidthStride >= width && outWidthStride > 0)";
constexpr char kPlanesText[] =
    "Error in (height > 0 && width > 0 && inWidthStride >= width && outUVStride > 0 && outYStride > 0)";
constexpr char kDecodeText[] =
    "Error in (height > 0 && width > 0 && inYStride >= width && inUVStride >= width && outWidthStride >= 3 * width)";

// Some entry points report bad arguments under the name of a source file. None converts with them.
struct Report {
  const char* file;
  const char* size_text;
  // The default argument is evaluated where the Report is built, so this is the line of the entry
  // point's definition below and not of the constructor.
  int line;

  constexpr Report(const char* file, const char* size_text, int line = __builtin_LINE())
      : file(file), size_text(size_text), line(line) {}

  // Logs up to two messages, one for each test that failed. Nothing is returned, so the caller
  // cannot learn the outcome from it.
  void Check(bool sizes_fit, bool has_buffers) const {
    if (!file || LogThreshold() > kLogError) return;
    if (!sizes_fit) Write(size_text);
    if (!has_buffers) Write("Buffer pointer is NULL!");
  }

 private:
  void Write(const char* text) const {
    LogMessage message("[VRK3CV]", kLogError, file, line);
    message.Append(text, std::strlen(text));
    message.Flush();
  }
};
// Check returns at the null file name, before the null text could be used.
constexpr Report kSilent(nullptr, nullptr);

// Whether rows of so many bytes fit the stride, which can be negative.
bool Holds(int stride, int64_t bytes) { return std::abs(int64_t{stride}) >= bytes; }

// What follows luma: U then V, V then U, or one plane of interleaved pairs.
enum class Layout { kI420, kYv12, kPairs };

// Finds the planes in one block of memory that holds luma and then chroma, without owning it. Byte
// is deduced from the pointer: const for decoding, plain for encoding.
template <class Byte>
struct Buffer {
  Byte *y, *u, *v;
  int chroma_stride;

  // For height 4 and stride 8 luma takes 32 bytes and each chroma plane 8, in 2 rows of 4. I420 so
  // puts u at 32 and v at 40, YV12 swaps them, and both have a chroma stride of 4. Pairs start at
  // 32 for both u and v, with the full stride of 8.
  Buffer(Layout layout, int height, int stride, Byte* data) : y(data) {
    // The product is made in ptrdiff_t, as it can exceed an int. A quarter of it is half the rows
    // at half the stride, which is exact when height and stride are even.
    const ptrdiff_t luma = ptrdiff_t{height} * stride;
    u = data + luma + (layout == Layout::kYv12 ? luma / 4 : 0);
    v = data + luma + (layout == Layout::kI420 ? luma / 4 : 0);
    chroma_stride = layout == Layout::kPairs ? stride : stride >> 1;
  }
};

// One block in, interleaved pixels out. The layout has to suit the kernel, because the kernel is
// given only pointers and strides and is not told in which order the planes lie.
void DecodeBuffer(Layout layout, DecodeKernel* kernel, int channels, const Report& report, int height, int width,
                  int in_stride, const u8* in, int out_stride, u8* out) {
  report.Check(height > 0 && width > 0 && in_stride >= width && out_stride >= int64_t{3} * width, in && out);
  // These tests decide, whatever was reported. Holds ignores the sign of a stride, so a negative
  // one that Check reports passes here, and the signs of height and width are left to the kernel.
  if (!in || !out || !Holds(in_stride, width) || !Holds(out_stride, int64_t{channels} * width)) return;
  const Buffer yuv(layout, height, in_stride, in);
  // For pairs u and v are the same pointer; which of the two bytes is U is up to the kernel.
  kernel(height, width, in_stride, yuv.y, yuv.chroma_stride, yuv.u, yuv.chroma_stride, yuv.v, out_stride, out);
}

// The reverse of DecodeBuffer: the block with the planes is now the output, so they are worked out
// from out_stride.
void EncodeBuffer(Layout layout, EncodeKernel* kernel, int channels, const Report& report, int height, int width,
                  int in_stride, const u8* in, int out_stride, u8* out) {
  report.Check(height > 0 && width > 0 && in_stride >= width && out_stride > 0, in && out);
  // The input needs `channels` bytes per pixel here but only one in the report. At width 640 and 3
  // channels, a stride of 1000 returns without a message.
  if (!in || !out || !Holds(in_stride, int64_t{channels} * width) || !Holds(out_stride, width)) return;
  const Buffer yuv(layout, height, out_stride, out);
  kernel(height, width, in_stride, in, out_stride, yuv.y, yuv.chroma_stride, yuv.u, yuv.chroma_stride, yuv.v);
}

// Luma and chroma come with their own pointers and strides, so they need not be neighbours in
// memory.
void DecodePairs(DecodeKernel* kernel, int channels, const Report& report, int height, int width, int y_stride,
                 const u8* y, int uv_stride, const u8* uv, int out_stride, u8* out) {
  report.Check(height > 0 && width > 0 && y_stride >= width && uv_stride >= width && out_stride >= int64_t{3} * width,
               y && uv && out);
  // A chroma row has width / 2 pairs of 2 bytes, so it needs as many bytes as a luma row.
  if (!y || !uv || !out || !Holds(y_stride, width) || !Holds(uv_stride, width)) return;
  if (!Holds(out_stride, int64_t{channels} * width)) return;
  // The pairs go in as both u and v, just as Buffer gives them, so one kernel serves both kinds of
  // entry point.
  kernel(height, width, y_stride, y, uv_stride, uv, uv_stride, uv, out_stride, out);
}

void EncodePairs(EncodeKernel* kernel, int channels, const Report& report, int height, int width, int in_stride,
                 const u8* in, int y_stride, u8* y, int uv_stride, u8* uv) {
  report.Check(height > 0 && width > 0 && in_stride >= width && uv_stride > 0 && y_stride > 0, in && y && uv);
  if (!in || !y || !uv || !Holds(in_stride, int64_t{channels} * width)) return;
  // The report asks only for positive output strides; here they must also hold a row.
  if (!Holds(y_stride, width) || !Holds(uv_stride, width)) return;
  // The last plane is null here, while EncodeBuffer passes the pairs a second time. The same
  // kernels serve both, so a kernel for pairs must write through the first chroma pointer alone.
  kernel(height, width, in_stride, in, y_stride, y, uv_stride, uv, 0, nullptr);
}

// U and V rows take one byte for two pixels: 320 at width 640. Failures are not logged.
bool HoldPlanes(int width, int y_stride, const u8* y, int u_stride, const u8* u, int v_stride, const u8* v) {
  return y && u && v && Holds(y_stride, width) && Holds(u_stride, width / 2) && Holds(v_stride, width / 2);
}

}  // namespace

// Defines one entry point and instantiates it for bytes. `channels` reaches the body as ncOut;
// ncIn is 1 and not read. The template body is in this source, so a new conversion needs its own
// line in the list below to be linked.
#define DECODE_BUFFER(name, layout, kernel, channels, report)                                                   \
  template <class T, int ncIn, int ncOut>                                                                       \
  void name(int height, int width, int inWidthStride, const T* in, int outWidthStride, T* out) {                \
    DecodeBuffer(Layout::layout, kernel, ncOut, report, height, width, inWidthStride, in, outWidthStride, out); \
  }                                                                                                             \
  template void name<u8, 1, channels>(int, int, int, const u8*, int, u8*);
// In this direction ncIn is the channel count, and ncOut is the 1 that is not read.
#define ENCODE_BUFFER(name, layout, kernel, channels, report)                                                  \
  template <class T, int ncIn, int ncOut>                                                                      \
  void name(int height, int width, int inWidthStride, const T* in, int outWidthStride, T* out) {               \
    EncodeBuffer(Layout::layout, kernel, ncIn, report, height, width, inWidthStride, in, outWidthStride, out); \
  }                                                                                                            \
  template void name<u8, channels, 1>(int, int, int, const u8*, int, u8*);
// Shares its names with DECODE_BUFFER; the extra pointer and stride make it an overload.
#define DECODE_PAIRS(name, kernel, channels, report)                                                               \
  template <class T, int ncIn, int ncOut>                                                                          \
  void name(int height, int width, int inYStride, const T* inY, int inUVStride, const T* inUV, int outWidthStride, \
            T* out) {                                                                                              \
    DecodePairs(kernel, ncOut, report, height, width, inYStride, inY, inUVStride, inUV, outWidthStride, out);      \
  }                                                                                                                \
  template void name<u8, 1, channels>(int, int, int, const u8*, int, const u8*, int, u8*);
#define ENCODE_PAIRS(name, kernel, channels, report)                                                           \
  template <class T, int ncIn, int ncOut>                                                                      \
  void name(int height, int width, int inWidthStride, const T* in, int outYStride, T* outY, int outUVStride,   \
            T* outUV) {                                                                                        \
    EncodePairs(kernel, ncIn, report, height, width, inWidthStride, in, outYStride, outY, outUVStride, outUV); \
  }                                                                                                            \
  template void name<u8, channels, 1>(int, int, int, const u8*, int, u8*, int, u8*);
// Has no Report, so bad arguments return in silence. U and V may have different strides.
#define DECODE_PLANES(name, kernel, channels)                                                               \
  template <class T, int ncIn, int ncOut>                                                                   \
  void name(int height, int width, int inYStride, const T* inY, int inUStride, const T* inU, int inVStride, \
            const T* inV, int outWidthStride, T* out) {                                                     \
    if (!out || !Holds(outWidthStride, int64_t{ncOut} * width)) return;                                     \
    if (!HoldPlanes(width, inYStride, inY, inUStride, inU, inVStride, inV)) return;                         \
    kernel(height, width, inYStride, inY, inUStride, inU, inVStride, inV, outWidthStride, out);             \
  }                                                                                                         \
  template void name<u8, 1, channels>(int, int, int, const u8*, int, const u8*, int, const u8*, int, u8*);
// The kernel runs only if the input and all three output planes pass their tests.
#define ENCODE_PLANES(name, kernel, channels)                                                                        \
  template <class T, int ncIn, int ncOut>                                                                            \
  void name(int height, int width, int inWidthStride, const T* in, int outYStride, T* outY, int outUStride, T* outU, \
            int outVStride, T* outV) {                                                                               \
    if (!in || !Holds(inWidthStride, int64_t{ncIn} * width)) return;                                                 \
    if (!HoldPlanes(width, outYStride, outY, outUStride, outU, outVStride, outV)) return;                            \
    kernel(height, width, inWidthStride, in, outYStride, outY, outUStride, outU, outVStride, outV);                  \
  }                                                                                                                  \
  template void name<u8, channels, 1>(int, int, int, const u8*, int, u8*, int, u8*, int, u8*);

// Each line ties a name to a kernel and a channel count, and to a layout where the planes share a
// block. These must agree, as nothing compares them: a 4-channel kernel listed with 3 would let
// rows that are too short through the tests. The name in a Report may differ from the function's:
// NV122BGR logs as bgr2nv12.
DECODE_BUFFER(I4202BGR, kI420, i4202bgrRows, 3, kSilent)
DECODE_BUFFER(I4202BGRA, kI420, i4202bgraRows, 4, kSilent)
DECODE_BUFFER(I4202RGB, kI420, i4202rgbRows, 3, kSilent)
DECODE_BUFFER(I4202RGBA, kI420, i4202rgbaRows, 4, kSilent)
DECODE_BUFFER(YV122BGR, kYv12, yv122bgrRows, 3, kSilent)
DECODE_BUFFER(YV122BGRA, kYv12, yv122bgraRows, 4, kSilent)
DECODE_BUFFER(YV122RGB, kYv12, yv122rgbRows, 3, kSilent)
DECODE_BUFFER(YV122RGBA, kYv12, yv122rgbaRows, 4, kSilent)
DECODE_BUFFER(NV122BGR, kPairs, nv122bgrRows, 3, Report("bgr2nv12", kBufferText))
DECODE_BUFFER(NV122BGRA, kPairs, nv122bgraRows, 4, kSilent)
DECODE_BUFFER(NV122RGB, kPairs, nv122rgbRows, 3, Report("rgb2nv12", kBufferText))
DECODE_BUFFER(NV122RGBA, kPairs, nv122rgbaRows, 4, kSilent)
DECODE_BUFFER(NV212BGR, kPairs, nv212bgrRows, 3, Report("bgr2nv21", kBufferText))
DECODE_BUFFER(NV212BGRA, kPairs, nv212bgraRows, 4, kSilent)
DECODE_BUFFER(NV212RGB, kPairs, nv212rgbRows, 3, kSilent)
DECODE_BUFFER(NV212RGBA, kPairs, nv212rgbaRows, 4, kSilent)

ENCODE_BUFFER(BGR2I420, kI420, bgr2i420Rows, 3, kSilent)
ENCODE_BUFFER(BGRA2I420, kI420, bgra2i420Rows, 4, kSilent)
ENCODE_BUFFER(RGB2I420, kI420, rgb2i420Rows, 3, kSilent)
ENCODE_BUFFER(RGBA2I420, kI420, rgba2i420Rows, 4, kSilent)
ENCODE_BUFFER(BGR2YV12, kYv12, bgr2yv12Rows, 3, kSilent)
ENCODE_BUFFER(BGRA2YV12, kYv12, bgra2yv12Rows, 4, kSilent)
ENCODE_BUFFER(RGB2YV12, kYv12, rgb2yv12Rows, 3, kSilent)
ENCODE_BUFFER(RGBA2YV12, kYv12, rgba2yv12Rows, 4, kSilent)
ENCODE_BUFFER(BGR2NV12, kPairs, bgr2nv12Rows, 3, Report("bgr2nv12", kBufferText))
ENCODE_BUFFER(BGRA2NV12, kPairs, bgra2nv12Rows, 4, Report("bgr2nv12", kPlanesText))
ENCODE_BUFFER(RGB2NV12, kPairs, rgb2nv12Rows, 3, kSilent)
ENCODE_BUFFER(RGBA2NV12, kPairs, rgba2nv12Rows, 4, kSilent)
ENCODE_BUFFER(BGR2NV21, kPairs, bgr2nv21Rows, 3, Report("bgr2nv21", kBufferText))
ENCODE_BUFFER(BGRA2NV21, kPairs, bgra2nv21Rows, 4, Report("bgr2nv21", kBufferText))
ENCODE_BUFFER(RGB2NV21, kPairs, rgb2nv21Rows, 3, Report("rgb2nv21", kBufferText))
ENCODE_BUFFER(RGBA2NV21, kPairs, rgba2nv21Rows, 4, kSilent)

DECODE_PAIRS(NV122BGR, nv122bgrRows, 3, Report("bgr2nv12", kDecodeText))
DECODE_PAIRS(NV122BGRA, nv122bgraRows, 4, kSilent)
DECODE_PAIRS(NV122RGB, nv122rgbRows, 3, Report("rgb2nv12", kDecodeText))
DECODE_PAIRS(NV122RGBA, nv122rgbaRows, 4, kSilent)
DECODE_PAIRS(NV212BGR, nv212bgrRows, 3, Report("bgr2nv21", kDecodeText))
DECODE_PAIRS(NV212BGRA, nv212bgraRows, 4, kSilent)
DECODE_PAIRS(NV212RGB, nv212rgbRows, 3, kSilent)
DECODE_PAIRS(NV212RGBA, nv212rgbaRows, 4, kSilent)
ENCODE_PAIRS(BGR2NV12, bgr2nv12Rows, 3, Report("bgr2nv12", kPlanesText))
ENCODE_PAIRS(BGRA2NV12, bgra2nv12Rows, 4, Report("bgr2nv12", kPlanesText))
ENCODE_PAIRS(RGB2NV12, rgb2nv12Rows, 3, kSilent)
ENCODE_PAIRS(RGBA2NV12, rgba2nv12Rows, 4, kSilent)
ENCODE_PAIRS(BGR2NV21, bgr2nv21Rows, 3, Report("bgr2nv21", kPlanesText))
ENCODE_PAIRS(BGRA2NV21, bgra2nv21Rows, 4, Report("bgr2nv21", kPlanesText))
ENCODE_PAIRS(RGB2NV21, rgb2nv21Rows, 3, kSilent)
ENCODE_PAIRS(RGBA2NV21, rgba2nv21Rows, 4, kSilent)

DECODE_PLANES(I4202BGR, i4202bgrRows, 3)
DECODE_PLANES(I4202BGRA, i4202bgraRows, 4)
DECODE_PLANES(I4202RGB, i4202rgbRows, 3)
DECODE_PLANES(I4202RGBA, i4202rgbaRows, 4)
ENCODE_PLANES(BGR2I420, bgr2i420Rows, 3)
ENCODE_PLANES(BGRA2I420, bgra2i420Rows, 4)
ENCODE_PLANES(RGB2I420, rgb2i420Rows, 3)
ENCODE_PLANES(RGBA2I420, rgba2i420Rows, 4)

}  // namespace vrk::cv::arm
