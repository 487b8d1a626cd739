#include "calibration/learning/dots.h"

#include <numbers>
#include <optional>
#include <set>

#include "geometry/scatter.h"
#include "operators/pixelwise/threshold.h"
#include "particles/encoding/encoding.h"

namespace Calibration {
namespace {

GridDot DotOf(PixelRuns runs) {
  PointDouble sum = {0, 0};
  RectBounds bounds = {INT32_MAX, runs.front().y, 0, runs.back().y + 1};
  for (const PixelRun& run : runs) {
    sum = sum + run.length() * PointDouble{(run.begin + run.end - 1) / 2.0, double(run.y)};
    bounds.left = std::min(bounds.left, run.begin);
    bounds.right = std::max(bounds.right, run.end);
  }
  return {sum / double(PixelCountOf(runs)), bounds};
}

// The way to the next dot in a row and in a column.
struct GridSteps {
  PointDouble row, column;
};

struct GridPlace {
  uint32_t dot;
  int column, row;
  GridSteps steps;  // as found at the dot that led here
};

// The ways from a dot to the nearest one, and to the nearest that lies across from that, or else
// the one that does so best. None where another particle has the same centre.
std::optional<GridSteps> StepsAt(const Points& dots, const PointIndex& index, PointDouble seed) {
  constexpr double kAcross = 0.34;  // within 20 degrees of a right angle, since a tilt skews a grid
  const Neighbour nearest = index.Around(seed, 1)[0];
  if (nearest.squaredDistance == 0) return {};
  const PointDouble one = dots[nearest.index] - seed;
  std::pair<double, Neighbour> across = {kTop<double>, nearest};
  for (uint32_t i = 0; i < dots.size(); ++i) {
    const PointDouble way = dots[i] - seed;
    const Neighbour other = {SquaredLength(way), i};
    if (other.squaredDistance == 0 || i == nearest.index) continue;
    const double cosine =
        std::abs(Dot(one, way)) / std::sqrt(nearest.squaredDistance * other.squaredDistance);
    across = std::min(across, {cosine < kAcross ? 0 : cosine, other});
  }
  // Where the next dot across is missing, one beside it may have been taken, or one in the same row
  // where there is no other row.
  PointDouble two = dots[across.second.index] - seed;
  two = two - std::round(Dot(one, two) / nearest.squaredDistance) * one;
  if (4 * SquaredLength(two) < nearest.squaredDistance) two = QuarterTurnClockwise(one);
  GridSteps steps = std::abs(one.x) > std::abs(one.y) ? GridSteps{one, two} : GridSteps{two, one};
  if (steps.row.x < 0) steps.row = -1 * steps.row;
  if (steps.column.y < 0) steps.column = -1 * steps.column;
  return steps;
}

// Up to four dots one step away, nearest first.
std::vector<GridPlace> PlacesBeside(const GridPlace& from, const Points& dots,
                                    const PointIndex& index) {
  // In steps. From a quarter on, steps over every other dot would also take in those between.
  constexpr double kFarthestMiss = 0.24;
  const PointDouble here = dots[from.dot];
  const auto [row, column] = from.steps;
  const double most = kFarthestMiss * std::abs(Cross(row, column));
  GridSteps steps = from.steps;
  std::vector<GridPlace> places;
  for (const bool inRow : {true, false}) {
    PointDouble& step = inRow ? steps.row : steps.column;
    PointDouble sum = {0, 0};
    int count = 0;
    for (const int sign : {1, -1}) {
      const PointDouble wanted = here + sign * (inRow ? row : column);
      const uint32_t dot = index.Nearest(wanted).index;
      const PointDouble miss = dots[dot] - wanted, way = dots[dot] - here;
      if (std::abs(Cross(miss, row)) > most || std::abs(Cross(miss, column)) > most) continue;
      sum = sum + sign * way;
      ++count;
      places.push_back({dot, from.column + sign * inRow, from.row + sign * !inRow, {}});
    }
    if (count) step = sum / count;
  }
  for (GridPlace& place : places) place.steps = steps;
  std::ranges::sort(places, {}, [&](const GridPlace& place) {
    return Neighbour{SquaredLength(dots[place.dot] - here), place.dot};
  });
  return places;
}

// Spreads out from one dot. With `onlyFromWithin` that dot must have all four neighbours.
std::vector<GridPlace> NumberFrom(uint32_t seed, const Points& dots, const PointIndex& index,
                                  bool onlyFromWithin) {
  const std::optional<GridSteps> steps = StepsAt(dots, index, dots[seed]);
  if (!steps) return {};
  std::vector<GridPlace> places = {{seed, 0, 0, *steps}};
  std::set<std::pair<int, int>> used = {{0, 0}};
  std::vector<bool> placed(dots.size());
  placed[seed] = true;
  for (size_t next = 0; next < places.size(); ++next) {
    const std::vector<GridPlace> beside = PlacesBeside(places[next], dots, index);
    if (onlyFromWithin && next == 0 && beside.size() < 4) return {};
    for (const GridPlace& place : beside) {
      if (placed[place.dot] || !used.emplace(place.column, place.row).second) continue;
      placed[place.dot] = true;
      places.push_back(place);
    }
  }
  return places;
}

// Begins at the dot in the middle. Where that is a blemish, or has lost its neighbours, little can
// be reached from it, and others are tried.
std::vector<GridPlace> NumberMostDots(const Points& dots) {
  constexpr size_t kMostSeeds = 100;
  const PointIndex index(dots);
  const PointDouble middle = CentroidOf(dots);
  std::vector<Neighbour> seeds;
  for (uint32_t i = 0; i < dots.size(); ++i) seeds.push_back({SquaredLength(dots[i] - middle), i});
  std::ranges::sort(seeds);
  std::vector<GridPlace> best;
  for (const bool onlyFromWithin : {true, false}) {
    for (size_t i = 0; i < seeds.size(); i += 1 + seeds.size() / kMostSeeds) {
      std::vector<GridPlace> places = NumberFrom(seeds[i].index, dots, index, onlyFromWithin);
      if (places.size() > best.size()) best = std::move(places);
      if (best.size() > dots.size() * 3 / 4) return best;
    }
    if (!best.empty()) break;
  }
  return best;
}

}  // namespace

std::vector<GridDot> ExtractGridDots(const GRImage_struct* image, const ROI_struct* roi,
                                     DotRange range, bool onlyWholeDots) {
  constexpr double kNeverASpeck = 6 * std::numbers::pi * std::numbers::pi;  // pixels
  ThrowUnless(IsInteger(image->type), kTypeNotSupported);
  const AutoGRImage binary(image->type);
  ThrowIfError(ThresholdImpl(image, binary, {range.minimum, range.maximum, 1, true}));
  const ParticleEncoding encoding(binary, {.roi = roi, .rejectBorder = onlyWholeDots});
  const ParticleRuns& particles = encoding.particles();
  double total = 0;  // a label or a frame counts no more than a large dot
  for (int32_t i = 0; i < particles.count(); ++i)
    total += std::min(double(PixelCountOf(particles[i])), 4 * kNeverASpeck);
  const double least = onlyWholeDots ? total / particles.count() / 4 : 0;
  std::vector<GridDot> dots;
  for (int32_t i = 0; i < particles.count(); ++i) {
    if (double(PixelCountOf(particles[i])) >= least) dots.push_back(DotOf(particles[i]));
  }
  return dots;
}

PointPairList AssignGridPositions(const std::vector<GridDot>& found, PointDouble step) {
  Points dots;
  for (const GridDot& dot : found) dots.push_back(dot.centre);
  PointPairList pairs;
  for (const GridPlace& place : NumberMostDots(dots))
    pairs.Add(dots[place.dot], {place.column * step.x, place.row * step.y});
  ThrowUnless(pairs.size() > 0, kCalibrationTooFewPoints);
  return pairs;
}

void NormalizeRealOrigin(PointPairList& pairs) {
  PointDouble origin = pairs.real.front();
  for (const PointDouble& p : pairs.real) {
    const bool level = std::abs(p.x - origin.x) < std::numeric_limits<double>::epsilon();
    if (level ? p.y < origin.y : p.x < origin.x) origin = p;
  }
  for (PointDouble& p : pairs.real) p = p - origin;
}

}  // namespace Calibration
