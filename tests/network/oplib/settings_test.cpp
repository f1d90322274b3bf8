// Setters and getters take many values of one type, and not always in the same order.
#include <tuple>

#include "network/oplib/bilateral.h"
#include "network/oplib/correlation.h"
#include "network/oplib/detection.h"
#include "network/oplib/elementwise.h"
#include "network/oplib/layout.h"
#include "network/oplib/matrix.h"
#include "network/oplib/operands.h"
#include "network/oplib/regions.h"
#include "network/oplib/resample.h"
#include "network/oplib/statistics.h"
#include "network/oplib/stereo.h"

namespace oplib {
namespace {

using testing::FieldsAre;

// What the getter gives, in the order of its arguments, after the setter has got these values.
template <class Desc, class... Results, class... Settings>
std::tuple<Results...> RoundTrip(OpStatus (*set)(Desc*, Settings...), OpStatus (*get)(const Desc*, Results*...),
                                 const std::type_identity_t<std::tuple<Settings...>>& values) {
  // Settings are deduced from set alone: std::type_identity_t keeps values out of deduction, so a
  // caller can pass a bare braced list such as {true, 2, 3}.
  Desc desc;
  std::tuple<Results...> results;
  // The target goes in front of the stored values, and std::apply spreads the joined tuple over
  // the setter's parameters.
  const auto set_into = [&](Desc* target) { return std::apply(set, std::tuple_cat(std::tuple(target), values)); };
  const auto get_from = [&](const Desc* source) {
    return std::apply([&](auto&... result) { return get(source, &result...); }, results);
  };
  // Both functions must refuse a null descriptor with a status. These two calls come first, before
  // desc has been set, so nothing from them can pass for a stored setting.
  EXPECT_EQ(set_into(nullptr), kInvalidArguments);
  EXPECT_EQ(get_from(nullptr), kInvalidArguments);
  EXPECT_EQ(set_into(&desc), kSuccess);
  EXPECT_EQ(get_from(&desc), kSuccess);
  return results;
}

TEST(Settings, ComeBackInTheSameOrder) {
  const auto expect_same = []<class Desc, class... Settings>(OpStatus (*set)(Desc*, Settings...), auto get,
                                                             auto... values) {
    // Building the tuple converts the plain ints to the setter's own parameter types, so the
    // comparison below is made with the values as the setter received them.
    const std::tuple<Settings...> given(values...);
    EXPECT_EQ(RoundTrip(set, get, given), given);
  };
  expect_same(absa_set_param, absa_get_param, 8);
  expect_same(btcostvolume_set_param, btcostvolume_get_param, -1, 6, 3, 4, 1, 2);
  expect_same(correlation_set_param, correlation_get_param, 2, 3, 4, 5, 6, 1);
  expect_same(correlation1d_set_param, correlation1d_get_param, 2, 3, 4, 5, 6, -1, -2, true, 1);
  expect_same(crop_set_param, crop_get_param, 0, 2, 3);
  expect_same(exp_set_param, exp_get_param, 2, 3);
  expect_same(heatmap2coord_set_param, heatmap2coord_get_param, 2, 3, true);
  expect_same(interp_set_param, interp_get_param, 1, 2, 3, 4, 5, 0, 0, true);
  expect_same(localconvolution_set_param, localconvolution_get_param, true, 2, 3, 4, 5);
  expect_same(log_set_param, log_get_param, 2, 3, 4);
  expect_same(lrn_set_param, lrn_get_param, 1, 2, 3, 4, 5);
  expect_same(power_set_param, power_get_param, 2, 3, 4);
  expect_same(reflectionpad_set_param, reflectionpad_get_param, 2, 3);
  expect_same(rpnproposal_set_param, rpnproposal_get_param, 2, 3, 4, 5);
  expect_same(subpixel_set_param, subpixel_get_param, 1, 2);
}

// No value occurs twice within a call, so a getter that mixed up two settings of one type would
// show. In batchnorm and bn the flags go in first and come out last.
TEST(Settings, ComeBackInAnOrderOfTheirOwn) {
  EXPECT_THAT(RoundTrip(batchnorm_set_param, batchnorm_get_param, {true, 2, 3}), FieldsAre(2, 3, true));
  EXPECT_THAT(RoundTrip(bn_set_param, bn_get_param, {true, false, 2, 3}), FieldsAre(2, 3, true, false));
  // The fifth setting comes out third, which moves the third and fourth back by one place.
  EXPECT_THAT(RoundTrip(detectionoutput_set_param, detectionoutput_get_param, {1, 2, 3, 4, 5, 6}),
              FieldsAre(1, 2, 5, 3, 4, 6));
  EXPECT_THAT(RoundTrip(normalize_set_param, normalize_get_param, {1, 2}), FieldsAre(2, 1));
}

}  // namespace
}  // namespace oplib
