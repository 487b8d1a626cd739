/*
 * Gives the rest of the library its access to the windows and the tool bar, which live in one
 * shared Desktop. A Desktop object is held just as long as the state is in use: readers pass a
 * const reference to a body, while changers also call Touch for the pane. Slow work, such as
 * copying an image or painting a pane, is done before a Desktop is made or after it is gone.
 */
#include "platform/host/windows/windows.h"

#include "platform/host/windows/desktop.h"
#include "platform/host/windows/view.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/raster.h"
#include "platform/services/runtime/memory.h"

namespace zrlumwnd {
namespace {

int Checked(int number) {
  ThrowUnless(number >= 0 && number < kWindowCount, kBadWindowNumber);
  return number;
}

void SetImage(Window& window, Display_struct::Image image) {
  const bool isFirst = !window.image;
  // A first image is centred unless the window was given a centre; a later one recentres just when
  // its size differs, so repeated draws of equal size keep the scroll position. These tests need
  // the old image, so the new one is stored last.
  if (isFirst ? !window.hasOwnCentre : !SameSize(window.image.get(), image.get()))
    window.centre = {image->width / 2, image->height / 2};
  if (!window.frame.size.width || !window.frame.size.height)
    Resize(window, {image->width, image->height});
  if (isFirst) Show(window, true);
  window.image = std::move(image);
}

void FitToTools(ToolWindow& window) {
  // Five tools give 160 by 32, the same layout that the tool painter draws.
  Resize(window, {Saturate<int32_t>(window.tools.size() * kToolButtonSize), kToolButtonSize});
}

// Above the window if there is room, else beside it.
ToolWindow ToolsFor(const Window& window, const std::vector<uint32_t>& tools, RGB_struct colour) {
  constexpr int kRoomForFrames = 40;
  ToolWindow bar;
  bar.tools = tools;
  bar.tool = tools.empty() ? 0 : tools.front();
  bar.colour = colour;
  bar.frame.title = "Tools";
  const auto [x, y] = window.frame.position;
  // A window at y = 100 gets its tools at y = 28; at y = 50, less than the 72 needed, they go to
  // its right. The sum is made in 64 bits so that it can't overflow before it is saturated.
  bar.frame.position =
      y >= kToolButtonSize + kRoomForFrames
          ? Point_struct{x, y - kToolButtonSize - kRoomForFrames}
          : Point_struct{Saturate<int32_t>(int64_t{x} + window.frame.size.width + kRoomForFrames),
                         y};
  FitToTools(bar);
  // With a single tool there is nothing to choose, so the bar stays hidden.
  Show(bar, tools.size() > 1);
  return bar;
}

}  // namespace

void ReadWindow(int number, FunctionRef<void(const Window&)> body) {
  const Desktop desktop;
  body(desktop->windows[Checked(number)]);
}

void ChangeWindow(int number, FunctionRef<void(Window&)> body) {
  Desktop desktop;
  body(desktop->windows[Checked(number)]);
  // Reached only if the body returns; when it throws, its changes so far remain without a Touch.
  desktop.Touch(number);
}

void ReadTools(FunctionRef<void(const ToolWindow&)> body) {
  const Desktop desktop;
  body(desktop->tools);
}

void ChangeTools(FunctionRef<void(ToolWindow&)> body) {
  Desktop desktop;
  body(desktop->tools);
  // The body may have changed the number of tools, on which the width depends.
  FitToTools(desktop->tools);
  desktop.Touch(kToolPane);
}

RGB_struct ToolColour() { return Desktop()->tools.colour; }

void WindDraw(const GRImage_struct* image, int number, const FullPalette* palette) {
  // Rejects a bad number before paying for the copy.
  Checked(number);
  Display_struct::Image copy = CopyForDisplay(image);
  ChangeWindow(number, [&](Window& window) {
    if (palette) window.palette = *palette;
    SetImage(window, std::move(copy));
  });
}

void WindClose(int number) {
  Desktop desktop;
  Close(desktop->windows[Checked(number)]);
  // Closing the pane that a dialog runs in counts as cancelling that dialog.
  if (desktop->dialog && desktop->dialog->pane == number) desktop->dialog->confirmed = false;
  desktop.Touch(number);
  ReleaseSpareImages();
}

void WindCloseAll() {
  for (int number = 0; number < kWindowCount; ++number) WindClose(number);
}

void WindToolsClose() {
  ChangeTools([](Pane& pane) { Close(pane); });
}

int GetUnusedWindowNumber() {
  const Desktop desktop;
  const auto unused = std::ranges::find(desktop->windows, false, &Window::inUse);
  // If no window is free, the index is past the last valid number and Checked throws.
  return Checked(int(unused - desktop->windows.begin()));
}

uint64_t GetWindowHandle(int number) { return Desktop().AwaitHandle(Checked(number)); }

uint64_t WindToolsGetHandle() { return Desktop().AwaitHandle(kToolPane); }

void Show(Pane& pane, bool visible) {
  pane.frame.visible = visible;
  // Hiding a pane doesn't give up its number; showing it claims it.
  pane.inUse |= visible;
}

void Resize(Pane& pane, DisplaySize size) {
  // Negative sizes throw, while sizes that are too large are cut to kLargestPane.
  ThrowUnless(size.width >= 0 && size.height >= 0, kBadWindowSize);
  pane.frame.size = {std::min(size.width, kLargestPane), std::min(size.height, kLargestPane)};
}

Zoom ZoomOf(const Window& window) {
  const View view(window);
  return {float(view.x.zoom), float(view.y.zoom),
          window.zoomToFit ? Point_struct{view.x.extent / 2, view.y.extent / 2} : window.centre};
}

void SetZoom(Window& window, const Zoom& zoom) {
  ThrowUnless(std::isfinite(zoom.x) && std::isfinite(zoom.y) && zoom.x > 0 && zoom.y > 0,
              kBadZoomFactor);
  // Compared before the centre is overwritten. Once set, the flag keeps SetImage from centring a
  // first image.
  window.hasOwnCentre |= !SamePixel(window.centre, zoom.centre);
  window.xZoom = zoom.x;
  window.yZoom = zoom.y;
  window.centre = zoom.centre;
  window.zoomToFit = false;
}

// The constructor borrows a pane and the tool window, and gives both back.
bool ConstructROI(const GRImage_struct* image, const ConstructorOptions& options, ROI_struct* roi) {
  const int pane = options.window == -1 ? kConstructorPane : Checked(options.window);
  Window window;
  window.frame.title = options.title;
  window.palette = options.palette;
  window.maxContourCount = options.maxContourCount;
  window.showScrollBars = true;
  SetImage(window, CopyForDisplay(image));
  SetRegion(window, roi);

  Desktop desktop;
  ToolWindow tools;
  // Serves for both lending and returning, since a second swap restores what the first displaced.
  const auto exchange = [&] {
    std::swap(desktop->windows[pane], window);
    std::swap(desktop->tools, tools);
    desktop.Touch(kToolPane);
  };
  const auto open = [&] {
    window.frame.position = desktop->windows[pane].frame.position;
    // One more than the borrowed window's count, as a change in it is what brings the pane to the
    // front.
    window.frame.raises = desktop->windows[pane].frame.raises + 1;
    tools = ToolsFor(window, options.tools, desktop->tools.colour);
    exchange();
  };
  const auto close = [&] {
    exchange();
    const WindowOverlay*& overlay = desktop->windows[pane].overlay;
    // While the borrowed window sat in the local variable, DisposeOverlay couldn't clear its
    // pointer. The registration is looked up by address, without touching an overlay that may be
    // gone.
    if (FindDisposeProc(overlay) != DisposeOverlay) overlay = nullptr;  // disposed of meanwhile
  };
  if (!desktop.RunDialog(pane, open, close)) return false;
  const AutoROI result = RegionOf(window);
  // The caller's region keeps its own colour; after a cancelled dialog it isn't touched at all.
  result->colour = roi->colour;
  ThrowIfError(CopyROI(result, roi));
  return true;
}

LastInput GetLastInput() { return Desktop()->last; }

void SetEventCallback(EventCallback callback) { Desktop()->callback = std::move(callback); }

void RenderPane(int pane, GRImage_struct* picture) {
  // Called at once, so that the Desktop is released when the painter is returned and the painting
  // runs without it.
  const auto painter = [&]() -> PanePainter {
    const Desktop desktop;
    if (pane == kToolPane) return PainterOf(desktop->tools);
    if (pane != kFileListPane) return PainterOf(desktop->windows.at(pane), desktop->tools.colour);
    return [list = desktop->fileList](GRImage_struct* to) { list.Paint(to); };
  }();
  painter(picture);
}

}  // namespace zrlumwnd
