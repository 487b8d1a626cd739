// Sharing an image out among its particles, and cutting touching ones apart; ovra/binary.h has the
// rules.
#pragma once

#include "filters/morphology/structuring_element.h"
#include "platform/services/images/images.h"

Status SegmentationImpl(const GRImage_struct* source, GRImage_struct* destination);

// The source's border may be overwritten.
Status SeparationImpl(GRImage_struct* source, GRImage_struct* destination, int erosions,
                      const StructuringElement& element);
