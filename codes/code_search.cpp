/*
 * Configures the edge search for reading codes, runs it along a segment and puts the edges found
 * in the order that readers try them. The gap filter needs the edges in path order, so it runs
 * before the sorts by strength and position.
 */
#include "codes/code_search.h"

#include "geometry/sampling/interpolators.h"

namespace {

// Gaps are measured to the neighbours in the original list, even dropped ones. With both gaps 5,
// positions 10, 12 and 20 leave only 20. The starting value of `previous` lets an edge at position
// 0 or later pass as the first.
void FilterEdgesByGaps(std::vector<EdgeRecord>& edges, float minGapBefore, float minGapAfter) {
  size_t kept = 0;
  double previous = -(minGapBefore + 1.0);
  for (size_t i = 0; i < edges.size(); ++i) {
    const double position = edges[i].position;
    const bool freeAfter = i + 1 == edges.size() || edges[i + 1].position - position > minGapAfter;
    if (position - previous > minGapBefore && freeAfter) edges[kept++] = edges[i];
    previous = position;
  }
  edges.resize(kept);
}

void SortEdgesByPositionDescending(std::span<EdgeRecord> edges) {
  std::ranges::sort(edges, std::greater{}, &EdgeRecord::position);
}

}  // namespace

EdgeSearch MakeCodeEdgeSearch(uint32_t imageType, uint32_t polarity, uint32_t width,
                              float minThreshold) {
  EdgeSearch search(imageType);
  search.SetPolarity(polarity);
  search.SetKernelSize(5);
  search.SetWidth(width);
  search.interpolation = kZeroOrder;
  search.minThreshold = minThreshold;
  return search;
}

const std::vector<EdgeRecord>& FindEdgesAlong(EdgeSearch& search, const GRImage_struct* image,
                                              PointFloat start, PointFloat direction, float length,
                                              const ROI_struct* clipRegion) {
  if (length > 0) {
    search.FindEdges(image, SearchSegment::From(start, direction, length),
                     {.clipRegion = clipRegion});
  } else {
    search.ClearResults();
  }
  return search.edges;
}

void OrderFoundEdges(std::vector<EdgeRecord>& edges, float minGapBefore, float minGapAfter) {
  if (minGapBefore != 0 || minGapAfter != 0) FilterEdgesByGaps(edges, minGapBefore, minGapAfter);
  EdgeSearch::SortEdgesByStrengthFrom(edges);
  if (edges.size() > 2) {
    // Seven edges give a first group of 4, and three give 3, so the second group may be empty but
    // never starts past the end.
    const size_t strong = std::max<size_t>(edges.size() / 2, 2) + 1;
    SortEdgesByPositionDescending(std::span(edges).first(strong));
    SortEdgesByPositionDescending(std::span(edges).subspan(strong));
  }
}
