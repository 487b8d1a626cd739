#include <numeric>

#include "codes/linear/grading/grading.h"

namespace barcode {
namespace {

// In modules. Free widths are the label's own means.
std::vector<double> IdealWidths(const DecodedBarcode& barcode) {
  std::vector<double> ideal(barcode.units.begin(), barcode.units.end());
  if (!barcode.symbology->HasFreeWidths()) return ideal;
  const double means[] = {MeanWidthOf(barcode, 1), MeanWidthOf(barcode, 2),
                          MeanWidthOf(barcode, 3)};
  const double narrowest = means[std::ranges::min(barcode.units) - 1];
  for (size_t i = 0; i < ideal.size(); ++i) ideal[i] = means[barcode.units[i] - 1] / narrowest;
  return ideal;
}

struct Mean {
  double sum = 0, count = 0;

  void Add(double value) { sum += value, ++count; }
  double value() const { return sum / count; }
};

// Adds, in half modules, how far each pair of neighbours from `first` on is from the nearest whole
// modules, two at least, or, with free widths, from its ideal width. One end of a character of as
// many spaces as bars has no part.
void MeasureEdgeDeviations(Widths widths, Widths ideal, bool hasFreeWidths, size_t first,
                           Mean& deviation) {
  const double moduleWidth = std::accumulate(widths.begin(), widths.end(), 0.0) /
                             std::accumulate(ideal.begin(), ideal.end(), 0.0);
  const size_t pairs = 2 * (BarCount(widths) - 1);
  for (size_t i = first; i < first + pairs; ++i) {
    const double pair = (widths[i] + widths[i + 1]) / moduleWidth;
    const double expected =
        hasFreeWidths ? ideal[i] + ideal[i + 1] : std::max(std::round(pair), 2.0);
    deviation.Add(2 * std::abs(pair - expected));
  }
}

}  // namespace

double MeanWidthOf(const DecodedBarcode& barcode, int units) {
  Mean width;
  for (size_t i = 0; i < barcode.units.size(); ++i) {
    if (barcode.units[i] == units) width.Add(barcode.widths[i]);
  }
  return width.value();
}

double ComputeDecodability(const DecodedBarcode& barcode) {
  const CharacterLayout& layout = barcode.symbology->layout;
  const std::vector<double> ideal = IdealWidths(barcode);
  const size_t count = ideal.size(), size = layout.size > 0 ? layout.size : count;
  // Each character counts with the mean of all up to it, so the first ones weigh most.
  Mean soFar, overall;
  for (size_t i = layout.leading; i + size + layout.trailing <= count; i += size + layout.gap) {
    if (2 * i + layout.centreGuard == count) i += layout.centreGuard;
    MeasureEdgeDeviations({&barcode.widths[i], size}, {&ideal[i], size},
                          barcode.symbology->HasFreeWidths(), /*first=*/i % 2, soFar);
    overall.Add(soFar.value());
  }
  return 1 - overall.value();
}

}  // namespace barcode
