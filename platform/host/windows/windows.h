// The numbered windows and the tool window; ovra/windows.h tells how they behave. Any thread may
// call these functions, which throw their failures: kBadWindowNumber first of all.
#pragma once

#include <functional>
#include <optional>

#include "platform/function_ref.h"
#include "platform/host/windows/display.h"
#include "platform/host/windows/overlay_objects.h"
#include "platform/host/windows/screen.h"
#include "platform/host/windows/sketch.h"
#include "platform/services/attachments/overlay_items.h"

namespace zrlumwnd {

inline constexpr int kWindowCount = 16;

// Anything that may stand on the screen.
struct Pane {
  PaneFrame frame;
  bool inUse = false;
};

struct Window : Pane, Display_struct {
  enum class Scrolling { kNo, kAcross, kDown };

  Point_struct grid{1, 1};
  bool hasOwnCentre = false;  // which the first image keeps
  const WindowOverlay* overlay = nullptr;
  std::optional<Sketch> sketch;
  Scrolling scrolling = Scrolling::kNo;
};

struct ToolWindow : Pane {
  std::vector<uint32_t> tools = DefaultTools();
  uint32_t tool = 0;
  bool contextSensitive = false;
  RGB_struct colour{.blue = 0, .green = 255, .red = 0, .alpha = 0};
};

// The bodies run under the mutex of all windows. A change reaches the screen soon after.
void ReadWindow(int number, FunctionRef<void(const Window&)> body);
void ChangeWindow(int number, FunctionRef<void(Window&)> body);
void ReadTools(FunctionRef<void(const ToolWindow&)> body);
void ChangeTools(FunctionRef<void(ToolWindow&)> body);
RGB_struct ToolColour();

// Shows a copy, in a new palette if one is given.
void WindDraw(const GRImage_struct* image, int number, const FullPalette* palette = nullptr);
void WindClose(int number);
void WindCloseAll();
// The tool, its colour and the buttons stay as they are.
void WindToolsClose();
int GetUnusedWindowNumber();
// These two wait until the screen, if there is one, has the window. 0 when it is not in use.
uint64_t GetWindowHandle(int number);
uint64_t WindToolsGetHandle();

// For the bodies above.

// If it opens again before the screen has noticed, it is still behind the same windows there. Then
// the count brings it to the front, like any pane that opens.
void Close(auto& pane) {
  const uint32_t raises = pane.frame.raises;
  pane = {};
  pane.frame.raises = raises + 1;
}
void Show(Pane& pane, bool visible);
void Resize(Pane& pane, DisplaySize size);
struct Zoom {
  float x, y;
  Point_struct centre;
};
Zoom ZoomOf(const Window& window);  // as it is shown, also when it is zoomed to fit
void SetZoom(Window& window, const Zoom& zoom);

struct ConstructorOptions {
  int window = -1;  // one of its own
  std::string title = "ROI Constructor";
  FullPalette palette = GreyPalette();
  std::vector<uint32_t> tools{};  // the first is selected
  uint32_t maxContourCount = UINT32_MAX;
};
// Waits for the user, who edits the region on a copy of the image; call it without holding locks.
// False, and the region as it was, when they cancel or there is no screen.
bool ConstructROI(const GRImage_struct* image, const ConstructorOptions& options, ROI_struct* roi);

enum class EventCode : uint32_t {
  kNone = 0,
  kClick = 3,
  kContourDrawn = 4,
  kKey = 5,
  kScrolled = 6,
  kPlaced = 7,
  kClosed = 8,
};
struct WindowEvent {
  EventCode code = EventCode::kNone;
  int32_t window = -1;
  uint32_t tool = 0;
  RectBounds bounds{};
};
struct LastInput {
  WindowEvent event;
  int32_t keyWindow = -1, mouseWindow = -1;
  uint8_t key = 0xFF;
  uint32_t modifiers = 0;
  Point_struct mouse{-1, -1};
};
LastInput GetLastInput();
// Runs on the thread that delivers the input, with no lock held.
using EventCallback = std::function<void(const WindowEvent&)>;
void SetEventCallback(EventCallback callback);

// How the screen's input reaches the windows; those in memory take it just the same.
void DeliverInput(const ScreenInput& input);
// What a pane shows now. `picture` becomes RGB32.
void RenderPane(int pane, GRImage_struct* picture);

}  // namespace zrlumwnd
