#pragma once

#include "calibration/data/data.h"

namespace Calibration {

// Which points a plane is fitted to.
enum class PlaneNeighbours {
  kOnGrid,   // those one step of the grid away, in up to eight directions
  kNearest,  // the nearest eight, or more where those lie almost on one line
};

// Gives `data`, which has its grid, the mapping and the calibration region. A point on one line
// with its neighbours gets no plane; fewer than two planes throw kCalibrationTooFewPoints.
void LearnMicroplanes(CalibrationData& data, const PointPairList& pairs, PlaneNeighbours method);

}  // namespace Calibration
