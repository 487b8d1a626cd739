// What one call reads, and from what paper.
#pragma once

#include <algorithm>
#include <vector>

#include "codes/linear/decoders/symbologies.h"

namespace barcode {

struct ReadRequest {
  BarcodeReadOptions options;
  std::vector<const Symbology*> symbologies;
  int32_t maxCount;
  bool validate;
  float white;  // the level of paper in the image

  bool Wants(BarcodeType_enum type) const {
    return std::ranges::count(symbologies, type, &Symbology::type) > 0;
  }
  bool WantsOnly(BarcodeType_enum type) const { return symbologies.size() == 1 && Wants(type); }
  // A strength or level that suits images of 8 bits.
  double Scaled(double levels) const { return levels * white / 255; }
};

}  // namespace barcode
