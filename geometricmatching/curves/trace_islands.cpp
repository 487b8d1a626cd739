/*
 * Sorts seeds into groups that can be traced at the same time. The area is reduced to tiles that
 * tell whether a strong pixel lies in them, touching tiles are labelled as islands, and a counting
 * sort lists the seeds island by island. StartingWithin() then lets callers share out the list by
 * position without splitting an island.
 */
#include "geometricmatching/curves/trace_islands.h"

#include <cstring>

#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "frame/regions/labelled_runs.h"
#include "platform/services/images/pixel_types.h"

namespace GeometricMatching {
namespace {

// Pixels. Two steps of a trace have strong pixels in the same tile or in neighbours, and those of
// different islands have a whole tile between them.
constexpr int kTile = 4;

// Sets the tiles of the area that have a strong pixel.
void FindStrongTiles(const GradientField& field, const RectBounds& area, int32_t threshold,
                     Plane<uint8_t> tiles) {
  const int width = area.right - area.left;
  ParallelRows(tiles.height, size_t(width) * kTile, [&](int begin, int end) {
    // The list is rounded up to whole tiles. Flags beyond the area's width stay 0, so a partial
    // last tile counts only real pixels.
    std::vector<uint8_t> flags(tiles.width * kTile);
    for (int row = begin; row < end; ++row) {
      std::ranges::fill(flags, 0);
      const int top = area.top + row * kTile, bottom = std::min(top + kTile, area.bottom);
      for (int y = top; y < bottom; ++y)
        field.FlagStrong({area.left, y}, width, threshold, flags.data());
      for (int column = 0; column < tiles.width; ++column) {
        uint32_t ofTile;
        static_assert(sizeof(ofTile) == kTile);
        // Reads the four flags of a tile's width at once; the rows of the tile have already been
        // merged in them.
        std::memcpy(&ofTile, &flags[column * kTile], kTile);
        tiles(column, row) = ofTile != 0;
      }
    }
  });
}

}  // namespace

std::span<const uint32_t> SeedsByIsland::StartingWithin(uint32_t begin, uint32_t end) const {
  // Both ends move up to the next island start. With starts 0, 5, 9, 12, the part 0 to 6 yields
  // places 0 to 8 and the part 6 to 12 yields 9 to 11, so adjoining parts give each island once.
  // `end` must not exceed the size of `places`.
  const uint32_t first = *std::ranges::lower_bound(starts, begin);
  return std::span(places).subspan(first, *std::ranges::lower_bound(starts, end) - first);
}

SeedsByIsland SortByIsland(std::span<const Point_struct> seeds, const GradientField& field,
                           const RectBounds& area, int32_t threshold) {
  // One pixel more on each side, since the strong pixels that a trace follows may lie just outside
  // the area. The field's filter must fit there too.
  const RectBounds seen{area.left - 1, area.top - 1, area.right + 1, area.bottom + 1};
  const int columns = DivideRoundingUp(seen.right - seen.left, kTile);
  const int rows = DivideRoundingUp(seen.bottom - seen.top, kTile);
  const AutoImage strong(OVRA_IMAGE_U8, columns, rows), islands(OVRA_IMAGE_U16, columns, rows);
  FindStrongTiles(field, seen, threshold, WritablePixelsOf<PixelU8>(strong));
  const LabelledRuns labels(strong, /*eightConnected=*/true);
  // Islands beyond the last number of a pixel count as one.
  const uint32_t last = std::min<uint32_t>(labels.count(), UINT16_MAX);
  labels.Paint(islands, last);

  const auto numbers = PixelsOf<PixelU16>(islands);
  const auto islandOf = [&](Point_struct seed) {
    return numbers((seed.x - seen.left) / kTile, (seed.y - seen.top) / kTile);
  };
  // Entry 0 counts the seeds on weak tiles, which get no place.
  std::vector<uint32_t> counts(last + 1), next(last + 1);
  for (const Point_struct seed : seeds) ++counts[islandOf(seed)];
  SeedsByIsland sorted{{}, {0}};
  for (uint32_t island = 1; island <= last; ++island) {
    next[island] = sorted.starts.back();
    // An island without seeds adds no start. Counts of 3, 0 and 4 for islands 1 to 3 give starts
    // 0, 3, 7.
    if (counts[island] > 0) sorted.starts.push_back(next[island] + counts[island]);
  }
  sorted.places.resize(sorted.starts.back());
  for (uint32_t i = 0; i < seeds.size(); ++i) {
    // Seeds are taken in their given order, which makes the places rise within each island.
    if (const uint16_t island = islandOf(seeds[i])) sorted.places[next[island]++] = i;
  }
  return sorted;
}

}  // namespace GeometricMatching
