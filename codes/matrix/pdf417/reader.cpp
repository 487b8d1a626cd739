#include "codes/matrix/pdf417/reader.h"

#include <cmath>
#include <variant>

#include "codes/matrix/pdf417/candidates.h"
#include "codes/matrix/pdf417/decoder.h"
#include "codes/matrix/pdf417/survey.h"
#include "codes/matrix/support/first_success.h"

namespace pdf417 {
namespace {

std::optional<Code2DReadResult> ReadCandidate(const PDF417Candidate& candidate, GreyView image) {
  const auto [strip, leftMargin, topMargin] = RectifyCandidate(candidate, image);
  if (!ShowsEnds(strip)) return {};
  const int height = strip.height() - topMargin - kAcrossMargin;
  auto symbol = DecodeSymbol(strip.SampleAll());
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

// Bands whose widths add up to more than kMostDiagonals times the image's diagonal come of texture,
// and to look through them all would take seconds. Where a symbol lies among other codes, they
// reach a third of that.
bool IsTexture(std::span<const PDF417Band> bands) {
  constexpr int kMostDiagonals = 8;
  int bins = 0;
  for (const PDF417Band& band : bands) bins += band.lastBin - band.firstBin;
  return bins > kMostDiagonals * kDistanceBins;
}

// The symbols in the first band that shows one, or in all bands.
Code2DReadResults ReadBands(const EdgeMap& edges, std::span<const PDF417Band> bands, GreyView image,
                            const Code2DReadOptions& options) {
  std::vector<Code2DReadResults> found(bands.size());
  const auto read = [&](const auto&, size_t i, const std::atomic<size_t>& firstRead) {
    for (const PDF417Candidate& candidate : ExamineBand(edges, bands[i])) {
      if (firstRead < i) return false;
      auto result = ReadCandidate(candidate, image);
      if (!result) continue;
      found[i].push_back(std::move(*result));
      if (!ReadsAll(options)) return true;
    }
    return false;
  };
  const size_t cost = size_t(image.width) * image.height / 8;  // as many bytes could be moved
  const size_t last = FirstSuccess(
      bands.size(), cost, [] { return std::monostate(); }, read);
  Code2DReadResults results;
  for (size_t i = 0; i < bands.size() && i <= last; ++i)
    std::ranges::move(found[i], std::back_inserter(results));
  return results;
}

}  // namespace
}  // namespace pdf417

Code2DReadResults PDF417Reader::ReadAtLevel(GreyView image, int level,
                                            const Code2DReadOptions& options) {
  const auto& [edges, bands] = surveys_[level].emplace(image);
  return pdf417::ReadBands(edges, bands, image, options);
}

Code2DReadResults PDF417Reader::ReadHiddenAtLevel(GreyView image, int level,
                                                  const Code2DReadOptions& options) {
  constexpr int kLooks = 2;  // without the bars of one code, another's may still stand out
  auto& [edges, bands] = *surveys_[level];
  Code2DReadResults results;
  for (int look = 0; look < kLooks && results.empty() && !bands.empty(); ++look) {
    edges.RemoveBands(bands);
    bands = FindBands(edges);
    if (pdf417::IsTexture(bands)) break;
    results = pdf417::ReadBands(edges, bands, image, options);
  }
  return results;
}
