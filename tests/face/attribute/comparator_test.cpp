/*
 * Exercises the set of face features behind the comparator: which records it takes in, how it
 * ranks them against a query, and how scores are mapped and records blended. Records go in through
 * Add, which returns their ids, and Search returns ids with scores, so most tests read the state
 * of the set through these two helpers. Scores are products of vectors scaled to length one, from
 * -1 to 1. The order of calls matters, as the first accepted record fixes what fits and removals
 * change which slot is used next.
 */
#include "face/attribute/feature/comparator.h"

#include <gmock/gmock.h>

#include "face/attribute/attribute_package.h"

using kvsdk::FeatureSet;
using testing::ElementsAre;
using testing::FloatNear;
using testing::Pair;

namespace {

FeaturePtr Feature(const std::vector<float>& values, uint32_t version = 7) { return NewFeature(version, values); }

// The ids start as 99, so an entry that AddFeatures left unwritten would show. The call succeeds
// even if records in it are refused; those get the id -1.
template <class... Records>
std::vector<int32_t> Add(FeatureSet& set, const Records&... records) {
  const cv_feature_header_t* list[] = {records.get()...};
  std::vector<int32_t> ids(sizeof...(records), 99);
  EXPECT_TRUE(set.AddFeatures(list, ids.size(), ids.data()));
  return ids;
}

// Ids with their scores; {-1, 0} for a query that is refused.
std::vector<std::pair<int, float>> Search(const FeatureSet& set, const FeaturePtr& query, uint32_t k) {
  // There is room for eight hits, so a larger k is possible only while the set holds no more than
  // eight records.
  int32_t ids[8];
  float scores[8];
  uint32_t count = 99;
  if (!set.Search(query.get(), k, ids, scores, &count)) return {{-1, 0}};
  std::vector<std::pair<int, float>> hits;
  for (uint32_t i = 0; i < count; ++i) hits.emplace_back(ids[i], scores[i]);
  return hits;
}

// The tolerance is wide enough for scores that are not exact.
auto Hit(int id, float score) { return Pair(id, FloatNear(score, 0.005f)); }

}  // namespace

TEST(FeatureSet, KeepsWhatFitsItsFirstRecord) {
  // An empty set has no version or length yet, so a query of version 99 succeeds without hits.
  // Then {3, 4} sets version 7 and two values, and refused records use up no id: the permuted one
  // gets 1.
  FeatureSet set;
  EXPECT_THAT(Search(set, Feature({1, 0, 0}, 99), 3), ElementsAre());
  FeaturePtr permuted = Feature({0, -1});
  cv_common_feature_permute(permuted.get());
  EXPECT_THAT(Add(set, FeaturePtr(), Feature({}), Feature({3, 4}), Feature({1, 0}, 8), Feature({1, 0, 0}),
                  Feature({0, 0}), permuted),
              ElementsAre(-1, -1, 0, -1, -1, -1, 1));

  cv_feature_header_t* kept = nullptr;
  ASSERT_TRUE(set.GetFeature(0, false, &kept));
  EXPECT_EQ(kept->version, 7u);
  // The record was stored at length one: 4 / 5 = 0.8.
  EXPECT_THAT(ValuesOf(kept)[1], FloatNear(0.8f, 1e-6f));
  cv_common_feature_release(kept);
  ASSERT_TRUE(set.GetFeature(1, true, &kept));
  // The record fetched with true serves as a query as it is: it finds itself with 1, and {0, -1}
  // against {0.6, 0.8} gives -0.8.
  EXPECT_THAT(Search(set, FeaturePtr(kept), 8), ElementsAre(Hit(1, 1), Hit(0, -0.8f)));

  for (const FeaturePtr& query : {FeaturePtr(), Feature({1, 0}, 8), Feature({1, 0, 0}), Feature({0, 0})})
    EXPECT_THAT(Search(set, query, 1), ElementsAre(Hit(-1, 0)));
  EXPECT_TRUE(set.RemoveFeature(0));
  EXPECT_FALSE(set.RemoveFeature(0));
  EXPECT_FALSE(set.GetFeature(0, false, &kept));
  EXPECT_THAT(Search(set, Feature({0, 1}), 1), ElementsAre(Hit(1, -1)));  // not a free slot with its 0
}

TEST(FeatureSet, FindsTheBestFirst) {
  FeatureSet set;
  Add(set, Feature({0, 1}), Feature({4, 3}), Feature({-1, 0}), Feature({1, 0}), Feature({3, 4}));
  // Its length does not matter: it counts as {1, 0}, so the scores by id are 0, 0.8, -1, 1 and
  // 0.6.
  const FeaturePtr query = Feature({2, 0});
  EXPECT_THAT(Search(set, query, 0), ElementsAre());
  EXPECT_THAT(Search(set, query, 1), ElementsAre(Hit(3, 1)));
  EXPECT_THAT(Search(set, query, 3), ElementsAre(Hit(3, 1), Hit(1, 0.8f), Hit(4, 0.6f)));
  // A k beyond the number of records is cut to that number.
  EXPECT_EQ(Search(set, query, UINT32_MAX).size(), 5u);
}

// Equal scores show the slots: k = 1 takes the lowest, a larger k lists the highest first.
TEST(FeatureSet, UsesFreeSlotsInTheOrderTheyBecameFree) {
  FeatureSet set;
  const FeaturePtr same = Feature({1, 0});
  EXPECT_THAT(Add(set, same, FeaturePtr(), same), ElementsAre(0, -1, 1));
  set.RemoveFeature(0);
  // Ids go on from 2 and are not used again, but slots are. The searches below place id 2 in slot
  // 2, id 3 in slot 0, which the removal freed, and id 4 in slot 3.
  EXPECT_THAT(Add(set, same, same, same), ElementsAre(2, 3, 4));
  EXPECT_THAT(Search(set, same, 1), ElementsAre(Hit(3, 1)));
  EXPECT_THAT(Search(set, same, 8), ElementsAre(Hit(4, 1), Hit(2, 1), Hit(1, 1), Hit(3, 1)));
}

TEST(FeatureComparator, MapsScoresByItsPackage) {
  AttributePackage package;
  package.Add("normal", {}, kv_model::NORM);
  auto* table = package.meta.mutable_model_file(0)->mutable_normalization_param();
  // The score 0.375 lies a quarter of the way from 0.25 to 0.75, so it maps to a quarter of the
  // way from 0 to 100.
  for (float x : {0.25f, 0.75f}) table->add_threshold_src(x);
  for (float y : {0.f, 100.f}) table->add_threshold_dst(y);
  FeatureSet* handle = nullptr;
  ASSERT_EQ(cv_common_feature_comparator_create_from_file(PackageOnDisk(package.Tar(), "normal").path.c_str(), &handle),
            CV_OK);
  float mapped = 0;
  EXPECT_EQ(cv_common_feature_comparator_map_score(handle, 0.375f, &mapped), CV_OK);
  EXPECT_EQ(mapped, 25);
  EXPECT_EQ(cv_common_feature_comparator_map_score(nullptr, 0, &mapped), CV_E_INVALID_HANDLE);
  cv_common_feature_comparator_destroy(handle);

  // Here "normal" is an entry for a network and not a table. The handle still holds the destroyed
  // comparator, so the null below shows that a failed creation resets it.
  EXPECT_EQ(cv_common_feature_comparator_create(AttributePackage().Played("normal", {}).Open().get(), &handle),
            CV_E_MODEL_FAILED);
  EXPECT_EQ(handle, nullptr);
}

TEST(FeatureComparator, BlendsByTheScore) {
  FeatureSet set;
  const auto configure = [&](int id, float value) {
    float stored = -1;
    EXPECT_EQ(cv_common_feature_comparator_set_param(&set, id, value), CV_OK);
    EXPECT_EQ(cv_common_feature_comparator_get_param(&set, id, &stored), CV_OK);
    EXPECT_EQ(stored, value);
  };
  EXPECT_EQ(cv_common_feature_comparator_set_param(&set, 3, 0), CV_E_INVALID_ARGUMENT);
  configure(CV_FEATURE_UPDATE_THRESHOLD, 0.45f);
  configure(CV_FEATURE_UPDATE_WEIGHT_AT_ONE, 0.4f);
  configure(CV_FEATURE_UPDATE_WEIGHT_AT_BASE, 0.8f);
  // The score 0.75 is halfway from the base 0.5 to 1, so the kept record weighs halfway from 0.8
  // to 0.4, which is 0.6: 0.6 * 1 = 0.6 and 0.4 * 2 = 0.8. A score of 0.4 is below the threshold
  // 0.45 and changes nothing, yet succeeds. With a base of 1 there is no span to interpolate over.
  const struct {
    float base, score;
    std::vector<float> seen;
    int code;
    float x = 1, y = 0;  // untouched
  } cases[] = {
      {0.5, 0.75, {0, 2}, CV_OK, 0.6f, 0.8f},
      {0.5, 0.4f, {0, 2}, CV_OK},
      {0.5, 0.75, {0, 2, 0}, CV_E_INVALID_ARGUMENT},
      {1, 0.75, {0, 2}, CV_E_OPERATION_FAILED},
  };
  for (const auto& [base, score, seen, code, x, y] : cases) {
    configure(CV_FEATURE_UPDATE_BASE_SCORE, base);
    // The update writes into this record, so each case needs a new one.
    const FeaturePtr kept = Feature({1, 0});
    EXPECT_EQ(cv_common_feature_comparator_update_feature(&set, kept.get(), Feature(seen).get(), score), code);
    EXPECT_NEAR(ValuesOf(kept.get())[0], x, 1e-6);
    EXPECT_NEAR(ValuesOf(kept.get())[1], y, 1e-6);
  }
}
