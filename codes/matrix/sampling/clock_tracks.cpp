#include "codes/matrix/sampling/clock_tracks.h"

#include "codes/code_search.h"

namespace {

// Moves the inner `boundaries` to the edges of one track; false when there are too few.
bool FollowTrack(EdgeSearch& search, const GRImage_struct* work, PointFloat start,
                 PointFloat direction, int moduleSize, std::vector<int>& boundaries) {
  const size_t expected = boundaries.size() - 2;
  // Leaves the edges of this search in `search`, in place of those before.
  const auto findsTooFew = [&](int width) {
    search.width = width | 1;
    return FindEdgesAlong(search, work, start, direction, float(boundaries.back())).size() <
           expected;
  };
  std::vector<EdgeRecord>& edges = search.edges;
  if (findsTooFew(moduleSize)) {
    const bool nearlyAll = double(edges.size()) > 0.8 * double(expected);
    if ((!nearlyAll || moduleSize < 3 || findsTooFew(moduleSize - 2)) &&
        (moduleSize > 5 || findsTooFew(moduleSize + 2))) {
      return false;
    }
  }
  while (edges.size() > expected)
    edges.erase(std::ranges::min_element(edges, {}, &EdgeRecord::strength));
  // An edge between two pixels lies half a pixel before the centre of the second.
  for (size_t i = 0; i < expected; ++i) boundaries[i + 1] = int(std::ceil(edges[i].position));
  return true;
}

}  // namespace

std::optional<CellBoundaries> FindClockTrackEdges(const GRImage_struct* work, uint32_t contrast,
                                                  int moduleSize, int rows, int columns) {
  const float threshold = float(contrast) / 2;
  EdgeSearch search = MakeCodeEdgeSearch(work->type, OVRA_POLARITY_ALL, 1, threshold);
  search.interpolation = kBilinear;
  search.hysteresis = moduleSize >= 6 && threshold > 6 ? threshold / 2 : 0;

  CellBoundaries boundaries = CellBoundaries::Uniform(rows, columns, moduleSize);
  if (!FollowTrack(search, work, {0, 0}, {1, 0}, moduleSize, boundaries.columns)) return {};
  FollowTrack(search, work, {float(columns * moduleSize - 1), 0}, {0, 1}, moduleSize,
              boundaries.rows);
  return boundaries;
}
