// The runs of a binary image, particle by particle.
#pragma once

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

  // Keeps the first counts[i] runs of each particle. One that keeps none goes, and those behind it
  // move up.
  void Keep(std::span<const uint32_t> counts);

  // Calls body(begin, end) on all cores for ranges of particles that are about as much work each.
  // `costOfRun` is in the bytes of ParallelRows. Throws what the body throws.
  void InParallel(size_t costOfRun, FunctionRef<void(int32_t, int32_t)> body) const;

 private:
  LargeArray<PixelRun> runs_;
  LargeVector<uint32_t> starts_;  // one more than there are particles
};
