// Every case of cases.h: as it stands, and with each damage that a stranger's file could have.
#include <gmock/gmock.h>

#include <cmath>
#include <set>

#include "base/allocations.h"
#include "network/vrkwrapper/layers/test_net.h"
#include "network/vrkwrapper/registry.h"

namespace qmt::vrkwrapper {

// GoogleTest finds this by the namespace of LayerCase and prints it for a parameter instead of raw
// bytes.
void PrintTo(const LayerCase& layer, std::ostream* out) { *out << layer.type << " " << layer.settings; }

LayerCases AllCases() {
  // A new family must be added here, or its cases do not run. The order decides the numbers in the
  // test names.
  const LayerCases families[] = {
      ConvolutionCases(), CorrelationCases(),   DetectionCases(), ElementwiseCases(), MatrixCases(),
      MovementCases(),    NormalisationCases(), PoolingCases(),   RecurrentCases(),   ReductionCases(),
      RegionCases(),      SamplingCases(),      ViewCases(),
  };
  LayerCases all;
  for (const LayerCases& family : families) all.insert(all.end(), family.begin(), family.end());
  return all;
}

namespace {

// A case as a network.
class Trial {
 public:
  // Names the blobs b0, b1 and t0, t1. The names may be changed until Load, as Text reads them
  // anew; this is how a test makes a layer work in place. The case is copied, so a temporary one
  // will do.
  Trial(const LayerCase& layer, Form form) : layer_(layer), form_(form) {
    for (size_t i = 0; i < layer.bottoms.size(); ++i) bottoms.push_back("b" + std::to_string(i));
    for (size_t i = 0; i < layer.tops.size(); ++i) tops.push_back("t" + std::to_string(i));
  }

  std::string Text() const {
    std::string text;
    for (size_t i = 0; i < bottoms.size(); ++i) text += Input(bottoms[i], layer_.bottoms[i].nchw);
    text += "layer { name: L type: " + layer_.type + " " + layer_.settings;
    for (const std::string& bottom : bottoms) text += " bottom: " + bottom;
    for (const std::string& top : tops) text += " top: " + top;
    return text + " }";
  }

  // A damaged layer gets as many weights as it asks for, or it would never run.
  bool Load(uint32_t element_type = oplib::kFloat32) {
    Floats weights = layer_.weights;
    net = std::make_unique<TestNet>(element_type);
    if (net->Load(Text(), {{"L", weights}}, form_)) return true;
    // There is no parameter if the net was refused before its first layer existed.
    const LayerParameter* parameter = net->model.GetLayerParameter(0);
    const uint64_t wanted = parameter ? parameter->GetWeightCount() : 0;
    // When no weights are wanted, or the count was right already, the refusal had another cause
    // and a second try is pointless.
    if (!damaged || wanted == 0 || wanted == weights.size() || wanted > 10000) return false;
    // Cuts the weights or pads them with ones: a case with 4 weights whose layer now wants 6 gets
    // two ones more.
    weights.resize(wanted, 1);
    net = std::make_unique<TestNet>(element_type);
    return net->Load(Text(), {{"L", weights}}, form_);
  }

  // Fails the test when a run leaves something of what a top held before.
  bool Run() {
    constexpr float kStale = 12345.678f;
    // Tops are filled before bottoms. In place they are the same blob, and the other order would
    // replace the input by the stale value.
    for (const std::string& top : tops) net->Set(top, Floats(Count(top), kStale));
    for (size_t i = 0; i < bottoms.size(); ++i) {
      Floats values = layer_.bottoms[i].values.empty() ? Counting(Count(bottoms[i])) : layer_.bottoms[i].values;
      // Damaged extents no longer fit the values of the case, so these are cut or padded too.
      if (damaged) values.resize(Count(bottoms[i]), 1);
      net->Set(bottoms[i], values);
    }
    if (!net->Run()) return false;
    for (const std::string& top : tops) EXPECT_EQ(std::ranges::count(net->Get(top).values, kStale), 0) << Text();
    return true;
  }

  // A case may list just the first values of a top, or none, in which case the shape alone is
  // checked. The size check must stop the function before the comparison reads past the end.
  void ExpectTheTops() const {
    for (size_t i = 0; i < tops.size(); ++i) {
      const Blob got = net->Get(tops[i]), &expected = layer_.tops[i];
      ASSERT_EQ(got.nchw, expected.nchw) << tops[i];
      ASSERT_GE(got.values.size(), expected.values.size());
      EXPECT_TRUE(std::equal(expected.values.begin(), expected.values.end(), got.values.begin(),
                             [&](float a, float b) { return IsNear(a, b); }))
          << tops[i] << " is " << testing::PrintToString(got.values);
    }
  }

  bool damaged = false;
  std::vector<std::string> bottoms, tops;
  std::unique_ptr<TestNet> net;

 private:
  uint64_t Count(const std::string& blob) const { return net->net.getTensorByName(blob)->count; }

  bool IsNear(float expected, float got) const {
    if (std::isnan(expected)) return std::isnan(got);
    // Plain equality comes first for infinities, whose difference is NaN. The tolerance is
    // absolute for expected values up to 1 and grows with them beyond: 100 allows a hundredfold
    // deviation.
    return got == expected || std::abs(got - expected) <= layer_.tolerance * std::max(1.0f, std::abs(expected));
  }

  const LayerCase layer_;
  const Form form_;
};

// Whatever comes of it, a refusal or a run: no crash, no report of a sanitizer, no stale value.
void Survive(Trial trial, uint32_t element_type = oplib::kFloat32) {
  const EngineLog quiet;
  trial.damaged = true;
  if (trial.Load(element_type)) trial.Run();
}

// The settings with one of their numbers replaced, in every way.
std::vector<std::string> WithOtherNumbers(const std::string& settings) {
  // Changes one number at a time. A setting such as "base: 2 scale: 0.5 shift: -2" has three
  // numbers and gives 21 texts. The search relies on a colon followed by a space.
  std::vector<std::string> all;
  for (size_t colon = settings.find(": "); colon != std::string::npos; colon = settings.find(": ", colon + 1)) {
    const size_t begin = colon + 2, end = std::min(settings.find_first_not_of("-.0123456789", begin), settings.size());
    // The value is a word, such as MAX or true.
    if (end == begin) continue;
    for (const char* number : {"0", "-1", "7", "2147483647", "-2147483648", "inf", "nan"})
      all.push_back(settings.substr(0, begin) + number + settings.substr(end));
  }
  return all;
}

class Layers : public testing::TestWithParam<LayerCase> {};

TEST_P(Layers, GiveTheirValuesOrRefuse) {
  const LayerCase& layer = GetParam();
  for (Form form : layer.forms) {
    Trial trial(layer, form);
    SCOPED_TRACE((form == Form::kText ? "as a text: " : "as a message: ") + trial.Text());
    const EngineLog log;
    // Load and Run count as one step, since a layer may refuse in either.
    ASSERT_EQ(trial.Load() && trial.Run(), layer.status == 0) << log.text();
    EXPECT_EQ(log.status(), layer.status) << log.text();
    EXPECT_THAT(log.text(), testing::HasSubstr(layer.log));
    if (layer.status != 0) continue;
    // A successful run must be silent unless the case names a message.
    EXPECT_EQ(log.text().empty(), layer.log.empty()) << log.text();
    trial.ExpectTheTops();

    constexpr long kPlenty = 1'000'000;
    // The first run is over, so what was allocated once at the start does not count. Whatever is
    // missing from the budget afterwards was allocated by the repeated run, and this must agree
    // with the case in both directions.
    allocations.left = kPlenty;
    trial.net->Run();
    EXPECT_EQ(allocations.left.exchange(-1) < kPlenty, layer.allocates);
  }
}

TEST_P(Layers, RunInPlaceRightOrNotAtAll) {
  const LayerCase& layer = GetParam();
  if (layer.status != 0) return;
  // Tries the first top on top of each bottom in turn. A refusal is fine, a wrong result is not;
  // only a case marked in_place must run, and only on its first bottom.
  for (size_t i = 0; i < layer.bottoms.size(); ++i) {
    Trial trial(layer, layer.forms.back());
    trial.tops[0] = trial.bottoms[i];
    SCOPED_TRACE(trial.Text());
    const EngineLog log;
    if (trial.Load() && trial.Run())
      trial.ExpectTheTops();
    else
      EXPECT_FALSE(layer.in_place && i == 0) << log.text();
  }
}

TEST_P(Layers, SurviveOtherOperands) {
  const LayerCase& layer = GetParam();
  const Form form = layer.forms.back();
  // Runs once over the bottoms and once over the tops, dropping the last blob and then doubling
  // it. Empty lists are skipped because nothing can be taken from them.
  for (std::vector<Blob> LayerCase::*list : {&LayerCase::bottoms, &LayerCase::tops}) {
    if ((layer.*list).empty()) continue;
    LayerCase fewer = layer, more = layer;
    (fewer.*list).pop_back();
    (more.*list).push_back((layer.*list).back());
    Survive({fewer, form});
    Survive({more, form});
  }
  for (uint32_t element_type : {oplib::kFloat16, oplib::kUint8}) Survive({layer, form}, element_type);
}

// As declared, and by a reshape of the loaded net.
TEST_P(Layers, SurviveOtherExtents) {
  const LayerCase& layer = GetParam();
  const EngineLog quiet;
  Trial loaded(layer, layer.forms.back());
  loaded.damaged = true;
  const bool has_net = loaded.Load();
  for (size_t i = 0; i < layer.bottoms.size(); ++i) {
    for (int axis = 0; axis < 4; ++axis)
      for (int change : {-1, 1, 17}) {
        // Starts from the original case each time, so changes do not add up: an extent of 1
        // becomes 0, 2 and 18.
        LayerCase other = layer;
        other.bottoms[i].nchw[axis] += change;
        Trial declared(other, layer.forms.back());
        declared.damaged = true;
        if (declared.Load()) declared.Run();
        if (has_net && loaded.net->Reshape(loaded.bottoms[i], other.bottoms[i].nchw)) loaded.Run();
      }
    // Back to the old extents, so that the next bottom is tested with the others intact.
    if (has_net) loaded.net->Reshape(loaded.bottoms[i], layer.bottoms[i].nchw);
  }
  // After all accepted and refused reshapes the net must still give the values of the case.
  if (has_net && layer.status == 0) {
    ASSERT_TRUE(loaded.Run());
    loaded.ExpectTheTops();
  }
}

TEST_P(Layers, SurviveOtherNumbers) {
  LayerCase layer = GetParam();
  // Walks over the settings of the parameter, as those of the copy change within the loop. Both
  // forms are tried where the case has them, because each is read in its own way.
  for (const std::string& settings : WithOtherNumbers(GetParam().settings)) {
    layer.settings = settings;
    for (Form form : layer.forms) Survive({layer, form});
  }
}

// Some bottoms hold places, boxes or lengths, and the weights of a stranger decide what they are.
TEST_P(Layers, SurviveOtherValues) {
  for (size_t i = 0; i < GetParam().bottoms.size(); ++i)
    for (float value : {NAN, INFINITY, -1e30f}) {
      LayerCase layer = GetParam();
      const auto [n, c, h, w] = layer.bottoms[i].nchw;
      // Fills one whole bottom and leaves the others as the case has them.
      layer.bottoms[i].values.assign(n * c * h * w, value);
      Survive({layer, layer.forms.back()});
    }
}

// Types repeat, and test names must be unique, so the index is added. GoogleTest allows letters,
// digits and underscores in such names, which restricts the types as well.
INSTANTIATE_TEST_SUITE_P(, Layers, testing::ValuesIn(AllCases()),
                         [](const auto& row) { return row.param.type + "_" + std::to_string(row.index); });

// The multiset keeps duplicates, so a type registered twice fails as well as one without a case.
// Both containers are sorted and can be compared element by element.
TEST(LayerTable, HasACaseForEveryType) {
  std::multiset<std::string> registered;
  std::set<std::string> tested;
  for (const LayerRow& row : AllLayerRows()) registered.insert(row.type);
  for (const LayerCase& layer : AllCases()) tested.insert(layer.type);
  EXPECT_THAT(registered, testing::ElementsAreArray(tested));
}

}  // namespace

}  // namespace qmt::vrkwrapper
