/*
 * Reads and changes the contours of an existing region by identifier, and builds the plain point,
 * rectangle and annulus values that C callers pass around. ContourOf turns an identifier into a
 * contour or throws, and CCall turns the throw into a failed call. Changes to a contour's place or
 * presence are followed by an update of the region's stored bounds, which ovraGetROIBoundingBox
 * returns without computing them anew.
 */
#include "frame/calls/export.h"
#include "frame/regions/roi_regions.h"
#include "io/regions/roi_colour.h"
#include "ovra/region_editing.h"
#include "platform/services/regions/rectangles.h"
#include "platform/services/regions/roi_shapes.h"

namespace {

// Never returns an unset pointer, as an unknown identifier throws first. The contour is writable
// even though the region is const; the setters depend on that.
ROIContour_struct* ContourOf(const ROI_struct* roi, ContourID id) {
  ROIContour_struct* contour;
  ThrowIfError(FindContour(roi, id, &contour));
  return contour;
}

// The contour must belong to `roi`, since the search has no other end.
void RemoveContour(ROI_struct* roi, ROIContour_struct* contour) {
  // `link` is the pointer that leads to the contour, either `first` or some `next`, so removing
  // the head needs no case of its own. `before` stays null for the head.
  ROIContour_struct *before = nullptr, **link = &roi->first;
  for (; *link != contour; link = &before->next) before = *link;
  *link = contour->next;
  // Removing the only contour makes `last` null, just as `first` has become.
  if (roi->last == contour) roi->last = before;
  --roi->contourCount;
  // Comes after the unlinking, which still reads `next`. The bounds are updated last, from the
  // contours that remain.
  DestroyROIContour(contour);
  UpdateROIBoundingRect(roi);
}

}  // namespace

extern "C" int ovraGetContourCount(const ROI_struct* roi) {
  // The failure value is -1 because an empty region rightly gives 0.
  return CCall(509, {NotNull(roi)}, [] {}) ? int(roi->contourCount) : -1;
}

extern "C" ContourID ovraGetContour(const ROI_struct* roi, uint32_t index) {
  const ROIContour_struct* contour = GetROIContour(roi, index);
  // The null check stands first. An index past the end gives kBadContourIndex.
  return CCall(496, {NotNull(roi), Require(contour, kBadContourIndex)}, [] {}) ? contour->id : 0;
}

extern "C" ContourID ovraCopyContour(ROI_struct* destination, const ROI_struct* source,
                                     ContourID id) {
  ROIContour_struct* copy = nullptr;
  // Source and destination may be the same region; the copy then gets an identifier of its own.
  const auto engine = [&] { return CopyContour(destination, ContourOf(source, id), &copy); };
  return CCall(498, {NotNull(destination, source)}, engine) ? copy->id : 0;
}

extern "C" int ovraMoveContour(ROI_struct* roi, ContourID id, int32_t dx, int32_t dy) {
  return CCall(55, {NotNull(roi)}, [&] {
    // An unknown identifier throws here, so the bounds are left as they were.
    ThrowIfError(MoveROIContour(ContourOf(roi, id), dx, dy));
    UpdateROIBoundingRect(roi);
  });
}

extern "C" int ovraRemoveContour(ROI_struct* roi, ContourID id) {
  return CCall(513, {NotNull(roi)}, [&] {
    // The special value is tested before any lookup, as it stands for the whole list and not for
    // one contour.
    id == OVRA_ALL_CONTOURS ? DestroyROIContours(roi) : RemoveContour(roi, ContourOf(roi, id));
  });
}

extern "C" int ovraGetContourColor(const ROI_struct* roi, ContourID id, RGB_struct* colour) {
  // Cleared first, so an unknown identifier leaves a defined colour behind.
  return CCall(505, {NotNull(roi, colour)}, [&] {
    *colour = {};
    *colour = ContourOf(roi, id)->colour;
  });
}

extern "C" int ovraSetContourColor(ROI_struct* roi, ContourID id, const RGB_struct* colour) {
  // Changes this contour alone; the region's own colour is kept.
  return CCall(506, {NotNull(roi, colour)}, [&] { ContourOf(roi, id)->colour = *colour; });
}

extern "C" int ovraGetROIColor(const ROI_struct* roi, RGB_struct* colour) {
  return CCall(508, {NotNull(roi, colour)}, [&] { *colour = roi->colour; });
}

extern "C" int ovraSetROIColor(ROI_struct* roi, const RGB_struct* colour) {
  return CCall(507, {NotNull(roi, colour)}, [&] { SetROIColour(roi, *colour); });
}

extern "C" int ovraGetROIBoundingBox(const ROI_struct* roi, Rect_struct* box) {
  return CCall(510, {NotNull(roi, box)}, [&] { *box = RectOf(roi->bounds); });
}

extern "C" Point_struct ovraMakePoint(int32_t x, int32_t y) { return {x, y}; }

// Gives the value through a pointer and returns that same pointer, null included.
extern "C" Point_struct* ovraMakePoint_BC(Point_struct* result, int32_t x, int32_t y) {
  SetIfGiven(result, Point_struct{x, y});
  return result;
}

extern "C" PointFloat ovraMakePointFloat(float x, float y) { return {x, y}; }

extern "C" PointFloat* ovraMakePointFloat_BC(PointFloat* result, float x, float y) {
  SetIfGiven(result, PointFloat{x, y});
  return result;
}

extern "C" Rect_struct ovraMakeRect(int32_t top, int32_t left, int32_t height, int32_t width) {
  return {top, left, height, width};
}

extern "C" RotatedRect ovraMakeRotatedRect(int32_t top, int32_t left, int32_t height, int32_t width,
                                           double angle) {
  return {top, left, height, width, angle};
}

extern "C" RotatedRect ovraMakeRotatedRectFromRect(Rect_struct rect) {
  return {rect.top, rect.left, rect.height, rect.width, 0};
}

extern "C" Annulus ovraMakeAnnulus(Point_struct centre, int32_t innerRadius, int32_t outerRadius,
                                   double startAngle, double endAngle) {
  return {centre, innerRadius, outerRadius, startAngle, endAngle};
}

extern "C" Rect_struct ovraMakeRectFromRotatedRect(RotatedRect rect) {
  // Without a turn the whole numbers pass through unchanged, free of the rounding that floats
  // bring to large coordinates.
  if (rect.angle == 0) return {rect.top, rect.left, rect.height, rect.width};
  // The rectangle is described by its centre: left 20 and width 40 give 40. Width, height and
  // angle follow.
  const float turned[] = {float(rect.left + 0.5 * rect.width), float(rect.top + 0.5 * rect.height),
                          float(rect.width), float(rect.height), float(rect.angle)};
  float box[4];
  GetRotatedRectBoundingBox(turned, box);
  const auto [left, top, width, height] = box;
  // The box comes as left, top, width, height and is put into the order of Rect_struct. Values
  // beyond the range of int32_t are clamped to its limits.
  return {Saturate<int32_t>(top), Saturate<int32_t>(left), Saturate<int32_t>(height),
          Saturate<int32_t>(width)};
}
