/*
 * Runs one edge search twice across the side of a shape and keeps the weaker of the first edges. A
 * probe that meets no edge leaves `least` alone, and a throw becomes the returned status.
 */
#include "gauging/edgesearch/side_contrast.h"

#include "gauging/edgesearch/edge_search.h"
#include "gauging/edgesearch/segments.h"

Status ProbeSideContrast(const GRImage_struct* image, PointFloat across, PointFloat start,
                         PointFloat end, int32_t minThreshold, int32_t& least) {
  constexpr float kLead = 5, kLength = 15;
  return StatusOf([&] {
    const float quarter = SegmentLength(start, end) / 4;
    ThrowUnless(std::isfinite(quarter), kBadEdgeSearchWidth);
    EdgeSearch search(image->type);
    search.SetKernelSize(5);
    // A quarter of the side, made odd: a side of 60 gives 15, one of 64 gives 17.
    search.SetWidth(Saturate<uint32_t>(quarter) | 1);
    search.minThreshold = float(minThreshold);
    search.interpolation = kZeroOrder;
    for (const float share : {0.25f, 0.75f}) {
      // The direction is the whole side, not a unit vector, so `share` is a fraction of it.
      const PointFloat onSide = MovedAlong(start, {end.x - start.x, end.y - start.y}, share);
      search.FindEdges(image,
                       SearchSegment::From(MovedAlong(onSide, across, -kLead), across, kLength));
      if (!search.edges.empty())
        least = std::min(least, Saturate<int32_t>(search.edges.front().strength));
    }
  });
}
