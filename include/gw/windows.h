/* Display windows; see ovra/windows.h. Where a function has `set`, 0 reads the window's values into
 * the records and anything else applies them. The records must be given. */
#pragma once

#include "gw/regions.h"
#include "ovra/windows.h"

OVRA_BEGIN

/* The palette has entries of three bytes: red, green, blue. */
OVRA_API void GW_WindDraw(const GW_GRImage_struct* image, int32_t window, const void* reserved1,
                          GWHandle palette, uint32_t reserved2, GW_Error_struct* error);
OVRA_API void GW_WindClose(int32_t window, uint32_t all, GW_Error_struct* error);
OVRA_API void GW_GetWindowHandle_v2(int32_t window, uint64_t* handle, GW_Error_struct* error);
/* These only check the number. */
OVRA_API void GW_WindSetup(int32_t window, int32_t a, int32_t b, int32_t c, int32_t d,
                           GW_Error_struct* error);
OVRA_API void GW_WindSetup_v2(int32_t window, int32_t a, int32_t b, int32_t c, int32_t d, int32_t e,
                              GW_Error_struct* error);

/* The outputs, which may be NULL, are written in both modes; `topOut` tells whether this call
 * brought the window to the front. */
OVRA_API void GW_WindShow(int32_t window, uint32_t set, uint32_t visible, uint32_t top,
                          uint32_t* visibleOut, uint32_t* topOut, GW_Error_struct* error);
OVRA_API void GW_WindMove(int32_t window, Point_struct* position, uint32_t set,
                          GW_Error_struct* error);
OVRA_API void GW_WindSize(int32_t window, int32_t size[2], uint32_t* scrollBars, uint32_t set,
                          GW_Error_struct* error);

/* Factors that are read are rounded by the first function and truncated by the second. With
 * `zoomToFit` set, factor and centre are not applied. */
OVRA_API void GW_WindXYZoom(int32_t window, int32_t zoom[2], Point_struct* centre, uint32_t set,
                            GW_Error_struct* error);
OVRA_API void GW_WindZoom(int32_t window, int32_t* zoom, Point_struct* centre, uint32_t set,
                          GW_Error_struct* error);
OVRA_API void GW_WindZoom2(int32_t window, float* zoom, Point_struct* centre, uint32_t set,
                           GW_Error_struct* error);
OVRA_API void GW_WindZoom3(int32_t window, float* zoom, Point_struct* centre, uint32_t* zoomToFit,
                           uint32_t set, GW_Error_struct* error);

/* Sets the grid of all windows, or reads that of window 0. */
OVRA_API void GW_WindGrid(Point_struct* grid, uint32_t set, GW_Error_struct* error);
/* Fill styles are numbered otherwise than in C: 0 none, 1 solid, 2 hatched. */
OVRA_API void GW_WindBackground(int32_t window, uint32_t set, uint32_t* fillStyle,
                                uint32_t* hatchStyle, RGB_struct* fill, RGB_struct* background,
                                GW_Error_struct* error);
OVRA_API void GW_WindDisplayMapping(int32_t window, uint32_t set, DisplayMapping* mapping,
                                    GW_Error_struct* error);
OVRA_API void GW_WindNonTearing(int32_t window, uint32_t set, uint32_t* nonTearing,
                                GW_Error_struct* error);

OVRA_API void GW_WindGetROI(int32_t window, GW_ROI* roi, GW_Error_struct* error);
/* The contours get the colour of the tools. */
OVRA_API void GW_WindSetROI(int32_t window, const GW_ROI* roi, GW_Error_struct* error);
OVRA_API void GW_WindEraseROI(int32_t window, GW_Error_struct* error);
/* Red, green and blue. */
OVRA_API void GW_WindROIColor(const uint8_t colour[3], GW_Error_struct* error);

/* `tools` are uint32_t; none stands for all. */
OVRA_API void GW_WindToolsSetup(int32_t reserved1, GWHandle tools, int32_t reserved2,
                                GW_Error_struct* error);
OVRA_API void GW_WindToolsShow(uint32_t visible, uint32_t set, uint32_t* visibleOut,
                               GW_Error_struct* error);
OVRA_API void GW_WindToolsClose(GW_Error_struct* error);
OVRA_API void GW_WindToolsMove(Point_struct* position, uint32_t set, GW_Error_struct* error);
OVRA_API void GW_WindToolsSelect(uint32_t* tool, uint32_t set, GW_Error_struct* error);
OVRA_API void GW_WindToolsSelect_v2(uint32_t* tool, uint32_t* sensitive, uint32_t set,
                                    GW_Error_struct* error);

/* Events: 0 none, 1 click, 2 contour drawn, 3 key, 4 scrolled, 5 moved or resized, 6 closed.
 * `bounds` gets four int32_t: left, top, right, bottom. The reserved arrays are emptied. */
OVRA_API void GW_WindLastEvent(GWHandle reserved1, int32_t* window, uint32_t* tool, uint32_t* event,
                               GWHandle bounds, GWHandle reserved2, GW_Error_struct* error);

OVRA_END
