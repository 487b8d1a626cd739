#pragma once

#include "ovra/types.h"

// For operators that change an image's geometry: its calibration goes when the write lock ends.
// Throws.
void InvalidateCalibration(GRImage_struct* image);

// For operators that give an image another picture: its overlays go as well. Throws.
void InvalidateCalibrationAndOverlays(GRImage_struct* image);
