// How far a learnt calibration can be trusted. An error map holds, in real-world units, half the
// width of a prediction interval at each pixel: about 0.8 standard deviations. Outside the
// calibration region it holds -1. Failures are thrown.
#pragma once

#include "calibration/data/data.h"

namespace Calibration {

// The quality of a first-generation calibration that was learnt from `pairs`, and its error map if
// the options ask for one.
ErrorReport ErrorsOfLearning(const CalibrationData& data, const PointPairList& pairs);

// The map and the statistics of a model, worked out at the first call. There is no map when
// nothing was learnt or the views were gone by then.
ErrorReport ErrorsOfModel(const CalibrationData& data);

}  // namespace Calibration
