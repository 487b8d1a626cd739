/* PDF417 for the graphical environment; see ovra/pdf417.h and gw/codes_2d.h. */
#pragma once

#include "gw/codes_2d.h"
#include "ovra/pdf417.h"

OVRA_BEGIN

OVRA_API void GW_ReadPDF417Barcode(const GW_GRImage_struct* image, const GW_ROI* roi,
                                   uint32_t searchMode, uint32_t* count, GWHandle reports,
                                   GW_Error_struct* error);

OVRA_END
