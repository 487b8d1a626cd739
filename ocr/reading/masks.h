// The shape of a character at a fixed size.
#pragma once

#include <array>
#include <span>

#include "ocr/box.h"
#include "platform/services/images/images.h"

namespace Ocr {

inline constexpr int kMaskLines = 25, kMaskSamples = 32;

// 25 rows of the character from left to right, then 25 columns from top to bottom.
using Masks = std::array<uint32_t, 2 * kMaskLines>;
using HalfMasks = std::span<const uint32_t, kMaskLines>;

inline HalfMasks RowsOf(const Masks& masks) { return std::span(masks).first<kMaskLines>(); }
inline HalfMasks ColumnsOf(const Masks& masks) { return std::span(masks).last<kMaskLines>(); }

// A bit is set where its sample, or the one before it, lies in the range.
Masks ComputeRunGrid(GreyPlane character, GreyRange range);

// The U8 image becomes 32 x 25, with 255 for a set bit. Throws.
void DrawMaskWords(HalfMasks words, GRImage_struct* image);

}  // namespace Ocr
