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
  // Half the template is added twice. Distances stay the same, but the rounding to floats decides
  // on candidates that lie just as far apart as the limit, which whole positions often do.
  const Point_struct half{width / 2, height / 2};
  for (const Candidate& c : candidates) {
    const auto [x, y] = CounterClockwiseTurn(c.angle * kDecimalRadiansPerDegree)
                            .About(PixelCentre(pivot), PixelCentre(half));
    placed.push_back({c, {float(c.x + half.x + x), float(c.y + half.y + y)}});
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
