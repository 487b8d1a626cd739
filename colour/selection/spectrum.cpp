/*
 * Sorts pixels into bins by hue, saturation and lightness and turns the counts into shares, to
 * learn a colour or to score how close a region comes to a learnt one. Learning chooses the number
 * of bins from the sensitivity; matching takes it from the length of the learnt spectrum. Both
 * then build a SpectrumBins table and let SpectrumOf count rows in parallel, with a BinCounter for
 * each batch of rows and a lock around the final addition. Matching passes both spectra through
 * Comparable before ScoreOf measures their distance.
 */
#include "colour/selection/spectrum.h"

#include <cmath>
#include <mutex>
#include <numeric>

#include "colour/planes/selection.h"
#include "frame/parallel.h"
#include "frame/regions/roi_masks.h"
#include "platform/services/images/scratch_image.h"
#include "platform/services/regions/roi_pixels.h"

namespace {

constexpr int kGreyBelow = 10;  // saturation
constexpr int kHueTurn = 18;    // centres the first of 7 sectors on red
constexpr int32_t kNoScore = -1000;

// The lightness below which a colour counts as dark.
uint8_t DarknessThreshold(int saturation) {
  // The curve joins the first case without a step: saturation 10 gives 123 * 1 + 5 = 128. It then
  // falls quickly, to 50 at saturation 50 and 6 at 199, so strong colours count as dark only when
  // they are nearly black.
  if (saturation < kGreyBelow) return 128;
  if (saturation >= 200) return 5;
  return uint8_t(123 * (std::round(std::exp((kGreyBelow - saturation) / 40.0) * 1e4) / 1e4) + 5);
}

class BinCounter {
 public:
  explicit BinCounter(const SpectrumBins& bins) : bins_(bins) {}

  // `chosen` is null, or the mask of the run.
  void Add(const uint32_t* hsl, const uint8_t* chosen, int count) {
    // The mask is tested for null once per run, not per pixel; each lambda gets a loop of its own.
    if (chosen) return Add(hsl, count, [=](int x) { return chosen[x] != 0; });
    Add(hsl, count, [](int) { return 1; });
  }
  void AddTo(std::span<double> spectrum) const {
    for (const auto& way : counts_) {
      for (size_t bin = 0; bin < spectrum.size(); ++bin) spectrum[bin] += double(way[bin]);
    }
  }

 private:
  static constexpr int kWays = 4;  // neighbours often share a bin, and would wait for each other

  // Four neighbours go to four separate tables, and the rest to the first: with a count of 10,
  // pixels 0 to 7 are spread and pixels 8 and 9 land in counts_[0]. AddTo sums the tables, so the
  // spread does not show in the result.
  void Add(const uint32_t* hsl, int count, auto weightAt) {
    int x = 0;
    for (; x + kWays <= count; x += kWays) {
      for (int way = 0; way < kWays; ++way) counts_[way][bins_(hsl[x + way])] += weightAt(x + way);
    }
    for (; x < count; ++x) counts_[0][bins_(hsl[x])] += weightAt(x);
  }

  const SpectrumBins bins_;
  uint64_t counts_[kWays][kMostSpectrumBins] = {};
};

// All NaN when no pixel counts.
std::vector<double> SpectrumOf(const GRImage_struct* image, const GRImage_struct* mask,
                               const SpectrumBins& bins) {
  const PlaneConverter converter(image, kColourHSL);
  const CoveredPixels covered(image, mask);
  std::vector<double> spectrum(bins.count());
  std::mutex spectrumMutex;
  const auto countRows = [&](int begin, int end) {
    BinCounter counter(bins);
    const auto countRun = [&](const uint32_t* words, int x, int y, int count) {
      counter.Add(words, covered.MaskAt(x, y), count);
    };
    converter.ForEachRun(covered.pixels, begin, end, countRun);
    // Held just for the addition. The counts are whole numbers, which doubles add exactly at this
    // size, so the order in which threads finish does not change the spectrum.
    const std::lock_guard lock(spectrumMutex);
    counter.AddTo(spectrum);
  };
  ParallelRows(covered.pixels.height, converter.RowCost(covered.pixels.width), countRows);
  const double total = std::accumulate(spectrum.begin(), spectrum.end(), 0.0);
  for (double& share : spectrum) share /= total;
  return spectrum;
}

// Smoothed and scaled to a sum of 1, without the bins where `learnt` is negative; empty when
// nothing is left, or the sum is no finite number.
std::vector<double> Comparable(std::span<const double> spectrum, std::span<const double> learnt) {
  std::vector<double> kept(spectrum.size());
  for (size_t i = 0; i < kept.size(); ++i) kept[i] = learnt[i] < 0 ? 0 : spectrum[i];
  const double sum = std::accumulate(kept.begin(), kept.end(), 0.0);
  if (sum == 0 || !std::isfinite(sum)) return {};
  // Smoothing keeps the sum, so dividing by the sum taken before it still gives 1. It can move
  // shares into bins that were left out, but does so with the same weights for both spectra.
  kept = SmoothSpectrumBins(kept);
  for (double& share : kept) share /= sum;
  return kept;
}

int32_t ScoreOf(std::span<const double> expected, std::span<const double> found) {
  if (expected.empty() || found.empty()) return kNoScore;
  double distance = 0;
  for (size_t i = 0; i < found.size(); ++i) distance += std::abs(expected[i] - found[i]);
  // Two spectra that each sum to 1 differ by 0 to 2 in total. Shares of 1 and 0 against 0.75 and
  // 0.25 differ by 0.5 and score 750.
  return int32_t((2 - distance) * 500);
}

// Makes the mask just large enough for the contour's pixels within the image.
void DrawContour(const ROIContour_struct* contour, const GRImage_struct* image,
                 GRImage_struct* mask) {
  struct Span {
    int y, left, right;
  };
  std::vector<Span> spans;
  // The limits start inside out, so that the first span sets them all. Spans in row 5 from 10 to
  // 14 and in row 6 from 8 to 12 give a mask of 6 by 2 at offset (8, 5). Without spans the
  // differences are negative, and the mask becomes 0 by 0.
  int left = image->width, top = image->height, right = 0, bottom = 0;
  ForEachContourSpan(contour, {0, 0, image->width, image->height}, [&](int y, int begin, int end) {
    spans.push_back({y, begin, end});
    left = std::min(left, begin), right = std::max(right, end);
    top = std::min(top, y), bottom = std::max(bottom, y + 1);
  });
  ThrowIfError(ResizeImage(mask, std::max(right - left, 0), std::max(bottom - top, 0)));
  if (spans.empty()) return;
  ThrowIfError(SetOffset(mask, left, top));
  ThrowIfError(ClearImage(mask));
  const auto out = WritablePixelsOf<PixelU8>(mask);
  for (const Span& span : spans)
    std::fill_n(&out(span.left - left, span.y - top), span.right - span.left, 1);
}

}  // namespace

SpectrumBins::SpectrumBins(int binCount, int saturationThreshold) : count_(binCount) {
  // Each hue sector owns two bins, weak at the even index and strong at the odd one after it; dark
  // and pale take the last two. With 16 bins a sector is 255 / 7 = 36.4 wide, so hue 20 turns to
  // 38 and falls into sector 1, bin 2. The remainder by 255 keeps the last sector from being
  // exceeded.
  const double sectorWidth = 255.0 / ((binCount - 2) / 2);
  for (int v = 0; v < 256; ++v) {
    byHue_[kDark][v] = uint8_t(binCount - 2);
    byHue_[kPale][v] = uint8_t(binCount - 1);
    byHue_[kWeak][v] = uint8_t(2 * int((v + kHueTurn) % 255 / sectorWidth));
    byHue_[kStrong][v] = byHue_[kWeak][v] + 1;
    // Pale is tested first, so a threshold of 10 or less leaves no weak colours. With 80,
    // saturation 5 is pale, 40 weak and 80 strong.
    bySaturation_[v] = {DarknessThreshold(v), v < kGreyBelow            ? kPale
                                              : v < saturationThreshold ? kWeak
                                                                        : kStrong};
  }
}

std::vector<double> SmoothSpectrumBins(std::span<const double> spectrum) {
  const int hueBins = int(spectrum.size()) - 2;
  const auto acrossHues = [&](int bin) {
    // A step of two bins reaches the next sector at the same saturation. Adding hueBins keeps the
    // index from going negative on the circle: of 28 bins, the left neighbour of bin 0 is bin 26.
    const auto at = [&](int sectors) { return spectrum[(bin + 2 * sectors + hueBins) % hueBins]; };
    if (hueBins == 28) return 0.1 * at(-1) + 0.8 * at(0) + 0.1 * at(1);
    if (hueBins == 56)
      return 0.05 * at(-2) + 0.1 * at(-1) + 0.7 * at(0) + 0.1 * at(1) + 0.05 * at(2);
    return at(0);
  };
  std::vector<double> smooth(spectrum.begin(), spectrum.end());
  // Reads come from the input and writes go to the copy, so no pair sees its neighbours already
  // smoothed. The dark and pale bins stay as copied. With 16 bins, a pair of 0.5 and 0 becomes 0.4
  // and 0.1.
  for (int bin = 0; bin + 1 < hueBins; bin += 2) {
    const double weak = acrossHues(bin), strong = acrossHues(bin + 1);
    smooth[bin] = 0.8 * weak + 0.2 * strong;
    smooth[bin + 1] = 0.2 * weak + 0.8 * strong;
  }
  return smooth;
}

std::vector<double> LearnColorImpl(const GRImage_struct* image, const ROI_struct* roi,
                                   int32_t sensitivity, int32_t saturationThreshold) {
  ThrowUnless(sensitivity != 3, kBadColorSensitivity);
  int sectors = 7;  // of the circle of hues, for any other sensitivity too
  if (sensitivity == 1) sectors = 14;
  if (sensitivity == 2) sectors = 28;
  // The three divisions give 16, 30 or 58 bins. Thresholds out of range are clamped here, whereas
  // MatchColorImpl refuses them.
  const SpectrumBins bins(2 * sectors + 2, std::clamp(saturationThreshold, 0, 255));
  if (!roi || roi->contourCount == 0) return SpectrumOf(image, nullptr, bins);
  const AutoGRImage mask(OVRA_IMAGE_U8);
  // All contours share one mask and yield one spectrum, in which overlapping parts count once;
  // matching scores each contour separately.
  ThrowIfError(ROIToMaskCore(mask, nullptr, roi, 1, nullptr));
  return SpectrumOf(image, mask, bins);
}

std::vector<int32_t> MatchColorImpl(const GRImage_struct* image, std::span<const double> learnt,
                                    const ROI_struct* roi, int32_t saturationThreshold) {
  ThrowUnless(uint32_t(saturationThreshold) <= 255, kBadSaturationThreshold);
  // The upper limit is the size of BinCounter's tables. Negative shares are allowed, as they mark
  // bins to be left out.
  ThrowUnless(learnt.size() >= kFewestSpectrumBins && learnt.size() <= kMostSpectrumBins &&
                  std::ranges::all_of(learnt, [](double share) { return std::isfinite(share); }),
              kBadColorSpectrum);
  const SpectrumBins bins(int(learnt.size()), saturationThreshold);
  const std::vector<double> expected = Comparable(learnt, learnt);
  const auto scoreUnder = [&](const GRImage_struct* mask) {
    return ScoreOf(expected, Comparable(SpectrumOf(image, mask, bins), learnt));
  };
  if (!roi || roi->contourCount == 0) return {scoreUnder(nullptr)};
  std::vector<int32_t> scores;
  const AutoGRImage mask(OVRA_IMAGE_U8);
  for (const ROIContour_struct* contour = roi->first; contour; contour = contour->next) {
    DrawContour(contour, image, mask);
    scores.push_back(scoreUnder(mask));
  }
  return scores;
}
