// Finds the finder patterns of QR symbols: squares whose sections through the middle read
// 1 : 1 : 3 : 1 : 1.
#pragma once

#include "codes/code_search.h"
#include "codes/matrix/qr/edge_traces.h"
#include "codes/matrix/sampling/symbol_region.h"
#include "codes/matrix/support/band_search.h"
#include "ovra/code_sampling.h"

namespace qr {

inline constexpr float kFinderModules = 7;
inline constexpr float kAngleTolerance = 0.2617994f;  // 15 degrees

struct QRFinderCandidate {
  PointFloat centre;
  float width, height;  // pixels
  float angle;          // of the width as first measured, radians
  int32_t polarity;     // CodePolarity_enum
  int32_t contrast;     // its weakest edge
  int32_t score;        // the strengths of its edges, less those of edges that should not be there
  float growth;         // the part of the width by which its own colour has spread, or below 0
  SymbolCorners corners{};  // clockwise on the screen
};
using FinderList = std::vector<QRFinderCandidate>;

struct FinderOptions {
  int32_t polarity;  // or OVRA_CODE_AUTO
  uint32_t minModuleSize, maxModuleSize;
  uint32_t edgeThreshold;
};

// The image is scanned once; what was found then serves for both polarities. The arguments outlive
// it, and `roi` may be null.
class FinderSearch {
 public:
  FinderSearch(const BandImage& image, const ROI_struct* roi, const FinderOptions& options);

  // The best first, so few that they can be combined in threes. None begins inside `covered`, which
  // is empty or has its corners clockwise.
  FinderList Find(int32_t polarity, std::span<const PointFloat> covered = {}) const;

  // Light on dark only if more than twice as many lines seem to cross the middle of such a pattern.
  int32_t LikelyPolarity() const;

 private:
  // An edge on a scan line that may be the outer side of a pattern.
  struct Crossing {
    EdgeTrace trace;  // still to be followed
    float module;
    int32_t contrast;
    bool isLikely;  // the edges that follow are where those of a pattern would be
  };
  class LineScan;
  class PatternCheck;

  template <class Scan>
  void ForEachLine(auto run) const;

  const BandImage& image_;
  const ROI_struct* roi_;
  const FinderOptions& options_;
  ScanLines lines_;
  std::vector<std::vector<Crossing>> crossings_;  // by line
};

// A bilinear search of one line.
EdgeSearch MakeFineSearch(uint32_t edgePolarity, uint32_t threshold);

// The edges that lead out of a symbol of this polarity.
constexpr uint32_t OutwardEdges(int32_t polarity) {
  return polarity == OVRA_CODE_DARK_ON_LIGHT ? OVRA_POLARITY_RISING : OVRA_POLARITY_FALLING;
}

// The whole part of a width in pixels, and one more if that is even.
inline uint32_t OddWidth(float pixels) { return Saturate<uint16_t>(pixels) | 1; }

// `angle`, in radians, turned by whole quarter turns to where it is nearest to 0.
float WithoutQuarterTurns(float angle);

// Where two lines meet, if at a right angle give or take `maxDeviation` degrees.
std::optional<PointFloat> SquareCorner(const LineFloat& first, const LineFloat& second,
                                       float maxDeviation);

}  // namespace qr
