// Reads a region that may hold a label, along several bands.
#pragma once

#include "codes/linear/scan/band_decoder.h"

namespace barcode {

class RegionSearch {
 public:
  RegionSearch(const GRImage_struct* image, const ReadRequest& request);

  // The bands are lengthened beyond the region. That of wide bars may be higher than the label.
  std::optional<DecodedBarcode> ReadLocated(const BarcodeRegion& region, bool wideBars);
  // The bands end with the region.
  std::optional<DecodedBarcode> ReadExactly(const ROI_struct* roi);

 private:
  struct Bands {
    TurnedBox box;
    double length;
    int count;  // beside the main two
    double resultHeight;
    bool fromMiddle = false;  // the main two also of an upright label
  };
  std::optional<DecodedBarcode> SearchBarcodeCandidates(const Bands& bands);

  const GRImage_struct* image_;
  const ReadRequest& request_;
  BandDecoder decoder_;
};

}  // namespace barcode
