/*
 * Checks the C interface that estimates the pose of a head from landmarks, with a network of fixed
 * answers and a mean face of three points. The turn of the landmarks in the picture is combined
 * with the angles from the network, and bad input or packages come back as negative codes. An
 * estimator is created from a package, asked for poses and then destroyed.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "face/played_package.h"
#include "face/pose/pose.h"

namespace {

// mean_pose goes in as raw JSON, so a test can also pass null or a malformed list.
std::unique_ptr<protector::ModelLoader> Package(const std::string& mean_pose, FakeNet::Blobs answer) {
  return PlayedPackage("mean_pose", "{\"mean_pose\":" + mean_pose + "}", "pose", [answer] {
    return new PlayedNet(6, 1, {3}, [answer](FakeNet&, const FakeNet::Blobs&) { return answer; });
  });
}

}  // namespace

TEST(Pose106, AddsTheTurnInThePicture) {
  posesdk::PoseBase* estimator = nullptr;
  ASSERT_EQ(cv_face_calcpose_cnn_create(Package("[[0,0],[10,0],[5,9]]", {Blob({1, 3, 1, 1}, {0.1f, 0.2f, 0.3f})}).get(),
                                        &estimator),
            0);
  for (double turned : {0., 20., 170., -170.}) {
    const float c = static_cast<float>(std::cos(turned * std::numbers::pi / 180));
    const float s = static_cast<float>(std::sin(turned * std::numbers::pi / 180));
    std::vector<cv_point2_t> points;
    for (const cv_point2_t p : {cv_point2_t{0, 0}, {10, 0}, {5, 9}})
      points.push_back({7 + 3 * (p.x * c - p.y * s), 3 * (p.x * s + p.y * c)});
    cv_pose_t pose{};
    ASSERT_EQ(cv_face_calcpose_get_pose(estimator, points.data(), 3, &pose), 0);
    // The network answers pitch, yaw and roll in radians, and they come back negated in degrees:
    // 0.2 becomes -11.459. The roll is not wrapped: a turn of 170 gives -187.189.
    EXPECT_NEAR(pose.yaw, -11.459, 1e-2);
    EXPECT_NEAR(pose.pitch, -5.730, 1e-2);
    EXPECT_NEAR(pose.roll, -17.189 - turned, 1e-2);
  }

  cv_pose_t pose = {7, 7, 7};
  const std::vector<cv_point2_t> equal(3, cv_point2_t{0, 0});
  EXPECT_EQ(cv_face_calcpose_get_pose(estimator, equal.data(), 2, &pose), -2120155135);
  // Three equal points have no direction from which a turn could be measured.
  EXPECT_EQ(cv_face_calcpose_get_pose(estimator, equal.data(), 3, &pose), -1);
  EXPECT_EQ(cv_face_calcpose_get_pose(nullptr, nullptr, 3, &pose), -2);
  EXPECT_EQ(pose.yaw, 7);
  cv_face_calcpose_destroy(estimator);
}

TEST(Pose106, RefusesPackagesThatDoNotFit) {
  posesdk::PoseBase* estimator = nullptr;
  for (const char* mean_pose : {"null", "[[0,0],[10,0]]", "[[0,0],[10,0],[5]]"})
    EXPECT_EQ(cv_face_calcpose_cnn_create(Package(mean_pose, {}).get(), &estimator), -8) << mean_pose;
  // Creation succeeds without an answer from the network; the lack of one shows when a pose is
  // asked for.
  ASSERT_EQ(cv_face_calcpose_cnn_create(Package("[[0,0],[10,0],[5,9]]", {}).get(), &estimator), 0);
  const cv_point2_t points[] = {{0, 0}, {10, 0}, {5, 9}};
  cv_pose_t pose{};
  EXPECT_EQ(cv_face_calcpose_get_pose(estimator, points, 3, &pose), -4);  // the network failed
  cv_face_calcpose_destroy(estimator);
}
