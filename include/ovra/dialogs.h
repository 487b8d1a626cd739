/* Dialogs that wait for the user: Enter confirms, Escape cancels. Without a screen (ovra/windows.h)
 * they are cancelled at once, and so they are when it goes away; that is no failure. One is up at a
 * time, and no image is locked meanwhile. */
#pragma once

#include "ovra/windows.h"

OVRA_BEGIN

typedef struct ConstructROIOptions_struct {
  int32_t window; /* borrowed for the time; -1 is one of the dialog's own */
  const char* title;
  int32_t paletteType; /* PaletteType_enum */
  const RGB_struct* palette;
  uint32_t colourCount;
} ConstructROIOptions_struct;

typedef struct ConstructROIOptions2_struct {
  int32_t window;
  const char* title;
  int32_t paletteType;
  const RGB_struct* palette;
  uint32_t colourCount;
  uint32_t constructorOption; /* how many contours the user may draw; 0 is any number */
} ConstructROIOptions2_struct;

/* Lets the user change the region on the image, with the tools of ovraSetCurrentTool. The initial
 * one must be among those offered. Either record of options may be NULL; the second function then
 * allows one contour. `confirmed` may be NULL; unless it becomes 1, the region is unchanged. */
OVRA_API int ovraConstructROI(const GRImage_struct* image, ROI_struct* roi, uint32_t initialTool,
                              const ToolWindowOptions* tools,
                              const ConstructROIOptions_struct* options, int32_t* confirmed);
OVRA_API int ovraConstructROI2(const GRImage_struct* image, ROI_struct* roi, uint32_t initialTool,
                               const ToolWindowOptions* tools,
                               const ConstructROIOptions2_struct* options, int32_t* confirmed);

/* A list of the files in a folder; a click enters a folder or chooses a file. `patterns` are like
 * "*.png;*.bmp"; without them those of `fileTypes` serve, which is like "PNG|*.png|BMP|*.bmp||".
 * Texts and outputs may be NULL. Labels 0 to 3 are "OK", "Open", "Load" and "Select". The result is
 * NULL when the user cancels; one ovraDispose releases the list and its paths. */
OVRA_API char** ovraLoadImagePopup(const char* folder, const char* patterns, const char* fileTypes,
                                   const char* title, uint32_t multiple, uint32_t label,
                                   uint32_t reserved1, uint32_t reserved2, uint32_t reserved3,
                                   uint32_t reserved4, int32_t* cancelled, int32_t* count);

OVRA_END
