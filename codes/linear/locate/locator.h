// Finds the places where many cells share one direction of the gradient. Failures are thrown.
#pragma once

#include "codes/linear/boxes.h"
#include "ovra/barcodes.h"

namespace barcode {

struct LocatedRegions {
  std::vector<BarcodeRegion> regions;  // the best first, at 0 to 180 degrees or the angle of `roi`
  bool smallArea = false;              // too small for a search: all of it is the one region
};

LocatedRegions LocateBarcodeRegions(const GRImage_struct* image, const ROI_struct* roi,
                                    const BarcodeReadOptions& options, bool several, bool wideBars);

}  // namespace barcode
