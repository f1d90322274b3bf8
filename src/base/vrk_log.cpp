/*
 * Collects log text in a fixed buffer and hands it on in pieces to a sink or to the platform's
 * outputs. WriteLog formats a line, appends it to a LogMessage and flushes it; Append flushes by
 * itself whenever more text meets a full buffer. Threshold, process-wide sink and colour mode are
 * atomics shared between threads. Append, Flush and WriteLog don't look at the threshold, so that
 * test stays with the caller.
 */
#include "base/vrk_log.h"

#include <dlfcn.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <iterator>
#include <limits>
#include <mutex>

namespace vrk {
namespace {

constinit std::atomic<int32_t> threshold{kLogInfo};
constinit std::atomic<LogSink*> process_sink{nullptr};
constinit std::atomic<LogColor> color{LogColor::kAutomatic};
// Never destroyed, so code that logs while the process exits still finds a live mutex.
std::mutex& output_mutex = *new std::mutex;

struct Level {
  char letter;
  int priority;  // of the Android log
  const char* color;
};
constexpr Level kLevels[] = {{'D', 3, "\033[0;90m"}, {'V', 2, "\033[0;36m"}, {'I', 4, "\033[0;32m"},
                             {'W', 5, "\033[0;93m"}, {'E', 6, "\033[0;91m"}, {'F', 7, "\033[0;95m"}};

Level LevelOf(int32_t level) {
  if (level < 0) return {'U', 1, ""};
  if (level >= static_cast<int32_t>(std::size(kLevels))) return {'U', 8, ""};
  return kLevels[level];
}

using AndroidWrite = int (*)(int, const char*, const char*);

AndroidWrite FindAndroidLog() {
  void* library = dlopen("liblog.so", RTLD_NOW);
  return library ? reinterpret_cast<AndroidWrite>(dlsym(library, "__android_log_write")) : nullptr;
}

void WriteToStandardError(const LogMessage& message, const Level& level) {
  timeval now{};
  gettimeofday(&now, nullptr);
  tm local{};
  localtime_r(&now.tv_sec, &local);
  const LogColor mode = color;
  const bool colored =
      *level.color && (mode == LogColor::kOn || (mode == LogColor::kAutomatic && isatty(STDERR_FILENO)));

  char stamp[80];
  std::snprintf(stamp, sizeof stamp, "%04d-%02d-%02d %02d:%02d:%02d.%03d", local.tm_year + 1900, local.tm_mon + 1,
                local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec, static_cast<int>(now.tv_usec / 1000));

  // The stamp is taken before the lock, so lines of several threads may come slightly out of time
  // order, but they do not mix.
  const std::lock_guard lock(output_mutex);
  std::fprintf(stderr, "%s%s %c [%s %s:%d]<t%lu>%s%s\n", colored ? level.color : "", message.tag, level.letter, stamp,
               message.file, message.line, static_cast<unsigned long>(syscall(SYS_gettid)), colored ? "\033[0m" : "",
               message.text);
}

// The threshold is read once, while the library loads.
[[maybe_unused]] const bool level_read = [] {
  // `threshold` is constant-initialised, so no later initialiser can undo what is stored here.
  ReadLogLevelFromEnv();
  return true;
}();

}  // namespace

int32_t LogThreshold() { return threshold; }

void ReadLogLevelFromEnv() {
  const char* name = std::getenv("VRK3LOGLEVEL");
  if (!name) return;
  // DEBUG maps to the lowest int32_t and not to kLogDebug, which is 0, so negative levels pass
  // too. An unknown name leaves the threshold as it is.
  constexpr struct {
    const char* name;
    int32_t level;
  } kNames[] = {{"DEBUG", std::numeric_limits<int32_t>::lowest()},
                {"VERBOSE", kLogVerbose},
                {"INFO", kLogInfo},
                {"WARNING", kLogWarning},
                {"ERROR", kLogError},
                {"FATAL", kLogFatal}};
  for (const auto& row : kNames)
    if (!std::strcmp(name, row.name)) threshold = row.level;
}

void SetLogSink(LogSink* sink) { process_sink = sink; }
void SetLogColor(LogColor mode) { color = mode; }

void LogMessage::Append(const char* data, size_t n) {
  while (n > 0) {
    // One byte stays free for the closing zero. Of 600 characters, two pieces of 256 go out here
    // and the last 88 wait for the next Flush.
    if (length == sizeof text - 1) Flush();
    const size_t part = std::min(n, sizeof text - 1 - length);
    std::memcpy(text + length, data, part);
    length += part;
    data += part;
    n -= part;
  }
}

void LogMessage::Flush() {
  text[length] = 0;
  if (LogSink* out = sink ? sink : process_sink.load()) {
    out->Write(tag, level, file, line, text, length);
  } else {
    static const AndroidWrite android_write = FindAndroidLog();
    const Level shown = LevelOf(level);
    if (android_write) android_write(shown.priority, tag, text);
    WriteToStandardError(*this, shown);
  }
  length = 0;
}

void WriteLog(int32_t level, const char* tag, const char* file, int32_t line, const char* format, ...) {
  char text[1024];
  va_list values;
  va_start(values, format);
  // Cuts the text at 1023 characters, which makes at most four pieces.
  std::vsnprintf(text, sizeof text, format, values);
  va_end(values);
  LogMessage message(tag, level, file, line);
  message.Append(text, std::strlen(text));
  message.Flush();
}

}  // namespace vrk
