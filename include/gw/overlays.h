/* Overlays; see ovra/overlays.h. Colours are 0xRRGGBB. The forms without a group draw into the
 * unnamed one. */
#pragma once

#include "gw/drawing.h"
#include "gw/regions.h"
#include "ovra/overlays.h"

struct Array1D;

OVRA_BEGIN

OVRA_API void GW_OverlayLine(GW_GRImage_struct* image, const Point_struct* start,
                             const Point_struct* end, const uint32_t* colour,
                             GW_Error_struct* error);
OVRA_API void GW_OverlayLine2(GW_GRImage_struct* image, const Point_struct* start,
                              const Point_struct* end, const uint32_t* colour,
                              GW_Error_struct* error, GWHandle group);

/* `points` are Point_struct. */
OVRA_API void GW_OverlayLines(GW_GRImage_struct* image, GWHandle points, uint32_t polylineMode,
                              const uint32_t* colour, GW_Error_struct* error);
OVRA_API void GW_OverlayLines2(GW_GRImage_struct* image, GWHandle points, uint32_t polylineMode,
                               const uint32_t* colour, GW_Error_struct* error, GWHandle group);

/* Mode 0 is the outline, 1 fills and 2 highlights. */
OVRA_API void GW_OverlayRect(GW_GRImage_struct* image, const RectBounds* rect, uint32_t mode,
                             const uint32_t* colour, GW_Error_struct* error);
OVRA_API void GW_OverlayRect2(GW_GRImage_struct* image, const RectBounds* rect, uint32_t mode,
                              const uint32_t* colour, GW_Error_struct* error, GWHandle group);

OVRA_API void GW_OverlayOval(GW_GRImage_struct* image, const RectBounds* box, uint32_t mode,
                             const uint32_t* colour, GW_Error_struct* error);
OVRA_API void GW_OverlayOval2(GW_GRImage_struct* image, const RectBounds* box, uint32_t mode,
                              const uint32_t* colour, GW_Error_struct* error, GWHandle group);

OVRA_API void GW_OverlayArc(GW_GRImage_struct* image, const RectBounds* box, double startAngle,
                            double endAngle, uint32_t mode, const uint32_t* colour,
                            GW_Error_struct* error);
OVRA_API void GW_OverlayArc2(GW_GRImage_struct* image, const RectBounds* box, double startAngle,
                             double endAngle, uint32_t mode, const uint32_t* colour,
                             GW_Error_struct* error, GWHandle group);

/* The single point serves when the array is empty. */
OVRA_API void GW_OverlayPoints(GW_GRImage_struct* image, const Point_struct* point, GWHandle points,
                               const uint32_t* colour, GW_Error_struct* error);
OVRA_API void GW_OverlayPoints2(GW_GRImage_struct* image, const Point_struct* point,
                                GWHandle points, const uint32_t* colour, GW_Error_struct* error,
                                GWHandle group);

/* Contours beyond the colours take the last one, or that of the tools when there is none. `symbol`
 * is a table of int32_t as in PointSymbolBitmap_struct; an empty one makes a point one pixel. */
OVRA_API void GW_OverlayROI(GW_GRImage_struct* image, const GW_ROI* roi, GWHandle colours,
                            GWHandle symbol, GW_Error_struct* error);
OVRA_API void GW_OverlayROI2(GW_GRImage_struct* image, const GW_ROI* roi, GWHandle colours,
                             GWHandle symbol, GW_Error_struct* error, GWHandle group);

/* The background is painted only if its highest byte is 0. */
OVRA_API void GW_OverlayText(GW_GRImage_struct* image, const char* text, const Point_struct* origin,
                             const uint32_t* colour, const uint32_t* background,
                             const GW_Font* font, GW_Error_struct* error);
OVRA_API void GW_OverlayText2(GW_GRImage_struct* image, const char* text,
                              const Point_struct* origin, const uint32_t* colour,
                              const uint32_t* background, const GW_Font* font,
                              GW_Error_struct* error, GWHandle group);

/* `colours` is a table. */
OVRA_API void GW_OverlayBitmap(GW_GRImage_struct* image, const Point_struct* topLeft,
                               GWHandle colours, GW_Error_struct* error);
OVRA_API void GW_OverlayBitmap2(GW_GRImage_struct* image, const Point_struct* topLeft,
                                GWHandle colours, GW_Error_struct* error, GWHandle group);

/* With a width in pixels; these `points` are PointFloat. */
OVRA_API void GW_OverlayLine3(GW_GRImage_struct* image, const Point_struct* start,
                              const Point_struct* end, const uint32_t* colour,
                              GW_Error_struct* error, GWHandle group, int32_t style, int32_t width);
OVRA_API void PGWOLWW(GW_GRImage_struct* image, const Point_struct* start, const Point_struct* end,
                      const uint32_t* colour, int32_t width, GW_Error_struct* error);
OVRA_API void GW_OverlayLines3(GW_GRImage_struct* image, GWHandle points, uint32_t polylineMode,
                               const uint32_t* colour, GW_Error_struct* error, GWHandle group,
                               int32_t style, int32_t width);

/* From here on `groups` is an array of strings; an empty one, or none, stands for all groups. */
OVRA_API void GW_ClearImageOverlay(GW_GRImage_struct* image, GW_Error_struct* error);
OVRA_API void GW_ClearImageOverlay2(GW_GRImage_struct* image, GW_Error_struct* error,
                                    GWHandle groups);
/* For extensions: the list and each name are arrays of sdk/arrays.h. */
OVRA_API void GW_ClearImageOverlayCommon(GW_GRImage_struct* image, GW_Error_struct* error,
                                         struct Array1D* const* groups);

OVRA_API void GW_CopyImageOverlay(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                  GW_Error_struct* error);
OVRA_API void GW_CopyImageOverlay2(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                   GW_Error_struct* error, GWHandle groups);

/* The palette has entries of three bytes: red, green, blue. Names are compared byte for byte. */
OVRA_API void GW_MergeOverlay(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                              GWHandle palette, GW_Error_struct* error);
OVRA_API void GW_MergeOverlay2(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                               GWHandle palette, GW_Error_struct* error, GWHandle groups);
OVRA_API void GW_MergeOverlay2NG(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                 GWHandle palette, GW_Error_struct* error, GWHandle groups);

/* Keys above 3 count as 3. No key may come twice, and a property without one becomes 0. */
typedef struct GW_OverlayProperty {
  uint32_t key, value;
} GW_OverlayProperty;
OVRA_API void GW_SetOverlayProperties(GW_GRImage_struct* image, GWHandle groups,
                                      GWHandle properties, GW_Error_struct* error);
OVRA_API void GW_GetOverlayProperties(const GW_GRImage_struct* image, GWHandle group,
                                      GWHandle properties, GW_Error_struct* error);

typedef struct GW_OverlayColorInfo {
  GWHandle group;
  uint32_t colour, reserved;
} GW_OverlayColorInfo;
OVRA_API void GW_SetOverlayColor(GW_GRImage_struct* image, GWHandle colourInfos,
                                 GW_Error_struct* error);

OVRA_END
