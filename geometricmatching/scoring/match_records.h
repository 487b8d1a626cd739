// The matches of both geometric matchers as callers receive them.
#pragma once

#include "geometricmatching/scoring/match.h"
#include "gw/geometric_match.h"

namespace GeometricMatching {

GeometricMatchResult_struct ResultOf(const GeometricMatch& match);
// Into an array of GW_GeometricMatch.
void FillHostMatches(const Matches& matches, GWHandle handle);

// For the C records that have the three real-world fields.
void AddCalibratedMatchFields(const GeometricMatch& calibrated, auto& record) {
  record.position = calibrated.position, record.angle = calibrated.angle;
  std::copy_n(calibrated.corners.begin(), 4, record.corners);
}

}  // namespace GeometricMatching
