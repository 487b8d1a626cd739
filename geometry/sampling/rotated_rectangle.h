#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "platform/services/images/images.h"

// Copies a rectangle, turned about its centre, into an upright image of its size. The source is U8,
// RGB32 or HSL32; the destination has its type and may be the source.
//
// `rectangle` holds left, top, right and bottom (the last two outside) and perhaps the angle, in
// thousandths of a degree counter-clockwise; `degrees`, if given, receives that in [0, 360). Within
// half a pixel of upright or upside down the pixels are copied, otherwise sampled bilinearly.
// Pixels outside the source get the low byte of `greyFill`, or the four bytes of `colourFill`;
// `outside`, if given, takes 255 for each of them and 0 for the others, row by row. Where
// colours are sampled, the source's last column and row count as outside.
Status ExtractRotatedRectangle(const GRImage_struct* source, GRImage_struct* destination,
                               std::span<const int32_t> rectangle, float greyFill,
                               uint32_t colourFill, double* degrees = nullptr,
                               std::vector<uint8_t>* outside = nullptr);
