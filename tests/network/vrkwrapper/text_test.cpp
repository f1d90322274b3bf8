// The two readers behind an initialisation from streams.
#include <gmock/gmock.h>

#include "network/vrkwrapper/engine_test.h"

namespace qmt::vrkwrapper {
namespace {

using namespace std::string_literals;

bool Parse(std::string_view text, PrototxtBlock* root) {
  MemoryInputStream in(text);
  return PrototxtReader::Parse(root, &in);
}

// Nested(2) is "a{a{}}".
std::string Nested(size_t depth) {
  std::string text;
  for (size_t i = 0; i < depth; ++i) text += "a{";
  return text + std::string(depth, '}');
}

// Blocks may nest 64 deep and no deeper. The depth of 100000 shows that the limit acts while
// reading, before recursion could use up the stack.
TEST(Prototxt, AcceptsItsSyntaxAndNothingElse) {
  const std::string good[] = {"", " # only a comment", "a:1 a{}a:{b:\"\"}", "a # between\n : # and\n 1", Nested(64)};
  const std::string bad[] = {"k:v{",   "a: 1 }",     "a: 1 \"",   "a { b: 1",  "a 1",      "a",           "\"a\": 1",
                             "a: : 1", "a: \"\\q\"", "a: \"\t\"", "a: [1, 2]", Nested(65), Nested(100000)};
  PrototxtBlock root;
  for (const std::string& text : good) EXPECT_TRUE(Parse(text, &root)) << text;
  // Prints only the start of a text, because the deepest one is 300000 characters long.
  for (const std::string& text : bad) EXPECT_FALSE(Parse(text, &root)) << text.substr(0, 20);
}

TEST(Prototxt, TypesAValueWhenItIsAskedFor) {
  PrototxtBlock root;
  ASSERT_TRUE(Parse(R"(a: 4294967297 b { c: "x\n\"\\" } b: { c: y } n: -1 n: "5" n: 7#8 n: 0x10 f: 1.5e1x
                       yes: true no: True)",
                    &root));
  const PrototxtNode node(&root);
  EXPECT_EQ(node.find<int32_t>("a"), 1);
  EXPECT_EQ(node.find<int64_t>("a"), 4294967297);
  EXPECT_EQ(node.count("b"), 2u);
  EXPECT_STREQ(node.child("b").getText("c"), "x\n\"\\");
  EXPECT_EQ(node.child("b", 1).find<std::string>("c"), "y");
  EXPECT_EQ(node.find<uint32_t>("n"), UINT32_MAX);
  EXPECT_EQ(node.find<int64_t>("n"), -1);
  EXPECT_EQ(node.find<int32_t>("n", 1), 5);
  EXPECT_EQ(node.find<int32_t>("n", 2), 7);
  EXPECT_EQ(node.find<int32_t>("n", 3), 0);
  EXPECT_EQ(node.find<float>("f"), 15);
  EXPECT_EQ(node.find<int32_t>("f"), 1);
  EXPECT_EQ(node.find<bool>("yes"), true);

  int32_t number = 9;
  bool flag = false;
  PrototxtNode child;
  // There are four values of n, so index 4 is out of range. A block, a word or a missing field
  // also gives false, and the number keeps its 9.
  EXPECT_FALSE(node.getIntAt("n", 4, &number) || node.getInt("b", &number) || node.getInt("yes", &number));
  EXPECT_FALSE(node.getBool("no", &flag) || node.getChild("a", &child) || child.getInt("a", &number));
  EXPECT_EQ(number, 9);
}

TEST(BinaryWeights, ReadsBothLayouts) {
  // Three records of name and count come first, then all values in the same order. The second
  // record of a owns the value 3, which is skipped but not added, so b still gets 4.
  const std::string sequential = "\6\0\0\0"s + Words({77, 3}) + "a\0"s + Words({2}) + "a\0"s + Words({1}) + "b\0"s +
                                 Words({1}) + Words<float>({1, 2, 3, 4});
  // Data table at 32, layers at 48, names at 76, values at 86, section table at 102. The last section of a kind counts.
  const auto indexed = [](uint32_t entry_size, uint32_t second_name, uint32_t second_count) {
    // An entry has 16 bytes of content. Longer ones are filled up, and the reader must step by the
    // size given in the header.
    const std::string rest(entry_size < 16 ? 0 : entry_size - 16, 'x');
    // The header takes 4 + 7 * 4 = 32 bytes. Layer a has two counts, 1 and 2, and so gets the
    // values 1, 2, 3, while b is found through its index in the names. The first section entry of
    // kind 1 is wrong on purpose and gives way to the later one.
    return "\6\1\0\0"s + Words({0, 102, 3, entry_size, 32, 1, 16}) + Words({3, 86, 0, 0}) +
           Words({0, 2, 1, 2, second_name, 1, second_count}) + "a\0b\0xxgap!"s + Words<float>({1, 2, 3, 4}) +
           Words({1, 0, 4, 2}) + rest + Words({1, 76, 6, 2}) + rest + Words({2, 48, 30, 2}) + rest;
  };
  const WeightsMap both = {{"a", {1, 2, 3}}, {"b", {4}}};
  const struct {
    const char* name;
    std::string bytes;
    bool good;
    WeightsMap weights;
  } cases[] = {
      {"sequential", sequential, true, {{"a", {1, 2}}, {"b", {4}}}},
      {"cut in the last values", sequential.substr(0, sequential.size() - 1), false, {{"a", {1, 2}}}},
      {"cut in a name", sequential.substr(0, 13), false, {}},
      {"version", "\5" + sequential.substr(1), false, {}},
      {"lying count", "\6\0\0\0"s + Words({0, 1}) + "a\0"s + Words({UINT32_MAX, 0}), false, {}},
      {"indexed", indexed(20, 1, 1), true, both},
      {"long entries", indexed(40, 1, 1), true, both},
      {"empty entries", indexed(0, 1, 1), false, {}},
      {"cut in the tables", indexed(20, 1, 1).substr(0, 30), false, {}},
      {"no such name", indexed(20, 2, 1), false, {}},
      {"too few values", indexed(20, 1, UINT32_MAX), false, {}},
  };
  for (const auto& [name, bytes, good, expected] : cases) {
    MemoryInputStream in(bytes);
    // The map is new for each case, since a failed read can leave what it had already read: cut in
    // the last values, a remains and b is missing.
    WeightsMap weights;
    EXPECT_EQ(BinaryWeightsReader::Read(in, weights), good) << name;
    EXPECT_EQ(weights, expected) << name;
  }
}

}  // namespace
}  // namespace qmt::vrkwrapper
