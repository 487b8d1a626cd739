/* Dialogs that wait for the user; see ovra/dialogs.h. */
#pragma once

#include "gw/regions.h"
#include "ovra/dialogs.h"

OVRA_BEGIN

/* The palette has entries of three bytes, red, green and blue, and `tools` are uint32_t, the first
 * being the initial one. */
OVRA_API void GW_ConstructROI(int32_t window, const char* title, const GW_GRImage_struct* image,
                              GWHandle palette, GWHandle tools, int32_t* confirmed, GW_ROI* roi,
                              GW_Error_struct* error);

/* For one file and for several. `typePatterns`, `typeNames` and `paths` are arrays of strings, the
 * other handles strings. The patterns of the types serve when `patterns` is empty. */
OVRA_API void GW_LoadImageDialog(GWHandle title, uint32_t label, GWHandle folder,
                                 GWHandle typePatterns, GWHandle patterns, void* reserved,
                                 GWHandle typeNames, GWHandle path, GWHandle fileName,
                                 uint8_t* cancelled, GW_Error_struct* error);
OVRA_API void GW_LoadImageDialog2(GWHandle title, uint32_t label, GWHandle folder,
                                  GWHandle typePatterns, GWHandle patterns, void* reserved,
                                  GWHandle typeNames, GWHandle paths, GWHandle firstPath,
                                  uint8_t* cancelled, GW_Error_struct* error);

OVRA_END
