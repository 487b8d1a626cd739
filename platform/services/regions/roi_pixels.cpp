/*
 * Turns contours into horizontal spans within a clip box and paints them into an 8-bit mask.
 * ForEachContourSpan picks the rasteriser for a kind, SpansOf gives each span the value it paints,
 * and Paint fills the background and lays the spans over it in list order, so a later contour wins
 * over an earlier one. The same painting into a small buffer tells whether a region has pixels
 * outside the mask.
 */
#include "platform/services/regions/roi_pixels.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <span>
#include <vector>

#include "platform/services/regions/rectangles.h"
#include "platform/services/regions/roi_shapes.h"
#include "platform/services/runtime/large_lists.h"

namespace {

// An interval of one row, as distances from a shape's centre.
struct Interval {
  // Both ends belong to the interval, and low above high means empty. Cutting only raises low or
  // lowers high, so an empty interval stays empty.
  double low, high;

  // The part where slope * dx + offset >= 0, within the tolerance of edges.
  Interval Where(double slope, double offset) const {
    offset += kEdgeTolerance;
    // Dividing by a negative slope turns the comparison round, so one sign bounds the left end and
    // the other the right. Slope 0.5 with offset 2 gives dx from -4 on, before the tolerance.
    if (slope > 0) return {std::max(low, -offset / slope), high};
    if (slope < 0) return {low, std::min(high, -offset / slope)};
    // Without a slope the row lies wholly inside or wholly outside.
    return offset >= 0 ? *this : Interval{1, 0};
  }
  Interval Within(Interval other) const {
    return {std::max(low, other.low), std::min(high, other.high)};
  }
};
constexpr Interval kWholeRow{-HUGE_VAL, HUGE_VAL};

// Clips while the numbers are still doubles, because the ends may be infinite and would not fit an
// int.
void Emit(int y, double centre, Interval interval, const RectBounds& clip, SpanSink sink) {
  const auto [low, high] = Interval{centre + interval.low, centre + interval.high}.Within(
      {double(clip.left), clip.right - 1.0});
  if (low > high) return;
  // Only whole x inside count: 2.3 to 5.9 gives pixels 3 to 5 and end 6, while 3.2 to 3.8 gives 4
  // and 4, hence no span.
  const int first = int(std::ceil(low)), end = int(std::floor(high)) + 1;
  if (first < end) sink(y, first, end);
}

void RotatedRectSpans(const int32_t* words, const RectBounds& clip, SpanSink sink) {
  // Not by way of radians, whose error would cost a long rectangle its edges at quarter turns.
  const PointDouble direction = ScreenDirection(AngleDegrees(words[4]));
  const double cosine = direction.x, sine = -direction.y;
  // Half sizes run between pixel centres: edges 2 and 7 hold pixels 2 to 6, so the half width is 2
  // and the centre 4. Converting first keeps the difference from overflowing.
  const double halfWidth = (double(words[2]) - words[0] - 1) / 2;
  const double halfHeight = (double(words[3]) - words[1] - 1) / 2;
  for (int y = clip.top; y < clip.bottom; ++y) {
    const double dy = y - (words[1] + halfHeight);
    // Along the width a pixel lies at dx * cosine - dy * sine, along the height at dx * sine + dy
    // * cosine. Each pair of cuts keeps one of these within plus and minus its half size.
    const Interval inside = kWholeRow.Where(cosine, halfWidth - dy * sine)
                                .Where(-cosine, halfWidth + dy * sine)
                                .Where(sine, halfHeight + dy * cosine)
                                .Where(-sine, halfHeight - dy * cosine);
    Emit(y, words[0] + halfWidth, inside, clip, sink);
  }
}

// The largest number whose square is at most `limit`; -1 for a negative limit.
double FloorRoot(int64_t limit) {
  if (limit < 0) return -1;
  // The root of a large number may be rounded, so the search starts above it and steps down in
  // exact integers: 24 starts at 5 and ends at 4.
  int64_t root = int64_t(std::sqrt(double(limit))) + 1;
  while (root * root > limit) --root;
  return double(root);
}

// The ring is half a pixel wider on either side, so that equal radii give a closed line.
void AnnulusSpans(const int32_t* words, const RectBounds& clip, SpanSink sink) {
  const int64_t inner = words[2], outer = words[3];
  const PointDouble start = ScreenDirection(AngleDegrees(words[4]));
  const PointDouble end = ScreenDirection(AngleDegrees(words[5]));
  const double sweep = AnnulusSweepDegrees(words);
  for (int y = clip.top; y < clip.bottom; ++y) {
    const int64_t dy = int64_t{y} - words[1];
    // For whole numbers, a square sum up to r * (r + 1) is the same as a distance below r + 0.5.
    // With both radii 5, the centre row has last 5 and hole 4, which leaves just dx -5 and 5.
    const double last = FloorRoot(outer * (outer + 1) - dy * dy);
    // In a row that misses the hole, -1 makes both parts reach dx 0, so the centre pixel may be
    // sent twice.
    const double hole = inner > 0 ? FloorRoot(inner * (inner - 1) - dy * dy) : -1;
    const auto emit = [&](Interval interval) { Emit(y, words[0], interval, clip, sink); };
    // Each ray's line cuts the plane in two, and the sector lies on one side of each.
    const Interval afterStart = kWholeRow.Where(start.y, -start.x * dy);
    const Interval beforeEnd = kWholeRow.Where(-end.y, end.x * dy);
    for (const Interval part : {Interval{-last, -hole - 1}, Interval{hole + 1, last}}) {
      if (sweep == 360) {
        emit(part);
      } else if (sweep <= 180) {
        // Up to half a turn the sector is what both half planes share.
        emit(part.Within(afterStart).Within(beforeEnd));
      } else {
        // Beyond half a turn it is what either of them holds, so the two spans may overlap.
        emit(part.Within(afterStart));
        emit(part.Within(beforeEnd));
      }
    }
  }
}

void PolylineSpans(std::span<const Point_struct> points, const RectBounds& clip, SpanSink sink) {
  // The first line runs from the first point to itself, so a lone point still shows.
  for (size_t i = 0; i < points.size(); ++i)
    ForEachLineSpan({points[i ? i - 1 : 0], points[i]}, clip, sink);
}

// In a region of nothing but holes, they count as included.
bool HolesTakeAway(const ROI_struct* roi) {
  for (const ROIContour_struct& contour : ContoursOf(roi)) {
    if (!contour.excluded) return true;
  }
  return false;
}

struct MaskSpan {
  int y, first, end;
  uint8_t value;
};

// What to paint within the clip, on pixels that hold `outside`.
LargeVector<MaskSpan> SpansOf(const ROI_struct* roi, const RectBounds& clip, uint8_t inside,
                              uint8_t outside) {
  LargeVector<MaskSpan> spans;
  // The clamp keeps a reversed clip from asking for a huge size and a tall one from reserving much
  // in advance.
  spans.reserve(std::clamp(clip.bottom - clip.top, 0, 4096));  // one in a row is usual
  const bool holesTakeAway = HolesTakeAway(roi);
  for (const ROIContour_struct& contour : ContoursOf(roi)) {
    // A hole paints the background value, so it clears only what stands before it in the list; a
    // later contour can fill the place again.
    const uint8_t value = contour.excluded && holesTakeAway ? outside : inside;
    ForEachContourSpan(&contour, clip, [&](int y, int first, int end) {
      spans.push_back({y, first, end, value});
    });
  }
  return spans;
}

// `pixels` shows the part of the plane from `origin` on.
void Paint(std::span<const MaskSpan> spans, Plane<uint8_t> pixels, Point_struct origin,
           uint8_t outside) {
  if (pixels.empty()) return;
  if (pixels.step == pixels.width) {
    std::memset(pixels.first, outside, pixels.step * pixels.height);
  } else {
    // Rows with a gap between them are filled one by one, which leaves the bytes in the gap as
    // they were.
    for (int y = 0; y < pixels.height; ++y) std::memset(pixels.row(y), outside, pixels.width);
  }
  for (const auto [y, first, end, value] : spans)
    std::memset(&pixels(first - origin.x, y - origin.y), value, end - first);
}

// Extents may be wider than the pixels, and a hole may cut off what sticks out, so the part is
// painted. One too large for that is taken to have pixels.
bool HasPixelsIn(const ROI_struct* roi, const RectBounds& part) {
  constexpr double kLargestPart = 1 << 22;
  if (IsEmpty(part)) return false;
  // Computed in doubles, since sides of up to 32 bits would overflow. What passes has at most
  // 4,194,304 pixels, so the int arithmetic below holds.
  if ((double(part.right) - part.left) * (double(part.bottom) - part.top) > kLargestPart)
    return true;
  const int width = part.right - part.left, height = part.bottom - part.top;
  std::vector<uint8_t> pixels(width * height);
  Paint(SpansOf(roi, part, 1, 0), {pixels.data(), width, width, height}, {part.left, part.top}, 0);
  return std::memchr(pixels.data(), 1, pixels.size());
}

bool SticksOut(const ROI_struct* roi, int width, int height) {
  // Holes that take away add no pixels, so their extents need no search.
  const RectBounds extents = CalcROIExtents(roi, /*withHoles=*/!HolesTakeAway(roi));
  // The strips above and below take the full width, those at the sides only the mask's rows, so
  // they do not overlap.
  const RectBounds sides[] = {{INT32_MIN, INT32_MIN, INT32_MAX, 0},
                              {INT32_MIN, height, INT32_MAX, INT32_MAX},
                              {INT32_MIN, 0, 0, height},
                              {width, 0, INT32_MAX, height}};
  return std::ranges::any_of(
      sides, [&](const RectBounds& side) { return HasPixelsIn(roi, Intersection(extents, side)); });
}

}  // namespace

void ForEachContourSpan(const ROIContour_struct* contour, const RectBounds& clip, SpanSink sink) {
  RectBounds extents;
  // Throws before the cases below index the contour's words.
  ThrowIfError(CalcROIContourExtents(contour, &extents));
  // Limiting the rows to the contour's own extents spares the row loops a tall clip.
  const RectBounds visible = Intersection(extents, clip);
  if (IsEmpty(visible)) return;
  const auto points = ContourPoints(contour);
  switch (contour->kind) {
    case OVRA_CONTOUR_POINT:
    case OVRA_CONTOUR_RECT:
      for (int y = visible.top; y < visible.bottom; ++y) sink(y, visible.left, visible.right);
      return;
    case OVRA_CONTOUR_LINE:
      return ForEachLineSpan({points[0], points[1]}, visible, sink);
    case OVRA_CONTOUR_OVAL:
      // The oval gets its whole box beside the clip, because a cut box would give another curve.
      return ForEachOvalSpan(extents, visible, sink);
    case OVRA_CONTOUR_POLYGON:
    case OVRA_CONTOUR_CLOSED_PATH:
      return ForEachPolygonSpan(points, visible, sink);
    case OVRA_CONTOUR_ANNULUS:
      return AnnulusSpans(contour->words, visible, sink);
    case OVRA_CONTOUR_ROTATED_RECT:
      return RotatedRectSpans(contour->words, visible, sink);
    // Open lists of points and unknown kinds are drawn as connected lines.
    default:
      return PolylineSpans(points, visible, sink);
  }
}

Status ROIToMaskImpl2(GRImage_struct* mask, int width, int height, const ROI_struct* roi,
                      int inside, int outside, uint32_t* sticksOut) {
  return StatusOf([&] {
    ThrowUnless(mask, kNotAnImage);
    ThrowUnless(roi, kNullPointer);
    ThrowUnless(mask->type == OVRA_IMAGE_U8, kTypeNotSupported);
    for (const ROIContour_struct& contour : ContoursOf(roi)) {
      // A negative minimum exempts a kind from validation.
      if (MinimumWordCount(contour.kind) >= 0) ThrowIfError(ValidateROIContour(&contour));
    }

    const bool fitted = width == kSizeOfRegion && height == kSizeOfRegion;
    Point_struct origin{};
    if (fitted) {
      // Holes count towards the size. Extents 10, 20, 15, 28 give a mask of 5 by 8 with offset 10,
      // 20.
      const RectBounds extents = CalcROIExtents(roi);
      origin = {extents.left, extents.top};
      ThrowUnless(!__builtin_sub_overflow(extents.right, extents.left, &width) &&
                      !__builtin_sub_overflow(extents.bottom, extents.top, &height),
                  kOutOfMemory);
    }
    const auto background = Saturate<uint8_t>(outside);
    // Spans and the answer for `sticksOut` are worked out before the image is resized, so a
    // failure there leaves the mask as it was. Values are cut to a byte: 300 paints 255.
    const LargeVector<MaskSpan> spans = SpansOf(roi, BoundsOf({origin.y, origin.x, height, width}),
                                                Saturate<uint8_t>(inside), background);
    if (sticksOut) *sticksOut = !fitted && SticksOut(roi, width, height);
    ThrowIfError(ResizeImage(mask, width, height));
    ThrowIfError(SetOffset(mask, origin.x, origin.y));
    Paint(spans, WritablePixelsOf<PixelU8>(mask), origin, background);
  });
}
