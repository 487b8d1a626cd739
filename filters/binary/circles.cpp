/*
 * Finds round particles by their distance map: a peak in the map is the centre of a circle, and
 * its height is the radius. FindCirclesImpl builds the map, FindCores turns its peaks into
 * labelled cores, and CirclesOf reduces each core to one circle. Then the circles are checked
 * against the radius limits, and the cores and outlines are painted. The labels tie these stages
 * together: the circle at index i comes from label i + 1.
 */
#include "filters/binary/circles.h"

#include <ranges>

#include "filters/binary/danielsson.h"
#include "filters/morphology/morphology.h"
#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "frame/regions/labelled_runs.h"
#include "platform/kernels/runs.h"
#include "platform/services/regions/raster.h"
#include "platform/services/regions/rectangles.h"
#include "platform/services/runtime/large_lists.h"

namespace {

constexpr int kPeakReach = 2, kPeakSide = 2 * kPeakReach + 1;

// A plateau that goes on beyond the peaks is a ridge. Two sweeps take back what they reach of it.
void SuppressRidges(Plane<const int16_t> distances, Plane<uint8_t> peaks) {
  // The peaks are listed beforehand because the sweeps clear them on the way.
  LargeVector<Point_struct> found;
  for (int y = 0; y < peaks.height; ++y) {
    // Skips a run of zeros each time. In the row 0 0 1 1 0 it stops at 2, then at 3, and then
    // reaches the width, 5.
    for (int x = -1; (x = EndOfRun<uint8_t>(peaks.line(y), x + 1, 0)) < peaks.width;)
      found.push_back({x, y});
  }
  // A cleared peak counts as a gap for the next one, so clearing travels along a plateau. The
  // neighbours need no bounds check, since peaks keep two pixels away from the edge.
  const auto suppress = [&](Point_struct p) {
    for (int y = p.y - 1; y <= p.y + 1; ++y) {
      for (int x = p.x - 1; x <= p.x + 1; ++x) {
        if (!peaks(x, y) && distances(x, y) == distances(p.x, p.y)) peaks(p.x, p.y) = 0;
      }
    }
  };
  // The first sweep carries the clearing right and down, the second left and up.
  std::ranges::for_each(found, suppress);
  std::ranges::for_each(found | std::views::reverse, suppress);
}

LabelledRuns FindCores(GRImage_struct* distanceImage) {
  const AutoGRImage highest(OVRA_IMAGE_I16);
  const AutoGRImage peaks(OVRA_IMAGE_U8, distanceImage->width, distanceImage->height);
  ThrowIfError(GrayMorphologyImpl(distanceImage, highest,
                                  StructuringElement::Box(kPeakSide, kPeakSide), MorphDilation));
  const auto distances = PixelsOf<PixelI16>(distanceImage);
  const RectBounds inner{kPeakReach, kPeakReach, peaks->width - kPeakReach,
                         peaks->height - kPeakReach};
  // A pixel is a peak if nothing in its 5 by 5 window is higher. The test for more than 0 keeps
  // out flat background, where both values are 0.
  const auto isPeak = [](int16_t own, int16_t most) { return uint8_t((own == most) & (own > 0)); };
  ParallelMapPixels(PartOf(WritablePixelsOf<PixelU8>(peaks), inner), isPeak,
                    PartOf(distances, inner), PartOf(PixelsOf<PixelI16>(highest), inner));
  SuppressRidges(distances, WritablePixelsOf<PixelU8>(peaks));
  return {peaks, /*eightConnected=*/true};
}

std::vector<DetectedCircle_struct> CirclesOf(const LabelledRuns& cores,
                                             Plane<const int16_t> distances) {
  struct Sums {
    int64_t x, y, count;
    int32_t radius;  // the same for all pixels of a core
  };
  std::vector<Sums> sums(cores.count());
  for (int y = 0; y < cores.height(); ++y) {
    for (const auto [begin, end, label] : cores.row(y)) {
      // Labels start at 1. Neighbouring peaks lie in each other's windows, so they have equal
      // distances, and it does not matter which pixel sets the radius last.
      Sums& core = sums[label - 1];
      for (int x = begin; x < end; ++x)
        core = {core.x + x, core.y + y, core.count + 1, distances(x, y)};
    }
  }
  std::vector<DetectedCircle_struct> circles;
  // The centre is the mean, rounded down: columns 10 and 11 give 21 / 2 = 10. The last field
  // counts the pixels of the core, not of the circle.
  for (const auto [x, y, count, radius] : sums)
    circles.push_back({int32_t(x / count), int32_t(y / count), radius, int32_t(count)});
  return circles;
}

// As far as they lie in the image. A circle with a negative radius has no outline.
std::vector<Point_struct> OutlinesOf(std::span<const DetectedCircle_struct> circles,
                                     const GRImage_struct* image) {
  std::vector<Point_struct> outlines;
  for (const DetectedCircle_struct& circle : circles) {
    for (const auto [dx, dy] : GetBresenhamCircle(circle.radius)) {
      const Point_struct point{circle.x + dx, circle.y + dy};
      if (IsInside(image, point)) outlines.push_back(point);
    }
  }
  return outlines;
}

}  // namespace

Status FindCirclesImpl(const GRImage_struct* source, GRImage_struct* destination,
                       float minimumRadius, float maximumRadius,
                       TypedArray1D<DetectedCircle_struct>& circles, bool keepsRejected) {
  return StatusOf([&] {
    ThrowUnless(source && destination, kNotAnImage);
    ThrowUnless(source->type == OVRA_IMAGE_U8, kTypeNotSupported);
    ThrowUnless(source->width >= kPeakSide && source->height >= kPeakSide, kNoPixels);
    ThrowUnless(destination->type == OVRA_IMAGE_U8, kTypeNotSupported);

    const AutoGRImage distances(OVRA_IMAGE_I16, source->width, source->height, kPeakReach);
    MapDistances(source, distances);
    const LabelledRuns cores = FindCores(distances);
    std::vector<DetectedCircle_struct> found = CirclesOf(cores, PixelsOf<PixelI16>(distances));
    std::vector<uint32_t> shown;
    for (DetectedCircle_struct& circle : found) {
      // A limit that is NAN makes the comparison false, so no circle fits.
      const bool fits =
          float(circle.radius) >= minimumRadius && float(circle.radius) <= maximumRadius;
      // Radii of 3, 9 and 5 with limits 4 and 10 give 0, 2, 3.
      shown.push_back(fits ? uint32_t(shown.size()) + 1 : 0);
      if (!fits) circle.radius = -circle.radius;
    }
    // This has to follow the loop, because shown is ordered by label and erasing moves the
    // circles.
    if (!keepsRejected) std::erase_if(found, [](const auto& circle) { return circle.radius < 0; });
    circles.Assign(found);
    // Everything needed from the source is taken before the destination is prepared, since both
    // may be the same image.
    const std::vector<Point_struct> outlines = OutlinesOf(found, source);

    if (found.empty()) KeepOriginal(destination);  // the caller's empty list is allocated later
    PrepareDestination(source, destination);
    cores.Paint(destination, UINT8_MAX, shown);
    const auto pixels = WritablePixelsOf<PixelU8>(destination);
    for (const auto [x, y] : outlines) pixels(x, y) = UINT8_MAX;
  });
}
