/* Finding circles, ellipses, lines and rectangles by their size alone, in U8 images.
 *
 * Shapes are made of the curves of ovra/curves.h; set `subpixel` there for exact circles. Lengths
 * are pixels, whatever the image's calibration. Angles are degrees, counter-clockwise on the
 * screen. Scores run from 0 to 1000. Results come best first; of equal scores, by the y and then
 * the x of their first point.
 *
 * Without OVRA_GEOMETRIC_ROTATION, and so with NULL options, lines and ellipses are found only
 * within 5 degrees of level, and rectangles within 4. Curves of fewer than 60 points give no lines
 * and no rectangles, those of fewer than 30 no whole circles and ellipses.
 *
 * Any four edges that fit make a rectangle, also those of different parts. A drawn frame with a
 * line of 2 to 4 pixels gives rectangles that are off by the width of the line. Keep the limits
 * narrow among stripes and nested frames: some 50000 candidates end the call as out of memory. */
#pragma once

#include "ovra/geometric_match.h"

/* NULL stands for mode 0 and a minimum score of 800. */
typedef struct ShapeSearchOptions_struct {
  /* A sum of GeometricMatchMode_enum. With occlusion, circles with radii of 20 to 200 are also
   * found from arcs of 180 degrees or more, one for each arc. Of those of 150 half are missed, and
   * without `subpixel` up to one in five below 270. Discs that touch several others have none: of
   * 800 touching tablets 59 were missed, and none by ovraFindCircles (ovra/binary.h). In any mode
   * ellipses need 290 degrees, and rectangles half of each side in one piece. Where the image's rim
   * cuts a round shape, 210 degrees do if `maximumEndGap` is as wide as the cut. */
  uint32_t mode;
  /* None: all angles. A shape passes when any angle that describes it does: a half turn apart, or
   * for rectangles a quarter turn. */
  const AngleRange_struct* angleRanges;
  int32_t angleRangeCount;
  /* Percent of the least and of the greatest size; in order even when the mode is off. */
  float minimumScale, maximumScale;
  double minimumScore;
} ShapeSearchOptions_struct;

/* All limits lie inside and are 3 or more. Neither limit of the height or minor radius may exceed
 * that of the width or major radius. */
typedef struct CircleSizeRange_struct {
  double minimumRadius, maximumRadius;
} CircleSizeRange_struct;

typedef struct EllipseSizeRange_struct {
  double minimumMajorRadius, maximumMajorRadius, minimumMinorRadius, maximumMinorRadius;
} EllipseSizeRange_struct;

typedef struct LineLengthRange_struct {
  double minimumLength, maximumLength; /* no line below 15 pixels is found */
} LineLengthRange_struct;

typedef struct RectangleSizeRange_struct {
  /* The width is the longer side. */
  double minimumWidth, maximumWidth, minimumHeight, maximumHeight;
} RectangleSizeRange_struct;

/* An ellipse with axes of about 2 : 3 or rounder passes for a circle of its major radius, or from
 * 9 : 10 on of the mean one. So may a square of under 25 pixels, whose sides stay near a circle. */
typedef struct DetectedCircleShape_struct {
  PointFloat centre;
  double radius, score;
} DetectedCircleShape_struct;

/* Axes of 9 : 10 or rounder come as a circle: equal radii at the angle 0. */
typedef struct DetectedEllipse_struct {
  PointFloat centre;
  double angle; /* of the major axis: 0 to 90, or 270 to below 360 */
  double majorRadius, minorRadius, score;
} DetectedEllipse_struct;

/* The ends are points of the curve, and may lie 2 or 3 pixels round a corner, or some before it: of
 * 2400 sides of rectangles 100 came more than 8 pixels short, and one 19. Leave the limits that
 * room. The angle is that from end to end, and so up to 2 degrees off at 70 pixels and 0.7 at 200:
 * measure it by ovraFindEdge2 (ovra/find.h). Where an edge is traced twice, as one midway between
 * pixels may be, a part of it comes as a second line. Round edges come as their chords, where those
 * are long enough. */
typedef struct DetectedLine_struct {
  PointFloat start, end;
  double length;
  double angle; /* 0 to 90, or above 270 */
  double score;
} DetectedLine_struct;

/* Bars more than ten times as long as wide may be missed: of 20 x 300 pixels one in five, and one
 * in three without `subpixel`. So may plates whose sides are bowed by 3 pixels: one in ten, and
 * most of less than 100 pixels. */
typedef struct DetectedRectangle_struct {
  PointFloat corners[4]; /* in turn round the outline */
  double angle;          /* of the sides that are nearer to level: 0 to 45, or above 315 */
  double width, height, score;
} DetectedRectangle_struct;

OVRA_BEGIN

/* NULL curve options are the defaults. These miss caps with a bevel some pixels wide and a contrast
 * below 100: of 240 crates none was right, and 234 with OVRA_CURVE_FILTER_FINE and an
 * `edgeThreshold` of 25. `roi` is NULL, empty, or one plain or rotated rectangle. `count` may be
 * NULL. No shape is no failure, though the result is NULL; release any other with ovraDispose. */
OVRA_API DetectedCircleShape_struct* ovraDetectCircles(const GRImage_struct* image,
                                                       const CircleSizeRange_struct* limits,
                                                       const CurveOptions* curveOptions,
                                                       const ShapeSearchOptions_struct* options,
                                                       const ROI_struct* roi, int32_t* count);
OVRA_API DetectedEllipse_struct* ovraDetectEllipses(const GRImage_struct* image,
                                                    const EllipseSizeRange_struct* limits,
                                                    const CurveOptions* curveOptions,
                                                    const ShapeSearchOptions_struct* options,
                                                    const ROI_struct* roi, int32_t* count);
OVRA_API DetectedLine_struct* ovraDetectLines(const GRImage_struct* image,
                                              const LineLengthRange_struct* limits,
                                              const CurveOptions* curveOptions,
                                              const ShapeSearchOptions_struct* options,
                                              const ROI_struct* roi, int32_t* count);
OVRA_API DetectedRectangle_struct* ovraDetectRectangles(const GRImage_struct* image,
                                                        const RectangleSizeRange_struct* limits,
                                                        const CurveOptions* curveOptions,
                                                        const ShapeSearchOptions_struct* options,
                                                        const ROI_struct* roi, int32_t* count);

OVRA_END
