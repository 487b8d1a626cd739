// The particles of a binary image, or its gaps, as numbered runs.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "frame/regions/pixel_run.h"
#include "platform/services/images/images.h"
#include "platform/services/runtime/large_lists.h"

struct LabelledRun {
  int32_t begin, end;  // columns; `end` lies outside
  uint32_t label;
};

// Every pixel that is not 0 belongs to a particle. Particles are numbered from 1 in the raster
// order of their first pixels.
class LabelledRuns {
 public:
  enum Pixels { kObjects, kGaps };  // the gaps are what is 0

  // The image is grey; NaN is not 0. It needs no border, and may change or go afterwards.
  LabelledRuns(const GRImage_struct* image, bool eightConnected, Pixels labelled = kObjects);
  // Of the rows from the first run's, which is top(), to the last run's.
  LabelledRuns(PixelRuns runs, bool eightConnected);

  int32_t count() const { return count_; }
  int height() const { return int(rowStart_.size()) - 1; }
  int top() const { return top_; }
  // In raster order.
  std::span<const LabelledRun> all() const { return {runs_.get(), rowStart_.back()}; }
  // From left to right; `y` counts from top().
  std::span<const LabelledRun> row(int y) const {
    return {runs_.get() + rowStart_[y], runs_.get() + rowStart_[y + 1]};
  }

  // Writes all pixels of a grey image of the labelled size: 0 for the background and
  // min(numbers[label - 1], largest) for a particle, whose label stands in without `numbers`.
  void Paint(GRImage_struct* image, uint32_t largest, std::span<const uint32_t> numbers = {}) const;

 private:
  template <class Join>
  void ForContactsWithRowAbove(int y, int reach, const Join& join);
  void JoinWithRowAbove(int y, int reach);
  uint32_t NumberParticles(int beginRow, int endRow);
  void JoinBands(std::span<const uint32_t> found, int reach);

  LargeArray<LabelledRun> runs_;
  std::vector<uint32_t> rowStart_;  // one more than there are rows
  int32_t count_ = 0, top_ = 0;
};
