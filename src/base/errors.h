// The exceptions by which the face classes and the model store report a failure. The guard of the C interface turns
// them into result codes, and writes their messages to the log. Whoever has logged the reason throws the code alone.
#pragma once

#include <cstdint>
#include <new>
#include <stdexcept>
#include <string>

#include "base/android_log.h"

namespace kvsdk::core {

class CV_Common_DEV_Exception : public std::runtime_error {
 public:
  explicit CV_Common_DEV_Exception(int code) : CV_Common_DEV_Exception(std::string(), code) {}
  CV_Common_DEV_Exception(const std::string& message, int code) : std::runtime_error(message), code(code) {}

  int32_t code;
};

class CV_Common_Exception : public CV_Common_DEV_Exception {
 public:
  using CV_Common_DEV_Exception::CV_Common_DEV_Exception;
};

class unimplement : public CV_Common_DEV_Exception {
 public:
  using CV_Common_DEV_Exception::CV_Common_DEV_Exception;
};

// The result code for the exception that a catch block is handling, after a log line with its message; `unknown` for
// one that carries no code.
inline int32_t ResultOfException(int32_t unknown) noexcept {
  try {
    throw;
  } catch (const CV_Common_DEV_Exception& error) {
    if (*error.what()) base::AndroidLog(base::kAndroidError, base::kLogTag, error.what());
    return error.code ? error.code : -4;  // a failure never looks like success
  } catch (const std::bad_alloc&) {
    return -3;
  } catch (...) {
    return unknown;
  }
}

}  // namespace kvsdk::core
