/*
 * Checks that loops cover their range, report what a part throws and lend the caller's state to
 * the workers for the length of a part. Sleeps inside parts give other threads time to join in.
 * ParallelFor installs the caller's state, whereas RunOnCores is called directly where a worker's
 * own state or its scheduling is looked at.
 */
#include "frame/parallel.h"

#include <gmock/gmock.h>
#include <pthread.h>

#include <atomic>
#include <cfenv>
#include <future>
#include <thread>

#include "frame/calls/export.h"
#include "platform/host/runtime_module.h"
#include "testing/checks.h"

namespace {

using namespace std::chrono_literals;

// Parts that last long enough for workers to take some.
Status RunSlowParts(FunctionRef<void()> body) {
  // The body runs once for each part, not for each item: with 4 cores a part has 63 / 4 + 1 = 16
  // items, which makes 4 calls.
  return ParallelFor(64, [&](size_t, size_t) {
    std::this_thread::sleep_for(3ms);
    body();
  });
}

TEST(ParallelThreads, EveryItemIsVisitedOnce) {
  for (const uint32_t cores : {1, 3, 0}) {
    const ScopedCores scope(cores);
    for (const size_t count : {0, 1, 2, 7, 1001}) {
      std::vector<int> visits(count);
      std::atomic<size_t> parts = 0;
      const auto body = [&](size_t begin, size_t end) {
        for (size_t item = begin; item < end; ++item) ++visits[item];
        ++parts;
      };
      ASSERT_EQ(ParallelFor(count, body), kSuccess);
      EXPECT_THAT(visits, testing::Each(1));
      // For 7 items on 3 cores a part has 6 / 3 + 1 = 3 items, so the parts are 3, 3 and 1.
      EXPECT_LE(parts, std::min<size_t>(count, GetNumCores()));
    }
  }
}

TEST(ParallelThreads, WhatAPartThrowsIsTheResult) {
  const auto failLast = [](size_t, size_t end) { ThrowUnless(end < 100, kNoPixels); };
  EXPECT_EQ(ParallelFor(100, failLast), kNoPixels);
  EXPECT_EQ(RunSlowParts([] { throw std::bad_alloc(); }), kOutOfMemory);
  EXPECT_THROW(ParallelRows(100, 1 << 20, failLast), Status);
}

TEST(ParallelThreads, WorkersActAsTheCallerAndThenAsThemselves) {
  int module;
  pthread_key_t key;
  pthread_key_create(&key, nullptr);
  // The value belongs to this thread alone, so a worker finds it only if the loop passes it on.
  pthread_setspecific(key, &module);
  StoreGWRTTLSIndex(key);
  SetThreadCore(ThreadTag::kHost);
  std::fesetround(FE_TOWARDZERO);
  const auto third = [] {
    // Volatile keeps the division at run time, under the current rounding mode: to nearest it
    // would end in 6, not 4.
    const volatile float one = 1;
    return one / 3;
  };
  const Status status = RunSlowParts([&] {
    EXPECT_EQ(GetThreadCore(), ThreadTag::kHost);
    EXPECT_EQ(FindGWRuntimeModule(), &module);
    EXPECT_EQ(third(), 0x1.555554p-2f);
  });
  EXPECT_EQ(status, kSuccess);
  RunOnCores(16, 1, [&](size_t, size_t) { EXPECT_EQ(third(), 0x1.555554p-2f); });
  std::fesetround(FE_TONEAREST);
  SetThreadCore(ThreadTag::kC);
  StoreGWRTTLSIndex(kNoTLSIndex);
  pthread_key_delete(key);

  RunOnCores(16, 1, [&](size_t, size_t) {
    std::this_thread::sleep_for(1ms);
    EXPECT_EQ(GetThreadCore(), ThreadTag::kC);
    EXPECT_EQ(GetGWRTThreadModule(), nullptr);
  });
}

TEST(ParallelThreads, WorkersMayLockWhatTheCallerHolds) {
  const TestImage image;
  // Held until the loop is over, so the workers get the lock only by acting as the same lock
  // owner.
  const ScopedImageObjectLock held(image, Access::kWrite);
  EXPECT_EQ(RunSlowParts([&] { const ScopedImageObjectLock again(image); }), kSuccess);
}

// Such a part would pass the locks of the one that it interrupts.
TEST(ParallelThreads, APartThatWaitsTakesUpNoOther) {
  static thread_local bool insidePart = false;
  RunOnCores(100, 1, [](size_t, size_t) {
    EXPECT_FALSE(std::exchange(insidePart, true));
    // The unequal sleeps make a thread that is done with the short part wait for the long one,
    // when it might take up another outer part.
    RunOnCores(2, 1, [](size_t part, size_t) { std::this_thread::sleep_for(part ? 3ms : 1ms); });
    insidePart = false;
  });
}

TEST(ParallelThreads, TheNumberOfCoresChangesOnlyBetweenLoops) {
  const uint32_t all = GetNumCores();
  if (all == 1) GTEST_SKIP() << "there is one core";
  const auto elsewhere = [](auto function) { return std::async(std::launch::async, function); };
  // Declared outside the block because the future of std::async waits in its destructor: laterLoop
  // ends only after ended is set, which happens below the block.
  std::future<uint32_t> change;
  std::promise<void> begun, ended;
  std::future<void> laterLoop;
  {
    const CoreCountHold hold = LockNumCoresForDuration();
    change = elsewhere([] { return SetNumCores(1); });
    while (elsewhere([] { return GetNumCores(); }).get() == all) std::this_thread::yield();
    laterLoop = elsewhere([&] {
      const CoreCountHold later = LockNumCoresForDuration();
      EXPECT_EQ(GetNumCores(), 1u);
      begun.set_value();
      ended.get_future().wait();
    });
    begun.get_future().wait();
    EXPECT_EQ(RunSlowParts([] { EXPECT_EQ(SetNumCores(1), 0u); }), kSuccess);
    EXPECT_EQ(RunSlowParts([=] { EXPECT_EQ(GetNumCores(), all); }), kSuccess);
    EXPECT_EQ(change.wait_for(0s), std::future_status::timeout);
  }
  // The later loop still holds its count here, so the change may wait only for holds that are
  // older than itself.
  EXPECT_EQ(change.wait_for(10s), std::future_status::ready) << "it waits for the later loop";
  ended.set_value();
  EXPECT_EQ(change.get(), 1u);
  EXPECT_EQ(SetNumCores(UINT32_MAX), all);
}

}  // namespace
