/*
 * Reads floating-point numbers with strtof_l and strtod_l under one "C" locale object, created on
 * first use and kept for the life of the process.
 */
#include "base/parse.h"

#include <locale.h>
#include <stdlib.h>

#include <cerrno>
#include <cmath>
#include <new>
#include <string>

namespace base {
namespace {

locale_t PlainLocale() {
  static const locale_t kPlain = [] {
    if (const locale_t made = newlocale(LC_ALL_MASK, "C", nullptr)) return made;
    throw std::bad_alloc();
  }();
  return kPlain;
}

// Android's C++ library has no from_chars for these.
template <class Number>
bool ParseFloating(std::string_view word, Number (*read)(const char*, char**), Number* value) {
  const std::string text(word);
  char* end = nullptr;
  errno = 0;
  *value = read(text.c_str(), &end);
  // ERANGE can also come with a tiny but usable result, so only zero or infinity is refused: as a
  // double "1e-400" fails, while "1e-310" passes.
  const bool out_of_range = errno == ERANGE && (*value == 0 || std::isinf(*value));
  return !text.empty() && end == text.c_str() + text.size() && !out_of_range;
}

}  // namespace

float ReadFloat(const char* text, char** end) { return strtof_l(text, end, PlainLocale()); }
double ReadDouble(const char* text, char** end) { return strtod_l(text, end, PlainLocale()); }

bool ParseWord(std::string_view word, float* value) { return ParseFloating(word, ReadFloat, value); }
bool ParseWord(std::string_view word, double* value) { return ParseFloating(word, ReadDouble, value); }

}  // namespace base
