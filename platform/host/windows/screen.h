// What the window module does for the library: it shows finished pixels and delivers input. Only
// the thread that runs the windows calls it.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/kernels/kernel.h"
#include "private/display.h"

namespace zrlumwnd {

// Position and size are those of the picture, without what the window manager adds.
struct PaneFrame {
  std::string title{};
  Point_struct position{};
  DisplaySize size{};
  bool visible = false;
  uint32_t raises = 0;  // each change brings the pane to the front
};

enum Modifier : uint32_t { kShift = 1, kControl = 2, kAlt = 4, kCapsLock = 8 };
inline constexpr uint8_t kEnterKey = 13, kEscapeKey = 27;

struct ScreenInput {
  // Those of the mouse come first.
  enum Kind { kPress, kRightPress, kRelease, kMotion, kWheel, kKey, kPlaced, kExposed, kClose };

  Kind kind;
  int pane;
  Point_struct at{};  // of the mouse in the pane; for kPlaced, of the pane on the screen
  uint32_t modifiers = 0;
  uint8_t key = 0;       // Latin-1
  Point_struct steps{};  // of the wheel, to the right and down
  DisplaySize size{};    // for kPlaced
};

class Screen {
 public:
  virtual ~Screen() = default;

  // Makes the pane if it is new, and returns its handle. Pixels are 0x00RRGGBB.
  virtual uint64_t Show(int pane, const PaneFrame& frame, Plane<const uint32_t> pixels) = 0;
  virtual void Close(int pane) = 0;
  // Appends what has come in, without waiting for more. False when the connection is lost.
  virtual bool Receive(std::vector<ScreenInput>& inputs) = 0;
  // Becomes readable when Receive, having had nothing, may have something.
  virtual int Descriptor() const = 0;
};

inline constexpr char kWindowModule[] = "libgwwnd64.so";
// Null when there is no display that it can use. The caller owns the result.
extern "C" Screen* ConnectScreen();

}  // namespace zrlumwnd
