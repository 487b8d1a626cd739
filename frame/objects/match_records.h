// What the matchers report, and the option lists that steer them.
#pragma once

#include <vector>

#include "frame/objects/host_array.h"
#include "ovra/match_records.h"

// A match as the engines and the host hold it; PatternMatchRecord describes the fields.
struct GWCandidate {
  GWCandidate() { corners.Resize(5); }

  PointFloat position{};
  float rotation = 0, scale = 0, score = 0;
  int32_t reserved = 0;
  TypedArray1D<PointFloat> corners;  // four, and the first again

  auto Arrays() { return std::tie(corners); }
};
static_assert(sizeof(GWCandidate) == 32 && sizeof(PatternMatchRecord) == 52);

inline PatternMatchRecord ToPatternMatchRecord(const GWCandidate& match) {
  PatternMatchRecord record{match.position, match.rotation, match.scale, match.score, {}};
  std::copy_n(match.corners.data(), std::min<size_t>(match.corners.size(), 4), record.corner);
  return record;
}

using OptionList = std::vector<AdvancedSetupDataOption_struct>;
using OptionSpan = std::span<const AdvancedSetupDataOption_struct>;

// A null pointer or a negative count gives an empty list.
inline OptionList CopyCallerOptions(const AdvancedSetupDataOption_struct* entries, int32_t count) {
  const OptionSpan options = CallerElements(entries, count);
  return {options.begin(), options.end()};
}

inline OptionSpan HostOptions(GWHandle options) {
  return HostElements<const AdvancedSetupDataOption_struct>(options);
}
