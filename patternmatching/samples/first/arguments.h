// What the exports of the first generation share, and colour matching in part.
#pragma once

#include "frame/calls/rectangle_arguments.h"
#include "patternmatching/candidates/match_calls.h"
#include "patternmatching/candidates/match_report.h"
#include "patternmatching/samples/first/search/search.h"

namespace PatternMatching::First {

template <class Record>
std::span<const uint8_t> BytesOf(const Record& record) {
  return {reinterpret_cast<const uint8_t*>(&record), sizeof record};
}

// A mode with neither bit, other than 0, becomes that for shifts.
constexpr uint32_t SetupLearnPatternImpl(uint32_t mode) {
  return IsLearnMode(mode) ? mode : kShiftBit;
}

// A C function that matches: search(edges) gets the rectangle for ClipOptionalRectangle.
inline PatternMatchRecord* CMatchCall(uint32_t id, const GRImage_struct* image,
                                      const GRImage_struct* templateImage,
                                      const Rect_struct* rectangle, int32_t* matchCount,
                                      FunctionRef<Matches(std::span<const int32_t>)> search,
                                      const char* name = __builtin_FUNCTION()) {
  const Rect_struct given = rectangle ? *rectangle : Rect_struct{};
  const auto [left, top, right, bottom] = BoundsOf(given);
  const std::array edges{left, top, right, bottom};
  return ReturnMatches(
      id, {Read(image), Read(templateImage), NotNegative(given)}, matchCount,
      [&] { return search(edges); }, name);
}

}  // namespace PatternMatching::First
