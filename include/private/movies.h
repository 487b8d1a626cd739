/* ovraWriteAVIFrame (300) and ovraReadAVIFrame (301), with one more argument that has no effect. */
#pragma once

#include "ovra/movies.h"

OVRA_BEGIN

OVRA_API int Ord_300(const GRImage_struct* image, uint32_t movie, const void* data,
                     uint32_t dataSize, uint32_t reserved);
OVRA_API int Ord_301(GRImage_struct* image, uint32_t movie, uint32_t frame, void* data,
                     uint32_t* dataSize, uint32_t reserved);

OVRA_END
