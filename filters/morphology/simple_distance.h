// The distance to the background, counted in erosions; ovra/binary.h has the rules.
#pragma once

#include "filters/morphology/structuring_element.h"
#include "platform/services/images/images.h"

Status SimpleDistanceImpl(const GRImage_struct* source, GRImage_struct* destination,
                          const StructuringElement& element);
