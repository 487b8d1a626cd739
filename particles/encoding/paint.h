#pragma once

#include "frame/regions/pixel_run.h"
#include "platform/services/images/images.h"

// Sets the pixels of the runs, which lie within the grey image, to `value`.
void PaintRuns(PixelRuns runs, GRImage_struct* image, uint8_t value);
