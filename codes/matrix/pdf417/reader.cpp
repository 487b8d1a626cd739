#include "codes/matrix/pdf417/reader.h"

#include <cmath>

#include "codes/matrix/pdf417/candidates.h"
#include "codes/matrix/pdf417/decoder.h"

namespace pdf417 {
namespace {

std::optional<Code2DReadResult> ReadCandidate(const PDF417Candidate& candidate, GreyView image) {
  auto [picture, leftMargin, topMargin] = RectifyCandidate(candidate, image);
  const int height = picture.height() - topMargin - kAcrossMargin;
  auto symbol = DecodeSymbol(std::move(picture));
  if (!symbol) return {};

  const Point_struct origin = candidate.topLeft;
  const double angle = std::atan2(candidate.topRight.y - origin.y, candidate.topRight.x - origin.x);
  const auto inImage = [&](int right, int down) {
    return Point_struct{int(origin.x + right * std::cos(angle) - down * std::sin(angle) + 0.5),
                        int(origin.y + right * std::sin(angle) + down * std::cos(angle) + 0.5)};
  };
  Quadrilateral corners, extent;
  for (int i = 0; i < 4; ++i) {
    const int right = symbol->corners[i].x - leftMargin, down = symbol->corners[i].y - topMargin;
    corners[i] = inImage(right, i < 2 ? 0 : height);
    extent[i] = inImage(right, i < 2 ? std::min(down, 0) : std::max(down, height));
  }
  auto& [data, binaryData, correctedErrors, erasures] = symbol->message;
  return Code2DReadResult{
      OVRA_CODE2D_PDF417, binaryData,   std::move(data), corners, correctedErrors,
      erasures,           symbol->rows, symbol->columns, extent};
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
      if (!result) continue;
      results.push_back(std::move(*result));
      if (!ReadsAll(options)) return results;
    }
  }
  return results;
}
