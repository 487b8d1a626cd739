// Turns the data codewords of a QR symbol into its segments.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "ovra/qr.h"
#include "platform/services/runtime/status.h"

namespace qr {

struct QRSegment {
  QRSegmentType_enum type;
  uint32_t value = 0;
  std::string text{};
};

// QRCodeReport_struct describes the fields.
struct Message {
  std::vector<QRSegment> segments;
  QRSegmentType_enum dataType = OVRA_QR_FNC1_FIRST;
  uint32_t applicationIndicator = UINT32_MAX, eciDesignator = 0;
  uint32_t appendPosition = 0, appendTotal = 0, appendParity = 0;

  std::string Text() const;
};

// Any codewords will do: kQrBadDataMode or kQrDataDamaged for a stream that is malformed, and
// kQrModel1ModeNotSupported for a leading ECI in Model 1.
// `version` is one that the model has.
Status DecodeBitStream(std::span<const uint8_t> codewords, QRModel_enum model, int version,
                       Message& message);

}  // namespace qr
