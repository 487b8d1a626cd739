// Attempts of unequal cost on all cores, with the outcome of making one after the other.
#pragma once

#include <atomic>

#include "frame/parallel.h"

// The index of the first of `count` attempts that succeeds, or `count`. All before it are made, and
// maybe some after it. attempt(workspace, i, first) works in what make() returned for its thread;
// it may give up once `first` is less than `i`. `cost` is that of an attempt, as in ParallelRows.
template <class Make, class Attempt>
size_t FirstSuccess(size_t count, size_t cost, const Make& make, const Attempt& attempt) {
  if (count == 0) return 0;
  std::atomic<size_t> next = 0, first = count;
  const auto work = [&](size_t, size_t) {
    auto workspace = make();
    for (size_t i; (i = next++) < first;) {
      if (!attempt(workspace, i, first)) continue;
      for (size_t known = first; i < known && !first.compare_exchange_weak(known, i);) {
      }
    }
  };
  const size_t threads = IsWorthSpreading(int(count), cost) ? GetNumCores() : 1;
  ThrowIfError(ParallelFor(threads, WorkClass::kGeneral, work));
  return first;
}
