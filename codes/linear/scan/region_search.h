// Reads a region that may hold a label, along one band after the other.
#pragma once

#include "codes/linear/scan/band_decoder.h"

namespace barcode {

class RegionSearch {
 public:
  RegionSearch(const GRImage_struct* image, const ReadRequest& request);

  // The bands are lengthened beyond the region, and so many lie beside the main one.
  std::optional<DecodedBarcode> ReadLocated(const BarcodeRegion& region, int bandCount);
  // The bands end with the region.
  std::optional<DecodedBarcode> ReadExactly(const ROI_struct* roi);

 private:
  struct Bands {
    TurnedBox box;
    double length;
    int count;  // beside the main one
    double resultHeight;
  };
  std::optional<DecodedBarcode> SearchBarcodeCandidates(const Bands& bands);

  const GRImage_struct* image_;
  const ReadRequest& request_;
  BandDecoder decoder_;
};

}  // namespace barcode
