/*
 * Sets up an EdgeSearch for code reading, runs it along a line from a point, and puts what it
 * finds in order for the caller. The three functions share the search object: FindEdgesAlong fills
 * its edges, and OrderFoundEdges reads those and writes sortedEdges. The references returned lead
 * into that object, so a further search changes what they show.
 */
#include "gauging/edgesearch/code_search.h"

#include "gauging/edgesearch/segments.h"

namespace {

void FilterEdgesByGaps(const std::vector<EdgeRecord>& edges, std::vector<EdgeRecord>& kept,
                       float minGapBefore, float minGapAfter) {
  kept.clear();
  // Far enough back that the first edge passes even at position 0.
  double previous = -(minGapBefore + 1.0);
  for (size_t i = 0; i < edges.size(); ++i) {
    const double position = edges[i].position;
    const bool freeAfter = i + 1 == edges.size() || edges[i + 1].position - position > minGapAfter;
    if (position - previous > minGapBefore && freeAfter) kept.push_back(edges[i]);
    // Dropped edges count as neighbours too: with a gap of 3 before and none after, edges at 0, 2
    // and 10 leave 0 and 10.
    previous = position;
  }
}

void SortEdgesByPositionDescending(std::span<EdgeRecord> edges) {
  std::ranges::sort(edges, std::greater{}, &EdgeRecord::position);
}

}  // namespace

EdgeSearch MakeCodeEdgeSearch(uint32_t imageType, uint32_t polarity, uint32_t width,
                              float minThreshold, PointFloat direction) {
  EdgeSearch search(imageType);
  search.SetPolarity(polarity);
  search.SetKernelSize(5);
  search.SetWidth(width);
  search.interpolation = kZeroOrder;
  search.minThreshold = minThreshold;
  search.direction = direction;
  return search;
}

const std::vector<EdgeRecord>& FindEdgesAlong(EdgeSearch& search, const GRImage_struct* image,
                                              PointFloat start, PointFloat direction, float length,
                                              const ROI_struct* clipRegion) {
  search.startPoint = start;
  search.endPoint = MovedAlong(start, direction, length);
  search.direction = direction;
  search.length = length;
  // Clearing keeps the edges of an earlier search from being returned for a length of 0 or less.
  length > 0 ? search.FindEdges(image, {.clipRegion = clipRegion}) : search.ClearResults();
  return search.edges;
}

const std::vector<EdgeRecord>& OrderFoundEdges(EdgeSearch& search, float minGapBefore,
                                               float minGapAfter) {
  std::vector<EdgeRecord>& ordered = search.sortedEdges;
  const bool thinned = minGapBefore != 0 || minGapAfter != 0;
  if (thinned) FilterEdgesByGaps(search.edges, ordered, minGapBefore, minGapAfter);
  EdgeSearch::SortEdgesByStrengthFrom(thinned ? ordered : search.edges, ordered);
  if (ordered.size() > 2) {
    // Splits the list by strength, then orders each part by position: 10 edges give 6 and 4, and 3
    // edges give a single part. From 3 edges up this is at most the size, as first() requires.
    const size_t strong = std::max<size_t>(ordered.size() / 2, 2) + 1;
    SortEdgesByPositionDescending(std::span(ordered).first(strong));
    SortEdgesByPositionDescending(std::span(ordered).subspan(strong));
  }
  return ordered;
}
