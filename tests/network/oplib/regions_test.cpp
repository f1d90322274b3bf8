/*
 * Checks the operators that work on regions of a feature map: their settings, their shapes and the
 * values they pool. A region comes as a record of an image number and two corners, x before y,
 * possibly followed by numbers that are ignored. PoolOne runs a single record over a map whose
 * values equal their places, so results can be worked out by hand. Records that are refused must
 * leave the output as it was.
 */
#include "network/oplib/regions.h"

#include "network/oplib/forward.h"

namespace oplib {
namespace {

using testing::ElementsAre;

TensorDesc Records(uint64_t length, uint64_t count) {
  TensorDesc desc;
  tensor_desc_set_2d(kFloat32, length, count, &desc);
  return desc;
}

TEST(RegionOperators, Settings) {
  ROIPoolingDesc roi;
  EXPECT_EQ(roipooling_set_param(&roi, 0, 2, 1), kInvalidArguments);
  EXPECT_EQ(roipooling_set_param(&roi, 3, 2, 0), kInvalidArguments);
  ASSERT_EQ(roipooling_set_param(&roi, 3, 2, 0.5), kSuccess);
  uint64_t dim = 0, w = 0, h = 0;
  float scale = 0, roi_scale = 0;
  ASSERT_EQ(roipooling_get_param(&roi, &w, &h, &scale), kSuccess);
  EXPECT_EQ(std::tuple(w, h, scale), std::tuple(3u, 2u, 0.5f));

  PSROIPoolingDesc ps;
  // The scales must not be 0, just as the sizes above must not be.
  EXPECT_EQ(psroipooling_set_param(&ps, 4, 3, 2, 0, 1), kInvalidArguments);
  ASSERT_EQ(psroipooling_set_param_noroi(&ps, 4, 5, 6, 0.25), kSuccess);
  ASSERT_EQ(psroipooling_get_param(&ps, &dim, &w, &h, &scale, &roi_scale), kSuccess);
  // The setter without a region scale stores 1 for it.
  EXPECT_EQ(std::tuple(dim, w, h, scale, roi_scale), std::tuple(4u, 5u, 6u, 0.25f, 1.f));
  EXPECT_EQ(psroipooling_get_param_noroi(&ps, &dim, nullptr, &h, &scale), kInvalidArguments);
}

TEST(RegionOperators, ShapesAndChecks) {
  const TensorDesc map = Desc({9, 8, 6, 2}), half = Desc({9, 8, 6, 2}, kFloat16), records = Records(5, 7);
  const ROIPoolingDesc roi{3, 2, 1}, huge{1u << 31, 2, 1};
  const PSROIPoolingDesc ps{4, 3, 2, 1, 1};
  // One output image per record: 7 records of 6 channels. The second operator takes its channels
  // from its settings instead, hence 4.
  EXPECT_EQ(Infer(roipooling_infer_shape, &roi, &map, &records), (Shape{3, 2, 6, 7}));
  EXPECT_EQ(Infer(roipooling_infer_shape, &huge, &map, &records), kRefused);
  EXPECT_EQ(Infer(psroipooling_infer_shape, &ps, &map, &records), (Shape{3, 2, 4, 7}));
  // The map itself passes as the output although its shape is not the inferred one, so success
  // here says nothing about the output's size.
  EXPECT_EQ(roipooling_check(&roi, &map, &records, &map), kSuccess);
  EXPECT_EQ(roipooling_check(&roi, &map, &map, &map), kInvalidArguments);
  EXPECT_EQ(roipooling_check(&roi, &half, &records, &half), kInvalidArguments);
  EXPECT_EQ(psroipooling_check(&ps, &map, &records, &map), kSuccess);
  EXPECT_EQ(psroipooling_check(&ps, &map, &records, &half), kInvalidArguments);

  RpnProposalDesc rpn;
  ASSERT_EQ(rpnproposal_set_param(&rpn, 6000, 300, 16, 0.7), kSuccess);
  uint64_t proposals[4], anchors[4];
  ASSERT_EQ(rpnproposal_infer_shape(&map, &rpn, 3, 4, nullptr, proposals, anchors), kSuccess);
  // Room for 300 proposals of 6 numbers, whatever the size of the map; the anchors are 3 * 4 = 12
  // rows of 4.
  EXPECT_THAT(proposals, ElementsAre(1, 1, 6, 300));
  EXPECT_THAT(anchors, ElementsAre(4, 12, 1, 1));
  EXPECT_EQ(rpnproposal_infer_shape(&records, &rpn, 3, 4, nullptr, proposals, anchors), kInvalidArguments);
  EXPECT_EQ(rpnproposal_check(&rpn, &map, &map, &records, &map), kSuccess);
  EXPECT_EQ(rpnproposal_check(&rpn, &map, &half, &map, &map), kInvalidArguments);
}

struct Pooled {
  int status;
  std::vector<float> values;
  std::vector<int32_t> places;
};

// 2 x 2 bins of one region of a map 4 wide and 5 high that holds 0 to 19, on an output of hundreds.
Pooled PoolOne(const std::vector<float>& record, float scale = 1, float alpha = 1, float beta = 0) {
  const ROIPoolingDesc desc{2, 2, scale};
  // The length of the record is that of the vector, so a test can pass too few numbers or extra
  // ones.
  const TensorDesc regions = Records(record.size(), 1);
  const OpContext context;
  // The hundreds give beta something to scale and show whether a refused call has written.
  Tensor map({4, 5, 1, 1}), out({2, 2, 1, 1}, {100, 100, 100, 100});
  map.Fill([](size_t i) { return i; });
  uint64_t bytes = 0, index_bytes = 0;
  EXPECT_EQ(roipooling_get_workspace_size(&context, &desc, &map.desc, &regions, &out.desc, &bytes, &index_bytes),
            kSuccess);
  Workspace workspace(bytes);
  std::vector<int32_t> places(index_bytes / 4);
  const int status = roipooling_forward(&context, &desc, &alpha, &map.desc, map.data(), &regions, record.data(), &beta,
                                        &out.desc, out.data(), workspace.data(), places.data());
  return {status, out.vector(), places};
}

TEST(ROIPooling, TakesTheMaximumOfEachBin) {
  // Both corners belong to the region, so it is 3 x 3. Bins begin rounded down and end rounded up:
  // columns 0 to 1 and 1 to 2 share the middle one. The greatest place of the first bin is 1 * 4 +
  // 1 = 5.
  EXPECT_THAT(PoolOne({0, 0, 0, 2, 2}).values, ElementsAre(5, 6, 9, 10));
  EXPECT_THAT(PoolOne({0, 0, 0, 2, 2}).places, ElementsAre(5, 6, 9, 10));
  // Image 0.9 is cut to 0 and 77 is ignored. Halved, the corners are (0.5, 0) and (3, 1), which
  // covers columns 1 to 3 and rows 0 to 1.
  EXPECT_THAT(PoolOne({0.9, 1, 0, 6, 2, 77}, 0.5).values, ElementsAre(2, 3, 6, 7));  // 0.5 is rounded up
  EXPECT_THAT(PoolOne({0, 3, 1, 1, 2}).values, ElementsAre(7, 7, 11, 11));           // a reversed width is 1
  // The region spans columns 2 to 5 of a map 4 wide. The right-hand bins hold no pixel and give
  // the value 0 with the place -1.
  EXPECT_THAT(PoolOne({0, 2, 0, 5, 3}).values, ElementsAre(7, 0, 15, 0));
  EXPECT_THAT(PoolOne({0, 2, 0, 5, 3}).places, ElementsAre(7, -1, 15, -1));
  // Alpha scales the maximum and beta the old output: 2 * 5 + 0.5 * 100 = 60.
  EXPECT_THAT(PoolOne({0, 0, 0, 2, 2}, 1, 2, 0.5).values, ElementsAre(60, 62, 68, 70));
  EXPECT_EQ(PoolOne({0, -9, -9, 9, 9}, INFINITY).status, kSuccess);
}

TEST(RegionOperators, RefuseBadRecordsBeforeWriting) {
  // In turn: an image behind the last, one before the first, an undefined image, an undefined
  // corner, a corner too far away, and a record of four numbers.
  const std::vector<float> kBad[] = {{1, 0, 0, 2, 2},   {-1, 0, 0, 2, 2},     {NAN, 0, 0, 2, 2},
                                     {0, 0, NAN, 2, 2}, {0, 0, 0, 0x1p24, 2}, {0, 0, 2, 2}};
  for (const auto& record : kBad) {
    SCOPED_TRACE(testing::PrintToString(record));
    const Pooled pooled = PoolOne(record);
    EXPECT_EQ(pooled.status, kInvalidArguments);
    EXPECT_THAT(pooled.values, testing::Each(100));
    Tensor map({4, 4, 1, 1}, 1), out({1, 1, 1, 1}, {100});
    EXPECT_EQ(roialignpooling_forward(&map.desc, 1, map.data(), 1, 4, 4, 1, 1, record.data(), out.data(), record.size(),
                                      1, 1),
              kInvalidArguments);
    EXPECT_EQ(out[0], 100);
  }
}

// On a plane that rises to the right and downward, the last sample of a bin is its greatest.
TEST(ROIAlignPooling, TakesTheGreatestSample) {
  const auto slope = [](int64_t n, int64_t c, float y, float x) { return 1000 * n + 100 * c + 10 * y + x; };
  Tensor map({8, 7, 6, 2}), out({2, 1, 6, 2});
  ForElements(map.desc, [&](int64_t n, int64_t c, int64_t y, int64_t x) { map.at(n, c, y, x) = slope(n, c, y, x); });
  // Region 0 is scaled by 0.5 to a width of (11 - 0 + 1) / 2 = 6, so its two bins are 3 wide. Two
  // samples lie one and two thirds into a bin, at columns 1 and 2, then 4 and 5; hence 2 + 3 * x
  // below. The rows start at 1 and are sampled at 2 and 3.
  const float records[] = {1, 0, 2, 11, 7, 99, /**/ 0, 2, 0, 25, 5, 99};
  EXPECT_FORWARD(roialignpooling_forward(&map.desc, 24, map.data(), 6, 7, 8, 1, 2, records, out.data(), 6, 2, 0.5));
  EXPECT_TRUE(Holds(out, [&](int64_t region, int64_t c, int64_t, int64_t x) {
    if (region == 0) return slope(1, c, 3, 2 + 3 * x);
    return x == 0 ? slope(0, c, 2, 5) : 0;  // the second bin begins at the last column
  }));
}

TEST(ROIAlignPooling, OddCases) {
  Tensor map({3, 3, 1, 1}), out({1, 1, 1, 1});
  map.Fill([](size_t) { return -5; });
  const auto pool = [&](const TensorDesc& input, int samples, float scale) {
    const float record[] = {0, 0, 0, 1, 1};
    const int status =
        roialignpooling_forward(&input, 1, map.data(), 1, 3, 3, 1, 1, record, out.data(), 5, samples, scale);
    // A status other than success takes the place of the pooled value, so one number can be
    // compared for either outcome.
    return status ? status : out[0];
  };
  // The pixels are -5, yet the answer is -1; without samples, or with an undefined scale, it is 0.
  EXPECT_EQ(pool(map.desc, 2, 1), -1);
  EXPECT_EQ(pool(map.desc, 0, 1), 0);
  EXPECT_EQ(pool(map.desc, 2, NAN), 0);
  EXPECT_EQ(pool(Desc({3, 3, 1, 1}, kFloat16), 2, 1), 91);
}

}  // namespace
}  // namespace oplib
