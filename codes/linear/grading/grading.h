// The print quality of a label that was read; ovra/barcodes.h tells what is measured.
#pragma once

#include "codes/linear/decoded_barcode.h"

namespace barcode {

inline constexpr int kGradeA = 4, kGradeF = 0;
using BarcodeGrades = std::array<int, OVRA_BARCODE_GRADE_COUNT>;

// All F where the label cannot be measured.
BarcodeGrades GradeBarcode(const GRImage_struct* image, const DecodedBarcode& barcode,
                           const BarcodeReadOptions& options, int lineCount);

// 1 where similar edges lie as far apart as they should, 0 where they stray by half a module.
double ComputeDecodability(const DecodedBarcode& barcode);

bool CheckQuietZones(const GRImage_struct* image, const DecodedBarcode& barcode, int edgeThreshold);

// The mean width of the elements of this many units; NaN without any.
double MeanWidthOf(const DecodedBarcode& barcode, int units);

}  // namespace barcode
