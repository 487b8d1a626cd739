/* Lines, circles and ellipses fitted to points, all of which must be finite.
 *
 * A score runs from 0 to 1000: 1000 * (1 - mean squared distance / pixelRadius^2), over the points
 * used. A fit below the minimum score is no failure: its `valid` is 0. A few points that happen to
 * fit are valid too, so judge `usedCount` as well; with more than half outliers a search may settle
 * on a wrong shape. `error` is the root of the sum, not of the mean, of the squared distances of
 * all points, outliers included. Equal input always gives an equal result.
 *
 * Outliers that lie near a shape pull it. A `pixelRadius` of 1 lessens that, for lines together
 * with a `minimumScore` of 990: where a fifth of the points strayed by up to 7 pixels, lines were
 * then 0.04 pixel off, not 0.36, and circles 0.06, not 0.5. But a part that is a pixel or two out
 * of shape has no outliers, and a high `minimumScore` costs it one end or side: at 990, lines along
 * sides bowed by 2 pixels were up to 1.6 off, and so were the centres of discs with radii of 101
 * and 99. To judge form, fit all points: lines with a `maxIterations` of 1, the others with a
 * `rejectOutliers` of 0.
 *
 * Only NULL options stand for the defaults. In a record set every field; a `pixelRadius` of 0
 * admits no point. */
#pragma once

#include "ovra/lines.h"

OVRA_BEGIN

typedef struct LineFitOptions {
  float minimumScore;    /* default 900 */
  float pixelRadius;     /* points nearer than this support a line; default 3 */
  int32_t maxIterations; /* the worst points are dropped one by one for a better score, in this
                            many fits at most; 0, the default, sets no limit; 1 fits all points */
} LineFitOptions;

typedef struct LineFitReport {
  LineFloat segment;     /* spans the used points; its start has the smaller y */
  LineEquation equation; /* normalised */
  int32_t valid;
  double error;
  int32_t* usedPoints; /* indices, ascending */
  int32_t usedCount;
} LineFitReport;

/* The line that most of 2 or more points lie on. Where there may be outliers, give 8 points or
 * more: among 5, a single one spoils up to one fit in 80. NULL options are the defaults. Release
 * the report with ovraDispose. */
OVRA_API LineFitReport* ovraFitLine(const PointFloat* points, int32_t count,
                                    const LineFitOptions* options);

typedef struct CircleFitOptions {
  int32_t rejectOutliers; /* default 0 */
  double minimumScore;    /* default 500 */
  double pixelRadius;     /* points nearer than this support a circle; default 3 */
  int32_t maxIterations;  /* random trials to find the outliers, at least 20; default 500 */
} CircleFitOptions;

typedef struct CircleFitBasicReport {
  PointFloat centre;
  double radius, area, perimeter, error;
} CircleFitBasicReport;

typedef struct CircleFitReport {
  PointFloat centre;
  double radius, area, perimeter, error;
  int32_t valid;
  int32_t* usedPoints; /* indices in no order; NULL unless outliers were rejected */
  int32_t usedCount;
} CircleFitReport;

/* The least-squares circle of 3 or more points that are not on one line. A failed fit sets the
 * radius to 0 and writes nothing else; for fewer points ovraFitCircle does not even write that. The
 * outputs of ovraBestCircle may be NULL. */
OVRA_API int ovraFitCircle(const PointFloat* points, int32_t count, CircleFitBasicReport* report);
OVRA_API int ovraBestCircle(const PointFloat* points, int32_t count, PointFloat* centre,
                            double* radius);

/* The same with a score, and without outliers if asked; when that search finds no circle, the
 * radius and `valid` are 0. NULL options are the defaults. Release the report with ovraDispose. */
OVRA_API CircleFitReport* ovraFitCircle2(const PointFloat* points, int32_t count,
                                         const CircleFitOptions* options);

/* The same fields and defaults as for a circle. */
typedef CircleFitOptions FitEllipseOptions;

typedef struct FittedEllipse {
  PointFloat centre;
  LineFloat majorAxis, minorAxis; /* from rim to rim: 2 a and 2 b long */
  double area;
  double perimeter; /* estimated as pi * sqrt(2 (a^2 + b^2)): up to 11 % too long when flat */
} FittedEllipse;

typedef struct FittedEllipse2 {
  PointFloat centre;
  LineFloat majorAxis, minorAxis;
  double area, perimeter, error;
  int32_t valid;
  int32_t* usedPoints; /* indices in no order; NULL unless outliers were rejected */
  int32_t usedCount;
} FittedEllipse2;

/* The least-squares ellipse of 6 or more points. A failed fit gives a result of zeros. */
OVRA_API int ovraFitEllipse(const PointFloat* points, int32_t count, FittedEllipse* ellipse);

/* The same with a score, and without outliers if asked; that search needs 17 points, and when it
 * finds no ellipse the report is all 0. Chips over a fifth of the rim are left out from a depth of
 * 4 / 3 of the `pixelRadius` on, and over three tenths from 5 / 3 on; shallower ones pull the
 * ellipse by as much as they are deep. NULL options are the defaults. Release the report with
 * ovraDispose. */
OVRA_API FittedEllipse2* ovraFitEllipse2(const PointFloat* points, int32_t count,
                                         const FitEllipseOptions* options);

OVRA_END
