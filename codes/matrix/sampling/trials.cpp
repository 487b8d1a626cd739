/*
 * Searches the combinations of sample size, cell grid, cell filter and demodulation for the one
 * that decodes with the fewest corrected errors. RunSamplingTrials takes a Trials object through
 * the sizes, and each size resamples the symbol into the shared images. Every sampling then
 * overwrites the cells and modules there, and TryModules hands modules not seen before to
 * `decode`. A strictly better result replaces `best` and is reported through `keep` before the
 * next sampling begins.
 */
#include "codes/matrix/sampling/trials.h"

#include "codes/matrix/sampling/classification.h"
#include "codes/matrix/sampling/clock_tracks.h"
#include "filters/window/convolution.h"
#include "platform/services/images/convert.h"

namespace {

// Only `levels` receives the sharpened pixels. `images.work` stays as it was, which is why
// Resample hands `grey` itself to the search for clock tracks.
void SharpenLevels(SymbolSamplingImages& images, const AutoGRImage& grey) {
  const ConvolutionKernel kernel{3, 3, {-1, -1, -1, -1, 10, -1, -1, -1, -1}};
  ThrowIfError(ConvertPixels(images.work, grey));
  ThrowIfError(ConvolveImpl(grey, nullptr, grey, kernel, /*divisor=*/0, BorderMethod::kCopy,
                            /*rounding=*/0));
  images.levels.Load(grey);
}

// `best` and `tried_` last over all sample sizes, while `size_` and `grids_` belong to the latest
// Resample. The task and the images are held by reference and must outlive the object.
class Trials {
 public:
  using Decode = FunctionRef<std::optional<uint32_t>(const ModuleGrid&)>;

  Trials(const SamplingTask& task, SymbolSamplingImages& images, Decode decode,
         FunctionRef<void()> keep)
      : task_(task), images_(images), decode_(decode), keep_(keep) {}

  void TrySampleSize(int size) {
    Resample(size);
    const int32_t mode = task_.options.demodulationMode;
    bool improved = false;
    if (mode != OVRA_DEMODULATE_LOCAL_CONTRAST && mode != OVRA_DEMODULATE_COMBINED)
      improved = TryHistogram();
    // The histogram alone ends here whatever it found, and "all" goes on only if it brought
    // nothing better. The automatic mode goes on even after an improvement, unless IsDone.
    if (mode == OVRA_DEMODULATE_HISTOGRAM || (mode == OVRA_DEMODULATE_ALL && improved)) return;
    if (!IsDone()) TryNeighbourhoods();
  }

  // No decode can beat one without errors, as TryModules asks for strictly fewer.
  bool IsDone() const { return best && (best->errors == 0 || task_.stopAtFirstDecode); }

  std::optional<BestSampling> best;

 private:
  // How the cells were filled.
  struct Sampling {
    int filter;
    size_t grid;  // into `grids_`
    bool isMeasured() const { return grid > 0; }
  };

  void Resample(int size) {
    size_ = size;
    ResampleSymbolRegion(task_.corners, task_.image, images_, size * task_.rows,
                         size * task_.columns);
    std::optional<AutoGRImage> sharpened;
    if (task_.sharpen) {
      // Levels that span more than 255 do not fit 8 bits.
      const bool deep = images_.levels.span > kHighest<uint8_t>;
      SharpenLevels(images_, sharpened.emplace(deep ? OVRA_IMAGE_I16 : OVRA_IMAGE_U8, 0, 0, 1));
    }
    grids_.clear();
    // The uniform grid must come first, since Sampling takes any index above 0 for a measured one.
    // The samplers are made after the sharpening, which loads `levels` anew.
    grids_.emplace_back(images_.levels, CellBoundaries::Uniform(task_.rows, task_.columns, size));
    if (!task_.dataMatrixContrast) return;
    if (auto measured =
            FindClockTrackEdges(sharpened ? *sharpened : images_.work, *task_.dataMatrixContrast,
                                size, task_.rows, task_.columns)) {
      grids_.emplace_back(images_.levels, std::move(*measured));
    }
  }

  // Fills the cells by each filter on each grid, for as long as attempt(sampling, mean level)
  // returns true.
  void ForEachSampling(FunctionRef<bool(Sampling, int32_t)> attempt) {
    const auto [first, last] = CellFiltersToTry(task_.options.cellFilterMode);
    for (int filter = first; filter <= last; ++filter) {
      for (size_t grid = 0; grid < grids_.size(); ++grid) {
        // At size 1 the uniform grid is thus sampled once, but the measured grid with every
        // filter.
        if (size_ == 1 && grid == 0 && filter != first) continue;  // one pixel has one value
        const int32_t mean = grids_[grid].SampleCellGrid(filter, images_.cells);
        // The attempt runs before IsDone is asked, so a decode that ends the trials also ends this
        // loop.
        if (!attempt({filter, grid}, mean) || IsDone()) return;
      }
    }
  }

  int32_t ThresholdOf(const LevelGrid& levels, int pixelsPerModule, bool measured) const {
    // The finder modules are counted in the units of `levels`: 40 modules at 3 pixels a side are
    // 40 * 9 = 360 pixels, but 40 cells.
    const CellThreshold estimate =
        EstimateCellThreshold(levels, task_.finderModules * pixelsPerModule, task_.polarity);
    // On a measured grid with dark finders the threshold moves halfway to the low level: 120 with
    // a low of 60 becomes 90.
    return measured && task_.polarity == 0 ? (estimate.threshold + estimate.low) / 2
                                           : estimate.threshold;
  }

  // This and TryModules return whether there is a new best.
  bool TryHistogram() {
    bool improved = false;
    ForEachSampling([&](Sampling sampling, int32_t) {
      const int32_t threshold =
          ThresholdOf(images_.cells, /*pixelsPerModule=*/1, sampling.isMeasured());
      ThresholdCellGrid(images_.cells, threshold, task_.polarity, images_.modules);
      // This precedes TryModules, so that what it changes is part of what is compared and decoded.
      if (task_.dataMatrixContrast) ImposeDataMatrixBorder(images_.modules);
      improved |= TryModules(OVRA_DEMODULATE_HISTOGRAM, sampling);
      return true;
    });
    return improved;
  }

  void TryNeighbourhoods() {
    const int32_t mode = task_.options.demodulationMode;
    const bool searching = mode == OVRA_CODE_AUTO || task_.options.cellFilterMode == OVRA_CODE_AUTO;
    // One threshold from the resampled pixels serves all samplings here, whereas TryHistogram
    // estimates one from the cells of each.
    const int32_t threshold = ThresholdOf(images_.levels, size_ * size_, grids_.size() > 1);
    ForEachSampling([&](Sampling sampling, int32_t mean) {
      const auto attempt = [&](int32_t method, int32_t level) {
        PrepareSymbolImage(images_.cells, level, task_.polarity, /*band=*/0, mean, images_.modules);
        return TryModules(method, sampling);
      };
      bool improved = false;
      if (mode != OVRA_DEMODULATE_COMBINED) improved = attempt(OVRA_DEMODULATE_LOCAL_CONTRAST, -1);
      if (mode != OVRA_DEMODULATE_LOCAL_CONTRAST && !IsDone())
        improved |= attempt(OVRA_DEMODULATE_COMBINED, threshold);
      // With an automatic mode or filter, all samplings compete. Otherwise the first improvement
      // ends the loop, even when several filters were asked for.
      return searching || !improved;
    });
  }

  bool TryModules(int32_t method, Sampling sampling) {
    // The list is not cleared between sizes, and modules that failed to decode stay on it, so a
    // repeat at another size costs only this comparison.
    if (std::ranges::find(tried_, images_.modules) != tried_.end()) return false;
    const std::optional<uint32_t> errors = decode_(tried_.emplace_back(images_.modules));
    // On a tie the earlier sampling stays.
    if (!errors || (best && *errors >= best->errors)) return false;
    // Only an automatic option gives way to what was used; a request for all filters or all modes
    // is reported back unchanged.
    const auto settled = [](int32_t asked, int32_t used) {
      return asked == OVRA_CODE_AUTO ? used : asked;
    };
    best = {
        {size_, settled(task_.options.demodulationMode, method),
         settled(task_.options.cellFilterMode, sampling.filter)},
        *errors,
        sampling.isMeasured() ? std::optional(grids_[sampling.grid].boundaries()) : std::nullopt};
    // At this moment the shared images still hold the cells and modules of the new best.
    keep_();
    return true;
  }

  const SamplingTask& task_;
  SymbolSamplingImages& images_;
  Decode decode_;
  FunctionRef<void()> keep_;
  std::vector<ModuleGrid> tried_;
  int size_ = 0;                    // pixels along a module of the resampled symbol
  std::vector<CellSampler> grids_;  // on it: the uniform one, and the measured one if there is one
};

}  // namespace

void SamplingOptions::Check() const {
  const auto isAutoOrIn = [](int32_t value, int32_t first, int32_t last) {
    return value == OVRA_CODE_AUTO || (value >= first && value <= last);
  };
  ThrowUnless(isAutoOrIn(demodulationMode, 0, OVRA_DEMODULATE_ALL), kCode2dBadDemodulationMode);
  // Even sizes are valid when asked for, though the automatic search tries only odd ones.
  ThrowUnless(isAutoOrIn(cellSampleSize, 1, 7), kCode2dBadCellSampleSize);
  ThrowUnless(isAutoOrIn(cellFilterMode, 0, OVRA_CELL_FILTER_VERY_LOW_AVERAGE) ||
                  cellFilterMode == OVRA_CELL_FILTER_ALL,
              kCode2dBadCellFilterMode);
}

std::pair<int, int> CellFiltersToTry(int32_t cellFilterMode) {
  if (cellFilterMode == OVRA_CODE_AUTO || cellFilterMode == OVRA_CELL_FILTER_ALL)
    return {OVRA_CELL_FILTER_AVERAGE, OVRA_CELL_FILTER_VERY_LOW_AVERAGE};
  return {cellFilterMode, cellFilterMode};
}

std::optional<BestSampling> RunSamplingTrials(
    const SamplingTask& task, SymbolSamplingImages& images,
    FunctionRef<std::optional<uint32_t>(const ModuleGrid&)> decode, FunctionRef<void()> keep) {
  Trials trials(task, images, decode, keep);
  if (task.options.cellSampleSize != OVRA_CODE_AUTO) {
    trials.TrySampleSize(task.options.cellSampleSize);
  } else {
    // A decode with errors does not end this loop unless the task stops at the first, as a later
    // size may need fewer corrections.
    for (const int size : {3, 1, 5, 7}) {
      if (!trials.IsDone()) trials.TrySampleSize(size);
    }
  }
  // A member of a local object is not moved by a plain return, so without std::move it would be
  // copied.
  return std::move(trials.best);
}
