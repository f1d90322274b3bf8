// From a description that a person can read to models that run.
#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "cv_face.h"
#include "network/compiled_nets/test_constants.h"
#include "network/runtime/compiler/compiler.h"
#include "network/vrkwrapper/engine_test.h"
#include "sdk_model/open_package.h"
#include "sdk_model/packages.h"
#include "sdk_model/value_models.h"

using protector::ShadowBlob;
using testing::ElementsAre;

namespace {

// The first entry packs the description itself as a file. The outputs of "net" are listed in the
// opposite order of the network's own, so a test can see that the list decides.
constexpr char kDescription[] = R"({"name": "M_Example", "version": [1, 2], "models": [
  {"name": "param", "type": "custom", "files": ["package.json"]},
  {"name": "net", "type": "caffe", "dir": "net", "outputs": ["b", "a"]},
  {"name": "pca", "type": "pca", "mean": [1, 2], "projection": [[1, 0, 2], [0, 1, 3]]},
  {"name": "svm", "type": "svm", "files": ["svm.txt"]},
  {"name": "normal", "type": "norm", "src": [0.2, 0.4, 0.8], "dst": [0, 0.5, 1]}]})";

// A folder with the description and the files that it names.
struct Folder {
  // `path` is initialized before this body runs. The subfolder has to exist first, as opening a
  // file does not create it.
  Folder() {
    std::filesystem::create_directories(path / "net");
    Write("package.json", kDescription);
    Write("svm.txt",
          "svm_type c_svc\nkernel_type linear\nnr_class 2\ntotal_sv 2\nrho 0.5\nlabel 4 9\nnr_sv 1 1\n"
          "SV\n1 1:1 2:1\n-1 2:2\n");
    std::string error;
    const auto network = vrk::CompileNetwork(
        "input x 1 1 1 2\nkernel VRK3.fp32.relu a x\nkernel VRK3.fp32.scales b a words: f:2 f:1\noutput a b\n", {},
        false, &error);
    Write("net/model.vncr", {network.begin(), network.end()});
  }
  // Removes the packer's result as well, since it is written into the same folder.
  ~Folder() { std::filesystem::remove_all(path); }

  // The stream is a temporary, so the file is closed and complete when the statement ends and the
  // packer can read it. An existing file is replaced.
  void Write(const char* name, const std::string& text) const { std::ofstream(path / name) << text; }
  // Runs the packer as a process of its own and gives its status, which is 0 on success. The
  // result goes to `out` in the same folder.
  int Pack(const std::string& options) const {
    const std::string folder = path.string();
    return std::system((CVFACE_KVPACK " " + options + " " + folder + "/package.json " + folder + "/out").c_str());
  }

  // The process id keeps test programs that run at the same time out of each other's folders.
  std::filesystem::path path = std::filesystem::temp_directory_path() / ("cvface-kvpack-" + std::to_string(getpid()));
};

}  // namespace

TEST(Kvpack, EveryModelRunsFromEveryWrapping) {
  const Folder folder;
  // The loader is not told how a package was wrapped; it has to find out by itself.
  for (const char* options : {"", "--zip", "--seal", "--zip --seal"}) {
    ASSERT_EQ(folder.Pack(options), 0) << options;
    protector::ModelLoader* loader = nullptr;
    ASSERT_EQ(cv_common_load_model((folder.path / "out").c_str(), &loader), CV_OK) << options;
    const auto net = Load<protector::CaffeModel>(*loader, "net");
    const auto pca = Load<protector::PCAModel>(*loader, "pca");
    const auto svm = Load<protector::SVMModel>(*loader, "svm");
    const auto norm = Load<protector::NormModel>(*loader, "normal");
    // The loader goes away before the models run, so they can't depend on its memory.
    cv_common_unload_model(loader);
    ASSERT_TRUE(net && pca && svm && norm) << options;

    float values[] = {-1, 2}, score = 0.6f;
    std::vector<ShadowBlob> inputs = {{values, 1, 1, 1, 2}};
    const auto outputs = net->Run(inputs, false);
    ASSERT_EQ(outputs.size(), 2u);
    const protector::ShadowBlob_<float> b(outputs[0]), a(outputs[1]);
    // `a` is relu of {-1, 2}, so {0, 2}, and `b` is 2 a + 1, so {1, 5}.
    EXPECT_THAT(std::vector<float>({b[0], b[1], a[0], a[1]}), ElementsAre(1, 5, 0, 2));
    // Less the mean the point is {2, 3}; the third column then gives 2 * 2 + 3 * 3 = 13.
    EXPECT_THAT(pca->Project({3, 5}), ElementsAre(2, 3, 13));
    // The first support vector gives 1, the second 0; less rho this is 0.5, and a positive result
    // means the first label, 4.
    EXPECT_EQ(svm->Predict({1, 0}), 4);
    norm->Run(score);
    // 0.6 lies halfway between 0.4 and 0.8, so the result is halfway between 0.5 and 1.
    EXPECT_NEAR(score, 0.75, 1e-6);
  }
}

TEST(Kvpack, TriesEveryFormOfANetwork) {
  caffe::NetParameter network;
  qmt::vrkwrapper::AddInput(network, "x", {1, 2});
  for (const char* top : {"a", "b"}) qmt::vrkwrapper::AddLayer(network, "Power", top, {"x"});
  const Folder folder;
  folder.Write("net/model.bin", network.SerializeAsString());
  // The folder still has a good model.vncr, but the packer does not settle for one form that
  // loads.
  EXPECT_NE(folder.Pack(""), 0) << "weights without a description";
  folder.Write("net/rel.prototxt.bin", network.SerializeAsString());
  ASSERT_EQ(folder.Pack(""), 0);

  protector::ModelLoader loader;
  ASSERT_EQ(loader.LoadFile((folder.path / "out").c_str()), CV_OK);
  EXPECT_THAT(Load<protector::CaffeModel>(loader, "net")->GetLayerNames(), ElementsAre("a", "b"));

  folder.Write("net/model.vncr", "damaged");
  EXPECT_NE(folder.Pack(""), 0) << "a good form beside a damaged one";
}

TEST(Kvpack, ANetworkWithoutAFolderIsOneThatIsCompiledToCode) {
  const Folder folder;
  folder.Write("package.json", R"({"name": "M", "version": [1, 0], "models": [
                                     {"name": "net", "type": "caffe", "outputs": ["layer22"]}]})");
  // The packer is another process, which the registration below does not reach, so it accepts the
  // entry without having the network's code.
  ASSERT_EQ(folder.Pack(""), 0);
  // The network is found by the names of the package and the model, joined by an underscore.
  TestNetwork<qmt::compiled::SmallAttributes>::Register("M_net");
  Package package;
  ASSERT_EQ(package.Open((folder.path / "out").c_str()), CV_OK);
  package.SetEngine(KV_HARDCODE);
  const auto net = Load<protector::CaffeModel>(*package.get(), "net");
  ASSERT_TRUE(net);
  EXPECT_EQ(net->GetOutputFeatureLength(), 128);
}

TEST(Kvpack, WritesNothingThatDoesNotLoad) {
  const Folder folder;
  // The cases fail at different steps: parsing, reading files, naming them in the package, finding
  // a network, and loading the finished package. The "pca" case is well formed but has two rows
  // for a mean of one value, so it is loading that fails.
  const struct {
    const char *model, *complaint;
  } cases[] = {
      {R"("type": )", "package.json: parse error at line 1, column 67"},
      {R"("type": "custom", "files": ["nowhere"])", "cannot read"},
      {R"("type": "custom", "files": ["svm.txt", "net/../svm.txt"])", "two files are called m/svm.txt"},
      {R"("type": "caffe", "dir": ".")", "no network in"},
      {R"("type": "pca", "mean": [1], "projection": [[1], [2]])", "load model failed:m"},
      {R"("type": "norm", "src": [1, 2], "dst": "1")", "\"dst\" has to be a list of numbers"},
  };
  for (const auto& [model, complaint] : cases) {
    // The fixed text in front has 58 characters and `"type": ` has 8, so in the first case the
    // brace that stands where a value should be is at column 67.
    folder.Write("package.json",
                 std::string(R"({"name": "M", "version": [1, 0], "models": [{"name": "m", )") + model + "}]}");
    // Captures the file descriptor and not just this program's stream, so the messages of the
    // packer's process are included.
    testing::internal::CaptureStderr();
    EXPECT_NE(folder.Pack(""), 0) << model;
    EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::HasSubstr(complaint));
    // No case here packs successfully, so `out` can't be left from an earlier one.
    EXPECT_FALSE(exists(folder.path / "out")) << model;
  }
}
