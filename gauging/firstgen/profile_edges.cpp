/*
 * Finds edges in the grey values read along a pixel path. FindProfileEdges reads the profile,
 * brings width and steepness into range and hands the work to BoxFilterSearch, which subtracts the
 * sum of one box from that of a second box further along and looks for differences that reach a
 * threshold. From such a crossing the search climbs to a local peak, has LocateProfileEdge place
 * the edge and interpolates its point on the path. EdgeTool2Impl adds its own checks in front and
 * lengthens a path that closes on itself.
 */
#include "gauging/firstgen/profile_edges.h"

#include <numeric>

#include "gauging/firstgen/edge_location.h"
#include "geometry/sampling/point_interpolation.h"

namespace {

PointFloat InterpolatePathPoint(std::span<const Point_struct> path, float position) {
  // Capping i at the second to last point keeps path[i + 1] valid, so the path needs two points.
  // Position 3.25 lies a quarter of the way from path[3] to path[4].
  const size_t i = std::min(size_t(position), path.size() - 2);
  const auto along = [&](int from, int to) {
    return float(from) + float(to - from) * (position - float(i));
  };
  return {along(path[i].x, path[i + 1].x), along(path[i].y, path[i + 1].y)};
}

// A response has the position of the first sample of its first box; an edge has one on the path.
class BoxFilterSearch {
 public:
  // Both boxes and the gap fit into the path with a sample to spare.
  BoxFilterSearch(std::span<const float> profile, std::span<const Point_struct> path,
                  const ProfileEdgeOptions& options)
      : profile_(profile),
        path_(path),
        options_(options),
        last_(int(profile.size()) - 2 * options.width - options.steepness),
        threshold_(float(int64_t{options.width} * options.contrast)),
        responses_(last_ + 1) {
    const auto boxAt = [&](int first) {
      return std::accumulate(&profile[first], &profile[first] + options.width, 0.f);
    };
    responses_[0] = boxAt(options.width + options.steepness) - boxAt(0);
  }

  std::vector<EdgeReport_v1> Find(int32_t selection) {
    int crossing = NextCrossing(0);
    if (crossing > last_) return {};
    if (selection <= OVRA_SELECT_FIRST_EDGE) return {ClimbedEdge(crossing, /*step=*/1)};
    if (selection == OVRA_SELECT_FIRST_AND_LAST_EDGE)
      return {ClimbedEdge(crossing, /*step=*/1), ClimbedEdge(LastCrossing(), /*step=*/-1)};

    std::vector<EdgeReport_v1> edges;
    while (crossing <= last_) {
      const bool rising = Response(crossing) >= 0;
      const auto signedAt = [&](int j) { return rising ? Response(j) : -Response(j); };
      int peak = crossing;
      while (peak < last_ && signedAt(peak + 1) >= signedAt(peak)) ++peak;
      edges.push_back(EdgeAt(peak, rising, signedAt(crossing)));
      // Going on one box width past the peak, and then past responses of the same sign that still
      // reach the threshold, keeps one broad edge from being reported again. An edge of opposite
      // sign ends the skipping at once.
      int next = peak + options_.width;
      while (next <= last_ && signedAt(next) >= threshold_) ++next;
      crossing = NextCrossing(next);
    }
    return edges;
  }

 private:
  // The second box minus the first, worked out only as far as it is asked for.
  float Response(int position) {
    const int width = options_.width, second = width + options_.steepness;
    // Moving both boxes by one sample changes four terms: each box loses its first sample and
    // gains the one after its last. The furthest read is at known_ + 2 * width + steepness, which
    // stays in the profile because known_ is below last_ here.
    for (; known_ < position; ++known_) {
      const float* p = &profile_[known_];
      responses_[known_ + 1] = responses_[known_] - p[second] + p[0] + p[second + width] - p[width];
    }
    return responses_[position];
  }
  bool IsCrossing(int position) { return std::abs(Response(position)) >= threshold_; }
  int NextCrossing(int position) {
    while (position <= last_ && !IsCrossing(position)) ++position;
    return position;
  }
  int LastCrossing() {
    // Has no lower bound of its own: Find calls it only after NextCrossing has found a crossing,
    // so the walk back must meet one.
    int position = last_;
    while (!IsCrossing(position)) --position;
    return position;
  }

  // A flat peak counts at its far end along the path, from whichever side it is climbed.
  EdgeReport_v1 ClimbedEdge(int peak, int step) {
    const bool rising = Response(peak) >= 0;
    const auto height = [&](int j) { return rising ? Response(j) : std::abs(Response(j)); };
    const auto climbs = [&](float from, float to) { return step > 0 ? to >= from : to > from; };
    while (peak != (step > 0 ? last_ : 0) && climbs(height(peak), height(peak + step)))
      peak += step;
    return EdgeAt(peak, rising, height(peak));
  }

  EdgeReport_v1 EdgeAt(int peak, bool rising, float response) const {
    // The last sample of the first box: a peak at 10 with width 4 has its first box on 10 to 13
    // and gives 13.
    const int sample = peak + options_.width - 1;
    float position = LocateProfileEdge(profile_, sample, rising, options_);
    if (size_t(position) + 1 >= path_.size()) position = float(sample);
    return {position, response / float(options_.width), rising ? 1 : -1, 0,
            InterpolatePathPoint(path_, position)};
  }

  std::span<const float> profile_;
  std::span<const Point_struct> path_;
  ProfileEdgeOptions options_;
  // Responses up to known_ are valid; the constructor supplies the one at 0. last_ must stay
  // declared before responses_, whose size is computed from it.
  int last_, known_ = 0;
  // The contrast is per sample but a response is a sum over a box, so 40 with width 4 becomes 160.
  float threshold_;
  std::vector<float> responses_;
};

}  // namespace

std::vector<EdgeReport_v1> FindProfileEdges(const GRImage_struct* image,
                                            std::span<const Point_struct> path,
                                            const ProfileEdgeOptions& options, int32_t selection) {
  ThrowUnless(path.size() <= INT32_MAX, kCountTooLarge);
  const std::vector<float> profile = PixelsAt(image, path);
  // With a contrast of 0 the threshold would be 0 and every position would count as a crossing.
  ThrowUnless(options.contrast >= 1, kEdgeContrastTooLow);
  ProfileEdgeOptions used = options;
  used.width = std::max(options.width, 1);
  used.steepness = std::max(options.steepness, 0);
  // Guarantees that last_ is at least 1. The sum is taken in 64 bits since width and steepness may
  // be large.
  if (2 * int64_t{used.width} + used.steepness >= std::ssize(path)) return {};
  return BoxFilterSearch(profile, path, used).Find(selection);
}

std::vector<EdgeReport_v1> EdgeTool2Impl(const GRImage_struct* image,
                                         std::span<const Point_struct> path,
                                         const ProfileEdgeOptions& options, int32_t selection) {
  options.CheckInterpolation();
  ThrowUnless(path.size() >= 2, kTooFewPoints);
  std::vector<Point_struct> extended;
  if (AbsoluteDifference(path.front().x, path.back().x) < 2 &&
      AbsoluteDifference(path.front().y, path.back().y) < 2) {
    // Repeats just enough of the start for the boxes to pass the joint. With 100 points, width 4
    // and steepness 2, 6 points are added and last_ is 106 - 10 = 96, so the last edge sample is
    // 99, the final original point.
    const int64_t again =
        Limited<int64_t>(int64_t{options.width} + options.steepness, 0, std::ssize(path));
    extended.assign(path.begin(), path.end());
    extended.insert(extended.end(), path.begin(), path.begin() + again);
    // The span now refers to extended, which is therefore declared outside this block.
    path = extended;
  }
  ThrowUnless(path.size() >= kShortestEdgePath, kTooFewPoints);
  return FindProfileEdges(image, path, options, selection);
}
