/* Golden templates for the graphical environment; ovra/golden_template.h has the rules. */
#pragma once

#include "gw/types.h"
#include "ovra/golden_template.h"

OVRA_BEGIN

OVRA_API void GW_LearnGoldenTemplate(GW_GRImage_struct* golden, const GW_GRImage_struct* mask,
                                     const PointFloat* originOffset, GW_Error_struct* error);

/* When `bright` and `dark` are both empty, both are set to `image`, which the result replaces. Only
 * the first three fields of `location` are read. */
OVRA_API void GW_CompareGoldenTemplate(const GW_GRImage_struct* image,
                                       const GW_GRImage_struct* golden, GW_GRImage_struct* bright,
                                       GW_GRImage_struct* dark, const GoldenCompareOptions* options,
                                       const PatternMatchRecord* location, GW_Error_struct* error);

/* `corners` gets five PointFloat: the template's top left, top right, bottom right and bottom left
 * in the image, after any alignment, and the first again. */
OVRA_API void GW_CompareGoldenTemplate2(const GW_GRImage_struct* image,
                                        const GW_GRImage_struct* golden, GW_GRImage_struct* bright,
                                        GW_GRImage_struct* dark,
                                        const GoldenCompareOptions* options,
                                        const PatternMatchRecord* location, GWHandle corners,
                                        GW_Error_struct* error);

OVRA_END
