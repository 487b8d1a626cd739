// Fonts, colours and names as callers pass them.
#pragma once

#include <bit>

#include "gw/drawing.h"
#include "platform/host/handles.h"
#include "platform/services/drawing/text_style.h"

// Null is the empty text.
inline std::string_view TextOf(const char* text) { return text ? text : ""; }

// From 0x00RRGGBB, as the environment and SetOverlayColorInfo_struct have it.
inline RGB_struct HostColour(uint32_t colour) { return std::bit_cast<RGB_struct>(colour); }

// From any record of options that has these flags.
uint32_t TextEffectsOf(const auto& flags) {
  return (flags.bold ? TextStyle::kBold : 0u) | (flags.italic ? TextStyle::kItalic : 0u) |
         (flags.underline ? TextStyle::kUnderline : 0u) |
         (flags.strikeOut ? TextStyle::kStrikeOut : 0u);
}

inline TextStyle TextStyleOf(const GW_Font& font) {
  return {std::string(HostString(font.face.name)),
          font.face.size,
          TextEffectsOf(font.face) | (font.face.outline ? TextStyle::kOutline : 0u),
          HorizontalAlignment(font.alignment),
          VerticalAlignment(font.verticalAlignment),
          font.angle};
}
