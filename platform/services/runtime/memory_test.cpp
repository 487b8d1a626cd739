/*
 * Checks the size limits, the life of a registration, and both under several threads. The threaded
 * tests rely on addresses being reused: a registration that outlives its block, or a block with
 * two owners, shows up as a wrong count.
 */
#include "platform/services/runtime/memory.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <span>
#include <thread>
#include <vector>

#include "platform/services/runtime/arrays.h"

namespace {

Status CountDisposal(void* block, void* counter) {
  ++*static_cast<std::atomic<int>*>(counter);
  return DisposeMemory(block);
}

TEST(Memory, ARefusedSizeLeavesNullOrTheOldBlock) {
  // Not null at first, so the check below proves that the failed call wrote null.
  void* block = this;
  EXPECT_EQ(AllocateMemory(&block, UINT64_MAX), kOutOfMemory);
  EXPECT_EQ(block, nullptr);
  ASSERT_EQ(AllocateMemory(&block, 0), kSuccess);
  ASSERT_NE(block, nullptr);
  const void* old = block;
  EXPECT_EQ(ReallocateMemory(&block, UINT64_MAX), kOutOfMemory);
  EXPECT_EQ(block, old);
  EXPECT_EQ(DisposeObject(block), kSuccess);
  EXPECT_EQ(DisposeObject(nullptr), kSuccess);
}

// The registered context is null, so CountDisposal would crash if DisposeArray1D ran it instead of
// dropping it.
TEST(Memory, AnArrayThatIsFreedDirectlyLosesItsProcedure) {
  Array1D* array;
  ASSERT_EQ(NewArray1D(&array), kSuccess);
  ASSERT_EQ(RegisterDisposeProc(array, nullptr, CountDisposal), kSuccess);
  EXPECT_EQ(FindDisposeProc(array), &CountDisposal);
  EXPECT_EQ(DisposeArray1D(array), kSuccess);
  EXPECT_EQ(FindDisposeProc(array), nullptr);
}

TEST(MemoryThreads, EachProcedureRunsOnceAndOnlyForItsBlock) {
  std::atomic<int> disposals = 0;
  std::vector<std::jthread> threads(8);
  for (std::jthread& thread : threads) {
    thread = std::jthread([&] {
      for (int i = 0; i < 2000; ++i) {
        void* block;
        ASSERT_EQ(AllocateMemory(&block, 16), kSuccess);
        // Only odd rounds register. An even round that gets the same address must find no
        // procedure, or the total grows too large.
        if (i % 2) ThrowIfError(RegisterDisposeProc(block, &disposals, CountDisposal));
        ASSERT_EQ(DisposeObject(block), kSuccess);
      }
    });
  }
  // Destroying a jthread joins it, so the count is final: 8 threads with 1000 odd rounds each.
  threads.clear();
  EXPECT_EQ(disposals, 8 * 1000);
}

// Large blocks are kept and handed on.
TEST(MemoryThreads, ALargeBlockHasOneOwnerAndRoomForAllThatWasAskedFor) {
  std::vector<std::jthread> threads(4);
  for (size_t id = 0; id < threads.size(); ++id) {
    threads[id] = std::jthread([id] {
      for (size_t round = 0; round < 200; ++round) {
        std::vector<std::span<size_t>> blocks;
        for (size_t i = 1; i <= 4; ++i) {
          // The sizes change with each round, from 16000 to 72000 elements, so a block that is
          // handed on often meets a different request. Too small a block would be overrun by the
          // fill.
          const size_t count = 16000 * i + 1000 * ((round + id) % 9);
          void* block;
          ASSERT_EQ(AllocateMemory(&block, count * sizeof(size_t)), kSuccess);
          blocks.emplace_back(static_cast<size_t*>(block), count);
          std::ranges::fill(blocks.back(), id);
        }
        for (const std::span<size_t> block : blocks) {
          // Each thread writes its own id, so a block shared with another thread would contain
          // foreign values.
          EXPECT_EQ(std::ranges::count(block, id), std::ssize(block));
          ASSERT_EQ(DisposeMemory(block.data()), kSuccess);
        }
      }
    });
  }
}

}  // namespace
