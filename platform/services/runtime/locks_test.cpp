/*
 * Exercises the lock registry with small counters that register themselves for their lifetime and
 * count how often a write on them ended. The test's own thread usually takes holds first, then
 * starts others that lock and unlock in one go, and judges from their futures whether they were
 * granted, refused or kept waiting. The last test lets many threads lock overlapping lists and
 * looks for lost updates.
 */
#include "platform/services/runtime/locks.h"

#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <barrier>
#include <future>
#include <random>
#include <thread>
#include <vector>

namespace {

using namespace std::chrono_literals;
using enum Access;

Status CounterKind() { return kNotAnOcrSession; }
Status OtherKind() { return kNotAStereoSession; }

struct Counter {
  explicit Counter(bool scratch = false) {
    // Runs while the write hold is still in place, so a plain int is enough.
    const auto afterWrite = [](void* self, Status) { ++static_cast<Counter*>(self)->writesEnded; };
    ThrowIfError(RegisterLockable(this, {CounterKind, scratch, afterWrite}));
  }
  // The result is ignored, as a test may have unregistered the object already.
  ~Counter() { UnregisterLockable(this, CounterKind); }

  LockObjectEntry For(Access access) const { return {this, access, CounterKind}; }

  int value = 0, writesEnded = 0;
};

using List = std::vector<LockObjectEntry>;
Status Lock(const List& list) { return LockObjects(list.data(), list.size()); }
void Unlock(const List& list) { ThrowIfError(UnlockObjects(list.data(), list.size())); }

Status LockAndUnlock(const List& list) {
  const Status status = Lock(list);
  if (status == kSuccess) Unlock(list);
  return status;
}

// Holds belong to a thread, so the same one has to lock and unlock. The objects in the list must
// outlive the future.
std::future<Status> FromAnotherThread(List list) {
  return std::async(std::launch::async, LockAndUnlock, list);
}

// Not finished after 30 ms counts as waiting.
bool IsWaiting(const auto& future) { return future.wait_for(30ms) == std::future_status::timeout; }

TEST(LockThreads, RefusesWhatIsNotRegisteredAndThenHoldsNothing) {
  const Counter a;
  for (const uintptr_t wild : {uintptr_t{8}, UINTPTR_MAX}) {
    const auto* pointer = reinterpret_cast<const void*>(wild);
    EXPECT_FALSE(IsLockable(pointer, CounterKind));
    // The valid first entry must not stay locked when the second is refused.
    EXPECT_EQ(Lock({a.For(kWrite), {pointer, kRead, OtherKind}}), kNotAStereoSession);
  }
  EXPECT_EQ(Lock({{&a, kRead, OtherKind}}), kNotAStereoSession);
  const LockObjectEntry notAnImage = a.For(kRead);
  EXPECT_EQ(LockImages(&notAnImage, 1), kNotAnImage);
  EXPECT_FALSE(UnregisterLockable(&a, OtherKind));
  // A hold left over from the refused lists would keep this thread waiting. The null entry is
  // skipped.
  EXPECT_EQ(FromAnotherThread({a.For(kWrite), {nullptr, kWrite}}).get(), kSuccess);
}

TEST(LockThreads, ReadersShareAndAWriterWaitsForTheLastHold) {
  const Counter a, scratch(/*scratch=*/true);
  ASSERT_EQ(Lock({a.For(kRead), a.For(kRead), scratch.For(kWrite)}), kSuccess);
  EXPECT_EQ(FromAnotherThread({a.For(kRead), scratch.For(kWrite)}).get(), kSuccess);
  auto writer = FromAnotherThread({a.For(kWrite)});
  // Two read holds were granted, one per entry, so one is left and still blocks the writer.
  Unlock({a.For(kRead)});
  EXPECT_TRUE(IsWaiting(writer));
  EXPECT_EQ(LockAndUnlock({a.For(kWrite)}), kSuccess) << "a holder passes those who wait for it";
  Unlock({a.For(kRead)});
  EXPECT_EQ(writer.get(), kSuccess);
  // Nothing is held on a scratch object, so no write on it can end.
  EXPECT_EQ(scratch.writesEnded, 0);
}

TEST(LockThreads, OnlyTheOutermostWriteHoldEndsTheWrite) {
  const Counter a;
  const List outer = {a.For(kRead), a.For(kWrite), a.For(kWrite)};
  ASSERT_EQ(Lock(outer), kSuccess);
  // This makes three write holds and then two again. The callback runs when the last one is
  // dropped, so the count stays 0 until the outer list is unlocked.
  EXPECT_EQ(LockAndUnlock({a.For(kWrite)}), kSuccess);
  EXPECT_EQ(a.writesEnded, 0);
  Unlock(outer);
  EXPECT_EQ(LockAndUnlock({a.For(kRead)}), kSuccess);
  EXPECT_EQ(a.writesEnded, 1);
}

TEST(LockThreads, NewReadersQueueBehindAWaitingWriter) {
  const Counter a;
  ASSERT_EQ(Lock({a.For(kRead)}), kSuccess);
  auto writer = FromAnotherThread({a.For(kWrite)});
  std::future<Status> reader;
  bool queued = false;  // as soon as the writer's thread has come as far as asking
  for (int attempt = 0; attempt < 10000 && !queued; ++attempt) {
    // A reader that comes before the writer has queued is granted at once, and the next attempt
    // starts another. The first one that has to wait stays in the future and ends the loop.
    queued = IsWaiting(reader = FromAnotherThread({a.For(kRead)}));
  }
  EXPECT_TRUE(queued);
  Unlock({a.For(kRead)});
  EXPECT_EQ(writer.get(), kSuccess);
  EXPECT_EQ(reader.get(), kSuccess);
}

TEST(LockThreads, ExactlyOneRequestOfADeadlockFails) {
  const Counter objects[3];
  // Each thread reads one of the first `ring` objects and then asks to write the next one.
  for (const auto [threads, ring] : {std::array{2, 1}, {2, 2}, {3, 3}}) {
    // Without it a thread could finish before the next one holds anything, and no cycle would
    // form.
    std::barrier allHold(threads);
    std::atomic<int> failures = 0;
    std::vector<std::jthread> all;
    for (int i = 0; i < threads; ++i) {
      all.emplace_back([&, i, ring = ring] {
        ThrowIfError(Lock({objects[i % ring].For(kRead)}));
        allHold.arrive_and_wait();
        // With one object, both threads read it and ask to write it. With three, thread 2 reads
        // object 2 and asks for object 0. The request that is refused lets its thread drop its
        // read hold, which frees the others.
        failures += LockAndUnlock({objects[(i + 1) % ring].For(kWrite)}) == kGeneralFailure;
        Unlock({objects[i % ring].For(kRead)});
      });
    }
    // Joins the threads, so the count is final.
    all.clear();
    EXPECT_EQ(failures, 1) << threads << " threads, " << ring << " objects";
  }
}

TEST(LockThreads, DisposalWaitsForOthersAndFailsThoseWhoWait) {
  const Counter a, b;
  ASSERT_EQ(Lock({a.For(kRead), b.For(kWrite)}), kSuccess);
  auto disposal = std::async(std::launch::async, UnregisterLockable, &a, CounterKind);
  auto reader = FromAnotherThread({b.For(kRead)});
  EXPECT_TRUE(IsWaiting(disposal));
  // This thread's own write hold does not block the disposal and is dropped by it.
  EXPECT_TRUE(UnregisterLockable(&b, CounterKind));
  EXPECT_EQ(reader.get(), CounterKind());
  // The entry for b is passed over, as b is no longer registered. Dropping the read hold on a lets
  // the other disposal go on.
  Unlock({a.For(kRead), b.For(kWrite)});
  EXPECT_TRUE(disposal.get());
  EXPECT_FALSE(UnregisterLockable(&a, CounterKind));
}

TEST(LockThreads, CrossedListsOfManyThreadsExcludeEachOther) {
  constexpr int kThreads = 12, kRounds = 500;
  Counter objects[4];
  std::vector<std::jthread> threads;
  for (int seed = 0; seed < kThreads; ++seed) {
    threads.emplace_back([&, seed] {
      std::mt19937 random(seed);
      for (int round = 0; round < kRounds; ++round) {
        // Both may be the same object, which a list may name twice. The third is registered and
        // disposed of in each round, while other threads use the registry.
        Counter &from = objects[random() % 4], &to = objects[random() % 4], own;
        const List list = {from.For(kRead), to.For(kWrite), own.For(kWrite)};
        // Each thread asks while it holds nothing, and lists are granted whole, so crossed orders
        // cannot deadlock.
        ASSERT_EQ(Lock(list), kSuccess);
        const int read = from.value, old = to.value;
        if (round % 64 == 0) std::this_thread::yield();
        EXPECT_EQ(from.value, read);
        to.value = old + 1;
        Unlock(list);
      }
    });
  }
  threads.clear();
  int sum = 0;
  for (const Counter& object : objects) {
    sum += object.value;
    EXPECT_EQ(object.writesEnded, object.value);
  }
  // 12 threads with 500 rounds make 6000 increments; two writers at once could lose some.
  EXPECT_EQ(sum, kThreads * kRounds);
}

}  // namespace
