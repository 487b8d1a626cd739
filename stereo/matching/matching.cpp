/*
 * Takes a stereo pair through one of two matchers, from the checks to the finished disparities.
 * Options and images are checked before the results are touched; then the disparities are filled
 * with a value for no match, and the search runs only if the range suits the width. Block matching
 * uses the invalid value from the start, while semi-global matching keeps a marker until the
 * median is done. Speckles go before the confidence is scored, because holes score 0.
 */
#include "stereo/matching/matching.h"

#include <cfloat>

#include "filters/window/rank_filter.h"
#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "stereo/disparity.h"
#include "stereo/matching/blocks.h"
#include "stereo/matching/confidence.h"
#include "stereo/matching/prefilters.h"
#include "stereo/matching/semi_global.h"
#include "stereo/matching/speckles.h"

namespace Stereo {
namespace {

bool IsWindowSize(int32_t size) { return size >= 5 && size <= 255 && size % 2 == 1; }

void CheckCap(int64_t cap) { ThrowUnless(cap >= 1 && cap <= 63, kStereoBadPrefilterCap); }

// The size counts only for the normalised response, the cap for any filter; without a filter
// neither is looked at.
void CheckPrefilter(const PrefilterOptions_struct& prefilter) {
  const uint32_t type = prefilter.prefilterType;
  ThrowUnless(type <= OVRA_PREFILTER_X_SOBEL, kStereoBadPrefilterType);
  if (type == OVRA_PREFILTER_NORMALIZED_RESPONSE)
    ThrowUnless(IsWindowSize(prefilter.prefilterSize), kStereoBadPrefilterSize);
  if (type != OVRA_PREFILTER_NONE) CheckCap(prefilter.prefilterCap);
}

// One past the largest disparity, in 64 bits because the sum of two 32-bit options may overflow.
int64_t EndOfRange(const auto& options) {
  return int64_t{options.minDisparity} + options.numberOfDisparities;
}

void CheckSearch(const auto& options, const GRImage_struct* left) {
  const int side = std::min(left->width, left->height), count = options.numberOfDisparities;
  ThrowUnless(IsWindowSize(options.windowSize) && options.windowSize < side, kStereoBadWindowSize);
  ThrowUnless(count > 0 && count % 16 == 0 && count < side && options.minDisparity % 16 == 0,
              kStereoBadDisparityRange);
  const float invalid = options.invalidDisparity;
  const uint32_t firstFree = uint32_t(kUnitsPerPixel * EndOfRange(options) + 1);
  ThrowUnless(!(invalid > DBL_EPSILON && invalid < float(firstFree)), kStereoBadInvalidDisparity);
}

// Only for a range that is really searched: any other just finds nothing.
void CheckRangeFits(const auto& options, const GRImage_struct* disparity) {
  // I16 pixels count 16ths, so the range may end at 2048 at most: the largest whole disparity is
  // then 2047, stored as 32752.
  const int limit = disparity->type == OVRA_IMAGE_I16 ? 32768 / kUnitsPerPixel : 32768;
  ThrowUnless(options.minDisparity >= -limit && EndOfRange(options) <= limit,
              kStereoBadDisparityRange);
}

void CheckImages(const MatchImages& images) {
  ThrowUnless(SameSize(images.left, images.right), kSizesDiffer);
  ThrowUnless(images.left->type == OVRA_IMAGE_U8 && images.right->type == OVRA_IMAGE_U8,
              kTypeNotSupported);
  CheckDisparityType(images.disparity);
}

// Without rows when there is no confidence image. The results are worked on while memory is still
// needed, so their old pixels are copied, in a hundredth of the time that matching takes.
Plane<int16_t> PrepareResults(const MatchImages& images) {
  const int width = images.left->width, height = images.left->height;
  // Checked before either result is touched, so a refusal leaves both as they were.
  ThrowUnless(!images.confidence || images.confidence->type == OVRA_IMAGE_I16, kTypeNotSupported);
  KeepOriginal(images.disparity);
  ThrowIfError(ResizeImage(images.disparity, width, height));
  if (!images.confidence) return {};
  KeepOriginal(images.confidence);
  ThrowIfError(ResizeImage(images.confidence, width, height));
  return WritablePixelsOf<PixelI16>(images.confidence);
}

// Whether a window, the largest disparity and a positive least one fit in together.
bool IsWideEnough(const BlockMatchingOptions_struct& options, int width) {
  // With a width of 100, a least disparity of 16 and a count of 64, 100 - 16 - 79 leaves 5
  // columns: a window of 5 fits, one of 7 does not.
  const int64_t first = std::max<int64_t>(EndOfRange(options) - 1, 0);
  return width - std::max(options.minDisparity, 0) - first >= options.windowSize;
}

template <class T>
void FillLeftBand(Plane<T> pixels, int64_t columns, T value) {
  columns = std::clamp<int64_t>(columns, 0, pixels.width);
  for (int y = 0; y < pixels.height; ++y) std::fill_n(pixels.row(y), columns, value);
}

// From a copy: filtering in place would move the pixels, whose address the caller may have kept.
void TakeMedian(GRImage_struct* disparity) {
  const AutoGRImage raw(disparity);
  ThrowIfError(CopyImagePixels(disparity, raw));
  // Counted from 0, rank 4 is the middle of nine values.
  ThrowIfError(NthOrderFilterImpl(raw, nullptr, disparity, 3, 3, /*rank=*/4));
}

template <class T>
void ReplaceDisparityMarker(Plane<T> pixels, float invalid) {
  const T stored = Truncated<T>(invalid);
  // The median picks one of the pixels instead of mixing them, so the marker survives exactly and
  // can be compared for equality.
  const auto rule = [stored](T pixel) { return pixel == kDisparityMarker ? stored : pixel; };
  ParallelMapPixels(pixels, rule, pixels);
}

double ConfidenceScale(const SemiGlobalMatching& method) {
  constexpr double kOfWindow7 = 1300;
  if (method.fixedConfidenceScale) return kOfWindow7;
  const int window = method.options->windowSize;
  // A window of 5 gives about 663, or 1061 with eight paths, so that the larger sums of larger
  // windows are judged by a larger scale.
  return window * window * kOfWindow7 / 49 * (method.options->eightPaths ? 1.6 : 1);
}

}  // namespace

void ComputeDisparity(const MatchImages& images, const BlockMatching& method) {
  const BlockMatchingOptions_struct& options = *method.options;
  CheckImages(images);
  CheckPrefilter(*method.prefilter);
  CheckSearch(options, images.left);
  const bool searched = IsWideEnough(options, images.left->width);
  if (searched) CheckRangeFits(options, images.disparity);
  const Plane<int16_t> confidence = PrepareResults(images);

  ForDisparityType(images.disparity->type, [&]<class P>(P) {
    const auto invalid = Rounded<ValueOf<P>>(options.invalidDisparity);
    // The search leaves out half a window at the top and the bottom, and may not run at all, so
    // those pixels must be invalid beforehand.
    ThrowIfError(FillImage(images.disparity, &invalid));
    const auto disparity = WritablePixelsOf<P>(images.disparity);
    if (searched) {
      const Prefiltered left(images.left, *method.prefilter),
          right(images.right, *method.prefilter);
      FindCorrespondenceBM(left.pixels(), right.pixels(), method, disparity, confidence);
    }
    if (method.filter->speckleRange != 0) FilterSpeckles(disparity, invalid, *method.filter);
    // Unmatched rows hold no margins, but their disparities are holes and score 0 whatever the
    // confidence image contains.
    if (images.confidence) MarginsToConfidence(disparity, options, confidence);
    if (method.keepLeftBand) return;
    // Only after the scores, whose window means take in disparities of this band.
    FillLeftBand(disparity, EndOfRange(options), invalid);
    FillLeftBand<int16_t>(confidence, EndOfRange(options), 0);
  });
}

void ComputeDisparity(const MatchImages& images, const SemiGlobalMatching& method) {
  const SGBMOptions_struct& options = *method.options;
  CheckCap(method.preFilterCap);
  CheckSearch(options, images.left);
  CheckImages(images);
  const int64_t width = images.left->width;
  // No room for a window is asked for here. In 640 columns, a least disparity from -624 to 624 is
  // searched, as it must be a multiple of 16.
  const bool searched = options.minDisparity < width && options.minDisparity > -width;
  if (searched) CheckRangeFits(options, images.disparity);
  const Plane<int16_t> confidence = PrepareResults(images);

  ForDisparityType(images.disparity->type, [&]<class P>(P) {
    const ValueOf<P> marker = kDisparityMarker;
    ThrowIfError(FillImage(images.disparity, &marker));
    const auto disparity = WritablePixelsOf<P>(images.disparity);
    if (searched) {
      FindCorrespondenceSGBM(PixelsOf<PixelU8>(images.left), PixelsOf<PixelU8>(images.right),
                             method, disparity, confidence);
    }
    // While holes still hold the marker, the median beside them does not depend on the caller's
    // invalid value.
    TakeMedian(images.disparity);
    const float invalid = options.invalidDisparity;
    // The plane was taken before the median and still holds only because the pixels stayed at
    // their address.
    ReplaceDisparityMarker(disparity, invalid);
    if (method.filter->speckleWindowSize >= 0 && method.filter->speckleRange > 0)
      FilterSpeckles(disparity, Rounded<ValueOf<P>>(invalid), *method.filter);
    if (images.confidence)
      CostsToConfidence(disparity, invalid, ConfidenceScale(method), confidence);
  });
}

}  // namespace Stereo
