/*
 * Turns stored constants into floats and keeps the result for later requests. Get picks the way by
 * encoding: floats are copied, halves widened, and encoded entries go through TryConstantDecode.
 * That path inflates the words with zlib and reads them as a bit stream of optional gaps, optional
 * codebook indices and floats of reduced width. A condition that fails is thrown as Refusal and
 * comes back to Get as text. Close ends decoding, so each constant that is needed later must have
 * been requested as lasting before it.
 */
#include "network/runtime/constants.h"

#include <zlib.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include "base/half.h"
#include "base/numeric.h"

namespace vrk {
namespace {

// A condition that an entry does not meet; does not leave this file.
struct Refusal {
  // Points to a string literal, so it stays valid after the exception is gone.
  const char* condition;
};

void Require(bool holds, const char* condition) {
  if (!holds) throw Refusal{condition};
}

// Fields of 1 to 32 bits, lowest bit first, without gaps.
class BitReader {
 public:
  // end_ is computed from words_ after the move and before the extra word is added, so Left does
  // not count that word. This needs words_ declared ahead of end_.
  explicit BitReader(std::vector<uint32_t> words) : words_(std::move(words)), end_(words_.size() * uint64_t{32}) {
    words_.push_back(0);  // a field may be read together with the word behind it
  }

  uint32_t Read(int bits) {
    Require(bits <= Left(), "(cursor_data) < (data.size())");
    // Two neighbouring words hold 32 bits from any start. At bit 30, a field of 5 bits takes 2
    // from the first word and 3 from the next.
    const uint64_t both = words_[at_ / 32] | uint64_t{words_[at_ / 32 + 1]} << 32;
    const uint64_t value = both >> at_ % 32 & ((uint64_t{1} << bits) - 1);
    at_ += bits;
    return static_cast<uint32_t>(value);
  }
  bool Flag() { return Read(1); }
  int64_t Left() const { return static_cast<int64_t>(end_ - at_); }

 private:
  std::vector<uint32_t> words_;
  uint64_t end_, at_ = 0;
};

std::vector<uint32_t> ConstantUncompress(const uint32_t* words, uint32_t count, uint32_t elements) {
  Require(count >= 2, "(data.size()) >= (2)");
  const uint32_t raw_length = words[0], compressed = words[1];
  // Two length words, then the compressed bytes filled up to whole words: 10 bytes need 2 + 2 + 1
  // = 5 words.
  Require(count == 2 + uint64_t{compressed} / 4 + (compressed % 4 != 0),
          "(data.size()) == (2+compressed_length_32b/sizeof(float)+(compressed_length_32b%sizeof(float)==0?0:1))");
  Require(raw_length % 4 == 0, "(raw_length_32b%sizeof(float)) == (0)");
  Require(raw_length <= 16 * uint64_t{elements} + (1 << 20), "(raw_length_32b) <= (16*element_num+1048576)");
  // Deflate expands no further, so a few bytes cannot ask for gigabytes.
  Require(raw_length <= 1032 * uint64_t{compressed}, "(raw_length_32b) <= (1032*compressed_length_32b)");
  std::vector<uint32_t> raw(raw_length / 4);
  uLongf length = raw_length;
  Require(uncompress(reinterpret_cast<Bytef*>(raw.data()), &length, reinterpret_cast<const Bytef*>(words + 2),
                     compressed) == Z_OK,
          "(mz_uncompress(reinterpret_cast<unsigned char*>(decompressed_data.data()), &raw_length, "
          "reinterpret_cast<const unsigned char*>(data.data()+2), compressed_length_32b)) == (MZ_OK)");
  // uncompress writes back the length it produced; a stream that ends early would otherwise pass
  // with zeros at its tail.
  Require(length == raw_length, "(raw_length) == (raw_length_32b)");
  return raw;
}

// Reads a 32-bit count, a 5-bit width and the indices. An empty list ends after its count and has
// no width.
std::vector<uint32_t> ConstantReadIndices(BitReader& reader, uint32_t most) {
  const uint32_t count = reader.Read(32);
  Require(count <= most, "(count) <= (element_num)");
  if (count == 0) return {};
  const int width = static_cast<int>(reader.Read(5));
  Require(uint64_t{count} * width <= static_cast<uint64_t>(reader.Left()), "(cursor_data) < (data.size())");
  std::vector<uint32_t> indices(count);
  // Width 0 means that all indices are 0 and take no bits. Read(0) at the end of the stream would
  // look past the appended word.
  if (width > 0)
    for (uint32_t& index : indices) index = reader.Read(width);
  return indices;
}

std::vector<float> ConstantReadFloats(BitReader& reader, uint32_t most) {
  const uint32_t count = reader.Read(32);
  Require(count <= most, "(count) <= (element_num)");
  if (count == 0) return {};
  const bool subnormals = reader.Flag();
  // Widths are stored less one: 3 bits give 1 to 8 exponent bits, 5 bits give 1 to 32 fraction
  // bits, of which a float can hold 23.
  const int exponent_bits = static_cast<int>(reader.Read(3)) + 1, fraction_bits = static_cast<int>(reader.Read(5)) + 1;
  Require(fraction_bits <= 23, "(fraction_length) <= (23)");
  const uint32_t base = reader.Read(8), all_ones = (1u << exponent_bits) - 1;
  Require(base >= 1 || !subnormals, "(exp_base) >= (1)");
  Require(uint64_t{count} * (1 + exponent_bits + fraction_bits) <= static_cast<uint64_t>(reader.Left()),
          "(cursor_data) < (data.size())");

  std::vector<float> values(count);
  for (float& value : values) {
    const uint32_t sign = reader.Read(1) << 31, exponent = reader.Read(exponent_bits);
    const uint32_t fraction = reader.Read(fraction_bits) << (23 - fraction_bits);
    uint32_t bits = fraction;
    // The highest exponent means infinity or NaN at every width, so base plays no part.
    if (exponent == all_ones) {
      bits |= 0x7F800000;
    } else if (exponent > 0) {
      // Exponent 1 maps to base. With base 113, exponent 15 becomes 112 + 15 = 127, which is 1.0
      // for a zero fraction; a result of 255 would read as infinity or NaN.
      Require(base - 1 + exponent <= 254, "(exp_base-1+exp) <= (254)");
      bits |= (base - 1 + exponent) << 23;
    } else if (fraction != 0 && subnormals) {  // fraction * 2^(base - 150)
      // The shift brings the highest set bit to bit 23, the implicit one. Base 113 and fraction
      // 2^13 give shift 10 and exponent 103, so 2^-24. Once shift reaches base, the result is a
      // subnormal float too and moves by base - 1.
      const uint32_t shift = std::countl_zero(fraction) - 8;
      bits = shift >= base ? fraction << (base - 1) : (base - shift) << 23 | (fraction << shift & 0x7FFFFF);
    }
    value = std::bit_cast<float>(bits | sign);
  }
  return values;
}

void ConstantDecode(const uint32_t* words, uint32_t count, uint32_t elements, float* destination) {
  if (count == elements) {
    if (elements > 0) std::memcpy(destination, words, uint64_t{4} * elements);  // without any, both may be null
    return;
  }
  BitReader reader(ConstantUncompress(words, count, elements));
  const bool sparse = reader.Flag();
  std::vector<uint32_t> gaps;  // zeros before each stored element
  if (sparse) {
    std::fill_n(destination, elements, 0.f);
    gaps = ConstantReadIndices(reader, elements);
    // Without stored elements the stream ends here and the constant is all zeros.
    if (gaps.empty()) return;
  }

  std::vector<float> values;
  if (reader.Flag()) {
    // The indices precede their codebook in the stream, so these two reads cannot trade places.
    const std::vector<uint32_t> indices = ConstantReadIndices(reader, elements);
    Require(!indices.empty(), "(codebook_element.size()) > (0)");
    const std::vector<float> codebook = ConstantReadFloats(reader, std::max(elements, 65536u));
    Require(!codebook.empty(), "(codebook.size()) > (0)");
    Require(sparse || indices.size() == elements, "(data.size()) == (codebook_element.size())");
    Require(!sparse || indices.size() == gaps.size(), "(diff.size()) == (codebook_element.size())");
    for (uint32_t index : indices) {
      Require(index < codebook.size(), "(index) < (codebook.size())");
      values.push_back(codebook[index]);
    }
  } else {
    values = ConstantReadFloats(reader, elements);
    Require(!values.empty(), "(codebook.size()) > (0)");
    Require(sparse || values.size() == elements, "(element_num) == (codebook.size())");
    Require(!sparse || values.size() == gaps.size(), "(diff.size()) == (codebook.size())");
  }

  if (!sparse) {
    std::ranges::copy(values, destination);
    return;
  }
  // Gaps 2, 0, 3 place the values at 2, 3 and 7, because the loop also steps over each element it
  // has written.
  uint64_t position = 0;
  for (size_t i = 0; i < gaps.size(); ++i, ++position) {
    position += gaps[i];
    Require(position < elements, "(position) < (element_num)");
    destination[position] = values[i];
  }
}

}  // namespace

// After false, destination may be partly written.
bool TryConstantDecode(const uint32_t* words, uint32_t count, uint32_t elements, float* destination,
                       const char** condition) {
  try {
    ConstantDecode(words, count, elements, destination);
    return true;
  } catch (const Refusal& refusal) {
    *condition = refusal.condition;
    return false;
  }
}

ConstantView Constants::Get(uint64_t index, bool lasting, std::string* refusal) {
  if (index >= entries_.size()) return {};
  auto& [stored, floats, lasts] = entries_[index];
  if (!floats) {
    if (!stored.bytes) return {};
    // Leaves at least 64 bytes, or 16 floats, behind the last element: 20 elements take 80 bytes,
    // rounded to 128, plus 64 makes 192.
    Block decoded(base::RoundUp<uint64_t>(uint64_t{4} * stored.elements, 64) + 64);
    auto* values = reinterpret_cast<float*>(decoded.data());
    if (stored.encoding == Encoding::kFloats) {
      std::memcpy(values, stored.bytes, stored.size);
    } else {
      // The stored bytes may lie at any address, so halves and words are read from an aligned
      // copy.
      std::vector<uint32_t> aligned((uint64_t{stored.size} + 3) / 4);
      std::memcpy(aligned.data(), stored.bytes, stored.size);
      const char* condition = nullptr;
      if (stored.encoding == Encoding::kHalves) {
        HalfArrayToFloat(reinterpret_cast<const uint16_t*>(aligned.data()), values, stored.elements);
      } else if (!TryConstantDecode(aligned.data(), aligned.size(), stored.elements, values, &condition)) {
        *refusal = "constant " + std::to_string(index) + ": " + condition;
        return {};
      }
    }
    // Stored after success alone; a damaged entry is tried and refused again at the next request.
    floats = std::move(decoded);
  }
  // One lasting request is enough; later requests cannot take it back.
  lasts |= lasting;
  return {reinterpret_cast<const float*>(floats.data()), stored.elements};
}

// Afterwards Get still serves decoded entries with a lasting user and gives null for the rest.
// Views of freed entries must no longer be used.
void Constants::Close() {
  for (auto& [stored, floats, lasting] : entries_) {
    stored.bytes = nullptr;
    if (!lasting) floats = {};
  }
}

}  // namespace vrk
