/*
 * Doubles a value for each bar and adds 1, or 2 if wide: narrow, wide, narrow gives 1, 4, 9.
 */
#include "codes/linear/decoders/decoders.h"

namespace barcode {

Status DecodePharmacode(UnitWidths& units, bool, Decoding& decoding) {
  int value = 0;
  for (size_t i = 0; i < units.elements.size(); i += 2)
    value = 2 * value + (units.elements[i] == kPharmacodeWide ? 2 : 1);
  decoding.text = std::to_string(value);
  return kSuccess;
}

}  // namespace barcode
