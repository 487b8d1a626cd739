// New values for the planes of RGB32 and HSL32 images. The destination has the source's type and
// may be the source; alpha is kept.
#pragma once

#include <array>
#include <span>

#include "operators/levels/grey_corrections.h"

// The low bytes count; values beyond a table's end stay as they are.
using PlaneTables = std::array<std::span<const int16_t>, 3>;

// Pixels outside the U8 mask, if there is one, are copied; so are all when every table is empty.
Status ColorLookupImpl(const GRImage_struct* source, GRImage_struct* destination,
                       const GRImage_struct* mask, const PlaneTables& tables, int32_t mode);

// Equalises the image's own three planes, or only its HSL lightness.
Status ColorEqualizeImpl(const GRImage_struct* source, GRImage_struct* destination, bool allPlanes);

// Brightness, contrast and gamma for RGB32 images.
Status ColorBCGLookupImpl(const GRImage_struct* source, const GRImage_struct* mask,
                          GRImage_struct* destination, const BCGParameters& red,
                          const BCGParameters& green, const BCGParameters& blue);
