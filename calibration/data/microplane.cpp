#include "calibration/data/microplane.h"

namespace Calibration {
namespace {

constexpr int kCellsPerSide = 25;

// Whether the line of the places that are as far from `a` as from `b` passes through the cell.
// One that does so crosses its top, bottom or left edge. A level or upright line may also count
// when it misses: that only lists a point too many, and files hold these lists.
bool BisectorCrosses(PointDouble a, PointDouble b, PointDouble corner, PointDouble size) {
  const PointDouble d = b - a;
  // The line is d.x * x + d.y * y = constant.
  const double constant = ((b.x * b.x - a.x * a.x) + (b.y * b.y - a.y * a.y)) / 2;
  const auto crosses = [](double factor, double rest, double middle, double start, double length) {
    if (std::abs(factor) <= 1e-10) return start <= middle && middle <= start + length;
    const double along = (factor >= 0 ? rest : -rest) - std::abs(factor) * start;
    return along >= 0 && along <= std::abs(factor) * length;
  };
  const PointDouble middle = (a + b) / 2;
  return crosses(d.x, constant - d.y * corner.y, middle.x, corner.x, size.x) ||
         crosses(d.x, constant - d.y * (corner.y + size.y), middle.x, corner.x, size.x) ||
         crosses(d.y, constant - d.x * corner.x, middle.y, corner.y, size.y);
}

std::vector<uint32_t> CandidatesOfCell(const LocalPlaneSet& set, PointDouble corner,
                                       PointDouble size) {
  const Box cell = {corner, corner + size};
  const uint32_t count = uint32_t(set.points.size());
  std::vector<uint32_t> list;
  const auto isListed = [&](uint32_t i) { return std::ranges::find(list, i) != list.end(); };
  for (uint32_t i = 0; i < count; ++i) {
    if (cell.Contains(set.points[i])) list.push_back(i);
  }
  for (const PointDouble& place : cell.corners()) {
    const uint32_t nearest = set.index.Nearest(place).index;
    if (!isListed(nearest)) list.push_back(nearest);
  }
  const size_t certain = list.size();
  for (uint32_t i = 0; i < count; ++i) {
    const auto competes = [&](uint32_t listed) {
      return listed != i && BisectorCrosses(set.points[i], set.points[listed], corner, size);
    };
    if (std::all_of(list.begin(), list.begin() + certain, competes)) list.push_back(i);
  }
  return list;
}

}  // namespace

void LocalPlaneSet::BuildSearch(const Box& area) {
  index = PointIndex(points);
  const PointDouble size = area.size() / kCellsPerSide;
  grid = {{-(area.low.x / size.x), -(area.low.y / size.y)},
          {1 / size.x, 1 / size.y},
          kCellsPerSide,
          kCellsPerSide,
          {}};
  for (int i = 0; i < grid.columns; ++i) {
    for (int j = 0; j < grid.rows; ++j) {
      const PointDouble corner = area.low + PointDouble{i * size.x, j * size.y};
      grid.cells.push_back(CandidatesOfCell(*this, corner, size));
    }
  }
}

uint32_t LocalPlaneSet::FindNearestPoint(PointDouble position) const {
  const double i = position.x * grid.inverseCellSize.x + grid.offset.x;
  const double j = position.y * grid.inverseCellSize.y + grid.offset.y;
  // Truncation takes a position less than a cell before the grid to its first cell.
  if (!(i > -1 && i < grid.columns && j > -1 && j < grid.rows))
    return IsFinitePoint(position) ? index.Nearest(position).index : 0;
  Neighbour best = {kTop<double>, 0};
  for (const uint32_t candidate : grid.cells[size_t(int(i)) * grid.rows + int(j)]) {
    const double squaredDistance = SquaredLength(points[candidate] - position);
    if (squaredDistance < best.squaredDistance) best = {squaredDistance, candidate};
  }
  return best.index;
}

PointDouble LocalPlaneSet::MapByNearestPlane(PointDouble position) const {
  const auto [a, b, c, d, e, f] = planes[FindNearestPoint(position)];
  return {a * position.x + b * position.y + c, d * position.x + e * position.y + f};
}

PointDouble MicroplaneMapping::InvertByNearestPlane(PointDouble onPlane) const {
  const PointDouble estimate = inverse.MapByNearestPlane(onPlane);
  const auto [a, b, c, d, e, f] = forward.planes[forward.FindNearestPoint(estimate)];
  const double determinant = e * a - d * b;
  if (!(std::abs(determinant) > 1e-30)) return estimate;
  const PointDouble q = {onPlane.x - c, onPlane.y - f};
  return PointDouble{q.x * e - q.y * b, q.y * a - q.x * d} / determinant;
}

}  // namespace Calibration
