// The runs of a binary image, particle by particle.
#pragma once

#include <cstring>

#include "frame/regions/labelled_runs.h"
#include "frame/regions/pixel_run.h"
#include "platform/function_ref.h"
#include "platform/services/runtime/large_lists.h"

// Particles count from 0 in the raster order of their first pixels; each has at least one run.
class ParticleRuns {
 public:
  explicit ParticleRuns(const LabelledRuns& labelled);

  int32_t count() const { return int32_t(starts_.size() - 1); }
  PixelRuns operator[](int32_t particle) const {
    return {runs_.get() + starts_[particle], runs_.get() + starts_[particle + 1]};
  }
  std::span<PixelRun> operator[](int32_t particle) {
    return {runs_.get() + starts_[particle], runs_.get() + starts_[particle + 1]};
  }

  // Calls edit(particle, runs) for each in turn. It may change the runs, and returns how many of
  // them stay; with none the particle goes, and those behind it move up.
  template <class Edit>
  void Rewrite(const Edit& edit) {
    int32_t kept = 0;
    uint32_t used = 0, begin = 0, end = 0;  // runs that stay and lie side by side move at once
    const auto move = [&] {
      std::memmove(&runs_[used], &runs_[begin], (end - begin) * sizeof(PixelRun));
      used += end - begin;
    };
    for (int32_t particle = 0; particle < count(); ++particle) {
      const uint32_t first = starts_[particle];
      const size_t staying = edit(particle, (*this)[particle]);
      if (staying == 0) continue;
      if (first != end) {
        move();
        begin = first;
      }
      end = first + uint32_t(staying);
      starts_[kept++] = used + first - begin;
    }
    move();
    starts_[kept] = used;
    starts_.resize(size_t(kept) + 1);
  }

  // Calls body(begin, end) on all cores for ranges of particles that are about as much work each.
  // `costOfRun` is in the bytes of ParallelRows. Throws what the body throws.
  void InParallel(size_t costOfRun, FunctionRef<void(int32_t, int32_t)> body) const;

 private:
  LargeArray<PixelRun> runs_;
  LargeVector<uint32_t> starts_;  // one more than there are particles
};
