#include "sdk_model/weight_image.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "base/errors.h"
#include "base/half.h"
#include "base/numeric.h"
#include "network/kernels/limits.h"
#include "network/oplib/status.h"
#include "network/runtime/constants.h"
#include "network/vrkwrapper/messages.h"

namespace protector {
namespace {

constexpr char kMagic[4] = {'K', 'V', 'W', 'I'};
constexpr uint32_t kVersion = 1, kMaxAxes = 8;

void Require(bool holds, WeightImageError error) {
  if (!holds) throw kvsdk::core::CV_Common_DEV_Exception(static_cast<int>(error));
}

class Reader {
 public:
  explicit Reader(std::span<const uint8_t> bytes) : rest_(bytes) {}

  // A copy, because a file of a package may lie at any address.
  template <class T>
  std::vector<T> List(uint64_t count) {
    const uint64_t padded = base::RoundUp<uint64_t>(count * sizeof(T), 4);
    Require(padded <= rest_.size(), kWeightImageTruncated);
    std::vector<T> list(count);
    std::copy_n(rest_.data(), count * sizeof(T), reinterpret_cast<uint8_t*>(list.data()));
    rest_ = rest_.subspan(padded);
    return list;
  }

  uint32_t Word() { return List<uint32_t>(1)[0]; }

 private:
  std::span<const uint8_t> rest_;
};

// Memory for the floats is taken only when the stored bytes have been found. For floats and halves that bounds it by
// the size of the image.
void ReadValues(Reader& in, uint32_t elements, google::protobuf::RepeatedField<float>* values) {
  const auto encoding = static_cast<vrk::Encoding>(in.Word());
  const uint32_t bytes = in.Word();
  if (encoding == vrk::Encoding::kFloats) {
    Require(bytes == elements * sizeof(float), kWeightImageLength);
    const std::vector<float> floats = in.List<float>(elements);
    values->Add(floats.begin(), floats.end());
  } else if (encoding == vrk::Encoding::kHalves) {
    Require(bytes == elements * sizeof(uint16_t), kWeightImageLength);
    const std::vector<uint16_t> halves = in.List<uint16_t>(elements);
    values->Resize(elements, 0);
    HalfArrayToFloat(halves.data(), values->mutable_data(), elements);
  } else {
    Require(encoding == vrk::Encoding::kEncoded && bytes % 4 == 0, kWeightImageLength);
    const std::vector<uint32_t> words = in.List<uint32_t>(bytes / 4);
    // A few words can stand for any number of floats, and are checked only as they are decoded. So this memory is taken
    // first, also for words that are refused, and nothing but kMaxElements bounds it.
    values->Resize(elements, 0);
    const char* condition = nullptr;
    Require(vrk::TryConstantDecode(words.data(), bytes / 4, elements, values->mutable_data(), &condition),
            kWeightImageEncoding);
  }
}

// Returns the number of elements.
uint64_t ReadShape(Reader& in, caffe::BlobShape* shape) {
  const uint32_t axes = in.Word();
  Require(axes <= kMaxAxes, kWeightImageLength);
  uint64_t elements = 1;
  for (uint32_t extent : in.List<uint32_t>(axes)) {
    shape->add_dim(extent);
    elements = oplib::Bytes(elements, extent);
  }
  return elements;
}

}  // namespace

bool IsWeightImage(std::span<const uint8_t> bytes) {
  return bytes.size() >= sizeof kMagic && std::memcmp(bytes.data(), kMagic, sizeof kMagic) == 0;
}

void ReadWeightImage(std::span<const uint8_t> image, caffe::NetParameter* network) {
  Require(IsWeightImage(image), kWeightImageHeader);
  Reader in(image.subspan(sizeof kMagic));
  Require(in.Word() == kVersion, kWeightImageHeader);
  Require(in.Word() == static_cast<uint32_t>(network->layer_size()), kWeightImageHeader);

  uint64_t all_elements = 0;
  for (caffe::LayerParameter& layer : *network->mutable_layer()) {
    layer.clear_blobs();
    for (uint32_t blobs = in.Word(); blobs > 0; --blobs) {
      caffe::BlobProto* blob = layer.add_blobs();
      const uint64_t elements = ReadShape(in, blob->mutable_shape());
      all_elements += elements;
      Require(all_elements <= kernels::kMaxElements, kWeightImageTooLarge);
      ReadValues(in, elements, blob->mutable_data());
    }
  }
}

}  // namespace protector
