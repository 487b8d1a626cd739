// The geometry of single contours. Angles run counter-clockwise as seen on the screen: angle a and
// radius r is the point (cx + r cos a, cy - r sin a).
#pragma once

#include "platform/services/regions/roi.h"

// Stored angles become radians by kDecimalDegreesPerRadian, so that they survive the way back.
inline constexpr int32_t kAngleWordsPerDegree = 1000;
inline constexpr int32_t kAngleWordsPerTurn = 360 * kAngleWordsPerDegree;

// Rounded to nearest; whole turns are taken off an angle that would not fit.
int32_t AngleWord(double degrees);
inline double AngleDegrees(int32_t angleWord) { return double(angleWord) / kAngleWordsPerDegree; }
// The unit vector at this angle, y down; exact for quarter turns.
PointDouble ScreenDirection(double degrees);

// The words that a contour of this kind needs at least; -1 for an unknown kind.
int MinimumWordCount(uint32_t kind);
// kBadRegion for an unknown kind or too few words and, if `strict`, for a plain or rotated
// rectangle with reversed edges. The kinds 8 and 9, which only hosts know, pass.
Status ValidateROIContour(const ROIContour_struct* contour, bool strict = false);
// A box that holds every pixel of the contour, right and bottom outside. A turned rectangle or part
// of a ring may leave it wider. Empty for an unknown kind; too few words are kBadRegion.
Status CalcROIContourExtents(const ROIContour_struct* contour, RectBounds* extents);

// These two leave the bounds of the contour's region to UpdateROIBoundingRect, and a contour of
// unknown kind as it is.
Status MoveROIContour(ROIContour_struct* contour, int32_t dx, int32_t dy);
// Gives the contour the place in `to` that it has in `from`. Except for quarter turns, a rectangle
// becomes a rotated rectangle and an oval that is no circle a polygon.
Status TransformROIContour(ROIContour_struct* contour, const CoordinateSystem& from,
                           const CoordinateSystem& to);
// The same upright rectangle as a rotated one at angle 0, which remembers how far it is turned.
// Other kinds stay as they are.
Status MakeRotatedRect(ROIContour_struct* contour);

struct ROIRotatedRect {
  double left, top, right, bottom;
  double angle;  // radians
};

struct ROIRotatedGeometry {
  // Top left, top right, bottom left and bottom right before the turn: 0, 1, 3, 2 runs around.
  PointDouble corners[4];
  double left, top, right, bottom;  // each equal to a coordinate of a corner, bit for bit
  PointDouble centre;
  double angle;  // radians
};

// `words` are the five of a rotated rectangle. The edges as stored:
ROIRotatedRect ROIRotatedRectOf(const int32_t* words);
ROIRotatedGeometry ConvertToROIRotatedRectangle(const ROIRotatedRect& rect);
// The same for the box of pixel centres, which ends one before right and bottom.
ROIRotatedGeometry ComputeInclusiveRotatedRectangle(const int32_t* words);
// For plain and rotated rectangles, kBadRegion otherwise.
Status ConvertContourToRotatedRect(const ROIContour_struct* contour, RotatedRect* rect);

struct ROIAnnulus {
  Point_struct centre;
  int32_t innerRadius, outerRadius;
  double startAngle, endAngle;  // radians in [0, 2 pi); equal for the full ring
  Point_struct innerStart, innerEnd, outerStart, outerEnd;
};

// `words` are the six of an annulus.
ROIAnnulus ConvertToROIAnnulus(const int32_t* words);
// From start to end counter-clockwise, in (0, 360].
double AnnulusSweepDegrees(const int32_t* words);
// The angles as stored. kBadRegion for any other kind.
Status ConvertContourToAnnulus(const ROIContour_struct* contour, Annulus* annulus);
