// The stored forms of a calibration, one for each generation.
#pragma once

#include "calibration/data/data.h"
#include "frame/objects/property_exchange.h"

namespace Calibration {

// Also measures.
void SaveCalibration(PropertyExchange& exchange, const CalibrationData& data);
// The bytes may be damaged in any way: what comes back is safe to use, or a code is thrown.
// `image` is the one that carries it.
CalibrationData LoadCalibration(PropertyExchange& exchange, bool modelBased,
                                const GRImage_struct* image);

}  // namespace Calibration
