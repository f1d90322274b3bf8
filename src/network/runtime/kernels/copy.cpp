/*
 * Moves data between dense N, C, H, W arrays and tensors that hold floats or codes, plain or
 * blocked. Each direction first looks at what the dense side holds, then picks a plain copy, a
 * change of layout, or a conversion by the tensor's scale and minimum. CopyKernel builds on both,
 * and goes through dense floats in its scratch when neither tensor is in that form already.
 */
#include "network/runtime/kernels/copy.h"

#include <cmath>
#include <cstring>

#include "network/runtime/kernels/layout.h"

namespace vrk {
namespace {

// Calls visit(index in plain order, index in blocks of eight channels, whether it is a padding lane).
template <class Visit>
void VisitBlocked8(const Dims& dims, Visit visit) {
  // With 3 channels of 2 pixels, blocked indices 0 to 2 are plain 0, 2 and 4, 3 to 7 are padding,
  // and 8 is plain 1. For padding lanes the plain index lies past the image's own channels, so
  // visitors must not use it.
  const auto [n, c, h, w] = dims;
  int64_t plain = 0, blocked = 0;
  for (int64_t image = 0; image < n; ++image, plain += c * h * w)
    for (int64_t first = 0; first < c; first += 8)
      for (int64_t pixel = 0; pixel < h * w; ++pixel)
        for (int64_t channel = first; channel < first + 8; ++channel)
          visit(plain + channel * h * w + pixel, blocked++, channel >= c);
}

}  // namespace

int CopyToTensor(const void* dense, Element element, const RuntimeTensor& tensor) {
  const auto [n, c, h, w] = tensor.dims;
  const auto& [scale, minimum, zero_point, bits] = tensor.codes;
  if (element == Element::kFloat) {
    const auto* floats = static_cast<const float*>(dense);
    if (tensor.element == Element::kFloat && tensor.IsPlain())
      std::memcpy(tensor.data, dense, tensor.PaddedBytes());
    else if (tensor.element == Element::kFloat)
      NchwToNc4hw4(floats, n, c, h, w, tensor.Data());
    else if (tensor.IsPlain())
      QuantizeNchw(floats, n, c, h, w, zero_point, bits, tensor.Codes(), scale, minimum);
    else
      QuantizeNchwToNc8hw8(floats, n, c, h, w, zero_point, bits, tensor.Codes(), scale, minimum);
    return kOk;
  }
  // Codes carry no scale of their own here, so they can't fill a float tensor.
  if (tensor.element != Element::kCode) return kInvalidData;
  const auto* codes = static_cast<const uint8_t*>(dense);
  if (tensor.IsPlain())
    std::memcpy(tensor.data, codes, tensor.PaddedBytes());
  else
    VisitBlocked8(tensor.dims, [&, zero = static_cast<uint8_t>(zero_point)](int64_t plain, int64_t blocked, bool pad) {
      // Padding lanes get the code of the zero point, not code 0.
      tensor.Codes()[blocked] = pad ? zero : codes[plain];
    });
  return kOk;
}

int CopyFromTensor(const RuntimeTensor& tensor, Element element, void* dense) {
  const auto [n, c, h, w] = tensor.dims;
  const auto& [scale, minimum, zero_point, bits] = tensor.codes;
  if (element == Element::kFloat) {
    auto* floats = static_cast<float*>(dense);
    if (tensor.element == Element::kFloat && tensor.IsPlain())
      std::memcpy(dense, tensor.data, tensor.PaddedBytes());
    else if (tensor.element == Element::kFloat)
      Nc4hw4ToNchw(tensor.Data(), n, c, h, w, floats);
    else if (tensor.IsPlain())
      for (int64_t i = 0; i < tensor.Elements(); ++i) floats[i] = std::fma(tensor.Codes()[i], scale, minimum);
    else
      DequantizeNc8hw8ToNchw(tensor.Codes(), n, c, h, w, zero_point, floats, scale, minimum);
    return kOk;
  }
  if (tensor.element != Element::kCode) return kInvalidData;
  auto* codes = static_cast<uint8_t*>(dense);
  if (tensor.IsPlain())
    std::memcpy(codes, tensor.data, tensor.PaddedBytes());
  else
    VisitBlocked8(tensor.dims, [&](int64_t plain, int64_t blocked, bool pad) {
      // Padding is skipped because its plain index would hit the next image, or run past the end
      // of the array.
      if (!pad) codes[plain] = tensor.Codes()[blocked];
    });
  return kOk;
}

int CopyKernel::Execute() {
  if (IsDense(Input())) return CopyToTensor(Input().data, Element::kFloat, Output());
  if (IsDense(Output())) return CopyFromTensor(Input(), Element::kFloat, Output().data);
  // Asked for floats, CopyFromTensor has no failing path, so its status isn't looked at. Codes
  // going to codes are thus decoded with the input's scale and encoded again with the output's.
  CopyFromTensor(Input(), Element::kFloat, Scratch());
  return CopyToTensor(Scratch(), Element::kFloat, Output());
}

}  // namespace vrk
