// A call in which a network fails says so, and the next one works.
#include <gtest/gtest.h>

#include <cstdlib>

#include "api/known_face.h"
#include "sdk_model/caffe_model_vrk3.h"
#include "sdk_model/model_loader.h"

namespace {

int runs_left = -1;  // so many more networks run, then one fails; below 0: none

struct Network : protector::CaffeModelVRK3 {
  using Blobs = std::vector<protector::ShadowBlob>;
  using Layers = std::vector<std::string>;

  Blobs Run(Blobs& inputs, const char* start, const char* end, bool native) override {
    return runs_left-- == 0 ? Blobs() : CaffeModelVRK3::Run(inputs, start, end, native);
  }
  Blobs Run(Blobs& inputs, const Layers& starts, const Layers& ends, bool native) override {
    return runs_left-- == 0 ? Blobs() : CaffeModelVRK3::Run(inputs, starts, ends, native);
  }
};

// Each run within the call fails once. Returns how many there are.
int FailEachRun(const std::function<void()>& before, const std::function<cv_result_t()>& call) {
  for (int runs = 0;; ++runs) {
    before();
    runs_left = runs;
    const cv_result_t result = call();
    const bool failed = std::exchange(runs_left, -1) < 0;
    EXPECT_EQ(result, failed ? CV_E_OPERATION_FAILED : CV_OK) << runs;
    EXPECT_EQ(call(), CV_OK) << runs;
    if (!failed) return runs;
  }
}

}  // namespace

TEST(Failure, OfANetworkIsTold) {
  protector::ModelKindRegistry::Instance().Register(KV_COMPILED_GRAPH, [] { return new Network; });
  constexpr int kSide = 160;
  Photo portrait = Photo::Read(CVFACE_PORTRAIT);
  const Placed placed{80, 80, 1};
  const Photo photo = Frame(portrait, kSide, kSide, {placed});
  const auto shows_the_face = [&](const Faces& faces) {
    ASSERT_EQ(faces.count, 1);
    EXPECT_LT(Error(faces[0], placed), 5);
    EXPECT_NE(faces[0].pose.yaw, 0);
  };

  const Detector detector(CV_FACE_DETECT_FAST);
  Faces found;
  const auto detect = [&] {
    Faces faces;
    const cv_result_t result = faces.Detect(detector.handle, photo.image);
    if (result == CV_OK) {
      shows_the_face(faces);
      found = std::move(faces);
    }
    return result;
  };
  EXPECT_EQ(FailEachRun([] {}, detect), 5);  // search, three times landmarks, pose

  cv_handle_t tracker = nullptr;
  ASSERT_EQ(cv_face_create_tracker(&tracker, nullptr,
                                   CV_FACE_TRACK_106_POINTS | CV_FACE_TRACK_FINE_MOUTH | CV_FACE_TRACK_FAST_SEARCH),
            CV_OK);
  int id = -1;
  const auto track = [&] {
    Faces faces;
    const cv_result_t result = cv_face_track(tracker, photo.image.data, CV_PIX_FMT_RGB888, kSide, kSide,
                                             photo.image.stride, CV_ORIENTATION_0, &faces.faces, &faces.count);
    if (result == CV_OK) {
      shows_the_face(faces);
      const int shown = faces.count > 0 ? faces[0].id : -1;
      if (id < 0) id = shown;
      EXPECT_EQ(shown, id);
    }
    return result;
  };
  const auto start_again = [&] {
    cv_face_reset_tracker(tracker);
    id = -1;
  };
  EXPECT_GE(FailEachRun(start_again, track), 7);
  EXPECT_GE(FailEachRun([] {}, track), 4);
  cv_face_destroy_tracker(tracker);

  ASSERT_EQ(kv_iris_create_handle(), CV_OK);
  const auto find_irises = [&] {
    float* irises = nullptr;
    const cv_result_t result = kv_iris_process(nullptr, &photo.image, &irises, found.faces, 1);
    EXPECT_EQ(irises != nullptr, result == CV_OK);
    std::free(irises);
    return result;
  };
  EXPECT_EQ(FailEachRun([] {}, find_irises), 1);
  kv_iris_destroy();
}

// It is searched at 320 x 1 pixels.
TEST(Search, TakesFramesOfAnyShape) {
  const Photo photo(20000, 40, CV_PIX_FMT_BGR888);
  const struct {
    decltype(&cv_face_create_tracker) create;
    decltype(&cv_face_track) run;
    decltype(&cv_face_destroy_tracker) destroy;
  } families[] = {{cv_face_create_detector, cv_face_detect, cv_face_destroy_detector},
                  {cv_face_create_tracker, cv_face_track, cv_face_destroy_tracker}};
  for (const auto& [create, run, destroy] : families) {
    cv_handle_t handle = nullptr;
    ASSERT_EQ(create(&handle, nullptr, CV_FACE_DETECT_RESIZE_320 | CV_FACE_DETECT_FAST), CV_OK);
    Faces faces;
    EXPECT_EQ(run(handle, photo.image.data, CV_PIX_FMT_BGR888, 20000, 40, photo.image.stride, CV_ORIENTATION_0,
                  &faces.faces, &faces.count),
              CV_OK);
    EXPECT_EQ(faces.count, 0);
    destroy(handle);
  }
}
