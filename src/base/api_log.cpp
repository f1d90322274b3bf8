#include "base/api_log.h"

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "base/android_log.h"

namespace base {
namespace {

constinit std::atomic<int> minimum_level{3};

void Write(int level, const char* file, const char* function, int line, const char* format, va_list values) {
  if (level < minimum_level) return;
  const char* slash = std::strrchr(file, '/');
  char text[1024];
  const int prefix = std::snprintf(text, sizeof text, "[%s:%s(%d)] ", function, slash ? slash + 1 : file, line);
  const size_t used = std::clamp<int>(prefix, 0, sizeof text - 1);
  std::vsnprintf(text + used, sizeof text - used, format, values);
  AndroidLog(kAndroidDebug + level, kLogTag, text);
}

}  // namespace

void SetApiLogEverything(bool everything) { minimum_level = everything ? 0 : 3; }

void WriteApiLog(int level, const char* file, const char* function, int line, const char* format, ...) {
  va_list values;
  va_start(values, format);
  Write(level, file, function, line, format, values);
  va_end(values);
}

void ApiLog::operator()(Level level, const char* format, ...) const {
  va_list values;
  va_start(values, format);
  Write(level.level, file_, function_, level.line, format, values);
  va_end(values);
}

}  // namespace base
