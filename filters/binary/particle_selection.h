// Keeping, removing and filling whole particles of a U8 image, in which every pixel but 0 is
// object. `destination` is U8 and takes the source's size and attributes; it may be the source.
#pragma once

#include "filters/morphology/structuring_element.h"
#include "platform/services/images/images.h"

// 1 on the particles and on the background that has no way to the image's edge, else 0.
Status FillHolesImpl(const GRImage_struct* source, GRImage_struct* destination,
                     bool eightConnected);

// Removes the particles that touch the edge; the others keep their values. Clears the source's
// border.
Status RejectBorderImpl(GRImage_struct* source, GRImage_struct* destination, bool eightConnected);

// Keeps the particles of which something survives the erosions, or with `keepSmall` the others.
// The source needs a border of element.reach(), which is overwritten. Without erosions, or with an
// element of fewer than three positions, the source is copied.
Status SizeFilterImpl(GRImage_struct* source, GRImage_struct* destination,
                      const StructuringElement& element, int erosions, bool keepSmall,
                      bool eightConnected);
