/*
 * Turns windows of an image into histograms, and histograms into weights and moments for tracking
 * an object. A BinnedWindow maps its pixels to histogram entries once, when it is built; the
 * counts and moments then walk that list row by row, the counts together with a kernel table that
 * favours the middle. EntryWeights combines the object and background shares into one weight per
 * entry, the form that Moments takes. Entry numbers link these steps, so a model and a window must
 * agree in pixel type, bin count and sparseness.
 */
#include "tracking/objects/histograms.h"

#include <cfloat>
#include <numbers>
#include <numeric>

#include "platform/services/images/colour.h"

namespace Tracking {
namespace {

constexpr int kLeastSaturation = 10;  // of 255; below it a pixel counts as grey, whatever its hue
constexpr int kLeastLight = 128;      // of a grey pixel that counts as light
constexpr double kLeastShareOfWeight = 0.3;

// The bins of 8-bit or 16-bit values that count from 0.
class BinLimits {
 public:
  // The limits are exclusive and rounded to the nearest integer: 10 bins over bytes are 25.6 wide
  // and end at 26, 51, 77 and so on. The bin count must lie between 1 and kMostBins.
  BinLimits(int bins, float width, int shift) {
    for (int bin = 0; bin < bins; ++bin) ends_[bin] = int(float(bin + 1) * width + 0.5);
    // The open last limit takes in whatever rounding leaves above it, and stops the search below
    // from running past the last bin.
    ends_[bins - 1] = INT32_MAX;
    for (int high = 0, bin = 0; high < 256; ++high) {
      while (high << shift >= ends_[bin]) ++bin;
      firstBin_[high] = uint8_t(bin);
    }
  }

  int OfByte(uint8_t value) const { return firstBin_[value]; }
  // No bin is so narrow that two would end under one high byte.
  int OfWord(int value) const {
    // The table holds the bin of the first value with this high byte, and one comparison settles
    // the rest. With 10 bins of width 6553.5, the value 6600 has the high byte 25, which begins in
    // bin 0; that bin ends at 6554, so the value belongs to bin 1.
    const int bin = firstBin_[value >> 8];
    return bin + (value >= ends_[bin]);
  }

 private:
  int ends_[kMostBins];
  uint8_t firstBin_[256];
};

template <class T, class Rule>
std::vector<uint16_t> MapEntries(Plane<const T> pixels, Rule rule) {
  // Entries are packed without padding between rows, which ForEachCell and Moments rely on.
  std::vector<uint16_t> entries(size_t(pixels.width) * pixels.height);
  uint16_t* out = entries.data();
  for (int y = 0; y < pixels.height; ++y) {
    for (const T pixel : pixels.line(y)) *out++ = uint16_t(rule(pixel));
  }
  return entries;
}

template <class T>
std::vector<uint16_t> GreyEntries(Plane<const T> pixels, int bins, bool sparse) {
  constexpr bool kBytes = sizeof(T) == 1;
  const float width = float((kBytes ? 256.0 : 65535.0) / bins);
  if (sparse) {
    return MapEntries(pixels, [&](T value) {
      // Unsigned values go to the nearest multiple of the width: with 8 bins over bytes, 112 / 32
      // + 0.5 gives bin 4, where the limits below give 3, and 250 gives 8, which is limited to 7.
      // Signed values are floored and shifted, so that with 8 bins 0 falls in bin 4 and -1 in bin
      // 3.
      const double bin =
          std::is_signed_v<T> ? std::floor(value / width) + (bins + 1) / 2 : value / width + 0.5;
      return Limited(int(bin), 0, bins - 1);
    });
  }
  const BinLimits limits(bins, width, kBytes ? 0 : 8);
  // Subtracting the lowest value makes signed words count from 0, as BinLimits expects.
  return MapEntries(pixels, [&](T value) {
    return kBytes ? limits.OfByte(uint8_t(value)) : limits.OfWord(value - kLowest<T>);
  });
}

std::vector<uint16_t> ColourEntries(Plane<const HSL_struct> pixels, int bins, bool sparse) {
  const float width = float(256.0 / bins);
  const BinLimits limits(bins, width, 0);
  const auto binOf = [&](uint8_t value) {
    return sparse ? int(value / width) : limits.OfByte(value);
  };
  return MapEntries(pixels, [&](HSL_struct pixel) {
    // Grey pixels get two entries of their own behind the coloured ones. With 8 bins these are 64
    // for dark and 65 for light, while hue 100 and saturation 200 give 3 * 8 + 6 = 30.
    if (pixel.saturation < kLeastSaturation) return bins * bins + (pixel.lightness >= kLeastLight);
    return binOf(pixel.hue) * bins + binOf(pixel.saturation);
  });
}

std::vector<uint16_t> ColourEntries(Plane<const RGB_struct> pixels, int bins, bool sparse) {
  std::vector<HSL_struct> converted(size_t(pixels.width) * pixels.height);
  const Plane<HSL_struct> plane{converted.data(), pixels.width, pixels.width, pixels.height};
  RGBToHSLPixels(pixels, plane);
  return ColourEntries(plane, bins, sparse);
}

// Calls body(entry, weight, inMask) for each pixel.
template <class Body>
void ForEachCell(const BinnedWindow& window, const TrackedObjectState& kernel,
                 Plane<const uint8_t> mask, Body body) {
  const int width = WidthOf(window.bounds()), height = HeightOf(window.bounds());
  const uint16_t* entries = window.entries().data();
  const float* weights = kernel.weights.data();
  // The window may have been cut smaller than the kernel, so the weights advance by the kernel's
  // width. Cells are paired from the top left corner, and the kernel must be at least as large as
  // the window.
  for (int y = 0; y < height; ++y, entries += width, weights += kernel.width) {
    for (int x = 0; x < width; ++x) body(entries[x], weights[x], !mask.first || mask(x, y));
  }
}

double SumOf(std::span<const double> values) {
  return std::accumulate(values.begin(), values.end(), 0.0);
}

void Blend(std::span<double> model, std::span<const double> candidate, double rate) {
  for (size_t i = 0; i < model.size(); ++i)
    model[i] = float((1 - rate) * model[i] + rate * candidate[i]);
}

}  // namespace

void CheckBins(uint32_t type, int bins) {
  if (IsInteger(type)) return;
  ThrowUnless(IsOneOf<PixelRGB32, PixelHSL32>(type), kTypeNotSupported);
  ThrowUnless(bins < kMostBins, kTrackingTooManyBins);
}

size_t HistogramSize(uint32_t type, int bins) {
  CheckBins(type, bins);
  // The two extra entries are the grey ones of ColourEntries: 16 bins make 256 + 2 = 258.
  return IsInteger(type) ? bins : bins * bins + 2;
}

SearchArea::SearchArea(const GRImage_struct* whole, Point_struct centre, int width, int height)
    : SearchArea(whole) {
  if (whole->type != OVRA_IMAGE_RGB32) return;
  // For an object of 40 x 20 the margin is 22, so the bounds run from 42 left of the centre to 44
  // right of it, the end being exclusive. They are then cut to the bounds set before.
  const int margin = std::max(width, height) / 2 + 2;
  const int across = width / 2 + margin, down = height / 2 + margin;
  bounds = Intersection(
      bounds, {centre.x - across, centre.y - down, centre.x + across + 2, centre.y + down + 2});
}

RectBounds SearchArea::Window(Point_struct centre, int width, int height) const {
  // An odd size is centred, while an even one has one more pixel before the centre: width 4 at 10
  // covers 8 to 11.
  const int left = centre.x - width / 2, top = centre.y - height / 2;
  return Intersection(bounds, {left, top, left + width, top + height});
}

TrackedObjectState BuildKernelTable(int width, int height, Point_struct centre) {
  constexpr double kPeak = 2 / std::numbers::pi;
  ThrowUnless(width > 0 && height > 0, kTrackingEmptyKernel);
  // A weight is 2 / pi times 1 less the squared distances across and down. The first cell of an
  // even size lies at -0.707, whose square is 0.5, so the weight falls to about 0 in that corner
  // of the table.
  const auto falloff = [](int cell, int size) {
    const double distance = (cell - size / 2) / (size / std::numbers::sqrt2);
    return distance * distance;
  };
  std::vector<double> across(width);
  for (int x = 0; x < width; ++x) across[x] = 1 - falloff(x, width);
  TrackedObjectState kernel{width, height, centre, std::vector<float>(size_t(width) * height),
                            ShapeCovariance(4)};
  float* out = kernel.weights.data();
  for (int y = 0; y < height; ++y) {
    const double down = falloff(y, height);
    for (const double column : across) *out++ = float((column - down) * kPeak);
  }
  return kernel;
}

TrackedObjectState KernelTableFor(const RectBounds& window) {
  // The right and bottom edges are exclusive: left 8 and right 13 give (8 + 13 - 1) / 2 = 10.
  return BuildKernelTable(
      WidthOf(window), HeightOf(window),
      {(window.left + window.right - 1) / 2, (window.top + window.bottom - 1) / 2});
}

bool WeightedMoments::HasWeight() const { return weight >= FLT_EPSILON; }

// EntriesOf reads area_ and bins_, so these must be declared before entries_: members are
// initialised in the order of their declaration.
BinnedWindow::BinnedWindow(const SearchArea& area, const RectBounds& window, int bins)
    : area_(area),
      window_(window),
      bins_(bins),
      size_(HistogramSize(area.frame->type, bins)),
      entries_(EntriesOf(window)) {}

std::vector<uint16_t> BinnedWindow::EntriesOf(const RectBounds& part) const {
  std::vector<uint16_t> entries;
  ForPixelType<PixelU8, PixelI16, PixelU16, PixelRGB32, PixelHSL32>(
      area_.frame->type, [&]<class P>(P) {
        const auto pixels = PartOf(PixelsOf<P>(area_.frame), part);
        if constexpr (IsInteger(P::kType))
          entries = GreyEntries(pixels, bins_, IsSparse());
        else
          entries = ColourEntries(pixels, bins_, IsSparse());
      });
  return entries;
}

HistogramModel BinnedWindow::ObjectHistogram(const TrackedObjectState& kernel,
                                             Plane<const uint8_t> mask) const {
  std::vector<double> object(size_);
  double sum = 0;
  ForEachCell(*this, kernel, mask, [&](int entry, float weight, bool inMask) {
    if (!inMask) return;
    object[entry] += weight;
    sum += weight;
  });
  // A mask that leaves out every weighted pixel ends here, before the division by the sum.
  ThrowUnless(sum >= FLT_EPSILON, kTrackingNoWeightedPixels);
  for (double& share : object) share /= sum;
  return {std::move(object), {}, sum, EffectiveType(area_.frame)};
}

// The four bands overlap the window's edge, and lack their last row unless it is sparse.
void BinnedWindow::CountRing(int thickness, std::span<double> counts) const {
  const auto [left, top, right, bottom] = window_;
  const RectBounds outer = Intersection(
      area_.bounds, {left - thickness, top - thickness, right + thickness, bottom + thickness});
  // With the window's top at 10 and a thickness of 3, the upper band covers rows 7 to 10 when
  // sparse and 7 to 9 otherwise. A pixel that lies in two bands is counted twice.
  for (RectBounds band : {RectBounds{outer.left, outer.top, outer.right, top + 1},
                          RectBounds{outer.left, bottom - 1, outer.right, outer.bottom},
                          RectBounds{outer.left, top, left + 1, bottom},
                          RectBounds{right - 1, top, outer.right, bottom}}) {
    band.bottom -= !IsSparse();
    for (const uint16_t entry : EntriesOf(band)) ++counts[entry];
  }
}

HistogramModel BinnedWindow::Histograms(const TrackedObjectState& kernel,
                                        Plane<const uint8_t> mask) const {
  HistogramModel model = ObjectHistogram(kernel, mask);
  std::vector<double>& background = model.background;
  background.resize(size_);
  // With a mask, the cells outside it count as background. Without one, a dense 8-bit window adds
  // its own kernel weights. The plain counts of the ring are added in either case.
  if (mask.first) {
    ForEachCell(*this, kernel, mask,
                [&](int entry, float, bool inMask) { background[entry] += !inMask; });
  } else if (area_.frame->type == OVRA_IMAGE_U8 && !IsSparse()) {
    ForEachCell(*this, kernel, mask,
                [&](int entry, float weight, bool) { background[entry] += weight; });
  }
  CountRing((kernel.width + 1) / 2, background);
  // A background without counts keeps its zeros instead of being divided by zero.
  if (const double sum = SumOf(background); sum > 0) {
    for (double& share : background) share /= sum;
  }
  return model;
}

WeightedMoments BinnedWindow::Moments(std::span<const double> entryWeights,
                                      Point_struct origin) const {
  WeightedMoments sums;
  const uint16_t* entry = entries_.data();
  for (int row = window_.top; row < window_.bottom; ++row) {
    for (int column = window_.left; column < window_.right; ++column) {
      // The moments are plain sums, measured from `origin`: x and y divided by the weight give the
      // offset of the centroid from there.
      const double weight = entryWeights[*entry++], x = column - origin.x, y = row - origin.y;
      sums.weight += weight, sums.x += weight * x, sums.y += weight * y;
      sums.xx += weight * (x * x), sums.xy += weight * (x * y), sums.yy += weight * (y * y);
    }
  }
  return sums;
}

std::vector<double> EntryWeights(const HistogramModel& model, AtThreshold atThreshold) {
  std::vector<double> weights(model.object.size());
  for (size_t i = 0; i < weights.size(); ++i)
    weights[i] = (1 - model.background[i]) * model.object[i];
  // The threshold depends on the object's commonest entry, not on the greatest weight. Object
  // shares 0.6, 0.3, 0.1 with background shares 0, 0.5, 0 give weights 0.6, 0.15, 0.1 and a
  // threshold of 0.18, so only the first survives.
  const size_t commonest = std::ranges::max_element(model.object) - model.object.begin();
  const double threshold = weights[commonest] * kLeastShareOfWeight;
  for (double& weight : weights) {
    if (atThreshold == AtThreshold::kKept ? weight < threshold : weight <= threshold) weight = 0;
  }
  return weights;
}

bool UpdatesModels(const MeanShiftOptions& options, int minimumScore) {
  return minimumScore == 0 && options.updateRate >= DBL_EPSILON;
}

void UpdateModelHistogram(HistogramModel& model, const HistogramModel& candidate, double rate) {
  // The negated test also leaves the model alone when the similarity is NaN.
  if (!(HistogramSimilarity<double>(model, candidate) > 0)) return;
  // At a rate of 0.25, a share of 0.4 and a candidate's 0.8 become 0.3 + 0.2 = 0.5.
  Blend(model.object, candidate.object, rate);
  Blend(model.background, candidate.background, rate);
  // ObjectHistogram stored the total kernel weight here; from now on it is the sum of the blended
  // shares, close to 1 when both histograms were normalised.
  model.weightSum = SumOf(model.object);
}

}  // namespace Tracking
