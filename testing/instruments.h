// Bars, dials and seven-segment displays, drawn as the edge scenes are.
#pragma once

#include <string_view>

#include "testing/edge_scenes.h"

// A bar without ends; `across` is a unit vector.
inline auto BarDepth(PointDouble centre, PointDouble across, double width) {
  return [=](PointDouble p) { return width / 2 - std::abs(Dot(across, p - centre)); };
}

// A bar with round ends.
inline double StrokeDepth(PointDouble p, PointDouble from, PointDouble to, double halfWidth) {
  const double t = std::clamp(Dot(p - from, to - from) / SquaredLength(to - from), 0., 1.);
  return halfWidth - PointLength(p - from - t * (to - from));
}

// A dark needle, 3 pixels wide, at this angle counter-clockwise.
inline TestImage DialImage(int side, PointDouble base, double length, double degrees,
                           uint32_t seed = 1) {
  const PointDouble tip = base + length * ScreenDirection(degrees);
  return EdgeScene(
      side, side, [&](PointDouble p) { return -StrokeDepth(p, base, tip, 1.5); }, seed);
}

// Digits of 20 x 40 pixels between the middles of their segments, 40 apart, the first at (40, 15).
inline constexpr Rect_struct kDisplayDigits{.top = 8, .left = 32, .height = 54, .width = 160};

// Up to four digits or blanks, with points, after a blank or a minus.
inline TestImage DisplayImage(std::string_view text, bool bright = false, uint32_t seed = 1) {
  constexpr std::string_view kLit[] = {"abcdef", "bc",     "abdeg", "abcdg",   "bcfg",
                                       "acdfg",  "acdefg", "abc",   "abcdefg", "abcdfg"};
  constexpr PointDouble kJoints[] = {{0, 0}, {20, 0}, {20, 20}, {20, 40}, {0, 40}, {0, 20}, {0, 0}};
  std::vector<std::pair<PointDouble, PointDouble>> strokes;
  PointDouble corner{-40, 15};
  const auto add = [&](PointDouble from, PointDouble to) {
    strokes.push_back({corner + from, corner + to});
  };
  for (const char character : text) {
    if (character == '.') {
      add({29, 40}, {30, 40});
      continue;
    }
    corner.x += 40;
    if (character == '-') add({12, 20}, {28, 20});
    for (const char segment : character >= '0' ? kLit[character - '0'] : "")
      segment == 'g' ? add(kJoints[5], kJoints[2])
                     : add(kJoints[segment - 'a'], kJoints[segment - 'a' + 1]);
  }
  const auto depth = [&](PointDouble p) {
    double deepest = -5;
    for (const auto& [from, to] : strokes) {
      if (std::abs(p.x - from.x) < 28) deepest = std::max(deepest, StrokeDepth(p, from, to, 2.5));
    }
    return bright ? deepest : -deepest;
  };
  return EdgeScene(210, 70, depth, seed);
}
