// What the handles write to the log, and at which priority.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <pthread.h>

#include <functional>
#include <string>
#include <vector>

#include "base/android_log.h"
#include "cv_face.h"

namespace {

using testing::Contains;
using testing::ElementsAre;

// Collects "PRIORITY message", without the place and the line's end.
class Log : public testing::Test {
 protected:
  Log() {
    base::SetAndroidLogListener([this](int priority, const char*, const char* entry) {
      std::string text = entry;
      if (text.starts_with("[")) text.erase(0, text.find("] ") + 2);
      lines.push_back(std::to_string(priority) + " " + text.substr(0, text.find('\n')));
    });
  }
  ~Log() override {
    cv_face_open_log(0);
    base::SetAndroidLogListener(nullptr);
  }

  std::vector<std::string> lines;
  cv_handle_t handle = nullptr;
};

}  // namespace

TEST_F(Log, ShowsLittleOfACreationByDefault) {
  ASSERT_EQ(cv_face_create_detector(&handle, nullptr, CV_FACE_DETECT_FAST | CV_FACE_DETECT_DENSE_POINTS), CV_OK);
  cv_face_destroy_detector(handle);
  EXPECT_THAT(lines,
              ElementsAre("6 VRK3 CHANGE FACE_SDK detect cv_common_set_model_config ret:0",
                          "6 FACE_SDK cv_face_create_detector create detector return 0",
                          "6 FACE_SDK set align_282 vrk3 config ret:0", "6 FACE_SDK set align vrk3 config ret:0"));
  lines.clear();
  ASSERT_EQ(cv_face_create_tracker(&handle, nullptr, CV_FACE_TRACK_FAST), CV_OK);
  cv_face_destroy_tracker(handle);
  EXPECT_THAT(lines,
              ElementsAre("4 FACE_SDK cv face version:v6.11.10-vrk", "6 FACE_SDK set detect model config ret:0"));
}

TEST_F(Log, TellsTheStepsOfATrackerWhenOpened) {
  cv_face_open_log(1);
  constexpr uint32_t kFlags = CV_FACE_TRACK_FAST | CV_FACE_TRACK_106_POINTS | CV_FACE_TRACK_21_POINTS;
  ASSERT_EQ(cv_face_create_tracker(&handle, nullptr, kFlags), CV_OK);
  const std::vector<uint8_t> pixels(32 * 32);
  const auto track = [&](int orientation) {
    cv_face_result_t* faces = nullptr;
    int count = 0;
    cv_face_track(handle, pixels.data(), CV_PIX_FMT_GRAY8, 32, 32, 32, orientation, &faces, &count);
  };
  track(3);
  track(CV_ORIENTATION_0);
  cv_face_track_set_detect_interval(handle, 5, nullptr);  // the count of frames starts anew
  track(CV_ORIENTATION_0);
  cv_face_track_set_detect_face_cnt_limit(handle, 0, nullptr);
  cv_face_destroy_tracker(handle);
  for (const char* line :
       {"3 Run 106", "4 FACE_SDK create track handle config:256", "4 FACE_SDK before create detector",
        "4 FACE_SDK detector detector return 0", "4 FACE_SDK cv_face_destroy_tracker unload pose model",
        "4 FACE_SDK cv_face_track invalid param orientation",
        "5 FACE_SDK cv_face_track_set_detect_face_cnt_limit detect_face_cnt_limit = 0 return",
        "4 FACE_SDK cv_face_destroy_tracker destroy tracker"})
    EXPECT_THAT(lines, Contains(line).Times(1));
  EXPECT_THAT(lines, Contains("4 FACE_SDK cv_face_track before cv_common_tracking_template_track frame:0").Times(2));
  EXPECT_THAT(lines, Contains(testing::StartsWith("3 load_model time cost: ")));
}

TEST_F(Log, SaysThatAPackageBelongsToAnotherFamily) {
  const char* path = CVFACE_MODELS "/pose.kv";
  const std::function<cv_result_t()> kCreations[] = {
      [&] { return cv_face_create_detector(&handle, path, 0); },
      [&] { return cv_face_create_attribute_detector(&handle, path, 0); },
      [&] { return cv_face_create_attribute_handle(&handle, path, 0); },
      [&] { return cv_face_create_matrix_attribute_detector(&handle, path, 0); },
      [&] { return cv_face_segment_create_handle(&handle, path); },
  };
  for (const auto& create : kCreations) {
    SCOPED_TRACE(&create - kCreations);
    lines.clear();
    EXPECT_EQ(create(), CV_E_MODEL_FAILED);
    EXPECT_THAT(lines, Contains(testing::HasSubstr("is it one of another family?")));
  }
}

TEST_F(Log, SaysThatATrackerGetsNoThread) {
  pthread_attr_t usual, endless;
  ASSERT_EQ(pthread_getattr_default_np(&usual), 0);
  ASSERT_EQ(pthread_getattr_default_np(&endless), 0);
  pthread_attr_setstacksize(&endless, size_t{1} << 60);
  ASSERT_EQ(pthread_setattr_default_np(&endless), 0);
  EXPECT_EQ(cv_face_create_tracker(&handle, nullptr, CV_FACE_TRACK_FAST | CV_FACE_TRACK_TWO_THREADS),
            CV_E_OUT_OF_MEMORY);
  EXPECT_EQ(pthread_setattr_default_np(&usual), 0);
  EXPECT_THAT(lines, Contains("6 no detection thread"));
}
