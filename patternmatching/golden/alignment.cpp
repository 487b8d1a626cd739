/*
 * Picks small windows on the edges of a golden template that can be told from their surroundings,
 * and later finds them again in an image to correct a rough mapping. Both steps compare windows
 * through MatchWindowInNeighbourhood: first the template with itself, then the template with the
 * image warped onto its grid. The points from ChooseAlignmentPoints are the input of
 * RefineGoldenAlignment, so the window and reach constants must mean the same to both.
 */
#include "patternmatching/golden/alignment.h"

#include "filters/window/convolution.h"
#include "filters/window/edge_filter.h"
#include "geometry/points.h"
#include "geometry/sampling/projective_warp.h"
#include "operators/labels/contour_points.h"
#include "patternmatching/golden/golden.h"
#include "platform/services/regions/rectangles.h"

namespace Inspection {
namespace {

constexpr int kHalf = 2;  // of a window, and of the neighbourhood in which it is sought
constexpr int kReach = 2 * kHalf;
constexpr int kWindowPixels = (2 * kHalf + 1) * (2 * kHalf + 1);
constexpr double kPerfectScore = kWindowPixels * kWindowPixels;

// The squared correlation coefficient, times kPerfectScore.
double WindowScore(Plane<const uint8_t> a, Point_struct inA, Plane<const uint8_t> b,
                   Point_struct inB) {
  int sumA = 0, sumB = 0, sumAA = 0, sumBB = 0, sumAB = 0;
  for (int dy = -kHalf; dy <= kHalf; ++dy) {
    for (int dx = -kHalf; dx <= kHalf; ++dx) {
      const int u = a(inA.x + dx, inA.y + dy), v = b(inB.x + dx, inB.y + dy);
      sumA += u, sumB += v, sumAA += u * u, sumBB += v * v, sumAB += u * v;
    }
  }
  // The integer sums fit, as none exceeds 625 * 255 * 255 = 40,640,625. The product of the two
  // variances would not, so it is formed in double.
  const double covariance = kWindowPixels * sumAB - sumA * sumB;
  const double variances =
      double(kWindowPixels * sumBB - sumB * sumB) * (kWindowPixels * sumAA - sumA * sumA);
  // A flat window has no variance and scores 0 instead of dividing by 0. Because the covariance is
  // squared, an inverted pattern scores as high as an equal one.
  return variances == 0 ? 0 : kPerfectScore * covariance * covariance / variances;
}

struct WindowMatch {
  Point_struct position;
  double best, second;
};

// Seeks the window of `a` about the point in `b`, of the same size. Near an edge the scores are 0.
WindowMatch MatchWindowInNeighbourhood(Plane<const uint8_t> a, Plane<const uint8_t> b,
                                       Point_struct point) {
  // Shift and half window together reach 4 pixels from the point. The zeros returned for a point
  // too near the edge fail the tests of both callers.
  if (!Contains({kReach, kReach, b.width - kReach - 1, b.height - kReach - 1}, point))
    return {point, 0, 0};
  WindowMatch match{point, -1, -1};
  for (int y = point.y - kHalf; y <= point.y + kHalf; ++y) {
    for (int x = point.x - kHalf; x <= point.x + kHalf; ++x) {
      const double score = WindowScore(a, point, b, {x, y});
      // A tie keeps the earlier position and makes `second` equal to `best`. Scores of 300, 500
      // and 400 end as best 500 and second 400.
      if (score > match.best) {
        match = {{x, y}, score, match.best};
      } else {
        match.second = std::max(match.second, score);
      }
    }
  }
  return match;
}

TypedArray1D<ContourSegment> EdgesOf(const GRImage_struct* golden) {
  constexpr float kLeastEdgeStrength = 25;
  const AutoGRImage edges(OVRA_IMAGE_U8, 0, 0, 3),
      inner(OVRA_IMAGE_U8, golden->width, golden->height);
  ThrowIfError(CopyImagePixels(golden, edges));
  ThrowIfError(ConvolveImpl(edges, nullptr, edges, {3, 3, {0, 1, 0, 1, 0, 1, 0, 1, 0}},
                            /*divisor=*/0, BorderMethod::kMirror, /*rounding=*/0));
  ThrowIfError(EdgeFilterImpl(edges, nullptr, edges, kThinnedSobelMagnitude, kLeastEdgeStrength,
                              /*allowsPrivate=*/true));
  // Leaves out a frame of 2 pixels but keeps each pixel at its place, so contour coordinates
  // remain those of the template.
  ThrowIfError(CopyImageRect(edges, {kHalf, kHalf, golden->width - kHalf, golden->height - kHalf},
                             inner, {kHalf, kHalf}));
  TypedArray1D<ContourSegment> segments;
  ThrowIfError(GetPointsOnContourImpl(inner, segments));
  return segments;
}

}  // namespace

std::vector<Point_struct> ChooseAlignmentPoints(const GRImage_struct* golden) {
  const auto pixels = PixelsOf<PixelU8>(golden);
  std::vector<WindowMatch> distinct;
  for (const ContourSegment& segment : EdgesOf(golden)) {
    for (const ContourPoint& onEdge : segment.points) {
      const Point_struct point{int(onEdge.x), int(onEdge.y)};
      const WindowMatch match = MatchWindowInNeighbourhood(pixels, pixels, point);
      // Unshifted, a window that is not flat scores 625 against itself, so every shifted one must
      // stay below 593.75. On a straight edge a shift along it looks the same, and the point is
      // dropped.
      if (0.95 * match.best > match.second) distinct.push_back({point, match.best, match.second});
    }
  }
  std::ranges::stable_sort(distinct, {}, &WindowMatch::second);

  std::vector<Point_struct> points;
  for (const WindowMatch& match : distinct) {
    // Kept points differ by at least 5 in x or y, so their windows of 5 by 5 do not overlap. As
    // the list is sorted, the more distinct of two neighbours wins.
    const auto isNear = [point = match.position](Point_struct kept) {
      return std::abs(kept.x - point.x) <= kReach && std::abs(kept.y - point.y) <= kReach;
    };
    if (std::ranges::none_of(points, isNear)) points.push_back(match.position);
    if (points.size() == kMostAlignmentPoints) break;
  }
  return points;
}

PerspectiveMapping RefineGoldenAlignment(const GRImage_struct* golden, const GRImage_struct* image,
                                         const PerspectiveMapping& mapping,
                                         std::span<const Point_struct> points) {
  constexpr size_t kFewestPairs = 16;
  const AutoGRImage warped(OVRA_IMAGE_U8, golden->width, golden->height);
  std::vector<PointDouble> inTemplate, inImage;
  for (const Point_struct point : points) {
    // Only the 9 by 9 pixels that the match can read are warped for each point.
    std::array<RowSpan, 2 * kReach + 1> spans;
    spans.fill({point.x - kReach, point.x + kReach + 1});
    WarpImageProjective(warped, {image, mapping.G, spans, point.y - kReach, /*interpolation=*/1,
                                 kKeepOutsideSpans});
    const WindowMatch match =
        MatchWindowInNeighbourhood(PixelsOf<PixelU8>(golden), PixelsOf<PixelU8>(warped), point);
    if (match.best <= 0.9 * kPerfectScore) continue;
    inTemplate.push_back(PixelCentre(point));
    // The match lies on the template's grid, so the mapping carries it into the image. If the
    // window at (50, 40) is found at (51, 40), the point is paired with the place to which (51,
    // 40) is mapped.
    inImage.push_back(Project(mapping.G, PixelCentre(match.position)));
  }
  PerspectiveMapping refined = mapping;
  if (inTemplate.size() >= kFewestPairs)
    ThrowIfError(EstimateProjectionFromPointPairs(inTemplate, inImage, refined));
  return refined;
}

}  // namespace Inspection
