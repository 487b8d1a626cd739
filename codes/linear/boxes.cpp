/*
 * Converts between turned boxes, upright areas, regions and outlines, and searches for bar edges
 * along lines given in a box's own directions. A box stores its sides as they were before the turn
 * about its centre, so the conversions to and from an upright area may have to swap width and
 * height.
 */
#include "codes/linear/boxes.h"

#include "codes/code_search.h"
#include "geometry/points.h"
#include "platform/kernels/numbers.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/roi_shapes.h"

namespace barcode {
namespace {

// About the centre, if the label runs rather down the image than across. Twice changes nothing.
RectBounds QuarterTurned(const RectBounds& bounds, double angle) {
  // The remainder lies between -90 and 90, so opposite directions count alike: 135 gives -45 and
  // stays, 100 gives -80 and is turned.
  if (std::abs(std::remainder(angle, 180)) <= 45) return bounds;
  const int width = bounds.right - bounds.left, height = bounds.bottom - bounds.top;
  // Bounds of 0, 0, 40, 10 become 15, -15, 25, 25, still centred on 20, 5. The halved difference
  // is truncated toward zero, so a second turn shifts by exactly the opposite amount.
  const int left = bounds.left + (width - height) / 2, top = bounds.top - (width - height) / 2;
  return {left, top, left + height, top + width};
}

}  // namespace

PointDouble WholeCentre(const TurnedBox& box) {
  // The sums are taken in 64 bits because two large coordinates can overflow 32.
  return {double((int64_t{box.left} + box.right) / 2), double((int64_t{box.top} + box.bottom) / 2)};
}

TurnedBox TruncatedBox(double left, double top, double right, double bottom, double angle) {
  return {Saturate<int32_t>(left), Saturate<int32_t>(top), Saturate<int32_t>(right),
          Saturate<int32_t>(bottom), angle};
}

TurnedBox BoxAlong(const LabelArea& area) {
  const auto [left, top, right, bottom] = QuarterTurned(area.bounds, area.angle);
  return {left, top, right, bottom, area.angle};
}

LabelArea AreaOf(const TurnedBox& box) {
  return {QuarterTurned({box.left, box.top, box.right, box.bottom}, box.angle), box.angle};
}

TurnedBox BoxOfRegion(const ROI_struct* roi) {
  ThrowUnless(GetROIContourCount(roi) > 0, kBadRegion);
  RotatedRect rect;
  ThrowIfError(ConvertContourToRotatedRect(roi->first, &rect));
  // The conversion supplies the angle and rejects other shapes; only after it has succeeded may
  // the first four words be read as the sides before the turn.
  const int32_t* const words = roi->first->words;
  return {words[0], words[1], words[2], words[3], rect.angle};
}

Outline OutlineOf(const TurnedBox& box) {
  const ROIRotatedGeometry turned =
      ConvertToROIRotatedRectangle({double(box.left), double(box.top), double(box.right),
                                    double(box.bottom), box.angle / kDecimalDegreesPerRadian});
  const auto corner = [&](int i) { return ToFloat(turned.corners[i]); };
  // The corners are not stored in cyclic order, so 3 precedes 2 to walk around the box; the first
  // is repeated to close the outline.
  return {corner(0), corner(1), corner(3), corner(2), corner(0)};
}

PointDouble AtOffset(PointDouble centre, PointDouble offset, double angle) {
  const PointDouble along = ScreenDirection(angle);
  // The x offset runs along the label, the y offset along its bars.
  return centre + offset.x * along + offset.y * QuarterTurnClockwise(along);
}

const std::vector<EdgeRecord>& FindEdgesAlongTurnedLine(EdgeSearch& search,
                                                        const GRImage_struct* image,
                                                        PointDouble centre, PointDouble startOffset,
                                                        PointDouble endOffset, double angle) {
  search.FindEdges(image, SearchSegment::Between(ToFloat(AtOffset(centre, startOffset, angle)),
                                                 ToFloat(AtOffset(centre, endOffset, angle))));
  return search.edges;
}

EdgeSearch MakeBarSearch(const GRImage_struct* image, double minThreshold) {
  // Both polarities are needed, as a bar has one edge into the dark and one out of it.
  return MakeCodeEdgeSearch(image->type, OVRA_POLARITY_ALL, /*width=*/5, float(minThreshold));
}

double MeanStrength(std::span<const EdgeRecord> edges) {
  double sum = 0;
  for (const EdgeRecord& edge : edges) sum += edge.strength;
  // Without edges this is 0.0 / 0.0, a NaN.
  return sum / double(edges.size());
}

}  // namespace barcode
