// Lines, boxes, ovals and texts drawn into the pixels of grey and colour images. The destination
// first becomes a copy of the source, which it may be. Callers hold the locks.
#pragma once

#include <span>
#include <string_view>

#include "ovra/drawing.h"
#include "platform/services/drawing/text_style.h"
#include "platform/services/images/images.h"

// `coordinates` are the two ends of a line, or left, top, right and bottom. ovra/drawing.h
// describes `shape`, `mode` and `value`.
Status Draw(const GRImage_struct* source, GRImage_struct* destination, uint32_t shape,
            std::span<const int32_t> coordinates, uint32_t mode, float value);

// An unknown colour mode is white.
Status GRDrawText(const GRImage_struct* source, GRImage_struct* destination, std::string_view text,
                  const TextStyle& style, uint32_t colourMode, Point_struct origin,
                  int32_t* fontFound);
