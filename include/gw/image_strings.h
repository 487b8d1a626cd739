/* Images as strings. Palettes and options are those of gw/files.h. */
#pragma once

#include "gw/types.h"
#include "ovra/image_strings.h"

OVRA_BEGIN

OVRA_API void GW_WriteBMPString(const GW_GRImage_struct* image, GWHandle string, GWHandle palette,
                                int32_t fieldCount, const uint32_t* options,
                                GW_Error_struct* error);
OVRA_API void GW_WriteJPEGString(const GW_GRImage_struct* image, GWHandle string, GWHandle palette,
                                 int32_t fieldCount, const uint32_t* options,
                                 GW_Error_struct* error);
OVRA_API void GW_WritePNGString(const GW_GRImage_struct* image, GWHandle string, GWHandle palette,
                                int32_t fieldCount, const uint32_t* options,
                                GW_Error_struct* error);
OVRA_API void GW_WriteTIFFString(const GW_GRImage_struct* image, GWHandle string, GWHandle palette,
                                 int32_t fieldCount, const TIFFWriteOptions_struct* options,
                                 GW_Error_struct* error);

/* Writes `prefix`, which has at least 8 bytes, with its first four replaced by the length of the
 * image's name and the name, and its last four by the length and the bytes of ovraFlatten. Both
 * lengths are 32 bits, big-endian. `uniqueName` asks for a name that no other image of any process
 * has. `value`, `mode` and `level` have no effect. */
OVRA_API void GW_Flatten2(const GW_GRImage_struct* image, uint32_t value, uint32_t mode,
                          uint32_t level, uint32_t uniqueName, GWHandle prefix, GWHandle string,
                          GW_Error_struct* error);
OVRA_API void GW_Flatten(const GW_GRImage_struct* image, uint32_t value, uint32_t mode,
                         uint32_t level, GWHandle prefix, GWHandle string, GW_Error_struct* error);

OVRA_END
