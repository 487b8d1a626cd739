#include "platform/services/runtime/workers.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

namespace {

// The sanitizers need address space themselves.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST(Workers, AreAsManyAsTheSystemGrants) {
  const auto workWithoutRoomForStacks = [] {
    const rlimit none{};
    setrlimit(RLIMIT_AS, &none);
    Workers workers(100);
    std::atomic<size_t> sum = 0;
    workers.Run(100, [&](size_t part) { sum += part; });
    _exit(sum == 99 * 100 / 2 ? 0 : 1);
  };
  EXPECT_EXIT(workWithoutRoomForStacks(), testing::ExitedWithCode(0), "");
}
#endif

}  // namespace
