#include "patternmatching/candidates/thinning.h"

#include "geometry/turns.h"

namespace PatternMatching {

void RemoveCloseMatches(Candidates& candidates, double squaredDistance, size_t limit) {
  const auto repeats = [=](const Candidate& better, const Candidate& other) {
    return SquaredDistance(better, other) < squaredDistance;
  };
  RemoveRepeats(candidates, repeats, limit);
}

void RemoveCloseTurnedMatches(Candidates& candidates, int squaredDistance, bool keepEqualScores,
                              int width, int height, Point_struct pivot, size_t limit) {
  struct Placed {
    Candidate given, middle;
  };
  std::vector<Placed> placed;
  for (const Candidate& c : candidates) {
    const auto [x, y] = CounterClockwiseTurn(c.angle * kDecimalRadiansPerDegree)
                            .About(PixelCentre(pivot), PixelCentre({width / 2, height / 2}));
    placed.push_back({c, {float(c.x + x), float(c.y + y)}});
  }
  const auto repeats = [&](const Placed& better, const Placed& other) {
    return !(keepEqualScores && better.given.score == other.given.score) &&
           SquaredDistance(better.middle, other.middle) < squaredDistance;
  };
  RemoveRepeats(placed, repeats, limit);
  candidates.resize(placed.size());
  std::ranges::transform(placed, candidates.begin(), &Placed::given);
}

}  // namespace PatternMatching
