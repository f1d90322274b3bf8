/*
 * Checks alignment and usable size of the two allocators and the rules for setting an index
 * record.
 */
#include "base/memory.h"

#include <gtest/gtest.h>

#include <cstring>

TEST(Memory, BlocksAreAlignedAndWhole) {
  for (size_t size : {0, 1, 15, 16, 100}) {
    void* block = base::AlignedMalloc16(size);
    ASSERT_NE(block, nullptr);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 16, 0u);
    std::memset(block, 0xff, size);
    base::AlignedFree16(block);

    ASSERT_TRUE(base::AlignedMalloc64(&block, size));
    // Zero bytes from AlignedMalloc64 are a success with a null block.
    EXPECT_EQ(block == nullptr, size == 0);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 64, 0u);
    // Whole units of 64 must be writable: 128 bytes for a size of 100.
    if (block) std::memset(block, 0xff, (size + 63) / 64 * 64);
    EXPECT_TRUE(base::FreeChecked(block));
  }
  base::AlignedFree16(nullptr);
}

TEST(Memory, IndexRecord) {
  base::IndexRecord record{7, 7};
  // A negative index or a null record is refused and changes nothing.
  EXPECT_EQ(base::SetIndexRecord(-1, &record), 0);
  EXPECT_EQ(base::SetIndexRecord(0, nullptr), 0);
  EXPECT_EQ(record.value, 7);
  EXPECT_EQ(base::SetIndexRecord(0, &record), 1);
  EXPECT_EQ(record.value, 0);
  EXPECT_EQ(record.is_set, 1);
}
