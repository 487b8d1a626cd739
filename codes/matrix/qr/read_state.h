// What the searches of one QR read share.
#pragma once

#include "codes/matrix/qr/reader.h"

namespace qr {

class QRReadState {
 public:
  QRReadState(const GRImage_struct* image, const ROI_struct* roi, const ReadOptions& options);

  // Sets `reading` if the symbol decodes. Returns IsOver().
  bool SampleAndDecode(const Hypothesis& place);
  // A symbol has been read, or the attempts are used up.
  bool IsOver() const;

  const GRImage_struct* const image;
  const ROI_struct* const roi;
  const ReadOptions& options;
  std::optional<Reading> reading;

 private:
  SymbolSamplingImages images_;
  std::vector<Hypothesis> tried_;
  int64_t modulesLeft_;
};

}  // namespace qr
