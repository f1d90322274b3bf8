// Engines: interchangeable implementations of the image operations, as tables of functions.
#pragma once

#include <array>
#include <initializer_list>
#include <memory>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "image/sdk_cv/imat.h"

namespace sdk_cv {

// A function of an engine and the keys that it serves. It reads and writes every image of the batch. A status other
// than 0 fails the operation, and the log gets `failure`.
template <class Key, class... Args>
struct EngineFunction {
  using KeyType = Key;
  std::initializer_list<Key> keys;
  int (*run)(const IMat& in, IMat& out, Args... args);
  const char* failure = "the engine failed";
};
template <class Key, class... Args>
using Table = std::span<const EngineFunction<Key, Args...>>;

using FormatPair = std::pair<PixelFormat, PixelFormat>;  // input, output
constexpr FormatPair Same(PixelFormat format) { return {format, format}; }
using WarpFunction =
    EngineFunction<FormatPair, const Matx<float, 3, 3>&, InterpType, BorderMode, const Vec<double, 4>&>;

struct ImageEngine {
  std::string name;
  std::vector<IMatDevice> support_devices;  // the functions work on the first one
  bool device_side = false;                 // they access the data from the device side
  bool asynchronous = false;                // they may return before they are done

  Table<PixelFormat, InterpType> resize{};
  Table<PixelFormat, int, int> crop{};  // left, top
  Table<PixelFormat, int> rotate{};     // degree
  Table<PixelFormat, bool> flip{};      // left and right exchanged, else top and bottom; `in` and `out` are one image
  Table<FormatPair> cvt{};
  std::span<const WarpFunction> warp_affine{}, warp_perspective{};  // matrix from output to input, border value
  Table<std::pair<DataLayout, DataLayout>> cvt_layout{};
  Table<std::pair<ElementType, ElementType>> cvt_type{};
  Table<ElementType, const Vec<double, 4>&, const Vec<double, 4>&> normalize{};  // mean, deviation
  Table<ElementType> zscore_normalize{};
  Table<PixelFormat, int, float, BorderMode> gaussian_blur{};  // kernel size, sigma
  Table<PixelFormat, const IMat&, const IMat&, InterpType, BorderMode, const Vec<double, 4>&> remap{};
};

const ImageEngine& FastcvCpuEngine();    // "fastcv_cpu"
const ImageEngine& InternalCpuEngine();  // "internal_cpu"
const ImageEngine& VrkcvCpuEngine();     // "dazaz_avi": only for operations that are set to it

// What all operations share. Built on first use.
struct Context {
  static Context& Instance();
  IMatDevice DefaultDevice() const { return engines[0]->support_devices[0]; }
  AbstractDeviceContext& Device(IMatDevice device) const;  // fails for a device without context

  std::array<std::unique_ptr<AbstractDeviceContext>, 11> devices;
  std::vector<const ImageEngine*> engines;  // the first one that serves a key is taken

  // With `align`, the default steps of an image make room for a multiple of 2^exponent columns and rows.
  bool align = false;
  int column_exponent = 0, row_exponent = 0;

  // An engine for one operation, in place of the list. Set these before images are worked on.
  const ImageEngine* engine_resize = nullptr;
  const ImageEngine* engine_crop = nullptr;
  const ImageEngine* engine_rotate = nullptr;
  const ImageEngine* engine_flip = nullptr;
  const ImageEngine* engine_cvt = nullptr;
  const ImageEngine* engine_warp_affine = nullptr;
  const ImageEngine* engine_warp_perspective = nullptr;
  const ImageEngine* engine_cvt_layout = nullptr;
  const ImageEngine* engine_cvt_type = nullptr;
  const ImageEngine* engine_normalize = nullptr;
  const ImageEngine* engine_zscore_normalize = nullptr;
  const ImageEngine* engine_gaussian_blur = nullptr;
  const ImageEngine* engine_remap = nullptr;

 private:
  Context();
};

}  // namespace sdk_cv
