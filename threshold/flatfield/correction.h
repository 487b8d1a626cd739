// Flat-field correction; ovra/flat_field.h has the rules.
#pragma once

#include "ovra/flat_field.h"
#include "platform/services/runtime/status.h"

// One of `flatField` and `dark` may be null, and so may `roi`. The destination may be any of the
// other images. A read lock on the flat field will do, also when its table is stored or dropped.
Status FlatFieldCorrectionImpl(const GRImage_struct* source, GRImage_struct* destination,
                               const GRImage_struct* flatField, const GRImage_struct* dark,
                               const ROI_struct* roi, const FlatFieldCorrectionOptions& options);
