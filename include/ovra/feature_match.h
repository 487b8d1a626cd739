/* Finding parts by their features: circles, arcs, corners, legs, rectangles, lines and closed
 * curves. It suits parts of plain outline with clear edges, from 20 pixels on, and finds several
 * kinds in one search.
 *
 * Other searches are better for
 * - bent wires and strips: of 1,200 that were 2 to 12 pixels wide 176 were missed, and by
 *   ovraMatchPattern4 none.
 * - grooved pins and shafts: of 300 of four kinds 35 were missed or lay up to 13 pixels off along
 *   their axis. Search for each kind by ovraMatchPattern4, and keep the best of the matches that
 *   overlap: that placed them all.
 * - parts of which more than a fifth is hidden: of 200 hexagons that lacked 20 to 35 percent 150
 *   were found, and by edge points (ovra/geometric_match.h) 197.
 * - rows of like pads: of 360 rows of eight, 290 pixels long, 70 were missed, and by edge points 3.
 * - texture and dense clutter: of 250 turned cuts of photographs 105 were found right, 113 with a
 *   `searchFeatureCount` and a `requiredFeatureCount` of 25, and by ovraMatchPattern4 all.
 * - parts whose turn shows in a small detail alone. Holes of less than 12 pixels are not looked at,
 *   or of less than 10 in parts of up to 75; a disc's flat or notch of less than 3 may be passed
 *   over, and so may what tells a large egg from an ellipse. Such parts may come at a wrong angle
 *   with a score of up to 1000: of 1,440 eggs of 120 to 200 pixels 413 did, and by edge points 105.
 *
 * What to set:
 * - For parts of plain outline, OVRA_GEOMETRIC_OCCLUSION with a `maximumOcclusion` of 10. It admits
 *   the same parts as without, but verifies more of them, which halves those that are missed, in no
 *   more time. Angle ranges are then less sure where a part is hidden: of those that lacked a fifth
 *   and lay outside, one in ten was reported at an angle inside.
 * - Beside a grating, or others that look like the part, a higher `matchCount` than is wanted, to
 *   choose among the matches, since few candidates are verified for each. Of 41 parts beside a
 *   grating 8 are lost when one match is asked for, and 2 with ten.
 * - Ranges with a margin: with rotation or scale switched on, a pose just outside is dropped.
 * - A mask for the template where pieces of neighbours show. Every curve counts, and those are
 *   missed in the image as occlusion, of which 10 percent pass while that mode is off.
 *
 * Images are U8. Positions, angles, options and results are those of ovra/geometric_match.h, which
 * also tells what a calibration that is not linear does to a search, but:
 * - A template serves at all angles and scales; nothing of that is learnt.
 * - The subpixel flag raises the refinement of a pose from 3 iterations to `refinementIterations`.
 * - A match's corners are the template's points (0, 0), (width, 0), (width, height), (0, height).
 * - A part that looks the same in several turns is reported in any of them that the ranges admit.
 * - Contrast may be reversed, so bright and dark do not tell the turn: plates with a white and a
 *   black dot came half a turn off in half of all poses, at a score of 1000. Edge points tell them
 *   apart.
 * - The score tells how near the edges that were found lie, and `occlusion` how many were not
 *   found. In dense clutter wrong poses pass 800: look at `correlationScore` too, or take edge
 *   points.
 * - A fine grating, whose stripes make half a million pairs of parallel lines, ends a search as out
 *   of memory; learning and the feature lists keep the first 130000 or so. */
#pragma once

#include "ovra/geometric_features.h"
#include "ovra/geometric_match.h"

/* In brackets, a field's id in option lists and its default. In a record set every field. In lists,
 * the ids 0 to 8 are the fields of CurveOptions, with the filter sizes 0 and 1 swapped. */
typedef struct GPMAdvancedLearnOptions_struct {
  int32_t minimumRectangleSize; /* [9: 10] pixels, at least 1; of legs too */
  double minimumAspectRatio;    /* [10: 0.1] of rectangles and legs, 0.01 to 1 */
  int32_t minimumRadius;        /* [11: 5] of arcs, at least 1; discs count from 0.71 of it */
  int32_t minimumLineLength;    /* [12: 15] at least 1 */
  double minFeatureStrength;    /* [13: 0.5] 0 to 1 */
  int32_t maxFeatureCount;      /* [14: 25] at least 1; long lines come on top */
  int32_t polylineTolerance;    /* [15: 2] pixels that a curve may stray from its straight pieces */
} GPMAdvancedLearnOptions_struct;

/* With this record, calibration is not used. */
typedef struct GPMAdvancedMatchOptions_struct {
  int32_t searchFeatureCount;   /* [9: 5] template features tried after the first, at least 1 */
  int32_t requiredFeatureCount; /* [10: 5] of which a match is made at most; 0 is no limit */
  int32_t refinementIterations; /* [13: 20] at least 10; at most 1000 are taken */
  double refinementConvergence; /* [14: 0] refinement ends on a smaller step, in pixels */
  int32_t hypothesisListSize;   /* [15: 200] at least 5; raise it for many parts or much clutter */
  int32_t computeEdgeProximityScore; /* [16: 0] */
  int32_t computeCorrelationScore;   /* [11: 1] */
  /* [17 to 20: 20, 10, 10, 80] as in GHTAdvancedMatchOptions_struct */
  double duplicateDistance, duplicateAngle, duplicateScale, duplicateOverlap;
  int32_t skipPoseRefinement; /* [21: 0] */
} GPMAdvancedMatchOptions_struct;

typedef struct GPMAdvancedMatchOptions2_struct {
  int32_t searchFeatureCount, requiredFeatureCount, refinementIterations;
  double refinementConvergence;
  int32_t hypothesisListSize;
  float computeEdgeProximityScore; /* loses its fraction */
  int32_t computeCorrelationScore;
  double duplicateDistance, duplicateAngle, duplicateScale, duplicateOverlap;
  int32_t skipPoseRefinement;
  int32_t smoothCurves;   /* [22: 0] evens out the straight stretches of the image's curves */
  int32_t useCalibration; /* [23: 1] */
} GPMAdvancedMatchOptions2_struct;

typedef struct ExtendedGeometricMatchRecord {
  GeometricMatchResult_struct pixel;
  char label[256]; /* of the template in its set */
  /* One for each feature of ovraGetGeometricTemplateFeatureInfo: its partner in the image, or
   * OVRA_FEATURE_NONE, as are all of a small part that was found by its outline. They go with the
   * matches. */
  QBX_FeatureData* features;
  int32_t featureCount;
  /* In real-world units; without a calibration, as in pixels. */
  PointFloat position;
  float angle;
  PointFloat corners[4];
} ExtendedGeometricMatchRecord;

/* Named templates that are searched for together. ovraDispose frees it. */
typedef struct MultipleGeometricPattern_struct MultipleGeometricPattern_struct;

OVRA_BEGIN

/* Attaches a template to the image; a failure leaves an earlier one. It needs a feature other than
 * lines. All pointers but the first may be NULL; `mask` is that of ovraLearnGeometricPattern2. */
OVRA_API int ovraLearnGeometricPattern(GRImage_struct* image, PointFloat originOffset,
                                       const CurveOptions* curveOptions,
                                       const GPMAdvancedLearnOptions_struct* options,
                                       const GRImage_struct* mask);

/* The matches, best first; none is no failure. All pointers but the images may be NULL. Without
 * curve options the template's hold. `roi` has at most one contour. */
OVRA_API GeometricMatchResult_struct* ovraMatchGeometricPattern(
    const GRImage_struct* image, const GRImage_struct* templateImage,
    const CurveOptions* curveOptions, const GeometricMatchOptions_struct* options,
    const GPMAdvancedMatchOptions_struct* advanced, const ROI_struct* roi, int32_t* count);
OVRA_API ExtendedGeometricMatchRecord* ovraMatchGeometricPattern2(
    const GRImage_struct* image, const GRImage_struct* templateImage,
    const CurveOptions* curveOptions, const GeometricMatchOptions_struct* options,
    const GPMAdvancedMatchOptions2_struct* advanced, const ROI_struct* roi, int32_t* count);

/* The features that matching uses, in the order in which it tries them. */
OVRA_API QBX_FeatureData* ovraGetGeometricTemplateFeatureInfo(const GRImage_struct* templateImage,
                                                              int32_t* count);
/* The features of the given FeatureReportType_enum types, or with none of all, best first. Who asks
 * for ellipses gets circles too: look at `type`. NULL with a count of 0 is no failure when there
 * are none. The curves decide: straight ones have none, and one with a clear corner has all that
 * are asked for. Corners, and what is made of lines, need a curve of at least 60 points, so give a
 * polygon points along its sides. Of the corners the first are the true ones: after its own four, a
 * rectangle often lists four to eight blunt pieces of them. To find rectangles, take
 * ovraDetectRectangles (ovra/shape_detection.h): of 3000 plain ones it missed 4, and 70 gave no
 * rectangle here. Arcs have the right centre and radius, but end early: on discs with a flat often
 * by 15 degrees, and in one of ten by 38 or more. ovraContourFitCircle tells the ends. Hundreds of
 * scattered points, whose lines all cross, end as out of memory. */
OVRA_API QBX_FeatureData* ovraGetGeometricFeaturesFromCurves(const ExtractedCurve_struct* curves,
                                                             uint32_t curveCount,
                                                             const int32_t* types,
                                                             uint32_t typeCount, int32_t* count);

/* A set of the templates that have been learnt on the images, which it does not need afterwards.
 * Labels are unique and have at most 255 characters. Each template starts with the options that
 * NULL stands for: one match at any angle, of a score of 800 or more. */
OVRA_API MultipleGeometricPattern_struct* ovraLearnMultipleGeometricPatterns(
    GRImage_struct* const* templateImages, uint32_t count, const char* const* labels);
/* Replaces all the options of one template. The templates of a set must agree on the mode and the
 * filter size of curves, on smoothing and on calibration, or matching fails. */
OVRA_API int ovraSetMultipleGeometricPatternsOptions(
    MultipleGeometricPattern_struct* set, const char* label, const CurveOptions* curveOptions,
    const GeometricMatchOptions_struct* options, const GPMAdvancedMatchOptions2_struct* advanced);
/* The matches of all templates, best first. A part that fits two templates is reported for both. */
OVRA_API ExtendedGeometricMatchRecord* ovraMatchMultipleGeometricPatterns(
    const GRImage_struct* image, const MultipleGeometricPattern_struct* set, const ROI_struct* roi,
    int32_t* count);
/* With the options. `description` has at most 255 characters, and may be NULL. */
OVRA_API int ovraWriteMultipleGeometricPatternFile(const MultipleGeometricPattern_struct* set,
                                                   const char* path, const char* description);
OVRA_API MultipleGeometricPattern_struct* ovraReadMultipleGeometricPatternFile(
    const char* path, char description[256]);

OVRA_END
