// Finds the places where many cells share one direction of the gradient. Failures are thrown.
#pragma once

#include "codes/linear/boxes.h"
#include "codes/linear/read_request.h"

namespace barcode {

struct LocatedRegions {
  std::vector<BarcodeRegion> regions;  // the best first, at 0 to 180 degrees or the angle of `roi`
  bool smallArea = false;              // too small for a search: all of it is the one region
};

// Wide bars are sought apart, as that joins labels beside each other. The cells of the last search
// are larger, for bars so wide that the windows of the others hold hardly more than one.
enum class SearchFor { kAnyBars, kWideBars, kWidestBars };

LocatedRegions LocateBarcodeRegions(const GRImage_struct* image, const ROI_struct* roi,
                                    const ReadRequest& request, SearchFor bars);

}  // namespace barcode
