/*
 * Serves the C functions that set and read windows, the tool window and the last input. A typical
 * function names its call number and checks, then passes a small lambda to Get, Set, GetTools or
 * SetTools, which lend it the window or the tools for reading or for changing. CCall runs the
 * lambda and turns what it throws into the returned result. The settings are shared by number
 * across calls, so a window can be set up before it shows an image. Functions that return a
 * pointer or handle give null or 0 when they have nothing to return.
 */
#include "frame/calls/export.h"
#include "frame/calls/roi_result.h"
#include "io/string_list.h"
#include "io/windows/window_arguments.h"
#include "platform/services/regions/rectangles.h"

using namespace zrlumwnd;

namespace {

// A check for the Steps of a call. Window numbers run from 0 to kWindowCount - 1, so the -1 that
// ovraCloseWindow takes for all windows does not pass here.
Step IsWindow(int32_t window) {
  return Require(window >= 0 && window < kWindowCount, kBadWindowNumber);
}

// The default argument is evaluated where Get is called, so `name` is the exported function's name
// and errors are reported under it. It has to be passed on to CCall by hand, or the name of this
// helper would be used.
int Get(uint32_t id, Steps steps, int32_t window, FunctionRef<void(const Window&)> body,
        const char* name = __builtin_FUNCTION()) {
  return CCall(
      id, steps, [&] { ReadWindow(window, body); }, name);
}

// Like Get, but the body may write. A body that throws before its assignment leaves that field as
// it was, which the setters below rely on for checked values.
int Set(uint32_t id, Steps steps, int32_t window, FunctionRef<void(Window&)> body,
        const char* name = __builtin_FUNCTION()) {
  return CCall(
      id, steps, [&] { ChangeWindow(window, body); }, name);
}

// The tool getters have a single output, so its null check is made here once. The body may then
// write through the pointer without looking again.
int GetTools(uint32_t id, const void* output, FunctionRef<void(const ToolWindow&)> body,
             const char* name = __builtin_FUNCTION()) {
  return CCall(
      id, {NotNull(output)}, [&] { ReadTools(body); }, name);
}

// Checks differ from setter to setter, so they are passed in, unlike in GetTools.
int SetTools(uint32_t id, Steps steps, FunctionRef<void(ToolWindow&)> body,
             const char* name = __builtin_FUNCTION()) {
  return CCall(
      id, steps, [&] { ChangeTools(body); }, name);
}

// Lets callers change part of the zoom. After factors 0.5 and 2 about (3, 4), a call with 0, 3 and
// (-1, -1) gives 0.5 and 3 about (3, 4).
void ChangeZoom(Window& window, float x, float y, Point_struct centre) {
  const Zoom old = ZoomOf(window);
  // Both coordinates must be -1 for the old centre to stay; (-1, 5) is taken as a centre. A NaN
  // factor does not equal 0, so it reaches SetZoom instead of being replaced by the old one.
  SetZoom(window, {x == 0 ? old.x : x, y == 0 ? old.y : y,
                   centre.x == -1 && centre.y == -1 ? old.centre : centre});
}

// WindowEventType_enum runs one below the codes.
int32_t EventTypeOf(EventCode code) { return int32_t(code) - 1; }

}  // namespace

// The last parameter has no effect. Position and size come from ovraMoveWindow and
// ovraSetWindowSize.
extern "C" int ovraDisplayImage(const GRImage_struct* image, int32_t window, int32_t) {
  return CCall(488, {}, [&] { WindDraw(image, window); });
}

// -1 closes all windows at once; other numbers go to WindClose as they are.
extern "C" int ovraCloseWindow(int32_t window) {
  return CCall(486, {}, [&] { window == -1 ? WindCloseAll() : WindClose(window); });
}

// Gives the number of an unused window, not a system handle. With just window 0 open it gives 1.
extern "C" int ovraGetWindowHandle(int32_t* window) {
  // Written before the checks, so that a call that fails leaves -1, which is no window's number.
  // SetIfGiven lets null pass here, and NotNull then reports it.
  SetIfGiven(window, -1);
  return CCall(487, {NotNull(window)}, [&] { *window = GetUnusedWindowNumber(); });
}

// The result of CCall is dropped, so a caller sees a failure only as handle 0, the same value that
// a closed window gives.
extern "C" uint64_t ovraGetSystemWindowHandle(int32_t window) {
  uint64_t handle = 0;
  CCall(544, {}, [&] { handle = GetWindowHandle(window); });
  return handle;
}

// Tells the caller whether the number is good and changes no window.
extern "C" int ovraSetupWindow(int32_t window, uint32_t) {
  return CCall(40109, {IsWindow(window)}, [] {});
}

// Policies 0 and 1 are accepted and have no further effect here.
extern "C" int ovraSetWindowThreadPolicy(uint32_t policy) {
  return CCall(16, {Require(policy <= 1, kBadThreadPolicy)}, [] {});
}

extern "C" int ovraSetWindowNonTearing(int32_t window, int32_t nonTearing) {
  return Set(574, {}, window, [&](Window& w) { w.nonTearing = nonTearing; });
}

extern "C" int ovraIsWindowNonTearing(int32_t window, int32_t* nonTearing) {
  return Get(575, {NotNull(nonTearing)}, window,
             [&](const Window& w) { *nonTearing = w.nonTearing; });
}

extern "C" int ovraShowWindow(int32_t window, int32_t visible) {
  return Set(40122, {}, window, [&](Window& w) { Show(w, visible); });
}

// The flag is the one that ovraShowWindow sets, and it can be read before the window has an image.
extern "C" int ovraIsWindowVisible(int32_t window, int32_t* visible) {
  return Get(40116, {IsWindow(window), NotNull(visible)}, window,
             [&](const Window& w) { *visible = w.frame.visible; });
}

// Raises are counted. Two calls in a row leave two different states, where a flag would look the
// same after the second.
extern "C" int ovraBringWindowToTop(int32_t window) {
  return Set(40108, {}, window, [](Window& w) { ++w.frame.raises; });
}

extern "C" int ovraMoveWindow(int32_t window, Point_struct position) {
  return Set(40117, {}, window, [&](Window& w) { w.frame.position = position; });
}

extern "C" int ovraGetWindowPos(int32_t window, Point_struct* position) {
  return Get(40111, {IsWindow(window), NotNull(position)}, window,
             [&](const Window& w) { *position = w.frame.position; });
}

extern "C" int ovraSetWindowSize(int32_t window, int32_t width, int32_t height) {
  return Set(40120, {}, window, [&](Window& w) { Resize(w, {width, height}); });
}

// Either output may be null, so a caller can ask for the width alone.
extern "C" int ovraGetWindowSize(int32_t window, int32_t* width, int32_t* height) {
  return Get(40113, {}, window, [&](const Window& w) {
    SetIfGiven(width, w.frame.size.width);
    SetIfGiven(height, w.frame.size.height);
  });
}

// The pointer is checked before the body runs, since a string cannot be assigned from null.
extern "C" int ovraSetWindowTitle(int32_t window, const char* title) {
  return Set(40121, {IsWindow(window), NotNull(title)}, window,
             [&](Window& w) { w.frame.title = title; });
}

// The text is a copy that the caller owns and has to dispose of. `title` holds it until release,
// and a failed call returns null. A window without a title gives an empty text, not null.
extern "C" char* ovraGetWindowTitle(int32_t window) {
  CallerResult<char> title;
  Get(40114, {}, window, [&](const Window& w) { title = TextForCaller(w.frame.title); });
  return title.release();
}

extern "C" int ovraShowScrollbars(int32_t window, int32_t visible) {
  return Set(40123, {}, window, [&](Window& w) { w.showScrollBars = visible; });
}

extern "C" int ovraAreScrollbarsVisible(int32_t window, int32_t* visible) {
  return Get(491, {IsWindow(window), NotNull(visible)}, window,
             [&](const Window& w) { *visible = w.showScrollBars; });
}

// Whole factors go through the same ChangeZoom as fractions, so 0 and (-1, -1) keep the old values
// here too.
extern "C" int ovraZoomWindow(int32_t window, int32_t xZoom, int32_t yZoom, Point_struct centre) {
  return Set(40124, {}, window,
             [&](Window& w) { ChangeZoom(w, float(xZoom), float(yZoom), centre); });
}

extern "C" int ovraZoomWindow2(int32_t window, float xZoom, float yZoom, Point_struct centre) {
  return Set(580, {}, window, [&](Window& w) { ChangeZoom(w, xZoom, yZoom, centre); });
}

// Factors lose their fraction: 2.9 reads as 2 and 0.5 as 0. Passed back to ovraZoomWindow, that 0
// keeps the 0.5. Use ovraGetWindowZoom2 for exact values.
extern "C" int ovraGetWindowZoom(int32_t window, int32_t* xZoom, int32_t* yZoom) {
  return Get(40115, {}, window, [&](const Window& w) {
    SetIfGiven(xZoom, Saturate<int32_t>(ZoomOf(w).x));
    SetIfGiven(yZoom, Saturate<int32_t>(ZoomOf(w).y));
  });
}

extern "C" int ovraGetWindowZoom2(int32_t window, float* xZoom, float* yZoom) {
  return Get(579, {}, window, [&](const Window& w) {
    SetIfGiven(xZoom, ZoomOf(w).x);
    SetIfGiven(yZoom, ZoomOf(w).y);
  });
}

extern "C" int ovraGetWindowCenterPos(int32_t window, Point_struct* centre) {
  return Get(40140, {IsWindow(window), NotNull(centre)}, window,
             [&](const Window& w) { *centre = ZoomOf(w).centre; });
}

// Starting to fit sets just the flag. Stopping passes the present zoom back through SetZoom, so
// the picture does not jump to an older factor.
extern "C" int ovraSetWindowZoomToFit(int32_t window, int32_t zoomToFit) {
  // Setting the zoom that is shown ends the fitting.
  return Set(40402, {}, window,
             [&](Window& w) { zoomToFit ? void(w.zoomToFit = true) : SetZoom(w, ZoomOf(w)); });
}

// The palette is built before it is assigned. If the type or the colours are refused, the window
// keeps its old one.
extern "C" int ovraSetWindowPalette(int32_t window, uint32_t type, const RGB_struct* colours,
                                    int32_t count) {
  return Set(40118, {}, window,
             [&](Window& w) { w.palette = PaletteOfType(type, colours, count); });
}

extern "C" int ovraSetWindowDisplayMapping(int32_t window, const DisplayMapping* mapping) {
  return Set(40200, {NotNull(mapping)}, window, [&](Window& w) { w.mapping = *mapping; });
}

extern "C" int ovraGetWindowDisplayMapping(int32_t window, DisplayMapping* mapping) {
  return Get(40199, {NotNull(mapping)}, window, [&](const Window& w) { *mapping = w.mapping; });
}

// Both colours are dereferenced in the body and so must be given. The fill style is stored as the
// C number; GW_WindBackground translates it for the host.
extern "C" int ovraSetWindowBackground(int32_t window, uint32_t fillStyle, uint32_t hatchStyle,
                                       const RGB_struct* fill, const RGB_struct* background) {
  return Set(573, {IsWindow(window), NotNull(fill, background)}, window, [&](Window& w) {
    std::tie(w.fillStyle, w.hatchStyle, w.fillColour, w.backgroundColour) =
        std::tie(fillStyle, hatchStyle, *fill, *background);
  });
}

extern "C" int ovraGetWindowBackground(int32_t window, uint32_t* fillStyle, uint32_t* hatchStyle,
                                       RGB_struct* fill, RGB_struct* background) {
  return Get(576, {}, window, [&](const Window& w) {
    SetIfGiven(fillStyle, w.fillStyle);
    SetIfGiven(hatchStyle, w.hatchStyle);
    SetIfGiven(fill, w.fillColour);
    SetIfGiven(background, w.backgroundColour);
  });
}

// The lambda returns the outcome of the creation, which goes to CCall. The caller gets the overlay
// alone, and null if none was made. It belongs to the caller, also while a window shows it.
extern "C" void* ovraCreateOverlayFromROI(const ROI_struct* roi) {
  WindowOverlay* overlay = nullptr;
  CCall(538, {}, [&] { return CreateOverlayFromROI(roi, &overlay); });
  return overlay;
}

extern "C" void* ovraCreateOverlayFromMetafile(const void* metafile) {
  WindowOverlay* overlay = nullptr;
  CCall(537, {}, [&] { return CreateOverlayFromMetafile(metafile, &overlay); });
  return overlay;
}

// Null takes the overlay off the window. The window keeps the pointer and no copy, so disposing of
// the overlay also ends its showing.
extern "C" int ovraSetWindowOverlay(int32_t window, const void* overlay) {
  return Set(536, {}, window, [&](Window& w) {
    // A void pointer carries no type, so its dispose function has to prove that it is an overlay.
    // This must come before the cast.
    ThrowUnless(!overlay || FindDisposeProc(overlay) == DisposeOverlay, kNullPointer);
    w.overlay = static_cast<const WindowOverlay*>(overlay);
  });
}

extern "C" int ovraSetWindowROI(int32_t window, const ROI_struct* roi) {
  return Set(40119, {}, window, [&](Window& w) { SetRegion(w, roi); });
}

// Hands out a region of the caller's own, to be disposed of by the caller. Null means that the
// call failed; a window without contours gives a region with a contour count of 0.
extern "C" ROI_struct* ovraGetWindowROI(int32_t window) {
  CallerResult<ROI_struct> roi;
  Get(40112, {}, window, [&](const Window& w) { roi = HandToCaller(RegionOf(w)); });
  return roi.release();
}

extern "C" int ovraSetWindowMaxContourCount(int32_t window, uint32_t count) {
  return Set(40286, {}, window, [&](Window& w) { w.maxContourCount = count; });
}

// Sets the grid of one window, while the host's GW_WindGrid sets it for all of them.
extern "C" int ovraSetWindowGrid(int32_t window, int32_t xResolution, int32_t yResolution) {
  return Set(545, {}, window, [&](Window& w) { w.grid = {xResolution, yResolution}; });
}

extern "C" int ovraGetWindowGrid(int32_t window, int32_t* xResolution, int32_t* yResolution) {
  return Get(546, {}, window, [&](const Window& w) {
    SetIfGiven(xResolution, w.grid.x);
    SetIfGiven(yResolution, w.grid.y);
  });
}

// The tool is checked before the assignment, so a bad one leaves the current tool selected.
extern "C" int ovraSetCurrentTool(uint32_t tool) {
  return SetTools(535, {}, [&](ToolWindow& t) { t.tool = CheckedTool(tool); });
}

extern "C" int ovraGetCurrentTool(uint32_t* tool) {
  return GetTools(534, tool, [&](const ToolWindow& t) { *tool = t.tool; });
}

extern "C" int ovraSetToolColor(const RGB_struct* colour) {
  return SetTools(547, {NotNull(colour)},
                  [&](ToolWindow& t) { t.colour = ColourOf(PaletteEntryOf(*colour)); });
}

extern "C" int ovraSetToolContextSensitivity(int32_t sensitive) {
  return SetTools(40198, {}, [&](ToolWindow& t) { t.contextSensitive = sensitive; });
}

extern "C" int ovraAreToolsContextSensitive(int32_t* sensitive) {
  return GetTools(40142, sensitive, [&](const ToolWindow& t) { *sensitive = t.contextSensitive; });
}

// The two numbers in front are ignored. Null options bring back the default tools.
extern "C" int ovraSetupToolWindow(int32_t, int32_t, const ToolWindowOptions* options) {
  return SetTools(533, {}, [&](ToolWindow& t) { t.tools = ToolsOf(options); });
}

extern "C" int ovraShowToolWindow(int32_t visible) {
  return SetTools(531, {}, [&](ToolWindow& t) { Show(t, visible); });
}

extern "C" int ovraIsToolWindowVisible(int32_t* visible) {
  return GetTools(532, visible, [&](const ToolWindow& t) { *visible = t.frame.visible; });
}

extern "C" int ovraCloseToolWindow() {
  return CCall(528, {}, [] { WindToolsClose(); });
}

extern "C" int ovraMoveToolWindow(Point_struct position) {
  return SetTools(529, {}, [&](ToolWindow& t) { t.frame.position = position; });
}

extern "C" int ovraGetToolWindowPos(Point_struct* position) {
  return GetTools(530, position, [&](const ToolWindow& t) { *position = t.frame.position; });
}

extern "C" uint64_t ovraGetToolWindowHandle() {
  uint64_t handle = 0;
  CCall(617, {}, [&] { handle = WindToolsGetHandle(); });
  return handle;
}

// Each output may be null.
extern "C" int ovraGetLastEvent(uint32_t* tool, int32_t* window, int32_t* type, Rect_struct* rect) {
  return CCall(524, {}, [&] {
    // One copy serves all four outputs, so they describe the same event even if another comes in
    // meanwhile.
    const WindowEvent event = GetLastInput().event;
    SetIfGiven(tool, event.tool);
    SetIfGiven(window, event.window);
    SetIfGiven(type, EventTypeOf(event.code));
    SetIfGiven(rect, RectOf(event.bounds));
  });
}

extern "C" int ovraGetLastKey(uint8_t* key, int32_t* window, uint32_t* modifiers) {
  return CCall(526, {}, [&] {
    // The key, its window and the modifiers come from one copy, too, and so belong together.
    const LastInput last = GetLastInput();
    SetIfGiven(key, last.key);
    SetIfGiven(window, last.keyWindow);
    SetIfGiven(modifiers, last.modifiers);
  });
}

extern "C" int ovraGetMousePos(Point_struct* position, int32_t* window) {
  return CCall(527, {}, [&] {
    const LastInput last = GetLastInput();
    SetIfGiven(position, last.mouse);
    SetIfGiven(window, last.mouseWindow);
  });
}

// A null callback takes the present one away. `value` is handed back as given, so what it points
// to must live as long as events may come.
extern "C" int ovraSetEventCallback(WindowEventCallback callback, void* value) {
  // Copies the callback and the value, because it is used after this call has returned. Events
  // reach the caller with C's type number and with a width and height in place of the far edges.
  const auto forward = [=](const WindowEvent& event) {
    callback(EventTypeOf(event.code), event.window, event.tool, RectOf(event.bounds), value);
  };
  return CCall(525, {}, [&] { SetEventCallback(callback ? EventCallback(forward) : nullptr); });
}
