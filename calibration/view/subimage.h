#pragma once

#include "platform/services/images/images.h"

// Gives `destination` the source's calibration, moved so that its pixel (0, 0) is `corner` of the
// source, or the source's pixel nearest to that. Without a calibration nothing happens.
Status CopyCalibrationForSubimage(const GRImage_struct* source, GRImage_struct* destination,
                                  Point_struct corner);
