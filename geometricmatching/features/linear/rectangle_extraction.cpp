/*
 * Builds rectangles in two ways: from two pairs of parallel lines that cross at about a right
 * angle, and from two right-angle corners that face each other across a diagonal. Both ways narrow
 * the candidates by direction and with a point grid, compute corners as intersections, test how
 * well the lines cover the sides, and let MakeRectangle apply the limits of the options. Workers
 * collect results in lists of their own, which are joined before they go to `features.rectangles`.
 * Parallel lines and corners must be in `features` beforehand; repeats are merged by a separate
 * call on the list.
 */
#include <atomic>

#include "frame/objects/atomic_vector.h"
#include "frame/parallel.h"
#include "geometricmatching/features/linear/common.h"
#include "geometricmatching/features/point_grid.h"

namespace GeometricMatching {
namespace {

// Only speed depends on these two.
constexpr double kCellSize = 96;
constexpr size_t kPairsOfSector = 1024;

constexpr double kShortestLine = 0.5, kLongestLine = 1.5;  // of the side that it lies on

// Without its strength, from corners in any order.
std::optional<Rectangle> MakeRectangle(const Quadrilateral& points,
                                       const RectangleOptions& options) {
  Rectangle made;
  made.location = (points[0] + points[1] + points[2] + points[3]) / 4;
  // Sorting by direction from the centre puts the corners in turn around it, whatever the order of
  // the input. RemoveDuplicateRectangles compares corners by their place in this order.
  std::array<std::pair<double, int>, 4> order;
  for (int k = 0; k < 4; ++k)
    order[k] = {PositiveRadians(FeatureAngle(points[k] - made.location)), k};
  std::ranges::sort(order);
  for (int k = 0; k < 4; ++k) made.corners[k] = points[order[k].second];

  LineSegment longer = made.Side(0), shorter = made.Side(3);
  if (shorter.Length() > longer.Length()) std::swap(longer, shorter);
  made.longSide = longer.Length(), made.shortSide = shorter.Length();
  made.orientation = longer.Angle();
  // Sides of 100 and 40 have a ratio of 0.4. If all corners coincide, the ratio is 0 / 0, which
  // fails the comparison, so the result is empty.
  if (options.longSideCheck(made.longSide) && options.shortSideCheck(made.shortSide) &&
      options.orientationCheck(made.orientation) &&
      made.shortSide / made.longSide >= options.minAspectRatio)
    return made;
  return {};
}

// Coverage counts from 0.2 up to 0.95.
double RectangleScore(double deviation, double meanCoverage) {
  // A deviation of 0.5 and a mean coverage of 0.65 give 0.5 * 0.4 + 0.6 * 0.6 = 0.56. The
  // deviation is a fraction of the largest one admitted, so it has to be below 1 here.
  return (1 - deviation) * 0.4 + std::clamp((meanCoverage + 0.05 - 0.25) / 0.75, 0.0, 1.0) * 0.6;
}

// It grows with the deviation, odd as that is; which parts are found depends on it.
double VirtualRectangleScore(double deviation) { return std::min(1.0, 0.7 * std::exp(deviation)); }

// Whether lines of that length could be the sides between `other`. These need not be quite
// parallel, so their distance there may be less than their separation.
bool Spans(double length, const ParallelLines& other) {
  constexpr double kLeastDistance = 0.75;
  // A separation of 100 asks for lines of at least 37.5. This is a cheap first test;
  // CloseParallelLines measures the true sides later.
  return length >= kShortestLine * kLeastDistance * other.separation;
}

// What a pair can fail on its own, before it meets another. A line may be 1.5 times its side, so a
// longest side of 200 still admits lines of 300.
bool MayBeSides(const ParallelLines& lines, const RectangleOptions& options) {
  return lines.overlapRatio >= options.minOverlap && options.separationCheck(lines.separation) &&
         lines.shortestLength <= kLongestLine * options.longSideCheck.UpperBound() &&
         options.pairDirectionCheck(lines.angle);
}

std::optional<Rectangle> CloseParallelLines(const ParallelLines& a, const ParallelLines& b,
                                            const RectangleOptions& options) {
  constexpr double kLargestDeviation = ToRadians(15);
  if (!Spans(a.shortestLength, b) || !Spans(b.shortestLength, a)) return {};
  // In turn around the figure, the two pairs alternating. So the neighbours of each line are the
  // two lines of the other pair, as ReachesBetween needs, and signs alone can refuse a line before
  // any intersection is computed.
  const LineSegment lines[] = {a.FirstLine(), b.SecondLine(), a.SecondLine(), b.FirstLine()};
  for (int k = 0; k < 4; ++k)
    if (!ReachesBetween(lines[k], lines[(k + 3) % 4], lines[(k + 1) % 4])) return {};

  // Corner k is where lines k - 1 and k meet, so side k, from corner k to the next, lies on line
  // k.
  Quadrilateral corners{Intersection(lines[3], lines[0])};
  double coverage = 0;
  for (int k = 0; k < 4; ++k) {
    if (k < 3) corners[k + 1] = Intersection(lines[k], lines[k + 1]);
    const LineSegment side{corners[k], corners[(k + 1) % 4]};
    const double share = lines[k].Length() / side.Length();
    const SegmentCover cover = side.CoverBy(lines[k]);
    // The share compares lengths wherever the line lies, while the cover depends on its place
    // along the side. Written as a negation, the test also refuses a share that is not a number.
    if (!(share >= kShortestLine && share <= kLongestLine && cover.IsCovered())) return {};
    coverage += cover.covered / 4;
  }
  // As a fraction of the limit: 3 degrees give 0.2, and 15 or more refuse the figure.
  const double deviation = CornerDeviation(corners) / kLargestDeviation;
  if (deviation >= 1) return {};
  auto made = MakeRectangle(corners, options);
  if (!made) return {};
  made->strength = RectangleScore(deviation, coverage);
  // These are pointers, so both pairs must stay where they are for as long as the rectangle refers
  // to them.
  made->sourcePairs = {&a, &b};
  return made;
}

// Pairs of lines that follow one another by direction, and where they lie. A pair skips the sectors
// that hold none across it: most of them among nested circles, whose chords run all ways.
struct Sector {
  using Entries = std::span<const AngleIndex<ParallelLines>::Entry>;

  // The entries must be in rising order of their keys, for the first and last to bound the angles,
  // and `firstEntry` must lie within them. The grid numbers its points from 0, so entry `first +
  // number` belongs to point `number`.
  Sector(Entries all, size_t firstEntry) : first(firstEntry) {
    const Entries own = all.subspan(first, std::min(kPairsOfSector, all.size() - first));
    lowest = own.front().key, highest = own.back().key;
    for (const auto& entry : own) grid.Add(entry.item->location);
  }

  // Tries a quarter turn both ways. With a tolerance of 5 degrees and an angle of 0, a sector from
  // 80 to 95 degrees may hold partners, one from 20 to 60 may not. The bounds are open and closed
  // as in the slant test of ExtractRectangles, so no partner is lost.
  bool MayLieAcross(double angle, double tolerance) const {
    const auto holdQuarterTurn = [&](double leastTurn, double greatestTurn) {
      return leastTurn - kQuarterTurn <= tolerance && greatestTurn - kQuarterTurn > -tolerance;
    };
    return holdQuarterTurn(lowest - angle, highest - angle) ||
           holdQuarterTurn(angle - highest, angle - lowest);
  }

  size_t first;
  double lowest, highest;  // of their angles
  PointGrid grid{kCellSize};
};

// Whether each opens towards the other and stops short of it, and their chords run the same way.
bool FaceEachOther(const Corner& p, const Corner& q) {
  const LineSegment ofP{*p.segment1->start, *p.segment2->end};
  const LineSegment ofQ{*q.segment1->start, *q.segment2->end};
  const int pByP = ofP.SideOf(p.location), qByP = ofP.SideOf(q.location);
  const int pByQ = ofQ.SideOf(p.location), qByQ = ofQ.SideOf(q.location);
  // A side of 0, for a point on the chord's line, agrees with either side, so it refuses nothing
  // here.
  const bool opposed = pByP * qByP <= 0 && pByQ * qByQ <= 0;
  const bool sameWay = pByP * pByQ >= 0 && qByP * qByQ >= 0;
  if (!opposed || !sameWay) return false;
  return std::max({SquaredLength(ofQ.start - p.location), SquaredLength(ofQ.end - p.location),
                   SquaredLength(ofP.start - q.location), SquaredLength(ofP.end - q.location)}) <=
         SquaredLength(q.location - p.location);
}

constexpr double kParallel = ToRadians(10);

// Corners that face each other open in opposite directions, so half a turn must count as no
// difference: 45 and 225 degrees are parallel.
bool HaveParallelBisectors(const Corner& p, const Corner& q) {
  return UndirectedDifference(p.orientation, q.orientation) <= kParallel;
}

// Of two with parallel bisectors.
void CloseCorners(const Corner& p, const Corner& q, const RectangleOptions& options,
                  std::vector<Rectangle>& rectangles) {
  constexpr double kLargestDeviation = ToRadians(5), kLeastCover = 0.9;
  if (!FaceEachOther(p, q)) return;
  const auto parallel = [&](const PolylineSegmentData* a, const PolylineSegmentData* b) {
    return UndirectedDifference(a->angle, b->angle) < kParallel;
  };
  // Either segment of `q` may be the one that runs like the first of `p`, so they are swapped once
  // if needed, and then both matches must hold.
  const PolylineSegmentData *likeFirst = q.segment1, *likeSecond = q.segment2;
  if (!parallel(p.segment1, likeFirst)) std::swap(likeFirst, likeSecond);
  if (!parallel(p.segment1, likeFirst) || !parallel(p.segment2, likeSecond)) return;

  const LineSegment lines[] = {EndsOf(*p.segment2), EndsOf(*likeFirst), EndsOf(*likeSecond),
                               EndsOf(*p.segment1)};
  // Two opposite corners are given; each of the others is where a segment of `p` meets the one of
  // `q` that runs across it. Side k below lies on line k.
  const Quadrilateral corners{p.location, Intersection(lines[0], lines[1]), q.location,
                              Intersection(lines[3], lines[2])};
  const LineSegment sides[] = {{p.location, corners[1]},
                               {q.location, corners[1]},
                               {q.location, corners[3]},
                               {p.location, corners[3]}};
  for (int k = 0; k < 4; ++k) {
    const auto [covered, overhang] = sides[k].CoverBy(lines[k]);
    // A segment of 95 along a side of 100 passes, but one that runs on past a computed corner does
    // not, however little.
    if (!(covered > kLeastCover && overhang == 0)) return;
  }
  const double deviation = CornerDeviation(corners) / kLargestDeviation;
  if (deviation >= 1) return;
  if (auto made = MakeRectangle(corners, options)) {
    // This is 0.7 for exact right angles and reaches its cap of 1 at a deviation of about 0.36, or
    // 1.8 degrees.
    made->strength = VirtualRectangleScore(deviation);
    rectangles.push_back(*made);
  }
}

}  // namespace

void ExtractRectangles(FeatureContainers& features, size_t firstParallelLines,
                       const ExtractionOptionsTable& table) {
  if (!table.rectangles) return;
  const RectangleOptions& options = *table.rectangles;
  const double tolerance = options.perpendicularityTolerance;
  double longest = 0;
  for (const ParallelLines& lines : std::views::drop(features.parallelLines, firstParallelLines))
    if (MayBeSides(lines, options)) longest = std::max(longest, lines.shortestLength);
  // A pair too wide for even the longest admitted line finds no partner, so it is left out. If
  // that line is 30 long, separations up to 80 stay.
  const auto index = ParallelLinesByAngle(
      features, firstParallelLines, /*window=*/0,
      [&](auto& lines) { return Spans(longest, lines) && MayBeSides(lines, options); });
  const auto entries = index.Base();
  std::vector<Sector> sectors;
  for (size_t first = 0; first < entries.size(); first += kPairsOfSector)
    sectors.emplace_back(entries, first);

  // Nested frames make a number that grows with the fourth power of theirs.
  const size_t mostRectangles = 50000 + 64 * features.curves.size();
  // Of two pairs, the one with the longer lines looks for the other. So the many pairs of short
  // lines that lie far apart need not look at all.
  using Found = std::pair<std::pair<size_t, size_t>, Rectangle>;  // each pair of pairs once
  OVRAAtomicVector<Found> found;
  std::atomic<size_t> count = 0;
  const auto close = [&](int begin, int end) {
    std::vector<Found> rectangles;
    for (size_t i = begin; i < size_t(end); ++i) {
      const ParallelLines& lines = *entries[i].item;
      // It looks for pairs with shorter lines, which have to span its separation.
      if (!Spans(lines.shortestLength, lines)) continue;
      // Lines that cover their sides well enough have their centres nearer than this.
      const double reach =
          1.5 * std::max(lines.first->length, lines.second->length) + 1.25 * lines.separation;
      const auto closeWith = [&](size_t j) {
        const auto [a, b] = std::minmax(i, j);
        // The entries are sorted by angle and a <= b, so the difference is not negative; 88
        // degrees give a slant of -2. An entry that meets itself gives -90 and drops out with any
        // smaller tolerance.
        const double slant = entries[b].key - entries[a].key - kQuarterTurn;
        // Equal lengths are decided by index: of entries 3 and 7, only 7 takes the other. Without
        // that, both would report the same rectangle.
        if (slant <= -tolerance || slant > tolerance ||
            std::pair(entries[j].item->shortestLength, j) > std::pair(lines.shortestLength, i))
          return;
        if (const auto made = CloseParallelLines(*entries[a].item, *entries[b].item, options))
          rectangles.emplace_back(std::pair(a, b), *made), ++count;
      };
      for (const Sector& sector : sectors) {
        if (!sector.MayLieAcross(lines.angle, tolerance)) continue;
        sector.grid.ForEachNear(lines.location, reach,
                                [&](size_t number) { closeWith(sector.first + number); });
      }
      // The count is common to all workers, so the limit holds for their sum. With 100 curves it
      // is 56400. Nothing has been added to `features.rectangles` yet when this throws.
      ThrowUnless(count <= mostRectangles, kOutOfMemory);
    }
    found.Append(begin, std::move(rectangles));
  };
  constexpr size_t kWorkOfAPair = 10;  // for each of the others
  ParallelRows(int(entries.size()), kWorkOfAPair * entries.size(), close, WorkClass::kMatching);
  std::vector<Found> rectangles = found.Take();
  // The grid visits in no order and workers finish in any, but each pair of indices is unique, so
  // sorting by it gives the same list on every run.
  std::ranges::sort(rectangles, {}, &Found::first);
  std::ranges::copy(std::views::values(rectangles), std::back_inserter(features.rectangles));
}

void ExtractVirtualRectangles(FeatureContainers& features, const ExtractionOptionsTable& table) {
  if (!table.rectangles || !table.rectangles->virtualRectangles) return;
  std::vector<const Corner*> corners;
  PointGrid grid(kCellSize);
  for (const Corner& corner : features.corners) {
    // Both grow together, so a number from the grid is also an index into `corners`.
    if (corner.cornerType == CornerType::kRightAngle)
      corners.push_back(&corner), grid.Add(corner.location);
  }
  OVRAAtomicVector<Rectangle> found;
  const auto close = [&](int begin, int end) {
    std::vector<Rectangle> rectangles;
    for (size_t i = begin; i < size_t(end); ++i) {
      const Corner& p = *corners[i];
      const auto mayClose = [&](size_t j) {
        return j > i && HaveParallelBisectors(p, *corners[j]);
      };
      // Segments cover over 0.9 of their sides, so those of 30 and 40 belong to a diagonal of
      // about 56 at most, well within the reach of 87.5. Near returns rising indices, which keeps
      // the order of the results fixed within a block.
      for (const size_t j :
           grid.Near(p.location, 1.25 * (p.segment1->length + p.segment2->length), mayClose))
        CloseCorners(p, *corners[j], *table.rectangles, rectangles);
    }
    found.Append(begin, std::move(rectangles));
  };
  constexpr size_t kWorkOfACorner = 10;  // for each of the others
  ParallelRows(int(corners.size()), kWorkOfACorner * corners.size(), close, WorkClass::kMatching);
  std::ranges::move(found.Take(), std::back_inserter(features.rectangles));
}

void RemoveDuplicateRectangles(std::vector<Rectangle>& rectangles) {
  constexpr double kReach = 5;
  // If each corner moves by at most 5, so does their mean, the location. So this refuses whatever
  // lies beyond the reach, as MergeDuplicates demands.
  const auto same = [&](const Rectangle& a, const Rectangle& b) {
    return std::ranges::equal(a.corners, b.corners, [&](PointDouble p, PointDouble q) {
      return SquaredLength(p - q) <= kReach * kReach;
    });
  };
  // Being virtual weighs more than strength: a real rectangle of 0.4 replaces a virtual one of
  // 0.9. On a full tie the earlier one stays.
  MergeDuplicates(rectangles, kReach, same, [](const Rectangle& a, const Rectangle& b) {
    return std::pair(!a.IsVirtual(), a.strength) > std::pair(!b.IsVirtual(), b.strength);
  });
}

}  // namespace GeometricMatching
