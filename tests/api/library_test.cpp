#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "api/guard.h"
#include "base/android_log.h"
#include "cv_face.h"
#include "face/common/refusal.h"

namespace {

template <HandleKind kOwnKind>
struct Handle : HandleBase {
  static constexpr HandleKind kKind = kOwnKind;
  Handle() : HandleBase(kKind) {}
};
using Detector = Handle<HandleKind::kDetector>;
using Tracker = Handle<HandleKind::kTracker>;

}  // namespace

TEST(Library, TellsItsVersionAndModels) {
  EXPECT_STREQ(cv_face_get_version(), "v6.11.10-vrk");
  EXPECT_EQ(cv_face_get_version(), cv_face_get_version());

  std::vector<std::string> lines;
  base::SetAndroidLogListener([&](int, const char*, const char* text) { lines.push_back(text); });
  cv_face_detector_info();
  EXPECT_EQ(lines,
            (std::vector<std::string>{"detect\t\tdetect\t\tvostrel\t\tM_Vostrel_Pellomir_BGR_0_7_0_vrk3_arm64_model\n",
                                      "detect\t\talign\t\tdeep\t\t"
                                      "M_BrenaVideo_LandmarkTrackOcclusion_Face106pt_FastV1_1_0_3_arm64_vrk3_model\n",
                                      "detect\t\talign\t\tdeep\t\tM_Align_Occlusion_21_1_1_0_arm64_vrk3_model\n"}));
  lines.clear();
  cv_face_algorithm_info();
  ASSERT_EQ(lines.size(), 9u);
  EXPECT_EQ(lines[7],
            "track\t\talign\t\tdeep\t\t"
            "M_BrenaVideo_LandmarkQualityOcclusion_Face106pt_FastV1_13_17_4_arm64_vrk3_model\n");

  lines.clear();
  cv_face_open_log(1);
  cv_face_open_log(0);
  EXPECT_EQ(lines, std::vector<std::string>{"[cv_face_open_log:dllmain(39)] cv_face_open_log:1\n"});
  base::SetAndroidLogListener(nullptr);
}

TEST(Guard, TurnsWhatIsThrownIntoCodes) {
  using namespace kvsdk::core;
  EXPECT_EQ(Guard([] { return cv_result_t{-7}; }), -7);
  EXPECT_EQ(Guard([]() -> cv_result_t { throw CV_Common_Exception(CV_E_MODEL_FAILED); }), CV_E_MODEL_FAILED);
  EXPECT_EQ(Guard([]() -> cv_result_t { throw unimplement(0); }), CV_E_OPERATION_FAILED);
  EXPECT_EQ(Guard([]() -> cv_result_t { throw std::bad_alloc(); }, CV_E_MODEL_FAILED), CV_E_OUT_OF_MEMORY);
  EXPECT_EQ(Guard([]() -> cv_result_t { throw "text"; }), CV_E_OPERATION_FAILED);
  EXPECT_EQ(Guard([]() -> cv_result_t { throw std::runtime_error(""); }, CV_E_MODEL_FAILED), CV_E_MODEL_FAILED);
  Guard([] { throw 1; });

  std::vector<std::string> lines;
  base::SetAndroidLogListener(
      [&](int priority, const char*, const char* text) { lines.push_back(std::to_string(priority) + " " + text); });
  Guard([] { throw CV_Common_Exception("100%s", CV_E_MODEL_FAILED); });
  Guard([] { kvsdk::Require(false, "width > 0", CV_E_MODEL_FAILED, {"image.cpp", 12}); });  // writes its own line
  base::SetAndroidLogListener(nullptr);
  EXPECT_EQ(lines, (std::vector<std::string>{"6 100%s", "4 WARNING [image.cpp:12]: Assert failed: width > 0\n"}));
}

TEST(Guard, HandlesKnowTheirKind) {
  Detector detector;
  EXPECT_EQ(FromHandle<Detector>(&detector), &detector);
  EXPECT_EQ(FromHandle<Tracker>(&detector), nullptr);
  EXPECT_EQ(FromHandle<Tracker>(nullptr), nullptr);
}
