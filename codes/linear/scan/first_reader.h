// The reader of one label of a known symbology that fills its region; see ovraReadBarcode.
#pragma once

#include <optional>

#include "codes/linear/decoders/decoders.h"
#include "platform/services/images/images.h"
#include "platform/services/regions/roi.h"

namespace barcode {

// After a failure `reading` is what the last decoder left, if any ran.
Status ReadBarcodeEngine(const GRImage_struct* image, const ROI_struct* roi, uint32_t type,
                         bool validate, std::optional<Reading>& reading);

}  // namespace barcode
