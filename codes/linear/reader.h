// Finds and reads labels; see ovraReadBarcode2.
#pragma once

#include "codes/linear/decoded_barcode.h"

namespace barcode {

// From the top down. Failures are thrown.
std::vector<DecodedBarcode> ReadBarcode2Engine(const GRImage_struct* image, const ROI_struct* roi,
                                               const BarcodeReadOptions& options,
                                               std::span<const uint32_t> types, int32_t maxCount,
                                               bool validate);

}  // namespace barcode
