/* Other names for the dialogs of gw/dialogs.h. */
#pragma once

#include "gw/dialogs.h"

/* Offers the image loading dialog under further names and in two calling styles. Four functions
   take handles for their texts and lists, return nothing, and have a cancelled byte beside the
   error cluster, so callers must look at both. The remaining one takes C strings and returns an
   int. */
OVRA_BEGIN

OVRA_API void Priv_GW_LoadImageDialog(GWHandle title, uint32_t label, GWHandle folder,
                                      GWHandle typePatterns, GWHandle patterns, void* reserved,
                                      GWHandle typeNames, GWHandle path, GWHandle fileName,
                                      uint8_t* cancelled, GW_Error_struct* error);
/* Has the parameters of Priv_GW_LoadImageDialog in the same order, so a change to either list
   belongs in both. */
OVRA_API void Priv_GW_LoadImageDialogByOrdinal(GWHandle title, uint32_t label, GWHandle folder,
                                               GWHandle typePatterns, GWHandle patterns,
                                               void* reserved, GWHandle typeNames, GWHandle path,
                                               GWHandle fileName, uint8_t* cancelled,
                                               GW_Error_struct* error);
/* Differs from the first form in the eighth and ninth parameters, a list of paths and its first
   one. They are handles there too, so the compiler won't notice when the wrong form is called. */
OVRA_API void Priv_GW_LoadImageDialog2(GWHandle title, uint32_t label, GWHandle folder,
                                       GWHandle typePatterns, GWHandle patterns, void* reserved,
                                       GWHandle typeNames, GWHandle paths, GWHandle firstPath,
                                       uint8_t* cancelled, GW_Error_struct* error);
OVRA_API void LID2(GWHandle title, uint32_t label, GWHandle folder, GWHandle typePatterns,
                   GWHandle patterns, void* reserved, GWHandle typeNames, GWHandle paths,
                   GWHandle firstPath, uint8_t* cancelled, GW_Error_struct* error);

/* As ovraLoadImagePopup, but the list is an output, and cancelling gives an empty one. */
OVRA_API int Ord_306(const char* folder, const char* patterns, const char* fileTypes,
                     const char* title, uint32_t multiple, uint32_t label, char*** paths,
                     uint32_t* count);

OVRA_END
