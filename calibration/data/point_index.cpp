/*
 * Builds a k-d tree inside one array and searches it for the nearest points. Build puts the median
 * of each range in its middle, and Search finds it there again, so both must compute the middle
 * alike and no child links are needed. The public queries differ in how many places they give
 * Search to fill.
 */
#include "calibration/data/point_index.h"

#include <algorithm>

#include "calibration/data/box.h"
#include "geometry/points.h"
#include "platform/kernels/numbers.h"

namespace Calibration {
namespace {

// Greater than any neighbour at a finite distance, so the first real candidates push it out.
constexpr Neighbour kNobody = {kTop<double>, UINT32_MAX};

// `best` is in order and stays so.
void Offer(Neighbour candidate, std::span<Neighbour> best) {
  // The candidate takes the place of the first greater entry, which then moves on as the
  // candidate; the last one drops out. Offering 3 to distances 1, 4, 9 leaves 1, 3, 4.
  for (Neighbour& held : best) {
    if (candidate < held) std::swap(candidate, held);
  }
}

}  // namespace

PointIndex::PointIndex(std::span<const PointDouble> points) {
  nodes_.reserve(points.size());
  for (const PointDouble& point : points) nodes_.push_back({point, uint32_t(nodes_.size()), true});
  Build(nodes_);
}

void PointIndex::Build(std::span<Node> nodes) {
  if (nodes.size() < 2) return;
  Box box;
  for (const Node& node : nodes) box.Include(node.point);
  const bool splitsX = box.size().x >= box.size().y;
  const size_t middle = nodes.size() / 2;
  std::ranges::nth_element(nodes, nodes.begin() + middle, {},
                           [=](const Node& node) { return splitsX ? node.point.x : node.point.y; });
  nodes[middle].splitsX = splitsX;
  Build(nodes.first(middle));
  Build(nodes.subspan(middle + 1));
}

void PointIndex::Search(std::span<const Node> nodes, PointDouble position,
                        std::span<Neighbour> best) {
  if (nodes.empty()) return;
  const size_t middle = nodes.size() / 2;
  const Node& node = nodes[middle];
  const PointDouble offset = position - node.point;
  const double across = node.splitsX ? offset.x : offset.y;
  const auto before = nodes.first(middle), after = nodes.subspan(middle + 1);
  Search(across < 0 ? before : after, position, best);
  // The plane's squared distance is the least that this node and the far side can have. At 3
  // across, 9 against a worst of 4 ends the search here. An equal distance goes on, since an
  // earlier point may still win the tie.
  if (across * across > best.back().squaredDistance) return;
  Offer({SquaredLength(offset), node.index}, best);
  Search(across < 0 ? after : before, position, best);
}

std::vector<Neighbour> PointIndex::Nearest(PointDouble position, size_t count) const {
  std::vector<Neighbour> best(std::min(count, nodes_.size()), kNobody);
  if (!best.empty()) Search(nodes_, position, best);
  return best;
}

std::vector<Neighbour> PointIndex::Around(PointDouble point, size_t count) const {
  std::vector<Neighbour> best = Nearest(point, count + 1);
  best.erase(best.begin());
  return best;
}

Neighbour PointIndex::Nearest(PointDouble position) const {
  Neighbour best = kNobody;
  Search(nodes_, position, {&best, 1});
  return best;
}

}  // namespace Calibration
