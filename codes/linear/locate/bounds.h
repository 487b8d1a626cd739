// The outline of a label that was read.
#pragma once

#include "codes/linear/decoded_barcode.h"

namespace barcode {

// Seeks the ends of the bars up to `reach` from the centre, and lays the box over them. The box
// stays as it is if one is not found.
void RefineBarcodeBounds(const GRImage_struct* image, DecodedBarcode& barcode, double reach,
                         double leastHeight);

// The part of the area of `box` that lies in `other`.
double ShareWithin(const TurnedBox& box, const TurnedBox& other);

}  // namespace barcode
