/*
 * Checks two estimators of head pose, one built on a mean face from its package and one on 21
 * landmarks, with played networks that record their input. Both bring the landmarks into a
 * standard position before the network sees them, so the turn in the picture reaches the result
 * through the roll and not through the network. The tests compare the recorded input as well as
 * the angles, and look at the log or the error code where something is refused.
 */
#include "face/pose/pose.h"

#include <gmock/gmock.h>

#include <cmath>
#include <numbers>

#include "base/logged.h"
#include "face/common/landmarks.h"
#include "face/played_package.h"

namespace {

// Each run of a played network overwrites this, so it has to be read before the next pose is asked
// for.
std::vector<float> seen;  // by the network

std::unique_ptr<protector::ModelLoader> Package(const std::string& mean_pose, FakeNet::Blobs answer) {
  return PlayedPackage("mean_pose", "{\"mean_pose\":" + mean_pose + "}", "pose", [answer] {
    return new PlayedNet(6, 1, {3}, [answer](FakeNet&, const FakeNet::Blobs& inputs) {
      const float* values = reinterpret_cast<const float*>(inputs[0].data.get());
      seen.assign(values, values + inputs[0].count);
      return answer;
    });
  });
}

}  // namespace

TEST(Pose106, AddsTheTurnInThePicture) {
  posesdk::PoseBase* estimator = nullptr;
  ASSERT_EQ(cv_face_calcpose_cnn_create(Package("[[0,0],[10,0],[5,9]]", {Blob({1, 3, 1, 1}, {0.1f, 0.2f, 0.3f})}).get(),
                                        &estimator),
            0);
  // The landmarks are the mean face turned, enlarged three times and moved by 7 to the right, so
  // that all three changes have to be undone.
  for (double turned : {0., 20., 170., -170.}) {
    const float c = static_cast<float>(std::cos(turned * std::numbers::pi / 180));
    const float s = static_cast<float>(std::sin(turned * std::numbers::pi / 180));
    std::vector<cv_point2_t> points;
    for (const cv_point2_t p : {cv_point2_t{0, 0}, {10, 0}, {5, 9}})
      points.push_back({7 + 3 * (p.x * c - p.y * s), 3 * (p.x * s + p.y * c)});
    cv_pose_t pose{};
    ASSERT_EQ(cv_face_calcpose_get_pose(estimator, points.data(), 3, &pose), CV_OK);
    EXPECT_NEAR(pose.yaw, -11.459, 1e-2);
    EXPECT_NEAR(pose.pitch, -5.730, 1e-2);
    // The 0.3 of the network are radians and count negatively, -17.189 degrees, and the turn is
    // taken off that. The sum is not wrapped: a turn of 170 gives -187.189.
    EXPECT_NEAR(pose.roll, -17.189 - turned, 1e-2);
    // Whatever the turn, the network is shown the mean face itself.
    EXPECT_THAT(seen, testing::Pointwise(testing::FloatNear(1e-4f), std::vector<float>{0, 0, 10, 0, 5, 9}));
  }

  cv_pose_t pose = {7, 7, 7};
  const std::vector<cv_point2_t> equal(3, cv_point2_t{0, 0});
  EXPECT_EQ(cv_face_calcpose_get_pose(estimator, equal.data(), 2, &pose), kUnsupportedPointCount);
  EXPECT_EQ(cv_face_calcpose_get_pose(estimator, equal.data(), 3, &pose), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_face_calcpose_get_pose(nullptr, nullptr, 3, &pose), CV_E_INVALID_HANDLE);
  // None of the three refused calls has written to pose.
  EXPECT_EQ(pose.yaw, 7);
  cv_face_calcpose_destroy(estimator);
}

TEST(Pose106, RefusesPackagesThatDoNotFit) {
  posesdk::PoseBase* estimator = nullptr;
  // The second member is the text of the failed condition as it appears in the log, so rewording a
  // check in the estimator breaks this test. Two points make 4 values where the network takes 6.
  const struct {
    const char *mean_pose, *condition;
  } cases[] = {{"null", R"(!json["mean_pose"].is_null())"},
               {"[[0,0],[10,0]]", "input_size[1] == input_buf.size()"},
               {"[[0,0],[10,0],[5]]", "point.size() >= 2"}};
  for (const auto& row : cases) {
    int code = 0;
    EXPECT_THAT(LoggedBy([&] { code = cv_face_calcpose_cnn_create(Package(row.mean_pose, {}).get(), &estimator); }),
                testing::HasSubstr(row.condition));
    EXPECT_EQ(code, CV_E_MODEL_FAILED) << row.mean_pose;
  }
  ASSERT_EQ(cv_face_calcpose_cnn_create(Package("[[0,0],[10,0],[5,9]]", {}).get(), &estimator), CV_OK);
  const cv_point2_t points[] = {{0, 0}, {10, 0}, {5, 9}};
  cv_pose_t pose{};
  // The lambda drops the return value, so the failure has to reach CodeOf by another way than the
  // codes returned above.
  EXPECT_EQ(CodeOf([&] { cv_face_calcpose_get_pose(estimator, points, 3, &pose); }), CV_E_OPERATION_FAILED);
  cv_face_calcpose_destroy(estimator);
}

TEST(Pose21, TakesTwoSetsOfLandmarks) {
  const auto package = PlayedPackage("none", "{}", "headpose", [&] {
    return new PlayedNet(42, 1, {2}, [&](FakeNet& net, const FakeNet::Blobs& inputs) {
      const float* values = reinterpret_cast<const float*>(inputs[0].data.get());
      seen.assign(values, values + inputs[0].count);
      // The angles are taken from the blob named ip3. The blob returned below holds no angles but
      // still has to be there as the output of the run.
      net.named["ip3"] = Blob({1, 2, 1, 1}, {0.1f, -0.2f});
      return FakeNet::Blobs{Blob({1, 1, 1, 1})};
    });
  });
  posesdk::PoseBase* estimator = nullptr;
  ASSERT_EQ(cv_face_calcpose_ann_create(package.get(), &estimator), CV_OK);
  const std::unique_ptr<posesdk::PoseBase> owner(estimator);

  // The mean face itself, and turned by 10 degrees about a corner of the picture.
  const std::vector<imgbase::Point_<float>> mean = {
      {13.7033f, 16.671f},  {30.4758f, 12.5936f}, {49.4828f, 17.0663f}, {77.3963f, 16.2806f}, {96.0747f, 11.1543f},
      {113.412f, 14.3097f}, {22.765f, 29.7737f},  {47.6365f, 30.3461f}, {80.6844f, 29.6988f}, {105.275f, 28.1353f},
      {48.1454f, 65.2725f}, {64.8271f, 73.7766f}, {81.1373f, 64.8805f}, {64.7944f, 84.6744f}, {65.2175f, 92.9841f},
      {65.4613f, 104.054f}, {34.9618f, 28.0176f}, {92.3712f, 26.8753f}, {63.75f, 63.75f},     {36.5422f, 92.8654f},
      {87.956f, 91.9989f}};
  for (float turned : {0.f, 10.f, -10.f}) {
    const float c = std::cos(turned * std::numbers::pi_v<float> / 180),
                s = std::sin(turned * std::numbers::pi_v<float> / 180);
    // Built anew for each turn, because GetPose takes the points by reference and may replace
    // them, as the 106 landmarks below show.
    std::vector<imgbase::Point_<float>> points;
    for (const auto [x, y] : mean) points.push_back({x * c - y * s, x * s + y * c});
    cv_pose_t pose{};
    ASSERT_EQ(estimator->GetPose(points, pose), CV_OK);
    EXPECT_NEAR(pose.yaw, 5.7296, 1e-3);
    EXPECT_NEAR(pose.pitch, -11.4592, 1e-3);
    // This network gives yaw and pitch alone, here 0.1 and -0.2 radians without a change of sign.
    // The roll comes from the alignment with the mean face.
    EXPECT_NEAR(pose.roll, -turned, 0.02);
    ASSERT_EQ(seen.size(), 42u);
    // Coordinates are scaled around 64 by 128: 13.7033 becomes about -0.393.
    EXPECT_NEAR(seen[0], (13.7033 - 64) / 128, 1e-4);
    EXPECT_NEAR(seen[41], (91.9989 - 64) / 128, 1e-4);
  }

  std::vector<imgbase::Point_<float>> points(106);
  // Each x is the index of its landmark, so the x of a reduced point tells which landmarks it was
  // made from: (35 + 65) / 2 = 50. The y values are scattered to keep the points off a common
  // line.
  for (int i = 0; i < 106; ++i) points[i] = {static_cast<float>(i), static_cast<float>(i * i % 97)};
  cv_pose_t first{}, second{};
  ASSERT_EQ(estimator->GetPose(points, first), CV_OK);
  ASSERT_EQ(points.size(), 21u);
  EXPECT_EQ(points[1].x, 50);  // between 35 and 65
  // The first call has left the reduced set of 21 in points. Passing that set in directly must
  // give the very same roll.
  ASSERT_EQ(estimator->GetPose(points, second), CV_OK);
  EXPECT_EQ(first.roll, second.roll);

  points.assign(21, {5, 5});
  EXPECT_EQ(estimator->GetPose(points, second), CV_E_INVALID_ARGUMENT);
  points.resize(20);
  EXPECT_EQ(estimator->GetPose(points, second), kUnsupportedPointCount);
  // Still equal after two refused calls: a failure leaves the pose as it was.
  EXPECT_EQ(first.roll, second.roll);
}
