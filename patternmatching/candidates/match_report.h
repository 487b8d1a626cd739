// From a search's candidates to the records that callers get.
#pragma once

#include "calibration/view/view.h"
#include "frame/objects/match_records.h"
#include "patternmatching/candidates/candidate.h"

namespace PatternMatching {

// For a candidate at the centre of a template of that size.
PatternMatchRecord ReportMatch(const Candidate& found, int width, int height);

// Moves the position by the offset, which turns with the match, and then adds the degrees. The
// corners stay.
void ApplyMatchOffset(PatternMatchRecord& match, PointFloat offset, double degrees);

// In real-world units, with an angle above 0 and up to 360; as it is without a calibration.
PatternMatchRecord ConvertMatchToCalibratedReport(PatternMatchRecord match,
                                                  const ImageCalibrationView& calibration);

void AssignCandidates(std::span<const PatternMatchRecord> matches,
                      TypedArray1D<GWCandidate>& report);

}  // namespace PatternMatching
