/* The image browser: a grid of thumbnails, drawn into an RGB32 image that also carries its state.
 * That is copied with the image but not stored; once the image has another type or size than the
 * browser gave it, it must be set up again. Colours are 0xRRGGBB.
 *
 * Cells count from 0, row by row. `location` is an array of int32_t, column and row, and
 * `rectangle` one of left, top, right and bottom of the cell's picture, all four inclusive. Both
 * are outputs. Where an index that comes in is -1, the cell is that of the location or, if that has
 * a -1 or is empty, that under the point which the rectangle begins with. */
#pragma once

#include "gw/types.h"

OVRA_BEGIN

typedef struct BrowserOptions {
  int32_t width, height; /* of the image */
  int32_t columns;       /* at most the width; less than 1 is 1 */
  uint32_t backgroundColor;
  int32_t frameWidth; /* not negative; it is reduced to leave room for a picture */
  int32_t frameStyle; /* 0 ridge, 1 raised, 2 lined, 3 flat, 4 doubly raised, 5 lined ridge */
} BrowserOptions;

/* `aspectRatio` is width / height of the pictures; 0 is 4 / 3. The outputs may be NULL. */
OVRA_API void GW_BrowserSetup(GW_GRImage_struct* browser, const BrowserOptions* options,
                              float aspectRatio, int32_t* columns, int32_t* rows,
                              GW_Error_struct* error);

/* Fits an image of any type but complex into the first empty cell or, with `atEnd`, the one after
 * the last thumbnail. The browser grows by rows as needed. The palette has entries of red, green
 * and blue bytes; an empty one is filled with the grey ramp. */
OVRA_API void GW_BrowserInsert(const GW_GRImage_struct* thumbnail, GW_GRImage_struct* browser,
                               uint32_t atEnd, GWHandle palette, int32_t* index, GWHandle location,
                               GWHandle rectangle, GW_Error_struct* error);
OVRA_API void GW_BrowserReplace(const GW_GRImage_struct* thumbnail, GW_GRImage_struct* browser,
                                GWHandle palette, int32_t* index, GWHandle location,
                                GWHandle rectangle, GW_Error_struct* error);

/* Unless `leaveGap` is set, the thumbnails close all gaps, each with its focus, and empty rows go.
 * Naming no thumbnail is no failure: all outputs are -1 then. */
OVRA_API void GW_BrowserDelete(GW_GRImage_struct* browser, uint32_t leaveGap, int32_t* index,
                               GWHandle location, GWHandle rectangle, GW_Error_struct* error);

/* The colour of the frames that get the focus from now on; black at first. */
OVRA_API void GW_BrowserFocusSetup(GW_GRImage_struct* browser, uint32_t colour,
                                   GW_Error_struct* error);
/* Reads the focus of a cell or, with `set`, changes that of its thumbnail; the others then lose
 * theirs, unless `multiple` is set. A cell beyond the grid leaves all as it is. */
OVRA_API void GW_BrowserFocus(GW_GRImage_struct* browser, uint32_t multiple, uint32_t* focused,
                              uint32_t set, int32_t* index, GWHandle location, GWHandle rectangle,
                              GW_Error_struct* error);

OVRA_END
