// Divides a grey image into the zones of its maxima; ovra/binary.h has the rules.
#pragma once

#include "platform/services/images/images.h"

Status WatershedTransformImpl(const GRImage_struct* source, GRImage_struct* destination,
                              bool eightConnected, int32_t& zoneCount);
