/*
 * Tests the decoding of per-frame class scores into label sequences, by best path, by best path
 * with a blank threshold, and by prefix search. Each test goes through Decode, which builds the
 * descriptors, checks them and runs the decoder with a threshold of 0.7. Small hand-made inputs
 * pin down labels, frames and scores, and an enumeration of all paths gives the reference for
 * prefix search. Class 0 is the blank throughout.
 */
#include "network/oplib/ctc.h"

#include <map>

#include "network/oplib/operands.h"

namespace oplib {
namespace {

using testing::ElementsAre;
using Floats = std::vector<float>;

// Unused label slots come back as -1, whereas frames and scores keep their starting value there,
// which shows how far the decoder wrote.
struct Decoded {
  OpStatus status;
  Floats labels, frames, scores;
};

// Frames and scores start as 9.
Decoded Decode(uint32_t mode, const Floats& indicator, const Floats& probabilities, uint64_t streams = 1) {
  // The indicator has one entry per step and stream, with the streams of a step side by side. The
  // number of classes follows from the two sizes, so probabilities must hold a whole multiple of
  // the indicator's length.
  const uint64_t size = indicator.size();
  TensorDesc flat, deep;
  tensor_desc_set_2d(kFloat32, streams, size / streams, &flat);
  tensor_desc_set_3d(kFloat32, probabilities.size() / size, streams, size / streams, &deep);
  EXPECT_EQ(ctc_check(&flat, &deep, &flat), kSuccess);
  EXPECT_EQ(ctc_check(&flat, &flat, &flat), kInvalidArguments);
  Decoded out{kSuccess, Floats(size, 9), Floats(size, 9), Floats(size, 9)};
  out.status = ctc_forward(nullptr, mode, &flat, indicator.data(), &deep, probabilities.data(), &flat,
                           out.labels.data(), out.frames.data(), out.scores.data(), 0.7);
  return out;
}

// A negative entry starts a sequence and its size gives the length; the entries that follow are 1.
// At least one step is needed, since the first entry is written unconditionally.
Floats OneSequence(int steps) {
  Floats indicator(steps, 1);
  indicator[0] = -steps;
  return indicator;
}

const Floats kSixFrames = {0.8, 0.1, 0.1, /**/ 0.1, 0.5, 0.4, /**/ 0.1, 0.6,  0.9,
                           0.7, 0.2, 0.1, /**/ 0.3, 0.4, 0.3, /**/ 0.2, 0.35, 0.45};

TEST(Ctc, BestPathDropsRepeatsAndBlanks) {
  const Decoded out = Decode(kCtcBestPath, OneSequence(6), kSixFrames);
  EXPECT_THAT(out.labels, ElementsAre(1, 1, 2, -1, -1, -1));
  EXPECT_THAT(out.frames, ElementsAre(2, 4, 5, 9, 9, 9));
  EXPECT_THAT(out.scores, ElementsAre(0.6f, 0.4f, 0.45f, 9, 9, 9));
}

// Frames 4 and 5 form one section, so only the stronger label stays: 2 with 0.45 over 1 with 0.4.
// The plain best path keeps both.
TEST(Ctc, ThresholdGivesALabelForEachSection) {
  const Decoded out = Decode(kCtcBestPathThreshold, OneSequence(6), kSixFrames);
  EXPECT_THAT(out.labels, ElementsAre(1, 2, -1, -1, -1, -1));
  EXPECT_THAT(out.frames, ElementsAre(3, 5, 9, 9, 9, 9));
  EXPECT_THAT(out.scores, ElementsAre(0.6f, 0.45f, 9, 9, 9, 9));
}

TEST(Ctc, FollowsTheIndicator) {
  // The first stream has two sequences. The second has one, and ends.
  const Decoded out =
      Decode(kCtcBestPath, {-1, -1, -2, 0, 1, 1}, {0, 1, 0, 0, 0, 1, 1, 0, 0, 0, 1, 0, 0, 1, 0, 0, 1, 0}, 2);
  EXPECT_EQ(out.status, kSuccess);
  // Streams alternate here too. The first reads -1, -2, 1, and both its sequences yield a 1,
  // stored one after the other. The second reads -1, 0, 1 and stops at the 0, so its later scores
  // are ignored.
  EXPECT_THAT(out.labels, ElementsAre(1, 2, 1, -1, -1, -1));
  // Frames count from the start of their own sequence: step 2 is frame 1 of the sequence that
  // began at step 1.
  EXPECT_THAT(out.frames, ElementsAre(0, 0, 1, 9, 9, 9));

  testing::internal::CaptureStderr();
  // The second sequence claims 3 steps where 2 remain. The label decoded before it is kept.
  const Decoded malformed = Decode(kCtcBestPath, {-1, -3, 1}, {0, 1, 0, 1, 0, 1});
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "equence length should be equal\n");
  EXPECT_EQ(malformed.status, kUnknownError);
  EXPECT_THAT(malformed.labels, ElementsAre(1, -1, -1));
}

// Blank wins every single frame, so the best path is empty. Yet over two frames the blank path has
// 0.6 * 0.6 = 0.36 and the paths that spell one label share 0.64. The blank of 0.7 in the middle
// separates two such sections. Frames are not written in this mode.
TEST(Ctc, PrefixSearchAddsUpThePathsOfEachSection) {
  const Floats two_sections = {0.6, 0.4, 0.6, 0.4, 0.7, 0.3, 0.6, 0.4, 0.6, 0.4};
  EXPECT_THAT(Decode(kCtcBestPath, OneSequence(5), two_sections).labels, testing::Each(-1));
  const Decoded out = Decode(kCtcPrefixSearch, OneSequence(5), two_sections);
  EXPECT_THAT(out.labels, ElementsAre(1, 1, -1, -1, -1));
  EXPECT_THAT(out.frames, testing::Each(9));
}

TEST(Ctc, PrefixSearchFindsTheMostProbableLabelling) {
  constexpr int kSteps = 5, kClasses = 3, kPaths = 243;
  for (uint32_t seed = 1; seed <= 20; ++seed) {
    Floats scores = Tensor({kClasses, kSteps, 1, 1}, seed).vector();
    for (float* frame = scores.data(); frame < scores.data() + scores.size(); frame += kClasses) {
      // For a value up to 1 the blank reaches 0.59 at most, under the threshold of 0.7, so the
      // sequence is not split and the search competes with the full enumeration. The order
      // matters: the other two classes share what the blank leaves, and the frame adds up to 1.
      frame[0] = 0.3f + 0.29f * frame[0];
      frame[1] = (1 - frame[0]) * (0.5f + 0.49f * frame[1]);
      frame[2] = 1 - frame[0] - frame[1];
    }
    std::map<Floats, double> labellings;
    for (int path = 0; path < kPaths; ++path) {
      Floats labels;
      double probability = 1;
      // The base 3 digits of path, lowest first, are the classes of the steps. The step expression
      // must save last before it divides rest. Path 10 has the digits 1, 0, 1 and spells two
      // labels; path 4 has 1, 1 and spells one.
      for (int t = 0, rest = path, last = 0; t < kSteps; ++t, last = rest % kClasses, rest /= kClasses) {
        probability *= scores[t * kClasses + rest % kClasses];
        if (rest % kClasses != 0 && rest % kClasses != last) labels.push_back(rest % kClasses);
      }
      // Padding with -1 makes the key equal to the row of labels that Decode returns.
      labels.resize(kSteps, -1);
      labellings[labels] += probability;
    }
    const auto best = std::ranges::max_element(labellings, {}, [](const auto& entry) { return entry.second; });
    EXPECT_EQ(Decode(kCtcPrefixSearch, OneSequence(kSteps), scores).labels, best->first) << seed;
  }
}

TEST(Ctc, PrefixSearchEndsOnAnyScores) {
  for (uint32_t seed = 1; seed <= 20; ++seed) {
    Floats scores = Tensor({3, 3, 1, 1}, seed).vector();
    // These are no longer probabilities; the search must still come to an end.
    for (float& score : scores) score *= 50;
    EXPECT_EQ(Decode(kCtcPrefixSearch, OneSequence(3), scores).status, kSuccess);
  }
  // Blanks of 0.02 split nothing, so 12 steps of 50 classes are searched as one section, and the
  // failure to get memory must come back as a status.
  EXPECT_EQ(Decode(kCtcPrefixSearch, OneSequence(12), Floats(12 * 50, 0.02)).status, kAllocationFailed);
}

}  // namespace
}  // namespace oplib
