#include "platform/host/system.h"

#include <gtest/gtest.h>

#include <thread>

TEST(SystemThreads, EachThreadHasItsOwnRandomSequence) {
  CSrand(417);
  std::jthread([] {
    for (const int expected : {41, 18467, 6334, 26500}) EXPECT_EQ(CRand(), expected);
  }).join();
  EXPECT_EQ(CRand(), 1400);
}

TEST(System, ANumberEndsWhereItsTextStopsBeingOne) {
  EXPECT_EQ(CAtof(" -1.5e1,5"), -15);
  EXPECT_EQ(CAtof("x1"), 0);
}
