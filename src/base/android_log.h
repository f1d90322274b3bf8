// The Android log. On other systems an entry goes to standard error, and anywhere a listener can take its place.
#pragma once

#include <functional>

namespace base {

enum AndroidPriority { kAndroidVerbose = 2, kAndroidDebug, kAndroidInfo, kAndroidWarn, kAndroidError, kAndroidFatal };

inline constexpr char kLogTag[] = "imagefw_android";

// The text is data: nothing in it is expanded.
void AndroidLog(int priority, const char* tag, const char* text);

__attribute__((format(printf, 3, 4))) void AndroidLogPrint(int priority, const char* tag, const char* format, ...);

// A line for standard error that tells why a model does not load or run. An application on Android never sees that
// stream, so there the line goes to the log as well. The format has no line feed.
__attribute__((format(printf, 1, 2))) void PrintModelFailure(const char* format, ...);

// For tests: entries go to the listener instead of the log until it is replaced by null. Not to be changed while
// other threads write.
using AndroidLogListener = std::function<void(int priority, const char* tag, const char* text)>;
void SetAndroidLogListener(AndroidLogListener listener);

}  // namespace base
