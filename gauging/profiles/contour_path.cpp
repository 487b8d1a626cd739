/*
 * Walks the contour's corners and strings together the pixels of its sides; fewer than two corners
 * give an empty path.
 */
#include "gauging/profiles/contour_path.h"

#include "platform/services/regions/raster.h"

std::vector<Point_struct> BuildContourPathPoints(const ROIContour_struct* contour) {
  constexpr size_t kMaxPixels = 1 << 24;
  const auto corners = ContourPoints(contour);
  std::vector<Point_struct> path;
  for (size_t i = 1; i < corners.size(); ++i) {
    const RasterLine side{corners[i - 1], corners[i]};
    const uint64_t count = side.size() - SideYieldsItsEnd(contour->kind, i + 1 == corners.size());
    // Tested before any pixel of the side is stored.
    ThrowUnless(path.size() + count <= kMaxPixels, kOutOfMemory);
    for (uint64_t k = 0; k < count; ++k) path.push_back(side[k]);
  }
  return path;
}
