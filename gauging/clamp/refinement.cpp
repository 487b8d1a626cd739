#include "frame/regions/roi_regions.h"
#include "gauging/clamp/stages.h"
#include "gauging/edgesearch/edge_search.h"
#include "gauging/straightedge/straight_edges.h"
#include "geometry/solvers/directions.h"
#include "platform/kernels/numbers.h"

namespace Clamp {
namespace {

// The outermost of the strongest edges of seven short searches across the jaw; else the point.
PointDouble RefineByProbes(const Scene& scene, PointDouble point, PointDouble inwards,
                           PointDouble along) {
  EdgeSearch search(scene.image->type);
  search.minThreshold = 0.5f * scene.edgeThreshold;
  search.allowDirectSampling = false;
  const auto region = MakeROIContourRegion(scene.roi);
  std::optional<PointDouble> outermost;
  for (int offset = 6; offset >= -6; offset -= 2) {
    const PointDouble probe = point + offset * along;
    search.FindEdges(scene.image, SearchSegment::Between(ToFloat(probe - 2 * inwards),
                                                         ToFloat(probe + 2 * inwards)));
    if (search.edges.empty()) continue;
    const PointDouble edge =
        ToDouble(std::ranges::max(search.edges, {}, &EdgeRecord::strength).point);
    if (!region->Contains(edge.x, edge.y)) continue;
    if (!outermost || Dot(inwards, edge) + kTiny < Dot(inwards, *outermost)) outermost = edge;
  }
  return outermost.value_or(point);
}

// From the top of the region to its bottom, between two points that follow its direction.
AutoROI BandBetween(const ROIRotatedGeometry& region, PointDouble left, PointDouble right) {
  const auto foot = [&](PointDouble point, int side) {
    return ProjectPointOnSegmentDirection(point, region.corners[side], region.corners[side + 1])
        .point;
  };
  const PointDouble topLeft = foot(left, 0), centre = (topLeft + foot(right, 2)) / 2;
  const PointDouble half =
      PointDouble{PointLength(foot(right, 0) - topLeft), PointLength(foot(left, 2) - topLeft)} / 2;
  // As floats, so that a whole coordinate is not truncated to its neighbour.
  const auto whole = [](double edge) { return Saturate<int32_t>(float(edge)); };
  AutoROI band;
  ThrowIfError(AddGWRotatedRectContour(
      band, {whole(centre.x - half.x), whole(centre.y - half.y), whole(centre.x + half.x),
             whole(centre.y + half.y), region.angle * kDecimalDegreesPerRadian}));
  return band;
}

// Nothing for a weak or crooked edge, for one beyond the angle range, and after any failure but
// kOutOfMemory.
std::optional<StraightEdge> StraightEdgeAt(const Scene& scene, PointDouble point,
                                           PointDouble direction, uint32_t rakeDirection) {
  constexpr double kReach = 6, kLeastScore = 50, kLargestFitError = 0.3;
  StraightEdgeSearch search{.direction = rakeDirection, .measureNoise = false, .scoreScale = false};
  search.edgeOptions.kernelSize = 5;
  search.edgeOptions.minThreshold = 0.5f * scene.edgeThreshold;
  search.edgeOptions.columnProcessingMode = OVRA_COLUMNS_AVERAGE;
  search.options.mode = OVRA_FIT_STRONGEST_EDGES;
  // The search would judge the angle by its own lines, which are too short to be right to 5
  // degrees.
  search.options.angleRange = 90;

  TypedArray1D<StraightEdge> lines;
  UsedEdges usedEdges;
  TypedArray1D<SearchLineReport> searchLines;
  const Status status = StatusOf([&] {
    const AutoROI band =
        BandBetween(scene.shape, point - kReach * direction, point + kReach * direction);
    return StraightEdgeImpl(scene.image, band, search, lines, usedEdges, searchLines);
  });
  ThrowUnless(status != kOutOfMemory, status);
  if (status != kSuccess || lines.empty()) return {};
  const StraightEdge& line = lines[0];
  const PointDouble start = ToDouble(line.start), end = ToDouble(line.end);
  const double tilt = std::remainder(AngleOfVectorDegrees(end - start) - scene.angle - 90, 180);
  if (line.score <= kLeastScore || line.fitError >= kLargestFitError ||
      std::abs(tilt) > scene.settings.angleRange)
    return {};
  return line;
}

// In the real world, since a perspective makes a bar taper in the image.
bool AreParallel(const StraightEdge& a, const StraightEdge& b) {
  constexpr double kLargestAngle = 1;
  const auto angleOf = [](const StraightEdge& line) {
    return AngleOfVectorDegrees(ToDouble(line.realEnd) - ToDouble(line.realStart));
  };
  return std::abs(std::remainder(angleOf(a) - angleOf(b), 180)) < kLargestAngle;
}

Jaw JawOn(const StraightEdge& line) { return {ToDouble(line.start), ToDouble(line.end)}; }

}  // namespace

std::pair<Jaw, Jaw> RefineClampPoints(const Scene& scene, const ClampCandidate& candidate,
                                      ClampRefinement refinement) {
  const PointDouble direction = DirectionAt(candidate.angle),
                    along = QuarterTurnClockwise(direction);
  if (refinement == ClampRefinement::kStraightEdges) {
    if (const auto first = StraightEdgeAt(scene, candidate.first, direction, OVRA_LEFT_TO_RIGHT)) {
      const auto second = StraightEdgeAt(scene, candidate.second, direction, OVRA_RIGHT_TO_LEFT);
      // The lines of a taper do not tell where it is widest.
      if (second && AreParallel(*first, *second)) return {JawOn(*first), JawOn(*second)};
    }
  }
  return {{RefineByProbes(scene, candidate.first, direction, along), {}},
          {RefineByProbes(scene, candidate.second, -1 * direction, along), {}}};
}

}  // namespace Clamp
