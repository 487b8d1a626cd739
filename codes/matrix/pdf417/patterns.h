// Recognises the patterns of PDF417 in the edges of a scan line.
#pragma once

#include <optional>
#include <span>

#include "codes/matrix/pdf417/symbol_characters.h"

namespace pdf417 {

// Ascending, in 1/256 pixel, as are all positions and module widths.
using Edges = std::span<const int32_t>;

inline constexpr int kCharacterModules = 17, kCharacterEdges = 9, kStopEdges = 10;

// These look at the first kCharacterEdges edges. A quality is 65536 for exact widths, and falls to
// 0 as any of them nears the middle between two whole modules.
inline int ModuleWidthOf(Edges edges) { return (edges[8] - edges[0]) / kCharacterModules; }
std::optional<int> MatchStart(Edges edges);
std::optional<int> MatchStop(Edges edges);

struct Codeword {
  int cluster, value, quality;
};
// From the widths of the bars and spaces.
std::optional<Codeword> DecodeCodewordWidths(Edges edges);
// From the distances between like edges, which spreading ink leaves alone.
std::optional<Codeword> DecodeCodewordPairs(Edges edges);

struct RowEnds {
  bool reversed;                   // the start pattern is on the right
  std::optional<int> left, right;  // the outer edges of the patterns that were found
  int quality;
  int moduleWidth;  // of the start pattern or, without it, of the stop pattern
};
// Reads a whole row both ways. Up to four stray edges may lie outside either pattern, so that only
// the first and the last kEndEdges count.
inline constexpr int kMostStrayEdges = 4, kEndEdges = kStopEdges + kMostStrayEdges;
std::optional<RowEnds> FindStartStop(Edges edges);

// The middle of the windows of window / 2 bins to either side that hold most; the middle of the
// histogram when none holds anything.
int WindowPeak(std::span<const int> histogram, int window);

}  // namespace pdf417
