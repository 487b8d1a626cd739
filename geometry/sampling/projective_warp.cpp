/*
 * Finds the projective mapping between two sets of four corners, clips polygons to a convex one,
 * and fills a destination image by looking up the source position of each pixel in its row spans.
 * The caller turns the clipped region into spans and passes them with the matrix in a
 * ProjectiveWarpRecord. The mapping runs from destination to source, so no destination pixel in a
 * span is left without a value.
 */
#include "geometry/sampling/projective_warp.h"

#include "geometry/points.h"
#include "geometry/sampling/sampling.h"

namespace {

// Keeps what lies on the line from a to b or, on the screen, to its right.
void ClipToHalfPlane(const ClosedPolygon& polygon, PointDouble a, PointDouble b,
                     ClosedPolygon& clipped) {
  const auto isInside = [&](PointDouble p) { return Cross(a - p, b - p) >= 0; };
  clipped.clear();
  // Walks the closed polygon edge by edge. A start that lies inside is kept, and an edge that
  // changes sides adds its crossing point, so the order of the corners survives.
  for (size_t i = 1; i < polygon.size(); ++i) {
    const PointDouble from = polygon[i - 1], to = polygon[i];
    if (isInside(from)) clipped.push_back(from);
    if (isInside(from) == isInside(to)) continue;
    // Rounding can put the ends of an edge that runs along the line on its two sides.
    const double slant = Cross(b - a, to - from);
    // For the edge (5, 5) to (15, 5) and the line (10, 0) to (10, 10), `slant` is -100 and the
    // other product -50, so the crossing lies halfway along the line at (10, 5).
    clipped.push_back(slant == 0 ? from : a + Cross(to - from, a - from) / slant * (b - a));
  }
  // Closes the result again, as the next pass expects. An empty one stays empty.
  if (!clipped.empty()) clipped.push_back(clipped.front());
}

bool AreClose(double a, double b) {
  // Relative to the smaller number: 1000 and 1000.05 are close, but 0 is close to nothing except
  // 0.
  return std::abs(a - b) <= 1e-4 * std::min(std::abs(a), std::abs(b));
}

// The centre of the first or last pixel for what still lies on that pixel. A part that fills the
// source is rarely located so well that its rim falls on the centres.
KERNEL_INLINE double OntoRim(double value, double last) {
  // With `last` = 9, 9.3 becomes 9 and -0.4 becomes 0, while 9.5 stays and counts as outside.
  return value > -0.5 && value < last + 0.5 ? std::min(std::max(value, 0.0), last) : value;
}

template <class T, class Out>
void ProjectiveWarpKernel(Plane<const T> source, Plane<Out> destination,
                          const ProjectiveWarpRecord& warp) {
  const Out fill = Saturate<Out>(warp.fill);
  for (int y = 0; y < destination.height; ++y) {
    // A row above `firstRow` gives a negative difference, which turns into a huge index, so one
    // comparison covers both ends.
    const size_t index = size_t(int64_t{y} - warp.firstRow);
    const RowSpan span = index < warp.spans.size() ? warp.spans[index] : RowSpan{};
    const int first = std::clamp(span.first, 0, destination.width);
    // The lower limit is `first`, so a reversed span becomes empty.
    const int end = std::clamp(span.end, first, destination.width);
    const auto pointAt = [matrix = warp.matrix, y, right = source.width - 1.0,
                          bottom = source.height - 1.0](int x) {
      const PointDouble point = Project(matrix, {double(x), double(y)});
      return PointDouble{OntoRim(point.x, right), OntoRim(point.y, bottom)};
    };
    Out* const out = destination.row(y);
    SamplePointsOrFill<float>(source, warp.interpolation, pointAt, first, end, out, fill);
    // Within the span `fill` has already been used as a value, also when it is the marker.
    if (warp.fill == kKeepOutsideSpans) continue;
    std::fill(out, out + first, fill);
    std::fill(out + end, out + destination.width, fill);
  }
}

}  // namespace

PerspectiveMapping ComputeWarpMatrix(std::span<const PointFloat, 4> from,
                                     std::span<const PointFloat, 4> to) {
  PointDouble first[4], second[4];
  std::ranges::transform(from, first, ToDouble);
  std::ranges::transform(to, second, ToDouble);
  PerspectiveMapping mapping;
  ThrowIfError(EstimateProjectionFromPointPairs(first, second, mapping));
  // Proper corners are met exactly; for others least squares settles on some unrelated mapping.
  constexpr double kPixelsOff = 0.01;
  for (int i = 0; i < 4; ++i) {
    // A NaN distance fails this comparison too and is refused.
    ThrowUnless(PointLength(Project(mapping.G, first[i]) - second[i]) <= kPixelsOff, kNoSolution);
  }
  return mapping;
}

ClosedPolygon MakeClosedQuadrilateral(PointFloat a, PointFloat b, PointFloat c, PointFloat d) {
  return {ToDouble(a), ToDouble(b), ToDouble(c), ToDouble(d), ToDouble(a)};
}

ClosedPolygon ClipPolygonToConvexPolygonD(std::span<const PointDouble> subject,
                                          std::span<const PointDouble> clip) {
  ClosedPolygon polygon(subject.begin(), subject.end()), clipped;
  // Each edge of `clip` cuts what the edges before it left over.
  for (size_t i = 1; i < clip.size(); ++i) {
    ClipToHalfPlane(polygon, clip[i - 1], clip[i], clipped);
    polygon.swap(clipped);
  }
  ClosedPolygon distinct;
  for (size_t i = 1; i < polygon.size(); ++i) {
    const PointDouble point = polygon[i - 1], next = polygon[i];
    // Of a run of close neighbours the last one is kept.
    if (!AreClose(point.x, next.x) || !AreClose(point.y, next.y)) distinct.push_back(point);
  }
  // If all points agree, none was kept, and one stands for the whole polygon.
  if (!polygon.empty()) distinct.push_back(distinct.empty() ? polygon.back() : distinct.front());
  return distinct;
}

void WarpImageProjective(GRImage_struct* destination, const ProjectiveWarpRecord& warp) {
  ThrowUnless(destination && warp.source, kNullPointer);
  ThrowUnless(destination != warp.source, kSourceIsDestination);
  ForPixelType<PixelU8, PixelI16, PixelFloat32>(destination->type, [&]<class To>(To) {
    ForPixelType<PixelU8, PixelI16, PixelFloat32>(warp.source->type, [&]<class From>(From) {
      // Precedes the test for pixels, so an unknown code is reported for an empty destination as
      // well.
      ThrowUnless(warp.interpolation <= kBilinear, kBadInterpolation);
      if (!HasPixels(destination)) return;
      ProjectiveWarpKernel(PixelsOf<From>(warp.source), WritablePixelsOf<To>(destination), warp);
    });
  });
}
