/*
 * Pins down the binary form of a network and the encoded form of its constants. The first tests
 * compile a text with one kernel and compare or damage single words of the result, so the offsets
 * in the table of damage are those of the words that the byte test spells out. The rest build bit
 * streams by hand and decode them directly. One of them also goes into a container, by reading a
 * compiled network, exchanging its constant and writing it again.
 */
#include "network/runtime/container.h"

#include <zlib.h>

#include <cstring>

#include "base/allocations.h"
#include "network/runtime/test_network.h"

namespace vrk {
namespace {

const char kRelu[] = "input data 1 3 2 2\nkernel VRK3.fp32.relu out data\noutput out\n";

TEST(Container, BytesOfASmallNetwork) {
  const std::vector<std::pair<size_t, std::vector<uint32_t>>> words = {
      {0x00, {0x72636e76, 1, 320, 0, 0x1c19b080, 0, 2, 1}},
      {0x20, {1, 1, 0, 4, 24}},
      {0x40, {0, 0x0a02, 1, 3, 2, 2}},
      {0x80, {5, 0x0a02, 1, 3, 2, 2}},
      {0xc0, {9, 2, 0x00010001, 4}},
      {0xe0, {0, 1, 0, 1}},
  };
  // The gaps between the listed words stay 0. The names begin at 0xf0 and end at 264, and from
  // there to 320 the file is zeros.
  std::vector<uint8_t> expected(320);
  for (const auto& [offset, values] : words) std::memcpy(&expected[offset], values.data(), 4 * values.size());
  // Names are found by their offset in this block: 0 for data, 5 for out and 9 for the type, as in
  // the words at 0x40, 0x80 and 0xc0. With the last zero they take 24 bytes.
  std::memcpy(&expected[0xf0], "data\0out\0VRK3.fp32.relu", 24);
  EXPECT_EQ(Compile(kRelu), expected);
}

TEST(Container, DamageIsRefused) {
  struct Case {
    const char* name;
    size_t offset;
    uint32_t value;
  };
  // Each case replaces one word. For instance 0x00010002 asks for two inputs beside the one
  // output, which needs three pool words where only two are left from word 2 on.
  const Case cases[] = {
      {"magic", 0, 0},
      {"version", 4, 2},
      {"file size", 8, 319},
      {"no tensors", 24, 0},
      {"more tensors than bytes", 24, 65536},
      {"no inputs", 32, 0},
      {"reserved word", 20, 1},
      {"name outside the strings", 0x40, 24},
      {"equal names", 0x80, 0},
      {"unknown layout", 0x44, 0x0a04},
      {"codes in a float layout", 0x44, 0x0102},
      {"extent 0", 0x48, 0},
      {"extent beyond the limit", 0x54, 1 << 25},
      {"other extents than the kernel gives", 0x94, 3},
      {"unknown type", 0xc0, 0},
      {"too many inputs", 0xc8, 0x00010002},
      {"pool range", 0xc4, 0xffffffff},
      {"tensor index", 0xe8, 2},
      {"reads what it computes", 0xe8, 1},
      {"computes the input", 0xec, 0},
  };
  const std::vector<uint8_t> good = Compile(kRelu);
  for (const auto& [name, offset, value] : cases) {
    std::vector<uint8_t> bytes = good;
    std::memcpy(&bytes[offset], &value, 4);
    VRK3Runtime runtime;
    LogLines log;
    EXPECT_EQ(runtime.LoadMemory(bytes.data(), bytes.size()), kInvalidData) << name << " without a new checksum";
    // Until here the old checksum is enough to refuse the bytes. A new one lets the load reach the
    // check of the changed field itself.
    Seal(&bytes);
    EXPECT_EQ(runtime.LoadMemory(bytes.data(), bytes.size()), kInvalidData) << name;
    EXPECT_EQ(log.lines.size(), 2u) << name;
    EXPECT_EQ(runtime.InputCount(), 0u) << name;
    EXPECT_EQ(runtime.Run(), kInvalidData) << name;
  }
}

// The encoded form, as the packing tools write it: fields of a bit stream, then zlib.
class Encoder {
 public:
  // The lowest bit goes first: 5 in 3 bits becomes 1, 0, 1, and 2 in 2 bits becomes 0, 1.
  Encoder& Field(uint64_t value, int bits) {
    for (int i = 0; i < bits; ++i) bits_.push_back(value >> i & 1);
    return *this;
  }
  // Count, width and values.
  Encoder& Indices(const std::vector<uint32_t>& values, int width) {
    Field(values.size(), 32).Field(width, 5);
    for (uint32_t value : values) Field(value, width);
    return *this;
  }
  // 3 exponent bits, 4 fraction bits, base 120.
  Encoder& Floats(const std::vector<std::array<uint32_t, 3>>& values, bool subnormals = true) {
    // Both widths are stored less one, 2 for 3 bits and 3 for 4.
    Field(values.size(), 32).Field(subnormals, 1).Field(2, 3).Field(3, 5).Field(120, 8);
    for (const auto& [sign, exponent, fraction] : values) Field(sign, 1).Field(exponent, 3).Field(fraction, 4);
    return *this;
  }
  std::vector<uint32_t> Words() const {
    std::vector<uint8_t> raw(base::RoundUp<size_t>(bits_.size(), 32) / 8);
    for (size_t i = 0; i < bits_.size(); ++i) raw[i / 8] |= bits_[i] << i % 8;
    uLongf length = compressBound(raw.size());
    std::vector<uint32_t> words(2 + (length + 3) / 4);
    EXPECT_EQ(compress(reinterpret_cast<Bytef*>(&words[2]), &length, raw.data(), raw.size()), Z_OK);
    words[0] = raw.size();
    words[1] = length;
    // compress has set length to what it really used, so the spare room for the worst case is cut
    // off. Zeros fill up the last word.
    words.resize(2 + (length + 3) / 4);
    return words;
  }

 private:
  std::vector<bool> bits_;
};

// kA is -(1 + 10/16) * 2^-3, as exponent 5 means 120 + 5 - 1 - 127 = -3. Exponent 0 has no leading
// 1, so kB is 4/16 * 2^-7. The highest exponent with fraction 0 is infinity.
const std::array<uint32_t, 3> kA{1, 5, 10}, kB{0, 0, 4}, kC{0, 7, 0};  // -0.203125, 2^-9, infinity
const float kValues[] = {-0.203125f, 0x1p-9f, INFINITY};

TEST(Constants, Decoding) {
  struct Case {
    const char* name;
    std::vector<uint32_t> words;
    std::vector<float> expected;  // none: refused
    uint32_t elements;
  };
  const auto [a, b, c] = kValues;
  const std::vector<uint32_t> values = Encoder().Field(0, 2).Floats({kA, kB, kC}).Words();
  // The first bit says sparse. The indices count the zeros before each stored value, so 1, 0 and 2
  // put the values at 1, 2 and 5 and need six elements. After them one bit chooses between plain
  // values and a codebook.
  const std::vector<uint32_t> sparse =
      Encoder().Field(1, 1).Indices({1, 0, 2}, 2).Field(0, 1).Floats({kA, kB, kC}).Words();
  std::vector<uint32_t> longer = values, odd = values, broken = values;
  longer.push_back(0);
  odd[0] += 2;
  broken[3] ^= 0xff;
  const Case cases[] = {
      {"values", values, {a, b, c}, 3},
      {"values for more elements", values, {}, 4},
      {"codebook", Encoder().Field(2, 2).Indices({2, 0, 0, 1}, 2).Floats({kA, kB, kC}).Words(), {c, a, a, b}, 4},
      {"codebook, longer than the constant",
       Encoder().Field(2, 2).Indices({2, 0}, 2).Floats({kA, kB, kC}).Words(),
       {c, a},
       2},
      {"codebook, one value", Encoder().Field(2, 2).Indices({0, 0}, 0).Floats({kA}).Words(), {a, a}, 2},
      {"index past the codebook", Encoder().Field(2, 2).Indices({3}, 2).Floats({kA, kB, kC}).Words(), {}, 1},
      {"sparse", sparse, {0, a, b, 0, 0, c}, 6},
      {"sparse, position past the end", sparse, {}, 5},
      {"sparse, codebook",
       Encoder().Field(1, 1).Indices({1, 0, 2}, 2).Field(1, 1).Indices({2, 0, 0}, 2).Floats({kA, kB, kC}).Words(),
       {0, c, a, 0, 0, a},
       6},
      {"sparse, nothing stored", Encoder().Field(1, 1).Field(0, 32).Words(), {0, 0, 0, 0}, 4},
      {"fraction too long",
       Encoder().Field(0, 2).Field(1, 32).Field(0, 1).Field(0, 3).Field(23, 5).Field(0, 60).Words(),
       {},
       1},
      {"endless count", Encoder().Field(0, 2).Field(~0u, 32).Words(), {}, 9},
      {"cut", Encoder().Field(0, 2).Field(9, 32).Field(1, 17).Words(), {}, 9},
      {"one word", {7}, {}, 2},
      {"a word too many", longer, {}, 3},
      {"length not whole words", odd, {}, 3},
      {"broken zlib stream", broken, {}, 3},
  };
  for (const auto& [name, words, expected, elements] : cases) {
    // The -1 shows up wherever the decoder does not write a zero itself.
    std::vector<float> out(elements, -1);
    const char* condition = nullptr;
    EXPECT_EQ(TryConstantDecode(words.data(), words.size(), elements, out.data(), &condition), !expected.empty())
        << name;
    if (expected.empty())
      EXPECT_STRNE(condition, nullptr) << name;
    else
      EXPECT_EQ(out, expected) << name;
  }
}

TEST(Constants, NetworksCanStoreThemEncoded) {
  std::vector<uint32_t> words = Encoder().Field(1, 1).Indices({1, 0, 2}, 2).Field(0, 1).Floats({kA, kB, kC}).Words();
  const std::vector<uint8_t> plain = Compile(
      "input x 1 6 1 1\nkernel VRK3.fp32.scale y x words: c:six 0 1 1 0\noutput y\n", {{"six", {1, 2, 3, 4, 5, 6}}});
  NetworkDescription network;
  std::string cause;
  ASSERT_EQ(ReadContainer(plain.data(), plain.size(), &network, &cause), kOk);
  // Enters the current words on each call, so that the damage done to them below reaches the
  // second load.
  const auto load = [&](VRK3Runtime& runtime) {
    network.constants[0] = {words.data(), static_cast<uint32_t>(4 * words.size()), 6, Encoding::kEncoded};
    const std::vector<uint8_t> bytes = WriteContainer(network);
    return runtime.LoadMemory(bytes.data(), bytes.size());
  };
  VRK3Runtime runtime;
  // Ones as input make the output equal to the decoded scales.
  std::vector<float> values(6, 1);
  ASSERT_EQ(load(runtime), kOk);
  EXPECT_EQ(runtime.CopyIn("x", 10, values.data(), 6) | runtime.Run() | runtime.CopyOut("y", 10, values.data(), 6),
            kOk);
  EXPECT_EQ(values, (std::vector<float>{0, kValues[0], kValues[1], 0, 0, kValues[2]}));

  words[3] ^= 0xff;
  LogLines log;
  EXPECT_EQ(load(runtime), kInvalidData);
}

TEST(Constants, AFewBytesCannotAskForGigabytes) {
  std::vector<uint32_t> words = Encoder().Field(0, 2).Floats({kA}).Words();
  // Claims almost 4 GiB of decoded bytes, still a multiple of 4, for a stream of a few bytes. The
  // refusal has to come before a buffer of that size is made.
  words[0] = 0xFFFFFFFC;
  const char* condition = nullptr;
  allocations.largest = 0;
  EXPECT_FALSE(TryConstantDecode(words.data(), words.size(), 1 << 28, nullptr, &condition));
  EXPECT_LT(allocations.largest, 1 << 20);
}

}  // namespace
}  // namespace vrk
