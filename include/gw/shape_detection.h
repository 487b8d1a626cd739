/* Shape detection for the graphical environment; ovra/shape_detection.h describes it. */
#pragma once

#include "gw/regions.h"
#include "ovra/contour_templates.h"
#include "ovra/shape_detection.h"

/* Declares searches of an image for circles, ellipses, lines and rectangles, with the two records
   of theirs that hold handles. The four calls share one pattern: size limits for the shape,
   options, a minimum score, a region and curve settings go in, and a count, an array of matches
   and an error record come out. Ranges, corners and results all have the type GWHandle, so the
   compiler cannot catch an array with the wrong elements. */
typedef struct GW_ShapeDetectionOptions {
  uint32_t rotationEnabled, scaleEnabled, occlusionEnabled;
  /* Of MatchRangeEntry. Unless given, scales are 75 to 125 and occlusion is up to 25 percent. */
  GWHandle ranges;
} GW_ShapeDetectionOptions;

/* Five points close the outline: with corners 0 to 3 and then 0 again, the pairs 0-1, 1-2, 2-3 and
   3-4 give the four sides without wrapping the index. Assigning this record copies the handle and
   not the points, so both records then name the same corners. */
typedef struct GW_DetectedRectangle {
  GWHandle corners; /* PointFloat: four, and the first again */
  double angle, width, height, score;
} GW_DetectedRectangle;

OVRA_BEGIN

/* `roi` and `count` may be NULL. The arrays hold DetectedCircleShape_struct,
 * DetectedEllipse_struct, DetectedLine_struct and GW_DetectedRectangle. */
OVRA_API void GW_DetectCircleShapes(GW_GRImage_struct* image, const CircleSizeRange_struct* limits,
                                    const GW_ShapeDetectionOptions* options, double minimumScore,
                                    const GW_ROI* roi, const CurveOptions* curveOptions,
                                    uint64_t* count, GWHandle circles, GW_Error_struct* error);
/* `count` is 64 bits wide here too; the address of an int32_t would have 8 bytes written over its
   4. */
OVRA_API void GW_DetectEllipseShapes(GW_GRImage_struct* image,
                                     const EllipseSizeRange_struct* limits,
                                     const GW_ShapeDetectionOptions* options, double minimumScore,
                                     const GW_ROI* roi, const CurveOptions* curveOptions,
                                     uint64_t* count, GWHandle ellipses, GW_Error_struct* error);
OVRA_API void GW_DetectLineShapes(GW_GRImage_struct* image, const LineLengthRange_struct* limits,
                                  const GW_ShapeDetectionOptions* options, double minimumScore,
                                  const GW_ROI* roi, const CurveOptions* curveOptions,
                                  uint64_t* count, GWHandle lines, GW_Error_struct* error);
/* The result is nested: three matches mean three arrays of corners besides `rectangles` itself. */
OVRA_API void GW_DetectRectangleShapes(GW_GRImage_struct* image,
                                       const RectangleSizeRange_struct* limits,
                                       const GW_ShapeDetectionOptions* options, double minimumScore,
                                       const GW_ROI* roi, const CurveOptions* curveOptions,
                                       uint64_t* count, GWHandle rectangles,
                                       GW_Error_struct* error);

OVRA_END
