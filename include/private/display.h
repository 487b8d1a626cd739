/* The image display that private tools embed in their own windows. These functions are known by
 * number alone. Each returns 0 or an error code and records nothing; what is not a live display is
 * OVRA_ERR_NullPointer. No screen is behind a display: it keeps what it is told. */
#pragma once

#include "ovra/windows.h"

struct Array1D;

typedef struct Display_struct Display_struct;

typedef struct DisplaySize {
  int32_t width, height;
} DisplaySize;

OVRA_BEGIN

/* Makes a display inside a window of the system (13); ovraDispose releases it. 14 moves it. */
OVRA_API int32_t Ord_13(uint64_t parent, Display_struct** display);
OVRA_API int32_t Ord_14(Display_struct* display, uint64_t parent);

/* Shows a copy of the image and centres the view on it; NULL shows none. */
OVRA_API int32_t Ord_12(Display_struct* display, const GRImage_struct* image);

/* The coordinates that are shown for the image's top left pixel. */
OVRA_API int32_t Ord_25(Display_struct* display, Point_struct origin);

/* Set (72) and get (77) the pixel in the middle of the view. */
OVRA_API int32_t Ord_72(Display_struct* display, const Point_struct* centre);
OVRA_API int32_t Ord_77(Display_struct* display, Point_struct* centre);

/* Factors of 1 are the image's own size. This ends zooming to fit. */
OVRA_API int32_t Ord_362(Display_struct* display, float xFactor, float yFactor,
                         Point_struct centre);

/* Types 0 to 4 are built in; 5 takes up to 256 entries of red, green and blue bytes. */
OVRA_API int32_t Ord_63(Display_struct* display, uint32_t type, const struct Array1D* entries);

/* Set (222) and get (223) how deep pixels become grey levels. */
OVRA_API int32_t Ord_222(Display_struct* display, const DisplayMapping* mapping);
OVRA_API int32_t Ord_223(Display_struct* display, DisplayMapping* mapping);

/* What surrounds the image. */
OVRA_API int32_t Ord_335(Display_struct* display, uint32_t fillStyle, uint32_t hatchStyle,
                         const RGB_struct* fill, const RGB_struct* background);

/* Switches, all off at first. */
OVRA_API int32_t Ord_16(Display_struct* display, uint32_t on);  /* show coordinates */
OVRA_API int32_t Ord_17(Display_struct* display, uint32_t on);  /* show the pixel's colour */
OVRA_API int32_t Ord_19(Display_struct* display, uint32_t on);  /* show indicators */
OVRA_API int32_t Ord_66(Display_struct* display, uint32_t on);  /* show scroll bars */
OVRA_API int32_t Ord_287(Display_struct* display, uint32_t on); /* show the toolbar */
OVRA_API int32_t Ord_71(Display_struct* display, uint32_t on);  /* drawing replaces elements */
OVRA_API int32_t Ord_232(Display_struct* display, uint32_t on); /* context-sensitive tools */
OVRA_API int32_t Ord_309(Display_struct* display, uint32_t on); /* no tearing */
OVRA_API int32_t Ord_356(Display_struct* display, uint32_t on); /* zoom to fit */

/* Set (11) and get (361) the tool: the ContourKind_enum that it draws, or 0. */
OVRA_API int32_t Ord_11(Display_struct* display, uint32_t tool);
OVRA_API int32_t Ord_361(Display_struct* display, uint32_t* tool);

/* The tools on offer, as uint32_t. */
OVRA_API int32_t Ord_288(Display_struct* display, const struct Array1D* tools);

/* The least size of the tools' panel in pixels, also (326) for a given width. */
OVRA_API int32_t Ord_15(Display_struct* display, DisplaySize* size);
OVRA_API int32_t Ord_326(Display_struct* display, int32_t width, DisplaySize* size);

/* Its place, and the colours of its background (20) and text (21). */
OVRA_API int32_t Ord_18(Display_struct* display, int32_t height, int32_t offset);
OVRA_API int32_t Ord_20(Display_struct* display, const RGB_struct* colour);
OVRA_API int32_t Ord_21(Display_struct* display, const RGB_struct* colour);

/* Elements are copies of contours, numbered from 1; an unknown number is OVRA_ERR_BadRegion. Add
 * (33), replace (32), delete (43) and colour (44) one, or get a copy (34) that Ord_36 frees. */
OVRA_API int32_t Ord_33(Display_struct* display, const ROIContour_struct* contour, uint32_t* id);
OVRA_API int32_t Ord_32(Display_struct* display, uint32_t id, const ROIContour_struct* contour);
OVRA_API int32_t Ord_43(Display_struct* display, uint32_t id);
OVRA_API int32_t Ord_44(Display_struct* display, uint32_t id, const RGB_struct* colour);
OVRA_API int32_t Ord_34(Display_struct* display, uint32_t id, ROIContour_struct** contour);

/* Replaces all elements by the region's contours, numbered from 1 again; NULL leaves none. */
OVRA_API int32_t Ord_358(Display_struct* display, const ROI_struct* roi);

/* Set (302) and get (360) how many elements the user may draw. */
OVRA_API int32_t Ord_302(Display_struct* display, uint32_t count);
OVRA_API int32_t Ord_360(Display_struct* display, uint32_t* count);

/* Writes the 256 red, green and blue bytes of a built-in palette, 0 to 4. */
OVRA_API int32_t Ord_64(uint32_t type, uint8_t entries[256][3]);

OVRA_END
