// The angle of what was found, in the real world.
#pragma once

#include "calibration/view/view.h"
#include "geometry/points.h"
#include "platform/services/regions/angles.h"

// By how many degrees, from -180 to 180, the angle of a side grows on its way to the real world.
// Angles count counter-clockwise on the screen, and from the x axis towards a y axis that runs up.
// Under perspective that differs from side to side, also in one place.
inline double TurnOfSide(PointDouble start, PointDouble end, const ImageCalibrationView& view) {
  constexpr double kNegligibleDegrees = 0.007;
  PointDouble ends[] = {start, end};
  view.PixelToRealWorld(ends);
  const PointDouble seen = end - start;
  PointDouble real = ends[1] - ends[0];
  if (view.IsMirrored()) real.y = -real.y;
  const double turn = ToDegrees(std::atan2(Cross(real, seen), Dot(real, seen)));
  return std::abs(turn) < kNegligibleDegrees ? 0 : turn;
}
