/* Fits for the graphical environment; ovra/fits.h describes options and results. `points` is an
 * array of PointFloat, `usedPoints` one of int32_t. */
#pragma once

#include "gw/types.h"
#include "ovra/fits.h"

OVRA_BEGIN

/* As ovraFitLine; `fitError` and `valid` may be NULL. A failure empties `usedPoints`. */
OVRA_API void GW_LineFitting(GWHandle points, float minimumScore, int32_t maxIterations,
                             float pixelRadius, LineFloat* segment, LineEquation* equation,
                             double* fitError, int32_t* valid, GWHandle usedPoints,
                             GW_Error_struct* error);

/* As ovraFitCircle; each output may be NULL. */
OVRA_API void GW_FitCircle(GWHandle points, PointFloat* centre, double* radius, double* area,
                           double* perimeter, double* fitError, GW_Error_struct* error);

/* As ovraFitCircle2; no pointer may be NULL. `usedPoints` is written only when outliers were
 * rejected. */
OVRA_API void GW_FitCircle2(GWHandle points, double pixelRadius, PointFloat* centre, double* radius,
                            double* area, double* perimeter, double* fitError,
                            int32_t maxIterations, double minimumScore, int32_t* valid,
                            int32_t rejectOutliers, GWHandle usedPoints, GW_Error_struct* error);

/* As ovraFitEllipse, but a failure writes nothing. */
OVRA_API void GW_EllipseFitting(GWHandle points, PointFloat* centre, LineFloat* majorAxis,
                                LineFloat* minorAxis, double* area, double* perimeter,
                                GW_Error_struct* error);

/* As ovraFitEllipse2. `usedPoints` is written only when outliers were rejected; when that search
 * finds no ellipse, only `valid` is written. */
OVRA_API void GW_FitEllipse2(GWHandle points, double pixelRadius, PointFloat* centre,
                             LineFloat* majorAxis, LineFloat* minorAxis, double* area,
                             double* perimeter, double* fitError, int32_t maxIterations,
                             double minimumScore, int32_t* valid, int32_t rejectOutliers,
                             GWHandle usedPoints, GW_Error_struct* error);

OVRA_END
