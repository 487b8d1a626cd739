// Lengths between the edges and the ends of lines that follow a part.
#pragma once

#include "gauging/firstgen/profile_edges.h"

// A length for `line`, which is two points, and one for each two `offsets` from them. `mode` is a
// LineGaugeMode_enum. From the first line that misses the image on, the lengths are 0. Throws.
std::vector<float> LineGaugeImpl(const GRImage_struct* image, const Point_struct* line,
                                 std::span<const Point_struct> offsets, uint32_t mode,
                                 const ProfileEdgeOptions& options,
                                 const LineGaugeTransform2& transform);
