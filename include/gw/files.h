/* Reading and writing image files; ovra/files.h describes the formats and their options.
 * Paths end in a NUL. A palette is an array of three-byte entries red, green, blue, and an empty
 * one is none. `fieldCount`, the number of fields in the options, is not needed. */
#pragma once

#include "gw/types.h"
#include "ovra/files.h"

OVRA_BEGIN

typedef struct GW_JPEG2000Options {
  int8_t lossless;
  float ratio;
  uint32_t reserved1;
  int8_t colourTransform;
  uint32_t levels;
  float reserved2;
} GW_JPEG2000Options;

/* The size of a pixel in a calibration unit; 1, 1 and 0 for a file without one. */
typedef struct GW_FileScale {
  float xStep, yStep;
  uint32_t unit;
} GW_FileScale;

/* Options: compress. */
OVRA_API void GW_WriteBMPFile(const GW_GRImage_struct* image, const char* path, GWHandle palette,
                              int32_t fieldCount, const uint32_t* options, GW_Error_struct* error);

/* Options: quality, 0 to 1000. */
OVRA_API void GW_WriteJPEGFile(const GW_GRImage_struct* image, const char* path, GWHandle palette,
                               int32_t fieldCount, const uint32_t* options, GW_Error_struct* error);

/* Options: effort, 0 to 1000; a second field is reserved. */
OVRA_API void GW_WritePNGFile(const GW_GRImage_struct* image, const char* path, GWHandle palette,
                              int32_t fieldCount, const uint32_t* options, GW_Error_struct* error);

/* As ovraWriteTIFFFile. */
OVRA_API void GW_WriteTIFFFile(const GW_GRImage_struct* image, const char* path, GWHandle palette,
                               int32_t fieldCount, const TIFFWriteOptions_struct* options,
                               GW_Error_struct* error);

/* As ovraWriteJPEG2000File; the options must be given. */
OVRA_API void GW_WriteJPEG2000File(const GW_GRImage_struct* image, const char* path,
                                   GWHandle palette, int32_t fieldCount,
                                   const GW_JPEG2000Options* options, GW_Error_struct* error);

/* As ovraReadFile, which is given a colour table when `wantPalette` is not 0; otherwise `palette`
 * is left alone. `reservedOutput` receives 0. */
OVRA_API void GW_ReadFile(GW_GRImage_struct* image, const char* path, uint32_t* reservedOutput,
                          uint32_t wantPalette, GWHandle reservedArray, uint32_t reserved,
                          GWHandle palette, GW_Error_struct* error);
OVRA_API void GW_ReadFile2(GW_GRImage_struct* image, const char* path, uint32_t* reservedOutput,
                           uint32_t wantPalette, uint32_t reservedSelector, GWHandle reservedArray,
                           uint32_t reserved, GWHandle palette, GW_Error_struct* error);

/* Tells what a file holds without reading its pixels: `typeName` is "BMP", "TIFF", "JPEG", "PNG",
 * "JPEG2000" or "TQMX", `pixelFormat` a FilePixelFormat_enum, `imageType` an ImageType_enum.
 * Any output may be NULL. */
OVRA_API void GW_GetFileInfo(const char* path, GWHandle typeName, uint32_t* pixelFormat,
                             int32_t* width, int32_t* height, GW_FileScale* scale,
                             GW_Error_struct* error);
OVRA_API void GW_GetFileInfo_v2(const char* path, GWHandle typeName, uint32_t* pixelFormat,
                                uint32_t* imageType, int32_t* width, int32_t* height,
                                GW_FileScale* scale, GW_Error_struct* error);

OVRA_END
