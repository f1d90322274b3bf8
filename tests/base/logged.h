// What is written to the Android log while something runs.
#pragma once

#include <string>

#include "base/android_log.h"

// The texts of all entries, one after the other. What `run` throws is dropped.
template <class Run>
std::string LoggedBy(Run run) {
  std::string texts;
  base::SetAndroidLogListener([&](int, const char*, const char* text) { texts += text; });
  try {
    run();
  } catch (const std::exception&) {
  }
  base::SetAndroidLogListener(nullptr);
  return texts;
}
