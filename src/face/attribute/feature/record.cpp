/*
 * Makes, copies, frees, encodes and permutes feature records, each a single byte array with the
 * header in front and the floats right behind. The header's length is the only source for the
 * size: the span of values, the copies and the text are all derived from it. Decoding therefore
 * reads the header from the start of the text first, checks the whole text against its length, and
 * only then allocates and decodes everything. Permuting rewrites a record in place, while the way
 * back works on a copy and leaves its input alone.
 */
#include "face/attribute/feature/record.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>
#include <string_view>

#include "base/check.h"
#include "base/numeric.h"

namespace {

constexpr int32_t kHeaderBytes = sizeof(cv_feature_header_t);
// The 12 bytes of the header fill exactly four groups of four characters, so it can be decoded
// without touching the values.
constexpr size_t kHeaderCharacters = 16;

// A length no greater than the header, negative ones included, counts as no values. Bytes that do
// not fill a float are left out: a length of 22 gives 2 values.
size_t ValueCount(const cv_feature_header_t& header) {
  return header.len > kHeaderBytes ? (header.len - kHeaderBytes) / sizeof(float) : 0;
}

constexpr std::string_view kAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

uint8_t DigitOf(char character) { return static_cast<uint8_t>(kAlphabet.find(character)); }  // 255 for none

// Whether the text is what `bytes` bytes are encoded to: digits of six bits, padded to groups of four.
bool IsTextOf(std::string_view text, size_t bytes) {
  // Rounds up to whole digits: 12 bytes need 16, and 13 bytes need 18, which are padded to 20
  // characters with two equals signs.
  const size_t digits = (8 * bytes + 5) / 6;
  return text.size() == base::RoundUp<size_t>(digits, 4) &&
         text.substr(0, digits).find_first_not_of(kAlphabet) == text.npos &&
         text.find_first_not_of('=', digits) == text.npos;
}

}  // namespace

std::span<float> ValuesOf(cv_feature_header_t* record) {
  return {cv_common_feature_get_data(record), ValueCount(*record)};
}

std::span<const float> ValuesOf(const cv_feature_header_t* record) {
  return ValuesOf(const_cast<cv_feature_header_t*>(record));
}

cv_result_t cv_common_feature_release(cv_feature_header_t* record) {
  delete[] reinterpret_cast<uint8_t*>(record);
  return CV_OK;
}

cv_result_t cv_common_release_array_list(cv_feature_header_t** list, int count) {
  for (int i = 0; list && i < count; ++i) cv_common_feature_release(list[i]);
  delete[] list;
  return CV_OK;
}

FeaturePtr NewFeature(const cv_feature_header_t& header) {
  // The block never gets smaller than a header, whatever the length says, because the header is
  // constructed in it. The empty parentheses set the rest to zero.
  return FeaturePtr(new (new uint8_t[std::max(header.len, kHeaderBytes)]()) cv_feature_header_t(header));
}

FeaturePtr NewFeature(uint32_t model_version, std::span<const float> values) {
  // Keeps the length within int32_t; without this the cast below could wrap.
  if (values.size_bytes() > INT32_MAX - kHeaderBytes) throw std::bad_alloc();
  FeaturePtr record = NewFeature({.version = model_version & kFeatureModelBits,
                                  .reserved = 0,
                                  .len = kHeaderBytes + static_cast<int32_t>(values.size_bytes())});
  std::ranges::copy(values, ValuesOf(record.get()).begin());
  return record;
}

FeaturePtr CopyFeature(const cv_feature_header_t* record) {
  FeaturePtr copy = NewFeature(*record);
  std::ranges::copy(ValuesOf(record), ValuesOf(copy.get()).begin());
  return copy;
}

cv_result_t cv_common_feature_encode_base64(const cv_feature_header_t* record, char* text) {
  if (!record || !text) return CV_E_INVALID_ARGUMENT;
  const auto* bytes = reinterpret_cast<const uint8_t*>(record);
  int64_t outlen = 0;
  // Three bytes make a group of 24 bits, with zeros where the record has ended. A character is a
  // digit while its index is at most the number of bytes left: the single byte 77 gives digits 19
  // and 16, hence "TQ==".
  for (int64_t at = 0; at < record->len; at += 3) {
    const int64_t left = record->len - at;
    uint32_t group = 0;
    for (int i = 0; i < 3; ++i) group = group << 8 | (i < left ? bytes[at + i] : 0);
    for (int i = 0; i < 4; ++i) text[outlen + i] = i <= left ? kAlphabet[group >> (18 - 6 * i) & 63] : '=';
    outlen += 4;
  }
  text[outlen] = '\0';
  base::Assert(record->len < 1 || outlen == (int64_t{record->len} + 2) / 3 * 4,
               "outlen + 1 == ((((cv_feature_header_t*)(feature))->len+2)/3*4 + 1)");
  return CV_OK;
}

void Base64Decode(const char* text, size_t length, uint8_t* bytes, size_t* count) {
  *count = 0;
  const auto append = [&](int byte) {
    bytes[*count] = static_cast<uint8_t>(byte);
    ++*count;
  };
  for (size_t at = 0; at < length; at += 4) {
    char group[4] = {'=', '=', '=', '='};
    // The group starts out as padding, so a text that stops early decodes like a padded one: "TQ"
    // gives the byte 77, as "TQ==" does.
    std::memcpy(group, text + at, std::min<size_t>(4, length - at));
    const int a = DigitOf(group[0]), b = DigitOf(group[1]), c = DigitOf(group[2]), d = DigitOf(group[3]);
    append(a << 2 | (b >> 4 & 3));
    if (group[2] == '=') return;
    append(b << 4 | (c >> 2 & 15));
    if (group[3] == '=') return;
    append(c << 6 | d);
  }
}

cv_feature_header_t* cv_common_feature_decode_base64(const char* text) {
  const std::string_view whole = text ? text : "";
  if (whole.size() < kHeaderCharacters) return nullptr;
  cv_feature_header_t header{};
  size_t count = 0;
  Base64Decode(text, kHeaderCharacters, reinterpret_cast<uint8_t*>(&header), &count);
  // The length is compared with the header's size first, since a negative one would turn into a
  // huge size_t in IsTextOf. That test covers all characters, also the 16 already decoded, and
  // ensures that the second pass writes exactly as many bytes as were allocated.
  if (header.len < kHeaderBytes || !IsTextOf(whole, header.len)) return nullptr;
  FeaturePtr record = NewFeature(header);
  Base64Decode(text, whole.size(), reinterpret_cast<uint8_t*>(record.get()), &count);
  return record.release();
}

cv_result_t cv_common_feature_permute(cv_feature_header_t* record) {
  if (!record) return CV_E_INVALID_ARGUMENT;
  record->version |= kFeaturePermuted;
  for (float& value : ValuesOf(record)) {
    // The value 0 falls into step 256, which is named 329. The value 1 would give step 512 and is
    // clamped to 511.
    const int step = std::clamp(base::Saturate<int>(std::fma(value, 256.f, 256.f)), 0, kFeatureSteps - 1);
    value = static_cast<float>(NameOfStep(step));
  }
  return CV_OK;
}

cv_result_t cv_common_feature_depermute(const cv_feature_header_t* record, cv_feature_header_t** out) {
  if (!record || !out || !IsPermuted(*record) || record->len <= kHeaderBytes) return CV_E_INVALID_ARGUMENT;
  FeaturePtr plain = CopyFeature(record);
  // Clears the permuted bit together with all others above the model version.
  plain->version &= kFeatureModelBits;
  for (float& value : ValuesOf(plain.get())) {
    const int name = base::Saturate<int>(value);
    // The copy is freed on this return and *out is left untouched.
    if (!IsStepName(name)) return kNoFeatureStep;
    value = ValueOfName(name);
  }
  *out = plain.release();
  return CV_OK;
}
