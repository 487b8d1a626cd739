// From finder patterns to the places where a QR symbol may lie. Each search tries its places until
// the read is over, and does nothing if it already is.
#pragma once

#include "codes/matrix/qr/read_state.h"

namespace qr {

// The finders are of one polarity, the best first.
void LocateWithThreeFinders(QRReadState& state, std::span<const QRFinderCandidate> finders);
void LocateWithTwoFinders(QRReadState& state, const QRFinderCandidate& first,
                          const QRFinderCandidate& second);
void LocateMicroQR(QRReadState& state, std::span<const QRFinderCandidate> finders);

}  // namespace qr
