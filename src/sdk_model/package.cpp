#include "sdk_model/package.h"

#include <zlib.h>

#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <utility>

#include "base/android_log.h"
#include "base/numeric.h"

namespace protector {
namespace {

template <class T>
T Read(ByteView bytes, size_t at) {
  T value;
  if (at > bytes.size() || bytes.size() - at < sizeof(T)) throw PackageError{"it ends too early"};
  std::memcpy(&value, bytes.data() + at, sizeof(T));
  return value;
}

ByteView Part(ByteView bytes, uint64_t at, uint64_t size) {
  if (at > bytes.size() || bytes.size() - at < size) throw PackageError{"it ends too early"};
  return bytes.subspan(at, size);
}

void AppendBytes(Bytes* out, const void* data, size_t size) {
  std::copy_n(static_cast<const uint8_t*>(data), size, std::back_inserter(*out));
}

template <class T>
void Append(Bytes* out, T value) {
  AppendBytes(out, &value, sizeof(T));
}

bool StartsWith(ByteView bytes, std::string_view text) {
  return bytes.size() >= text.size() && std::memcmp(bytes.data(), text.data(), text.size()) == 0;
}

uint32_t Crc(ByteView bytes) { return static_cast<uint32_t>(crc32(0, bytes.data(), static_cast<uInt>(bytes.size()))); }

// ---- envelope: "KVEF", version, key id, CRC of the payload, 64-bit length, nonce, 0; then the enciphered payload ----

constexpr std::string_view kEnvelopeMagic = "KVEF";
constexpr size_t kEnvelopeHeader = 40;

constexpr std::array<uint8_t, 32> ReadKey(std::string_view hex) {
  std::array<uint8_t, 32> key{};
  for (size_t i = 0; i < 64; ++i) {
    const char c = hex[i];
    const int digit = c >= 'a' ? c - 'a' + 10 : c - '0';
    key[i / 2] = static_cast<uint8_t>(key[i / 2] * 16 + digit);
  }
  return key;
}
static_assert(sizeof(CVFACE_PACKAGE_KEY) == 65, "the package key has 64 hexadecimal digits, in small letters");
constexpr std::array<uint8_t, 32> kKey = ReadKey(CVFACE_PACKAGE_KEY);

// Adds the ChaCha20 key stream (RFC 8439) from block 0 on; the second time takes it off. It hides models from a casual
// look and proves nothing about the sender.
void Cipher(ByteView nonce, std::span<uint8_t> data) {
  std::array<uint32_t, 16> state{0x61707865, 0x3320646e, 0x79622d32, 0x6b206574};
  std::memcpy(&state[4], kKey.data(), 32);
  std::memcpy(&state[13], nonce.data(), 12);
  for (size_t at = 0; at < data.size(); at += 64, ++state[12]) {
    std::array<uint32_t, 16> x = state;
    const auto mix = [&x](int a, int b, int c, int d) {
      x[a] += x[b];
      x[d] = std::rotl(x[d] ^ x[a], 16);
      x[c] += x[d];
      x[b] = std::rotl(x[b] ^ x[c], 12);
      x[a] += x[b];
      x[d] = std::rotl(x[d] ^ x[a], 8);
      x[c] += x[d];
      x[b] = std::rotl(x[b] ^ x[c], 7);
    };
    for (int round = 0; round < 20; round += 2) {
      for (int i = 0; i < 4; ++i) mix(i, i + 4, i + 8, i + 12);
      for (int i = 0; i < 4; ++i) mix(i, (i + 1) % 4 + 4, (i + 2) % 4 + 8, (i + 3) % 4 + 12);
    }
    for (int i = 0; i < 16; ++i) x[i] += state[i];
    const auto* stream = reinterpret_cast<const uint8_t*>(x.data());
    for (size_t i = 0; i < std::min<size_t>(64, data.size() - at); ++i) data[at + i] ^= stream[i];
  }
}

Bytes OpenEnvelope(ByteView bytes) {
  const auto length = Read<uint64_t>(bytes, 16);
  if (Read<uint32_t>(bytes, 4) != 1 || Read<uint32_t>(bytes, 8) != 0 || Read<uint32_t>(bytes, 36) != 0)
    throw PackageError{"unknown envelope"};
  if (length < 1 || length > kMaxPackageBytes || length != bytes.size() - kEnvelopeHeader)
    throw PackageError{"wrong envelope size"};
  Bytes payload(bytes.begin() + kEnvelopeHeader, bytes.end());
  Cipher(Part(bytes, 24, 12), payload);
  if (Crc(payload) != Read<uint32_t>(bytes, 12)) throw PackageError{"damaged envelope"};
  return payload;
}

// ---- zip with a single entry ----

constexpr std::string_view kZipLocal = "PK\3\4", kZipCentral = "PK\1\2", kZipEnd = "PK\5\6";
constexpr uint16_t kStored = 0, kDeflated = 8;

Bytes Unzip(ByteView bytes) {
  const ByteView tail = bytes.last(std::min<size_t>(bytes.size(), 65557));
  const auto found = std::find_end(tail.begin(), tail.end(), kZipEnd.begin(), kZipEnd.end());
  if (found == tail.end()) throw PackageError{"zip without a directory"};
  const ByteView end(found, tail.end());
  if (Read<uint32_t>(end, 4) != 0 || Read<uint16_t>(end, 8) != 1 || Read<uint16_t>(end, 10) != 1)
    throw PackageError{"zip without exactly one entry"};

  const ByteView central = Part(bytes, Read<uint32_t>(end, 16), 46);
  const auto flags = Read<uint16_t>(central, 8), method = Read<uint16_t>(central, 10);
  const auto crc = Read<uint32_t>(central, 16), packed = Read<uint32_t>(central, 20),
             size = Read<uint32_t>(central, 24);
  const ByteView local = Part(bytes, Read<uint32_t>(central, 42), 30);
  if (!StartsWith(central, kZipCentral) || !StartsWith(local, kZipLocal)) throw PackageError{"damaged zip directory"};
  const uint64_t start =
      uint64_t{Read<uint32_t>(central, 42)} + 30 + Read<uint16_t>(local, 26) + Read<uint16_t>(local, 28);
  const ByteView data = Part(bytes, start, packed);
  // A small file must not ask for much memory, and no package is nearly as compressible.
  const bool plausible = size <= kMaxPackageBytes && size <= (1 << 20) + 100 * uint64_t{packed};
  if ((flags & 1) || !plausible) throw PackageError{"unsupported zip entry"};

  Bytes content(size);
  if (method == kStored && packed == size) {
    std::copy(data.begin(), data.end(), content.begin());
  } else if (method == kDeflated) {
    z_stream stream{};
    if (inflateInit2(&stream, -15) != Z_OK) throw std::bad_alloc();
    stream.next_in = const_cast<uint8_t*>(data.data());
    stream.avail_in = packed;
    stream.next_out = content.data();
    stream.avail_out = size;
    const int status = inflate(&stream, Z_FINISH);
    inflateEnd(&stream);
    if (status != Z_STREAM_END || stream.avail_out != 0) throw PackageError{"damaged zip entry"};
  } else {
    throw PackageError{"unsupported zip entry"};
  }
  if (Crc(content) != crc) throw PackageError{"damaged zip entry"};
  return content;
}

// ---- tar ----

constexpr size_t kBlock = 512;

struct TarHeader {  // ustar; numbers are octal text
  char name[100], mode[8], uid[8], gid[8], size[12], mtime[12], checksum[8], type, link[100], magic[6], version[2];
  char user[32], group[32], device[16], prefix[155], unused[12];
};
static_assert(sizeof(TarHeader) == kBlock);

template <size_t N>
std::string_view Text(const char (&field)[N]) {
  return {field, strnlen(field, N)};
}

template <size_t N>
uint64_t Octal(const char (&field)[N]) {
  uint64_t value = 0;
  std::string_view digits = Text(field);
  digits.remove_prefix(std::min(digits.find_first_not_of(' '), digits.size()));
  for (char c : digits.substr(0, digits.find(' '))) {
    if (c < '0' || c > '7') throw PackageError{"bad number in the tar"};
    value = value * 8 + static_cast<uint64_t>(c - '0');
  }
  return value;
}

uint64_t Checksum(TarHeader header) {
  std::fill(std::begin(header.checksum), std::end(header.checksum), ' ');
  uint64_t sum = 0;
  for (uint8_t byte : std::bit_cast<std::array<uint8_t, kBlock>>(header)) sum += byte;
  return sum;
}

std::map<std::string, ByteView, std::less<>> ReadTar(ByteView tar) {
  std::map<std::string, ByteView, std::less<>> files;
  for (uint64_t at = 0; at < tar.size();) {
    const ByteView block = Part(tar, at, kBlock);
    if (std::ranges::all_of(block, [](uint8_t byte) { return byte == 0; })) break;
    const auto header = Read<TarHeader>(block, 0);
    if (Octal(header.checksum) != Checksum(header)) throw PackageError{"damaged tar header"};
    const ByteView data = Part(tar, at + kBlock, Octal(header.size));
    at += kBlock + base::RoundUp<uint64_t>(data.size(), kBlock);
    if (header.type == 'L' || header.type == 'K') throw PackageError{"unsupported tar dialect"};
    if (header.type != '0' && header.type != 0 && header.type != '7') continue;
    std::string name(Text(header.name));
    if (std::string_view(header.magic, 6) == std::string_view("ustar\0", 6) && header.prefix[0])
      name = std::string(Text(header.prefix)) + "/" + name;
    if (name.starts_with("./")) name.erase(0, 2);
    files.emplace(std::move(name), data);
  }
  return files;
}

}  // namespace

void LogFailure(const char* what, std::string name) {
  std::ranges::replace_if(
      name, [](unsigned char c) { return c < ' '; }, '?');
  base::PrintModelFailure("[sdk_common] %s failed:%s", what, name.c_str());
}

TarModelResource::TarModelResource(Bytes package) : tar_(std::move(package)) {
  if (tar_.size() > kMaxPackageBytes + kEnvelopeHeader) throw PackageError{"it is too large"};
  if (StartsWith(tar_, kEnvelopeMagic)) tar_ = OpenEnvelope(tar_);
  if (StartsWith(tar_, kZipLocal)) tar_ = Unzip(tar_);
  files_ = ReadTar(tar_);
  const ByteView* description = FindFile("meta.conf");
  if (!description) throw PackageError{"no description"};
  // Its entries take many times their stored size in memory.
  if (description->size() > (1 << 20) ||
      !meta_.ParseFromArray(description->data(), static_cast<int>(description->size())))
    throw PackageError{"bad description"};
  if (meta_.name().size() > 255 || meta_.name().find('\0') != std::string::npos) throw PackageError{"bad name"};
}

const kv_model::ModelFile* TarModelResource::FindEntry(std::string_view name, bool custom) const {
  for (const auto& entry : meta_.model_file())  // the default of an absent type would be CUSTOM
    if (entry.has_type() && (entry.type() == kv_model::CUSTOM) == custom && entry.name() == name) return &entry;
  return nullptr;
}

const ByteView* TarModelResource::FindFile(std::string_view name) const {
  const auto file = files_.find(name);
  return file == files_.end() ? nullptr : &file->second;
}

Bytes WriteTar(const std::vector<PackageFile>& files) {
  Bytes tar;
  for (const auto& [name, data] : files) {
    TarHeader header{};
    if (name.size() > sizeof(header.name)) throw PackageError{"a file name is longer than 100 bytes"};
    if (data.size() > kMaxPackageBytes) throw PackageError{"a file is too large"};
    std::copy(name.begin(), name.end(), header.name);
    std::strcpy(header.mode, "0000644");
    std::strcpy(header.uid, "0000000");
    std::strcpy(header.gid, "0000000");
    std::snprintf(header.size, sizeof(header.size), "%011o", static_cast<unsigned>(data.size()));
    std::strcpy(header.mtime, "00000000000");
    header.type = '0';
    std::memcpy(header.magic, "ustar", sizeof(header.magic));
    std::memcpy(header.version, "00", sizeof(header.version));
    std::snprintf(header.checksum, sizeof(header.checksum), "%06o", static_cast<unsigned>(Checksum(header)));
    header.checksum[7] = ' ';
    Append(&tar, header);
    AppendBytes(&tar, data.data(), data.size());
    tar.resize(base::RoundUp(tar.size(), kBlock));
  }
  tar.resize(tar.size() + 2 * kBlock);
  return tar;
}

Bytes WriteZip(ByteView content) {
  Bytes packed(compressBound(content.size()));
  z_stream stream{};
  if (deflateInit2(&stream, 9, Z_DEFLATED, -15, 9, Z_DEFAULT_STRATEGY) != Z_OK) throw std::bad_alloc();
  stream.next_in = const_cast<uint8_t*>(content.data());
  stream.avail_in = static_cast<uInt>(content.size());
  stream.next_out = packed.data();
  stream.avail_out = static_cast<uInt>(packed.size());
  deflate(&stream, Z_FINISH);
  packed.resize(stream.total_out);
  deflateEnd(&stream);

  const std::string_view name = "package.tar";
  // What the local header and the directory have in common: version, flags, method, time, date, CRC, sizes, lengths.
  Bytes common;
  for (uint16_t word : {20, 0, int{kDeflated}, 0, 0x21}) Append(&common, word);
  Append(&common, Crc(content));
  Append(&common, static_cast<uint32_t>(packed.size()));
  Append(&common, static_cast<uint32_t>(content.size()));
  Append(&common, static_cast<uint32_t>(name.size()));

  Bytes zip;
  const auto add = [&zip](const auto& bytes) { AppendBytes(&zip, bytes.data(), bytes.size()); };
  add(kZipLocal);
  add(common);
  add(name);
  add(packed);
  const size_t directory = zip.size();
  add(kZipCentral);
  Append<uint16_t>(&zip, 20);
  add(common);
  add(Bytes(14));
  add(name);
  const size_t end = zip.size();
  add(kZipEnd);
  Append<uint32_t>(&zip, 0);
  Append<uint32_t>(&zip, 0x10001);
  Append(&zip, static_cast<uint32_t>(end - directory));
  Append(&zip, static_cast<uint32_t>(directory));
  Append<uint16_t>(&zip, 0);
  return zip;
}

Bytes WriteEnvelope(ByteView payload, const std::array<uint8_t, 12>& nonce) {
  Bytes sealed(kEnvelopeMagic.begin(), kEnvelopeMagic.end());
  for (uint32_t word : {1u, 0u, Crc(payload)}) Append(&sealed, word);
  Append<uint64_t>(&sealed, payload.size());
  Append(&sealed, nonce);
  Append<uint32_t>(&sealed, 0);
  AppendBytes(&sealed, payload.data(), payload.size());
  Cipher(nonce, std::span(sealed).subspan(kEnvelopeHeader));
  return sealed;
}

}  // namespace protector
