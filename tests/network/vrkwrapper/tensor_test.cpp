/*
 * Checks the parts below a network: error reports, memory blocks, shape limits, conversion between
 * floats and stored elements, and the byte orders. OwnTensor supplies a tensor with its own memory
 * and a fixed quantisation, zero point 128 and step 0.5. Tests write floats into it, look at the
 * stored bytes or read floats back, and compare with values worked out by hand. The layout
 * functions at the end are called directly on small arrays of numbered elements.
 */
#include "network/vrkwrapper/tensor.h"

#include <gmock/gmock.h>

#include "network/vrkwrapper/byte_layouts.h"
#include "network/vrkwrapper/engine_test.h"

namespace qmt::vrkwrapper {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct OwnTensor : NamedTensor {
  OwnTensor(uint32_t type, uint32_t order, uint64_t channels, uint64_t width) {
    // Type and layout come first because the size of the memory depends on both, and the memory
    // object has to be in place before it is allocated.
    elem_type = type;
    layout = order;
    oplib::tensor_desc_set_quant_step(this, 128, 0.5f);
    reshape4D(width, 1, channels, 1);
    ownMemory(std::make_unique<CPUMemory>());
    allocateMemory();
  }

  std::vector<uint8_t> Bytes() const {
    // The stored size includes padding: three channels of two pixels take 6 bytes in plain order
    // but 8 in blocked order.
    std::vector<uint8_t> bytes(storedSize());
    getMemoryData(bytes.data());
    return bytes;
  }
};

TEST(Errors, AFailedCheckLogsOnBothChannelsAndThrows) {
  testing::internal::CaptureStderr();
  // The expected place names the line of the Check call, so that call must stay directly below
  // this one.
  const std::string place = "[7.9.0;Mar 19 2021.03:22:04;dspsim.arm.][some/unit:" + std::to_string(__LINE__ + 1) + "]";
  EXPECT_EQ(StatusOf([] { Check(10, "some/unit"); }), 10);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "[VRKWrapper " + place.substr(1) + "  vrk check failed, 10\n" +
                                                        "VRKWrapper: " + place + "vrk check failed, 10\n");
  EXPECT_STREQ(check_error(10).what(), "Operation not permited");
  // A code without a text gives an empty string, not a null pointer.
  EXPECT_STREQ(check_error(-1).what(), "");
}

// Asking for 3 bytes keeps the block of 4 with its contents, so the fourth byte is still 1. Asking
// for exactly 4 does not count as smaller and yields zeros.
TEST(Memory, KeepsOnlyALargerBlockAndHandsOutZeros) {
  CPUMemory memory;
  const uint8_t ones[4] = {1, 1, 1, 1};
  uint8_t read[5];
  memory.Allocate(4);
  memory.CopyFrom(ones, 4);
  memory.Allocate(3);
  memory.CopyTo(read, 4);
  EXPECT_EQ(read[3], 1);
  memory.Allocate(4);
  memory.CopyTo(read, 4);
  EXPECT_EQ(read[3], 0);
  EXPECT_EQ(reinterpret_cast<uintptr_t>(memory.GetData()) % 64, 0u);

  // Each access is checked against the 4 bytes of the block, and one byte more is refused.
  EXPECT_EQ(StatusOf([&] { memory.CopyTo(read, 5); }), oplib::kInvalidArguments);
  EXPECT_EQ(StatusOf([&] { memory.CopyFrom(read, 5); }), oplib::kInvalidArguments);
  EXPECT_EQ(StatusOf([&] { memory.Zero(5); }), oplib::kInvalidArguments);
  EXPECT_THROW(memory.Allocate(uint64_t{1} << 31), insufficient_memory);
  // The old block is gone too, so after a failed allocation there is no memory left to use.
  EXPECT_EQ(memory.GetData(), nullptr);
}

// A single dimension may reach 2^24 and 16 * 2^24 elements still pass, 17 * 2^24 do not. Three
// dimensions of 2^24 multiply to 2^72, which wraps to 0 in 64 bits, so the product alone cannot
// decide. A zero dimension does not excuse the large ones either.
TEST(Tensor, RefusesShapesBeyondTheLimits) {
  const uint64_t most = 1 << 24, negative = -1;
  const std::array<uint64_t, 4> refused[] = {
      {most + 1, 1, 1, 1}, {most, 17, 1, 1}, {1, 1, negative, 1}, {most, most, most, 1}, {most, most, most, 0}};
  ShapedDesc desc;
  desc.reshape4D(most, 16, 1, 1);
  for (const auto& dims : refused)
    EXPECT_EQ(StatusOf([&] { desc.reshapeDims(dims.data()); }), oplib::kInvalidArguments) << dims[1];
  // A refused shape leaves the previous one in place.
  EXPECT_EQ(desc.count, 16 * most);
}

// The element type comes along with the shape: 2 * 3 floats of 4 bytes are 24. The step stays at
// 0.5 rather than becoming 9.
TEST(Tensor, TakesAShapeWithoutItsQuantisation) {
  OwnTensor bytes(oplib::kUint8, kPlainOrder, 1, 1), floats(oplib::kFloat32, kPlainOrder, 2, 3);
  floats.quant.step = 9;
  bytes.copyShapeFrom(floats);
  EXPECT_EQ(bytes.byte_size, 24u);
  EXPECT_EQ(bytes.quant.step, 0.5f);
  EXPECT_EQ(StatusOf([&] { ValuesOf(bytes); }), oplib::kInvalidArguments);  // its memory has not grown
}

// For bytes, 0.25 has the code 128.5, which rounds up to 129 and reads back as 0.5. The ends are
// clamped: -64.2 falls to code 0, which is -64, and 100 to code 255, which is 63.5.
TEST(Tensor, ConvertsFloatsToItsElementType) {
  const float values[] = {-64.2f, 0.1f, 0.25f, 100};
  const struct {
    uint32_t type;
    Floats read;
  } cases[] = {
      {oplib::kFloat32, {-64.2f, 0.1f, 0.25f, 100}},
      {oplib::kFloat16, {-64.1875f, 0.0999755859375f, 0.25f, 100}},
      {oplib::kUint8, {-64, 0, 0.5f, 63.5f}},
  };
  for (const auto& [type, read] : cases) {
    OwnTensor tensor(type, kPlainOrder, 2, 2);
    tensor.setFloatMemoryData(values);
    EXPECT_EQ(ValuesOf(tensor), read) << type;
  }
}

TEST(Tensor, MovesBytesBetweenTheOrders) {
  // Three channels of two pixels. The value v has the code 128 + 2 v.
  const Floats values[] = {{1, 2, 3, 4, 5, 6}, {1, 3, 5, 0, 2, 4, 6, 0}};
  // Both tables are indexed by the order constants. Blocked order stores four channels per pixel,
  // so pixel one is 1, 3, 5 and a padding zero, whose code is 128.
  const std::vector<uint8_t> codes[] = {{130, 132, 134, 136, 138, 140}, {130, 134, 138, 128, 132, 136, 140, 128}};
  for (uint32_t layout : {kPlainOrder, kBlockedOrder}) {
    OwnTensor tensor(oplib::kUint8, layout, 3, 2);
    tensor.setFloatMemoryData(values[kPlainOrder].data());
    EXPECT_EQ(tensor.Bytes(), codes[layout]);
    EXPECT_EQ(ValuesOf(tensor), values[kPlainOrder]);
    for (uint32_t order : {kPlainOrder, kBlockedOrder}) {
      // Clears the codes of the previous pass, which would otherwise hide a write that did
      // nothing.
      tensor.zeroMemory();
      tensor.setFloatMemoryData(values[order].data(), order);
      EXPECT_EQ(tensor.Bytes(), codes[layout]) << order;
      Floats read(values[order].size());
      tensor.getFloatMemoryData(read.data(), order);
      EXPECT_EQ(read, values[order]) << layout;
    }
    EngineLog log;
    // An unknown order is reported before the destination is touched, so null does no harm here.
    tensor.getFloatMemoryData(nullptr, 2);
    EXPECT_THAT(log.text(), HasSubstr("Unexpected data format of destination."));
  }
}

TEST(Tensor, LeavesACallersDataAlone) {
  OwnTensor tensor(oplib::kFloat32, kPlainOrder, 1, 1);
  // Handing a tensor the memory it already owns must not free it.
  tensor.setMemory(tensor.memory(), MT_Owned | kCpuDevice);
  EXPECT_THAT(ValuesOf(tensor), ElementsAre(0));

  float own = 5, other = 6;
  tensor.setRawPointer(&own, sizeof own);
  EXPECT_EQ(tensor.flags(), 0x1101u);
  EngineLog log;
  // With a caller's pointer set, neither allocation nor a float write may replace or change the
  // data: the address stays and `own` remains 5.
  tensor.allocateMemory();
  tensor.setFloatMemoryData(&other);
  EXPECT_EQ(tensor.getDataPtr(), &own);
  EXPECT_EQ(own, 5);
  EXPECT_THAT(log.text(), HasSubstr("Tensor::setFloatMemoryData is disabled when MT_RawPtr flag is set."));
}

TEST(ByteLayouts, PlaceEveryElement) {
  // Two images of three channels, two rows and one column.
  using Bytes = std::vector<uint8_t>;
  // In the reversed order the image index runs fastest, then the channel, then the row. Image 1,
  // channel 1, row 0 is 6 + 2 = 8 in plain order and stands at 2 + 1 = 3 in reversed order.
  const Bytes plain = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}, reversed = {0, 6, 2, 8, 4, 10, 1, 7, 3, 9, 5, 11};
  // Each row keeps its three channels together, and 99 fills the fourth place, so padding is easy
  // to tell from an element.
  const Bytes fours = {0, 2, 4, 99, 1, 3, 5, 99, 6, 8, 10, 99, 7, 9, 11, 99};
  Bytes out(12), padded(16);
  NchwToReversedU8(plain.data(), 2, 3, 2, 1, out.data());
  EXPECT_EQ(out, reversed);
  ReversedToNchwU8(reversed.data(), 2, 3, 2, 1, out.data());
  EXPECT_EQ(out, plain);
  ReversedToNc4hw4U8(reversed.data(), 2, 3, 2, 1, 99, padded.data());
  EXPECT_EQ(padded, fours);
  Nc4hw4ToReversedU8(fours.data(), 2, 3, 2, 1, out.data());
  EXPECT_EQ(out, reversed);

  const std::vector<uint16_t> wide(plain.begin(), plain.end());
  std::vector<uint16_t> pairs(16), back(12);
  NchwToNc2hw2U16(wide.data(), 2, 3, 2, 1, 99, pairs.data());
  // With channels in pairs, the third one gets a pair of its own and 99 beside it. Converting back
  // drops the padding.
  EXPECT_THAT(pairs, ElementsAre(0, 2, 1, 3, 4, 99, 5, 99, 6, 8, 7, 9, 10, 99, 11, 99));
  Nc2hw2ToNchwU16(pairs.data(), 2, 3, 2, 1, back.data());
  EXPECT_EQ(back, wide);
}

}  // namespace
}  // namespace qmt::vrkwrapper
