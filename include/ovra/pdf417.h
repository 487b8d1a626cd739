/* Reading PDF417 symbols of dark bars at any angle, but none that are more than twice as high as
 * wide; ovra/codes_2d.h describes the region and the reports. Give modules 3 pixels or more: below,
 * up to one codeword in 100 is misread, and a third of the flawless symbols with 24 columns and
 * level 1 are missed. ECIs and the control block of a macro symbol are left out of the data. Two
 * check codewords are kept for telling a wrong read, so level 0 corrects nothing. The corners
 * lie some 4 pixels beyond the symbol's ends and 2 within its top and bottom, each up to 10 off in
 * pictures up to 1,000 pixels wide; in wider ones the top and bottom are up to 27 off at 2,000
 * pixels, and 41 at 2,800. They follow the picture, not the symbol's own top. In one clean symbol
 * in fifty, and where a blot cuts one in two, they hold only the part that was read. Of a symbol in
 * line with a barcode they may take the barcode's height. */
#pragma once

#include "ovra/codes_2d.h"
#include "ovra/regions.h"

OVRA_BEGIN

/* `searchMode` is OVRA_CODE2D_SEARCH_ALL or OVRA_CODE2D_SEARCH_FIRST. */
OVRA_API Code2DReport_struct* ovraReadPDF417Barcode(const GRImage_struct* image,
                                                    const ROI_struct* roi, uint32_t searchMode,
                                                    uint32_t* count);

OVRA_END
