// Checks of what a pattern search reports.
#pragma once

#include "testing/checks.h"
#include "testing/patterns.h"

// Exactly these parts, the best first, within that many pixels and degrees.
template <class Match>
testing::AssertionResult AreAt(const std::vector<Match>& matches,
                               const std::vector<PartPose>& parts, double tolerance = 0.15) {
  const auto isFound = [&](const PartPose& part) {
    return std::ranges::any_of(matches, [&](const Match& match) {
      return std::hypot(match.position.x - part.x, match.position.y - part.y) <= tolerance &&
             std::abs(std::remainder(match.rotation - part.degrees, 360)) <= tolerance &&
             match.rotation >= 0 && match.rotation < 360;
    });
  };
  if (matches.size() == parts.size() && std::ranges::all_of(parts, isFound) &&
      std::ranges::is_sorted(matches, std::greater{}, &Match::score))
    return testing::AssertionSuccess();
  testing::AssertionResult failure = testing::AssertionFailure();
  for (const Match& match : matches) {
    failure << "\n(" << match.position.x << ", " << match.position.y << ") at " << match.rotation
            << " scores " << match.score;
  }
  return failure;
}

template <class Match>
std::string BitsOf(const std::vector<Match>& matches) {
  return {reinterpret_cast<const char*>(matches.data()), std::span(matches).size_bytes()};
}
