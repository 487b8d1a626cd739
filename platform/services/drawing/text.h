// Text in the system's fonts, with smooth edges.
#pragma once

#include <string_view>

#include "platform/services/drawing/brush.h"
#include "platform/services/drawing/text_style.h"

// The bytes are UTF-8 if they are valid as such, otherwise Windows-1252; '\n' starts a line. Sizes
// are limited to 8192, and one below 1 paints nothing. `background`, if given, first fills the box
// of the lines. Returns whether the font that the style names was found. Throws kNoFont when the
// system has none at all.
bool PaintText(const Brush& brush, std::string_view text, const TextStyle& style,
               Point_struct origin, const Brush* background = nullptr);
