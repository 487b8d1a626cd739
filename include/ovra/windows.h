/* Sixteen windows, numbered from 0, in which images are shown and the user draws regions.
 *
 * They stand on the X display that DISPLAY names, if the module libgwwnd64.so lies beside the
 * library and the display has 24 bits a pixel. Otherwise they live in memory, and all calls work
 * alike; a connection is tried whenever a window opens, and losing it harms nothing. One thread of
 * the library runs the screen; the caller needs no event loop.
 *
 * Position and size are those of the picture, without frame or title; a side is at most 8192.
 * Unless it is zoomed to fit, column x of the image begins at width / 2 + (x - centre) * zoom. It
 * is never smoothed. Overlays are enlarged with the image. Settings may be made before the first
 * image, and last until the window is closed. Outputs may be NULL unless a function has only one.
 */
#pragma once

#include "ovra/palettes.h"
#include "ovra/regions.h"

OVRA_BEGIN

/* Shows a copy of the image and its overlay, and never waits for the screen. The first image opens
 * the window, at its own size unless one was set. An image of a new size is centred. */
OVRA_API int ovraDisplayImage(const GRImage_struct* image, int32_t window, int32_t reserved);
/* -1 closes all. */
OVRA_API int ovraCloseWindow(int32_t window);
/* The lowest number that is not in use; -1, and a failure, when all are. */
OVRA_API int ovraGetWindowHandle(int32_t* window);
/* The X window; in memory some other number. 0 for a window that is not in use. */
OVRA_API uint64_t ovraGetSystemWindowHandle(int32_t window);

/* These are checked but have no effect; the policy is 0 or 1. */
OVRA_API int ovraSetupWindow(int32_t window, uint32_t configuration);
OVRA_API int ovraSetWindowThreadPolicy(uint32_t policy);
/* Kept and told; it has no effect. */
OVRA_API int ovraSetWindowNonTearing(int32_t window, int32_t nonTearing);
OVRA_API int ovraIsWindowNonTearing(int32_t window, int32_t* nonTearing);

OVRA_API int ovraShowWindow(int32_t window, int32_t visible);
OVRA_API int ovraIsWindowVisible(int32_t window, int32_t* visible);
OVRA_API int ovraBringWindowToTop(int32_t window);
OVRA_API int ovraMoveWindow(int32_t window, Point_struct position);
OVRA_API int ovraGetWindowPos(int32_t window, Point_struct* position);
OVRA_API int ovraSetWindowSize(int32_t window, int32_t width, int32_t height);
OVRA_API int ovraGetWindowSize(int32_t window, int32_t* width, int32_t* height);
OVRA_API int ovraSetWindowTitle(int32_t window, const char* title);
/* Release it with ovraDispose. */
OVRA_API char* ovraGetWindowTitle(int32_t window);

/* The bars lie over the picture's edges while part of the image is out of view. The wheel scrolls
 * without them too, sideways with Shift. */
OVRA_API int ovraShowScrollbars(int32_t window, int32_t visible);
OVRA_API int ovraAreScrollbarsVisible(int32_t window, int32_t* visible);

/* Factors are finite and positive; 0 keeps one, and (-1, -1) keeps the centre. This ends zooming to
 * fit. The first getter truncates, so a reduced view reads as 0. */
OVRA_API int ovraZoomWindow(int32_t window, int32_t xZoom, int32_t yZoom, Point_struct centre);
OVRA_API int ovraZoomWindow2(int32_t window, float xZoom, float yZoom, Point_struct centre);
OVRA_API int ovraGetWindowZoom(int32_t window, int32_t* xZoom, int32_t* yZoom);
OVRA_API int ovraGetWindowZoom2(int32_t window, float* xZoom, float* yZoom);
OVRA_API int ovraGetWindowCenterPos(int32_t window, Point_struct* centre);
/* While it is on, the whole image is shown as large as it fits. */
OVRA_API int ovraSetWindowZoomToFit(int32_t window, int32_t zoomToFit);

/* For all grey images. The colours are read only for OVRA_PALETTE_CALLERS. */
OVRA_API int ovraSetWindowPalette(int32_t window, uint32_t type, const RGB_struct* colours,
                                  int32_t count);

/* How the values of I16, U16, float, complex and RGB-U64 images become the 256 levels. */
typedef enum MappingMode_enum {
  OVRA_MAPPING_AUTOMATIC = 0, /* as ovraMergeOverlay does; any unknown mode too */
  OVRA_MAPPING_RANGE = 1,
  OVRA_MAPPING_SHIFT = 2
} MappingMode_enum;
typedef struct DisplayMapping {
  uint32_t mode;
  float low, high; /* the pixel values that become black and white */
  uint32_t shift;  /* bits, to the right */
} DisplayMapping;
OVRA_API int ovraSetWindowDisplayMapping(int32_t window, const DisplayMapping* mapping);
OVRA_API int ovraGetWindowDisplayMapping(int32_t window, DisplayMapping* mapping);

/* What surrounds the image, at first solid black: the fill colour, lines of it on the background
 * colour, or the latter alone. Hatches 0 to 5 run across, down, falling, rising, both upright ways
 * and both slanted ways. */
typedef enum FillStyle_enum {
  OVRA_FILL_SOLID = 0,
  OVRA_FILL_HATCHED = 2,
  OVRA_FILL_NONE = 3
} FillStyle_enum;
OVRA_API int ovraSetWindowBackground(int32_t window, uint32_t fillStyle, uint32_t hatchStyle,
                                     const RGB_struct* fill, const RGB_struct* background);
OVRA_API int ovraGetWindowBackground(int32_t window, uint32_t* fillStyle, uint32_t* hatchStyle,
                                     RGB_struct* fill, RGB_struct* background);

/* Marks that stay with a window whatever image it shows. The region is copied; a metafile shows
 * nothing. ovraDispose releases an overlay and takes it off all windows, as NULL does off one. */
OVRA_API void* ovraCreateOverlayFromROI(const ROI_struct* roi);
OVRA_API void* ovraCreateOverlayFromMetafile(const void* metafile);
OVRA_API int ovraSetWindowOverlay(int32_t window, const void* overlay);

/* The region that the user draws. Both ways it is copied; release the result with ovraDispose. NULL
 * erases it. */
OVRA_API int ovraSetWindowROI(int32_t window, const ROI_struct* roi);
OVRA_API ROI_struct* ovraGetWindowROI(int32_t window);
/* How many contours the user may draw; at first there is no limit. */
OVRA_API int ovraSetWindowMaxContourCount(int32_t window, uint32_t count);
/* Drawn points snap to multiples of these; 1 at first. */
OVRA_API int ovraSetWindowGrid(int32_t window, int32_t xResolution, int32_t yResolution);
OVRA_API int ovraGetWindowGrid(int32_t window, int32_t* xResolution, int32_t* yResolution);

/* One tool serves all windows: the ContourKind_enum that it draws, or 0, at first, for none.
 *
 * A drag with the left button draws a contour and includes both end pixels. An annulus is dragged
 * from its centre, and its inner circle can be dragged afterwards; a rotated rectangle is turned by
 * a drag at a corner. Polygons and polylines take a click for each corner and end with a second
 * click on the last one, or with the right button. A new contour replaces the region unless Control
 * is held at its start. Escape drops it. */
OVRA_API int ovraSetCurrentTool(uint32_t tool);
OVRA_API int ovraGetCurrentTool(uint32_t* tool);
/* Of the contours that are drawn from now on; green at first. */
OVRA_API int ovraSetToolColor(const RGB_struct* colour);
/* Kept and told; it has no effect. */
OVRA_API int ovraSetToolContextSensitivity(int32_t sensitive);
OVRA_API int ovraAreToolsContextSensitive(int32_t* sensitive);

/* The tool window is a row of buttons: for these tools or, with NULL options, for all. */
typedef struct ToolWindowOptions {
  uint32_t count;
  const uint32_t* tools;
} ToolWindowOptions;
OVRA_API int ovraSetupToolWindow(int32_t reserved1, int32_t reserved2,
                                 const ToolWindowOptions* options);
OVRA_API int ovraShowToolWindow(int32_t visible);
OVRA_API int ovraIsToolWindowVisible(int32_t* visible);
OVRA_API int ovraCloseToolWindow(void);
OVRA_API int ovraMoveToolWindow(Point_struct position);
OVRA_API int ovraGetToolWindowPos(Point_struct* position);
OVRA_API uint64_t ovraGetToolWindowHandle(void);

/* The rectangle is in image pixels, and is the pixel under the mouse unless something else is said.
 */
typedef enum WindowEventType_enum {
  OVRA_EVENT_NONE = -1,
  OVRA_EVENT_CLICK = 2,
  OVRA_EVENT_CONTOUR_DRAWN = 3, /* its bounds */
  OVRA_EVENT_KEY = 4,
  OVRA_EVENT_SCROLLED = 5, /* the new centre */
  OVRA_EVENT_PLACED = 6,   /* moved or resized by the user: the new place on the screen */
  OVRA_EVENT_CLOSED = 7    /* by the user; all 0 */
} WindowEventType_enum;

/* Reading an event does not clear it. Mind the order: the tool comes before the window here. */
OVRA_API int ovraGetLastEvent(uint32_t* tool, int32_t* window, int32_t* type, Rect_struct* rect);
/* Latin-1, with 13 for Enter and 27 for Escape. Modifiers: 1 Shift, 2 Control, 4 Alt, 8 Caps Lock.
 * Before the first key: 0xFF, -1 and 0. */
OVRA_API int ovraGetLastKey(uint8_t* key, int32_t* window, uint32_t* modifiers);
/* Where the mouse was last seen, in image pixels; all -1 at first. */
OVRA_API int ovraGetMousePos(Point_struct* position, int32_t* window);

/* The callback runs on the library's thread, which gets no signals, and may call any function; the
 * windows stand still until it returns. NULL removes it, but a call that is under way goes on. */
typedef void (*WindowEventCallback)(int32_t type, int32_t window, uint32_t tool, Rect_struct rect,
                                    void* value);
OVRA_API int ovraSetEventCallback(WindowEventCallback callback, void* value);

OVRA_END
