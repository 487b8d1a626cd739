// The edge search along a list of points.
#include "gauging/edgesearch/edge_search.h"
#include "gauging/edgesearch/segments.h"
#include "geometry/sampling/path_profile.h"

namespace {

float StepLength(PointFloat from, PointFloat to) {
  constexpr float kDiagonal = 1.4142137f;  // the float above the root of 2
  const float dx = std::abs(to.x - from.x), dy = std::abs(to.y - from.y);
  if (dx == 0 || dy == 0) return dx + dy;
  return dx == 1 && dy == 1 ? kDiagonal : SegmentLength(from, to);
}

// The path starts at points[margin].
void EdgePositionsAlongPath(std::span<const PointFloat> points, std::span<EdgeRecord> edges,
                            uint32_t margin) {
  float walked = 0;
  uint32_t reached = margin;
  for (EdgeRecord& edge : edges) {
    const uint32_t before = edge.profileIndex - 1;
    for (; reached < before; ++reached) walked += StepLength(points[reached], points[reached + 1]);
    edge.position = walked + SegmentLength(points[before], edge.point);
  }
}

}  // namespace

void EdgeSearch::FindEdgesAlongPointPath(const GRImage_struct* image, std::span<PointFloat> points,
                                         size_t ringSize) {
  CheckType(image);
  ClearResults();
  lineCount = Saturate<uint32_t>(width);
  if (ConvertsEachPoint(calibration)) {
    PointConverter convert{calibration};
    for (PointFloat& point : points) point = convert.ToCorrected(point);
    conversionOk &= convert.allValid;
  }

  // The lines across the path lie askew at its first and last point, which have but one neighbour.
  // On a ring the same points a turn away have two; with other values an edge at the joint could be
  // found twice or never.
  const auto closeRing = [&](auto& profile) {
    if (ringSize == 0) return;
    profile.front() = profile[ringSize];
    profile.back() = profile[profile.size() - 1 - ringSize];
  };
  const bool median = lineCombination == OVRA_COLUMNS_MEDIAN;
  bool converted = true;
  if (SumsInIntegers()) {
    std::vector<uint32_t> sums;
    ThrowIfError(ExtractPathProfileU32(image, sums, points, interpolation, width, lineGap,
                                       calibration, &converted, median));
    closeRing(sums);
    profileSums_.assign(sums.begin(), sums.end());
    FilterProfile<int32_t>(profileSums_, kernelSize, /*maskInvalidSamples=*/true, derivative);
  } else {
    ThrowIfError(ExtractPathProfileF32(image, profileValues_, points, interpolation, width, lineGap,
                                       calibration, &converted, median));
    closeRing(profileValues_);
    FilterProfile<float>(profileValues_, kernelSize, /*maskInvalidSamples=*/true, derivative);
  }
  conversionOk &= converted;
  DetectEdges(/*measureNoise=*/true, /*mustConfirm=*/false);
  if (!edges.empty()) PlaceEdgesOnPoints(points);
}

void EdgeSearch::PlaceEdgesOnPoints(std::span<PointFloat> points) {
  for (EdgeRecord& edge : edges) {
    const uint32_t k = edge.profileIndex;
    const PointFloat towards = points[edge.subPixelOffset >= 0 ? k + 1 : k - 1];
    edge.point =
        MovedAlong(points[k], UnitDirection(points[k], towards), std::abs(edge.subPixelOffset));
  }
  PointConverter convert{calibration};
  if (ConvertsEachPoint(calibration)) {
    for (PointFloat& point : points) point = convert.FromCorrected(point);
    for (EdgeRecord& edge : edges) edge.point = convert.FromCorrected(edge.point);
  }
  EdgePositionsAlongPath(points, edges, kernelSize / 2);
  if (!calibration.IsCalibrated()) return;

  calibratedEdges = edges;
  for (PointFloat& point : points) point = convert.ToRealWorld(point);
  for (EdgeRecord& edge : calibratedEdges) edge.point = convert.ToRealWorld(edge.point);
  EdgePositionsAlongPath(points, calibratedEdges, kernelSize / 2);
  conversionOk &= convert.allValid;
}
