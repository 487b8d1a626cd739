// Size, angle and filtered state of an object of the extended tracker. Failures are thrown.
#pragma once

#include "platform/function_ref.h"
#include "tracking/objects/histograms.h"

namespace Tracking {

// Four standard deviations along and across the main axis.
ObjectRectangle RectangleOfMoments(const WeightedMoments& moments);
// `wanted` as far as it may differ from `previous`. Sizes that would be too small, or of too
// different a ratio, are the previous ones.
ObjectRectangle LimitedRectangle(ObjectRectangle wanted, const ObjectRectangle& previous,
                                 const RectangleLimits& limits);
// Clockwise from the top left one before the turn.
std::array<Point_struct, 4> CornersOf(const ObjectRectangle& rectangle, Point_struct centre);

// Fails for the shape of a line. Nothing is thrown.
Status ShapeCovarianceToState(Point_struct centre, const ShapeCovariance& shape,
                              KalmanState& state);
KalmanFilter NewKalmanFilter(const KalmanState& state);
// A measurement is trusted as far as `similarityAt` drops around its centre.
void UpdateKalmanFilter(KalmanFilter& filter, const KalmanState& measured,
                        FunctionRef<float(Point_struct)> similarityAt);

// Puts the object where the next search begins. Any finite angle, in degrees.
void RepositionObject(ExtendedTrackedObjectRecord& object, PointDouble position, double angle);

}  // namespace Tracking
