// Tries the ways to sample a located symbol, and keeps the one whose decode corrects least.
#pragma once

#include <optional>

#include "codes/matrix/sampling/cell_sampler.h"
#include "platform/function_ref.h"

// ovra/code_sampling.h describes these.
struct SamplingOptions {
  int32_t cellSampleSize = OVRA_CODE_AUTO;
  int32_t demodulationMode = OVRA_CODE_AUTO;
  int32_t cellFilterMode = OVRA_CODE_AUTO;

  // Throws the code of the first that is invalid: demodulation, sample size, filter.
  void Check() const;
};

struct SamplingTask {
  const GRImage_struct* image;
  SymbolCorners corners;
  int rows, columns;
  int32_t polarity;   // 0: the finder patterns are dark
  int finderModules;  // taken to be on whatever the data; thresholds leave so many out
  SamplingOptions options;
  // For a Data Matrix, the strength of its outline. Its clock tracks are then measured too.
  std::optional<uint32_t> dataMatrixContrast{};
  bool sharpen = false;
  bool stopAtFirstDecode = false;
};

struct BestSampling {
  SamplingOptions options;  // the task's, with what decoded in place of the automatic ones
  uint32_t errors;
  std::optional<CellBoundaries> measured;  // if the cells were not uniform
};

// `decode` returns how many errors it corrected, or nothing; it never gets the same modules twice.
// `keep` is called right after each decode that is the best so far. A decode without errors ends
// the trials. Failures are thrown.
std::optional<BestSampling> RunSamplingTrials(
    const SamplingTask& task, SymbolSamplingImages& images,
    FunctionRef<std::optional<uint32_t>(const ModuleGrid&)> decode, FunctionRef<void()> keep);

// The filters that a `cellFilterMode` stands for, from the first to the last.
std::pair<int, int> CellFiltersToTry(int32_t cellFilterMode);
