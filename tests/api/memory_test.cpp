// What happens when memory runs out in the middle of a call: a code, and nothing lost.
#include <gtest/gtest.h>

#include <cstdlib>
#include <new>

#include "api/iris.h"
#include "api/photo.h"
#include "api/segmenter.h"

namespace {

long allocations_left = -1;  // below 0: no limit
long living = 0;

}  // namespace

void* operator new(size_t size) {
  if (allocations_left == 0) throw std::bad_alloc();
  if (allocations_left > 0) --allocations_left;
  void* block = std::malloc(size ? size : 1);
  if (!block) throw std::bad_alloc();
  ++living;
  return block;
}
void* operator new(size_t size, const std::nothrow_t&) noexcept {
  try {
    return operator new(size);
  } catch (...) {
    return nullptr;
  }
}
void operator delete(void* block) noexcept {
  if (block) --living;
  std::free(block);
}
void operator delete(void* block, size_t) noexcept { operator delete(block); }

// Fewer and fewer allocations are allowed, first while a handle is made, then while it works.
TEST(Memory, RunsOutWithoutHarm) {
  const Photo photo = Photo::Read(CVFACE_PORTRAIT);
  const auto [data, format, width, height, stride, time, device, batch, pointers] = photo.image;
  const struct {
    const char* name;
    decltype(&cv_face_create_detector) create;
    decltype(&cv_face_detect) run;
    decltype(&cv_face_release_detector_result) release;
    decltype(&cv_face_destroy_detector) reset, destroy;
  } families[] = {{"detector", cv_face_create_detector, cv_face_detect, cv_face_release_detector_result,
                   [](cv_handle_t) {}, cv_face_destroy_detector},
                  {"tracker", cv_face_create_tracker, cv_face_track, cv_face_release_tracker_result,
                   cv_face_reset_tracker, cv_face_destroy_tracker}};
  for (const auto& family : families) {
    cv_handle_t handle = nullptr;
    ASSERT_EQ(family.create(&handle, nullptr, CV_FACE_DETECT_FAST), CV_OK);
    int failures = 0, count = 0;
    for (long allowed : {0, 1, 2, 5, 10, 30, 100, 300, 1000, 3000}) {
      for (bool create : {true, false}) {
        const long before = living;
        cv_handle_t made = nullptr;
        cv_face_result_t* faces = nullptr;
        allocations_left = allowed;
        const cv_result_t result = create ? family.create(&made, nullptr, CV_FACE_DETECT_FAST)
                                          : family.run(handle, data, CV_PIX_FMT_RGB888, width, height, stride,
                                                       CV_ORIENTATION_0, &faces, &count);
        allocations_left = -1;
        if (result != CV_OK) {
          ++failures;
          EXPECT_LT(result, 0);
          EXPECT_EQ(made, nullptr);
          EXPECT_EQ(faces, nullptr);
        }
        family.destroy(made);
        family.release(faces, count);
        family.reset(handle);
        EXPECT_LE(living - before, 4) << family.name << allowed << create;  // a little may be kept for the next call
      }
    }
    EXPECT_GE(failures, 8) << family.name;
    cv_face_result_t* faces = nullptr;
    EXPECT_EQ(family.run(handle, data, CV_PIX_FMT_RGB888, width, height, stride, CV_ORIENTATION_0, &faces, &count),
              CV_OK);
    EXPECT_EQ(count, 1) << family.name;
    family.release(faces, count);
    family.destroy(handle);
  }
}

TEST(Memory, RunsOutWhileFacesAreLookedAtCloser) {
  Segmenter segmenter(kBrightMouth, "{}");
  ASSERT_EQ(segmenter.result, CV_OK);
  const protector::Bytes bytes =
      StagePackage("align", "input data 2 1 16 16\nfc points data out=4 w=const:0 b=const:8\noutput points\n", "{}");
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
    const long before = living;
    allocations_left = allowed;
    const cv_result_t cut = cv_face_segment_process(segmenter.handle, &photo.image, faces, 2, &segments);
    allocations_left = allowed;
    const cv_result_t looked = kv_iris_process(nullptr, &photo.image, irises, faces, 2);
    allocations_left = -1;
    for (cv_result_t result : {cut, looked}) ++(result ? failures : successes);
    EXPECT_EQ(segments != nullptr, cut == CV_OK);
    EXPECT_TRUE(looked == CV_OK || !irises[0]);
    cv_face_segment_release(segments, 2);
    for (const float* points : irises) delete[] points;
    EXPECT_LE(living - before, 4) << allowed;
  }
  EXPECT_GT(failures, 20);
  EXPECT_GT(successes, 20);
  kv_iris_destroy();
}
