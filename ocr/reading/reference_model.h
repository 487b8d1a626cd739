// Grades a shape against a reference: ink that is missing or added costs by its distance from the
// reference's outline, and a stroke or a gap that is lost costs its whole weight.
#pragma once

#include "ocr/reading/masks.h"

namespace Ocr {

class ReferenceModel {
 public:
  explicit ReferenceModel(const Masks& reference);

  // 0 to 1000.
  int Score(const Masks& character) const;

 private:
  using Row = std::array<uint8_t, kMaskSamples>;

  // The strokes of the reference, or its gaps.
  struct Side {
    explicit Side(const Masks& bits);

    Masks masks;
    std::array<Row, 2 * kMaskLines> tolerance;  // the distance to the other side, at most 4
    std::array<Row, 2 * kMaskLines> penalty{};  // the largest tolerance of each run
    int total = 0;                              // of the penalties
  };

  // What has become of one side's pixels in a row.
  struct Loss {
    Row penalty{};
    uint32_t joined = 0;  // the runs of the other side that have run together through them
  };

  static Loss MatchRowRuns(const Side& side, int row, uint32_t lost);

  Side strokes_, gaps_;
};

}  // namespace Ocr
