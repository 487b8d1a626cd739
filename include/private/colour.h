/* Lists of colours, and colour histograms. */
#pragma once

#include "gw/colour.h"

OVRA_BEGIN

/* Between 0x00RRGGBB and the triples of modes 0 to 3. The result is for ovraDispose. */
OVRA_API uint32_t* Priv_ColorToInteger(const GW_ColorTriple* colours, int32_t count, int32_t mode);
OVRA_API GW_ColorTriple* Priv_IntegerToColor(const uint32_t* integers, int32_t count, int32_t mode);

/* ovraColorHistogram2 into the engine's own records, whose first field is an existing array of the
 * image services. */
OVRA_API int Ord_297(const GRImage_struct* image, int32_t classCount, void* report1, void* report2,
                     void* report3, int32_t mode, const GRImage_struct* mask,
                     const WhiteReference* white);

OVRA_END
