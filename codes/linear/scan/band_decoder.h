// Reads one narrow band across a label, by the symbologies that are asked for.
#pragma once

#include <optional>

#include "codes/linear/decoded_barcode.h"
#include "codes/linear/read_request.h"
#include "codes/linear/scan/profiles.h"
#include "codes/linear/scan/trimming.h"
#include "codes/linear/scan/widths.h"

namespace barcode {

// Keeps its buffers from one band to the next.
class BandDecoder {
 public:
  BandDecoder(const GRImage_struct* image, const ReadRequest& request);

  // The most confident reading, in a box that is `height` high.
  std::optional<DecodedBarcode> DecodeCandidateLine(const TurnedBox& band, double height);

 private:
  bool IsSure() const { return best_.confidence == kFullConfidence; }
  void ScanByProfile();
  void ScanByEdges();
  void DecodeScan();
  void Try(const Symbology& symbology, Widths symbol, NarrowWidths narrow, bool reversed);
  void KeepElements(const Symbology& symbology, Widths symbol, bool reversed);

  const ReadRequest& request_;
  UprightView view_;
  EdgeSearch search_;
  std::vector<double> profile_, reversed_;
  std::vector<EdgeRecord> edges_;
  BarSpaceWidths scan_;
  UnitWidths units_;
  DecodedBarcode best_;
  double bestMiddle_ = 0;  // pixels from the start of the band
};

}  // namespace barcode
