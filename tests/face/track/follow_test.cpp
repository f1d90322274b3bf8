// The built-in networks on frames made from a portrait.
#include <gtest/gtest.h>

#include "face/track/tracker_facial.h"
#include "sdk_model/open_package.h"
#include "tests/api/photo.h"

using namespace kvsdk;

namespace {

// 320 x 240 pixels of the portrait from (left, top) on, enlarged.
struct View {
  int left, top, percent;

  // The portrait is read once and shared by all views. The map leads from a pixel of the frame
  // back to the portrait, in whole numbers over percent: with left 105 and percent 110, pixel 110
  // shows column 105 + 100 = 205. X and Y go the other way.
  Photo Show() const {
    static Photo photo = Photo::Read(CVFACE_PORTRAIT);
    return photo.Map(320, 240, {100, 0, percent * left, 0, 100, percent * top}, percent).As(CV_PIX_FMT_BGR888);
  }
  float X(float x) const { return (x - static_cast<float>(left)) * static_cast<float>(percent) / 100; }
  float Y(float y) const { return (y - static_cast<float>(top)) * static_cast<float>(percent) / 100; }
};

}  // namespace

TEST(FollowedFace, KeepsItsIdentityUntilItLeaves) {
  // Declared before the tracker, so they are destroyed after it.
  Package aligner, matcher;
  ASSERT_EQ(aligner.Open(protector::kAligner106Package), CV_OK);
  ASSERT_EQ(matcher.Open(protector::kTemplatePackage), CV_OK);
  const auto tracker = TrackerTemplateFacialFactory(aligner.get(), matcher.get(), 0).Create();
  const View first = {60, 20, 100};
  const Photo photo = first.Show();
  cv_detection_result_t found{};
  found.rect = {123, 67, 210, 151};
  ASSERT_EQ(tracker->AddTargets(&photo.image, &found, 1, 1, &photo.image, 0, nullptr), 1);

  tracker->Track(&photo.image);  // settles on its landmarks

  std::vector<Point3f> still;
  // The first view comes twice to compare two runs on the same frame. After that the face shifts
  // and grows from frame to frame, and must keep its id.
  for (const View& view : {first, first, View{85, 40, 100}, View{105, 25, 110}, View{130, 15, 125}}) {
    const Photo frame = view.Show();
    tracker->Track(&frame.image);
    ASSERT_EQ(tracker->GetTargetCount(), 1u) << view.left;
    const auto& face = tracker->GetTargets()[0];
    EXPECT_EQ(face.id, 0u);
    ASSERT_EQ(face.result.points.size(), 106u);
    const struct {
      int index;
      float x, y;
    } points[] = {{46, 223.6f, 127.3f}, {104, 203.3f, 100.9f}, {105, 247.2f, 103.4f}};
    for (const auto& [index, x, y] : points) {
      EXPECT_NEAR(face.result.points[index].x, view.X(x), 2) << view.left << ", point " << index;
      EXPECT_NEAR(face.result.points[index].y, view.Y(y), 2) << view.left << ", point " << index;
    }
    if (view.left != first.left) continue;
    // On the first pass still is empty and nothing is compared; on the second the x values must
    // match exactly.
    for (size_t i = 0; i < still.size(); ++i) ASSERT_EQ(face.result.points[i].x, still[i].x);  // nothing trembles
    still = face.result.points;
  }
  // This view starts at row 270 of the portrait, well below the face. A single frame without it is
  // enough to drop the target.
  const Photo body = View{190, 270, 100}.Show();
  tracker->Track(&body.image);
  EXPECT_EQ(tracker->GetTargetCount(), 0u);
}
