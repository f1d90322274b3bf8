// The `vrk` logger of the compiled-graph runtime and the portable image kernels.
#pragma once

#include <cstddef>
#include <cstdint>

namespace vrk {

enum LogLevel : int32_t { kLogDebug, kLogVerbose, kLogInfo, kLogWarning, kLogError, kLogFatal };

class LogSink {
 public:
  virtual ~LogSink() = default;
  virtual void Write(const char* tag, int32_t level, const char* file, int32_t line, const char* text,
                     size_t length) = 0;
};

// One message being collected. The caller fills tag, level, file and line; longer texts go out in pieces.
struct LogMessage {
  const char* tag;
  int32_t level;
  const char* file;
  int32_t line;
  LogSink* sink = nullptr;
  char text[256 + 1];
  size_t length = 0;

  LogMessage(const char* tag, int32_t level, const char* file, int32_t line)
      : tag(tag), level(level), file(file), line(line) {}

  void Append(const char* data, size_t n);
  // To the message's own sink, else to the process-wide one, else to the Android log and to standard error.
  void Flush();
};

// A caller builds a message only when its level is at or above the threshold: INFO, or what VRK3LOGLEVEL says.
int32_t LogThreshold();
void ReadLogLevelFromEnv();

void SetLogSink(LogSink* sink);  // not owned; null restores the default outputs

enum class LogColor { kAutomatic, kOn, kOff };
void SetLogColor(LogColor mode);

__attribute__((format(printf, 5, 6))) void WriteLog(int32_t level, const char* tag, const char* file, int32_t line,
                                                    const char* format, ...);

// The part of a source path after its last slash.
constexpr const char* BaseName(const char* path) {
  const char* name = path;
  for (; *path; ++path)
    if (*path == '/') name = path + 1;
  return name;
}

}  // namespace vrk

#define VRK_LOG(level, tag, ...)                                                                                   \
  do {                                                                                                             \
    if ((level) >= vrk::LogThreshold()) vrk::WriteLog(level, tag, vrk::BaseName(__FILE__), __LINE__, __VA_ARGS__); \
  } while (false)
