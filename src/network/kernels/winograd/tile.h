// The transforms of one tile, on four channels (or four tiles) at once.
#pragma once

#include <arm_neon.h>

#include <utility>

#include "network/kernels/winograd/family.h"

namespace kernels::winograd {

// How sums are formed. kInOrder: their terms one after another, each in one fused step. kPaired: what the points p and
// -p have in common is computed once; that takes fewer steps and gives other last bits.
enum class Sums { kInOrder, kPaired };

// For functions that are written out again and again: every call is inlined, and sanitizers stay out of the arithmetic.
#define CVFACE_UNROLLED __attribute__((always_inline, no_sanitize("address", "undefined")))

// A sum that grows by factors which the compiler knows.
struct Chain {
  float32x4_t sum{};
  bool empty = true;

  CVFACE_UNROLLED inline void Add(float factor, float32x4_t x) {
    const float size = factor < 0 ? -factor : factor;
    if (size == 0) return;
    if (empty) {
      sum = size == 1 ? x : vmulq_n_f32(x, size);
      if (factor < 0) sum = vnegq_f32(sum);
    } else if (size == 1) {
      sum = factor < 0 ? vsubq_f32(sum, x) : vaddq_f32(sum, x);
    } else {
      sum = factor < 0 ? vfmsq_n_f32(sum, x, size) : vfmaq_n_f32(sum, x, size);
    }
    empty = false;
  }
};

// body(0), body(1) ... with numbers that are constants.
template <int kCount, class Body>
CVFACE_UNROLLED inline void Unroll(Body body) {
  [&]<int... i>(std::integer_sequence<int, i...>) CVFACE_UNROLLED { (body(std::integral_constant<int, i>()), ...); }
  (std::make_integer_sequence<int, kCount>());
}

// body(0), body(1) ... as a loop, or written out, which keeps a small tile in registers.
template <bool kWrittenOut, class Body>
CVFACE_UNROLLED inline void Repeat(int count, Body body) {
  if constexpr (kWrittenOut) {
#pragma GCC unroll 8
    for (int i = 0; i < count; ++i) body(i);
  } else {
#pragma GCC unroll 1
    for (int i = 0; i < count; ++i) body(i);
  }
}

// Is there a point -p behind point p?
template <class F>
constexpr bool IsPair(int point) {
  return point % 2 == 1 && point + 1 < F::n - 1;
}

// out(i, row i of BT times x)
template <class F, Sums kSums, class Out>
CVFACE_UNROLLED inline void TimesBt(const float32x4_t* x, Out out) {
  constexpr auto& bt = F::kBt;
  // With an odd number of finite points the rows of p and -p differ only in the signs of the odd terms.
  constexpr bool paired = kSums == Sums::kPaired && F::n % 2 == 0;
  Unroll<F::n>([&](auto i) CVFACE_UNROLLED {
    if constexpr (paired && i % 2 == 0 && IsPair<F>(i - 1)) return;
    Chain even, odd;
    Unroll<F::n>([&](auto step) CVFACE_UNROLLED {
      constexpr int k = paired ? F::n - 1 - step : step;  // the last factor of a row is 1: a cheap start
      (paired && IsPair<F>(i) && k % 2 ? odd : even).Add(bt[i][k], x[k]);
    });
    if constexpr (paired && IsPair<F>(i)) {
      out(i, vaddq_f32(even.sum, odd.sum));
      out(i + 1, vsubq_f32(even.sum, odd.sum));
    } else {
      out(i, even.sum);
    }
  });
}

// out(i, start + row i of AT times x); without a start if it is null
template <class F, Sums kSums, class Out>
CVFACE_UNROLLED inline void TimesAt(const float32x4_t* x, const float32x4_t* start, Out out) {
  constexpr auto& at = F::kAt;
  Unroll<F::m>([&](auto i) CVFACE_UNROLLED {
    Chain chain;
    if (start) chain.Add(1, *start);
    Unroll<F::n>([&](auto k) CVFACE_UNROLLED {
      if constexpr (kSums == Sums::kPaired && IsPair<F>(k))
        chain.Add(at[i][k], at[i][k] == at[i][k + 1] ? vaddq_f32(x[k], x[k + 1]) : vsubq_f32(x[k], x[k + 1]));
      else if constexpr (!(kSums == Sums::kPaired && k > 0 && IsPair<F>(k - 1)))
        chain.Add(at[i][k], x[k]);
    });
    out(i, chain.sum);
  });
}

// BT * d * B for up to kTiles tiles side by side, which share the columns where they overlap: in(column, x) loads a
// column of d, out(tile, row, column, value) takes the results.
template <class F, Sums kSums, int kTiles, bool kWrittenOut = false, class In, class Out>
CVFACE_UNROLLED inline void TransformInput(int tiles, In in, Out out) {
  constexpr int kWidth = F::m * F::step, kOverlap = F::n - kWidth;
  float32x4_t columns[F::n][kTiles * kWidth + kOverlap];
  Repeat<kWrittenOut>(tiles * kWidth + kOverlap, [&](int j) CVFACE_UNROLLED {
    float32x4_t x[F::n];
    in(j, x);
    TimesBt<F, kSums>(x, [&](int i, float32x4_t value) CVFACE_UNROLLED { columns[i][j] = value; });
  });
#pragma GCC unroll 1
  for (int tile = 0; tile < tiles; ++tile)
    Repeat<kWrittenOut>(F::n, [&](int i) CVFACE_UNROLLED {
      TimesBt<F, kSums>(columns[i] + tile * kWidth,
                        [&](int j, float32x4_t value) CVFACE_UNROLLED { out(tile, i, j, value); });
    });
}

// AT * p * A + bias: in(column, x) loads a column of p, out(row, column, value) takes the results. The bias begins or
// ends each sum.
template <class F, Sums kSums, bool kBiasFirst, bool kWrittenOut = false, class In, class Out>
CVFACE_UNROLLED inline void TransformOutput(In in, float32x4_t bias, Out out) {
  float32x4_t columns[F::m][F::n];
  Repeat<kWrittenOut>(F::n, [&](int j) CVFACE_UNROLLED {
    float32x4_t x[F::n];
    in(j, x);
    TimesAt<F, kSums>(x, nullptr, [&](int i, float32x4_t v) CVFACE_UNROLLED { columns[i][j] = v; });
  });
  Repeat<kWrittenOut>(F::m, [&](int i) CVFACE_UNROLLED {
    TimesAt<F, kSums>(columns[i], kBiasFirst ? &bias : nullptr,
                      [&](int j, float32x4_t v) CVFACE_UNROLLED { out(i, j, kBiasFirst ? v : vaddq_f32(v, bias)); });
  });
}

}  // namespace kernels::winograd
