// The weights of a layer-engine network in a compact form. Numbers are little-endian words of 32 bits.
//
//   "KVWI", version 1, the number of layers
//   for each layer of the description: its number of blobs
//     for each blob: the number of axes, their extents, the encoding (0 floats, 1 halves, 2 as the runtime's encoded
//     constants), the length in bytes, and the data, padded to whole words
#pragma once

#include <cstdint>
#include <span>

namespace caffe {
class NetParameter;
}

namespace protector {

// The codes of the CV_Common_DEV_Exception that a damaged image gives.
enum WeightImageError : uint32_t {
  kWeightImageHeader = 0x89200000,  // also another number of layers than the network has
  kWeightImageTruncated = 0x89200001,
  kWeightImageLength = 0x89200002,
  kWeightImageEncoding = 0x89200003,
  kWeightImageTooLarge = 0x89200004,
};

bool IsWeightImage(std::span<const uint8_t> bytes);

// Replaces the blobs of every layer of the network by those of the image.
void ReadWeightImage(std::span<const uint8_t> image, caffe::NetParameter* network);

}  // namespace protector
