#pragma once

#include <vector>

#include "frame/calls/export.h"
#include "patternmatching/candidates/match_report.h"

namespace PatternMatching {

// The frame of a C function that returns match records. `count` may be null.
inline PatternMatchRecord* ReturnMatches(uint32_t id, Steps steps, int32_t* count,
                                         FunctionRef<std::vector<PatternMatchRecord>()> find,
                                         const char* name = __builtin_FUNCTION()) {
  std::vector<PatternMatchRecord> matches;
  const auto copy = [&] { return CopyToCaller<PatternMatchRecord>(matches = find()); };
  PatternMatchRecord* records = CCallReturning(id, steps, copy, name);
  SetIfGiven(count, records ? matches.size() : 0);
  return records;
}

// The report stays empty if `find` throws.
inline void ReportCandidates(TypedArray1D<GWCandidate>& report, int32_t* count,
                             FunctionRef<std::vector<PatternMatchRecord>()> find) {
  report.Reset();
  SetIfGiven(count, 0);
  AssignCandidates(find(), report);
  SetIfGiven(count, report.size());
}

}  // namespace PatternMatching
