// One reader for both forms of a description, message and text:
//
//   const auto read = layer.Block(FIELD(power_param));
//   read(scale, FIELD(scale));
//
// `read` changes its target only when the setting is there, and tells whether it was. So the value that a member starts
// with is its default, whatever the schema says. The type of the target decides how a text is converted.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <type_traits>
#include <vector>

#include "network/vrkwrapper/layer.h"
#include "network/vrkwrapper/layers/reporter.h"
#include "network/vrkwrapper/messages.h"
#include "network/vrkwrapper/text/prototxt.h"

namespace qmt::vrkwrapper {

// A key of the text, and the accessors of the field that has this name in the message.
template <class Get, class Has>
struct Field {
  Field(const char* key, Get get, Has has) : key(key), get(get), has(has) {}

  const char* key;
  Get get;
  Has has;  // never called for a list
};

#define FIELD_WITH_KEY(name, key)                                                \
  Field(                                                                         \
      key, [](const auto& message) -> decltype(auto) { return message.name(); }, \
      [](const auto& message) { return message.has_##name(); })
#define FIELD(name) FIELD_WITH_KEY(name, #name)

// A value of an enumeration, and what a text calls it.
struct Named {
  const char* name;
  int32_t value;
};
constexpr int32_t kUnknownName = -1;

struct Pair {
  int32_t h = 0, w = 0;
};

// What a type takes for the values of Sides that are not given.
struct Fallback {
  int32_t absent = 0;        // for `shared`
  int32_t missing_half = 0;  // for `h` or `w`
};

// A setting such as a kernel or a stride, which is given for both directions or for each. The types differ in what
// counts when both ways are used.
struct Sides {
  std::optional<int32_t> shared, h, w;

  Pair SharedFirst() const { return shared ? Shared({}) : Each({}); }
  Pair EachIfHeight(Fallback fallback = {}) const { return h ? Each(fallback) : Shared(fallback); }
  Pair EachIfEither(Fallback fallback = {}) const { return h || w ? Each(fallback) : Shared(fallback); }
  Pair EachIfBoth(Fallback fallback = {}) const { return h && w ? Each(fallback) : Shared(fallback); }

 private:
  Pair Shared(Fallback fallback) const {
    const int32_t value = shared.value_or(fallback.absent);
    return {.h = value, .w = value};
  }
  Pair Each(Fallback fallback) const {
    return {.h = h.value_or(fallback.missing_half), .w = w.value_or(fallback.missing_half)};
  }
};

// The strides of Pooling and Deconvolution. Where one direction is given alone, texts and messages differ in the other.
Pair ReadStrides(const auto& read) {
  constexpr Fallback kOfText = {.absent = 1, .missing_half = 1}, kOfMessage = {.absent = 1, .missing_half = 0};
  const Sides strides = read.SidesOf(FIELD(stride), FIELD(stride_h), FIELD(stride_w));
  return strides.EachIfEither(read.is_text() ? kOfText : kOfMessage);
}

// A description counts axes from the batch on, a negative one from the end. Dims start at the width.
constexpr int64_t RaisedAxis(int64_t axis) { return axis < 0 ? axis + 4 : axis; }
constexpr int64_t DimOfAxis(int64_t axis) { return 3 - axis; }
constexpr bool IsAxis(int64_t axis) { return axis >= 0 && axis < 4; }

template <class Message>
class SettingsBlock {
 public:
  SettingsBlock(const Message* message, PrototxtNode text) : message_(message), text_(text) {}

  // For the few places where the two forms differ.
  bool is_text() const { return !message_; }
  const Message& message() const { return *message_; }
  const PrototxtNode& text() const { return text_; }

  // An inner block. An absent one is empty.
  auto Block(const auto& field) const {
    using Inner = std::remove_cvref_t<decltype(field.get(*message_))>;
    return SettingsBlock<Inner>(is_text() ? nullptr : &field.get(*message_), text_.child(field.key));
  }

  // A number, a bool or a string.
  template <class Value>
  bool operator()(Value& target, const auto& field) const {
    if (is_text()) return text_.get(field.key, &target);
    if (field.has(*message_)) target = static_cast<Value>(field.get(*message_));
    return field.has(*message_);
  }

  template <class Value>
  bool operator()(std::optional<Value>& target, const auto& field) const {
    Value value{};
    if (!(*this)(value, field)) return false;
    target = value;
    return true;
  }

  // A list. An entry of a text that is no number counts as `unreadable`.
  template <class Value>
  bool operator()(std::vector<Value>& target, const auto& field, std::type_identity_t<Value> unreadable = 0) const {
    const size_t count = is_text() ? text_.count(field.key) : field.get(*message_).size();
    if (count > 0) target.resize(count);
    for (size_t i = 0; i < count; ++i)
      target[i] = is_text() ? text_.find<Value>(field.key, i).value_or(unreadable) : field.get(*message_)[i];
    return count > 0;
  }

  // An enumeration, as the value that it has in the schema. A text that `names` lacks gives `other`.
  bool operator()(int32_t& target, const auto& field, std::span<const Named> names,
                  int32_t other = kUnknownName) const {
    if (!is_text()) return (*this)(target, field);
    std::string word;
    if (!text_.getString(field.key, &word)) return false;
    target = other;
    for (const Named& named : names)
      if (word == named.name) target = named.value;
    return true;
  }

  Sides SidesOf(const auto& shared, const auto& h, const auto& w) const {
    Sides sides;
    (*this)(sides.shared, shared);
    (*this)(sides.h, h);
    (*this)(sides.w, w);
    return sides;
  }

 private:
  const Message* message_;
  PrototxtNode text_;
};

// The block of a whole layer.
class Settings : public SettingsBlock<caffe::LayerParameter>, public Reporter {
 public:
  Settings(const char* unit, const LayerParameter& parameter, const caffe::LayerParameter* message, PrototxtNode text)
      : SettingsBlock(message, text), Reporter(unit), parameter_(parameter) {}

  // Name, type and blobs of the layer. The blobs have no shapes yet.
  const LayerParameter& parameter() const { return parameter_; }

 private:
  const LayerParameter& parameter_;
};

}  // namespace qmt::vrkwrapper
