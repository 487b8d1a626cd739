/*
 * Turns an image area into a table of co-occurrence statistics, one row for each window.
 * ExtractTextureFeatures checks the input, settles the bands and the window, and has BandLevels
 * filter the area once and cut each band into levels. DescribeGrid then asks the caller for room
 * and spreads the rows of windows over threads, which share the levels read-only and each use a
 * WindowDescriber of their own.
 */
#include "classification/texture/texture_features.h"

#include <set>

#include "classification/texture/wavelet_filters.h"
#include "frame/parallel.h"
#include "platform/services/regions/rectangles.h"

namespace Classification {
namespace {

// May be narrower than all that the filter can give; stored samples rely on it.
ValueRange FilterOutputRange(std::span<const double> taps, ValueRange in) {
  // Haar's low taps, twice 0.7071, take 0..255 to 0..360.6 and in a second pass to 0..510. Its
  // high taps, -0.7071 and 0.7071, take 0..255 to -180.3..180.3 and then to -127.5..127.5.
  double positive = 0, negative = 0;
  for (const double tap : taps) (tap >= 0 ? positive : negative) += tap;
  return {std::min(negative * in.high, positive * in.low),
          std::max(negative * in.low, positive * in.high)};
}

ValueRange RangeOfBand(int band, const WaveletFilters& filters, uint32_t type) {
  if (band > OVRA_BAND_LLLL) {
    const double limit = type == OVRA_IMAGE_U8 ? 500 : 10000;
    return {-limit, limit};
  }
  const ValueRange rows =
      FilterOutputRange(band & OVRA_BAND_HL ? filters.high : filters.low, RangeOfType(type));
  const ValueRange both = FilterOutputRange(band & OVRA_BAND_LH ? filters.high : filters.low, rows);
  // LLLL has neither the HL nor the LH bit, so `both` is the range of LL: 0..510 becomes 0..1020.
  return band == OVRA_BAND_LLLL ? ValueRange{2 * both.low, 2 * both.high} : both;
}

void CheckWindow(const TextureOptions& options, const Rect_struct& area) {
  const auto [width, height, step] = options.window;
  ThrowUnless(width <= area.width && height <= area.height, kNoPixels);
  ThrowUnless(HoldsAPair(width, height, options.cooccurrence), kBadWindowSize);
  // A step longer than a side would leave pixels between windows. Zero passes and stands for the
  // window's own size.
  ThrowUnless(step >= 0 && step <= width && step <= height, kBadStepSize);
}

void DescribeGrid(const BandLevels& levels, FeatureRoom allocate) {
  const auto [width, height, step] = levels.options().window;
  // A side of 40 with windows of 15 and step 0 gives 3 windows, at 0, 15 and 25, the last pulled
  // back from 30.
  const WindowAxis across(levels.width(), width, step), down(levels.height(), height, step);
  const size_t stride = levels.options().FeatureCount(), columns = across.count();
  double* const features = allocate(Lumeno::CheckedCount(columns * down.count()), stride);
  ParallelRows(down.count(), columns * levels.WindowCost(), [&](int begin, int end) {
    WindowDescriber describer(levels);
    for (int row = begin; row < end; ++row) {
      for (size_t i = 0; i < columns; ++i) {
        // Each window has its own stretch of the result, so the threads write without locking.
        describer.Describe(across.Start(int(i)), down.Start(row),
                           &features[(row * columns + i) * stride]);
      }
    }
  });
}

}  // namespace

BandLevels::BandLevels(const GRImage_struct* image, const RectBounds& area,
                       const TextureOptions& options)
    : options_(options), width_(RectOf(area).width), height_(RectOf(area).height) {
  const uint32_t waveletType = options.wavelet.waveletType;
  CheckLevels(options.cooccurrence.levels, image->type);
  CheckDecomposition(image, area, waveletType, options.bands);
  const WaveletFilters filters = LoadWaveletFilters(waveletType);
  Quantiser quantisers[kBandCount];
  // A band listed twice gets one plane here, though Describe still writes its features twice.
  const std::set<int32_t> bands(options.bands.begin(), options.bands.end());
  const size_t bandCells = size_t(width_) * height_;
  cells_ = PixelBuffer(bands.size() * bandCells * sizeof(uint16_t));
  for (auto* next = reinterpret_cast<uint16_t*>(cells_.data()); const int32_t band : bands) {
    planes_[band] = {std::exchange(next, next + bandCells), width_, width_, height_};
    quantisers[band] = {RangeOfBand(band, filters, image->type), options.cooccurrence.levels};
  }
  // Each float row is cut into levels as it arrives, so this class never stores a whole band of
  // floats.
  Decompose(image, area, waveletType, options.bands, [&](int band, int y, auto row) {
    MapPixels(planes_[band].rows(y, y + 1), quantisers[band],
              Plane<const float>{row.data(), 0, width_, 1});
  });
}

size_t BandLevels::WindowCost() const {
  constexpr size_t kBytesWorthAPair = 16;
  // The leading size_t keeps the product out of int. Windows of 15 by 15 over 8 bands give 28800.
  return kBytesWorthAPair * options_.window.windowWidth * options_.window.windowHeight *
         options_.bands.size();
}

WindowDescriber::WindowDescriber(const BandLevels& levels)
    : levels_(levels),
      counter_(levels.options().cooccurrence, levels.options().window.windowWidth,
               levels.options().window.windowHeight) {}

void WindowDescriber::Describe(int left, int top, double* features) {
  const auto [width, height, step] = levels_.options().window;
  for (const int32_t band : levels_.options().bands) {
    const auto statistics = counter_.Measure(levels_[band].part(left, top, width, height));
    // copy_n returns the end of what it wrote, so the values of the k-th listed band start at k *
    // kFeaturesOfBand.
    features = std::copy_n(statistics.begin(), kFeaturesOfBand, features);
  }
}

void ExtractTextureFeatures(const GRImage_struct* image, const ROI_struct* roi,
                            TextureOptions& options, bool sliding, FeatureRoom allocate) {
  ThrowUnless(IsInteger(image->type), kTypeNotSupported);
  const RectBounds area = TextureArea(image, roi);
  CheckLevels(options.cooccurrence.levels, image->type);
  CheckDecomposition(image, area, options.wavelet.waveletType, options.bands);
  if (options.bands.empty()) options.bands = ChooseBands(image, area, options.wavelet);
  CheckWindow(options, RectOf(area));
  // Copied after the bands are settled. The caller's options receive the chosen bands but keep
  // their own window.
  TextureOptions used = options;
  if (!sliding) used.window = {RectOf(area).width, RectOf(area).height, 0};
  // The temporary BandLevels refers to `used`, which outlives it.
  DescribeGrid(BandLevels(image, area, used), allocate);
}

}  // namespace Classification
