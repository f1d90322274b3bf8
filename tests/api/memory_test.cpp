// What happens when memory runs out in the middle of a call: a code, and nothing lost.
#include <gtest/gtest.h>

#include <cstdlib>

#include "api/iris.h"
#include "api/photo.h"
#include "api/segmenter.h"
#include "base/allocations.h"

// More and more allocations are allowed, while a handle is made and while it works.
TEST(Memory, RunsOutWithoutHarm) {
  constexpr int kSide = 160;
  const Photo photo = Photo::Read(CVFACE_PORTRAIT).Map(kSide, kSide, {-1, 0, 304, 0, -1, 209});
  const struct {
    const char* name;
    decltype(&cv_face_create_detector) create;
    decltype(&cv_face_detect) run;
    decltype(&cv_face_release_detector_result) release;
    decltype(&cv_face_destroy_detector) destroy;
  } families[] = {
      {"detector", cv_face_create_detector, cv_face_detect, cv_face_release_detector_result, cv_face_destroy_detector},
      {"tracker", cv_face_create_tracker, cv_face_track, cv_face_release_tracker_result, cv_face_destroy_tracker}};
  constexpr uint32_t kFlags = CV_FACE_DETECT_FAST | CV_FACE_DETECT_106_POINTS;
  for (const auto& family : families) {
    cv_handle_t handle = nullptr;
    ASSERT_EQ(family.create(&handle, nullptr, kFlags), CV_OK);
    const auto run = [&](cv_face_result_t** faces, int* count) {
      return family.run(handle, photo.image.data, CV_PIX_FMT_RGB888, kSide, kSide, photo.image.stride,
                        CV_ORIENTATION_180, faces, count);
    };
    long before = 0;
    int failures = 0;
    for (const auto& [create, once] : {std::pair{false, true}, {false, false}, {true, true}, {true, false}}) {
      bool enough = false;
      for (long allowed = 0; !enough; allowed += 1 + allowed / 4) {
        cv_handle_t made = nullptr;
        cv_face_result_t* faces = nullptr;
        int count = 0;
        allocations.left = allowed;
        allocations.fails_once = once;
        const cv_result_t result = create ? family.create(&made, nullptr, kFlags) : run(&faces, &count);
        enough = allocations.left > 0;
        allocations.left = -1;
        EXPECT_TRUE(result == CV_OK || result == CV_E_OUT_OF_MEMORY)
            << family.name << allowed << once << ": " << result;
        EXPECT_EQ(made != nullptr, create && result == CV_OK) << family.name << allowed << once;
        EXPECT_EQ(faces != nullptr, count > 0) << family.name << allowed << once;
        EXPECT_EQ(count, !create && result == CV_OK) << family.name << allowed << once;
        failures += result != CV_OK;
        family.destroy(made);
        family.release(faces, count);
      }
      if (!before) before = allocations.living;
    }
    EXPECT_GE(failures, 80) << family.name;
    EXPECT_LE(allocations.living - before, 10) << family.name;  // a little may be kept for the next call
    family.destroy(handle);
  }
}

TEST(Memory, RunsOutWhileFacesAreLookedAtCloser) {
  Segmenter segmenter(kBrightMouth, "{}");
  ASSERT_EQ(segmenter.result, CV_OK);
  const protector::Bytes bytes =
      StagePackage("align", "input data 2 1 16 16\nfc points data out=10 w=const:0 b=const:8\noutput points\n", "{}");
  ASSERT_EQ(CreateIris({bytes.data(), bytes.data() + bytes.size()}), CV_OK);
  Photo photo(100, 80, CV_PIX_FMT_BGR888);
  StageFace face;
  face.points[84].x = 20;  // a mouth
  face.points[55].x = 20;  // and eyes
  face.points[58].x = 90;
  const cv_face_result_t faces[] = {face.record, face.record};

  int failures = 0, successes = 0;
  for (long allowed = 0; allowed < 200; ++allowed) {
    cv_face_segment_t* segments = nullptr;
    float* irises[2] = {};
    const long before = allocations.living;
    allocations.left = allowed;
    const cv_result_t cut = cv_face_segment_process(segmenter.handle, &photo.image, faces, 2, &segments);
    allocations.left = allowed;
    const cv_result_t looked = kv_iris_process(nullptr, &photo.image, irises, faces, 2);
    allocations.left = -1;
    for (cv_result_t result : {cut, looked}) ++(result ? failures : successes);
    EXPECT_EQ(segments != nullptr, cut == CV_OK);
    for (const float* points : irises) EXPECT_EQ(points != nullptr, looked == CV_OK);
    cv_face_segment_release(segments, 2);
    for (float* points : irises) std::free(points);
    EXPECT_LE(allocations.living - before, 4) << allowed;
  }
  EXPECT_GT(failures, 20);
  EXPECT_GT(successes, 20);
  kv_iris_destroy();
}
