/*
 * Tests the number cast at the limits of its type, the text comparison, and an event passed back
 * and forth between two threads.
 */
#include <gtest/gtest.h>

#include <thread>

#include "zr/dsc/numeric_cast.h"
#include "zr/dsc/strings.h"
#include "zr/dsc/synchronisation.h"

namespace zr::dsc {

TEST(NumericCast, TakesExactlyTheRangeOfTheType) {
  EXPECT_EQ(NumericCast<int32_t>(int64_t{INT32_MAX}), INT32_MAX);
  EXPECT_EQ(NumericCast<int32_t>(int64_t{INT32_MIN}), INT32_MIN);
  EXPECT_THROW(NumericCast<int32_t>(int64_t{INT32_MAX} + 1), exception::OutOfRange);
  EXPECT_THROW(NumericCast<int32_t>(int64_t{INT32_MIN} - 1), exception::OutOfRange);
  EXPECT_THROW(NumericCast<int32_t>(UINT64_MAX), exception::OutOfRange);
}

TEST(CompareIgnoringCase, OrdersFoldedTexts) {
  EXPECT_EQ(CompareIgnoringCase(nullptr, ""), 0);
  EXPECT_EQ(CompareIgnoringCase("bmp", "BMP"), 0);
  EXPECT_EQ(CompareIgnoringCase("TIF", "tiff"), -1);
  EXPECT_EQ(CompareIgnoringCase("PNG", "jpg"), 1);
  // Bytes compare as unsigned: 0xE9 is 233, above z with 122.
  EXPECT_EQ(CompareIgnoringCase("\xE9", "z"), 1);
}

TEST(EventThreads, EachSetLetsOneWaitPass) {
  Event ping, pong;
  int turns = 0;
  const std::jthread other([&] {
    // The plain int needs no lock, because the two events let the threads touch it only in turn.
    for (int i = 0; i < 20; ++i) ping.Wait(), ++turns, pong.Set();
  });
  for (int i = 1; i <= 20; ++i) {
    ping.Set();
    pong.Wait();
    EXPECT_EQ(turns, i);
  }
}

}  // namespace zr::dsc
