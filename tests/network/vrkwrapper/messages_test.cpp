/*
 * Tests the messages generated from caffe.proto with bytes written by hand. A digest guards the
 * declarations, a table reads bytes and writes them back, and the other tests cover defaults,
 * refused input and merging. In the bytes a key is the field number times 8 plus the wire type: 8
 * opens a varint of field 1, and 10 a length with bytes.
 */
#include "network/vrkwrapper/messages.h"

#include <gmock/gmock.h>
#include <google/protobuf/io/coded_stream.h>

#include <cstdint>
#include <fstream>
#include <vector>

#include "base/sha256.h"

namespace caffe {
namespace {

using Bytes = std::vector<uint8_t>;

// ParseFromCodedStream does not ask whether all bytes were used, so a zero key can end a message
// early: {10, 1, 'n', 0, 0, 7} is accepted and keeps just the n.
bool Parse(const Bytes& bytes, google::protobuf::MessageLite& message) {
  google::protobuf::io::CodedInputStream stream(bytes.data(), bytes.size());
  return message.ParseFromCodedStream(&stream);
}

template <class Message>
Bytes Rewritten(const Bytes& bytes) {
  Message message;
  EXPECT_TRUE(Parse(bytes, message));
  const std::string text = message.SerializeAsString();
  return {text.begin(), text.end()};
}

// The digest covers every name, number, type and default, and the order of values. Comments do not count.
TEST(Messages, KeepTheDeclarationsOfStoredFiles) {
  std::ifstream schema("src/network/vrkwrapper/caffe.proto");
  std::string declarations;
  for (std::string line; std::getline(schema, line);) {
    // Without a comment find gives npos, and min then keeps the whole line. A line that has only
    // blanks left is dropped below.
    line.resize(std::min(line.find("//"), line.size()));
    if (line.find_first_not_of(' ') != std::string::npos) declarations += line + '\n';
  }
  uint64_t digest[base::kSha256Bytes / 8];
  base::Sha256(reinterpret_cast<const uint8_t*>(declarations.data()), declarations.size(),
               reinterpret_cast<uint8_t*>(digest));
  EXPECT_EQ(digest[0], 9984149223455643757u)
      << "caffe.proto declares something else than before: see `git diff`. Put back what has changed or gone, or the "
         "trained files of users no longer load. Where you have only added, under free numbers, enter the new digest.";
}

TEST(Messages, WriteBackWhatTheSchemaDeclares) {
  // Larger keys take two bytes: 162, 6 is 34 + 6 * 128 = 802, field 100 with a length. Lengths are
  // computed anew on writing, so {162, 6, 3, 144, 9, 5} becomes {162, 6, 0} once the inner field
  // is dropped.
  const struct {
    const char* what;
    Bytes (*rewritten)(const Bytes&);
    Bytes read, written;
  } kCases[] = {
      {"dimensions are packed", Rewritten<BlobShape>, {8, 2, 8, 3}, {10, 2, 2, 3}},
      {"other lists are not", Rewritten<PermuteParameter>, {10, 2, 0, 2, 8, 3}, {8, 0, 8, 2, 8, 3}},
      {"numbers give the order", Rewritten<ConvolutionParameter>, {128, 5, 1, 72, 1, 32, 3}, {32, 3, 72, 1, 128, 5, 1}},
      {"an invalid enumeration value is dropped", Rewritten<HingeLossParameter>, {8, 0}, {}},
      {"an undeclared field is dropped", Rewritten<LayerParameter>, {144, 9, 5}, {}},
      {"also in an inner message", Rewritten<NetParameter>, {162, 6, 3, 144, 9, 5}, {162, 6, 0}},
      {"a zero ends the message", Rewritten<NetParameter>, {10, 1, 'n', 0, 0, 7}, {10, 1, 'n'}},
      {"the oldest layer inside an older one: its pooling method 3 is dropped, its empty text is kept",
       Rewritten<NetParameter>,
       {18, 9, 40, 39, 10, 5, 88, 3, 218, 3, 0},
       {18, 7, 10, 3, 218, 3, 0, 40, 39}},
      {"a solver has no packed list and no mode 2",
       Rewritten<SolverParameter>,
       {26, 2, 1, 2, 136, 1, 2},
       {24, 1, 24, 2}},
  };
  for (const auto& [what, rewritten, read, written] : kCases) EXPECT_EQ(rewritten(read), written) << what;
}

TEST(Messages, AnInvalidValueLeavesTheDefault) {
  HingeLossParameter loss;
  ASSERT_TRUE(Parse({8, 0}, loss));
  EXPECT_FALSE(loss.has_norm());
  EXPECT_EQ(loss.norm(), HingeLossParameter::L1);
}

TEST(Messages, ACutFileAndAMissingRequiredFieldAreRefused) {
  protobuf_AddDesc_caffe_2eproto();
  NetParameter net;
  // The inner length promises nine bytes, but three follow.
  EXPECT_FALSE(Parse({162, 6, 9, 10, 1, 'a'}, net));

  // 170, 125 is field 2005 with a length, and the two bytes inside set field 1 alone. The full
  // parse refuses this for the missing required field; the partial one keeps what it has read.
  const Bytes tile_without_count = {170, 125, 2, 8, 1};
  LayerParameter layer;
  EXPECT_FALSE(Parse(tile_without_count, layer));
  ASSERT_TRUE(layer.ParsePartialFromArray(tile_without_count.data(), tile_without_count.size()));
  EXPECT_TRUE(layer.tile_param().has_axis());
}

TEST(Messages, MergingIntoItselfThrowsAndChangesNothing) {
  BlobShape shape;
  shape.add_dim(3);
  // The check comes before the list is touched, so the 3 is still there once and not twice.
  try {
    shape.MergeFrom(shape);
    FAIL();
  } catch (const google::protobuf::FatalException& error) {
    EXPECT_EQ(error.message(), "CHECK failed: (&from) != (this): ");
    EXPECT_STREQ(error.filename(), "vrkwrapper_m/caffe/proto/caffe.pb");
  }
  EXPECT_THAT(shape.dim(), testing::ElementsAre(3));
}

}  // namespace
}  // namespace caffe
