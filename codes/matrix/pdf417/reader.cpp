#include "codes/matrix/pdf417/reader.h"

#include <cmath>

#include "codes/matrix/pdf417/candidates.h"
#include "codes/matrix/pdf417/decoder.h"
#include "geometry/points.h"

namespace pdf417 {
namespace {

std::optional<Code2DReadResult> ReadCandidate(const PDF417Candidate& candidate, GreyView image) {
  auto [picture, leftMargin, topMargin] = RectifyCandidate(candidate, image);
  const int height = picture.height() - topMargin - kAcrossMargin;
  auto symbol = DecodeSymbol(std::move(picture));
  if (!symbol) return {};

  const Point_struct origin = candidate.topLeft;
  const double angle = std::atan2(candidate.topRight.y - origin.y, candidate.topRight.x - origin.x);
  Quadrilateral corners;
  for (int i = 0; i < 4; ++i) {
    const int right = symbol->cornerX[i] - leftMargin, down = i < 2 ? 0 : height;
    corners[i] = {int(origin.x + right * std::cos(angle) - down * std::sin(angle) + 0.5),
                  int(origin.y + right * std::sin(angle) + down * std::cos(angle) + 0.5)};
  }
  auto& [data, binaryData, correctedErrors, erasures] = symbol->message;
  return Code2DReadResult{OVRA_CODE2D_PDF417, binaryData, std::move(data), corners,
                          correctedErrors,    erasures,   symbol->rows,    symbol->columns};
}

// Bands of neighbouring angles may lead to the same symbol.
bool IsSameSymbol(const Code2DReadResult& first, const Code2DReadResult& second) {
  const auto corner = [](const Code2DReadResult& of, int i) {
    return PixelCentre(of.corners[i % 4]);
  };
  const PointDouble centre = (corner(second, 0) + corner(second, 2)) / 2;
  for (int i = 0; i < 4; ++i) {
    if (Cross(corner(first, i + 1) - corner(first, i), centre - corner(first, i)) < 0) return false;
  }
  return first.data == second.data;
}

}  // namespace
}  // namespace pdf417

Code2DReadResults ReadPDF417AtLevel(GreyView image, int /*level*/,
                                    const Code2DReadOptions& options) {
  using namespace pdf417;
  const EdgeMap edges(image);
  Code2DReadResults results;
  for (const PDF417Band& band : FindBands(edges)) {
    for (const PDF417Candidate& candidate : ExamineBand(edges, band)) {
      auto result = ReadCandidate(candidate, image);
      const auto isSame = [&](const auto& earlier) { return IsSameSymbol(earlier, *result); };
      if (!result || std::ranges::any_of(results, isSame)) continue;
      results.push_back(std::move(*result));
      if (!ReadsAll(options)) return results;
    }
  }
  return results;
}
