/*
 * Describes one contour of a region to a C caller, found by its id. One form returns the shape
 * code, the colour and the plain point list; the other returns the same code and colour with a
 * structure that suits the shape. Results are held by owning objects until they are complete, so
 * an error on the way can throw.
 */
#include "ovra/region_contours.h"

#include "frame/calls/export.h"
#include "geometricmatching/contours/list_results.h"
#include "platform/services/regions/rectangles.h"
#include "platform/services/regions/roi_shapes.h"

using GeometricMatching::FillResultList;

namespace {

constexpr uint32_t kContourInfoId = 512;

const ROIContour_struct* ContourWithId(const ROI_struct* roi, uint32_t id) {
  ROIContour_struct* contour;
  ThrowIfError(FindContour(roi, id, &contour));
  return contour;
}

// From ContourKind_enum to ContourShape_enum.
uint32_t ShapeOf(const ROIContour_struct* contour) {
  // Indexed by the kind, so the order is fixed by that enumeration. Several kinds share a shape: 5
  // and 6 both give 5, and 10 and 11 both give 6. Kinds past the table give 0.
  constexpr uint32_t kShapes[] = {0, 1, 2, 3, 4, 5, 5, 7, 0, 0, 6, 6, 8};
  return contour->kind < std::size(kShapes) ? kShapes[contour->kind] : 0;
}

template <class Shape>
CallerResult<void> Converted(const ROIContour_struct* contour,
                             Status convert(const ROIContour_struct*, Shape*)) {
  // The type of the structure follows from the conversion function passed in. It is owned here
  // before the conversion runs, so a failed conversion does not lose it.
  CallerResult<Shape> shape = NewResult<Shape>();
  ThrowIfError(convert(contour, shape.get()));
  return shape;
}

// Of a valid contour.
CallerResult<void> NewShape(const ROIContour_struct* contour) {
  // The cases below take one or two points without checking the count, which is why the contour
  // must have been validated.
  const std::span<const Point_struct> points = ContourPoints(contour);
  switch (ShapeOf(contour)) {
    case OVRA_SHAPE_OF_POINT:
      return CopyToCaller(points.first(1));
    case OVRA_SHAPE_OF_LINE:
      return CopyToCaller(points.first(2));
    case OVRA_SHAPE_OF_RECT:
    case OVRA_SHAPE_OF_OVAL: {
      const Rect_struct box = RectOf({points[0].x, points[0].y, points[1].x, points[1].y});
      return CopyToCaller(std::span(&box, 1));
    }
    case OVRA_SHAPE_OF_ANNULUS:
      return Converted(contour, ConvertContourToAnnulus);
    case OVRA_SHAPE_OF_ROTATED_RECT:
      return Converted(contour, ConvertContourToRotatedRect);
    default: {
      auto list = NewResult<ContourPointList_struct, &ContourPointList_struct::points>();
      FillResultList(points, list->points, list->pointCount);
      return list;
    }
  }
}

}  // namespace

extern "C" ROIContourInfo_struct* ovraGetContourInfo(const ROI_struct* roi, uint32_t id) {
  return CCallReturning(kContourInfoId, {NotNull(roi)}, [&] {
    const ROIContour_struct* contour = ContourWithId(roi, id);
    auto info = NewResult<ROIContourInfo_struct, &ROIContourInfo_struct::points>();
    info->kind = ShapeOf(contour);
    info->colour = contour->colour;
    FillResultList(ContourPoints(contour), info->points, info->pointCount);
    return info;
  });
}

extern "C" ROIContourInfo2_struct* ovraGetContourInfo2(const ROI_struct* roi, uint32_t id) {
  return CCallReturning(kContourInfoId, {NotNull(roi)}, [&] {
    const ROIContour_struct* contour = ContourWithId(roi, id);
    ThrowIfError(ValidateROIContour(contour));
    // Created before the shape, so that nothing more has to be allocated once release() has handed
    // the shape over to it.
    auto info = NewResult<ROIContourInfo2_struct, &ROIContourInfo2_struct::shape>();
    *info = {ShapeOf(contour), contour->colour, NewShape(contour).release()};
    return info;
  });
}
