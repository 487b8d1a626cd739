/*
 * Turns a region of interest into the four corners of a symbol, measures how strongly its outline
 * stands out, and lays out the level lines along which to look for one. CheckSymbolRegion has to
 * pass before CornersOfSymbolRegion, which takes the first contour as it comes. The corners go
 * round the outline, and the probes of the four sides rely on that order.
 */
#include "codes/matrix/sampling/symbol_region.h"

#include "gauging/edgesearch/clipping.h"
#include "gauging/edgesearch/side_contrast.h"
#include "platform/services/regions/roi_shapes.h"

void RotateSymbolCorners(SymbolCorners& corners, int quarterTurns) {
  // With one quarter turn the old corner 3 comes first and the others move up a place; with 0
  // nothing moves.
  std::ranges::rotate(corners, corners.end() - quarterTurns);
}

void CheckSymbolRegion(const ROI_struct* roi) {
  // The regions that will do are those to which a search can be cut.
  LineFloat anySegment{{0, 0}, {1, 0}};
  (void)ClipSegmentToROI(anySegment, roi);
}

SymbolCorners CornersOfSymbolRegion(const ROI_struct* roi) {
  const ROIContour_struct* const contour = GetROIContour(roi, 0);
  if (contour->kind == OVRA_CONTOUR_ROTATED_RECT) {
    const ROIRotatedGeometry box = ConvertToROIRotatedRectangle(ROIRotatedRectOf(contour->words));
    // The box's last two corners change places, so that the four go round the outline instead of
    // crossing it.
    return {ToFloat(box.corners[0]), ToFloat(box.corners[1]), ToFloat(box.corners[3]),
            ToFloat(box.corners[2])};
  }
  const std::span<const Point_struct> points = ContourPoints(contour);
  const auto at = [&](int i) { return ToFloat(PixelCentre(points[i])); };
  // Two opposite corners give a plain rectangle: centres (2, 3) and (10, 8) yield (10, 3) and (2,
  // 8) as the other two.
  if (contour->kind != OVRA_CONTOUR_POLYGON)
    return {at(0), {at(1).x, at(0).y}, at(1), {at(0).x, at(1).y}};
  ThrowUnless(points.size() == 5, kBadRegion);
  return {at(0), at(1), at(2), at(3)};
}

int32_t MeasureSymbolBorderContrast(const SymbolCorners& corners, const GRImage_struct* image,
                                    int32_t minThreshold) {
  int32_t least = 1000;
  // The four probes share the one `least`, and the first that fails throws and leaves the rest
  // unmade.
  const auto probe = [&](int from, int to, PointFloat across) {
    ThrowIfError(ProbeSideContrast(image, across, corners[from], corners[to], minThreshold, least));
  };
  const PointFloat right = UnitDirection(corners[0], corners[1]);
  const PointFloat up = UnitDirection(corners[3], corners[0]);
  probe(0, 3, right);
  probe(1, 2, -right);
  probe(0, 1, up);
  probe(2, 3, -up);
  return least;
}

ScanLines PlanScanLines(const GRImage_struct* image, const ROI_struct* roi, uint32_t featureSize) {
  const bool inRegion = GetROIContourCount(roi) > 0;
  const RectBounds bounds = inRegion ? roi->bounds : RectBounds{0, 0, image->width, image->height};
  const int64_t margin = inRegion ? 0 : 7, height = image->height;
  const int64_t size = std::max(featureSize, 1u);
  // For a height of 480 and a size of 10 this gives 60 gaps, hence 61 lines and a step of 480 / 62
  // = 7, within the 8 allowed.
  const int64_t gaps = (100 * height + 40 * size) / (80 * size);  // height / (0.8 size), rounded
  const int64_t count = std::max<int64_t>((gaps + 1) | 1, 3);     // odd, for one in the middle
  const int64_t step = std::max<int64_t>(height / (count + 1), 1);

  // Without a region, an image 640 wide gives 640 - 14 - 1 = 625: from x = 7 to x = 632, as far
  // from the right edge as from the left.
  ScanLines lines{{}, float(int64_t{bounds.right} - bounds.left - 2 * margin - 1)};
  const auto add = [&](int64_t y) {
    if (y >= bounds.top && y <= bounds.bottom)
      lines.starts.push_back({float(bounds.left + margin), float(y)});
  };
  // This row may come up again among those below, which are spaced by the whole image's height and
  // merely dropped outside the region.
  if (inRegion) add(bounds.top + (int64_t{bounds.bottom} - bounds.top) / 2);
  add(height / 2);
  // The step was rounded down, so it may take more than `count` lines to reach the edges.
  for (int64_t away = step; away + step / 2 < height / 2; away += step) {
    add(height / 2 + away);
    add(height / 2 - away);
  }
  return lines;
}
