// The angle of what was found, in the real world.
#pragma once

#include <cmath>

#include "calibration/view/view.h"
#include "platform/services/regions/angles.h"

// By how many degrees, from -180 to 180, the angle of a side grows on its way to the real world.
// Angles count counter-clockwise on the screen, and from the x axis towards a y axis that runs up.
// Under perspective that differs from side to side, also in one place.
inline double TurnOfSide(PointDouble start, PointDouble end, const ImageCalibrationView& view) {
  constexpr double kNegligibleDegrees = 0.007;
  const double seen = std::atan2(start.y - end.y, end.x - start.x);
  PointDouble ends[] = {start, end};
  view.PixelToRealWorld(ends);
  const double dx = ends[1].x - ends[0].x, dy = ends[1].y - ends[0].y;
  const double real = std::atan2(view.IsMirrored() ? dy : -dy, dx);
  const double turn = std::remainder(ToDegrees(real - seen), 360);
  return std::abs(turn) < kNegligibleDegrees ? 0 : turn;
}
