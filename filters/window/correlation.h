// Normalised cross-correlation of U8 images; ovra/filters.h has the rules.
#pragma once

#include "platform/services/images/images.h"

// The destination is 0 outside `bounds`; it may be the source or the pattern.
Status CorrelateImpl(const GRImage_struct* source, const GRImage_struct* pattern,
                     GRImage_struct* destination, const RectBounds& bounds);
