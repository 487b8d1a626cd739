/* Overlays: marks that an image carries without a change to its pixels. They are copied and stored
 * with it, follow it when it is moved, turned, mirrored or scaled, are shown in windows, and become
 * pixels by ovraMergeOverlay. Texts and bitmaps stay upright and keep their size.
 *
 * Each item belongs to a group, which is made by the first item; NULL and "" name the same one.
 * Groups are painted in the order in which they were made. Colours must be given; their alpha has
 * no effect. Modes are those of DrawMode_enum: outline, fill and, where it is said, highlight. */
#pragma once

#include "ovra/drawing.h"

OVRA_BEGIN

OVRA_API int ovraOverlayLine(GRImage_struct* image, Point_struct start, Point_struct end,
                             const RGB_struct* colour, const char* group);
/* A polyline and a polygon, which may be highlighted. A negative count is 0. */
OVRA_API int ovraOverlayOpenContour(GRImage_struct* image, const Point_struct* points,
                                    int32_t count, const RGB_struct* colour, const char* group);
OVRA_API int ovraOverlayClosedContour(GRImage_struct* image, const Point_struct* points,
                                      int32_t count, const RGB_struct* colour, uint32_t mode,
                                      const char* group);
/* A polyline `width` pixels wide, between pixel centres too. The group must not be NULL here.
 * `polylineMode` and `style` have no effect. */
OVRA_API int ovraOverlayLines3(GRImage_struct* image, const PointFloat* points, int32_t count,
                               uint32_t polylineMode, const RGB_struct* colour, const char* group,
                               int32_t style, int32_t width);

/* The rectangle may be highlighted. Outlines lie on the shape's own pixels. */
OVRA_API int ovraOverlayRect(GRImage_struct* image, Rect_struct rect, const RGB_struct* colour,
                             uint32_t mode, const char* group);
OVRA_API int ovraOverlayOval(GRImage_struct* image, Rect_struct box, const RGB_struct* colour,
                             uint32_t mode, const char* group);

/* Degrees, counter-clockwise on the screen from start to end; angles within 0.1 of each other give
 * the whole oval. A filled arc is a slice up to the centre. */
typedef struct OverlayArc_struct {
  Rect_struct box;
  double startAngle, endAngle;
} OverlayArc_struct;
OVRA_API int ovraOverlayArc(GRImage_struct* image, const OverlayArc_struct* arc,
                            const RGB_struct* colour, uint32_t mode, const char* group);

/* A point is one pixel or, with OVRA_POINT_AS_BITMAP, the cells of a bitmap that are not 0, centred
 * on it. */
enum { OVRA_POINT_AS_PIXEL = 0, OVRA_POINT_AS_BITMAP = 2 };
typedef struct PointSymbolBitmap_struct {
  uint32_t columns, rows;
  const int32_t* cells; /* row after row */
} PointSymbolBitmap_struct;

/* Points beyond the colours given have that of ovraSetToolColor. */
OVRA_API int ovraOverlayPoints(GRImage_struct* image, const Point_struct* points, int32_t count,
                               const RGB_struct* colours, int32_t colourCount, int32_t symbol,
                               const PointSymbolBitmap_struct* bitmap, const char* group);
/* The outlines of the contours in their own colours, which are black at first. */
OVRA_API int ovraOverlayROI(GRImage_struct* image, const ROI_struct* roi, int32_t symbol,
                            const PointSymbolBitmap_struct* bitmap, const char* group);

typedef struct OverlayTextOptions_struct {
  const char* fontName; /* this and the next five as in DrawTextOptions_struct */
  int32_t fontSize;
  int32_t bold, italic, underline, strikeOut;
  uint32_t alignment;         /* TextAlignment_enum */
  uint32_t verticalAlignment; /* 0 top, 1 bottom, 2 base line */
  RGB_struct background;      /* left out if its alpha is not 0: a record of zeros paints black */
  double angle;               /* degrees about the origin, counter-clockwise */
} OverlayTextOptions_struct;
/* NULL options: size 12, from the top left, without a background. */
OVRA_API int ovraOverlayText(GRImage_struct* image, Point_struct origin, const char* text,
                             const RGB_struct* colour, const OverlayTextOptions_struct* options,
                             const char* group);

OVRA_API int ovraOverlayBitmap(GRImage_struct* image, Point_struct topLeft,
                               const RGB_struct* pixels, uint32_t columns, uint32_t rows,
                               const char* group);
/* Metafiles belong to another system: this fails with OVRA_ERR_FileTypeNotSupported. */
OVRA_API int ovraOverlayMetafile(GRImage_struct* image, const void* metafile, Rect_struct rect,
                                 const char* group);

/* In the next four functions a NULL group stands for all groups. */
OVRA_API int ovraClearOverlay(GRImage_struct* image, const char* group);
/* The destination's group is replaced by the source's. */
OVRA_API int ovraCopyOverlay(GRImage_struct* destination, const GRImage_struct* source,
                             const char* group);

/* The destination, which may be the source, becomes an RGB32 image of what a window would show, and
 * has no overlay itself. Grey levels go through the palette, which is padded with black; none is
 * the grey ramp. Deep images are spread over the 256 levels by their bit depth or, without one,
 * from their lowest to their highest value. */
OVRA_API int ovraMergeOverlay(GRImage_struct* destination, const GRImage_struct* source,
                              const RGB_struct* palette, uint32_t paletteCount, const char* group);

/* Kept for the caller, 0 at first; they have no effect. */
typedef struct OverlayProperties_struct {
  uint32_t values[4];
} OverlayProperties_struct;
OVRA_API int ovraSetOverlayProperties(GRImage_struct* image, const char* group,
                                      const OverlayProperties_struct* properties);
OVRA_API int ovraGetOverlayProperties(const GRImage_struct* image, const char* group,
                                      OverlayProperties_struct* properties);

typedef struct SetOverlayColorInfo_struct {
  const char* group;
  uint32_t colour; /* 0xRRGGBB */
  uint32_t reserved;
} SetOverlayColorInfo_struct;
/* Gives the items that each group has now a new colour. A negative count is 0. */
OVRA_API int ovraSetOverlayColor(GRImage_struct* image, const SetOverlayColorInfo_struct* groups,
                                 int32_t count);

OVRA_END
