#include "geometricmatching/features/linear/common.h"
#include "geometricmatching/features/point_grid.h"

namespace GeometricMatching {
namespace {

constexpr double kCellSize = 64;

// Without its strength, from corners in any order.
std::optional<Rectangle> MakeRectangle(const Quadrilateral& points,
                                       const RectangleOptions& options) {
  Rectangle made;
  made.location = (points[0] + points[1] + points[2] + points[3]) / 4;
  std::array<std::pair<double, int>, 4> order;
  for (int k = 0; k < 4; ++k)
    order[k] = {PositiveRadians(FeatureAngle(points[k] - made.location)), k};
  std::ranges::sort(order);
  for (int k = 0; k < 4; ++k) made.corners[k] = points[order[k].second];

  LineSegment longer = made.Side(0), shorter = made.Side(3);
  if (shorter.Length() > longer.Length()) std::swap(longer, shorter);
  made.longSide = longer.Length(), made.shortSide = shorter.Length();
  made.orientation = longer.Angle();
  if (options.longSideCheck(made.longSide) && options.shortSideCheck(made.shortSide) &&
      options.orientationCheck(made.orientation) &&
      made.shortSide / made.longSide >= options.minAspectRatio)
    return made;
  return {};
}

double RectangleScore(double deviation, double meanCoverage) {
  return (1 - deviation) * 0.4 + std::clamp((meanCoverage + 0.05 - 0.25) / 0.75, 0.0, 1.0) * 0.6;
}

// It grows with the deviation.
double VirtualRectangleScore(double deviation) { return std::min(1.0, 0.7 * std::exp(deviation)); }

void CloseParallelLines(const ParallelLines& a, const ParallelLines& b,
                        const RectangleOptions& options, std::vector<Rectangle>& rectangles) {
  constexpr double kShortestLine = 0.5, kLongestLine = 1.5;  // of the side that it lies on
  constexpr double kLargestDeviation = ToRadians(15), kLeastShare = kShortestLine * 0.75;
  if (b.shortestLength < kLeastShare * a.separation ||
      a.shortestLength < kLeastShare * b.separation)
    return;
  const LineSegment lines[] = {a.FirstLine(), b.SecondLine(), a.SecondLine(), b.FirstLine()};
  if (!ReachesBetween(lines[1], lines[0], lines[2]) ||
      !ReachesBetween(lines[3], lines[0], lines[2]))
    return;

  Quadrilateral corners;
  for (int k = 0; k < 4; ++k) corners[k] = Intersection(lines[(k + 3) % 4], lines[k]);
  double coverage = 0;
  for (int k = 0; k < 4; ++k) {
    const LineSegment side{corners[k], corners[(k + 1) % 4]};
    const double share = lines[k].Length() / side.Length();
    const SegmentCover cover = side.CoverBy(lines[k]);
    if (!(share >= kShortestLine && share <= kLongestLine && cover.IsCovered())) return;
    coverage += cover.covered / 4;
  }
  const double deviation = CornerDeviation(corners) / kLargestDeviation;
  if (deviation >= 1) return;
  if (auto made = MakeRectangle(corners, options)) {
    made->strength = RectangleScore(deviation, coverage), made->sourcePairs = {&a, &b};
    rectangles.push_back(*made);
  }
}

// Whether each opens towards the other and stops short of it.
bool FaceEachOther(const Corner& p, const Corner& q) {
  const LineSegment ofP{*p.segment1->start, *p.segment2->end};
  const LineSegment ofQ{*q.segment1->start, *q.segment2->end};
  const int s1 = ofP.SideOf(p.location), s2 = ofP.SideOf(q.location);
  const int s3 = ofQ.SideOf(p.location), s4 = ofQ.SideOf(q.location);
  if (s1 * s2 > 0 || s3 * s4 > 0 || s1 * s3 < 0 || s2 * s4 < 0) return false;
  return std::max({SquaredLength(ofQ.start - p.location), SquaredLength(ofQ.end - p.location),
                   SquaredLength(ofP.start - q.location), SquaredLength(ofP.end - q.location)}) <=
         SquaredLength(q.location - p.location);
}

void CloseCorners(const Corner& p, const Corner& q, const RectangleOptions& options,
                  std::vector<Rectangle>& rectangles) {
  constexpr double kParallel = ToRadians(10), kLargestDeviation = ToRadians(5), kLeastCover = 0.9;
  if (UndirectedDifference(p.orientation, q.orientation) > kParallel || !FaceEachOther(p, q))
    return;
  const auto parallel = [&](const PolylineSegmentData* a, const PolylineSegmentData* b) {
    return UndirectedDifference(a->angle, b->angle) < kParallel;
  };
  const PolylineSegmentData *likeFirst = q.segment1, *likeSecond = q.segment2;
  if (!parallel(p.segment1, likeFirst)) std::swap(likeFirst, likeSecond);
  if (!parallel(p.segment1, likeFirst) || !parallel(p.segment2, likeSecond)) return;

  const LineSegment lines[] = {EndsOf(*p.segment2), EndsOf(*likeFirst), EndsOf(*likeSecond),
                               EndsOf(*p.segment1)};
  const Quadrilateral corners{p.location, Intersection(lines[0], lines[1]), q.location,
                              Intersection(lines[3], lines[2])};
  const LineSegment sides[] = {{p.location, corners[1]},
                               {q.location, corners[1]},
                               {q.location, corners[3]},
                               {p.location, corners[3]}};
  for (int k = 0; k < 4; ++k) {
    const auto [covered, overhang] = sides[k].CoverBy(lines[k]);
    if (!(covered > kLeastCover && overhang == 0)) return;
  }
  const double deviation = CornerDeviation(corners) / kLargestDeviation;
  if (deviation >= 1) return;
  if (auto made = MakeRectangle(corners, options)) {
    made->strength = VirtualRectangleScore(deviation);
    rectangles.push_back(*made);
  }
}

}  // namespace

void ExtractRectangles(FeatureContainers& features, size_t firstPair,
                       const ExtractionOptionsTable& table) {
  if (!table.rectangles) return;
  const RectangleOptions& options = *table.rectangles;
  const auto index = ParallelLinesByAngle(features, firstPair, /*window=*/0, [&](auto& lines) {
    return options.separationCheck(lines.separation) && options.pairDirectionCheck(lines.angle) &&
           lines.overlapRatio >= options.minOverlap;
  });
  PointGrid grid(kCellSize);
  for (const auto& entry : index.Base()) grid.Add(entry.item->location);
  for (const auto& [key, a] : index.Base()) {
    // Lines that cover their sides well enough have their centres nearer than this.
    const double reach = 1.5 * std::max(a->first->length, a->second->length) + 1.25 * a->separation;
    for (const size_t i : grid.Near(a->location, reach)) {
      const auto& b = index.Base()[i];
      if (b.key - key > kQuarterTurn - options.perpendicularityTolerance &&
          b.key - key <= kQuarterTurn + options.perpendicularityTolerance)
        CloseParallelLines(*a, *b.item, options, features.rectangles);
    }
  }
}

void ExtractVirtualRectangles(FeatureContainers& features, const ExtractionOptionsTable& table) {
  if (!table.rectangles || !table.rectangles->virtualRectangles) return;
  std::vector<const Corner*> corners;
  PointGrid grid(kCellSize);
  for (const Corner& corner : features.corners) {
    if (corner.cornerType == CornerType::kRightAngle)
      corners.push_back(&corner), grid.Add(corner.location);
  }
  for (size_t i = 0; i < corners.size(); ++i) {
    const Corner& p = *corners[i];
    for (const size_t j : grid.Near(p.location, 1.25 * (p.segment1->length + p.segment2->length)))
      if (j > i) CloseCorners(p, *corners[j], *table.rectangles, features.rectangles);
  }
}

void RemoveDuplicateRectangles(std::vector<Rectangle>& rectangles) {
  constexpr double kReach = 5;
  const auto same = [&](const Rectangle& a, const Rectangle& b) {
    return std::ranges::equal(a.corners, b.corners, [&](PointDouble p, PointDouble q) {
      return SquaredLength(p - q) <= kReach * kReach;
    });
  };
  MergeDuplicates(rectangles, kReach, same, [](const Rectangle& a, const Rectangle& b) {
    return std::pair(!a.IsVirtual(), a.strength) > std::pair(!b.IsVirtual(), b.strength);
  });
}

}  // namespace GeometricMatching
