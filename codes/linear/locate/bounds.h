// The outline of a label that was read.
#pragma once

#include "codes/linear/decoded_barcode.h"
#include "codes/linear/read_request.h"

namespace barcode {

// Seeks the ends of the bars, and lays the box over them. The box stays as it is if one is not
// found. The label was sought at `place`.
void RefineBarcodeBounds(const GRImage_struct* image, const ReadRequest& request,
                         const TurnedBox& place, double leastHeight, DecodedBarcode& barcode);

// Whether bars go on beside those that were read, so that these are a part of a label.
bool HasBarsBeside(const GRImage_struct* image, const ReadRequest& request,
                   const DecodedBarcode& barcode);

// The part of the area of `box` that lies in `other`.
double ShareWithin(const TurnedBox& box, const TurnedBox& other);

}  // namespace barcode
