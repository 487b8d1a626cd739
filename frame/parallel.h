// Parallel loops. A worker behaves like the calling thread: it has its tag, its host run-time and
// its floating-point mode. A code thrown by the body stops the loop and reaches the caller.
// Results must not depend on where the range is cut.
#pragma once

#include <algorithm>
#include <cstddef>
#include <memory>
#include <mutex>
#include <type_traits>
#include <vector>

#include "platform/function_ref.h"
#include "platform/kernels/kernel.h"
#include "platform/services/runtime/kept_blocks.h"
#include "platform/services/runtime/threads.h"

// Calls body(begin, end) on disjoint parts of [0, count), about `partsPerCore` for each core.
Status ParallelFor(size_t count, FunctionRef<void(size_t, size_t)> body, size_t partsPerCore = 1);

// A loop waits for its slowest core: one that is busy with something else, or got the dear part.
// More parts even that out, which repays their cost once a loop moves this much memory.
inline constexpr size_t kMostPartsPerCore = 4;
inline size_t PartsPerCore(size_t bytes) {
  return std::clamp<size_t>(bytes / (size_t{8} << 20), 1, kMostPartsPerCore);
}
// The parts of matching are the most unequal, so it always gets the most of them.
enum class WorkClass { kGeneral, kMatching };

// The same over rows, and a failure is thrown. `bytesPerRow` is the memory that a row moves, or a
// number that stands for as much time: little work stays on this thread, in one call.
template <class Body>
void ParallelRows(int rows, size_t bytesPerRow, const Body& body,
                  WorkClass workClass = WorkClass::kGeneral) {
  if (IsWorthSpreading(rows, bytesPerRow)) {
    const auto band = [&](size_t begin, size_t end) { body(int(begin), int(end)); };
    const size_t parts =
        workClass == WorkClass::kMatching ? kMostPartsPerCore : PartsPerCore(rows * bytesPerRow);
    ThrowIfError(ParallelFor(rows, band, parts));
  } else if (rows > 0) {
    body(0, rows);
  }
}

// The same for a body that needs memory and reads nothing of what the loop writes. If there is none
// for so many parts at a time, all rows are done once more in one part.
template <class Body>
void ParallelRowsApart(int rows, size_t bytesPerRow, const Body& body) {
  const auto spread = [&] { ParallelRows(rows, bytesPerRow, body); };
  if (!IsWorthSpreading(rows, bytesPerRow)) return spread();
  RunWithSpareMemory(spread, [&] { body(0, rows); });
}

// The same as ParallelRows where a part needs much set up: body(workspace, begin, end) works in
// what make() returned or an earlier part has left. There are no more workspaces than threads at
// work.
template <class Make, class Body>
void ParallelRowsIn(const Make& make, int rows, size_t bytesPerRow, const Body& body,
                    WorkClass workClass = WorkClass::kGeneral) {
  using Workspace = std::invoke_result_t<Make>;
  std::mutex mutex;
  std::vector<std::unique_ptr<Workspace>> idle;
  const auto take = [&]() -> std::unique_ptr<Workspace> {
    const std::lock_guard lock(mutex);
    if (idle.empty()) return nullptr;
    auto workspace = std::move(idle.back());
    idle.pop_back();
    return workspace;
  };
  const auto part = [&](int begin, int end) {
    auto workspace = take();
    if (!workspace) workspace.reset(new Workspace(make()));
    body(*workspace, begin, end);
    const std::lock_guard lock(mutex);
    idle.push_back(std::move(workspace));
  };
  ParallelRows(rows, bytesPerRow, part, workClass);
}

// MapPixels on all cores.
template <class Out, class Rule, class... In>
void ParallelMapPixels(Plane<Out> out, Rule rule, Plane<In>... in) {
  ParallelRows(out.height, out.width * (sizeof(Out) + ... + sizeof(In)), [&](int begin, int end) {
    MapPixels(out.rows(begin, end), rule, in.rows(begin, end)...);
  });
}
