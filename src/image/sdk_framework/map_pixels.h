// One operation for every pixel of a view.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>

#include "base/check.h"
#include "image/sdk_framework/image_view.h"

namespace imgbase {

// Calls run(from, to, count) for pixels that lie one behind the other. Aligned views of equal pitch with small gaps are
// one array, gaps included; otherwise each row is one, which the log tells. `src` may be `dst`.
template <class S, class D, class Run>
void MapRuns(const CImageRef<S>& src, CImageRef<D>& dst, Run run, bool log_reasons = true) {
  base::Check(src.Width() == dst.Width() && src.Height() == dst.Height(),
              "src.Width()==dst.Width() && src.Height()==dst.Height()");
  base::Check(src.Height() > 0, "r < height && r>=0");
  const auto aligned = [](const void* data) { return reinterpret_cast<uintptr_t>(data) % 16 == 0; };
  const int width = src.Width(), pitch = src._stride / int{sizeof(S)};
  const int equal = src._stride == pitch * int{sizeof(S)} && dst._stride == pitch * int{sizeof(D)};
  const int small_gaps = pitch >= width && pitch - width <= 10;
  const int src_aligned = aligned(src.data), dst_aligned = aligned(dst.data);
  if (equal && small_gaps && src_aligned && dst_aligned)
    return run(src.data, dst.data, ptrdiff_t{pitch} * src.Height());

  char reasons[80] = "deal_as_array=FALSE\n";
  if (log_reasons) {
    std::snprintf(reasons, sizeof reasons, "deal_as_array=FALSE(%d,%d,%d,%d)\n", equal, small_gaps, src_aligned,
                  dst_aligned);
  }
  base::Trace(reasons);
  for (int r = 0; r < src.Height(); ++r) run(src.Row(r), dst.Row(r), width);
}

template <class S, class D, class Map>
void MapPixels(const CImageRef<S>& src, CImageRef<D>& dst, Map map, bool log_reasons = true) {
  const auto run = [&](const S* from, D* to, ptrdiff_t count) {
    for (ptrdiff_t i = 0; i < count; ++i) to[i] = map(from[i]);
  };
  MapRuns(src, dst, run, log_reasons);
}

// Every p becomes *c - p, modulo 256.
inline void subtractFromScalar(CImageRef<uint8_t>& image, const uint8_t* c) {
  MapPixels(
      image, image, [c = *c](uint8_t p) { return static_cast<uint8_t>(c - p); }, false);
}

}  // namespace imgbase
