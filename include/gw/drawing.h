/* Drawing into pixels; see ovra/drawing.h. */
#pragma once

#include "gw/types.h"
#include "ovra/drawing.h"

OVRA_BEGIN

typedef struct GW_FontFace {
  int16_t kind;  /* has no effect */
  GWHandle name; /* string */
  int16_t size;
  uint8_t strikeOut, italic, underline, outline, reserved, bold;
} GW_FontFace;

typedef struct GW_Font {
  GW_FontFace face;
  double angle;              /* degrees, counter-clockwise */
  int16_t alignment;         /* TextAlignment_enum */
  int16_t verticalAlignment; /* 0 top, 1 bottom, 2 base line */
} GW_Font;

typedef struct GW_OldFont {
  GW_FontFace face;
  int16_t alignment;
} GW_OldFont;

/* `coordinates` are four int32_t: the ends of a line, or left, top, right and bottom. For RGB32 and
 * HSL32 images the value is 0xRRGGBB, the other way round than in C; for RGB-U64 it is as in C. */
OVRA_API void GW_Draw(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                      uint32_t shape, GWHandle coordinates, uint32_t mode, float value,
                      GW_Error_struct* error);

/* `origin` is an array of int32_t, x and y; what it lacks is 0. An unknown colour mode is white. */
OVRA_API void GW_DrawText_v2(const char* text, uint32_t colourMode, const GW_GRImage_struct* source,
                             GW_GRImage_struct* destination, const GW_Font* font, GWHandle origin,
                             int32_t* reserved, int32_t* fontFound, GW_Error_struct* error);
OVRA_API void GW_DrawText(const char* text, uint32_t colourMode, const GW_GRImage_struct* source,
                          GW_GRImage_struct* destination, const GW_OldFont* font, GWHandle origin,
                          int32_t* reserved, int32_t* fontFound, GW_Error_struct* error);

OVRA_END
