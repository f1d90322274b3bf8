#include "network/vrkwrapper/text/binary_weights.h"

#include <cstring>
#include <numeric>
#include <optional>
#include <span>

namespace qmt::vrkwrapper {
namespace {

constexpr uint8_t kVersion = 6;
enum Layout : uint8_t { kSequential = 0, kIndexed = 1 };
enum Kind : uint32_t { kNames = 1, kLayers = 2, kValues = 3 };

struct Table {
  uint32_t offset, entries, entry_size;
};

// What the entries of both tables begin with.
struct Section {
  uint32_t kind, offset, bytes, count;
};

// A layer: the number of its name, and how many values it has.
struct Head {
  size_t name;
  uint64_t count;
};

template <class Record>
bool ReadRecord(InputStream& in, Record* record) {
  return in.Read(record, sizeof *record) == sizeof *record;
}

// In pieces, so that the memory grows with what the stream holds and not with what it claims.
template <class T>
bool ReadList(InputStream& in, uint64_t count, std::vector<T>* list) {
  constexpr uint64_t kPiece = 1 << 14;
  list->clear();
  while (list->size() < count) {
    const size_t done = list->size(), piece = std::min(count - done, kPiece);
    list->resize(done + piece);
    if (in.Read(list->data() + done, piece * sizeof(T)) != piece * sizeof(T)) return false;
  }
  return true;
}

bool SeekTo(InputStream& in, uint64_t offset) { return in.Seek(offset, 0) == offset; }

bool ReadValues(InputStream& in, const std::vector<std::string>& names, const std::vector<Head>& heads,
                WeightsMap& weights) {
  for (const auto& [name, count] : heads) {
    std::vector<float> values;
    if (name >= names.size() || !ReadList(in, count, &values)) return false;
    weights.try_emplace(names[name], std::move(values));
  }
  return true;
}

bool ReadSequential(InputStream& in, WeightsMap& weights) {
  uint32_t entries;
  if (!ReadRecord(in, &entries)) return false;
  std::vector<std::string> names;
  std::vector<Head> heads;
  for (uint32_t i = 0; i < entries; ++i) {
    std::string& name = names.emplace_back();
    for (int c = in.GetChar(); c != 0; c = in.GetChar()) {
      if (c == InputStream::kEnd) return false;
      name += static_cast<char>(c);
    }
    uint32_t count;
    if (!ReadRecord(in, &count)) return false;
    heads.push_back({.name = i, .count = count});
  }
  return ReadValues(in, names, heads, weights);
}

// The last entry of that kind. An entry that is too short is filled with zeros.
std::optional<Section> FindSection(InputStream& in, const Table& table, Kind kind) {
  if (table.entry_size == 0 || !SeekTo(in, table.offset)) return std::nullopt;
  std::optional<Section> found;
  std::vector<uint8_t> bytes;
  for (uint32_t i = 0; i < table.entries; ++i) {
    if (!ReadList(in, table.entry_size, &bytes)) return std::nullopt;
    Section section = {};
    std::memcpy(&section, bytes.data(), std::min(bytes.size(), sizeof section));
    if (section.kind == kind) found = section;
  }
  return found;
}

bool ReadNames(InputStream& in, const Section& section, std::vector<std::string>* names) {
  std::vector<char> bytes;
  if (!SeekTo(in, section.offset) || !ReadList(in, section.bytes, &bytes)) return false;
  std::string name;
  for (char c : bytes) {
    if (c != 0) {
      name += c;
    } else {
      names->push_back(name);
      name.clear();
    }
  }
  return names->size() == section.count;
}

bool ReadHeads(InputStream& in, const Section& section, std::vector<Head>* heads) {
  std::vector<uint32_t> all;
  if (!SeekTo(in, section.offset) || !ReadList(in, section.bytes / 4, &all)) return false;
  std::span<const uint32_t> rest = all;
  while (!rest.empty()) {
    if (rest.size() < 2) return false;
    const uint32_t name = rest[0], blobs = rest[1];
    rest = rest.subspan(2);
    if (blobs > rest.size()) return false;
    const std::span<const uint32_t> counts = rest.first(blobs);
    heads->push_back({.name = name, .count = std::accumulate(counts.begin(), counts.end(), uint64_t{0})});
    rest = rest.subspan(blobs);
  }
  return heads->size() == section.count;
}

bool ReadIndexed(InputStream& in, WeightsMap& weights) {
  Table sections, data;
  if (!ReadRecord(in, &sections) || !ReadRecord(in, &data)) return false;
  const std::optional<Section> name_section = FindSection(in, sections, kNames);
  const std::optional<Section> layer_section = FindSection(in, sections, kLayers);
  const std::optional<Section> values = FindSection(in, data, kValues);
  if (!name_section || !layer_section || !values) return false;

  std::vector<std::string> names;
  std::vector<Head> heads;
  WeightsMap read;
  if (!ReadNames(in, *name_section, &names) || !ReadHeads(in, *layer_section, &heads)) return false;
  if (!SeekTo(in, values->offset) || !ReadValues(in, names, heads, read)) return false;
  weights.merge(read);
  return true;
}

}  // namespace

bool BinaryWeightsReader::Read(InputStream& in, WeightsMap& weights) {
  struct {
    uint8_t version, layout;
    uint16_t zero;
  } header;
  uint32_t spare;
  if (!ReadRecord(in, &header) || header.version != kVersion || header.layout > kIndexed || header.zero != 0)
    return false;
  if (!ReadRecord(in, &spare)) return false;
  return header.layout == kSequential ? ReadSequential(in, weights) : ReadIndexed(in, weights);
}

}  // namespace qmt::vrkwrapper
