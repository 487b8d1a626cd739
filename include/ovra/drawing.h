/* Drawing into the pixels of grey and colour images; ovra/overlays.h marks an image without
 * changing it. The destination first becomes a copy of the source, which it may be. Shapes may
 * reach far beyond the image at no cost. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* Inverting flips the bits of a pixel or of each colour channel, up to the recorded bit depth, and
 * the sign of a float; doing it twice restores the image. */
typedef enum DrawMode_enum {
  OVRA_DRAW_OUTLINE = 0,
  OVRA_DRAW_FILL = 1,
  OVRA_DRAW_INVERTED = 2,
  OVRA_DRAW_FILL_INVERTED = 3,
  OVRA_DRAW_HIGHLIGHT = 4 /* overlays only: a fill through which the image shows by half */
} DrawMode_enum;

typedef enum DrawShape_enum {
  OVRA_SHAPE_LINE = 0,
  OVRA_SHAPE_RECT = 1,
  OVRA_SHAPE_OVAL = 2
} DrawShape_enum;

/* `value` is a grey level, limited to the image's type, or a colour as the number
 * red + 256 * green + 65536 * blue; in an HSL image hue, saturation and lightness take their
 * places. A line includes both ends, and its mode is OVRA_DRAW_OUTLINE or OVRA_DRAW_INVERTED. */
OVRA_API int ovraDrawLineOnImage(GRImage_struct* destination, const GRImage_struct* source,
                                 uint32_t mode, Point_struct start, Point_struct end, float value);
/* The rectangle itself, or the oval that touches it. The outline lies on the shape's own pixels. */
OVRA_API int ovraDrawShapeOnImage(GRImage_struct* destination, const GRImage_struct* source,
                                  Rect_struct rect, uint32_t mode, uint32_t shape, float value);

/* Which side of the text lies on its origin. */
typedef enum TextAlignment_enum {
  OVRA_TEXT_LEFT = 0,
  OVRA_TEXT_CENTRE = 1,
  OVRA_TEXT_RIGHT = 2
} TextAlignment_enum;

/* Black is 0. White is the highest value of the type or bit depth, and 255 in a float image. */
typedef enum TextColourMode_enum {
  OVRA_TEXT_WHITE = 0,
  OVRA_TEXT_BLACK = 1,
  OVRA_TEXT_INVERTED = 2,
  OVRA_TEXT_BLACK_ON_WHITE = 3,
  OVRA_TEXT_WHITE_ON_BLACK = 4
} TextColourMode_enum;

typedef struct DrawTextOptions_struct {
  char fontName[32]; /* an installed family; empty or unknown: DejaVu Sans */
  int32_t fontSize;  /* pixels to the em, at most 8192; default 12 */
  int32_t bold, italic, underline, strikeOut;
  uint32_t alignment;  /* TextAlignment_enum */
  uint32_t colourMode; /* TextColourMode_enum */
} DrawTextOptions_struct;

/* The origin is at the top of the text. The bytes are UTF-8 if they are valid as such, otherwise
 * Windows-1252; '\n' starts a line. The edges are smooth, so they hold values between the text's
 * and the image's. NULL options are the defaults, all 0 but the size. `fontFound`, which may be
 * NULL, tells whether the named font was used. */
OVRA_API int ovraDrawTextOnImage(GRImage_struct* destination, const GRImage_struct* source,
                                 Point_struct origin, const char* text,
                                 const DrawTextOptions_struct* options, int32_t* fontFound);

OVRA_END
