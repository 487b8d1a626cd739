/* Images as bytes in memory. ovra/files.h describes the formats, their options and colour tables.
 */
#pragma once

#include "ovra/files.h"

OVRA_BEGIN

typedef struct ImageString_struct {
  uint8_t* bytes;
  uint32_t size;
} ImageString_struct;

/* The bytes that the file would hold. Release the result with ovraDispose. */
OVRA_API ImageString_struct* ovraWriteBMPString(const GRImage_struct* image, uint32_t compress,
                                                const RGB_struct* colourTable);
OVRA_API ImageString_struct* ovraWriteJPEGString(const GRImage_struct* image, uint32_t quality,
                                                 const RGB_struct* colourTable);
OVRA_API ImageString_struct* ovraWritePNGString(const GRImage_struct* image, uint32_t effort,
                                                uint32_t reserved, const RGB_struct* colourTable);
OVRA_API ImageString_struct* ovraWriteTIFFString(const GRImage_struct* image,
                                                 const TIFFWriteOptions_struct* options,
                                                 const RGB_struct* colourTable);
OVRA_API ImageString_struct* ovraWriteImageAndLumenoInfoString(const GRImage_struct* image,
                                                               const RGB_struct* colourTable);

/* An image of any type with all its attributes, for ovraUnflatten. The flat form is always complete
 * and lossless: `mode`, `value` and `level` have no effect, except that mode 2 is refused. `size`
 * may be NULL. Release the bytes with ovraDispose. */
OVRA_API void* ovraFlatten(const GRImage_struct* image, uint32_t mode, uint32_t value,
                           uint32_t level, uint32_t* size);

/* The image takes the stored type, size, pixels and attributes, and keeps its border. The strings
 * above are read too. After a failure the image is as it was. */
OVRA_API int ovraUnflatten(GRImage_struct* image, const void* bytes, uint32_t size);

OVRA_END
