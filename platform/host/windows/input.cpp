// What the user's input does to the panes, and the events that it becomes.
#include "platform/host/windows/desktop.h"
#include "platform/host/windows/view.h"
#include "platform/services/drawing/shapes.h"
#include "platform/services/regions/rectangles.h"

namespace zrlumwnd {
namespace {

using enum ScreenInput::Kind;
using Scrolling = Window::Scrolling;

// The reach is divided by the zoom before use, so that it feels the same at any zoom.
constexpr double kGripReach = 4, kWheelStep = 48;  // pixels of the screen

// Goes to the nearest multiple of the pitch: 37 on a pitch of 10 becomes 40. A pitch of 1 or less
// means no grid.
int32_t Snapped(int32_t position, int32_t pitch) {
  return pitch > 1 ? Saturate<int32_t>(std::round(double(position) / pitch) * pitch) : position;
}

// Keeps the position between 0 and the last pixel; an empty axis gives 0.
int32_t OnImage(double position, const ViewAxis& axis) {
  return int32_t(Limited<double>(position, 0, std::max(axis.extent - 1, 0)));
}

// One input to one window.
class WindowReaction {
 public:
  WindowReaction(Window& window, const ToolWindow& tools, const ScreenInput& input)
      : window_(window),
        tools_(tools),
        input_(input),
        view_(window),
        pixel_(view_.PixelAt(input.at)),
        snapped_{Snapped(pixel_.x, window.grid.x), Snapped(pixel_.y, window.grid.y)} {}

  Point_struct pixel() const { return pixel_; }

  std::optional<WindowEvent> Run() {
    std::optional<Sketch>& sketch = window_.sketch;
    switch (input_.kind) {
      case kPress:
        return Press();
      case kRightPress:
        if (!sketch) return {};
        sketch->Move(snapped_);
        return Finish();
      case kMotion:
        if (sketch) sketch->Move(snapped_);
        return ScrollByBar();
      case kRelease:
        // Ends a drag of the scroll bar, wherever the button is let go.
        window_.scrolling = Scrolling::kNo;
        return sketch && sketch->Release(snapped_) ? Finish() : std::nullopt;
      case kWheel:
        return ScrollByWheel();
      case kKey:
        // The key is still reported as an event after the contour has been dropped.
        if (input_.key == kEscapeKey) sketch.reset();
        return Event(EventCode::kKey, BoundsAround(pixel_, pixel_));
      case kPlaced:
        return Event(
            EventCode::kPlaced,
            BoundsOf(Rect_struct{input_.at.y, input_.at.x, input_.size.height, input_.size.width}));
      case kClose:
        return Event(EventCode::kClosed, {});
      default:
        return {};
    }
  }

 private:
  std::optional<WindowEvent> Event(EventCode code, const RectBounds& bounds) const {
    return WindowEvent{code, input_.pane, tools_.tool, bounds};
  }

  std::optional<WindowEvent> Press() {
    // A contour begun with another tool is given up, and the press then counts as a fresh one.
    if (window_.sketch && window_.sketch->tool() != tools_.tool) window_.sketch.reset();
    if (window_.sketch) return window_.sketch->Press(snapped_) ? Finish() : std::nullopt;
    // The bars come before the tool, so that dragging one does not start a contour beneath it.
    for (const Scrolling direction : {Scrolling::kAcross, Scrolling::kDown}) {
      if (!Contains(view_.ScrollBar(direction), input_.at)) continue;
      window_.scrolling = direction;
      return ScrollByBar();
    }
    if (tools_.tool != 0 && window_.image) Begin();
    return Event(EventCode::kClick, BoundsAround(pixel_, pixel_));
  }

  void Begin() {
    for (const auto& [id, contour] : window_.elements) {
      // Only contours of the current tool's kind can be taken hold of, and the first match wins.
      // At zoom 2 the reach is 4 / 2 + 0.5 = 2.5 pixels of the image.
      if (contour->kind != tools_.tool ||
          !Sketch::IsGrip(*contour, pixel_, kGripReach / view_.x.zoom + 0.5))
        continue;
      window_.sketch.emplace(*contour, snapped_).replacedElement = id;
      return;
    }
    const bool adds = input_.modifiers & kControl;
    // Without Control the new contour will replace the others, so they count as 0. With a maximum
    // of 1 and one contour present, a plain press may draw (0 < 1) but one with Control may not (1
    // < 1).
    if ((adds ? window_.elements.size() : 0) < window_.maxContourCount)
      window_.sketch.emplace(tools_.tool, snapped_).keepsOthers = adds;
  }

  std::optional<WindowEvent> Finish() {
    // Taken out of the window first, so no sketch is left behind even if a later step throws.
    const Sketch sketch = *std::exchange(window_.sketch, {});
    const AutoROI drawn = sketch.Region(tools_.colour);
    // Copied before anything is cleared, so that a failure leaves the old contours in place.
    Display_struct::Element element = CopyOf(drawn->first);
    // The old contours go only now, not when drawing starts, so Escape in between loses nothing.
    if (!sketch.keepsOthers && !sketch.replacedElement) window_.elements.clear();
    // A replacedElement of 0 means a new contour, which works because ids start at 1. The counter
    // goes up only in that case.
    window_.elements[sketch.replacedElement ? sketch.replacedElement : ++window_.lastElementId] =
        std::move(element);
    return Event(EventCode::kContourDrawn, drawn->bounds);
  }

  std::optional<WindowEvent> ScrollTo(double x, double y) {
    const Point_struct centre{OnImage(x, view_.x), OnImage(y, view_.y)};
    // While zoomToFit is on the test stops before the exchange, so the centre stays put. Arriving
    // at the same pixel gives no event.
    if (window_.zoomToFit || SamePixel(std::exchange(window_.centre, centre), centre)) return {};
    return Event(EventCode::kScrolled, BoundsAround(centre, centre));
  }

  std::optional<WindowEvent> ScrollByBar() {
    // Scales a place on the bar to the image: 100 on a bar of 400 stands for pixel 400 of 1600.
    // The centre jumps there at the press, then follows the motion.
    const auto along = [](int position, const ViewAxis& axis) {
      return double(position) * axis.extent / axis.length;
    };
    if (window_.scrolling == Scrolling::kAcross)
      return ScrollTo(along(input_.at.x, view_.x), window_.centre.y);
    if (window_.scrolling == Scrolling::kDown)
      return ScrollTo(window_.centre.x, along(input_.at.y, view_.y));
    return {};
  }

  std::optional<WindowEvent> ScrollByWheel() {
    auto [across, down] = input_.steps;
    if (input_.modifiers & kShift) std::swap(across, down);
    const auto pixels = [](int steps, const ViewAxis& axis) {
      // Rounded up so that a step moves at least one pixel however great the zoom: 48 / 100 gives
      // 1. At zoom 0.5 it is 96. An axis that fits its window does not move.
      return axis.NeedsScrolling() ? steps * std::ceil(kWheelStep / axis.zoom) : 0;
    };
    return ScrollTo(window_.centre.x + pixels(across, view_.x),
                    window_.centre.y + pixels(down, view_.y));
  }

  Window& window_;
  const ToolWindow& tools_;
  const ScreenInput& input_;
  // Must be declared before pixel_ and snapped_, whose initial values depend on it.
  View view_;
  Point_struct pixel_, snapped_;
};

std::optional<WindowEvent> ToWindow(Desktop& desktop, const ScreenInput& input) {
  Window& window = desktop->windows[input.pane];
  WindowReaction reaction(window, desktop->tools, input);
  const std::optional<WindowEvent> event = reaction.Run();
  // The window has already reacted, so drawing works in a dialog, but its input is neither
  // recorded nor reported.
  if (desktop->dialog && desktop->dialog->pane == input.pane) return {};
  LastInput& last = desktop->last;
  // Relies on the mouse's kinds coming first in the enumeration, with kWheel the last of them.
  if (input.kind <= kWheel) {  // of the mouse
    last.mouseWindow = input.pane;
    last.mouse = reaction.pixel();
  }
  if (input.kind == kKey) {
    last.keyWindow = input.pane;
    last.key = input.key;
    last.modifiers = input.modifiers;
  }
  if (input.kind == kClose) Close(window);
  if (event) last.event = *event;
  return event;
}

void ToTools(ToolWindow& window, const ScreenInput& input) {
  const size_t button = input.at.x / kToolButtonSize;
  if (input.kind == kPress && button < window.tools.size()) window.tool = window.tools[button];
  // Only hides the pane; the chosen tool stays in force.
  if (input.kind == kClose) window.frame.visible = false;
}

// Enter and Escape end the constructor, unless a contour is being drawn: Escape then drops it.
void ToDialog(Desktop& desktop, const ScreenInput& input) {
  Dialog& dialog = *desktop->dialog;
  const bool isConstructor = dialog.pane != kFileListPane;
  // The first verdict stands, and later input is ignored. The constructor also listens to the tool
  // pane, where its tool is picked.
  if (dialog.confirmed ||
      (input.pane != dialog.pane && !(isConstructor && input.pane == kToolPane)))
    return;
  if (!isConstructor) dialog.confirmed = desktop->fileList.Take(input);
  if (isConstructor && input.kind == kKey && !desktop->windows[dialog.pane].sketch) {
    if (input.key == kEnterKey || input.key == kEscapeKey)
      dialog.confirmed = input.key == kEnterKey;
  }
  // Comes last, so closing cancels whatever the input did above. Closing the tool pane does not
  // end the dialog.
  if (input.kind == kClose && input.pane == dialog.pane) dialog.confirmed = false;
}

// Most motion changes nothing.
bool ChangesThePicture(const Desktop& desktop, const ScreenInput& input) {
  if (input.kind != kMotion) return true;
  // The panes beyond the constructor have no entry in `windows`, so this test also guards the
  // index below.
  if (input.pane > kConstructorPane) return false;
  const Window& window = desktop->windows[input.pane];
  return window.sketch || window.scrolling != Scrolling::kNo;
}

}  // namespace

// Applies one input under the mutex, then tells the host about it without the mutex, so that the
// callback may call back into this code.
void DeliverInput(const ScreenInput& input) {
  std::optional<WindowEvent> event;
  EventCallback callback;
  {
    Desktop desktop;
    Pane& pane = desktop->PaneAt(input.pane);
    // Input may still arrive for a pane that has gone out of use; it is dropped.
    if (!pane.inUse) return;
    if (input.kind == kPlaced) {
      pane.frame.position = input.at;
      Resize(pane, input.size);
    }
    // First, because at Escape the window drops the contour that the dialog looks for.
    if (desktop->dialog) ToDialog(desktop, input);
    if (input.pane == kToolPane) ToTools(desktop->tools, input);
    if (input.pane <= kConstructorPane) event = ToWindow(desktop, input);
    // Asked after the window has reacted, so that motion counts only if a sketch or a drag is
    // still going on.
    if (ChangesThePicture(desktop, input)) desktop.Touch(input.pane);
    // Copied while the mutex is held, since another thread may replace the callback once it is
    // released.
    if (event) callback = desktop->callback;
  }
  if (callback) callback(*event);
}

}  // namespace zrlumwnd
