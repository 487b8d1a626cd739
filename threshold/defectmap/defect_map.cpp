/*
 * Draws, for each match of a pattern search, a map of how far the found pixels differ from the
 * template. The inputs come from the score map calculator of the image and are checked before any
 * pixel is worked on. Differences are squared, averaged over a square window and, if there is a
 * weight image, multiplied by weights, all in working images that the matches share; the result is
 * then copied to the caller's map and calibrated if the image is.
 */
#include "threshold/defectmap/defect_map.h"

#include <cfloat>

#include "calibration/view/view.h"
#include "geometry/points.h"
#include "geometry/rotated_outline.h"
#include "operators/levels/grey_corrections.h"
#include "operators/pixelwise/arithmetic.h"
#include "operators/statistics/pixel_range.h"
#include "platform/kernels/convolve.h"
#include "platform/kernels/plane_pixels.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/angles.h"
#include "threshold/defectmap/map_calibration.h"
#include "threshold/defectmap/score_map.h"

namespace {

// The square of this, 2^24, fits an int and is exact as a float, which the window's area in
// AverageOverWindows relies on.
constexpr int kLargestWindow = 4096;  // its half is the border of a working image

size_t AreaOf(const PatternSearchInputs& search) {
  return size_t(search.templateWidth) * size_t(search.templateHeight);
}

void Check(const PatternSearchInputs& search) {
  const GRImage_struct *weights = search.weightImage, *mask = search.maskImage;
  ThrowUnless(search.matchCount > 0, kDefectMapNoMatch);
  ThrowUnless(!weights || weights->type == OVRA_IMAGE_FLOAT, kDefectMapBadWeightType);
  ThrowUnless(!mask || mask->type == OVRA_IMAGE_U8, kTypeNotSupported);
  ThrowUnless(search.templateWidth > 0 && search.templateHeight > 0, kSizesDiffer);
  for (const GRImage_struct* image : {weights, mask}) {
    ThrowUnless(
        !image || (image->width == search.templateWidth && image->height == search.templateHeight),
        kSizesDiffer);
  }
  // Samples cover either the whole template or just the pixels where the mask is 0. The mask's
  // size must have been checked by now, and a match count of 0 ruled out, since the next check
  // divides by it.
  const size_t samples = search.templateSamples.size(), matches = search.matchCount;
  ThrowUnless(samples == AreaOf(search) || (mask && samples == CountZeros(PixelsOf<PixelU8>(mask))),
              kSizesDiffer);
  // Dividing avoids a product that could overflow, and rounding down does no harm: 3 matches of
  // 100 samples need 300, and 299 / 3 gives 99, which is refused.
  ThrowUnless(search.matchSamples.size() / matches >= samples &&
                  search.matchPositions.size() >= matches && search.matchAngles.size() >= matches,
              kSizesDiffer);
}

// 1 where the source is least, and less where it is greater.
void ComputeWeights(const GRImage_struct* source, GRImage_struct* weights) {
  const float greatest = PixelValueRangeOf(source).maximum;
  // A greatest value near 0 cannot be a divisor. The distance from 1 is taken instead, so an image
  // of zeros weighs 1 everywhere.
  if (std::abs(greatest) < FLT_EPSILON) {
    return ThrowIfError(ImageArithmeticImpl(source, nullptr, weights, 1,
                                            PixelOperation::kAbsoluteDifferenceConstant));
  }
  ThrowIfError(
      ImageArithmeticImpl(source, nullptr, weights, greatest, PixelOperation::kDivideConstant));
  ThrowIfError(InverseImpl(weights, nullptr, weights));
}

void SquareDifferences(const PatternSearchInputs& search, size_t match, Plane<float> out) {
  const float* expected = search.templateSamples.data();
  const float* found = search.matchSamples.data() + match * search.templateSamples.size();
  const bool maskedHaveSamples = search.templateSamples.size() == AreaOf(search);
  const auto mask = search.maskImage ? PixelsOf<PixelU8>(search.maskImage) : Plane<const uint8_t>{};
  size_t sample = 0;
  for (int y = 0; y < out.height; ++y) {
    for (int x = 0; x < out.width; ++x) {
      const bool masked = !mask.empty() && mask(x, y);
      const float difference = masked ? 0 : expected[sample] - found[sample];
      out(x, y) = difference * difference;
      // A masked pixel uses up a sample only if the samples cover the whole template. With the
      // second of 4 pixels masked, the third pixel takes sample 2 of 4, but sample 1 of 3.
      sample += !masked || maskedHaveSamples;
    }
  }
}

// In place, first along the rows and then down the columns. Both images have half the window as
// their border.
void AverageOverWindows(GRImage_struct* image, GRImage_struct* spare, int windowSize) {
  // Summing rows and then columns takes two passes of windowSize terms a pixel instead of one of
  // windowSize squared. Each pass reads beyond the edge, so the border has to be mirrored anew
  // from the row sums before the second one.
  const std::vector<float> ones(windowSize, 1);
  const Plane<float> pixels = WritablePixelsOf<PixelFloat32>(image);
  const Plane<float> rowSums = WritablePixelsOf<PixelFloat32>(spare);
  ThrowIfError(MirrorBorder(image));
  Convolve(pixels, rowSums, {ones.data(), windowSize, windowSize, 1}, /*divisor=*/1);
  ThrowIfError(MirrorBorder(spare));
  Convolve(rowSums, pixels, {ones.data(), 1, 1, windowSize}, /*divisor=*/1);
  MapPixels(
      pixels, [area = float(windowSize * windowSize)](float sum) { return sum / area; }, pixels);
}

void Calibrate(const GRImage_struct* image, const PatternSearchInputs& search, size_t match,
               GRImage_struct* map) {
  // Three corners of the match in the image are paired with the same corners of the map, in the
  // same order. The map's corners are pixel positions, so a width of 100 puts the right one at 99.
  const RotatedOutline corners =
      ComputeRotatedRectCorners(search.matchPositions[match], search.templateWidth,
                                search.templateHeight, float(ToRadians(search.matchAngles[match])));
  const double right = search.templateWidth - 1, bottom = search.templateHeight - 1;
  ThrowIfError(
      CalibrateDefectMap(image, {ToDouble(corners[0]), ToDouble(corners[1]), ToDouble(corners[2])},
                         map, {{{0, 0}, {right, 0}, {right, bottom}}}));
}

}  // namespace

Status CalculateDefectMapImpl(const GRImage_struct* image, int32_t windowSize, ImageList maps) {
  return StatusOf([&] {
    ThrowUnless(IsInteger(image->type), kTypeNotSupported);
    ThrowUnless(!maps.empty(), kDefectMapNoImage);
    // Kept until the end, as `search` may refer to what it holds.
    const auto calculator = GetScoreMapCalculator(image);
    const PatternSearchInputs& search = calculator->inputs();
    Check(search);
    ThrowUnless(windowSize >= 1 && windowSize <= kLargestWindow, kBadWindowSize);

    const AutoGRImage weights(OVRA_IMAGE_FLOAT);
    if (search.weightImage) ComputeWeights(search.weightImage, weights);
    const AutoGRImage scores(OVRA_IMAGE_FLOAT, search.templateWidth, search.templateHeight,
                             windowSize / 2);
    const AutoGRImage spare(scores.get());
    // With 5 maps and 3 matches, the last two maps are left as they are. If a later match fails,
    // the maps before it stay written.
    for (size_t i = 0; i < std::min<size_t>(maps.size(), search.matchCount); ++i) {
      SquareDifferences(search, i, WritablePixelsOf<PixelFloat32>(scores));
      AverageOverWindows(scores, spare, windowSize);
      // Weighting comes after averaging, so that a weight scales the score of its own pixel and
      // does not spread to its neighbours.
      if (search.weightImage)
        ThrowIfError(ImageArithmeticImpl(scores, weights, scores, 0, PixelOperation::kMultiply));
      KeepOriginal(maps[i]);  // the next one needs memory, and far more time than a copy
      ThrowIfError(CopyAttributes(scores, maps[i]));
      ThrowIfError(CopyImagePixels(scores, maps[i]));
      if (ImageCalibrationView(image).IsCalibrated()) Calibrate(image, search, i, maps[i]);
    }
  });
}
