/*
 * Finds the edges along a path and pairs them by polarity and by the straight distance between
 * their points. PolaritiesOf turns the pattern into the polarity of each side; CaliperToolImpl
 * then takes each opening edge and walks through the later edges for closing ones. An edge may
 * belong to several pairs.
 */
#include "gauging/firstgen/caliper.h"

#include <cfloat>
#include "gauging/edgesearch/segments.h"

namespace {

std::pair<int, int> PolaritiesOf(int32_t pattern, int firstOfPath) {
  switch (pattern) {
    case OVRA_PAIRS_LIKE_FIRST_EDGE:
      return {firstOfPath, -firstOfPath};
    case OVRA_PAIRS_RISING_FALLING:
      return {1, -1};
    case OVRA_PAIRS_FALLING_RISING:
      return {-1, 1};
    case OVRA_PAIRS_RISING_RISING:
      return {1, 1};
    case OVRA_PAIRS_FALLING_FALLING:
      return {-1, -1};
  }
  throw kBadEdgePolarity;
}

}  // namespace

std::vector<CaliperPair> CaliperToolImpl(const GRImage_struct* image,
                                         std::span<const Point_struct> path,
                                         const ProfileEdgeOptions& edgeOptions,
                                         const CaliperOptions& options) {
  edgeOptions.CheckInterpolation();
  ThrowUnless(path.size() >= kShortestEdgePath, kTooFewPoints);
  const auto edges = FindProfileEdges(image, path, edgeOptions, OVRA_SELECT_ALL_EDGES);

  const auto [pattern, separation, deviation] = options;
  // The 1 only fills in when there are no edges, and an unknown pattern is refused even then.
  const auto [opening, closing] = PolaritiesOf(pattern, edges.empty() ? 1 : edges[0].polarity);
  const float nearest = separation - deviation;
  const float farthest = separation == 0 && deviation == 0 ? FLT_MAX : separation + deviation;
  // A deviation below 1 costs no score. A separation of 18 with a deviation of 5 loses 99.9 a
  // pixel, so a distance of 20 scores 800.2.
  const float lossPerPixel = deviation >= 1 ? 999 / (2 * deviation) : 0;

  std::vector<CaliperPair> pairs;
  for (size_t i = 0; i < edges.size(); ++i) {
    const EdgeReport_v1& first = edges[i];
    if (first.polarity != opening) continue;
    for (size_t j = i + 1; j < edges.size(); ++j) {
      const EdgeReport_v1& second = edges[j];
      if (second.polarity != closing) continue;
      const float distance = SegmentLength(first.point, second.point);
      if (!(distance <= farthest)) break;
      if (distance < nearest) continue;
      const float score = 1000 - std::abs(distance - separation) * lossPerPixel;
      pairs.push_back(
          {i, j, {first.contrast, first.point, second.contrast, second.point, distance, score}});
    }
  }
  return pairs;
}
