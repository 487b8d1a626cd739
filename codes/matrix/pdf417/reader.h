// The reader of PDF417 symbols.
#pragma once

#include <optional>

#include "codes/matrix/entry/read_codes.h"
#include "codes/matrix/pdf417/bands.h"
#include "codes/matrix/pdf417/candidates.h"

// Locates, cuts out and decodes PDF417 symbols of dark bars.
class PDF417Reader : public Code2DReader {
 public:
  Code2DReadResults ReadAtLevel(GreyView image, int level,
                                const Code2DReadOptions& options) override;
  // Those that the bars of other codes outshine.
  bool LooksForHidden() const override { return true; }
  Code2DReadResults ReadHiddenAtLevel(GreyView image, int level,
                                      const Code2DReadOptions& options) override;

 private:
  struct Survey {
    explicit Survey(GreyView image) : edges(image), bands(FindBands(edges)) {}

    Code2DReadResults ReadBands(GreyView image, const Code2DReadOptions& options);
    Code2DReadResults ReadBeyondBands(GreyView image, const Code2DReadOptions& options) const;

    pdf417::EdgeMap edges;
    std::vector<pdf417::PDF417Band> bands;
    // Places in the bands that show the ends of a symbol, but did not decode.
    std::vector<pdf417::PDF417Candidate> undecoded;
  };
  std::array<std::optional<Survey>, kCoarsestCode2DLevel + 1> surveys_;  // by level
};
