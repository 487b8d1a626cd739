/* Straight edges that cross a plain or rotated rectangle, or a polygon of four corners: the first
 * contour of the region. The search runs in a RakeDirection_enum, and the edges lie across it.
 * Angles are degrees, counter-clockwise on the screen from the perpendicular to that direction.
 *
 * A score is the mean strength of the edge along the line, where 1000 is the whole range of the
 * image: 255, or what its bit depth gives. Without a bit depth that is the range of the type, so
 * set one for 16-bit and float images, or nothing will reach the minimum score. To find no line is
 * no failure. */
#pragma once

#include "ovra/rakes.h"

OVRA_BEGIN

typedef enum StraightEdgeMode_enum {
  /* One line, fitted to one edge from each line of a rake: the most exact. */
  OVRA_FIT_FIRST_EDGES = 0,
  OVRA_FIT_STRONGEST_EDGES = 1,
  /* The lines that most edges of a rake vote for, good to half a pixel in the middle and one or
   * two at the ends; it copes with clutter. An `angleTolerance` of 1 suits edges of up to some 400
   * pixels: a clean one of 960 is found in half of the pictures, and always with 0.25. When more
   * lines are wanted than there are, up to one search in three adds a false one, which crosses the
   * real one at some 3 degrees or less. One in 200 takes such a line for a weaker one that is
   * there. */
  OVRA_VOTE = 2,
  /* The region is summed along each angle, whatever the width and the column processing of the
   * edge options; it copes with noise. The first lines in the direction, or the strongest. The
   * first must reach the threshold at one of the whole degrees: of edges of 15 grey levels and 600
   * pixels, at any angle, that finds 34 of 60, and OVRA_PROJECT_STRONGEST with a finer tolerance
   * finds all. */
  OVRA_PROJECT_FIRST = 3,
  OVRA_PROJECT_STRONGEST = 4
} StraightEdgeMode_enum;

/* The defaults, which NULL stands for, are {1, 4, 10, 1000, 0, 10, 1, 3, 0, 25, 5}. They give whole
 * degrees: the ends of a line of 100 pixels are then typically 0.2 pixel off, and 0.01 with
 * OVRA_FIT_STRONGEST_EDGES. */
typedef struct StraightEdgeOptions {
  uint32_t lineCount;             /* at most; 0 searches nothing */
  uint32_t mode;                  /* StraightEdgeMode_enum */
  double minScore, maxScore;      /* 1000 as the most leaves no edge out */
  double orientation, angleRange; /* the angle expected, and by how much a line may miss it */
  double angleTolerance; /* between the angles that voting and projection try; from 0.001 */
  uint32_t stepSize;     /* pixels between the search lines */
  double minSNR;         /* dB of strength over noise that an edge needs */
  double minCoverage;    /* voting: the percentage of search lines that a line needs; above 0 */
  uint32_t iterations;   /* voting: the best candidates that are scored; 0 is all */
} StraightEdgeOptions;

/* Without a calibration the real-world fields repeat the pixel ones. */
typedef struct StraightEdge_QBX {
  PointFloat start, end; /* on the first and the last search line, cut to the region */
  PointFloat realStart, realEnd;
  /* They differ only for fits and voting under a calibration that is not linear. `realAngle`, and
   * with it the options' `orientation`, is then that of the corrected image: it changes its sign
   * where the calibration mirrors the y axis. In a turned region the angle of a fit counts from a
   * search line that ends on whole pixels: it is up to 0.7 degree off in a region of 75 pixels, and
   * 1.4 in one of 40. The line from `start` to `end` is right to 0.1 and 0.2. */
  double angle, realAngle;
  double score;
  double fitError;   /* of a fit: its error (ovra/fits.h) divided by the number of edges; else 0 */
  double averageSNR; /* dB: of the edges used; for voting and OVRA_PROJECT_STRONGEST, of the score
                        over that of the best line left out */
  uint32_t conversionOk;
  EdgeInfo* usedEdges; /* projection has just one, on the chord of an edge that a lens bends */
  uint32_t numUsedEdges;
} StraightEdge_QBX;

typedef struct StraightEdgeReport {
  StraightEdge_QBX* straightEdges; /* in the order of the search direction */
  uint32_t numStraightEdges;
  LineSearchResult* searchLines; /* the rake; for projection, a line across each straight edge, or
                                    along the region if there is none */
  uint32_t numSearchLines;
} StraightEdgeReport;

/* `noProfile` leaves the profiles of the search lines out. Release the report with ovraDispose. */
OVRA_API StraightEdgeReport* ovraStraightEdge2(const GRImage_struct* image, const ROI_struct* roi,
                                               uint32_t direction, const EdgeOptions* edgeOptions,
                                               const StraightEdgeOptions* options,
                                               int32_t noProfile);
/* The same, but a 16-bit or float image without a bit depth is refused. */
OVRA_API StraightEdgeReport* ovraStraightEdge3(const GRImage_struct* image, const ROI_struct* roi,
                                               uint32_t direction, const EdgeOptions* edgeOptions,
                                               const StraightEdgeOptions* options,
                                               int32_t noProfile);
/* As ovraStraightEdge2, always with profiles. */
OVRA_API StraightEdgeReport* ovraStraightEdge(const GRImage_struct* image, const ROI_struct* roi,
                                              uint32_t direction, const EdgeOptions* edgeOptions,
                                              const StraightEdgeOptions* options);

OVRA_END
