/*
 * Finds local maxima by comparing each position with its neighbours and gathers them, scaled to
 * scores from 0 to 1, in a list of limited capacity.
 */
#include "patternmatching/candidates/peaks.h"

#include <algorithm>

namespace PatternMatching {

bool IsPeak(ScoreMap map, int x, int y, int allowance) {
  const uint16_t value = map(x, y);
  if (value == 0) return false;
  const int left = std::max(x - 1, 0), right = std::min(x + 1, map.width - 1);
  const int top = std::max(y - 1, 0), bottom = std::min(y + 1, map.height - 1);
  constexpr int kPixelsAtAnEdge = 6;
  // A full neighbourhood has 9 cells, one at an edge 3 by 2 = 6 and one in a corner 4, so the
  // count rejects corners and single rows. Two columns would give 2 by 3 = 6 as well, hence the
  // separate test of the width.
  if (map.width < 3 || (right - left + 1) * (bottom - top + 1) < kPixelsAtAnEdge) return false;
  int larger = 0;
  for (int row = top; row <= bottom; ++row) {
    for (int column = left; column <= right; ++column) larger += map(column, row) > value;
  }
  return larger <= allowance;
}

Candidates ScanScoreMapPeaksU16(ScoreMap map, int allowance, size_t capacity) {
  if (map.empty()) return {};
  BestCandidates peaks(capacity);
  const auto scan = [&](int left, int top, int right, int bottom) {
    for (int y = top; y <= bottom; ++y) {
      for (int x = left; x <= right; ++x) {
        if (map(x, y) != 0 && IsPeak(map, x, y, allowance))
          peaks.Insert({float(x), float(y), map(x, y) / kFullMapScore});
      }
    }
  };
  const int lastColumn = map.width - 1, lastRow = map.height - 1;
  for (int y : {0, lastRow}) scan(1, y, lastColumn - 1, y);
  for (int x : {0, lastColumn}) scan(x, 1, x, lastRow - 1);
  scan(1, 1, lastColumn - 1, lastRow - 1);
  return std::move(peaks).Take();
}

}  // namespace PatternMatching
