// What imgGetAttribute tells of an acquisition session.
#pragma once

#include <cstdint>

enum class DriverAttribute : uint32_t {
  kBitsPerPixel = 0x3FF60066,
  kBytesPerPixel = 0x3FF60067,
  kWindowWidth = 0x3FF6006A,  // the window is the largest region
  kWindowHeight = 0x3FF6006B,
  kWaitValue = 0x3FF6007D,  // for imgSessionWaitSignal
  kRingSize = 0x3FF60085,
  kIsColour = 0x3FF600AD,
  kColourRepresentation = 0x3FF600AE,
  kLastBuffer = 0x3FF600BA,  // a running count
  kLinePitch = 0x3FF600C1,   // in pixels, of the memory that is written; it can be set
};

// Colour representations. Those from 1 to the last plane are single planes.
inline constexpr uint32_t kDriverRGB = 0, kDriverLastPlane = 7, kDriverHSL = 15;
inline constexpr uint32_t kBufferCompleteSignal = 11;
