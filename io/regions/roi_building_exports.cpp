/*
 * Creates regions for C callers and appends one contour per call to them. Every adder hands its
 * argument checks and a small lambda to AddCall, which runs them under one call number and turns
 * the outcome into the new contour's identifier, or 0 on failure. The region passed in is changed
 * in place and stays the caller's.
 */
#include "frame/calls/rectangle_arguments.h"
#include "frame/calls/roi_result.h"
#include "frame/objects/host_array.h"
#include "ovra/regions.h"

namespace {

// `add` takes the place for the new contour.
ContourID AddCall(uint32_t id, Steps steps, FunctionRef<Status(ROIContour_struct**)> add,
                  const char* name = __builtin_FUNCTION()) {
  // Read again only after CCall has succeeded, so a failed `add` never leads to a null being
  // followed.
  ROIContour_struct* added = nullptr;
  const auto engine = [&] { return add(&added); };
  return CCall(id, steps, engine, name) ? added->id : 0;
}

}  // namespace

extern "C" ROI_struct* ovraCreateROI() {
  return CCallReturning(1, {}, [] { return HandToCaller(AutoROI()); });
}

extern "C" ContourID ovraAddPointContour(ROI_struct* roi, Point_struct point) {
  return AddCall(499, {NotNull(roi)},
                 [&](auto added) { return AddPointContour(roi, point, added); });
}

extern "C" ContourID ovraAddLineContour(ROI_struct* roi, Point_struct start, Point_struct end) {
  return AddCall(500, {NotNull(roi)},
                 [&](auto added) { return AddLineContour(roi, start, end, added); });
}

extern "C" ContourID ovraAddRectContour(ROI_struct* roi, Rect_struct rect) {
  // The sides are checked before the region, so a negative height with a null region reports
  // kBadRectangle.
  return AddCall(501, {NotNegative(rect), NotNull(roi)},
                 [&](auto added) { return AddRectContour(roi, rect, added); });
}

extern "C" ContourID ovraAddOvalContour(ROI_struct* roi, Rect_struct box) {
  return AddCall(502, {NotNegative(box), NotNull(roi)},
                 [&](auto added) { return AddOvalContour(roi, box, added); });
}

extern "C" ContourID ovraAddClosedContour(ROI_struct* roi, const Point_struct* points, int count) {
  // A null `points` is refused even for a count of 0. A negative count is taken as no points and
  // still appends a contour.
  return AddCall(503, {NotNull(roi, points)}, [&](auto added) {
    return AddClosedContour(roi, CallerElements(points, count), added);
  });
}

extern "C" ContourID ovraAddOpenContour(ROI_struct* roi, const Point_struct* points, int count) {
  return AddCall(504, {NotNull(roi, points)}, [&](auto added) {
    return AddOpenContour(roi, CallerElements(points, count), added);
  });
}

extern "C" ContourID ovraAddAnnulusContour(ROI_struct* roi, Annulus annulus) {
  return AddCall(40137, {NotNull(roi)},
                 [&](auto added) { return AddAnnulusContour(roi, annulus, added); });
}

extern "C" ContourID ovraAddRotatedRectContour(ROI_struct* roi, RotatedRect rect) {
  return AddCall(40136, {NotNull(roi)},
                 [&](auto added) { return AddRotatedRectContour(roi, rect, added); });
}

extern "C" ContourID ovraAddRotatedRectContour2(ROI_struct* roi, RotatedRect rect) {
  // Same contour as ovraAddRotatedRectContour gives; the call number is what differs.
  return AddCall(1056, {NotNull(roi)},
                 [&](auto added) { return AddRotatedRectContour(roi, rect, added); });
}
