// Turned rectangles and segments. Angles are degrees, counter-clockwise on the screen.
#pragma once

#include <array>

#include "gauging/edgesearch/edge_search.h"
#include "platform/services/regions/roi.h"

namespace barcode {

// A rectangle in a label's own directions: the width runs along the label, the height along its
// bars.
using TurnedBox = GW_RotatedRect;

// An upright part of the image, and the angle of the label that lies in it.
struct LabelArea {
  RectBounds bounds;
  double angle;
};

// Either has the other's centre, to half a pixel, and sides: which of these is the width changes at
// 45 degrees.
TurnedBox BoxAlong(const LabelArea& area);
LabelArea AreaOf(const TurnedBox& box);

// A place that may hold a label, which runs along the angle of the box.
struct BarcodeRegion {
  TurnedBox box;
  double length;     // along that angle
  double slack = 0;  // by which the label may be longer
};

// Before the turn.
inline double WidthOf(const TurnedBox& box) { return std::abs(double(box.right) - box.left); }
inline double HeightOf(const TurnedBox& box) { return std::abs(double(box.bottom) - box.top); }
inline double LongSide(const TurnedBox& box) { return std::max(WidthOf(box), HeightOf(box)); }
inline double ShortSide(const TurnedBox& box) { return std::min(WidthOf(box), HeightOf(box)); }
// Each coordinate is truncated.
PointDouble WholeCentre(const TurnedBox& box);
TurnedBox TruncatedBox(double left, double top, double right, double bottom, double angle);

// The first contour; throws kBadRegion unless that is a plain or rotated rectangle.
TurnedBox BoxOfRegion(const ROI_struct* roi);

// What was the top left, top right, bottom right, bottom left and top left before the turn.
using Outline = std::array<PointFloat, 5>;
Outline OutlineOf(const TurnedBox& box);

// The point at `offset` from `centre` in the directions of a box that is turned by `angle`.
PointDouble AtOffset(PointDouble centre, PointDouble offset, double angle);

// Searches between two such points, and returns `search.edges`.
const std::vector<EdgeRecord>& FindEdgesAlongTurnedLine(EdgeSearch& search,
                                                        const GRImage_struct* image,
                                                        PointDouble centre, PointDouble startOffset,
                                                        PointDouble endOffset, double angle);

// With a kernel of 5, over five lines of nearest pixels.
EdgeSearch MakeBarSearch(const GRImage_struct* image, double minThreshold);
// There must be an edge.
double MeanStrength(std::span<const EdgeRecord> edges);

}  // namespace barcode
