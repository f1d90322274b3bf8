// The JSON settings of model packages. Reading never fails on a value of an unexpected kind: it counts as 0, false, an
// empty text or no items. A missing key, a key of something that is no object and an index past the end are null.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <initializer_list>
#include <istream>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

namespace kvsdk {

struct JsonValue;

class Json {
 public:
  Json() = default;  // null

  // Nothing when the stream does not hold exactly one JSON value, or one nested deeper than 100 levels. `error` takes
  // what is wrong, and where.
  static std::optional<Json> Parse(std::istream& in, std::string* error = nullptr);

  Json operator[](std::string_view key) const;
  Json operator[](size_t index) const;
  size_t size() const;  // items of a list, else 0
  // The keys of an object with their values; of equal keys the last one counts.
  std::map<std::string, Json> Members() const;

  bool IsNull() const;
  bool IsBool() const;
  bool IsNumber() const;
  bool IsText() const;
  bool IsList() const;
  bool IsObject() const;

  bool Bool() const;
  double Number() const;
  int Integer() const;  // truncated toward zero, limited to the range of an int
  std::string Text() const;

 private:
  explicit Json(std::shared_ptr<const JsonValue> value) : value_(std::move(value)) {}

  template <class T>
  const T* As() const;

  std::shared_ptr<const JsonValue> value_;  // shares the whole document
};

inline void Convert(const Json& value, bool* out) { *out = value.Bool(); }
inline void Convert(const Json& value, int* out) { *out = value.Integer(); }
inline void Convert(const Json& value, float* out) { *out = static_cast<float>(value.Number()); }
inline void Convert(const Json& value, std::string* out) { *out = value.Text(); }

// Takes as many items as there are places; the other places keep their values.
template <class T, size_t kSize>
void Convert(const Json& value, std::array<T, kSize>* out) {
  for (size_t i = 0; i < std::min(value.size(), kSize); ++i) Convert(value[i], &(*out)[i]);
}

template <class T>
void Convert(const Json& value, std::vector<T>* out) {
  out->assign(value.size(), T());
  for (size_t i = 0; i < out->size(); ++i) Convert(value[i], &(*out)[i]);
}

// Appends a single text, or every item of a list. False for a value of another kind.
bool AppendTexts(const Json& value, std::vector<std::string>* out);

// The position of a text among the words. False for a text that is none of them; another kind of value changes nothing.
bool ReadChoice(const Json& value, std::initializer_list<std::string_view> words, int* position);

// The settings of a component are a table: a key, and what its value does to the record. A reader answers false for a
// value that the component cannot work with. The rows are read in order.
template <class Record>
struct JsonField {
  const char* key;
  bool (*read)(const Json& value, Record& record);
};

template <class Record>
bool ReadFields(const Json& object, std::type_identity_t<std::span<const JsonField<Record>>> fields, Record& record) {
  return std::all_of(fields.begin(), fields.end(),
                     [&](const JsonField<Record>& field) { return field.read(object[field.key], record); });
}

template <class Member>
struct MemberOf;
template <class T, class Record>
struct MemberOf<T Record::*> {
  using Owner = Record;
  using Type = T;
};
template <auto kMember>
using OwnerOf = typename MemberOf<decltype(kMember)>::Owner;

// The value is converted whatever it is.
template <auto kMember>
bool Always(const Json& value, OwnerOf<kMember>& record) {
  Convert(value, &(record.*kMember));
  return true;
}

// A null leaves the member as it is.
template <auto kMember>
bool IfPresent(const Json& value, OwnerOf<kMember>& record) {
  return value.IsNull() || Always<kMember>(value, record);
}

// In place of a null the member takes the value of another one, which stands earlier in the table.
template <auto kMember, auto kOther>
bool PresentOr(const Json& value, OwnerOf<kMember>& record) {
  record.*kMember = record.*kOther;
  return IfPresent<kMember>(value, record);
}

// A null makes reading fail.
template <auto kMember>
bool Required(const Json& value, OwnerOf<kMember>& record) {
  return !value.IsNull() && Always<kMember>(value, record);
}

// A text or a list of them is added to the member; any other value makes reading fail.
template <auto kMember>
bool Appended(const Json& value, OwnerOf<kMember>& record) {
  return AppendTexts(value, &(record.*kMember));
}

template <auto kMember>
bool AppendedIfPresent(const Json& value, OwnerOf<kMember>& record) {
  return value.IsNull() || Appended<kMember>(value, record);
}

// A value of another kind than the member makes reading fail.
template <auto kMember>
bool OfSameKind(const Json& value, OwnerOf<kMember>& record) {
  using Type = typename MemberOf<decltype(kMember)>::Type;
  const bool same = std::is_same_v<Type, bool>          ? value.IsBool()
                    : std::is_arithmetic_v<Type>        ? value.IsNumber()
                    : std::is_same_v<Type, std::string> ? value.IsText()
                                                        : value.IsList();
  return same && Always<kMember>(value, record);
}

// A value of another kind than the member leaves it as it is.
template <auto kMember>
bool IfSameKind(const Json& value, OwnerOf<kMember>& record) {
  OfSameKind<kMember>(value, record);
  return true;
}

}  // namespace kvsdk
