/* What the tools that set up a flat field need beyond gw/flat_field.h. */
#pragma once

#include "gw/flat_field.h"

OVRA_BEGIN

/* `present` becomes 1 when a correction has left its table on `image`, its flat field, else 0. */
OVRA_API void Priv_IsFlatFieldTablePresent(const GW_GRImage_struct* image, uint32_t* present,
                                           GW_Error_struct* error);

/* As GW_ComputeFlatFieldImageModel. With rejection, the optional image `samples` becomes 1 on the
 * pixels that were left for the fit and 0 on the others. */
OVRA_API void Priv_ComputeFlatFieldImageModel(
    const GW_GRImage_struct* source, GW_GRImage_struct* model, const GW_GRImage_struct* mask,
    const GW_GRImage_struct* samples, const GW_FlatFieldModelParameters* parameters,
    const FlatFieldRejectionOptions_struct* rejection, const GW_ROI* roi, GW_Error_struct* error);

OVRA_END
