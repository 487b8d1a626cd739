/*
 * Works out which pixels a detector has to look at, spreads their rows over the cores, and brings
 * the corners found back into image coordinates. SearchWindow comes first, and LeaveSearchWindow
 * needs the same window again, because it adds the window's corner to each position. A rotated
 * rectangle is searched by its bounding box, so corners outside the shape turn up as well and are
 * dropped at the end.
 */
#include "keypoints/detection/search_window.h"

#include "frame/parallel.h"
#include "frame/regions/roi_regions.h"
#include "geometry/points.h"
#include "platform/services/regions/raster.h"
#include "platform/services/regions/rectangles.h"
#include "platform/services/regions/roi_shapes.h"

namespace Detection {
namespace {

RectBounds ExtentsOf(const ROI_struct* roi) {
  constexpr size_t kRotatedRectWords = 5;
  if (roi->first->kind == OVRA_CONTOUR_RECT) return roi->bounds;
  const auto words = ContourWords(roi->first);
  ThrowUnless(roi->first->kind == OVRA_CONTOUR_ROTATED_RECT && words.size() >= kRotatedRectWords,
              kBadRegion);
  const ROIRotatedGeometry box = ConvertToROIRotatedRectangle(ROIRotatedRectOf(words.data()));
  // After a quarter turn, the sides miss whole coordinates by a rounding error.
  const auto whole = [](double side) { return Saturate<int32_t>(side + kEdgeTolerance); };
  return {whole(box.left), whole(box.top), whole(box.right), whole(box.bottom)};
}

}  // namespace

RectBounds SearchWindow(const GRImage_struct* image, const ROI_struct* roi, int inset) {
  ThrowUnless(image->width > 0 || image->height > 0, kNoPixels);
  if (GetROIContourCount(roi) == 0) return HasPixels(image) ? BoundsOf(image) : RectBounds{};
  RectBounds window = Intersection(ExtentsOf(roi), {0, 0, image->width - 1, image->height - 1});
  window.left += inset;
  window.top += inset;
  return IsEmpty(window) ? RectBounds{} : window;
}

void LeaveSearchWindow(const RectBounds& window, const ROI_struct* roi, Corners& corners) {
  for (Corner& corner : corners)
    corner.position = corner.position + PixelCentre({window.left, window.top});
  if (GetROIContourCount(roi) == 0 || roi->first->kind != OVRA_CONTOUR_ROTATED_RECT) return;
  const auto region = MakeROIContourRegion(roi);
  std::erase_if(corners, [&](const Corner& corner) {
    return !region->Contains(int(corner.position.x), int(corner.position.y));
  });
}

Corners SearchInBands(int rows, size_t bytesPerRow, FunctionRef<Corners(int, int)> search) {
  if (rows <= 0) return {};
  // With one slot for each row, a band can write to the slot of its first row without a lock, and
  // the slots of its other rows stay empty. Joined by index, the corners keep the order of the
  // rows.
  std::vector<Corners> bands(rows);
  ParallelRows(rows, bytesPerRow, [&](int begin, int end) { bands[begin] = search(begin, end); });
  Corners all = std::move(bands.front());
  for (const Corners& band : std::span(bands).subspan(1))
    all.insert(all.end(), band.begin(), band.end());
  return all;
}

}  // namespace Detection
