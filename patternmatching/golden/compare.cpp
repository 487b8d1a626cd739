/*
 * Shows where a part differs from its golden template. The part is warped from the image onto the
 * template's grid, matched in intensity if asked, and reduced to signed differences, positive
 * where it is brighter. Differences that the mask excludes are cleared, and what remains is marked
 * and warped back into each output. These steps work in place on one 16-bit image, so their order
 * matters: the correction needs levels, while the mask and the marks need differences.
 */
#include <numeric>

#include "filters/morphology/morphology.h"
#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "geometry/points.h"
#include "geometry/sampling/projective_warp.h"
#include "operators/levels/equalize.h"
#include "ovra/morphology.h"
#include "patternmatching/golden/alignment.h"
#include "patternmatching/golden/golden.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/angles.h"

namespace Inspection {
namespace {

enum IntensityCorrection { kAsItIs, kByHistogram, kByMean };
enum MaskBit { kEdgeBit = 1, kNeverBit = 2 };
enum Label { kDarkLabel = 1, kBrightLabel = 2 };
constexpr uint32_t kNearestPixel = 0, kBetweenPixels = 1;
// No pixel of a U8 image has this level, so it can stand for a missing one. It must be tested
// before a level is used as an index.
constexpr int16_t kBeyondImage = INT16_MIN;  // as a level of the part

using Corners = std::array<PointFloat, 4>;

// Clockwise from the top left, the order in which the placed corners are paired with these.
Corners CornersOf(const GRImage_struct* image) {
  const float right = float(image->width - 1), bottom = float(image->height - 1);
  return {{{0, 0}, {right, 0}, {right, bottom}, {0, bottom}}};
}

Corners ComputeGoldenCorners(const PatternMatchRecord& location, const Template& learnt) {
  ThrowUnless(location.scale > 0, kGoldenBadScale);
  const float radians = float(ToRadians(location.rotation));
  const RotatedOutline outline = ComputeRotatedRectCorners(
      location.position, learnt.mask->width, learnt.mask->height, radians, location.scale / 100);
  const float sine = std::sin(radians), cosine = std::cos(radians);
  const auto [x, y] = learnt.originOffset;
  Corners corners;
  // The offset is turned with the template but not scaled. An offset of (10, 5) moves the corners
  // by (-10, -5) at rotation 0 and by (-5, 10) at 90 degrees.
  for (int i = 0; i < 4; ++i)
    corners[i] = {outline[i].x - (x * cosine + y * sine), outline[i].y - (y * cosine - x * sine)};
  return corners;
}

// What lies between the corners and within the image.
PolygonRows RowsWithin(const Corners& corners, const GRImage_struct* image) {
  const auto closed = [](const Corners& c) {
    return MakeClosedQuadrilateral(c[0], c[1], c[2], c[3]);
  };
  return CalculateEdges(ClipPolygonToConvexPolygonD(closed(corners), closed(CornersOf(image))));
}

// How often each level comes.
using LevelCounts = std::array<int32_t, 256>;

double MeanOf(const LevelCounts& counts) {
  double sum = 0, count = 0;
  for (int level = 0; level < 256; ++level) {
    sum += double(level) * counts[level];
    count += counts[level];
  }
  // Without any pixels the mean is 0, so a part wholly outside the image causes no division by 0.
  return count > 0 ? sum / count : 0;
}

// Gives the part the template's histogram or mean. Only the pixels that it has count, on both
// sides.
void CorrectIntensity(Plane<int16_t> part, Plane<const uint8_t> golden, int32_t correction) {
  LevelCounts found{}, expected{};
  for (int y = 0; y < part.height; ++y) {
    for (int x = 0; x < part.width; ++x) {
      if (part(x, y) == kBeyondImage) continue;
      ++found[part(x, y)];
      ++expected[golden(x, y)];
    }
  }
  std::array<int16_t, 256> corrected;
  if (correction == kByHistogram) {
    corrected = BuildHistogramMatchingTable(found, expected);
  } else {
    // The table adds the difference of the means, cut to a whole number: 120.7 against 100 adds
    // 20. Level 250 then becomes 270, which 16 bits hold without clipping.
    std::iota(corrected.begin(), corrected.end(), int16_t(MeanOf(expected) - MeanOf(found)));
  }
  for (int y = 0; y < part.height; ++y) {
    for (int16_t& level : part.line(y)) {
      if (level != kBeyondImage) level = corrected[level];
    }
  }
}

// What lies beyond the image does not differ.
void SubtractGolden(Plane<int16_t> part, Plane<const uint8_t> golden) {
  const auto difference = [](int16_t level, uint8_t good) {
    return level == kBeyondImage ? int16_t{0} : int16_t(level - good);
  };
  ParallelMapPixels(part, difference, part, golden);
}

void ClearWhere(Plane<int16_t> differences, const GRImage_struct* mask, uint8_t bits) {
  ParallelMapPixels(
      differences, [=](int16_t value, uint8_t marks) { return marks & bits ? int16_t{0} : value; },
      differences, PixelsOf<PixelU8>(mask));
}

void ClearIgnored(Plane<int16_t> differences, const GRImage_struct* mask, int32_t edgeThickness) {
  // At thickness 0 only pixels with `kNeverBit` are ignored; from 1 on, marked edges are too.
  ClearWhere(differences, mask, edgeThickness == 0 ? uint8_t{kNeverBit} : UINT8_MAX);
  // Thickness 1 and 2 grow the edges by nothing, 3 by one pixel and 5 by two. Growth beyond the
  // longer side would change nothing more, so it is capped there.
  const int growth = std::min((edgeThickness - 1) / 2, std::max(mask->width, mask->height));
  if (growth < 1) return;
  const AutoGRImage edges(OVRA_IMAGE_U8, mask->width, mask->height, 1);
  // Only edges are widened; areas marked with `kNeverBit` alone keep their size.
  MapPixels(
      WritablePixelsOf<PixelU8>(edges), [](uint8_t marks) { return uint8_t(marks & kEdgeBit); },
      PixelsOf<PixelU8>(mask));
  ThrowIfError(MorphologyImpl(edges, edges, {}, MorphDilation, growth));
  ClearWhere(differences, edges, UINT8_MAX);
}

// What one output shows, on the template's grid. Without thresholds, a difference of the other kind
// is negative, so that interpolation weighs it in before the result is limited.
void MarkDefects(Plane<const int16_t> differences, Plane<int16_t> marks, bool showsBright,
                 bool showsDark, const GoldenCompareOptions& options) {
  if (!options.thresholdDefects) {
    const auto size = [=](int16_t d) {
      // Bright alone gives `d`, dark alone `-d`, and both together the absolute value.
      return int16_t(showsDark && (d < 0 || !showsBright) ? -d : d);
    };
    return ParallelMapPixels(marks, size, differences);
  }
  // A kind that is not shown gets a limit that no difference reaches. The least threshold of 1
  // keeps equal pixels unmarked and the two labels apart: with both at 30, 40 becomes 2, -40
  // becomes 1 and 0 stays 0.
  const auto least = [](bool shown, float threshold) {
    return shown ? Saturate<int16_t>(std::max(1.f, threshold)) : kHighest<int16_t>;
  };
  const int16_t bright = least(showsBright, options.brightThreshold);
  const auto dark = int16_t(-least(showsDark, options.darkThreshold));
  const auto label = [=](int16_t d) {
    return int16_t((d >= bright) * kBrightLabel + (d <= dark) * kDarkLabel);
  };
  ParallelMapPixels(marks, label, differences);
}

}  // namespace

RotatedOutline CompareGoldenTemplateImpl(const GRImage_struct* image, const GRImage_struct* golden,
                                         GRImage_struct* bright, GRImage_struct* dark,
                                         const GoldenCompareOptions& options,
                                         const PatternMatchRecord& location) {
  const std::shared_ptr<const Template> learnt = GetGoldenTemplate(golden);
  ThrowUnless(bright || dark, kGoldenNoOutputImage);
  for (const GRImage_struct* given : std::array<const GRImage_struct*, 3>{image, bright, dark})
    ThrowUnless(!given || given->type == OVRA_IMAGE_U8, kTypeNotSupported);
  const Corners own = CornersOf(golden);
  Corners placed = ComputeGoldenCorners(location, *learnt);
  PerspectiveMapping mapping = ComputeWarpMatrix(own, placed);
  // As unsigned numbers, negative modes are large and are refused by the same comparison.
  ThrowUnless(uint32_t(options.alignmentMode) <= 1, kGoldenBadAlignmentMode);
  ThrowUnless(uint32_t(options.intensityCorrection) <= kByMean, kGoldenBadIntensityCorrection);
  ThrowUnless(options.edgeThickness >= 0, kGoldenBadEdgeThickness);
  if (options.alignmentMode == 1) {
    mapping = RefineGoldenAlignment(golden, image, mapping, learnt->alignmentPoints);
    // The corners must follow the refined mapping, as they bound what is drawn and are returned as
    // the outline.
    for (int i = 0; i < 4; ++i) placed[i] = ToFloat(Project(mapping.G, ToDouble(own[i])));
  }

  const AutoGRImage part(OVRA_IMAGE_I16, golden->width, golden->height), marks(part.get());
  const PolygonRows all = RowsWithin(own, part), covered = RowsWithin(placed, image);
  WarpImageProjective(part,
                      {image, mapping.G, all.spans, all.firstRow, kBetweenPixels, kBeyondImage});
  const Plane<int16_t> differences = WritablePixelsOf<PixelI16>(part);
  if (options.intensityCorrection != kAsItIs)
    CorrectIntensity(differences, PixelsOf<PixelU8>(golden), options.intensityCorrection);
  SubtractGolden(differences, PixelsOf<PixelU8>(golden));
  ClearIgnored(differences, learnt->mask, options.edgeThickness);

  // If one image serves as both outputs it is drawn once, and both comparisons in the loop below
  // hold for it, so it shows both kinds.
  const std::array outputs{bright, dark == bright ? nullptr : dark};
  for (GRImage_struct* output : outputs) {
    if (output) PrepareDestination(image, output);
  }
  for (GRImage_struct* output : outputs) {
    if (!output) continue;
    // `marks` is written anew for each output, while `differences` stays as it is for the next.
    MarkDefects(differences, WritablePixelsOf<PixelI16>(marks), output == bright, output == dark,
                options);
    // `mapping.G` leads from the template to the image and `mapping.H` back. Labels take the
    // nearest pixel, because a value between 0 and the bright label 2 could come out as 1, the
    // dark label.
    WarpImageProjective(output,
                        {marks, mapping.H, covered.spans, covered.firstRow,
                         options.thresholdDefects ? kNearestPixel : kBetweenPixels, /*fill=*/0});
  }
  return {placed[0], placed[1], placed[2], placed[3], placed[0]};
}

}  // namespace Inspection
