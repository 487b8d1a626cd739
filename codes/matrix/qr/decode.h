// From the modules of a QR symbol to its message: format, codewords, correction, segments.
#pragma once

#include <optional>

#include "codes/matrix/qr/bit_stream.h"
#include "codes/matrix/sampling/sampling_images.h"

namespace qr {

struct Decoded {
  QRModel_enum model;
  int version;
  bool mirrored;
  uint32_t errorCount;  // bits corrected in the last block
  Message message;
};

// `modules` are square. OVRA_QR_ANY_MODEL means Model 1 or 2. `mirror` is 0, 1 or OVRA_CODE_AUTO.
std::optional<Decoded> DecodeCellImage(const ModuleGrid& modules, QRModel_enum model,
                                       int32_t mirror);

}  // namespace qr
