/*
 * Checks three ways of logging: API lines and failed checks, which end in the Android log, and the
 * VRK messages, which go to a sink or to standard error. Listener, sink and thresholds are global,
 * so the tests put them back when they are done.
 */
#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

#include "base/android_log.h"
#include "base/api_log.h"
#include "base/check.h"
#include "base/vrk_log.h"

namespace {

// Collects the entries while it lives. The listener keeps `this`, so the destructor has to remove
// it.
struct AndroidEntries {
  AndroidEntries() {
    base::SetAndroidLogListener([this](int priority, const char* tag, const char* text) {
      entries.push_back(std::to_string(priority) + " " + tag + " " + text);
    });
  }
  ~AndroidEntries() { base::SetAndroidLogListener(nullptr); }
  std::vector<std::string> entries;
};

struct Sink : vrk::LogSink {
  void Write(const char* tag, int32_t level, const char* file, int32_t line, const char* text, size_t length) override {
    // The text must end with a zero exactly where `length` says.
    EXPECT_EQ(std::string(text).size(), length);
    records.push_back(std::string(tag) + " " + std::to_string(level) + " " + file + ":" + std::to_string(line) + " " +
                      text);
  }
  std::vector<std::string> records;
};

}  // namespace

TEST(ApiLog, WritesFromTheMinimumLevelUp) {
  AndroidEntries log;
  // Format signs in an argument must come out as they are.
  const char* hostile = "100%s%n";
  base::WriteApiLog(2, "src/api/face", "detect", 7, "dropped\n");
  base::WriteApiLog(3, "src/api/face", "detect", 7, "path:%s\n", hostile);
  // Levels below 3 are dropped unless everything is switched on, as it is for the 5 but no longer
  // for the 6.
  base::SetApiLogEverything(true);
  base::WriteApiLog(0, "face", "detect", 8, "%d\n", 5);
  base::SetApiLogEverything(false);
  base::WriteApiLog(0, "face", "detect", 8, "%d\n", 6);
  EXPECT_EQ(log.entries, (std::vector<std::string>{"6 imagefw_android [detect:face(7)] path:100%s%n\n",
                                                   "3 imagefw_android [detect:face(8)] 5\n"}));
}

TEST(ApiLog, CutsLongLines) {
  AndroidEntries log;
  // A long function name uses up the space as a long text does; in both cases 1023 characters
  // remain.
  base::WriteApiLog(3, "f", std::string(2000, 'x').c_str(), 1, "%s", std::string(2000, 'y').c_str());
  base::WriteApiLog(3, "f", "g", 1, "%s", std::string(2000, 'y').c_str());
  ASSERT_EQ(log.entries.size(), 2u);
  for (const std::string& entry : log.entries) EXPECT_EQ(entry.size(), std::string("6 imagefw_android ").size() + 1023);
}

TEST(Check, ReportsAndThrows) {
  AndroidEntries log;
  base::Check(true, "fine");
  EXPECT_THROW(base::FailCheck("width > 0", {"src/image.cpp", 12}), base::ImageError);
  EXPECT_EQ(log.entries,
            std::vector<std::string>{"4 imagefw_android WARNING [src/image.cpp:12]: Assert failed: width > 0\n"});
}

TEST(VrkLog, LongTextsGoOutInPieces) {
  Sink sink;
  vrk::LogMessage message("[T]", vrk::kLogError, "f.cpp", 3);
  message.sink = &sink;
  const std::string text(300, 'z');
  message.Append(text.data(), text.size());
  // Of 300 characters the first 256 go out at once, the other 44 wait for Flush.
  EXPECT_EQ(sink.records.size(), 1u);
  message.Flush();
  EXPECT_EQ(sink.records,
            (std::vector<std::string>{"[T] 4 f.cpp:3 " + text.substr(0, 256), "[T] 4 f.cpp:3 " + text.substr(256)}));
}

TEST(VrkLog, ThresholdComesFromTheEnvironment) {
  EXPECT_EQ(vrk::LogThreshold(), vrk::kLogInfo);
  setenv("VRK3LOGLEVEL", "ERROR", 1);
  vrk::ReadLogLevelFromEnv();
  EXPECT_EQ(vrk::LogThreshold(), vrk::kLogError);
  Sink sink;
  vrk::SetLogSink(&sink);
  VRK_LOG(vrk::kLogWarning, "[T]", "dropped");
  VRK_LOG(vrk::kLogError, "[T]", "%s", "50%n");
  vrk::SetLogSink(nullptr);
  ASSERT_EQ(sink.records.size(), 1u);
  // Position 10 lies in the file name, behind the spaces after tag and level, so the next space is
  // the one before the text.
  EXPECT_EQ(sink.records[0].substr(sink.records[0].find(' ', 10)), " 50%n");
  // The threshold outlives this test, so it goes back to the default.
  setenv("VRK3LOGLEVEL", "INFO", 1);
  vrk::ReadLogLevelFromEnv();
}

TEST(VrkLog, StandardErrorLineIsWhole) {
  testing::internal::CaptureStderr();
  std::vector<std::thread> threads;
  // Four threads write 20 messages each. If lines were mixed, some would not begin with the tag or
  // end with the text, or the total would not be 80.
  for (int t = 0; t < 4; ++t)
    threads.emplace_back([] {
      for (int i = 0; i < 20; ++i) VRK_LOG(vrk::kLogError, "[T]", "message");
    });
  for (std::thread& thread : threads) thread.join();
  const std::string output = testing::internal::GetCapturedStderr();
  size_t lines = 0;
  for (size_t at = 0, end; (end = output.find('\n', at)) != std::string::npos; at = end + 1, ++lines) {
    const std::string line = output.substr(at, end - at);
    EXPECT_EQ(line.substr(0, 7), "[T] E [") << line;
    EXPECT_EQ(line.substr(line.size() - 8), ">message") << line;
  }
  EXPECT_EQ(lines, 80u);
}
