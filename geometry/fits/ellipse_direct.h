// The direct least-squares ellipse: the conic with 4 a c - b^2 = 1 whose squared values at the
// points have the least sum.
#pragma once

#include <span>

#include "geometry/fits/ellipse_model.h"

// Points in fewer than five different places leave the ellipse open and give their least-squares
// circle. Throws kTooFewPoints below 6 points, kPointsCollinear or kNoSolution. Allocates nothing.
EllipseModel FitEllipseDirect(std::span<const PointFloat> points);
EllipseModel FitEllipseDirect(std::span<const PointDouble> points);
