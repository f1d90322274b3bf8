// Numbers out of text, with a decimal point whatever the locale of the application is.
#pragma once

#include <charconv>
#include <concepts>
#include <string_view>

namespace base {

// As strtof and strtod.
float ReadFloat(const char* text, char** end);
double ReadDouble(const char* text, char** end);

// False unless the whole word is a number that the type holds.
bool ParseWord(std::string_view word, float* value);
bool ParseWord(std::string_view word, double* value);
template <std::integral Number>
bool ParseWord(std::string_view word, Number* value) {
  const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), *value);
  return error == std::errc() && end == word.data() + word.size();
}

}  // namespace base
