/* Finding a part by its edges: turned, scaled, partly hidden or in reversed contrast.
 *
 * Edge points are for parts of 20 pixels and more. Up to 45, ovraMatchPattern4
 * (ovra/pattern_match.h) with its options 103 = 1 and 104 = 100 is surer of whole parts at their
 * own size: of 666 poses of parts 12 pixels long it missed or turned 33, and edge points 339; of
 * 555 of parts of 25 pixels, 3 and 76.
 *
 * Of all poses on a part the one that shows most of its edge is reported, in place and direction.
 * A match shows at least 40 percent of the edge that may not be hidden.
 *
 * The defaults are made for speed. TO FIND EVERY PART, SET THESE FIVE:
 *
 *   searchMode 0, duplicateDistance 0, duplicateOverlap -1, candidateFactor 10, resultFactor 10
 *
 * As a list they are {22, 0}, {15, 0}, {18, -1}, {23, 10}, {24, 10}. Give it to
 * ovraMatchGeometricPattern5, or store it with the template for the other searches by
 * ovraSetAdvancedGeometricPatternOptions. They take up to twice the time. Of 3,600 plain parts at
 * 80 to 120 percent of the size, each alone on a plain ground, they lost none and the defaults 5;
 * they matter more where other things lie beside the part. Keep the two factors with the other
 * three, or repeats of the strongest part fill the lists as soon as several are wanted. A
 * `subsamplingFactor` of 1 only takes longer.
 *
 * WHERE THE LIGHT STAYS EVEN, ADD {26, 8}. Then the grey values count for the score, and also
 * choose among the poses on a part: of 540 parts of 45 pixels 6 came turned, and 38 without. Under
 * a strong shade that does not turn with the part, more are turned or missed.
 *
 * What the template is learnt from:
 * - Every edge in its image counts, also those of neighbouring parts: mask them.
 * - WHERE A SMALL HOLE TELLS THE TURN, TAKE A `rowStep` AND `columnStep` OF 5. One below 30 pixels
 *   may lie between the default's seed rows and columns, and is not learnt then.
 * - Curve thresholds count in the grey levels of the image, so raise them for 16 bits.
 *
 * Where parts touch or hide each other, a hidden end may leave a position a pixel off. More matches
 * may be asked for than there are parts: beside 2,200 such parts 46 wrong ones and 23 repeats came.
 *
 * The score stays high wherever the template's edges lie within 10 pixels of any edge. In dense
 * clutter, such as a circuit board, wrong poses pass 800: 84 did in 876 photographs without the
 * part, and 10 with {26, 8}. A BARCODE BESIDE THE PART CAN HIDE IT: of 880 parts, 295 were passed
 * over by the defaults, and 101 by the five. Search a region without the code, which found all.
 *
 * Angle ranges also reject a part outside them that looks nearly the same in a turn inside, such as
 * a disc with a notch, but not all: of 296 parts 18 were reported, and 50 that lacked a quarter of
 * their edge. A part up to 5 degrees outside is reported at the end of the range.
 *
 * Images are U8, I16 or U16. Angles are degrees, counter-clockwise on the screen. A match's
 * position is where the template's point (width / 2.0, height / 2.0) lies, half a pixel right of
 * and below its middle; the corners are laid round that point too. Learn with an origin offset of
 * (-0.5, -0.5) to have the middle itself, as from ovraMatchPattern4.
 *
 * Under a calibration that is not linear, the search runs in the picture that
 * ovraCorrectCalibratedImage gives:
 * - Learn from that picture, too: at tilts of 10 and 20 degrees such a template ends 0.1 to 0.3
 *   pixel off, and one cut from the slanted picture 0.4 to 0.6. Where the y axis runs up, the
 *   picture is upside down, though not for the search: turn the template upright by ovraFlip first,
 *   or no part is found.
 * - Angle ranges, or a search without rotation, limit the angle in the real world. `pixel.angle` is
 *   that angle too, plus the one of the axes. At a tilt of 25 degrees it is up to 4 degrees off the
 *   match's own pixel corners: for the angle in the picture, take it from these.
 * - Parts outside the correction region are not found. With OVRA_SCALE_TO_FIT and turned axes,
 *   parts are smaller there than their template: at a turn of 45 degrees none of 8 was found. */
#pragma once

#include "ovra/curves.h"
#include "ovra/match_records.h"

typedef struct GHTAdvancedLearnOptions_struct {
  double minimumScale, maximumScale; /* percent, 10 to 1000, learnt in steps of 10; default 100 */
  double minimumAngle, maximumAngle; /* -360 to 360; default 0 and 360 */
  /* A search starts at 1 / this of the size, made a power of two. 1 is the surest; with 0, the
   * default, it is chosen, and may be 4 or more. */
  uint32_t subsamplingFactor;
} GHTAdvancedLearnOptions_struct;

typedef enum GeometricMatchMode_enum {
  OVRA_GEOMETRIC_ROTATION = 1, /* without it, up to 5 degrees */
  OVRA_GEOMETRIC_SCALE = 2,    /* without it, 95 to 105 percent */
  OVRA_GEOMETRIC_OCCLUSION = 4 /* without it, up to 10 percent */
} GeometricMatchMode_enum;

typedef RotationAngleRange AngleRange_struct;

/* NULL stands for one match at any angle, of a score of 800 or more. Scale and occlusion ranges
 * must be in order even when their modes are off. Angles and scales must have been learnt. */
typedef struct GeometricMatchOptions_struct {
  uint32_t mode;    /* a sum of GeometricMatchMode_enum */
  int32_t subpixel; /* no effect on edge-point templates, whose poses are always refined */
  const AngleRange_struct* angleRanges; /* none: all angles */
  int32_t angleRangeCount;
  float minimumScale, maximumScale;         /* percent */
  float minimumOcclusion, maximumOcclusion; /* percent */
  uint32_t matchCount;                      /* at least 1 */
  float minimumScore;                       /* 0 to 1000 */
} GeometricMatchOptions_struct;

/* In brackets, a field's id in option lists and its default. In a record set every field. The ids
 * 0 to 8 are the fields of CurveOptions; id 28 set to 1 keeps what a defect map needs. */
typedef struct GHTAdvancedMatchOptions_struct {
  uint32_t refinementIterations;     /* [11: 20] at least 10; no effect */
  double refinementConvergence;      /* [12: 0] at least 0; no effect */
  uint32_t candidateListSize;        /* [13: 200] at least 5 */
  int32_t computeEdgeProximityScore; /* [14: 0] */
  int32_t computeCorrelationScore;   /* [9: 1] */
  /* Of two candidates that are nearer than all of the first three limits, or overlap more than the
   * fourth, the weaker goes. -1 is no limit. */
  double duplicateDistance;   /* [15: 20] pixels */
  double duplicateAngle;      /* [16: 10] up to 360, which any two angles are */
  double duplicateScale;      /* [17: 10] percent */
  double duplicateOverlap;    /* [18: 80] percent, up to 100 */
  int32_t skipPoseRefinement; /* [19: 0] */
  int32_t useCalibration;     /* [20: 1] */
  int32_t contrastMode;       /* [21: 0] 0 as learnt, 1 reversed, 2 either */
  int32_t searchMode; /* [22: 1] 0 all edge points every 3 degrees, 1 two thirds of them every 5,
                         2 a third every 6 */
  /* [23: 0] coarse candidates kept for each match wanted; 0 is 2. Above 10 it
   * counts only up to `candidateListSize`. */
  uint32_t candidateFactor;
  uint32_t resultFactor; /* [24: 0] the same for the candidates that are refined */
} GHTAdvancedMatchOptions_struct;

typedef struct GHTAdvancedMatchOptions2_struct {
  GHTAdvancedMatchOptions_struct common;
  /* [25: 0] up to 1000 that fit a contour template to its contour, defects and all; good parts come
   * no nearer by it. */
  uint32_t contourIterations;
  /* [26: 0] 2k - 1 makes the score the mean of the scores in k, a sum of 1 for edge proximity, 2
   * for edge fit and 4 for correlation; 2k takes the plain score in too. With the correlation, the
   * grey values also choose among the poses on a part. */
  uint32_t scoreMode;
  uint32_t angleStep; /* [27: 0] up to 180; 0 is that of the search mode */
} GHTAdvancedMatchOptions2_struct;

/* Scores are 0 to 1000; one that was not asked for is 0. */
typedef struct GeometricMatchResult_struct {
  PointFloat position; /* moved by the origin offset */
  float angle;         /* with the angle offset, from 0 to below 360 */
  float scale;         /* percent */
  float score;
  PointFloat corners[4];    /* the template's top left, top right, bottom right and bottom left */
  int32_t contrastReversed; /* comes with the correlation score */
  float occlusion;          /* percent of the template's edge that was not found */
  /* How near the template's edges lie to the image's; 0 at a `searchMode` of 2, unless `scoreMode`
   * takes it. */
  float edgeFitScore;
  float edgeProximityScore; /* how near the image's edges lie to the template's */
  float correlationScore;   /* of the grey values, without its sign */
} GeometricMatchResult_struct;

typedef struct CalibratedGeometricMatchResult_struct {
  GeometricMatchResult_struct pixel;
  /* In real-world units; without a calibration, as in pixels. */
  PointFloat position;
  float angle;
  PointFloat corners[4];
} CalibratedGeometricMatchResult_struct;

typedef struct GeometricStoredOption_struct {
  uint32_t id;
  double value;
} GeometricStoredOption_struct;

typedef struct GeometricTemplateInfo_struct {
  GeometricStoredOption_struct* matchOptions; /* both lists are NULL when empty */
  int32_t matchOptionCount;
  GeometricStoredOption_struct* presets;
  int32_t presetCount;
  CurveOptions curveOptions;
  PointDouble originOffset;
  double angleOffset;
} GeometricTemplateInfo_struct;

OVRA_BEGIN

/* Attaches a template to the image, at least 9 x 9; a failure leaves an earlier one. All pointers
 * but the first may be NULL. `mask` is U8 and of the image's size: bit 0 of a pixel removes edge
 * points, bit 1 adds one, and the value 4 keeps it out of the correlation. A 16-bit image needs a
 * bit depth. In a file, this form loses the coarseness that was chosen for its searches. */
OVRA_API int ovraLearnGeometricPattern2(GRImage_struct* image, PointFloat originOffset,
                                        double angleOffset, const CurveOptions* curveOptions,
                                        const GHTAdvancedLearnOptions_struct* options,
                                        const GRImage_struct* mask);
/* The same, but it matches alike after a file; `weights` is kept for defect maps. */
OVRA_API int ovraLearnGeometricPattern3(GRImage_struct* image, PointFloat originOffset,
                                        double angleOffset, const CurveOptions* curveOptions,
                                        const GHTAdvancedLearnOptions_struct* options,
                                        const GRImage_struct* mask, const GRImage_struct* weights);

/* The matches, best first; none is no failure. All pointers but the images may be NULL. Without
 * curve options the template's hold. `roi` has at most one contour. Options that are stored with
 * the template override `advanced`. */
OVRA_API CalibratedGeometricMatchResult_struct* ovraMatchGeometricPattern3(
    const GRImage_struct* image, const GRImage_struct* templateImage,
    const CurveOptions* curveOptions, const GeometricMatchOptions_struct* options,
    const GHTAdvancedMatchOptions_struct* advanced, const ROI_struct* roi, uint64_t* count);
OVRA_API CalibratedGeometricMatchResult_struct* ovraMatchGeometricPattern4(
    const GRImage_struct* image, const GRImage_struct* templateImage,
    const CurveOptions* curveOptions, const GeometricMatchOptions_struct* options,
    const GHTAdvancedMatchOptions2_struct* advanced, const ROI_struct* roi, uint64_t* count);
/* With an option list; unknown ids are passed over. Neither the template's curve options nor its
 * stored options count: what the list leaves out has its default. */
OVRA_API CalibratedGeometricMatchResult_struct* ovraMatchGeometricPattern5(
    const GRImage_struct* image, const GRImage_struct* templateImage,
    const GeometricMatchOptions_struct* options, const AdvancedSetupDataOption_struct* entries,
    int32_t entryCount, const ROI_struct* roi, uint64_t* count);

/* Stores match options with a learnt template. */
OVRA_API int ovraSetAdvancedGeometricPatternOptions(GRImage_struct* templateImage,
                                                    const AdvancedSetupDataOption_struct* entries,
                                                    int32_t entryCount);
/* `mask` and `weights` may be NULL; they get copies of those that were learnt with. */
OVRA_API GeometricTemplateInfo_struct* ovraGetGeometricPatternTemplateInformation(
    const GRImage_struct* templateImage, GRImage_struct* mask, GRImage_struct* weights);

OVRA_END
