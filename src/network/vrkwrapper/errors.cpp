/*
 * Names the numbers that appear in messages and writes the log lines. The variadic functions each
 * open their own argument list and pass it to Log, which formats once and sends the text to both a
 * standard stream and the Android log; errors go to stderr, information to stdout. Fail logs
 * before it throws, so the cause is on record even if the exception is swallowed.
 */
#include "network/vrkwrapper/errors.h"

#include <cstdarg>
#include <cstdio>
#include <span>

#include "base/android_log.h"

namespace qmt::vrkwrapper {
namespace {

struct Name {
  int64_t number;
  const char* text;
};

constexpr Name kStatuses[] = {
    {0, "Success"},
    {1, "Not supported"},
    {2, "Not implemented"},
    {3, "Unexpected null pointer"},
    {4, "Unexpected operation"},
    {5, "Invalid devices"},
    {6, "Unexpected null pointer"},
    {7, "Invalid arguments"},
    {8, "Index out of bound"},
    {9, "Mismatched dimensions of array arguments"},
    {10, "Operation not permited"},
    {11, "Failed memory allocation"},
    {12, "Failed execution"},
    {13, "File I/O error"},
    {14, "Not initialized"},
    {15, "Already initialized"},
    {16, "Key not found"},
    {17, "Duplicated key"},
    {18, "Parse error"},
    {19, "Ill-defined problem/task"},
    {255, "Other unknown error"},
};
constexpr Name kDevices[] = {{1, "X86_ARM"}, {2, "OpenCL"}, {4, "CUDA"}, {8, "DSP"}, {16, "QUAN-SIMULATOR"}};
constexpr Name kElementTypes[] = {{51, "UINT8"}, {91, "FLOAT16"}, {101, "FLOAT32"}};

// A linear search. `otherwise` is the answer for a number that is not in the table: status 12
// gives "Failed execution", status 20 an empty text.
const char* NameOf(int64_t number, std::span<const Name> names, const char* otherwise) {
  for (const Name& name : names)
    if (name.number == number) return name.text;
  return otherwise;
}

// The 0 in the attribute says that the values come as a va_list, so the compiler checks the format
// alone.
__attribute__((format(printf, 4, 0))) void Log(std::FILE* stream, int priority, Unit unit, const char* format,
                                               va_list values) {
  // Longer messages are cut to 767 characters. The text is kept for both outputs because `values`
  // cannot be read a second time after vsnprintf.
  char text[768];
  std::vsnprintf(text, sizeof text, format, values);
  std::fprintf(stream, "[VRKWrapper %s][%s:%d]  %s\n", getVersion(), unit.file, unit.line, text);
  base::AndroidLogPrint(priority, "VRKWrapper", "[%s][%s:%d]%s", getVersion(), unit.file, unit.line, text);
}

}  // namespace

// Points to a literal, so the text outlives the exception.
const char* check_error::what() const { return NameOf(status_, kStatuses, ""); }
const char* getVersion() { return "7.9.0;Mar 19 2021.03:22:04;dspsim.arm."; }
const char* DeviceTypeName(int device) { return NameOf(device, kDevices, "unknown-DEVICE"); }
const char* ElemTypeName(uint32_t type) { return NameOf(type, kElementTypes, "invalid-ElemType"); }

void LogError(Unit unit, const char* format, ...) {
  va_list values;
  va_start(values, format);
  Log(stderr, base::kAndroidError, unit, format, values);
  va_end(values);
}

void LogInfo(Unit unit, const char* format, ...) {
  va_list values;
  va_start(values, format);
  Log(stdout, base::kAndroidInfo, unit, format, values);
  va_end(values);
}

// Repeats the body of LogError because variable arguments cannot be passed on to another variadic
// function. The fixed result lets a caller log and give up in one return statement.
bool Reject(Unit unit, const char* format, ...) {
  va_list values;
  va_start(values, format);
  Log(stderr, base::kAndroidError, unit, format, values);
  va_end(values);
  return false;
}

void Fail(int status, Unit unit) {
  LogError(unit, "vrk check failed, %d", status);
  throw check_error(status);
}

}  // namespace qmt::vrkwrapper
