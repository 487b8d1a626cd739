// Attempts of unequal cost on all cores, with the outcome of making one after the other.
#pragma once

#include <atomic>
#include <mutex>
#include <vector>

#include "frame/parallel.h"

// The index of the first of `count` attempts that succeeds, or `count`. All before it are made, and
// maybe some after it. What an attempt throws is thrown only if none before it succeeds.
// attempt(workspace, i, first) returns whether it succeeds. It works in what make() returned for
// its thread, and may give up once `first` is less than `i`. `cost` is that of an attempt, as in
// ParallelRows.
template <class Make, class Attempt>
size_t FirstSuccess(size_t count, size_t cost, const Make& make, const Attempt& attempt) {
  if (count == 0) return 0;
  std::vector<Status> failures(count, kSuccess);
  std::atomic<size_t> next = 0, first = count;  // a failure also ends the search
  std::mutex mutex;
  const auto attemptInTurn = [&](size_t, size_t) {  // once on each thread
    auto workspace = make();
    for (size_t i; (i = next++) < first;) {
      bool ends = true;
      failures[i] = StatusOf([&] { ends = attempt(workspace, i, first); });
      if (!ends) continue;
      const std::lock_guard lock(mutex);
      first = std::min(first.load(), i);
    }
  };
  const size_t threads = IsWorthSpreading(int(count), cost) ? GetNumCores() : 1;
  ThrowIfError(ParallelFor(threads, attemptInTurn));
  if (first < count) ThrowIfError(failures[first]);
  return first;
}
