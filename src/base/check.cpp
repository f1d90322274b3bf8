#include "base/check.h"

#include <cstdlib>

#include "base/android_log.h"

namespace base {

void LogFailedCheck(const char* condition, Place at) {
  AndroidLogPrint(kAndroidInfo, kLogTag, "WARNING [%s:%d]: Assert failed: %s\n", at.file, at.line, condition);
}

void FailAssertion(const char* condition, Place at) {
  LogFailedCheck(condition, at);
  std::abort();
}

void FailCheck(const char* condition, Place at) {
  LogFailedCheck(condition, at);
  throw ImageError(condition);
}

void Trace(const char* text, Place at) {
  AndroidLogPrint(kAndroidInfo, kLogTag, "TRACE [%s:%d]: %s", at.file, at.line, text);
}

}  // namespace base
