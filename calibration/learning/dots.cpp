#include "calibration/learning/dots.h"

#include <set>

#include "geometry/scatter.h"
#include "operators/pixelwise/threshold.h"
#include "particles/encoding/encoding.h"
#include "platform/services/regions/angles.h"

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

// One direction of the grid, at the dot in the middle.
struct GridAxis {
  PointDouble unit;
  double ratio;  // its spacing over the other's, at least 1

  // Whether a dot lies this way: within 20 degrees, but along the wider spacing within 0.6 of the
  // angle at which the dot beside the next one is seen.
  bool LeadsTo(PointDouble offset, double distance) const {
    static const double kWidest = std::cos(ToRadians(20));
    return std::abs(Dot(unit, offset)) >
           distance * std::max(kWidest, std::cos(0.6 * std::atan(1 / ratio)));
  }
};

struct GridBasis {
  GridAxis x, y;
  double spacing;  // the lesser one
};

// From one dot to the next in its row or column.
struct GridLink {
  uint32_t dot;
  Point_struct move;
  double length;

  bool IsInColumn() const { return move.x == 0; }
};

GridBasis EstimateGridBasis(const Points& dots, const PointIndex& index, PointDouble seed) {
  constexpr double kAcross = 0.34;  // within 20 degrees of a right angle, since a tilt skews a grid
  const auto unitTo = [&](const Neighbour& n) {
    return (dots[n.index] - seed) / std::sqrt(n.squaredDistance);
  };
  const Neighbour nearest = index.Around(seed, 1)[0];
  ThrowUnless(nearest.squaredDistance > 0, kCalibrationTooFewPoints);
  // The nearest dot that lies across the way to that one, or else the one that does so best.
  std::pair<double, Neighbour> across = {kTop<double>, nearest};
  for (uint32_t i = 0; i < dots.size(); ++i) {
    const Neighbour other = {SquaredLength(dots[i] - seed), i};
    if (other.squaredDistance == 0 || i == nearest.index) continue;
    const double cosine = std::abs(Dot(unitTo(nearest), unitTo(other)));
    across = std::min(across, {cosine < kAcross ? 0 : cosine, other});
  }
  const double spacing = std::sqrt(nearest.squaredDistance);
  GridAxis x = {unitTo(nearest), 1};
  GridAxis y = {unitTo(across.second),
                std::max(1., std::sqrt(across.second.squaredDistance) / spacing)};
  if (!(std::abs(x.unit.x) > std::abs(x.unit.y))) std::swap(x, y);
  if (x.unit.x < 0) x.unit = -1 * x.unit;
  if (y.unit.y < 0) y.unit = -1 * y.unit;
  return {x, y, spacing};
}

// One to the nearest dot in each of the four directions, unless that is too far.
std::vector<GridLink> LinksFrom(const Points& dots, const PointIndex& index, const GridBasis& basis,
                                PointDouble from) {
  constexpr double kMostStretch = 1.8;
  const double wanted = 2 * std::ceil(std::max(basis.x.ratio, basis.y.ratio)) + 6;
  const auto neighbours = index.Around(from, size_t(std::min(wanted, double(dots.size()))));
  const double limit =
      kMostStretch * std::min(basis.spacing, std::sqrt(neighbours[0].squaredDistance));
  std::vector<GridLink> links;
  bool taken[2][2] = {};
  for (const auto [squaredDistance, dot] : neighbours) {
    const double distance = std::sqrt(squaredDistance);
    const PointDouble offset = dots[dot] - from;
    const bool inColumn = basis.y.LeadsTo(offset, distance);
    const GridAxis& axis = inColumn ? basis.y : basis.x;
    if (!axis.LeadsTo(offset, distance)) continue;
    const int sign = Dot(axis.unit, offset) > 0 ? 1 : -1;
    if (std::exchange(taken[inColumn][sign > 0], true) || distance > axis.ratio * limit) continue;
    links.push_back({dot, inColumn ? Point_struct{0, sign} : Point_struct{sign, 0}, distance});
  }
  return links;
}

// Whether a link leads across a missing dot, and so is about twice as long as those beside it.
bool SkipsADot(std::span<const std::vector<GridLink>> links, uint32_t from, const GridLink& link) {
  constexpr double kLongest = 1.5;
  const auto isShorter = [&](const GridLink& other) {
    return other.IsInColumn() == link.IsInColumn() && link.length > kLongest * other.length;
  };
  return std::ranges::any_of(links[from], [&](const GridLink& beside) {
    return isShorter(beside) || std::ranges::any_of(links[beside.dot], isShorter);
  });
}

}  // namespace

std::vector<GridDot> ExtractGridDots(const GRImage_struct* image, const ROI_struct* roi,
                                     DotRange range, bool onlyWholeDots) {
  constexpr double kNeverASpeck = 6 * std::numbers::pi * std::numbers::pi;
  ThrowUnless(IsInteger(image->type), kTypeNotSupported);
  const AutoGRImage binary(image->type);
  ThrowIfError(ThresholdImpl(image, binary, {range.minimum, range.maximum, 1, true}));
  const ParticleEncoding encoding(binary, {.roi = roi, .rejectBorder = onlyWholeDots});
  const ParticleRuns& particles = encoding.particles();
  double total = 0;
  for (int32_t i = 0; i < particles.count(); ++i) total += double(PixelCountOf(particles[i]));
  const double least = onlyWholeDots ? std::min(total / particles.count() / 4, kNeverASpeck) : 0;
  std::vector<GridDot> dots;
  for (int32_t i = 0; i < particles.count(); ++i) {
    if (double(PixelCountOf(particles[i])) >= least) dots.push_back(DotOf(particles[i]));
  }
  return dots;
}

PointPairList AssignGridPositions(const std::vector<GridDot>& found, PointDouble step) {
  struct Place {
    uint32_t dot;
    int column, row;
  };
  Points dots;
  for (const GridDot& dot : found) dots.push_back(dot.centre);
  const PointIndex index(dots);
  const uint32_t seed = index.Nearest(CentroidOf(dots)).index;
  const GridBasis basis = EstimateGridBasis(dots, index, dots[seed]);
  std::vector<std::vector<GridLink>> links;
  for (const PointDouble& dot : dots) links.push_back(LinksFrom(dots, index, basis, dot));
  std::vector<Place> places = {{seed, 0, 0}};
  std::set<std::pair<int, int>> used = {{0, 0}};
  std::vector<bool> placed(dots.size());
  placed[seed] = true;

  PointPairList pairs;
  for (size_t next = 0; next < places.size(); ++next) {
    const Place from = places[next];
    pairs.Add(dots[from.dot], {from.column * step.x, from.row * step.y});
    for (const GridLink& link : links[from.dot]) {
      const Place to = {link.dot, from.column + link.move.x, from.row + link.move.y};
      if (placed[to.dot] || SkipsADot(links, from.dot, link)) continue;
      if (!used.emplace(to.column, to.row).second) continue;
      placed[to.dot] = true;
      places.push_back(to);
    }
  }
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
