// Loops over arrays with one body for vectors of four floats and for the single values behind them.
#pragma once

#include <arm_neon.h>

#include <cmath>
#include <cstdint>
#include <type_traits>

namespace kernels {

// The same operations on one value and on four.
template <class V>
V All(float value) {
  if constexpr (std::is_same_v<V, float>)
    return value;
  else
    return vdupq_n_f32(value);
}
template <class V>
V Load(const float* from) {
  if constexpr (std::is_same_v<V, float>)
    return *from;
  else
    return vld1q_f32(from);
}
inline void Store(float* to, float value) { *to = value; }
inline void Store(float* to, float32x4_t value) { vst1q_f32(to, value); }
inline float Fma(float a, float b, float sum) { return std::fma(a, b, sum); }
inline float32x4_t Fma(float32x4_t a, float32x4_t b, float32x4_t sum) { return vfmaq_f32(sum, a, b); }
inline float Greater(float most, float x) { return x > most ? x : most; }
inline float32x4_t Greater(float32x4_t most, float32x4_t x) { return vbslq_f32(vcgtq_f32(x, most), x, most); }
inline float Abs(float x) { return std::abs(x); }
inline float32x4_t Abs(float32x4_t x) { return vabsq_f32(x); }
// Not-a-number stays so in a vector; as a single value it gives the bound.
inline float Max(float x, float bound) { return x > bound ? x : bound; }
inline float32x4_t Max(float32x4_t x, float bound) { return vmaxq_f32(x, vdupq_n_f32(bound)); }
inline float Min(float x, float bound) { return x < bound ? x : bound; }
inline float32x4_t Min(float32x4_t x, float bound) { return vminq_f32(x, vdupq_n_f32(bound)); }
template <class V>
V Leaky(V x, float slope) {
  return Fma(Min(x, 0), All<V>(slope), Max(x, 0));
}

// Calls body(load, store) for vectors of four, then for single values: load(p) and store(p, value) move p[i].
template <class Body>
void ForEach(uint64_t begin, uint64_t end, Body body) {
  uint64_t i = begin;
  for (; i + 4 <= end; i += 4)
    body([i](const float* p) { return vld1q_f32(p + i); },
         [i](float* p, float32x4_t value) { vst1q_f32(p + i, value); });
  for (; i < end; ++i) body([i](const float* p) { return p[i]; }, [i](float* p, float value) { p[i] = value; });
}

// out[i] = function(in[i]...), for one value or four. Four vectors are computed before one is stored: `out` may be an
// input, so the compiler cannot arrange that, and a core that issues in order would wait for every result.
template <class Function, class... Inputs>
void Map(uint64_t count, float* out, Function function, const Inputs*... in) {
  const auto load_four = [](const float* from) { return vld1q_f32(from); };  // for clang it is a macro
  uint64_t i = 0;
  for (; i + 16 <= count; i += 16) {
    float32x4_t results[4];
    for (int k = 0; k < 4; ++k) results[k] = function(load_four(in + i + 4 * k)...);
    for (int k = 0; k < 4; ++k) vst1q_f32(out + i + 4 * k, results[k]);
  }
  ForEach(i, count, [&](auto load, auto store) { store(out, function(load(in)...)); });
}

// out = alpha * value, or beta * out + alpha * value. value(load) gives one value or four.
template <class Value>
void Blend(uint64_t begin, uint64_t end, float* out, float alpha, float beta, Value value) {
  ForEach(begin, end, [&](auto load, auto store) {
    const auto r = value(load);
    using V = std::remove_const_t<decltype(r)>;
    const V product = All<V>(alpha) * r;
    store(out, beta == 0 ? product : Fma(All<V>(beta), load(out), product));
  });
}
inline void Blend(float r, float* out, float alpha, float beta) {
  *out = beta == 0 ? alpha * r : std::fma(beta, *out, alpha * r);
}

// Of each of `count` vectors only the first 1 to 3 lanes stay; the others become 0.
inline void ClearLanes(float* vectors, int64_t count, int64_t kept) {
  const uint32x4_t mask = {~0u, kept > 1 ? ~0u : 0, kept > 2 ? ~0u : 0, 0};
  const auto cleared = [mask](const float* at) {
    return vreinterpretq_f32_u32(vandq_u32(vreinterpretq_u32_f32(vld1q_f32(at)), mask));
  };
  for (; count >= 4; count -= 4, vectors += 16) {
    const float32x4_t four[] = {cleared(vectors), cleared(vectors + 4), cleared(vectors + 8), cleared(vectors + 12)};
    for (int i = 0; i < 4; ++i) vst1q_f32(vectors + 4 * i, four[i]);
  }
  for (; count > 0; --count, vectors += 4) vst1q_f32(vectors, cleared(vectors));
}

// Four sums over groups of four, one over the rest, then all together. term(sum, load) adds one value or four.
template <class Term>
float LaneSum(uint64_t count, Term term) {
  float32x4_t sums = vdupq_n_f32(0);
  float rest = 0;
  ForEach(0, count, [&](auto load, auto) {
    if constexpr (std::is_same_v<decltype(load(nullptr)), float>)
      rest = term(rest, load);
    else
      sums = term(sums, load);
  });
  return ((sums[0] + sums[1]) + sums[2]) + sums[3] + rest;
}

}  // namespace kernels
