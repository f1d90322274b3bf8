// The bytes of a model package: a tar archive with the description "meta.conf", possibly inside a zip, possibly inside
// an enciphered envelope. A package is a stranger's file at every level.
#pragma once

#include <array>
#include <cstdint>
#include <exception>
#include <functional>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "sdk_model/kv_model.pb.h"

namespace protector {

using Bytes = std::vector<uint8_t>;
using ByteView = std::span<const uint8_t>;

inline constexpr size_t kMaxPackageBytes = size_t{1} << 30;  // at every level

class PackageError : public std::exception {
 public:
  explicit PackageError(const char* reason) : reason_(reason) {}
  const char* what() const noexcept override { return reason_; }

 private:
  const char* reason_;
};

// Prints "[sdk_common] WHAT failed:NAME". It stays one line whatever the name holds.
void LogFailure(const char* what, std::string name);

// An opened package. Its constructor throws PackageError.
class TarModelResource {
 public:
  TarModelResource() = default;
  explicit TarModelResource(Bytes package);
  TarModelResource(const TarModelResource&) = delete;

  const kv_model::ModelMeta& meta() const { return meta_; }
  // The first entry of this name that is custom, or the first that is a model. Null when there is none.
  const kv_model::ModelFile* FindEntry(std::string_view name, bool custom) const;
  // A file of the package; null when it is missing.
  const ByteView* FindFile(std::string_view name) const;

 private:
  Bytes tar_;
  std::map<std::string, ByteView, std::less<>> files_;
  // Outside an arena, the parser loses the entry that it is adding when memory runs out.
  google::protobuf::Arena arena_;
  kv_model::ModelMeta& meta_ = *google::protobuf::Arena::CreateMessage<kv_model::ModelMeta>(&arena_);
};

struct PackageFile {
  std::string name;
  Bytes data;
};

// The way back. The same input gives the same bytes.
Bytes WriteTar(const std::vector<PackageFile>& files);
Bytes WriteZip(ByteView content);
Bytes WriteEnvelope(ByteView payload, const std::array<uint8_t, 12>& nonce);

}  // namespace protector
