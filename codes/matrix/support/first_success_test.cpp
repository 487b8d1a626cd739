/*
 * Checks on 1, 2, 3 and 8 cores that FirstSuccess returns the lowest index that succeeds, makes
 * every attempt before it, and throws a failure that no success precedes.
 */
#include "codes/matrix/support/first_success.h"

#include <thread>

#include "testing/images.h"

namespace {

TEST(FirstSuccessThreads, IsTheFirstInOrderHoweverLongItTakes) {
  constexpr size_t kCount = 60, kCostly = 1 << 20, kFirst = 20;
  for (const uint32_t cores : {1, 2, 3, 8}) {
    SCOPED_TRACE(cores);
    const ScopedCores scope(cores);
    std::atomic<size_t> madeBefore = 0;
    const auto attempt = [&](int, size_t i, const std::atomic<size_t>&) {
      if (i < kFirst) ++madeBefore;
      // The delay gives attempts after 20 the chance to succeed or throw first, which must not
      // change the result.
      if (i <= kFirst) std::this_thread::sleep_for(std::chrono::microseconds(200));
      ThrowUnless(i <= kFirst || i % 2 == 0, kOutOfMemory);  // too late to count
      return i >= kFirst;
    };
    const auto make = [] { return 0; };
    EXPECT_EQ(FirstSuccess(kCount, kCostly, make, attempt), kFirst);
    EXPECT_EQ(madeBefore, kFirst);
    EXPECT_EQ(FirstSuccess(kFirst, kCostly, make, attempt), kFirst);
    // Attempt 20 throws and 21 succeeds, so the failure comes first in order and must be thrown.
    const auto failThenSucceed = [&](int, size_t i, const std::atomic<size_t>&) {
      ThrowUnless(i != kFirst, kOutOfMemory);
      return i > kFirst;
    };
    EXPECT_THROW(FirstSuccess(kCount, kCostly, make, failThenSucceed), Status);
  }
}

}  // namespace
