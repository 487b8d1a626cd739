/*
 * Finds a part's coordinate system from two of its edges. The first edge is searched for in the
 * primary region; the second in a region given by the caller or built from the first edge, so the
 * order of the searches is fixed. Their crossing becomes the origin, and the tilt of the first
 * edge plus a constant of the mode becomes the angle. Each search keeps its reports, which are
 * drawn afterwards even if the finding failed.
 */
#include "gauging/find/find_transform.h"

#include "calibration/view/view.h"
#include "gauging/edgesearch/segments.h"
#include "gauging/find/coordinate_systems.h"
#include "geometry/lines/lines.h"
#include "geometry/points.h"
#include "platform/kernels/numbers.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/rectangles.h"

namespace {

// In the first row the first edge is met from the left and the second from below, so the corner is
// at the left bottom: the x axis points right, at 0 degrees, and the primary axis climbs to the
// top of the box.
struct TransformMode {
  RakeDirection_enum primary, secondary;
  double addedAngle;
  int32_t RectBounds::*farSide;  // where the primary axis ends
};
// By FindTransformMode_enum.
constexpr TransformMode kModes[] = {
    {OVRA_LEFT_TO_RIGHT, OVRA_BOTTOM_TO_TOP, 0, &RectBounds::top},
    {OVRA_LEFT_TO_RIGHT, OVRA_TOP_TO_BOTTOM, 0, &RectBounds::bottom},
    {OVRA_TOP_TO_BOTTOM, OVRA_LEFT_TO_RIGHT, 270, &RectBounds::right},
    {OVRA_TOP_TO_BOTTOM, OVRA_RIGHT_TO_LEFT, 270, &RectBounds::left},
    {OVRA_RIGHT_TO_LEFT, OVRA_TOP_TO_BOTTOM, 180, &RectBounds::bottom},
    {OVRA_RIGHT_TO_LEFT, OVRA_BOTTOM_TO_TOP, 180, &RectBounds::top},
    {OVRA_BOTTOM_TO_TOP, OVRA_RIGHT_TO_LEFT, 90, &RectBounds::left},
    {OVRA_BOTTOM_TO_TOP, OVRA_LEFT_TO_RIGHT, 90, &RectBounds::right}};

bool IsSideways(uint32_t direction) { return direction <= OVRA_RIGHT_TO_LEFT; }

// One of the two searches, with all that is shown of it.
struct EdgeOfPart {
  TypedArray1D<StraightEdge> found;
  UsedEdges used;
  TypedArray1D<SearchLineReport> lines;

  // Only the first line is used, which is why TransformFinder insists on a line count of 1.
  LineFloat Find(const GRImage_struct* image, const ROI_struct* roi,
                 const StraightEdgeSearch& search, Status ifMissing) {
    ThrowIfError(StraightEdgeImpl(image, roi, search, found, used, lines));
    ThrowUnless(!found.empty(), ifMissing);
    return {found[0].start, found[0].end};
  }
  std::span<const EdgeInfo> UsedByLine() const {
    return used.empty() ? std::span<const EdgeInfo>() : used[0];
  }
};

// Where the part's edges meet. Behind a lens they are bent in the picture, but straight in the
// corrected image.
PointFloat CornerOf(const GRImage_struct* image, const LineFloat& first, const LineFloat& second) {
  const ImageCalibrationView view(image);
  if (!view.IsNonLinear()) return IntersectLines(first, second).point;
  PointConverter convert{view};
  return convert.FromCorrected(
      IntersectLines(convert.ToCorrected(first), convert.ToCorrected(second)).point);
}

// Infinite for an upright line.
double SlopeOf(const LineFloat& line) {
  const PointDouble along = ToDouble(line.end) - ToDouble(line.start);
  // The test for 0 keeps an edge whose ends coincide from giving 0 / 0, which is NaN; it counts as
  // upright instead.
  return along.x == 0 ? std::copysign(double(INFINITY), along.y) : along.y / along.x;
}

// Degrees by which the edge is turned counter-clockwise from the perpendicular to its search.
double TurnOf(const LineFloat& edge, uint32_t direction) {
  const double slope = SlopeOf(edge);
  const double angle =
      std::isinf(slope) ? std::copysign(90.0, slope) : std::atan(slope) * kDecimalDegreesPerRadian;
  if (!IsSideways(direction)) return 0 - angle;  // which is never -0
  // An edge of slope 10 has an angle of 84.3 and gives 5.7. Slope -10 gives 270 + 84.3 = 354.3,
  // the same tilt the other way. An upright edge gives 0 or 360, by the sign of its slope.
  return (slope < 0 ? 270 : 90) - angle;
}

// Where the edge crosses the row at `place`, or the column if it was not searched sideways.
PointFloat PointOfEdgeAt(const LineFloat& edge, uint32_t direction, double place) {
  const double slope = SlopeOf(edge);
  const PointDouble start = ToDouble(edge.start);
  // Dividing by an infinite slope adds 0, so an upright edge keeps its x. An edge parallel to the
  // row or column asked for has no finite crossing.
  return ToFloat(IsSideways(direction) ? PointDouble{start.x + (place - start.y) / slope, place}
                                       : PointDouble{place, start.y + (place - start.x) * slope});
}

// Of a region that has been searched, as it was before any turn.
RectBounds BoxOf(const ROI_struct* roi) {
  const int32_t* words = roi->first->words;
  return {words[0], words[1], words[2], words[3]};
}

// Returns the part of `box` beyond the middle of the edge, and makes the region to search of it.
RectBounds BuildSecondarySearchRect(ROI_struct* region, RectBounds box, const LineFloat& edge,
                                    uint32_t direction) {
  const double middleLine =
      (IsSideways(direction) ? double(box.top) + box.bottom : double(box.left) + box.right) / 2;
  const PointFloat middle = PointOfEdgeAt(edge, direction, middleLine);
  ThrowUnless(IsFinitePoint(middle), kBadRegion);
  // The order must match the direction values, which serve as the index. The side from which the
  // search came moves up to the edge: with a box from 30 to 170 and an edge met from the left at
  // 50, left becomes 50.
  int32_t* const nearSides[] = {&box.left, &box.right, &box.top, &box.bottom};
  *nearSides[direction] = Saturate<int32_t>(IsSideways(direction) ? middle.x : middle.y);

  // The margins widen only the region to search, not the returned box, where the primary axis will
  // end. From 50 to 170 the margin is 12, so the search covers 38 to 182.
  const double marginX = std::trunc((double(box.right) - box.left) * 0.1);
  const double marginY = std::trunc((double(box.bottom) - box.top) * 0.1);
  const int32_t words[] = {
      Saturate<int32_t>(box.left - marginX), Saturate<int32_t>(box.top - marginY),
      Saturate<int32_t>(box.right + marginX), Saturate<int32_t>(box.bottom + marginY), 0};
  const AutoROI upright;
  ThrowIfError(AddROIContour(upright, OVRA_CONTOUR_ROTATED_RECT, words));
  // Turning about the middle of the edge by the edge's own tilt lines the second search up with
  // the part.
  ThrowIfError(TransformROIImpl(upright, {middle, 0, 0},
                                {middle, float(TurnOf(edge, direction)), 0}, region));
  return box;
}

class TransformFinder {
 public:
  TransformFinder(GRImage_struct* image, const ROI_struct* primaryRoi,
                  const TransformSearch& search, const TransformOutputs& outputs)
      : image_(image), primaryRoi_(primaryRoi), search_(search), outputs_(outputs) {}

  void Find(const ROI_struct* secondaryRoi) {
    const uint32_t modeNumber = search_.settings.direction;
    // Checked before the mode, so a request wrong in both reports the line count.
    ThrowUnless(search_.primaryOptions.lineCount == 1 && search_.secondaryOptions.lineCount == 1,
                kStraightEdgeBadLineCount);
    ThrowUnless(modeNumber < std::size(kModes), kBadRakeDirection);
    const TransformMode& mode = kModes[modeNumber];

    const LineFloat first = primary_.Find(
        image_, primaryRoi_, {search_.settings.edgeOptions, search_.primaryOptions, mode.primary},
        kNoPrimaryEdge);
    RectBounds box = BoxOf(primaryRoi_);
    if (secondaryRoi) {
      ThrowIfError(CopyROI(secondaryRoi, secondaryRegion_));
    } else {
      box = BuildSecondarySearchRect(secondaryRegion_, box, first, mode.primary);
    }
    const LineFloat second = secondary_.Find(
        image_, secondaryRegion_,
        {search_.secondaryEdgeOptions, search_.secondaryOptions, mode.secondary}, kNoSecondaryEdge);
    if (secondaryRoi) box = BoxAroundBoth(box, BoxOf(secondaryRoi));

    const PointFloat origin = CornerOf(image_, first, second);
    // Parallel edges count as a missing second edge. The outputs are written only after this
    // check, so a failed Find leaves them untouched.
    ThrowUnless(IsFinitePoint(origin), kNoSecondaryEdge);
    const double angle = TurnOf(first, mode.primary) + mode.addedAngle;
    outputs_.measurement = {origin, float(angle), /*axisOrientation=*/modeNumber % 2};
    SetIfGiven(outputs_.reference, outputs_.measurement);

    const double radians = angle / kDecimalDegreesPerRadian;
    // As long as the second edge found. The sine is negated because y grows downwards: at 90
    // degrees the axis points up.
    const PointDouble xAxis = PointLength(ToDouble(second.end) - ToDouble(second.start)) *
                              PointDouble{std::cos(radians), -std::sin(radians)};
    outputs_.primaryAxis = {origin, PointOfEdgeAt(first, mode.primary, box.*mode.farSide)};
    outputs_.secondaryAxis = {origin, ToFloat(ToDouble(origin) + xAxis)};
  }

  void Show() const {
    const FindOverlays& show = search_.settings.show;
    show.OverlaySearchLines(image_, primary_.lines);
    show.OverlaySearchLines(image_, secondary_.lines);
    show.OverlaySearchArea(image_, primaryRoi_);
    show.OverlaySearchArea(image_, secondaryRegion_);
    show.OverlayEdgeMarks(image_, primary_.UsedByLine(), /*rectangles=*/true,
                          search_.primaryOptions.mode);
    show.OverlayEdgeMarks(image_, secondary_.UsedByLine(), /*rectangles=*/false,
                          search_.secondaryOptions.mode);
    show.OverlayAxis(image_, outputs_.primaryAxis);
    show.OverlayAxis(image_, outputs_.secondaryAxis);
  }

 private:
  GRImage_struct* image_;
  const ROI_struct* primaryRoi_;
  const TransformSearch& search_;
  const TransformOutputs& outputs_;
  AutoROI secondaryRegion_;
  EdgeOfPart primary_, secondary_;
};

}  // namespace

Status FindCoordSysRectsImpl(GRImage_struct* image, const ROI_struct* primaryRoi,
                             const ROI_struct* secondaryRoi, const TransformSearch& search,
                             const TransformOutputs& outputs) {
  return StatusOf([&] {
    TransformFinder finder(image, primaryRoi, search, outputs);
    // Show runs even after a failed Find, so that the searches made so far can be seen. The error
    // of Find then takes precedence over one from drawing.
    const Status found = StatusOf([&] { finder.Find(secondaryRoi); });
    const Status shown = StatusOf([&] { finder.Show(); });
    return found != kSuccess ? found : shown;
  });
}
