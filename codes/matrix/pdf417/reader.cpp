#include "codes/matrix/pdf417/reader.h"

#include <cmath>
#include <variant>

#include "codes/matrix/pdf417/candidates.h"
#include "codes/matrix/pdf417/decoder.h"
#include "codes/matrix/pdf417/survey.h"
#include "codes/matrix/support/first_success.h"

namespace pdf417 {
namespace {

// How far a symbol may go on above and below its place.
enum class Reach { kMargins, kItsHeight };

struct Reading {
  Code2DReadResults symbols;
  std::vector<PDF417Candidate> undecoded;  // places that show the ends of a symbol all the same
};

// Adds to `reading`, and returns whether it was a symbol.
bool ReadCandidate(const PDF417Candidate& candidate, GreyView image, Reach reach,
                   Reading& reading) {
  const Point_struct origin = candidate.topLeft;
  const int acrossMargin =
      reach == Reach::kMargins
          ? kAcrossMargin
          : int(std::hypot(candidate.bottomLeft.x - origin.x, candidate.bottomLeft.y - origin.y));
  const auto [strip, leftMargin, topMargin] = RectifyCandidate(candidate, image, acrossMargin);
  if (!ShowsEnds(strip)) return false;
  const int height = strip.height() - topMargin - acrossMargin;
  bool hasSureEnds;
  auto symbol = DecodeSymbol(strip.SampleAll(), hasSureEnds);
  if (!symbol) {
    if (hasSureEnds) reading.undecoded.push_back(candidate);
    return false;
  }

  const double angle = std::atan2(candidate.topRight.y - origin.y, candidate.topRight.x - origin.x);
  const auto inImage = [&](int right, int down) {
    return Point_struct{int(origin.x + right * std::cos(angle) - down * std::sin(angle) + 0.5),
                        int(origin.y + right * std::sin(angle) + down * std::cos(angle) + 0.5)};
  };
  Quadrilateral corners, extent;
  for (int i = 0; i < 4; ++i) {
    const int right = symbol->corners[i].x - leftMargin, down = symbol->corners[i].y - topMargin;
    const int placeEnd = i < 2 ? 0 : height;
    corners[i] = inImage(right, reach == Reach::kMargins ? placeEnd : down);
    extent[i] = inImage(right, i < 2 ? std::min(down, placeEnd) : std::max(down, placeEnd));
  }
  auto& [data, binaryData, correctedErrors, erasures] = symbol->message;
  reading.symbols.push_back({OVRA_CODE2D_PDF417, binaryData, std::move(data), corners,
                             correctedErrors, erasures, symbol->rows, symbol->columns, extent});
  return true;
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

// Reads `count` groups of places: up to the first that holds a symbol, unless all are wanted.
template <class PlacesOf>
Reading ReadPlaces(size_t count, const PlacesOf& placesOf, Reach reach, GreyView image,
                   const Code2DReadOptions& options) {
  std::vector<Reading> readings(count);
  const auto read = [&](const auto&, size_t i, const std::atomic<size_t>& firstRead) {
    for (const PDF417Candidate& candidate : placesOf(i)) {
      if (firstRead < i) return false;
      if (ReadCandidate(candidate, image, reach, readings[i]) && !ReadsAll(options)) return true;
    }
    return false;
  };
  const size_t cost = size_t(image.width) * image.height / 8;  // as many bytes could be moved
  const size_t last = FirstSuccess(
      count, cost, [] { return std::monostate(); }, read);
  Reading all;
  for (size_t i = 0; i < count && i <= last; ++i) {
    std::ranges::move(readings[i].symbols, std::back_inserter(all.symbols));
    std::ranges::move(readings[i].undecoded, std::back_inserter(all.undecoded));
  }
  return all;
}

}  // namespace
}  // namespace pdf417

Code2DReadResults PDF417Reader::Survey::ReadBands(GreyView image,
                                                  const Code2DReadOptions& options) {
  const auto placesOf = [&](size_t band) { return ExamineBand(edges, bands[band]); };
  auto [symbols, places] =
      pdf417::ReadPlaces(bands.size(), placesOf, pdf417::Reach::kMargins, image, options);
  undecoded = std::move(places);
  return symbols;
}

// A lower code in line with a symbol may begin and end the band that they share.
Code2DReadResults PDF417Reader::Survey::ReadBeyondBands(GreyView image,
                                                        const Code2DReadOptions& options) const {
  const auto placeOf = [&](size_t i) { return std::span(&undecoded[i], 1); };
  return pdf417::ReadPlaces(undecoded.size(), placeOf, pdf417::Reach::kItsHeight, image, options)
      .symbols;
}

Code2DReadResults PDF417Reader::ReadAtLevel(GreyView image, int level,
                                            const Code2DReadOptions& options) {
  return surveys_[level].emplace(image).ReadBands(image, options);
}

Code2DReadResults PDF417Reader::ReadHiddenAtLevel(GreyView image, int level,
                                                  const Code2DReadOptions& options) {
  constexpr int kLooks = 2;  // without the bars of one code, another's may still stand out
  Survey& survey = *surveys_[level];
  Code2DReadResults results = survey.ReadBeyondBands(image, options);
  for (int look = 0; look < kLooks && results.empty() && !survey.bands.empty(); ++look) {
    survey.edges.RemoveBands(survey.bands);
    survey.bands = FindBands(survey.edges);
    if (pdf417::IsTexture(survey.bands)) break;
    results = survey.ReadBands(image, options);
  }
  return results;
}
