// Row loops of the services themselves. Library code uses frame/parallel.h, and only CopyRows here.
#pragma once

#include <atomic>
#include <cstring>

#include "platform/kernels/kernel.h"
#include "platform/services/runtime/kept_blocks.h"
#include "platform/services/runtime/threads.h"

// Calls body(begin, end) on bands of rows, on all cores when that pays.
template <class Body>
void SpreadRows(int rows, size_t bytesPerRow, const Body& body) {
  if (IsWorthSpreading(rows, bytesPerRow)) {
    std::atomic<Status> failure = kSuccess;
    RunOnCores(rows, rows / GetNumCores() + 1, [&](size_t begin, size_t end) {
      const Status status = StatusOf([&] { body(int(begin), int(end)); });
      if (status != kSuccess) failure.store(status);
    });
    ThrowIfError(failure);
  } else if (rows > 0 && bytesPerRow > 0) {
    body(0, rows);
  }
}

// The same for a body that needs memory and reads nothing of what the loop writes. If there is none
// for so many bands at a time, all rows are done once more as one.
template <class Body>
void SpreadRowsApart(int rows, size_t bytesPerRow, const Body& body) {
  const auto spread = [&] { SpreadRows(rows, bytesPerRow, body); };
  if (!IsWorthSpreading(rows, bytesPerRow)) return spread();
  RunWithSpareMemory(spread, [&] { body(0, rows); });
}

template <class Out, class Rule, class... In>
void SpreadPixels(Plane<Out> out, Rule rule, Plane<In>... in) {
  SpreadRows(out.height, out.width * (sizeof(Out) + ... + sizeof(In)), [&](int begin, int end) {
    MapPixels(out.rows(begin, end), rule, in.rows(begin, end)...);
  });
}

// Over the size of `out`. The planes must not overlap.
template <class T>
void CopyRows(Plane<const std::type_identity_t<T>> in, Plane<T> out) {
  const size_t rowBytes = out.width * sizeof(T);
  SpreadRows(out.height, 2 * rowBytes, [&](int begin, int end) {
    for (int y = begin; y < end; ++y) std::memcpy(out.row(y), in.row(y), rowBytes);
  });
}
