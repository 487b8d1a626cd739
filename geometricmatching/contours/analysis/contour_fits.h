// Fits to the contour of an image; ovra/contour_analysis.h describes them.
//
// Each replaces the image's contour by one with the fit, in pixels and in real-world units, and
// returns the latter if there is one. A failure is thrown and changes nothing. The image is locked
// for writing and keeps what it has learnt.
#pragma once

#include "geometricmatching/contours/equations.h"

namespace GeometricMatching {

ContourLineFitReport FitContourLine(GRImage_struct* image, double pixelRadius);
ContourCircleFitReport FitContourCircle(GRImage_struct* image, double pixelRadius,
                                        bool rejectOutliers);
ContourEllipseFitReport FitContourEllipse(GRImage_struct* image, double pixelRadius,
                                          bool rejectOutliers);
PolynomialEquation FitContourPolynomial(GRImage_struct* image, int order);
SplineEquation FitContourSpline(GRImage_struct* image, int degree, int controlPointCount);

}  // namespace GeometricMatching
