// Parallel loops. A worker behaves like the calling thread: it has its tag, its host run-time and
// its floating-point mode. A code thrown by the body stops the loop and reaches the caller.
// Results must not depend on where the range is cut.
#pragma once

#include <algorithm>
#include <cstddef>

#include "platform/function_ref.h"
#include "platform/kernels/kernel.h"
#include "platform/services/runtime/threads.h"

// Calls body(begin, end) on disjoint parts of [0, count), about `partsPerCore` for each core.
Status ParallelFor(size_t count, WorkClass workClass, FunctionRef<void(size_t, size_t)> body,
                   size_t partsPerCore = 1);

// A loop waits for its slowest core: one that is busy with something else, or got the dear part.
// More parts even that out, which repays their cost once a loop moves this much memory.
inline size_t PartsPerCore(size_t bytes) {
  return std::clamp<size_t>(bytes / (size_t{8} << 20), 1, 4);
}

// The same over rows, and a failure is thrown. `bytesPerRow` is the memory that a row moves, or a
// number that stands for as much time: little work stays on this thread, in one call.
template <class Body>
void ParallelRows(int rows, size_t bytesPerRow, const Body& body,
                  WorkClass workClass = WorkClass::kGeneral) {
  if (IsWorthSpreading(rows, bytesPerRow)) {
    const auto band = [&](size_t begin, size_t end) { body(int(begin), int(end)); };
    const bool setsUpMuch = workClass == WorkClass::kMatching;  // for each part
    const size_t parts = setsUpMuch ? 1 : PartsPerCore(rows * bytesPerRow);
    ThrowIfError(ParallelFor(rows, workClass, band, parts));
  } else if (rows > 0) {
    body(0, rows);
  }
}

// MapPixels on all cores.
template <class Out, class Rule, class... In>
void ParallelMapPixels(Plane<Out> out, Rule rule, Plane<In>... in) {
  ParallelRows(out.height, out.width * (sizeof(Out) + ... + sizeof(In)), [&](int begin, int end) {
    MapPixels(out.rows(begin, end), rule, in.rows(begin, end)...);
  });
}
