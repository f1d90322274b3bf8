/*
 * Runs the compiled networks with test constants through the function table of VRKNet and checks
 * results, lookups, error codes and memory use. Register yields the name under which an Instance
 * starts a network, and the Instance ends it when it goes out of scope. A new shape takes effect
 * in two steps, setInputShape and then plan, and a shape that the network refuses shows up in
 * forward. The global allocations counters record and limit memory, so tests reset them right
 * before the part they measure.
 */
#include <gmock/gmock.h>

#include <algorithm>

#include "base/allocations.h"
#include "base/logged.h"
#include "network/compiled_nets/test_constants.h"

namespace qmt::compiled {
namespace {

using Floats = std::vector<float>;
using Matrix = TestNetwork<MatrixAttributes>;
using Face175 = TestNetwork<FaceAttributes175>;
using Face195 = TestNetwork<FaceAttributes195>;
using Small = TestNetwork<SmallAttributes>;

auto Near(const Floats& expected) { return testing::Pointwise(testing::FloatNear(1e-4), expected); }
// Both ends go through at(), so a range beyond the output throws. The end is formed from the last
// element because at() refuses the position behind it.
Floats Part(const Floats& all, size_t first, size_t count) { return {&all.at(first), &all.at(first + count - 1) + 1}; }

// The base is zeroed before init, so context stays null when init fails. The destructor then skips
// deinit, which would log a refusal.
struct Instance : VRKNet {
  explicit Instance(const std::string& name) : VRKNet{} { VRKNetManager::instance().init(name, this); }
  ~Instance() {
    if (context) VRKNetManager::instance().deinit(this);
  }

  // The result of plan is not looked at here, because forward reports the failure afterwards.
  void Plan(uint64_t side, uint64_t channels = 3, uint64_t images = 1) {
    EXPECT_EQ(setInputShape(context, 0, side, side, channels, images), oplib::kSuccess);
    plan(context);
  }
  // Uses the shape that is planned at the moment, so input must have exactly that many values.
  // Returns the status of forward for the caller to check.
  uint32_t Run(const Floats& input) {
    void* data = nullptr;
    oplib::TensorDesc desc;
    getInput(context, 0, &data, &desc);
    EXPECT_EQ(desc.count, input.size());
    copyIn(context, data, input.data(), &desc);
    return forward(context);
  }
  Floats Output(uint64_t index) {
    void* data = nullptr;
    oplib::TensorDesc desc;
    EXPECT_EQ(getOutput(context, index, &data, &desc), oplib::kSuccess);
    Floats values(desc.count);
    copyOut(context, data, values.data(), &desc);
    return values;
  }
  // Returns null when the blob is unknown or has no memory at the moment.
  void* Blob(const char* name) {
    void* data = nullptr;
    getBlobByName(context, name, &data, nullptr);
    return data;
  }
  void* TopOf(const char* layer) {
    void* data = nullptr;
    getTensorByName(context, layer, 0, &data, nullptr);
    return data;
  }
};

TEST(CompiledNets, HaveTheirLayersAndConstants) {
  const struct {
    Architecture net;
    size_t layers, blobs, constants;
    std::array<int, 4> algorithms;  // convolutions with 2, 3, 4 and 6
  } kCases[] = {
      {MatrixAttributes(), 267, 220, 624'981, {0, 8, 87, 22}},
      {FaceAttributes175(), 238, 239, 388'792, {0, 24, 87, 6}},
      {FaceAttributes195(), 240, 241, 389'820, {0, 24, 87, 6}},
      {SmallAttributes(), 25, 25, 719'571, {2, 6, 0, 0}},
  };
  // The two face networks differ by 2 layers, 2 blobs and 1028 constants, and use the same
  // convolutions.
  for (const auto& [net, layers, blobs, constants, algorithms] : kCases) {
    EXPECT_EQ(net.layers.size(), layers);
    EXPECT_EQ(net.blob_names.size(), blobs);
    EXPECT_EQ(TestConstants(net).size(), constants);
    // The index walks along the expected counts in step with the four ids.
    for (int i = 0; const uint32_t id : {2, 3, 4, 6})
      EXPECT_EQ(std::ranges::count(net.layers, id, &Layer::algorithm), algorithms[i++]) << layers << " layers, " << id;
  }
}

// The expected values come from an evaluation in double precision.
TEST(CompiledNets, FaceAttributes) {
  // Neither network is planned here by hand: init already leaves a shape that takes an image of
  // side 128.
  Instance three_heads(Face195::Register("195")), two_heads(Face175::Register("175"));
  ASSERT_EQ(three_heads.Run(TestInput(128)), oplib::kSuccess);
  const Floats all = three_heads.Output(0), ages = Part(all, 2, 100);
  ASSERT_EQ(all.size(), 106);
  EXPECT_THAT(Part(all, 0, 2), Near({0.67732, 0.32268}));
  // The ages begin at index 2 of the output, so 2 is added to get the position in the whole. Index
  // 91 is the 89th age when counted from 0.
  EXPECT_EQ(std::ranges::max_element(ages) - ages.begin() + 2, 91);
  EXPECT_NEAR(all[91], 0.08203, 1e-4);
  EXPECT_THAT(Part(all, 102, 4), Near({0.41597, 0.28898, 0.14912, 0.14593}));

  // Plan expects setInputShape to accept all of these, so the refusal has to come from forward. A
  // side of 2^40 squared is 2^80, more than 64 bits can hold.
  const struct {
    uint64_t side, channels, images;
    uint32_t status;
  } kRefused[] = {{112, 3, 1, oplib::kInvalidArguments}, {241, 3, 1, oplib::kMismatchedDimensions},
                  {128, 1, 1, oplib::kInvalidArguments}, {128, 3, 2, oplib::kMismatchedDimensions},
                  {0, 3, 1, oplib::kInvalidArguments},   {1ull << 40, 3, 1, oplib::kInvalidArguments}};
  for (const auto& [side, channels, images, status] : kRefused) {
    two_heads.Plan(side, channels, images);
    EXPECT_EQ(two_heads.forward(two_heads.context), status) << side << " " << channels << " " << images;
  }
  EXPECT_EQ(two_heads.Blob("data"), nullptr);  // there is no room for the last one
  // The same instance has to recover from the refused shapes once it gets a good one.
  two_heads.Plan(128);
  ASSERT_EQ(two_heads.Run(TestInput(128)), oplib::kSuccess);
  // The comparison is exact: without the last four values, both networks must give the same bits
  // of work and hence equal floats.
  EXPECT_EQ(two_heads.Output(0), Part(all, 0, 102));
}

TEST(CompiledNets, ImagesOfABatchDoNotMix) {
  const struct {
    const char* name;
    int side;
    std::vector<Floats> outputs;
  } kCases[] = {
      {Matrix::Register("matrix"), 64, {{0.75536}, {0.53281, 0.46719}}},
      {Small::Register("small"), 128, {{-0.10988, -0.15684, 0.28184}}},
  };
  for (const auto& [name, side, outputs] : kCases) {
    Instance net(name);
    ASSERT_EQ(net.outputCount, outputs.size());
    const Floats image = TestInput(side);
    // The first image is all 5 and the second is the real one. The expected values are read from
    // the second half of each output, so anything leaking over from the first image would change
    // them.
    Floats batch(image.size(), 5);
    batch.insert(batch.end(), image.begin(), image.end());
    net.Plan(side, 3, 2);
    allocations.largest = 0;
    ASSERT_EQ(net.Run(batch), oplib::kSuccess) << name;
    // A planned network runs without allocating. This has to be checked before Output, which
    // allocates its vector.
    EXPECT_EQ(allocations.largest, 0) << name;
    for (size_t i = 0; i < outputs.size(); ++i)
      EXPECT_THAT(Part(net.Output(i), outputs[i].size(), outputs[i].size()), Near(outputs[i])) << name;
  }
}

TEST(CompiledNets, FindBlobsAndLayersByName) {
  Instance matrix(Matrix::Register("matrix")), small(Small::Register("small")), face(Face175::Register("175"));
  void* age = nullptr;
  matrix.getOutput(matrix.context, 0, &age, nullptr);
  EXPECT_EQ(matrix.Blob("age_classifier"), age);
  EXPECT_EQ(matrix.TopOf("age_classifier"), age);
  EXPECT_EQ(matrix.TopOf("layer12"), matrix.Blob("layer11"));  // in place
  EXPECT_EQ(small.Blob("layer1"), small.TopOf("layer2"));
  EXPECT_EQ(face.Blob("layer233"), face.Blob("layer232"));  // flattened

  // The description follows setInputShape at once, with no plan in between.
  oplib::TensorDesc desc;
  EXPECT_EQ(matrix.setInputShape(matrix.context, 0, 60, 50, 3, 2), oplib::kSuccess);
  EXPECT_EQ(matrix.getBlobByName(matrix.context, "data", nullptr, &desc), oplib::kSuccess);
  EXPECT_THAT(std::vector(desc.dims, desc.dims + 4), testing::ElementsAre(60, 50, 3, 2));

  EXPECT_EQ(face.getBlobByName(face.context, "data", nullptr, nullptr), oplib::kSuccess);
  EXPECT_EQ(face.getBlobByName(face.context, "Data", nullptr, nullptr), oplib::kKeyNotFound);
  // The name is looked up among the layers, where data is not found although it is a blob. For a
  // layer that exists, the index is what gets refused.
  EXPECT_EQ(face.getTensorByName(face.context, "data", 1, nullptr, nullptr), oplib::kKeyNotFound);
  EXPECT_EQ(face.getTensorByName(face.context, "layer1", 1, nullptr, nullptr), oplib::kIndexOutOfBound);
  EXPECT_EQ(face.getInput(face.context, 1, nullptr, nullptr), oplib::kIndexOutOfBound);
  EXPECT_EQ(face.getOutput(face.context, 1, nullptr, nullptr), oplib::kIndexOutOfBound);
  EXPECT_EQ(face.setInputShape(face.context, 1, 1, 1, 1, 1), oplib::kIndexOutOfBound);
}

TEST(CompiledNets, RunOnlyAfterAPlanThatSucceeded) {
  Instance net(Small::Register("small"));
  // Setting a shape drops the earlier plan, so forward refuses until plan has run again.
  net.setInputShape(net.context, 0, 65, 65, 3, 5);
  EXPECT_EQ(net.forward(net.context), oplib::kNotInitialized);
  // With 0 left the next allocation fails, and -1 lifts the limit. It is lifted before the checks,
  // which may allocate themselves.
  allocations.left = 0;
  net.plan(net.context);
  allocations.left = -1;
  EXPECT_EQ(net.forward(net.context), oplib::kAllocationFailed);
  EXPECT_EQ(net.Blob("data"), nullptr);
  // A second plan is enough after the failure, as the shape is still set.
  net.plan(net.context);
  EXPECT_NE(net.Blob("data"), nullptr);

  allocations.largest = 0;
  // One image needs less than the five planned before, so the memory is reused.
  net.Plan(65);  // nothing shrinks
  EXPECT_EQ(allocations.largest, 0);
  EXPECT_EQ(net.forward(net.context), oplib::kSuccess);
}

TEST(CompiledNets, ASizeThatIsRefusedTakesNoMemoryForTheLayers) {
  Instance net(Face175::Register("175"));
  // Reset after the Instance is made, so that memory taken by init does not count.
  allocations.largest = 0;
  net.Plan(1000);
  EXPECT_EQ(net.forward(net.context), oplib::kMismatchedDimensions);
  EXPECT_EQ(allocations.largest, 3 * 1000 * 1000 * sizeof(float));  // the input; all layers would take 1.2 GB
}

TEST(CompiledNets, AnInitWithoutMemoryLeavesNothing) {
  const std::string name = Small::Register("small");
  const long before = allocations.living;
  bool made = false;
  // Each round allows more allocations until init succeeds. The steps are 1 up to 8 and then grow
  // by an eighth, so each early failure is tried without making the loop long.
  for (long allowed = 0; !made; allowed += 1 + allowed / 8) {
    VRKNet net{};
    allocations.left = allowed;
    // Init may fail by returning false or by throwing, and made stays false in both cases.
    try {
      made = VRKNetManager::instance().init(name, &net);
    } catch (const std::bad_alloc&) {
    }
    allocations.left = -1;
    EXPECT_EQ(net.context != nullptr, made);
    EXPECT_EQ(VRKNetManager::instance().deinit(&net), made);
    delete Small::network.Ready();  // otherwise kept for good
    // Together with the delete above, this makes the next round build the network again, so its
    // allocations can fail as well.
    Small::Reset();
    EXPECT_EQ(allocations.living, before) << allowed;
  }
}

TEST(VRKNetManager, RefusesWithALine) {
  VRKNetManager& manager = VRKNetManager::instance();
  Instance live(Small::Register("small"));
  VRKNet net{};
  testing::internal::CaptureStderr();
  // The name is unknown too, but the handle in use is noticed first, as the first expected line
  // shows.
  EXPECT_FALSE(manager.init("other", &live));
  EXPECT_FALSE(manager.init("other", &net));
  EXPECT_FALSE(manager.deinit(&net));
  EXPECT_FALSE(manager.init("ResNet_50_2_2_0_net_001", &net));
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "net already initialized.\n"
            "init other: return false. because i == pMap_.end()\n"
            "net not initialized.\n"
            "ResNet_50_2_2_0_net_001: no constants in this build\n");
  EXPECT_EQ(LoggedBy([&] { manager.init("ResNet_50_2_2_0_net_001", &net); }),
            "ResNet_50_2_2_0_net_001: no constants in this build");

  // The name now has a different deinit. The check happens when live is destroyed at the end of
  // the test, which must still call the earlier one.
  manager.registerNet("small", nullptr,
                      [](VRKNet*) { ADD_FAILURE() << "a handle keeps the deinit that it began with"; });
}

TEST(BlobNameDigest, WritesTheLowHalfOfEachByteFirst) {
  // Eight digits are fixed and the other 56 only need to be upper-case hexadecimal, 64 in all.
  EXPECT_THAT(DigestOf("abc").data(), testing::MatchesRegex("A8F5BC48[0-9A-F]{56}"));  // BA 78 16 BF
}

}  // namespace
}  // namespace qmt::compiled
