/*
 * Turns the colours of a region into a vector of histogram shares and chooses the bins that tell
 * the classes apart. ExtractFeatures counts hue, saturation and luminance and scales the counts by
 * the size of the region. PrepareTraining starts from the class means, takes the bins that vary
 * most between them, adds the fullest bins of poorly covered classes and joins the selection into
 * ranges. The options steer that choice, so changing them drops both the training and the ranges.
 */
#include "classification/sessions/colour_session.h"

#include <bitset>

#include "classification/sessions/image_regions.h"
#include "colour/planes/histogram.h"
#include "frame/regions/roi_masks.h"
#include "operators/geometric/scaling.h"
#include "platform/services/images/colour_rows.h"
#include "platform/services/images/scratch_image.h"
#include "platform/services/regions/rectangles.h"

namespace Classification {
namespace {

constexpr int32_t kVersion = 0x90001;
// Hue and saturation lie before luminance, so the index of the first luminance bin is also the
// number of bins before it.
constexpr uint32_t kChromaticBins = kFirstLuminanceBin;
// Indexed by colorResolution. No entry may exceed kChromaticBins, since MostVaryingBins takes that
// many from the end of its list.
constexpr uint32_t kBinsOfResolution[] = {64, 128, kChromaticBins};

using Selection = std::bitset<kColourFeatureCount>;

ColourCounts CountColours(const GRImage_struct* image, const GRImage_struct* mask) {
  HistogramReport hue, saturation, luminance;
  ThrowIfError(
      ColorHistogramImpl(image, mask, kPlaneBins, kColourHSL, {&hue, &saturation, &luminance}));
  ColourCounts counts{};
  std::ranges::copy(hue.histogram, &counts[kFirstHueBin]);
  std::ranges::copy(saturation.histogram, &counts[kFirstSaturationBin]);
  // Several levels can fall into one luminance bin, so these counts are added up where the other
  // two planes are copied.
  for (uint32_t level = 0; const int32_t count : luminance.histogram)
    counts[LuminanceBin(level++)] += count;
  return counts;
}

// Picks the simplest way to count: the whole image for a region without contours, a cut-out part
// for a plain rectangle, and a mask for the rest.
ColourCounts CountRegion(const GRImage_struct* image, const ROI_struct* roi) {
  if (GetROIContourCount(roi) == 0) return CountColours(image, nullptr);
  if (const std::optional<RectBounds> bounds = PlainRectangle(roi)) {
    // A rectangle that misses the image yields zero counts, which ExtractFeatures turns into a
    // vector of zeros.
    if (IsEmpty(Intersection(*bounds, BoundsOf(image)))) return {};
    const AutoGRImage part(image->type);
    ThrowIfError(ExtractImageWithOverlays(image, part, *bounds));
    return CountColours(part, nullptr);
  }
  const AutoGRImage mask(OVRA_IMAGE_U8);
  // A small mask keeps the count to the region's bounds, but a region may reach far beyond the
  // image.
  const GRImage_struct* model = Covers(BoundsOf(image), roi->bounds) ? nullptr : image;
  ThrowIfError(ROIToMaskCore(mask, model, roi, UINT8_MAX));
  return CountColours(image, mask);
}

// Among equal variances the higher bin is taken.
Selection MostVaryingBins(std::span<const Features> means, uint32_t count) {
  const double classCount = double(means.size());
  std::vector<std::pair<double, uint32_t>> variances;
  for (uint32_t bin = 0; bin < kChromaticBins; ++bin) {
    double sum = 0, variance = 0;
    for (const Features mean : means) sum += mean[bin];
    for (const Features mean : means) {
      // Variance over the classes, each weighing the same however many samples it has. Means of 10
      // and 30 in a bin average 20 and give 100 / 2 + 100 / 2 = 100.
      const double difference = mean[bin] - sum / classCount;
      variance += difference * difference / classCount;
    }
    variances.emplace_back(variance, bin);
  }
  std::ranges::sort(variances);
  Selection selected;
  for (const auto& [variance, bin] : std::span(variances).last(count)) selected.set(bin);
  return selected;
}

// A class with less in the selected bins than an even spread would put there adds its fullest bins.
void CoverClass(Features mean, uint32_t count, Selection& selected) {
  // Hue and saturation each share out about kFullColourBin, hence the factor 2. If `count` is a
  // quarter of the chromatic bins, a class should have half of kFullColourBin in the selected
  // ones.
  const uint32_t evenShare = count * 2 * kFullColourBin / kChromaticBins;
  double covered = 0;
  for (uint32_t bin = 0; bin < kChromaticBins; ++bin) covered += selected[bin] * mean[bin];
  if (covered >= evenShare) return;
  // Adds one hue bin and one saturation bin, so the selection can grow beyond `count` by up to two
  // bins for each class.
  for (const uint32_t first : {kFirstHueBin, kFirstSaturationBin})
    selected.set(std::max_element(&mean[first], &mean[first] + kPlaneBins) - mean.data());
}

}  // namespace

void ColorSession::SetOptions(const ColorClassifierOptions_struct& options) {
  DiscardTraining();
  options_ = options;
  ranges.clear();
}

void ColorSession::CopyOptionsFrom(const Session& other) {
  // Goes through SetOptions so that this session's own training is dropped as well.
  SetOptions(As<ColorSession>(other).options_);
}

std::vector<double> ColorSession::ExtractFeatures(const GRImage_struct* image,
                                                  const ROI_struct* roi) const {
  RequireColour32(image);
  const ColourCounts counts = CountRegion(image, roi);
  // Each counted pixel falls into one luminance bin, so these bins add up to the number of pixels.
  uint32_t total = 0;
  for (uint32_t bin = kFirstLuminanceBin; bin < kColourFeatureCount; ++bin) total += counts[bin];
  std::vector<double> features(kColourFeatureCount);
  // With no pixels the loop does not run. That avoids a division by zero and still returns a
  // vector of full length.
  for (uint32_t bin = 0; bin < kColourFeatureCount && total > 0; ++bin) {
    const uint32_t share = counts[bin] * kFullColourBin / total;  // wraps, as in stored samples
    features[bin] = bin < kFirstLuminanceBin ? share : share / kLuminanceBins;
  }
  return features;
}

void ColorSession::PrepareTraining(DistanceMetric metric) {
  // SetOptions and ExchangeKind take any resolution, so it has to be checked here, before it
  // serves as an index.
  ThrowUnless(options_.colorResolution < std::size(kBinsOfResolution),
              kClassifierBadColorResolution);
  const uint32_t count = kBinsOfResolution[options_.colorResolution];
  std::vector<Features> means;
  // A class without samples has no colours to tell apart, and its mean would distort the
  // variances.
  for (const uint32_t c : OccupiedClasses()) means.emplace_back(classes()[c].mean);
  Selection selected = MostVaryingBins(means, count);
  for (const Features mean : means) CoverClass(mean, count, selected);
  for (uint32_t bin = kFirstLuminanceBin; bin < kColourFeatureCount; ++bin)
    selected[bin] = options_.useLuminance == 1;

  ranges.clear();
  // Joins neighbouring bins into ranges with an exclusive end. Selected bins 4, 5 and 9 become 4
  // to 6 and 9 to 10.
  for (uint32_t bin = 0; bin < kColourFeatureCount; ++bin) {
    if (!selected[bin]) continue;
    if (ranges.empty() || ranges.back().end != bin)
      ranges.push_back({bin, bin, kFullScore, metric});
    ++ranges.back().end;
  }
}

void ColorSession::ExchangeKind(PropertyExchange& exchange) {
  const PropertyExchangeVersionScope scope(exchange, kVersion, kClassifierDataTooNew);
  // The order of these calls is the order of the stored record, so changing it would make existing
  // files unreadable.
  ExchangeBase(exchange);
  exchange(options_.colorResolution, options_.useLuminance, options_.colorMode);
}

}  // namespace Classification
