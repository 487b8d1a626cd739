/*
 * Serves the same windows to the host environment, whose functions mostly set and read through one
 * set of arguments: `set` chooses the direction. Visit picks a changing or a reading access to the
 * window by that flag, and Transfer then moves a value the matching way. TransferZoom does both
 * for the zoom functions, which differ in how they pass and round the factors. GWCall reports what
 * is thrown in the error record. Because the state is shared with the C functions, values set on
 * one side are read on the other.
 */
#include <bit>

#include "frame/calls/export.h"
#include "gw/windows.h"
#include "io/regions/roi_colour.h"
#include "io/windows/window_arguments.h"
#include "platform/kernels/numbers.h"

using namespace zrlumwnd;

namespace {

// The C numbers of the environment's fill styles.
constexpr uint32_t kFillStyles[] = {OVRA_FILL_NONE, OVRA_FILL_SOLID, OVRA_FILL_HATCHED};

// Lets `body` run on the window; only a call that sets has it shown anew.
void Visit(int32_t window, bool set, FunctionRef<void(Window&)> body) {
  // ChangeWindow is kept for calls that set, so that a mere read does not draw.
  if (set) return ChangeWindow(window, body);
  // The cast lets one body serve both directions. In return, a body must not write to the window
  // unless `set` is true.
  ReadWindow(window, [&](const Window& w) { body(const_cast<Window&>(w)); });
}

template <class Field, class Record>
void Transfer(Field& field, Record* record, bool set) {
  // Both directions go through the record, so null is refused before the field is touched.
  ThrowUnless(record, kNullPointer);
  if (set) {
    field = *record;
  } else {
    *record = field;
  }
}

// `x` and `y` may be one variable, which then tells the factor of x.
void TransferZoom(int32_t window, float& x, float& y, Point_struct* centre, uint32_t& toFit,
                  bool set) {
  // The centre is needed even when the window is to fit, since this check comes first. After a
  // set, the arguments stay as the caller gave them.
  Visit(window, set, [&](Window& w) {
    ThrowUnless(centre, kNullPointer);
    // Fitting wins over the factors passed with it, which are then not looked at.
    if (set && toFit) {
      w.zoomToFit = true;
      return;
    }
    // The values go on as given. The replacing of 0 and (-1, -1) by old values belongs to
    // ChangeZoom in the C functions.
    if (set) return SetZoom(w, {x, y, *centre});
    const Zoom zoom = ZoomOf(w);
    // y is written first, so that x overwrites it when both are one variable. With factors 2.9 and
    // 2.4 the variable ends as 2.9; the other order would leave 2.4.
    y = zoom.y;
    x = zoom.x;
    *centre = zoom.centre;
    toFit = w.zoomToFit;
  });
}

}  // namespace

extern "C" void GW_WindDraw(const GW_GRImage_struct* image, int32_t window, const void*,
                            GWHandle palette, uint32_t, GW_Error_struct* error) {
  GWCall(205, error, {Read(image)}, [&](auto* shown) {
    // The palette arrives together with the image, where C has ovraSetWindowPalette as a call of
    // its own. It lives until this body ends.
    const FullPalette colours = CallersPalette(HostElements<const PaletteEntry_struct>(palette));
    WindDraw(shown, window, &colours);
  });
}

extern "C" void GW_WindClose(int32_t window, uint32_t all, GW_Error_struct* error) {
  // With `all` set, the window number is not looked at.
  GWCall(250, error, {}, [&] { all ? WindCloseAll() : WindClose(window); });
}

extern "C" void GW_GetWindowHandle_v2(int32_t window, uint64_t* handle, GW_Error_struct* error) {
  GWCall(40033, error, {NotNull(handle)}, [&] { *handle = GetWindowHandle(window); });
}

extern "C" void GW_WindSetup(int32_t window, int32_t, int32_t, int32_t, int32_t,
                             GW_Error_struct* error) {
  // The body is empty, so nothing changes; an error can come only from reaching the window.
  GWCall(246, error, {}, [&] { ReadWindow(window, [](const Window&) {}); });
}

extern "C" void GW_WindSetup_v2(int32_t window, int32_t, int32_t, int32_t, int32_t, int32_t,
                                GW_Error_struct* error) {
  GWCall(246, error, {}, [&] { ReadWindow(window, [](const Window&) {}); });
}

extern "C" void GW_WindShow(int32_t window, uint32_t set, uint32_t visible, uint32_t top,
                            uint32_t* visibleOut, uint32_t* topOut, GW_Error_struct* error) {
  GWCall(245, error, {}, [&] {
    Visit(window, set, [&](Window& w) {
      if (set) {
        Show(w, visible);
        // Adds 1 or 0. Other nonzero values of `top` must not count as several raises.
        w.frame.raises += top != 0;
      }
      SetIfGiven(visibleOut, w.frame.visible);
      // Tells whether this very call raised the window. A read gives 0, since being on top is not
      // kept as a state.
      SetIfGiven(topOut, set && top);
    });
  });
}

extern "C" void GW_WindMove(int32_t window, Point_struct* position, uint32_t set,
                            GW_Error_struct* error) {
  GWCall(247, error, {}, [&] {
    Visit(window, set, [&](Window& w) { Transfer(w.frame.position, position, set); });
  });
}

extern "C" void GW_WindSize(int32_t window, int32_t size[2], uint32_t* scrollBars, uint32_t set,
                            GW_Error_struct* error) {
  GWCall(244, error, {NotNull(size, scrollBars)}, [&] {
    Visit(window, set, [&](Window& w) {
      // Resizing comes before the two lines that write `size`, so after a set the caller gets back
      // the size that the window now has.
      if (set) Resize(w, {size[0], size[1]});
      size[0] = w.frame.size.width;
      size[1] = w.frame.size.height;
      Transfer(w.showScrollBars, scrollBars, set);
    });
  });
}

extern "C" void GW_WindXYZoom(int32_t window, int32_t zoom[2], Point_struct* centre, uint32_t set,
                              GW_Error_struct* error) {
  GWCall(238, error, {NotNull(zoom)}, [&] {
    float x = float(zoom[0]), y = float(zoom[1]);
    // Stays 0, so a set uses the given factors and does not start fitting.
    uint32_t toFit = 0;
    TransferZoom(window, x, y, centre, toFit, set);
    // Adding a half rounds to the nearest number: 2.9 gives 3 and 2.4 gives 2. GW_WindZoom cuts
    // the fraction off instead and gives 2 for 2.9.
    zoom[0] = Saturate<int32_t>(x + 0.5);
    zoom[1] = Saturate<int32_t>(y + 0.5);
  });
}

extern "C" void GW_WindZoom(int32_t window, int32_t* zoom, Point_struct* centre, uint32_t set,
                            GW_Error_struct* error) {
  GWCall(208, error, {NotNull(zoom)}, [&] {
    float factor = float(*zoom);
    uint32_t toFit = 0;
    // One variable stands for both factors: a set gives x and y the same value, and a read tells
    // that of x.
    TransferZoom(window, factor, factor, centre, toFit, set);
    *zoom = Saturate<int32_t>(factor);
  });
}

extern "C" void GW_WindZoom3(int32_t window, float* zoom, Point_struct* centre, uint32_t* zoomToFit,
                             uint32_t set, GW_Error_struct* error) {
  // Passes the caller's own flag on, so this function can start fitting and can also tell whether
  // the window fits.
  GWCall(208, error, {NotNull(zoom, zoomToFit)},
         [&] { TransferZoom(window, *zoom, *zoom, centre, *zoomToFit, set); });
}

extern "C" void GW_WindZoom2(int32_t window, float* zoom, Point_struct* centre, uint32_t set,
                             GW_Error_struct* error) {
  GWCall(208, error, {NotNull(zoom)}, [&] {
    uint32_t toFit = 0;
    TransferZoom(window, *zoom, *zoom, centre, toFit, set);
  });
}

extern "C" void GW_WindGrid(Point_struct* grid, uint32_t set, GW_Error_struct* error) {
  GWCall(237, error, {}, [&] {
    // There is no window number among the arguments. A set therefore runs over all windows, and a
    // read takes window 0 for the others. A null grid fails at the first window, before one is
    // changed.
    for (int window = 0; window < (set ? kWindowCount : 1); ++window)
      Visit(window, set, [&](Window& w) { Transfer(w.grid, grid, set); });
  });
}

extern "C" void GW_WindBackground(int32_t window, uint32_t set, uint32_t* fillStyle,
                                  uint32_t* hatchStyle, RGB_struct* fill, RGB_struct* background,
                                  GW_Error_struct* error) {
  GWCall(514, error, {NotNull(fillStyle, hatchStyle, fill, background)}, [&] {
    // The host's style is an index into kFillStyles and must be checked before it is used as one.
    // On a read the incoming value is mere leftover, so it is not checked.
    ThrowUnless(!set || *fillStyle < std::size(kFillStyles), kBadFillStyle);
    Visit(window, set, [&](Window& w) {
      if (set) w.fillStyle = kFillStyles[*fillStyle];
      Transfer(w.hatchStyle, hatchStyle, set);
      Transfer(w.fillColour, fill, set);
      Transfer(w.backgroundColour, background, set);
      // Turns the C number back into its index. A style that C stored and the table lacks has no
      // index, and the call then fails after the other three values have been written.
      const uint32_t* style = std::ranges::find(kFillStyles, w.fillStyle);
      ThrowUnless(style != std::end(kFillStyles), kBadFillStyle);
      *fillStyle = uint32_t(style - kFillStyles);
    });
  });
}

extern "C" void GW_WindDisplayMapping(int32_t window, uint32_t set, DisplayMapping* mapping,
                                      GW_Error_struct* error) {
  GWCall(40169, error, {},
         [&] { Visit(window, set, [&](Window& w) { Transfer(w.mapping, mapping, set); }); });
}

extern "C" void GW_WindNonTearing(int32_t window, uint32_t set, uint32_t* nonTearing,
                                  GW_Error_struct* error) {
  GWCall(40232, error, {},
         [&] { Visit(window, set, [&](Window& w) { Transfer(w.nonTearing, nonTearing, set); }); });
}

extern "C" void GW_WindGetROI(int32_t window, GW_ROI* roi, GW_Error_struct* error) {
  GWCall(263, error, {}, [&] {
    // The conversion returns its error, which has to be thrown to reach the host's error record.
    ReadWindow(window, [&](const Window& w) { ThrowIfError(ConvertToGWROI(RegionOf(w), roi)); });
  });
}

extern "C" void GW_WindSetROI(int32_t window, const GW_ROI* roi, GW_Error_struct* error) {
  GWCall(264, error, {}, [&] {
    // The region is a temporary of this call, so SetRegion cannot just keep its pointer.
    const AutoROI region = AutoROI::OrEmpty(roi);
    // Regions from the host take on the tool colour before the window gets them.
    SetROIColour(region, ToolColour());
    ChangeWindow(window, [&](Window& w) { SetRegion(w, region); });
  });
}

extern "C" void GW_WindEraseROI(int32_t window, GW_Error_struct* error) {
  // A null region clears the window, which then reads as having no contours.
  GWCall(248, error, {}, [&] { ChangeWindow(window, [](Window& w) { SetRegion(w, nullptr); }); });
}

extern "C" void GW_WindROIColor(const uint8_t colour[3], GW_Error_struct* error) {
  GWCall(209, error, {NotNull(colour)}, [&] {
    ChangeTools([&](ToolWindow& t) { t.colour = ColourOf({colour[0], colour[1], colour[2]}); });
  });
}

extern "C" void GW_WindToolsSetup(int32_t, GWHandle tools, int32_t, GW_Error_struct* error) {
  GWCall(240, error, {}, [&] {
    const auto given = HostElements<const uint32_t>(tools);
    // An empty list means the default tools, as null options do in C. A bad tool throws before the
    // assignment, and the old list stays.
    ChangeTools(
        [&](ToolWindow& t) { t.tools = given.empty() ? DefaultTools() : CheckedTools(given); });
  });
}

extern "C" void GW_WindToolsShow(uint32_t visible, uint32_t set, uint32_t* visibleOut,
                                 GW_Error_struct* error) {
  GWCall(239, error, {}, [&] {
    ChangeTools([&](ToolWindow& t) {
      // The visibility is reported after the change, so a set gets its own value back.
      if (set) Show(t, visible);
      SetIfGiven(visibleOut, t.frame.visible);
    });
  });
}

extern "C" void GW_WindToolsClose(GW_Error_struct* error) {
  GWCall(243, error, {}, [] { WindToolsClose(); });
}

extern "C" void GW_WindToolsMove(Point_struct* position, uint32_t set, GW_Error_struct* error) {
  GWCall(242, error, {},
         [&] { ChangeTools([&](ToolWindow& t) { Transfer(t.frame.position, position, set); }); });
}

extern "C" void GW_WindToolsSelect(uint32_t* tool, uint32_t set, GW_Error_struct* error) {
  GWCall(203, error, {NotNull(tool)}, [&] {
    // Checked before the tools are opened for changing. On a read the variable is output alone and
    // may hold anything.
    if (set) CheckedTool(*tool);
    ChangeTools([&](ToolWindow& t) { Transfer(t.tool, tool, set); });
  });
}

extern "C" void GW_WindToolsSelect_v2(uint32_t* tool, uint32_t* sensitive, uint32_t set,
                                      GW_Error_struct* error) {
  GWCall(203, error, {NotNull(tool, sensitive)}, [&] {
    if (set) CheckedTool(*tool);
    // One change covers both fields, so the new tool is not seen with the old sensitivity.
    ChangeTools([&](ToolWindow& t) {
      Transfer(t.tool, tool, set);
      Transfer(t.contextSensitive, sensitive, set);
    });
  });
}

extern "C" void GW_WindLastEvent(GWHandle reserved1, int32_t* window, uint32_t* tool,
                                 uint32_t* event, GWHandle bounds, GWHandle reserved2,
                                 GW_Error_struct* error) {
  GWCall(202, error, {}, [&] {
    // A copy, so that bounds, window, tool and event number all come from one event.
    const WindowEvent last = GetLastInput().event;
    // The reserved arrays are emptied, so the host finds no old elements in them.
    for (const GWHandle reserved : {reserved1, reserved2}) CZRGWArray<int32_t>(reserved)->Reset();
    // The host gets left, top, right and bottom, the last two one past the edge. A drag from (3,
    // 4) to (9, 7) gives 3, 4, 10, 8. The cast compiles only while the bounds are as large as four
    // 32-bit numbers.
    CZRGWArray<int32_t>(bounds)->Assign(std::bit_cast<std::array<int32_t, 4>>(last.bounds));
    SetIfGiven(window, last.window);
    SetIfGiven(tool, last.tool);
    // The environment numbers the events from 1, two below the codes.
    SetIfGiven(event, last.code == EventCode::kNone ? 0 : uint32_t(last.code) - 2);
  });
}
