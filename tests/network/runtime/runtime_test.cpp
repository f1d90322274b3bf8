/*
 * Networks written as short texts are compiled to bytes, loaded and run here, and what comes out
 * is compared with values worked out by hand or with a second run that has to take another path. A
 * test gives its inputs by name, runs all layers or a range of them, and reads tensors back by
 * name. Refused calls are checked twice, by their status and by the number of lines that they log.
 * The core form and the runtime options belong to the whole process, so a test that changes the
 * core puts it back at its end.
 */
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <numeric>
#include <set>
#include <sstream>

#include "base/allocations.h"
#include "network/kernels/core_type.h"
#include "network/runtime/runtime_imp.h"
#include "network/runtime/test_network.h"
#include "network/runtime/vrk3_runtime.h"

namespace vrk {
namespace {

using Floats = std::vector<float>;

TEST(Runtime, SmallNetwork) {
  Network network("input data 1 3 2 2\nkernel VRK3.fp32.relu out data\noutput out\n");
  Floats values(12);
  std::iota(values.begin(), values.end(), -6.f);
  EXPECT_EQ(network.In("data", values), kOk);
  EXPECT_EQ(network.Run(), kOk);
  EXPECT_EQ(network.Out("out"), (Floats{0, 0, 0, 0, 0, 0, 0, 1, 2, 3, 4, 5}));

  // The dimensions of `huge` multiply to 21 * 2^48 elements, which would wrap to zero in 32 bits.
  // It is refused with another status than the shape that holds a zero.
  const std::array<int, 4> larger{2, 3, 5, 7}, empty{0, 3, 5, 7}, huge{1 << 24, 3, 1 << 24, 7};
  EXPECT_EQ(network.SetInputShapes(&larger, 1), kOk);
  // A new shape leaves zeros behind, not the results of the old one: 2 * 3 * 5 * 7 = 210 of them.
  EXPECT_EQ(network.Out("out"), Floats(210));
  LogLines log;
  EXPECT_EQ(network.SetInputShapes(&larger, 0), kBadShape);
  EXPECT_EQ(network.SetInputShapes(&empty, 1), kBadShape);
  EXPECT_EQ(network.SetInputShapes(&huge, 1), kInvalidData);
  TensorInfo info;
  EXPECT_EQ(network.Output(0, &info), kOk);
  EXPECT_EQ(info.elements, 210u);  // a refused shape changes nothing
  // After three refusals the network still has to run with the last shape that was accepted.
  EXPECT_EQ(network.Run(), kOk);

  // Giving the memory back is no end of the network: its tensors can still be read, keep their
  // shape and are zero again.
  network.ReleaseMemory();
  EXPECT_EQ(network.Out("out"), Floats(210));
  EXPECT_EQ(network.In("data", values), kInvalidData) << "12 values for 210 elements";
}

TEST(Runtime, RefusedShapesChangeNothing) {
  using Shape = std::array<int, 4>;
  LogLines log;
  // The first layer keeps the size of its input and the second makes (8 + 2 - 5) / 2 + 1 = 3 rows
  // and columns of it. An image of 2 x 2 passes the first layer and fails in the second, where 2 +
  // 2 is less than 5, so a refusal can come when part of the network has been looked at already.
  Network convolution(
      "input a 1 2 8 8\nconv m a k=3 p=1 out=2 w=const:1 b=const:0\nconv b m k=5 s=2 p=1 out=2 w=const:1 b=const:0\n"
      "output b\n");
  // The comma operator fixes the order: fill, run, then read. `before` is what the network must
  // still give after the refusals.
  const Floats ones(128, 1), before = (convolution.In("a", ones), convolution.Run(), convolution.Out("b"));
  for (const Shape& shape : {Shape{1, 2, 2, 2}, Shape{1, 3, 8, 8}})  // below the window; the weights fix the channels
    EXPECT_EQ(convolution.SetInputShapes(&shape, 1), kBadShape);
  EXPECT_EQ(convolution.Run(), kOk);
  EXPECT_EQ(convolution.Out("b"), before);

  for (const char* layer :  // with numbers for each channel
       {"conv b a k=1 out=1 w=const:1 b=const:0", "deconv b a k=1 out=1 w=const:1 b=const:0",
        "kernel VRK3.fp32.prelu_std b a words: c:two", "kernel VRK3.fp32.groupnorm b a words: c:two c:two f:1 0 0 1",
        "kernel VRK3.fp32.instance_norm b a words: c:two c:two 0 f:1 1"}) {
    // Each of these layers is built for two channels, so an input with a single one has to be
    // refused, even where broadcasting one number might look possible.
    Network network(std::string("input a 1 2 3 4\n") + layer + "\noutput b\n", {{"two", {1, 2}}});
    const Shape one_channel{1, 1, 3, 4};
    EXPECT_EQ(network.SetInputShapes(&one_channel, 1), kBadShape) << layer;
  }
  Network full("input a 1 2 3 4\nfc b a out=1 w=const:1 b=const:0\noutput b\n");
  // The first shape has 24 values like the original one and only swaps height and width. It is
  // refused all the same, so comparing the number of values is not enough.
  for (const Shape& shape : {Shape{1, 2, 4, 3}, Shape{1, 2, 3, 5}})  // a weight for every pixel
    EXPECT_EQ(full.SetInputShapes(&shape, 1), kBadShape);

  // Too large together, and added in another way than before.
  Network sum("input a 1 4 1 1\ninput b 1 4 1 1\nkernel VRK3.fp32.add c a,b\nkernel VRK3.fp32.relu d c\noutput d\n");
  // The first shape alone needs 2^28 floats, which is 1 GiB, and the sum and its activation are as
  // large. The second input would then hold one number for each channel of the first.
  const Shape shapes[] = {{1, 4, 8192, 8192}, {1, 4, 1, 1}};
  EXPECT_EQ(sum.SetInputShapes(shapes, 2), kInvalidData);
  EXPECT_EQ(sum.In("a", {1, 2, 3, 4}) | sum.In("b", {1, 1, 1, -9}), kOk);
  EXPECT_EQ(sum.Run() | sum.Run(), kOk);  // the first leaves the inputs alone
  // With the old shapes back in force both inputs have four values again: 4 - 9 = -5, which the
  // activation turns into 0.
  EXPECT_EQ(sum.Out("d"), (Floats{2, 3, 4, 0}));
  // One line for each refusal: two for the convolutions, five for the layers in the loop, two for
  // the full connection and one for the sum.
  EXPECT_EQ(log.lines.size(), 10u);
}

TEST(Runtime, EveryInputHasItsShape) {
  Network sum(
      "input a 1 2 1 1\ninput b 1 2 1 1\nkernel VRK3.fp32.add c a,b\nkernel VRK3.fp32.relu d c\n"
      "kernel VRK3.fp32.relu e a\noutput e d\n");
  // Shapes are given in the order of the inputs. The second input keeps one pixel, so its value
  // for a channel is added to all pixels of that channel.
  const std::array<int, 4> shapes[] = {{1, 2, 1, 3}, {1, 2, 1, 1}}, smaller[] = {{1, 2, 1, 2}, {1, 2, 1, 1}};
  EXPECT_EQ(sum.SetInputShapes(shapes, 2), kOk);
  TensorInfo info;
  EXPECT_EQ(sum.Input(1, &info), kOk);
  EXPECT_EQ(info.name, "b");
  EXPECT_EQ(info.dims, shapes[1]);
  // Outputs are counted as the output line names them, `e` before `d`, although the layer of `d`
  // comes first.
  EXPECT_EQ(sum.Output(1, &info), kOk);
  EXPECT_EQ(info.name, "d");
  EXPECT_EQ(sum.In("a", {1, 2, 3, 4, 5, 6}) | sum.In("b", {1, -5}), kOk);
  EXPECT_EQ(sum.SetInputShapes(shapes, 2), kOk);  // what is there already stays
  EXPECT_EQ(sum.Run(), kOk);
  // Channel 0 is 1, 2, 3 plus 1. Channel 1 is 4, 5, 6 minus 5, which gives -1, 0, 1 before the
  // activation.
  EXPECT_EQ(sum.Out("d"), (Floats{2, 3, 4, 0, 0, 1}));
  // Here the shape does change, so the values of `a` are gone and zeros are read.
  EXPECT_EQ(sum.SetInputShapes(smaller, 2), kOk);
  EXPECT_EQ(sum.Out("a"), Floats(4));
}

TEST(Runtime, LoadsFiles) {
  // The process number in the name keeps test processes that run side by side from writing the
  // same file.
  const std::filesystem::path path =
      std::filesystem::temp_directory_path() / ("cvface-" + std::to_string(getpid()) + ".vncr");
  std::vector<uint8_t> bytes = Compile("input a 1 1 1 1\nfc b a out=1 w=const:3 b=const:1\noutput b\n");
  const auto load = [&](VRK3Runtime& runtime) {
    // The stream is a temporary object that is closed at the end of this statement. Without that,
    // the runtime could read a file whose last bytes are still in a buffer.
    std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
    return runtime.LoadFile(path.c_str());
  };
  VRK3Runtime runtime;
  EXPECT_EQ(load(runtime), kOk);
  float value = 2;
  EXPECT_EQ(runtime.CopyIn("a", 10, &value, 1) | runtime.Run() | runtime.CopyOut("b", 10, &value, 1), kOk);
  EXPECT_EQ(value, 7);

  LogLines log;
  // One changed bit in the last byte is enough for a refusal. The runtime held a working network
  // until then and has no inputs afterwards, so a failed load does not bring the old network back.
  bytes.back() ^= 1;
  EXPECT_EQ(load(runtime), kInvalidData);
  EXPECT_EQ(runtime.InputCount(), 0u);
  bytes.clear();
  EXPECT_EQ(load(runtime), kInvalidData);
  std::filesystem::remove(path);
  // The file was removed just before, the second path is a directory and the third is no path at
  // all.
  for (const char* nothing : {path.c_str(), "/", static_cast<const char*>(nullptr)})
    EXPECT_EQ(runtime.LoadFile(nothing), kInvalidData);
  // Two lines for the damaged and the empty file, three for the paths.
  EXPECT_EQ(log.lines.size(), 5u);
}

// The first layer reads its slopes in every run and the last one its bias. The one between them copies its bias, and
// both pack their weights.
TEST(Runtime, ConstantsLastAsLongAsALayerNeedsThem) {
  const std::vector<uint8_t> bytes = Compile(
      "input a 1 2 1 1\nkernel VRK3.fp32.prelu_std b a words: c:shared\n"
      "conv c b k=1 out=2 w=const:1 b=shared algo=gemmdirect\n"
      "conv d c k=1 out=2 w=const:2 b=own algo=tilegemm\noutput d\n",
      {{"shared", {2, 3}}, {"own", {4, 5}}});
  RuntimeImp network;
  ASSERT_EQ(network.Load(bytes.data(), bytes.size()), kOk);
  // Constants are numbered as the layers first name them: the shared numbers are 0, the weights of
  // the two convolutions 1 and 2, the last bias 3. Number 0 must last because the first layer
  // still reads it, although the convolution that shares it has its copy.
  for (const auto& [constant, lasts] : {std::pair{0, true}, {1, false}, {2, false}, {3, true}})
    EXPECT_EQ(network.GetConstantFloat(constant).data != nullptr, lasts) << constant;
}

TEST(Runtime, MemoryIsUsedAgain) {
  std::string text = "input t0 1 4 64 64\n";
  for (int i = 0; i < 10; ++i)
    text += "kernel VRK3.fp32.relu t" + std::to_string(i + 1) + " t" + std::to_string(i) + "\n";
  const std::vector<uint8_t> bytes = Compile(text + "output t10\n");
  RuntimeImp network;
  ASSERT_EQ(network.Load(bytes.data(), bytes.size()), kOk);
  std::set<char*> places;
  // Tensors that share memory have the same address, so the set counts places and not tensors.
  for (const RuntimeTensor& tensor : network.tensors()) places.insert(static_cast<char*>(tensor.data));
  EXPECT_EQ(places.size(), 4u);  // the input, the output, and two in turn
  // A tensor takes 4 * 64 * 64 floats, or 65536 bytes, and its place 128 more. Four places next to
  // each other put the last one three such steps behind the first.
  EXPECT_EQ(*places.rbegin() - *places.begin(), 3 * 65664);
}

// A correlation reads all lanes. It must see neither the 0.5 that a sigmoid gives behind the last channel, nor what the
// memory of a part held before.
TEST(Runtime, PaddingLanesStayOut) {
  for (const char* half : {"input data 2 5 1 1\nkernel VRK3.fp32.sigmoid half data",
                           "input x 2 8 1 1\nkernel VRK3.fp32.sigmoid a x\nkernel VRK3.fp32.sigmoid b x\n"
                           "kernel VRK3.fp32.mul c a,b\nkernel VRK3.fp32.sqrt d c\n"
                           "kernel VRK3.fp32.slice other,half d words: 1 3 5"}) {
    // The second text cuts 8 channels after the third, so `half` is the part with 5 channels and
    // both texts end with the same correlation.
    Network network(std::string(half) +
                    "\nkernel VRK3.fp32.correlation1d out half,half words: 1 1 1 1 1 0 0 0 0\noutput out\n");
    // No input is given: the test relies on tensors that start as zeros, for which the sigmoid is
    // 0.5.
    EXPECT_EQ(network.Run(), kOk);
    // The mean of five products of 0.5 and 0.5 is 0.25. With the three padding lanes the sum would
    // be 8 * 0.25 = 2, and a fifth of that 0.4.
    EXPECT_EQ(network.Out("out"), (Floats{0, 0.25, 0, 0, 0.25, 0})) << half;
  }
}

TEST(Runtime, RunsARange) {
  Network network(
      "input in1 1 4 1 1\ninput in2 1 4 1 1\nkernel VRK3.fp32.relu t in1\nkernel VRK3.fp32.relu b in2\n"
      "kernel VRK3.fp32.mul m t,b\noutput m\n");
  // A layer goes by the name of the tensor that it makes. An empty start means the beginning of
  // the network.
  EXPECT_EQ(network.RunRange({}, {"m"}), kOk);
  LogLines log;
  EXPECT_EQ(network.RunRange({"x"}, {"m"}), kInvalidData) << "no such layer";
  EXPECT_EQ(network.RunRange({"m"}, {"t"}), kInvalidData) << "nothing lies between";
  EXPECT_EQ(network.RunRange({"b"}, {"m"}), kInvalidData) << "the memory of t was used again";
  EXPECT_EQ(log.lines.size(), 3u);
  // A tensor between two layers cannot be written from outside until it is marked.
  EXPECT_EQ(network.In("t", {2, 2, 2, 2}), kInvalidData);
  // The next allocation fails, which hits the marking in the middle of its work. It has to report
  // that and leave the tensor as it was.
  allocations.fails_once = true;
  allocations.left = 0;
  EXPECT_EQ(network.MarkReadWrite("t"), kNoMemory);
  allocations.fails_once = false;
  EXPECT_EQ(network.In("t", {2, 2, 2, 2}), kInvalidData) << "it was not marked";
  EXPECT_EQ(network.MarkReadWrite("t"), kOk);
  EXPECT_EQ(network.In("t", {2, 2, 2, 2}), kOk);
  // These values would make `t` 9 if its layer ran. The range starts behind that layer, so the 2
  // written by hand has to survive and the product is twice the second input.
  EXPECT_EQ(network.In("in1", {9, 9, 9, 9}), kOk);
  EXPECT_EQ(network.In("in2", {1, 2, 3, 4}), kOk);
  EXPECT_EQ(network.RunRange({"b"}, {"m"}), kOk);
  EXPECT_EQ(network.Out("m"), (Floats{2, 4, 6, 8}));
  EXPECT_EQ(network.RunRange({"t"}, {"t"}), kOk);  // and nothing behind it
  EXPECT_EQ(network.Out("t"), Floats(4, 9));
  EXPECT_EQ(network.Out("m"), (Floats{2, 4, 6, 8}));
}

// An activation behind an addition does both, unless somebody wants the sum.
TEST(Runtime, SumsAndActivationsInOnePass) {
  const Floats a = {1, -2, 3, -4, 5, 6, -7, 8, -9, 10}, b = {1, 1, -5, 1, 1, -9, 1, 1, 1, 1};
  const std::pair<const char*, float> units[] = {{"relu", 0}, {"prelu_shared", 0.5}, {"prelu_std", 0.25}};
  for (const auto& [unit, slope] : units) {
    // Each unit takes its slope from another place: none at all, a number among the words, or a
    // constant with one number for each channel.
    const std::string words = slope == 0.5f ? " words: f:0.5" : slope == 0.25f ? " words: c:slopes" : "";
    // Five channels fill one block of four and begin a second one, so the last block is only
    // partly in use.
    Network network("input a 1 5 1 2\ninput b 1 5 1 2\nkernel VRK3.fp32.add sum a,b\nkernel VRK3.fp32." +
                        std::string(unit) + " out sum" + words + "\noutput out\n",
                    {{"slopes", Floats(5, 0.25f)}});
    Floats sums(10), expected(10);
    // The second sum is -2 + 1 = -1, which a slope of 0.5 makes -0.5. With slope 0 the result is
    // -0, which compares equal to 0.
    for (int i = 0; i < 10; ++i) sums[i] = a[i] + b[i], expected[i] = sums[i] > 0 ? sums[i] : slope * sums[i];
    for (bool wanted : {false, true}) {
      // Marking the sum makes it readable, so addition and activation have to run apart. Both ways
      // must give the same output.
      if (wanted) network.MarkReadWrite("sum");
      EXPECT_EQ(network.In("a", a) | network.In("b", b) | network.Run(), kOk);
      EXPECT_EQ(network.Out("out"), expected) << unit;
      EXPECT_TRUE(!wanted || network.Out("sum") == sums);
    }
  }
  // Behind the first sum stands the activation of something else, and the second one has two readers.
  Network others(
      "input a 1 1 1 2\ninput b 1 1 1 2\nkernel VRK3.fp32.add first a,b\nkernel VRK3.fp32.relu w a\n"
      "kernel VRK3.fp32.relu x first\nkernel VRK3.fp32.add second a,b\nkernel VRK3.fp32.relu y second\n"
      "kernel VRK3.fp32.scales z second words: f:2 f:0\noutput w x y z\n");
  EXPECT_EQ(others.In("a", {1, -2}) | others.In("b", {-5, 5}) | others.Run(), kOk);
  EXPECT_EQ(others.Out("w"), (Floats{1, 0}));
  EXPECT_EQ(others.Out("x"), (Floats{0, 3}));
  EXPECT_EQ(others.Out("y"), (Floats{0, 3}));
  EXPECT_EQ(others.Out("z"), (Floats{-8, 6}));
}

// A pointwise product does the addition behind it, and the activation too. Keeping its output makes three passes of it.
TEST(Runtime, ProductsAddAtTheirEndWithTheSameBits) {
  const char* const endings[] = {
      "output sum", "kernel VRK3.fp32.relu out sum\noutput out",
      "kernel VRK3.fp32.prelu_std out sum words: c:slopes\noutput out",
      "kernel VRK3.fp32.prelu_shared out sum words: f:0.5\noutput out",  // stays a pass of its own
  };
  // Repeatable numbers of both signs from -50 / 23 to 50 / 23. The first is -50 / 23 and the
  // second (37 - 50) / 23, so neighbours differ and a lane in the wrong place shows.
  const auto numbers = [](int count) {
    Floats values(count);
    for (int i = 0; i < count; ++i) values[i] = static_cast<float>(i * 37 % 101 - 50) / 23;
    return values;
  };
  for (kernels::CoreForm core : {kernels::kOutOfOrder, kernels::kCortexA53, kernels::kCortexA55})
    for (const auto& [outputs, groups] : {std::pair{3, 1}, {20, 1}, {16, 2}})  // bands of 4, of 12 and 8, of 8
      for (int width : {1, 5, 9, 29})                                          // tails, and whole tiles before them
        for (const char* ending : endings) {
          // The core form is set before the network is built and stays for both runs, so the two
          // results differ only in how the passes are joined.
          kernels::SetCoreForm(core);
          std::ostringstream text;
          // The product is the second operand of the sum without groups and the first one with
          // them, so both orders are covered.
          text << "input x 2 8 1 " << width << "\ninput skip 2 " << outputs << " 1 " << width << "\n"
               << "kernel VRK3.fp32.relu early x\n"  // its memory must last until the sum, though `late` would fit
               << "conv product early k=1 w=rand:1:1 b=rand:2:1 algo=gemmdirect out=" << outputs << " g=" << groups
               << "\nkernel VRK3.fp32.tanh late skip\nkernel VRK3.fp32.add sum "
               << (groups == 1 ? "late,product\n" : "product,late\n") << ending;
          Network network(text.str(), {{"slopes", numbers(outputs)}});
          TensorInfo output;
          network.Output(0, &output);
          const auto run = [&, outputs = outputs] {
            EXPECT_EQ(network.In("x", numbers(16 * width)) | network.In("skip", numbers(2 * outputs * width)), kOk);
            EXPECT_EQ(network.Run(), kOk);
            return network.Out(output.name);
          };
          const Floats joined = run();
          // A tensor that can be read from outside must really be written, which forces the
          // product, the addition and the activation apart. The same network then runs again on
          // the same inputs.
          network.MarkReadWrite("product");
          // No tolerance here: a joined pass has to round exactly as the separate ones do.
          EXPECT_EQ(joined, run()) << text.str() << " on core " << core;
        }
  // The setting outlives this test and would otherwise decide which kernels later tests run.
  kernels::SetCoreForm(kernels::kUnknownCore);
}

// The parts of one image are computed into the whole when they fill their blocks of channels. Others are copied.
TEST(Runtime, ConcatenatesWithAndWithoutACopy) {
  // `twice` is read only by the concatenation, long after `between` is computed. If `between` took
  // its place, the first part of the result would be x + 1 and not 2 * x. The inner concatenation
  // is itself a part of the outer one, so a place in the whole has to be passed on through both.
  Network network(
      "input x 1 4 1 1\n"
      "kernel VRK3.fp32.scales twice x words: f:2 f:0\n"
      "kernel VRK3.fp32.scales between x words: f:1 f:1\n"  // would fit where `twice` already lies
      "kernel VRK3.fp32.scales tenfold between words: f:10 f:0\n"
      "kernel VRK3.fp32.concat inner twice,tenfold words: 1\n"
      "kernel VRK3.fp32.scales minus x words: f:-1 f:0\n"
      "kernel VRK3.fp32.concat outer inner,minus words: 1\n"
      "kernel VRK3.fp32.scales out outer words: f:1 f:0\noutput out\n");
  // Four channels fill a block, so the parts of the first case can lie directly in the whole.
  // Three channels do not, and with two images the parts of the first image are followed by those
  // of the second, so no part lies in one piece.
  const struct {
    std::array<int, 4> shape;
    Floats x, expected;
  } cases[] = {
      {{1, 4, 1, 1}, {1, 2, 3, 4}, {2, 4, 6, 8, 20, 30, 40, 50, -1, -2, -3, -4}},
      {{1, 3, 1, 1}, {1, 2, 3}, {2, 4, 6, 20, 30, 40, -1, -2, -3}},
      {{2, 4, 1, 1}, {1, 2, 3, 4, 5, 6, 7, 8}, {2,  4,  6,  8,  20, 30, 40, 50, -1, -2, -3, -4,
                                                10, 12, 14, 16, 60, 70, 80, 90, -5, -6, -7, -8}},
  };
  // One network goes through all the shapes, so the choice between sharing and copying has to be
  // made anew for each.
  for (const auto& [shape, x, expected] : cases) {
    EXPECT_EQ(network.SetInputShapes(&shape, 1), kOk);
    EXPECT_EQ(network.In("x", x), kOk);
    EXPECT_EQ(network.Run(), kOk);
    EXPECT_EQ(network.Out("out"), expected);
  }
  // Parts that somebody wants to read have a place of their own.
  EXPECT_EQ(network.SetInputShapes(&cases[0].shape, 1), kOk);
  EXPECT_EQ(network.MarkReadWrite("tenfold") | network.In("x", cases[0].x) | network.Run(), kOk);
  EXPECT_EQ(network.Out("out"), cases[0].expected);
  // The values are 10 * (x + 1), read from the part itself and not from the whole.
  EXPECT_EQ(network.Out("tenfold"), (Floats{20, 30, 40, 50}));
}

TEST(Runtime, CodesOfEightBits) {
  for (const char* form : {"", "plain "}) {
    Network network(std::string("input data 2 9 1 2 ") + form +
                    "u8=0.5,-1,0\nkernel VRK3.fp32.relu out data\noutput out\n");
    Floats values(36), positive(36), decoded(36);
    std::vector<uint8_t> codes(36), read(36);
    for (int i = 0; i < 36; ++i) {
      // The tensor holds (value + 1) / 0.5 as its code. Here that is i - 0.2, which has to be
      // rounded to i and not cut down to i - 1.
      values[i] = i * 0.5f - 1.1f;  // the code i
      positive[i] = std::max(i * 0.5f - 1, 0.f);
      // Codes from 255 down to 10, so the upper half of the range is covered too and a signed byte
      // would show.
      codes[i] = 255 - 7 * i;
      decoded[i] = codes[i] * 0.5f - 1;
    }
    // The code of -3 would be -4. It is held at 0, which stands for -1, and the activation makes 0
    // of that.
    values[34] = -3, positive[34] = 0;
    // 0.25 lies halfway, at 2.5. The expected 0.5 is code 3, so halves are rounded up; rounding to
    // even would give code 2 and the value 0.
    values[35] = 0.25, positive[35] = 0.5;
    EXPECT_EQ(network.In("data", values), kOk);
    EXPECT_EQ(network.Run(), kOk);
    EXPECT_EQ(network.Out("out"), positive) << form;
    // Bytes go in and come out unchanged, while reading the same tensor as floats decodes them.
    EXPECT_EQ(network.CopyIn("data", 1, codes.data(), 36), kOk);
    EXPECT_EQ(network.Out("data"), decoded) << form;
    EXPECT_EQ(network.CopyOut("data", 1, read.data(), 36), kOk);
    EXPECT_EQ(read, codes) << form;
    EXPECT_EQ(network.CopyOut("out", 1, read.data(), 36), kInvalidData) << "floats have no codes";
  }
}

TEST(Runtime, Options) {
  int64_t value = -1;
  for (int64_t form : {1, 2}) {
    EXPECT_EQ(VRK3Runtime::SetOption(kOptionCoreType, form), kOk);
    EXPECT_EQ(VRK3Runtime::GetOption(kOptionCoreType, &value), kOk);
    EXPECT_EQ(value, form);
  }
  // A model name sets the same option as a number does, and upper or lower case makes no
  // difference.
  for (const auto& [model, form] : {std::pair{"ARM CORTEX-A53", 2}, {"ARM Cortex-a55", 1}}) {
    EXPECT_EQ(VRK3Runtime::SetOptionText(kOptionCpuModel, model), kOk);
    EXPECT_EQ(VRK3Runtime::GetOption(kOptionCoreType, &value), kOk);
    EXPECT_EQ(value, form);
  }
  EXPECT_EQ(VRK3Runtime::SetOption(kOptionThreads, 1), kOk);
  EXPECT_EQ(VRK3Runtime::GetOption(kOptionThreads, &value), kOk);
  EXPECT_EQ(value, 1);
  EXPECT_EQ(VRK3Runtime::SetOption(kOptionThreads, 0), kOk);  // all that there are
  EXPECT_EQ(VRK3Runtime::GetOption(kOptionThreads, &value), kOk);
  // What is read back is the number of threads in use, not the 0 that was set.
  EXPECT_EQ(value, sysconf(_SC_NPROCESSORS_ONLN));
  // A number outside the range, a number where a text belongs and a text where a number belongs
  // share one status. An option that does not exist has another.
  EXPECT_EQ(VRK3Runtime::SetOption(kOptionCoreType, 3), kInvalidData);
  EXPECT_EQ(VRK3Runtime::SetOption(kOptionCpuModel, 1), kInvalidData);
  EXPECT_EQ(VRK3Runtime::SetOptionText(kOptionThreads, "2"), kInvalidData);
  EXPECT_EQ(VRK3Runtime::SetOption(3, 1), kRejectedValue);
  // The options belong to the process and not to one runtime, so the core type is set back for the
  // tests that follow.
  EXPECT_EQ(VRK3Runtime::SetOption(kOptionCoreType, 0), kOk);
}

// Each directive of network texts, on ones.
TEST(Runtime, Directives) {
  struct Case {
    const char* lines;
    Floats expected;
  };
  // Where the mean counts padding, the first window holds 4 ones among 9 places. The last one
  // reaches past the padded edge, and what lies beyond is not counted: 1 of 4. With the slopes 2
  // and -3 the value -3 becomes 9. In the last case 0x42021 >> 8 is 1056, and 1056 / 2^23 - 1 is
  // just above -1.
  const Case cases[] = {
      {"input a 1 1 2 3\nconv b a k=1,3 p=0,1 out=1 w=const:1 b=const:-2.5 act=relu", {0, 0.5, 0, 0, 0.5, 0}},
      {"input a 1 1 2 5\nconv b a k=2,3 d=1,2 out=1 w=const:1 b=const:0", {6}},
      {"input a 1 1 2 2\nconv b a k=3 p=1 pad=reflect out=1 w=const:1 b=const:0", {9, 9, 9, 9}},
      {"input a 1 1 1 2\nconv b a k=1 pad=reflect out=1 w=const:1 b=const:0", {1, 1}},
      {"input a 1 1 1 2\nkernel VRK3.arm64.fp32.convolution.gemm b a "
       "words: 1 2 0 1 1 1 1 0 1 1 1 1 0 4 50 8 c:weights c:weights 1",
       {-1, 1, 4}},  // that kernel pads with zeros, whatever the word for the border says
      {"input a 1 2 1 1\nconv b a k=1 g=2 out=2 w=weights b=const:6 act=relu6", {6, 3}},
      {"input a 1 1 2 2\ndeconv b a k=3 s=1 out=1 w=const:1 b=const:0",
       {1, 2, 2, 1, 2, 4, 4, 2, 2, 4, 4, 2, 1, 2, 2, 1}},
      {"input a 1 2 1 1\ndeconv b a k=1 g=2 out=2 w=weights b=const:0", {2, -3}},
      {"input a 1 1 1 1\nfc b a out=2 w=weights b=const:0 act=leaky:0.5", {2, -1.5}},
      {"input a 1 1 1 1\nfc b a out=2 w=weights b=const:0 act=prelu:weights", {2, 9}},
      {"input a 1 1 3 3\npool b a mean_pad k=3 s=3 p=1 ceil", {4 / 9.f, 2 / 6.f, 2 / 6.f, 1 / 4.f}},
      {"input a 1 1 3 3\npool b a mean_pad k=2,3 s=1,2 p=0,1", Floats(4, 2 / 3.f)},
      {"input a 1 1 3 3\npool b a mean global", {1}},
      {"input a 1 1 2 2 plain\npool b a max k=2 s=2  # through a copy", {1}},
      {"input a 1 1 1 1\nfc b a out=1 w=rand:1:1 b=const:0", {(0x42021 >> 8) * 0x1p-23f - 1}},
  };
  for (const auto& [lines, expected] : cases) {
    Network network(std::string(lines) + "\noutput b\n", {{"weights", {2, -3}}});
    TensorInfo info;
    // The inputs differ in size from case to case, so the number of ones is asked for and not
    // written down.
    ASSERT_EQ(network.Find("a", &info), kOk);
    EXPECT_EQ(network.In("a", Floats(info.elements, 1)) | network.Run(), kOk);
    const Floats out = network.Out("b");
    // The loop below indexes both lists, so a wrong size has to end the test here.
    ASSERT_EQ(out.size(), expected.size()) << lines;
    for (size_t i = 0; i < out.size(); ++i) EXPECT_FLOAT_EQ(out[i], expected[i]) << lines;
  }
}

TEST(Runtime, ConvolutionsGetAKernelThatSuitsThem) {
  const struct {
    const char *options, *other;  // another kernel that can do the same
  } kCases[] = {
      {"k=1", "gemm"},
      {"k=1 p=1,0", "tilegemm"},
      {"k=1 p=0,1", "tilegemm"},
      {"k=1 s=2", "tilegemm"},
      {"k=1 g=2", "directconv"},
      {"k=3", "gemm"},  // an output of 24 x 24
      {"k=3 s=2", "directconv"},
      {"k=3 s=2,1", "directconv"},
      {"k=3 d=2", "tilegemm"},
      {"k=3,1", "directconv"},
      {"k=3 p=1 act=relu6", "gemm"},
      {"k=3 p=1 g=2", "directconv"},
      {"k=3 p=1 g=4", "gemm"},
      {"k=3 p=1 g=4 act=relu6", "gemm"},
      {"k=3 p=1 pad=reflect", "directconv"},
      {"k=3 p=1 g=4 pad=reflect", "directconv"},
      {"k=5 p=2 s=2 pad=reflect", "directconv"},
  };
  for (const auto& [options, other] : kCases) {
    const auto run = [&, options = options](const std::string& algorithm) {
      // Both networks draw their weights from the same seeds and get the same numbers. As `y` is
      // an output too, it can be read before the activation behind it.
      Network network("input x 1 4 26 26\nconv y x out=4 w=rand:1:1 b=rand:2:1 " + std::string(options) + algorithm +
                      "\nkernel VRK3.fp32.relu z y\noutput y z\n");
      Floats x(4 * 26 * 26);
      for (size_t i = 0; i < x.size(); ++i) x[i] = static_cast<float>(i * 37 % 101) / 50 - 1;
      EXPECT_EQ(network.In("x", x) | network.Run(), kOk) << options;
      return network.Out("y");
    };
    const Floats chosen = run(""), expected = run(std::string(" algo=") + other);
    ASSERT_EQ(chosen.size(), expected.size()) << options;
    // Kernels that add in different orders round differently, so the results are only close, not
    // equal.
    for (size_t i = 0; i < chosen.size(); ++i) ASSERT_NEAR(chosen[i], expected[i], 1e-4) << options;
  }
}

TEST(Runtime, KeptTensorsAndHalves) {
  // The last argument stores the weights as half floats. `keep` makes `b` readable after a run
  // without making it an output.
  const std::vector<uint8_t> bytes = Compile(
      "input a 1 1 1 1\nfc b a out=1 w=const:0.1 b=const:0\nkernel VRK3.fp32.relu c b\nkernel VRK3.fp32.relu d c\n"
      "keep b\noutput d\n",
      {}, true);
  VRK3Runtime runtime;
  ASSERT_EQ(runtime.LoadMemory(bytes.data(), bytes.size()), kOk);
  const float one = 1;
  float out = 0;
  EXPECT_EQ(runtime.CopyIn("a", 10, &one, 1) | runtime.Run() | runtime.CopyOut("b", 10, &out, 1), kOk);
  // Halves near 0.1 are 2^-14 apart. 0.1 * 2^14 is 1638.4, and 1638 / 2^14 is the value here; an
  // input of 1 and no bias let it through unchanged.
  EXPECT_EQ(out, 0.0999755859375f);  // the half float next to 0.1
  // Nobody keeps `c`, so it cannot be read although it was computed.
  EXPECT_EQ(runtime.CopyOut("c", 10, &out, 1), kInvalidData);
}

TEST(Runtime, ErrorsOfTheCompilerNameTheLine) {
  struct Case {
    const char* text;
    const char* error;
    bool half = false;
  };
  const Case cases[] = {
      {"input a 1 3 4 4\nfrob a\n", "line 2: unknown directive frob"},
      {"input a 1 3 4 4\n\nkernel VRK3.fp32.relu b c\n", "line 3: no tensor is named c"},
      {"input a 1 3 4 4\nkernel VRK3.fp32.relu a a\n", "line 2: two tensors are named a"},
      {"input a 1 3 4\n", "line 1: missing: N C H W"},
      {"input a 1 3 4 0x4\n", "line 1: not a number in range: '0x4'"},
      {"input a 1 2 4 4\nconv b a k=1 out=2 w=w b=const:0\n", "line 2: w has 3 values, not 4"},
      {"input a 1 2 4 4\nconv b a k=1 out=2 w=const:1 b=const:0 q=1\n", "line 2: unknown: q="},
      {"input a 1 2 4 4\nconv b a k=5 out=2 w=const:1 b=const:0\n", nullptr},
      {"input a 1 2 4 4\nconv b a k=2 p=1 pad=reflect out=2 w=const:1 b=const:0\n",
       "line 2: no convolution kernel can compute this"},
      {"input a 1 2 4 4\nconv b a k=3 p=0,1 pad=reflect out=2 w=const:1 b=const:0 algo=gemm\n",
       "line 2: gemm pads with zeros only"},
      {"input a 1 2 1 1\nconv b a k=3 out=2 w=const:1 b=const:0 algo=winograd.b4f3\n", nullptr},
      {"input a 1 1 1 1\nfc b a out=1 w=const:-70000 b=const:0\noutput b\n",
       "line 2: too large for a half float: -70000.000000", true},
      {"input a 1 2 4 4\nkernel VRK3.fp32.relu b a\noutput b\noutput a b\nkeep b\n", "line 4: output named twice: b"},
      {"input a 1 2 4 4\n", "missing: an output"},  // in no line
      {"input a 1 2 4 4\noutput a\n", "missing: a layer"},
  };
  for (const auto& [text, expected, half] : cases) {
    std::string error;
    // An empty result is the sign of failure, and the message comes through the last argument.
    EXPECT_TRUE(CompileNetwork(text, {{"w", {1, 2, 3}}}, half, &error).empty()) << text;
    if (expected)
      EXPECT_EQ(error, expected);
    else
      EXPECT_FALSE(error.empty()) << text;
  }
}

}  // namespace
}  // namespace vrk
