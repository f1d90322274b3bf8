#include <gtest/gtest.h>

#include "cv_face.h"

extern "C" uint32_t RaceWord(cv_face_attribute_classify_t record);

TEST(Header, BitFieldsStartAtTheLowestBit) {
  cv_face_attribute_classify_t record{};
  record.yellow = 1;
  record.black = 2;
  record.white = 3;
  record.brown = 4;
  EXPECT_EQ(RaceWord(record), 1u | 2u << 6 | 3u << 12 | 4u << 18);
}
