// Which pixel of the image a window shows where, and the pictures of the panes.
#pragma once

#include "platform/host/windows/windows.h"

namespace zrlumwnd {

inline constexpr int kScrollBarWidth = 12, kToolButtonSize = 32;

struct ViewAxis {
  int length, extent;  // of the pane and of the image
  double zoom, start;  // image pixel i begins at start + i * zoom

  int PixelAt(int position) const;
  bool NeedsScrolling() const { return start < 0 || start + extent * zoom > length; }
};

struct View {
  explicit View(const Window& window);
  Point_struct PixelAt(Point_struct position) const {
    return {x.PixelAt(position.x), y.PixelAt(position.y)};
  }
  // Empty where there is none.
  RectBounds ScrollBar(Window::Scrolling direction) const;

  ViewAxis x, y;
  bool hasScrollBars;
};

// Holds all that it needs, so it runs without the mutex. It makes its argument RGB32.
using PanePainter = std::function<void(GRImage_struct*)>;
PanePainter PainterOf(const Window& window, RGB_struct toolColour);
PanePainter PainterOf(const ToolWindow& tools);

}  // namespace zrlumwnd
