/*
 * Reduces the curves found in the region to the points that the jaws may touch. Each curve is
 * summed up by its two extremes along the region's direction: the low one can meet the first jaw,
 * the high one the second. If a polarity is asked for, the curves are filtered once per jaw and
 * the two lists are then paired from the outside inwards; otherwise all curves pass. What remains
 * is flattened into one list of points, from which the hull is built.
 */
#include "gauging/clamp/stages.h"
#include "gauging/edgesearch/edge_search.h"

namespace Clamp {
namespace {

struct Extreme {
  PointDouble point;
  double place;  // along the region
};

// Views the caller's points without owning them, so the curves must outlive the selection.
struct ClampCurve {
  std::span<const PointDouble> points;
  Extreme low, high;
};

// The points are taken in pairs, which decides among equal ones.
ClampCurve WithExtremes(std::span<const PointDouble> points, PointDouble direction) {
  const auto at = [&](size_t i) { return Extreme{points[i], Dot(direction, points[i])}; };
  const size_t odd = points.size() % 2;
  // Needs at least one point. An even count starts with the first pair unsorted, and the loop
  // visits that pair again to put it right: places 7 and 3 become low 3 and high 7. An odd count
  // starts with the first point as both.
  ClampCurve curve{points, at(0), at(1 - odd)};
  for (size_t i = odd; i < points.size(); i += 2) {
    Extreme low = at(i), high = at(i + 1);
    if (low.place > high.place) std::swap(low, high);
    if (low.place < curve.low.place) curve.low = low;
    if (high.place > curve.high.place) curve.high = high;
  }
  return curve;
}

// The curves that have the polarity at that extreme.
std::vector<ClampCurve> WithPolarity(const Scene& scene, std::vector<ClampCurve> curves,
                                     Extreme ClampCurve::*extreme, uint32_t polarity) {
  if (polarity == OVRA_POLARITY_ALL) return curves;
  EdgeSearch search(scene.image->type);
  // A quarter of the threshold that found the curves, but at least 20: 60 gives 20, and 100 gives
  // 25.
  search.minThreshold = std::max(0.25f * scene.edgeThreshold, 20.f);
  search.width = 5;
  search.subPixel = false;
  search.noProfile = true;
  const PointDouble direction = DirectionAt(scene.angle);
  std::erase_if(curves, [&](const ClampCurve& curve) {
    const PointDouble point = (curve.*extreme).point;
    // Two pixels long and run in the region's direction for both jaws, so a bright part rises at
    // its low extreme and falls at its high one.
    search.FindEdges(scene.image, SearchSegment::Between(ToFloat(point - direction),
                                                         ToFloat(point + direction)));
    // A curve without an edge at its extreme is dropped too, as its polarity cannot be told.
    return search.edges.empty() ||
           bool(search.edges[0].rising) != (polarity == OVRA_POLARITY_RISING);
  });
  return curves;
}

// Pairs a curve for the first jaw with one for the second, from the outside inwards.
std::vector<ClampCurve> MergeClampCurves(std::vector<ClampCurve> firsts,
                                         std::vector<ClampCurve> seconds) {
  std::ranges::stable_sort(firsts, {}, [](const ClampCurve& curve) { return curve.low.place; });
  std::ranges::stable_sort(seconds, {}, [](const ClampCurve& curve) { return -curve.high.place; });
  std::vector<ClampCurve> merged;
  for (size_t i = 0, j = 0; i < firsts.size() && j < seconds.size();) {
    const ClampCurve &a = firsts[i], &b = seconds[j];
    // The second curve may neither start nor end before the first. With firsts at 65 and 120 and
    // seconds at 95 and 40, 65 pairs with 95, while 120 and 40 are refused.
    if (b.low.place >= a.low.place && b.high.place >= a.high.place) {
      merged.push_back(a);
      // One curve can serve both jaws, and is then added once.
      if (a.low.point != b.low.point || a.high.point != b.high.point) merged.push_back(b);
      ++i, ++j;
    } else {
      // Skips in the longer list, or in the seconds if both are equally long, to save the scarcer
      // curves for a later match.
      ++(firsts.size() <= seconds.size() ? j : i);
    }
  }
  return merged;
}

}  // namespace

std::vector<PointDouble> SelectClampPoints(const Scene& scene,
                                           std::span<const GeometricMatching::ModelCurve> curves) {
  std::vector<ClampCurve> selected;
  for (const auto& curve : curves)
    selected.push_back(WithExtremes(curve.points, DirectionAt(scene.angle)));
  const uint32_t first = scene.settings.firstPolarity, second = scene.settings.secondPolarity;
  // One polarity is enough to require pairing; the other jaw then chooses among all curves.
  if (first != OVRA_POLARITY_ALL || second != OVRA_POLARITY_ALL) {
    selected = MergeClampCurves(WithPolarity(scene, selected, &ClampCurve::low, first),
                                WithPolarity(scene, selected, &ClampCurve::high, second));
  }
  std::vector<PointDouble> points;
  for (const ClampCurve& curve : selected)
    points.insert(points.end(), curve.points.begin(), curve.points.end());
  return points;
}

}  // namespace Clamp
