/*
 * Converts a network description to one run of bytes and back. Read works from the outside in:
 * header and checksum first, then the records, then names, constants and index lists, and at last
 * CheckGraph over the whole description. Reader and writer both take their offsets from Sections,
 * which keeps them in step. Tensor indices and parameter words share one pool that begins with the
 * network's inputs and outputs. A broken rule is thrown as Damage, and ReadContainer turns it into
 * a status. Constants are not copied on reading, so the container's bytes must outlive their use.
 */
#include "network/runtime/container.h"

#include <zlib.h>

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstring>
#include <span>
#include <tuple>
#include <unordered_map>
#include <unordered_set>

namespace vrk {
namespace {

constexpr char kMagic[4] = {'v', 'n', 'c', 'r'};
constexpr uint32_t kVersion = 1, kKeep = 1;

// This and the records below are copied to and from the file byte by byte, so the order and width
// of their fields are the format itself, in the byte order of the machine.
struct Header {
  char magic[4];
  uint32_t version;
  uint64_t file_size;
  uint32_t crc;  // of everything behind it
  uint32_t reserved0;
  uint32_t tensors, kernels, inputs, outputs, constants, pool_words, string_bytes;
  uint32_t reserved1;
  uint64_t data_bytes;
};
struct TensorRecord {
  uint32_t name;
  uint8_t layout, element, flags, reserved0;
  uint32_t dims[4];
  float scale, minimum;
  uint32_t zero_point, bits;
  uint32_t reserved1[6];
};
struct KernelRecord {
  uint32_t type, first_tensor;
  uint16_t inputs, outputs;
  uint32_t first_word, words;
  uint32_t reserved[3];
};
struct ConstantRecord {
  uint64_t offset;
  uint32_t bytes, elements, encoding, reserved;
};
// Guards the format against padding or a changed field: another size would move everything behind
// the record.
static_assert(sizeof(Header) == 64 && sizeof(TensorRecord) == 64 && sizeof(KernelRecord) == 32 &&
              sizeof(ConstantRecord) == 24);

// Where the sections lie. Every count is below 2^32, so nothing overflows.
struct Sections {
  // Each initializer uses the member before it, so the order of declaration matters. With 2
  // tensors, 1 kernel, 1 constant, 10 pool words and 20 string bytes: kernels at 192, constants at
  // 224, pool at 248, strings at 288, and data at 308 rounded up to 320.
  uint64_t tensors, kernels, constants, pool, strings, data, end;
  explicit Sections(const Header& header)
      : tensors(sizeof(Header)),
        kernels(tensors + sizeof(TensorRecord) * uint64_t{header.tensors}),
        constants(kernels + sizeof(KernelRecord) * uint64_t{header.kernels}),
        pool(constants + sizeof(ConstantRecord) * uint64_t{header.constants}),
        strings(pool + 4 * uint64_t{header.pool_words}),
        data(base::RoundUp<uint64_t>(strings + header.string_bytes, 64)),
        end(data + header.data_bytes) {}
};

// The checksum starts at byte 20. It leaves out its own field, so it can be filled in last, and
// the magic, version and size, which Read compares directly.
constexpr size_t kAfterCrc = offsetof(Header, reserved0);

// No container is read beyond 2^31 bytes, so the length fits.
uint32_t Crc(const uint8_t* bytes, uint64_t size) {
  return crc32(0, bytes + kAfterCrc, static_cast<uInt>(size - kAfterCrc));
}

// A broken rule of the format; does not leave this file.
struct Damage {
  std::string cause;
};

void Require(bool holds, const char* cause) {
  if (!holds) throw Damage{cause};
}
// Joins the name to the cause when the rule is broken, so passing checks build no strings.
void Require(bool holds, const char* cause, std::string_view name) {
  if (!holds) throw Damage{std::string(cause) + " " + std::string(name)};
}

// Both ends are included.
bool Between(uint64_t value, uint64_t least, uint64_t most) { return value >= least && value <= most; }

bool AllZero(std::span<const uint32_t> words) {
  return std::ranges::all_of(words, [](uint32_t word) { return word == 0; });
}
bool UsesReserved(const Header& header) { return header.reserved0 || header.reserved1; }
bool UsesReserved(const TensorRecord& record) {
  // Values above kKeep have a bit set that has no meaning here, so they count as reserved too.
  return record.flags > kKeep || record.reserved0 || !AllZero(record.reserved1);
}
bool UsesReserved(const KernelRecord& record) { return !AllZero(record.reserved); }
bool UsesReserved(const ConstantRecord& record) { return record.reserved != 0; }

// Copies instead of casting the pointer, since the container may lie at any alignment. With a
// count of 0 there is nothing to copy and data() may be null.
template <class Record>
std::vector<Record> ReadRecords(const uint8_t* from, uint32_t count) {
  std::vector<Record> records(count);
  if (count) std::memcpy(records.data(), from, sizeof(Record) * uint64_t{count});
  return records;
}

RuntimeTensor ReadTensor(const TensorRecord& record, std::string_view name) {
  RuntimeTensor tensor;
  tensor.name = name;
  tensor.layout = static_cast<Layout>(record.layout);
  tensor.element = static_cast<Element>(record.element);
  tensor.keep = record.flags & kKeep;
  tensor.codes = {record.scale, record.minimum, record.zero_point, record.bits};
  const bool floats = tensor.element == Element::kFloat;
  // Both element kinds may be plain; otherwise floats need kBlocked and codes need kBlocked8. The
  // casts above accept any byte, so this is where unknown values stop.
  Require((floats || tensor.element == Element::kCode) &&
              (tensor.IsPlain() || tensor.layout == (floats ? Layout::kBlocked : Layout::kBlocked8)),
          "unknown form of tensor", name);
  Require(tensor.SetDims(record.dims[0], record.dims[1], record.dims[2], record.dims[3]) == kOk,
          "bad extents of tensor", name);
  // Applies to codes alone; floats ignore these fields. The range of bits is tested first because
  // the shift relies on it: 3 bits allow zero points 0 to 7.
  Require(floats || (Between(record.bits, 1, 8) && std::isfinite(record.scale) && record.scale > 0 &&
                     std::isfinite(record.minimum) && record.zero_point < 1u << record.bits),
          "bad code range of tensor", name);
  return tensor;
}

// Network inputs are there from the start; every other tensor comes from exactly one kernel before it is read.
void CheckGraph(const NetworkDescription& network) {
  std::vector<bool> there(network.tensors.size());
  const auto produce = [&](uint32_t tensor, const char* cause) {
    Require(!there[tensor], cause, network.tensors[tensor].name);
    there[tensor] = true;
  };
  for (uint32_t input : network.inputs) produce(input, "network input named twice:");
  std::vector<bool> named(network.tensors.size());
  for (uint32_t output : network.outputs) {
    Require(!named[output], "network output named twice:", network.tensors[output].name);
    named[output] = true;
  }
  for (const KernelEntry& kernel : network.kernels) {
    // Inputs are checked before the kernel's own outputs are marked, so a kernel cannot read what
    // it computes itself.
    for (uint32_t input : kernel.inputs)
      Require(there[input], "read before it is computed:", network.tensors[input].name);
    for (uint32_t output : kernel.outputs) produce(output, "computed twice:");
  }
  // Covers the network outputs as well: when every tensor is there at the end, they are too.
  const auto missing = std::ranges::find(there, false);
  if (missing != there.end()) throw Damage{"never computed: " + network.tensors[missing - there.begin()].name};
}

// The order of the checks matters, because each step relies on what the earlier ones have
// established. Appends to the description, which therefore has to come in empty: indices count
// from its first tensor.
void Read(const uint8_t* bytes, uint64_t size, NetworkDescription* network) {
  Require(Between(size, sizeof(Header), uint64_t{1} << 31), "not a container: its size");
  Header header;
  std::memcpy(&header, bytes, sizeof header);
  Require(!std::memcmp(header.magic, kMagic, sizeof kMagic), "not a container: its first bytes");
  Require(header.version == kVersion, "unknown version");
  Require(header.file_size == size, "the size stored in it differs");
  Require(Between(header.tensors, 1, 65536) && Between(header.kernels, 1, 65536) && Between(header.inputs, 1, 256) &&
              Between(header.outputs, 1, 256) && header.constants <= 65536 && header.pool_words <= 1 << 24 &&
              Between(header.string_bytes, 1, 1 << 24),
          "bad counts");
  // data_bytes is the one 64-bit count in the header; this limit keeps the sum for the end of the
  // sections from wrapping.
  Require(header.data_bytes <= size, "bad counts");
  const Sections at(header);
  // With the end equal to the size, every section lies inside the bytes, and the copies below need
  // no bounds checks of their own.
  Require(at.end == size, "the sections do not fill it");
  Require(Crc(bytes, size) == header.crc, "damaged: the checksum differs");

  const auto tensors = ReadRecords<TensorRecord>(bytes + at.tensors, header.tensors);
  const auto kernels = ReadRecords<KernelRecord>(bytes + at.kernels, header.kernels);
  const auto constants = ReadRecords<ConstantRecord>(bytes + at.constants, header.constants);
  const auto pool = ReadRecords<uint32_t>(bytes + at.pool, header.pool_words);
  const auto uses_reserved = [](const auto& record) { return UsesReserved(record); };
  Require(!UsesReserved(header) && std::ranges::none_of(tensors, uses_reserved) &&
              std::ranges::none_of(kernels, uses_reserved) && std::ranges::none_of(constants, uses_reserved),
          "reserved words are used");

  const std::string_view strings(reinterpret_cast<const char*>(bytes + at.strings), header.string_bytes);
  // Gives a view into the container. The terminator must lie within 256 bytes of the start and
  // inside the strings, so a name has 1 to 255 characters.
  const auto name = [&](uint32_t offset) {
    Require(offset < strings.size(), "a name outside the strings");
    const std::string_view text = strings.substr(offset, 256);
    const size_t length = text.find('\0');
    Require(length != 0 && length != text.npos, "an empty or endless name");
    return text.substr(0, length);
  };
  std::unordered_set<std::string_view> names;
  for (const TensorRecord& record : tensors)
    Require(names.insert(name(record.name)).second, "two tensors named", name(record.name));
  // Called for its checks alone; the types are fetched again when the kernels are built.
  for (const KernelRecord& record : kernels) name(record.type);

  for (const TensorRecord& record : tensors) network->tensors.push_back(ReadTensor(record, name(record.name)));

  uint64_t decoded = 0;
  for (const ConstantRecord& record : constants) {
    const uint64_t elements = record.elements, length = record.bytes;
    // The length must fit the encoding: 100 elements take 400 bytes as floats and 200 as halves.
    // An encoded entry is whole words, at least the two that hold its lengths.
    Require(Between(elements, 1, kMaxElements) && record.encoding <= 2 && record.offset % 64 == 0 &&
                (record.encoding == 0   ? length == 4 * elements
                 : record.encoding == 1 ? length == 2 * elements
                                        : length % 4 == 0 && length >= 8),
            "bad constant record");
    // Counts the size after decoding, which can be far larger than the stored bytes; the limit
    // below applies to the sum.
    decoded += 4 * elements;
    // Subtracts rather than adds, because offset may be any 64-bit value and offset + length could
    // wrap. The first test keeps the difference from going below zero.
    Require(record.offset <= header.data_bytes && length <= header.data_bytes - record.offset,
            "a constant outside the data");
    network->constants.push_back(
        {bytes + at.data + record.offset, record.bytes, record.elements, static_cast<Encoding>(record.encoding)});
  }
  Require(decoded <= kMaxBlockBytes, "too many constants");

  // Both arguments are 64 bits wide and come from fields of at most 32 bits, so the sum cannot
  // wrap.
  const auto slice = [&](uint64_t first, uint64_t count) {
    Require(first + count <= pool.size(), "a range outside the pool");
    return std::vector<uint32_t>(pool.begin() + first, pool.begin() + first + count);
  };
  // Like slice, and also checks that each word names a tensor; CheckGraph depends on this.
  const auto indices = [&](uint64_t first, uint64_t count) {
    std::vector<uint32_t> list = slice(first, count);
    Require(std::ranges::all_of(list, [&](uint32_t index) { return index < tensors.size(); }), "a bad tensor index");
    return list;
  };
  // The network's inputs open the pool and its outputs follow at once, so neither list needs a
  // stored position.
  network->inputs = indices(0, header.inputs);
  network->outputs = indices(header.inputs, header.outputs);
  uint64_t used = 0;
  for (const KernelRecord& record : kernels) {
    // Records may share pool words, but not so many that small files become large networks.
    used += record.inputs + uint64_t{record.outputs} + record.words;
    Require(used <= 1 << 24, "kernels with too many words");
    // A kernel's outputs stand right behind its inputs: first_tensor 7 with 2 inputs and 1 output
    // means words 7 and 8, then 9.
    network->kernels.push_back({std::string(name(record.type)), indices(record.first_tensor, record.inputs),
                                indices(uint64_t{record.first_tensor} + record.inputs, record.outputs),
                                slice(record.first_word, record.words)});
  }
  CheckGraph(*network);
}

}  // namespace

// After a failure the description may be partly filled and should be dropped. The cause is written
// on failure alone.
int ReadContainer(const void* bytes, uint64_t size, NetworkDescription* network, std::string* cause) {
  try {
    Read(static_cast<const uint8_t*>(bytes), size, network);
    return kOk;
  } catch (const Damage& damage) {
    *cause = damage.cause;
    return kInvalidData;
  }
}

std::vector<uint8_t> WriteContainer(const NetworkDescription& network) {
  std::string strings;
  std::unordered_map<std::string, uint32_t> offsets;
  // Gives the offset of a string and appends it at first use, with its terminator: "a", "conv",
  // "a" get 0, 2 and 0.
  const auto name = [&](const std::string& text) {
    const auto [entry, fresh] = offsets.try_emplace(text, strings.size());
    if (fresh) strings.append(text).push_back('\0');
    return entry->second;
  };
  std::vector<uint32_t> pool;
  // Appends the words to the pool and returns where they start.
  const auto add = [&](const std::vector<uint32_t>& words) {
    pool.insert(pool.end(), words.begin(), words.end());
    return static_cast<uint32_t>(pool.size() - words.size());
  };
  // These two come before anything else enters the pool, as Read expects them at its beginning.
  add(network.inputs);
  add(network.outputs);

  std::vector<TensorRecord> tensors;
  for (const RuntimeTensor& tensor : network.tensors) {
    TensorRecord record{};
    record.name = name(tensor.name);
    record.layout = static_cast<uint8_t>(tensor.layout);
    record.element = static_cast<uint8_t>(tensor.element);
    record.flags = tensor.keep ? kKeep : 0;
    std::ranges::copy(tensor.dims, record.dims);
    // Float tensors keep zeros here, so leftover code values in a description do not change the
    // bytes.
    if (tensor.element == Element::kCode)
      std::tie(record.scale, record.minimum, record.zero_point, record.bits) =
          std::tie(tensor.codes.scale, tensor.codes.minimum, tensor.codes.zero_point, tensor.codes.bits);
    tensors.push_back(record);
  }
  std::vector<KernelRecord> kernels;
  for (const KernelEntry& kernel : network.kernels) {
    KernelRecord record{};
    record.type = name(kernel.type);
    // The outputs must be added right after the inputs, with no other add between them, because
    // the record stores one start for both.
    record.first_tensor = add(kernel.inputs);
    record.inputs = static_cast<uint16_t>(kernel.inputs.size());
    record.outputs = static_cast<uint16_t>(kernel.outputs.size());
    add(kernel.outputs);
    record.first_word = add(kernel.words);
    record.words = kernel.words.size();
    kernels.push_back(record);
  }
  std::vector<ConstantRecord> constants;
  uint64_t data_bytes = 0;
  for (const StoredConstant& constant : network.constants) {
    // Read demands offsets in steps of 64. Constants of 100 and 40 bytes lie at 0 and 128, and
    // data_bytes ends at 168.
    const uint64_t offset = base::RoundUp<uint64_t>(data_bytes, 64);
    constants.push_back({offset, constant.size, constant.elements, static_cast<uint32_t>(constant.encoding), 0});
    data_bytes = offset + constant.size;
  }

  Header header{};
  header.version = kVersion;
  header.tensors = tensors.size();
  header.kernels = kernels.size();
  header.inputs = network.inputs.size();
  header.outputs = network.outputs.size();
  header.constants = constants.size();
  header.pool_words = pool.size();
  // The rounding adds up to 3 zero bytes behind the last terminator; Sections must see the rounded
  // count, as the reader will.
  header.string_bytes = base::RoundUp<size_t>(strings.size(), 4);
  header.data_bytes = data_bytes;
  std::memcpy(header.magic, kMagic, sizeof kMagic);
  const Sections at(header);
  header.file_size = at.end;

  // Starts out as zeros, so the gaps before the data and between constants have fixed contents,
  // and so does the checksum over them.
  std::vector<uint8_t> bytes(at.end);
  const auto put = [&](uint64_t offset, const void* from, uint64_t size) {
    // An empty vector may give a null pointer, which memcpy must not get even for 0 bytes.
    if (size) std::memcpy(bytes.data() + offset, from, size);
  };
  put(0, &header, sizeof header);
  put(at.tensors, tensors.data(), tensors.size() * sizeof(TensorRecord));
  put(at.kernels, kernels.data(), kernels.size() * sizeof(KernelRecord));
  put(at.constants, constants.data(), constants.size() * sizeof(ConstantRecord));
  put(at.pool, pool.data(), pool.size() * sizeof(uint32_t));
  put(at.strings, strings.data(), strings.size());
  for (size_t i = 0; i < constants.size(); ++i)
    put(at.data + constants[i].offset, network.constants[i].bytes, constants[i].bytes);
  // Comes last, since it covers all the sections. The header was copied with a crc of 0, and the
  // real one is then written over it.
  const uint32_t crc = Crc(bytes.data(), bytes.size());
  std::memcpy(bytes.data() + offsetof(Header, crc), &crc, sizeof crc);
  return bytes;
}

}  // namespace vrk
