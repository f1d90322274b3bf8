#include "base/android_log.h"

#include <cstdarg>
#include <cstdio>
#include <string_view>
#include <utility>

#ifdef __ANDROID__
extern "C" int __android_log_write(int priority, const char* tag, const char* text);
#endif

namespace base {
namespace {

#ifdef __ANDROID__
constexpr bool kLogIsStandardError = false;
#else
constexpr bool kLogIsStandardError = true;
#endif

// A plain pointer: it outlives every static destructor that logs, and a lack of memory can be logged without any.
constinit AndroidLogListener* listener = nullptr;

}  // namespace

void SetAndroidLogListener(AndroidLogListener next) {
  delete listener;
  listener = next ? new AndroidLogListener(std::move(next)) : nullptr;
}

void AndroidLog(int priority, const char* tag, const char* text) {
  if (listener) return (*listener)(priority, tag, text);
#ifdef __ANDROID__
  __android_log_write(priority, tag, text);
#else
  std::fprintf(stderr, "%s: %s%s", tag, text, std::string_view(text).ends_with('\n') ? "" : "\n");
#endif
}

void AndroidLogPrint(int priority, const char* tag, const char* format, ...) {
  char text[1024];
  va_list values;
  va_start(values, format);
  std::vsnprintf(text, sizeof text, format, values);
  va_end(values);
  AndroidLog(priority, tag, text);
}

void PrintModelFailure(const char* format, ...) {
  char text[1024];
  va_list values;
  va_start(values, format);
  std::vsnprintf(text, sizeof text, format, values);
  va_end(values);
  std::fprintf(stderr, "%s\n", text);
  if (listener || !kLogIsStandardError) AndroidLog(kAndroidError, kLogTag, text);
}

}  // namespace base
