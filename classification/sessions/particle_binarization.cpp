/*
 * Turns a source image into an image of particles, following a set of options that the setters
 * keep in range. Exchange and ExchangeFlat store and load those options, and a load goes through
 * the setters' threshold checks. Binarize reduces the region to a rectangle, which it crops, or to
 * a mask, thresholds by the selected method and leaves the rest to CleanUp. It repeats none of the
 * range checks, so a new limit belongs in a setter.
 */
#include "classification/sessions/particle_binarization.h"

#include "classification/sessions/image_regions.h"
#include "filters/binary/particle_selection.h"
#include "frame/regions/roi_masks.h"
#include "operators/geometric/scaling.h"
#include "operators/pixelwise/threshold.h"
#include "particles/filter.h"
#include "platform/kernels/plane_pixels.h"
#include "platform/services/images/scratch_image.h"
#include "platform/services/regions/rectangles.h"
#include "threshold/automatic/auto_threshold.h"
#include "threshold/local/local_threshold.h"

namespace Classification {
namespace {

using Options = ParticleBinarizationOptions;

constexpr float kWhite = 255;
constexpr int32_t kSmallestWindow = 3;
constexpr uint32_t kLastAutoMethod = 4, kLastLocalMethod = 3;

bool IsGreyRange(float minimum, float maximum) {
  // Equal limits pass. A NaN fails its comparison and is refused like a reversed range.
  return minimum >= 0 && minimum <= maximum && maximum <= kWhite;
}

void CheckMethodAndPolarity(bool methodFits, uint32_t polarity) {
  ThrowUnless(methodFits, kBadThresholdMethod);
  ThrowUnless(polarity <= OVRA_DARK_OBJECTS, kBadParticleType);
}

bool IsAutoMethod(uint32_t method) {
  // A signed -1 from a Flat record arrives here as 4294967295, which the cast matches. Other
  // negative numbers become large values that fail.
  return method <= kLastAutoMethod || method == uint32_t(Options::kNoAutoMethod);
}

// Room for half a window on each side; what one edge of the image denies is added at the other.
std::pair<int, int> Widened(int64_t begin, int64_t end, int64_t half, int64_t size) {
  // For begin 5, end 50, half 16 and size 200 the left lacks 11 pixels, so after is 27 and before
  // stays 16. The result is 0 to 77, the 45 pixels plus the full 32. An image too small for both
  // margins is used whole.
  const int64_t after = half + std::max<int64_t>(0, half - begin);
  const int64_t before = half + std::max<int64_t>(0, after - (size - end));
  return {int(std::max<int64_t>(0, begin - before)), int(std::min(size, end + after))};
}

void ThresholdLocally(const Options::Local& local, const GRImage_struct* source,
                      GRImage_struct* destination, const std::optional<RectBounds>& rectangle) {
  const LocalThresholdSettings settings{.windowWidth = local.windowWidth,
                                        .windowHeight = local.windowHeight,
                                        .method = local.method,
                                        .deviationFactor = local.deviationWeight,
                                        .objectType = local.polarity,
                                        .replaceValue = 1};
  if (!rectangle) return ThrowIfError(LocalThresholdImpl(source, destination, settings));
  const RectBounds& r = *rectangle;
  // Windows near the rectangle's edge reach beyond it, so the part to be thresholded takes a
  // margin of half a window from the source.
  const auto [left, right] = Widened(r.left, r.right, local.windowWidth / 2, source->width);
  const auto [top, bottom] = Widened(r.top, r.bottom, local.windowHeight / 2, source->height);
  ThrowIfError(ExtractImageWithOverlays(source, destination, {left, top, right, bottom}));
  ThrowIfError(LocalThresholdImpl(destination, destination, settings));
  // The destination now begins at (left, top), so the rectangle must be shifted by as much. With a
  // window of 32, columns 40 to 80 were widened to begin at 24 and are now 16 to 56.
  ThrowIfError(ExtractImageWithOverlays(
      destination, destination, {r.left - left, r.top - top, r.right - left, r.bottom - top}));
}

GW_FloatRange AutomaticRange(const Options::Automatic& options, bool methodSeesPolarity,
                             const GRImage_struct* source, const GRImage_struct* mask) {
  int32_t threshold = 0;
  // A method that does not see the polarity is given 0, but the polarity still decides below which
  // side of the threshold is kept.
  ThrowIfError(AutoThresholdImpl(source, mask, options.method,
                                 methodSeesPolarity ? options.polarity : 0, &threshold));
  // The limit can only narrow the range. A threshold of 120 gives 0 to 100 for dark objects with a
  // maximum of 100, and 150 to 255 for other polarities with a minimum of 150.
  if (options.polarity == OVRA_DARK_OBJECTS)
    return {0, std::min(float(threshold), options.maximum)};
  return {std::max(float(threshold), options.minimum), kWhite};
}

int64_t CountSetPixels(const GRImage_struct* mask) {
  return int64_t{mask->width} * mask->height - int64_t(CountZeros(PixelsOf<PixelU8>(mask)));
}

void CleanUp(const Options::Morphology& options, GRImage_struct* image, const ROI_struct* roi) {
  // A region forces this pass even when filterFlag is 0: with a mask the whole source was
  // thresholded, and the region is applied to the result here.
  if (roi || options.filterFlag) {
    int32_t count;
    ThrowIfError(ParticleFilter4Impl(image, image,
                                     {.roi = roi, .rejectBorder = options.filterFlag != 0}, {},
                                     /*rejectMatches=*/false, count));
  }
  if (options.erosionCount > 0) {
    ThrowIfError(SizeFilterImpl(image, image, {}, options.erosionCount, /*keepSmall=*/false,
                                /*eightConnected=*/true));
  }
}

}  // namespace

void Options::Set(const Manual& range) {
  // Checked before anything is assigned, so a refused range leaves the options as they were. The
  // setters for Automatic and Local keep the same order.
  ThrowUnless(IsGreyRange(range.minimum, range.maximum), kBadThresholdRange);
  manual = range;
  thresholdMethod = OVRA_PARTICLE_THRESHOLD_MANUAL;
}

void Options::Set(const Automatic& options) {
  CheckMethodAndPolarity(IsAutoMethod(options.method), options.polarity);
  ThrowUnless(IsGreyRange(options.minimum, options.maximum), kBadThresholdLimits);
  automatic = options;
  thresholdMethod = OVRA_PARTICLE_THRESHOLD_AUTOMATIC;
}

void Options::Set(const Local& options) {
  CheckMethodAndPolarity(options.method <= kLastLocalMethod, options.polarity);
  ThrowUnless(options.deviationWeight >= 0 && options.deviationWeight <= 1, kBadDeviationWeight);
  ThrowUnless(std::min(options.windowWidth, options.windowHeight) >= kSmallestWindow,
              kBadWindowSize);
  local = options;
  thresholdMethod = OVRA_PARTICLE_THRESHOLD_LOCAL;
}

void Options::Set(const Morphology& options) {
  // Nothing is refused: a flag of 7 becomes 1 and a count of -2 becomes 0.
  morphology = {options.filterFlag != 0, std::max(options.erosionCount, 0)};
}

void Options::Set(const Flat& options) {
  // Needed although Set(Automatic) checks the method again: the max below turns every negative
  // number into 0, so -5 would pass there.
  CheckMethodAndPolarity(IsAutoMethod(options.autoMethod), options.polarity);
  Set(Manual{options.manualMinimum, options.manualMaximum});
  // The automatic limits are checked even when autoMethod is -1, and method 0 is then stored.
  Set(Automatic{uint32_t(std::max(options.autoMethod, 0)), options.polarity, options.autoMinimum,
                options.autoMaximum});
  // Set(Automatic) has just selected its own threshold, so -1 has to switch back to the manual
  // one.
  if (options.autoMethod == kNoAutoMethod) thresholdMethod = OVRA_PARTICLE_THRESHOLD_MANUAL;
  morphology = {options.filterFlag, options.erosionCount};
}

Options::Flat Options::Flattened() const {
  // The flat record can express only manual, as method -1, and automatic.
  ThrowUnless(thresholdMethod != OVRA_PARTICLE_THRESHOLD_LOCAL, kClassifierWrongThresholdOptions);
  const bool isAutomatic = thresholdMethod == OVRA_PARTICLE_THRESHOLD_AUTOMATIC;
  return {isAutomatic ? int32_t(automatic.method) : kNoAutoMethod,
          automatic.polarity,
          manual.minimum,
          manual.maximum,
          automatic.minimum,
          automatic.maximum,
          morphology.filterFlag,
          morphology.erosionCount};
}

void Options::Exchange(PropertyExchange& exchange) {
  exchange(thresholdMethod, manual.minimum, manual.maximum);
  exchange(automatic.method, automatic.polarity, automatic.minimum, automatic.maximum);
  exchange(local.method, local.polarity, local.deviationWeight, local.windowWidth,
           local.windowHeight);
  exchange(morphology.filterFlag, morphology.erosionCount);
  if (!exchange.IsLoading()) return;
  // The setters run on a scratch object because each also selects its threshold; run on this one,
  // they would replace the thresholdMethod just loaded with local.
  Options trial;
  trial.Set(manual);
  trial.Set(automatic);
  trial.Set(local);
}

void Options::ExchangeFlat(PropertyExchange& exchange) {
  // Called in both directions, so a selected local threshold throws on a load too.
  Flat flat = Flattened();
  exchange(flat.autoMethod, flat.polarity, flat.manualMinimum, flat.manualMaximum, flat.autoMinimum,
           flat.autoMaximum, flat.filterFlag, flat.erosionCount);
  if (exchange.IsLoading()) Set(flat);
}

Binarization Binarize(const Options& options, bool methodSeesPolarity, const GRImage_struct* source,
                      GRImage_struct* destination, const ROI_struct* roi) {
  std::optional<RectBounds> rectangle = PlainRectangle(roi);
  // Clipping keeps the area to pixels that exist: columns 10 to 120 of an image 100 wide become 10
  // to 100, which counts 90.
  if (rectangle) rectangle = Intersection(*rectangle, BoundsOf(source));
  const Rect_struct extent = RectOf(rectangle.value_or(BoundsOf(source)));
  Binarization result{{options.manual.minimum, options.manual.maximum},
                      int64_t{extent.width} * extent.height};
  // Filled only for a region that is not one upright rectangle. Whether it is filled also tells
  // CleanUp below if the region is still to be applied.
  std::optional<AutoGRImage> mask;
  if (!rectangle && GetROIContourCount(roi) > 0) {
    ThrowIfError(ROIToMaskCore(mask.emplace(OVRA_IMAGE_U8), source, roi, int(kWhite)));
    result.regionArea = CountSetPixels(*mask);
  }

  if (options.thresholdMethod == OVRA_PARTICLE_THRESHOLD_LOCAL) {
    result.range = {-1, -1};
    ThresholdLocally(options.local, source, destination, rectangle);
  } else {
    if (options.thresholdMethod == OVRA_PARTICLE_THRESHOLD_AUTOMATIC) {
      result.range = AutomaticRange(options.automatic, methodSeesPolarity, source,
                                    mask ? mask->get() : nullptr);
    }
    if (rectangle) ThrowIfError(ExtractImageWithOverlays(source, destination, *rectangle));
    // After a crop the pixels to threshold are in the destination, no longer at their places in
    // the source.
    ThrowIfError(ThresholdImpl(rectangle ? destination : source, destination,
                               {result.range.minimum, result.range.maximum, kWhite, true}));
  }
  // A rectangle is not passed on, since the crop has moved the origin and the region's coordinates
  // no longer fit the destination.
  CleanUp(options.morphology, destination, mask ? roi : nullptr);
  return result;
}

}  // namespace Classification
