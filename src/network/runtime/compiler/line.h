// One directive of a network text.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/parse.h"

namespace vrk {

struct CompileError {
  std::string text;
};

// Separators in a row or at either end give no empty parts: "a,,b," split at "," gives "a" and
// "b", and an empty text gives nothing.
inline std::vector<std::string> Split(std::string_view text, std::string_view separators) {
  std::vector<std::string> parts;
  while (!text.empty()) {
    // Without another separator find_first_of gives npos; the minimum makes that the end of the
    // text, so the last part is taken whole.
    const size_t end = std::min(text.find_first_of(separators), text.size());
    if (end) parts.emplace_back(text.substr(0, end));
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return parts;
}

// The whole text must be a number that the type holds.
template <class Number>
Number ParseNumber(std::string_view text) {
  Number value{};
  if (!base::ParseWord(text, &value)) throw CompileError{"not a number in range: '" + std::string(text) + "'"};
  if constexpr (std::is_floating_point_v<Number>)
    if (!std::isfinite(value)) throw CompileError{"not a finite number: '" + std::string(text) + "'"};
  return value;
}

// Words stand in order, options "key=value" anywhere. Whatever nobody takes is an error.
class Line {
 public:
  explicit Line(std::string_view text) {
    // Everything from the first '#' on is dropped; without one, npos keeps the whole text.
    for (std::string& part : Split(text.substr(0, text.find('#')), " \t\r")) {
      // The first '=' alone divides, so "a=b=c" is the option a with the value "b=c".
      const size_t equals = part.find('=');
      if (equals == part.npos)
        words_.push_back(std::move(part));
      else if (!options_.emplace(part.substr(0, equals), part.substr(equals + 1)).second)
        throw CompileError{"named twice: " + part.substr(0, equals)};
    }
  }

  bool Empty() const { return words_.empty() && options_.empty(); }

  std::string Next(const char* what) {
    if (words_.empty()) throw CompileError{std::string("missing: ") + what};
    std::string word = std::move(words_.front());
    words_.erase(words_.begin());
    return word;
  }
  // Whether a word stands anywhere in the line.
  bool Flag(std::string_view word) { return std::erase(words_, word) > 0; }

  // Leaves no words behind, so CheckAllTaken then has just the options to look at.
  std::vector<std::string> Rest() { return std::exchange(words_, {}); }

  // Takes the option out of the map: a second call for the same key gets the standard or throws. A
  // null standard makes the option mandatory.
  std::string Option(const std::string& key, const char* standard = nullptr) {
    const auto found = options_.find(key);
    if (found == options_.end()) {
      if (!standard) throw CompileError{"missing: " + key + "="};
      return standard;
    }
    std::string value = std::move(found->second);
    options_.erase(found);
    return value;
  }
  // Looks without taking; the option still counts as left over until Option or Pair removes it.
  bool Has(const std::string& key) const { return options_.contains(key); }

  // "3" or "3,5".
  std::pair<int32_t, int32_t> Pair(const std::string& key, const char* standard = nullptr) {
    // With one part, front and back are the same element, so "3" gives {3, 3} and "3,5" gives {3,
    // 5}.
    const std::vector<std::string> parts = Split(Option(key, standard), ",");
    if (parts.empty() || parts.size() > 2) throw CompileError{"one or two numbers: " + key + "="};
    return {ParseNumber<int32_t>(parts.front()), ParseNumber<int32_t>(parts.back())};
  }

  // Has to come after the calls that take words and options, since it reports whatever they left.
  void CheckAllTaken() const {
    if (!words_.empty()) throw CompileError{"unknown: " + words_.front()};
    if (!options_.empty()) throw CompileError{"unknown: " + options_.begin()->first + "="};
  }

 private:
  std::vector<std::string> words_;
  std::map<std::string, std::string> options_;
};

}  // namespace vrk
