/*
 * Sorts the runs of all particles into one array by counting, so that particle i owns the runs
 * from starts_[i] up to starts_[i + 1]. Keep shortens particles in place, and InParallel cuts the
 * particles into ranges by their number of runs.
 */
#include "frame/regions/particle_runs.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "frame/parallel.h"

ParticleRuns::ParticleRuns(const LabelledRuns& labelled) : starts_(size_t(labelled.count()) + 2) {
  // Labels count from 1 and go in one place further on, so that the sums make starts_[label] the
  // first slot of that label. Labels 1, 2, 1 give 0, 0, 2, 3; filling makes that 0, 2, 3, 3, and
  // the last entry goes.
  for (const LabelledRun& run : labelled.all()) ++starts_[size_t{run.label} + 1];
  std::partial_sum(starts_.begin(), starts_.end(), starts_.begin());
  runs_ = NewLargeArray<PixelRun>(starts_.back());
  for (int row = 0; row < labelled.height(); ++row) {
    const int y = labelled.top() + row;
    for (const auto [begin, end, label] : labelled.row(row))
      runs_[starts_[label]++] = {begin, end, y};
  }
  starts_.pop_back();  // filling has moved each start on to that of the next particle
}

void ParticleRuns::Keep(std::span<const uint32_t> counts) {
  int32_t kept = 0;
  uint32_t used = 0, begin = 0, end = 0;  // runs that stay and lie side by side move at once
  const auto move = [&] {
    // Source and target may overlap.
    std::memmove(&runs_[used], &runs_[begin], (end - begin) * sizeof(PixelRun));
    used += end - begin;
  };
  for (int32_t particle = 0; particle < count(); ++particle) {
    if (counts[particle] == 0) continue;
    const uint32_t first = starts_[particle];
    // A gap ends the block. With 3 and 2 runs and counts of 2 and 2, runs 0 to 1 move before run 3
    // opens the next block.
    if (first != end) {
      move();
      begin = first;
    }
    end = first + counts[particle];
    // Never overtakes the entry read above, as kept <= particle.
    starts_[kept++] = used + first - begin;
  }
  move();
  starts_[kept] = used;
  starts_.resize(size_t(kept) + 1);
}

void ParticleRuns::InParallel(size_t costOfRun, FunctionRef<void(int32_t, int32_t)> body) const {
  constexpr size_t kRunsOfOverhead = 4;  // of each particle
  // The address of a start gives its index, hence the reference.
  const auto workBefore = [&](const uint32_t& start) {
    return start + kRunsOfOverhead * size_t(&start - starts_.data());
  };
  // Neighbouring ranges round their common cut alike, so no particle is lost or done twice.
  const auto particleAt = [&](size_t work) {
    return int32_t(std::ranges::lower_bound(starts_, work, {}, workBefore) - starts_.begin());
  };
  const size_t work = workBefore(starts_.back());
  if (!IsWorthSpreading(count(), work * costOfRun / std::max(count(), 1))) return body(0, count());
  ThrowIfError(ParallelFor(
      work, [&](size_t begin, size_t end) { body(particleAt(begin), particleAt(end)); },
      PartsPerCore(work * costOfRun)));
}
