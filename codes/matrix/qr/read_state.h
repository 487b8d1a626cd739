// What the searches of one QR read share.
#pragma once

#include "codes/matrix/qr/reader.h"

namespace qr {

class QRReadState {
 public:
  QRReadState(const GRImage_struct* image, const ROI_struct* roi, const ReadOptions& options);

  // Sets `reading` if the symbol decodes. Returns IsOver(). On several cores a place may wait for
  // more, until DecodeWaiting() at the end of the search; the first that decodes counts.
  bool SampleAndDecode(const Hypothesis& place);
  void DecodeWaiting();
  // A symbol has been read, or the attempts are used up.
  bool IsOver() const;
  // Nearly all symbols are read in one of the first places, before other cores could help, so these
  // do not wait.
  bool TriesAlone() const;
  // How many symbols to locate before the first of them is tried.
  size_t SymbolsTogether() const;

  const GRImage_struct* const image;
  const ROI_struct* const roi;
  const ReadOptions& options;
  const PixelPairs* pairs = nullptr;  // of the image, while places are searched for
  std::optional<Reading> reading;

 private:
  // The result does not count once `isFutile` becomes true.
  std::optional<Reading> Decode(const Hypothesis& place, SymbolSamplingImages& images,
                                FunctionRef<bool()> isFutile) const;

  SymbolSamplingImages images_;
  std::vector<Hypothesis> tried_;
  size_t decoded_ = 0;  // of these; the others wait
  int64_t modulesLeft_;
};

}  // namespace qr
