/* Reading and writing pixels: one, a line, a row or column, or all of them.
 *
 * Lists and tables hold the pixels as they are stored: uint8_t, int16_t, uint16_t, float or the
 * record that ImageType_enum names. A grey PixelValue that goes into an integer image loses its
 * fraction and wraps around: 300.7 becomes 44 in a U8 image.
 *
 * A function returns 1 or a pointer; or 0 or NULL with the reason in ovraGetLastError. Release
 * lists and tables with ovraDispose; an empty one is not NULL. */
#pragma once

#include "ovra/types.h"

typedef struct PixelArray_struct {
  void* elements;
  int32_t count;
} PixelArray_struct;

OVRA_BEGIN

/* The point lies in the image, of any type. After a failure `value->grey` is 0. */
OVRA_API int ovraGetPixel(const GRImage_struct* image, Point_struct point, PixelValue* value);
OVRA_API int ovraSetPixel(GRImage_struct* image, Point_struct point, PixelValue value);
/* Valid until the image is released, its size, type or border change, or a function has it as both
 * source and destination. Do not release it. What is written through it goes unnoticed, so
 * templates of the old pixels stay on the image: learn them anew, or remove them with
 * ovraRemoveLumenoInfo2. */
OVRA_API void* ovraGetPixelAddress(GRImage_struct* image, Point_struct point);

/* Sets the pixels where `mask`, a U8 image at its offset, is not 0; NULL sets all. */
OVRA_API int ovraFillImage(GRImage_struct* image, PixelValue value, const GRImage_struct* mask);

/* The 8-connected pixels from `start` to `end`, both included, as far as they lie in the image,
 * which is not complex. `count` may be NULL. */
OVRA_API void* ovraGetLine(const GRImage_struct* image, Point_struct start, Point_struct end,
                           int32_t* count);
/* Writes the same pixels, from the first one in the image on, until they or the values end. */
OVRA_API int ovraSetLine(GRImage_struct* image, const void* values, int32_t count,
                         Point_struct start, Point_struct end);

/* A row of a grey image, or a column when `column` is not 0. An index beyond the image means the
 * nearest one. */
OVRA_API PixelArray_struct* ovraGetRowCol(const GRImage_struct* image, int32_t index, int column);
/* The same; the count must be the length of the row or column. */
OVRA_API int ovraSetRowCol(GRImage_struct* image, int32_t index, int column,
                           const PixelArray_struct* values);

/* The image keeps its type and takes the size and a copy of the table's pixels: row after row
 * without gaps, outside the image's own memory. A negative size counts as 0. */
OVRA_API int ovraArrayToImage(GRImage_struct* image, const void* pixels, int32_t columns,
                              int32_t rows);
/* Such a table of the rectangle, clipped to the image. Either size may be NULL. */
OVRA_API void* ovraImageToArray(const GRImage_struct* image, Rect_struct rectangle,
                                int32_t* columns, int32_t* rows);

OVRA_END
