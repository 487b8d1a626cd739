/* Reading and writing pixels for the graphical environment; ovra/pixels.h has the rules.
 *
 * The arguments `u8`, `u16`, `i16` and `floats` hold pixels of the four grey types; `colours` are
 * RGB32 or HSL32 pixels as uint32_t, and `wideColours` RGBU64_struct. A function uses the one of
 * its image's type and refuses an image for which it has none. */
#pragma once

#include "gw/types.h"

/* Both ends belong to the line. */
typedef struct PixelLine {
  Point_struct start, end;
} PixelLine;

OVRA_BEGIN

/* A pixel inside a grey image, written to every output that can hold all values of its type. */
OVRA_API void GW_GetPixelValue(const GW_GRImage_struct* image, int32_t x, int32_t y, uint8_t* u8,
                               int16_t* i16, float* value, GW_Error_struct* error);
OVRA_API void GW_GetPixelValue_v2(const GW_GRImage_struct* image, int32_t x, int32_t y, uint8_t* u8,
                                  uint16_t* u16, int16_t* i16, float* value,
                                  GW_Error_struct* error);
/* For all grey types. A point outside the image means the nearest pixel. */
OVRA_API void GW_SetPixelValue(GW_GRImage_struct* image, int32_t x, int32_t y, float value,
                               GW_Error_struct* error);

/* A pixel inside a colour image. `*colour` is 0 unless it is read. */
OVRA_API void GW_GetColorPixelValue(const GW_GRImage_struct* image, int32_t x, int32_t y,
                                    uint32_t* colour, GW_Error_struct* error);
OVRA_API void GW_GetColorPixelValue_v2(const GW_GRImage_struct* image, int32_t x, int32_t y,
                                       uint32_t* colour, RGBU64_struct* wideColour,
                                       GW_Error_struct* error);
/* A point outside the image is ignored. */
OVRA_API void GW_SetColorPixelValue(GW_GRImage_struct* image, int32_t x, int32_t y, uint32_t colour,
                                    GW_Error_struct* error);
OVRA_API void GW_SetColorPixelValue_v2(GW_GRImage_struct* image, int32_t x, int32_t y,
                                       uint32_t colour, const RGBU64_struct* wideColour,
                                       GW_Error_struct* error);

/* As ovraFillImage, but not for U16 and RGB-U64. The mask may name no image. */
OVRA_API void GW_FillImage(GW_GRImage_struct* image, const GW_GRImage_struct* mask, float grey,
                           uint32_t colour, const Complex_struct* complexValue,
                           GW_Error_struct* error);
/* For all types. */
OVRA_API void GW_FillImage_v2(GW_GRImage_struct* image, const GW_GRImage_struct* mask, float grey,
                              uint32_t colour, const Complex_struct* complexValue,
                              const RGBU64_struct* wideColour, GW_Error_struct* error);

/* As ovraGetLine and ovraSetLine, for grey images. A line outside the image leaves the arrays as
 * they are. The second versions take the line as an array of at least four int32_t. */
OVRA_API void GW_GetPixelLine(const GW_GRImage_struct* image, const PixelLine* line, GWHandle u8,
                              GWHandle i16, GWHandle floats, GW_Error_struct* error);
OVRA_API void GW_GetPixelLine_v2(const GW_GRImage_struct* image, GWHandle line, GWHandle u8,
                                 GWHandle u16, GWHandle i16, GWHandle floats,
                                 GW_Error_struct* error);
OVRA_API void GW_SetPixelLine(GW_GRImage_struct* image, const PixelLine* line, GWHandle u8,
                              GWHandle i16, GWHandle floats, GW_Error_struct* error);
OVRA_API void GW_SetPixelLine_v2(GW_GRImage_struct* image, GWHandle line, GWHandle u8, GWHandle u16,
                                 GWHandle i16, GWHandle floats, GW_Error_struct* error);

/* The same for colour images, always with a PixelLine. Reading a line outside the image empties the
 * arrays. */
OVRA_API void GW_GetColorPixelLine(const GW_GRImage_struct* image, const PixelLine* line,
                                   GWHandle colours, GW_Error_struct* error);
OVRA_API void GW_GetColorPixelLine_v2(const GW_GRImage_struct* image, const PixelLine* line,
                                      GWHandle colours, GWHandle wideColours,
                                      GW_Error_struct* error);
OVRA_API void GW_SetColorPixelLine(GW_GRImage_struct* image, const PixelLine* line,
                                   GWHandle colours, GW_Error_struct* error);
OVRA_API void GW_SetColorPixelLine_v2(GW_GRImage_struct* image, const PixelLine* line,
                                      GWHandle colours, GWHandle wideColours,
                                      GW_Error_struct* error);

/* As ovraGetRowCol. */
OVRA_API void GW_GetRowCol(const GW_GRImage_struct* image, int32_t index, int32_t column,
                           GWHandle u8, GWHandle i16, GWHandle floats, GW_Error_struct* error);
OVRA_API void GW_GetRowCol_v2(const GW_GRImage_struct* image, int32_t index, int32_t column,
                              GWHandle u8, GWHandle u16, GWHandle i16, GWHandle floats,
                              GW_Error_struct* error);
/* As ovraSetRowCol, but for any count: as far as both the array and the row or column reach. */
OVRA_API void GW_SetRowCol(GW_GRImage_struct* image, int32_t index, int32_t column, GWHandle u8,
                           GWHandle i16, GWHandle floats, GW_Error_struct* error);
OVRA_API void GW_SetRowCol_v2(GW_GRImage_struct* image, int32_t index, int32_t column, GWHandle u8,
                              GWHandle u16, GWHandle i16, GWHandle floats, GW_Error_struct* error);

/* As ovraArrayToImage, from two-dimensional arrays. */
OVRA_API void GW_ArrayToImage(GW_GRImage_struct* image, GWHandle u8, GWHandle i16, GWHandle floats,
                              GW_Error_struct* error);
OVRA_API void GW_ArrayToImage_v2(GW_GRImage_struct* image, GWHandle u8, GWHandle u16, GWHandle i16,
                                 GWHandle floats, GW_Error_struct* error);
/* The same for colour images. An RGB32 or HSL32 image loses its calibration and overlays. */
OVRA_API void GW_ArrayToColorImage(GW_GRImage_struct* image, GWHandle colours,
                                   GW_Error_struct* error);
OVRA_API void GW_ArrayToColorImage_v2(GW_GRImage_struct* image, GWHandle colours,
                                      GWHandle wideColours, GW_Error_struct* error);

OVRA_END
