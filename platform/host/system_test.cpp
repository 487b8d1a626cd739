/*
 * Checks that a new thread starts the sequence anew, whatever its creator has drawn.
 */
#include "platform/host/system.h"

#include <gtest/gtest.h>

#include <thread>

TEST(SystemThreads, EachThreadHasItsOwnRandomSequence) {
  CRand();
  std::jthread([] {
    for (const int expected : {41, 18467, 6334, 26500}) EXPECT_EQ(CRand(), expected);
  }).join();
}
