// How a text looks. The numbers are stored in files.
#pragma once

#include <cstdint>
#include <string>

enum class HorizontalAlignment : int32_t { kLeft = 0, kCentre = 1, kRight = 2 };
enum class VerticalAlignment : int32_t { kTop = 0, kBottom = 1, kBaseline = 2 };

struct TextStyle {
  enum Effect : uint32_t {
    kBold = 1,
    kItalic = 2,
    kUnderline = 4,
    kOutline = 8,
    kStrikeOut = 0x20
  };

  std::string font{};  // a family; empty or unknown: the default face
  int32_t size = 12;   // pixels to the em
  uint32_t effects = 0;
  // Which point of the text lies on its origin. Unknown values count as left and top.
  HorizontalAlignment horizontal = HorizontalAlignment::kLeft;
  VerticalAlignment vertical = VerticalAlignment::kTop;
  double angle = 0;  // degrees about the origin, counter-clockwise on the screen
};
