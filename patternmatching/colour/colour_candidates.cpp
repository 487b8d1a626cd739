// Matches depend on the order in which windows are visited.
#include "patternmatching/colour/colour_candidates.h"

#include "patternmatching/candidates/thinning.h"

namespace PatternMatching::Colour {
namespace {

// Left, right, up and down, and the diagonals, in pairs of opposites.
constexpr Point_struct kDirections[] = {{-1, 0},  {1, 0}, {0, -1}, {0, 1},
                                        {-1, -1}, {1, 1}, {1, -1}, {-1, 1}};

// Zero is a perfect match in both measures: ScoreOfDistance makes 1000 of distance 0 and nothing
// of distance 2.
struct Difference {
  double distance;
  double ofDominant[2];  // the relative differences of the two largest bins
};

// The windows of the region, as one entry of the template sees them.
class WindowJudge {
 public:
  WindowJudge(const WindowSearch& search, uint32_t strategy)
      : entry(search.block.entries[search.sensitivity][strategy]),
        window_(search.region, search.block.width, search.block.height, entry.sought.step) {}

  Difference At(Point_struct corner) {
    ColorSpectrum seen = entry.sought.Of(window_.MoveTo(corner));
    seen.Smooth();
    Difference difference{entry.sought.DistanceTo(seen), {}};
    // With fewer than two dominant bins the rest stays 0 and so passes the limits of the scan.
    // Shares of 0.4 and 0.1 differ by 0.3 / 0.4 = 0.75.
    for (int i = 0; i < std::min(entry.dominant.count, 2); ++i) {
      const double own = entry.dominant.shares[i], other = seen.shares[entry.dominant.bins[i]];
      difference.ofDominant[i] = std::abs(own - other) / std::max(own, other);
    }
    return difference;
  }

  // Declared before window_, because members are initialised in this order and window_ takes its
  // step from here.
  const ColorFeatureEntry& entry;

 private:
  SlidingWindow window_;
};

bool AreWithin(Point_struct a, Point_struct b, int reachX, int reachY) {
  return std::abs(a.x - b.x) <= reachX && std::abs(a.y - b.y) <= reachY;
}

bool Overlap(const ColorFeatureBlock& block, Point_struct a, Point_struct b) {
  return AreWithin(a, b, block.width - 1, block.height - 1);
}

// A window that is much better than the first one that it overlaps takes its place, and one that is
// much worse is dropped.
void AddOrUpdate(const WindowSearch& search, const ColorCandidate& window, ColourCandidates& list) {
  // Against a rival of 400 a window must exceed 600 to replace it, and is dropped at 280 or less.
  // Anything between may join the list beside it.
  constexpr double kMuchBetter = 1.5, kMuchWorse = 0.7;
  const auto rival = std::ranges::find_if(list, [&](const ColorCandidate& other) {
    return Overlap(search.block, window.corner, other.corner);
  });
  if (rival != list.end()) {
    // The scan lets only distances below 1.5 through, so the rival scores at least 250 and is
    // never 0.
    const double ratio = double{window.colourScore} / rival->colourScore;
    // The winner takes over the rival's place, which may be too far back for its score. Run sorts
    // the list before it relies on the order.
    if (ratio > kMuchBetter) *rival = window;
    if (ratio > kMuchBetter || ratio <= kMuchWorse) return;
  }
  const auto isNoWorse = [&](const ColorCandidate& c) {
    return c.colourScore >= window.colourScore;
  };
  // Sixty requested matches give room for 500 + 25 * 10 = 750 windows; up to 50 leave it at 500.
  const int64_t capacity = 500 + 25 * std::max<int64_t>(search.requested - 50, 0);
  if (std::ssize(list) >= capacity) {
    if (isNoWorse(list.back())) return;
    list.pop_back();
  }
  // Searching from the back puts a window behind those of equal score that came earlier. If none
  // is as good, base() is the front.
  list.insert(std::find_if(list.rbegin(), list.rend(), isNoWorse).base(), window);
}

ColourCandidates ScanColorWindows(const WindowSearch& search) {
  constexpr double kFarthest = 1.5, kMostDifference = 0.8;
  WindowJudge judge(search, search.strategy);
  // The last position is added whatever the step, so that the right and bottom edges are covered:
  // a last of 10 with step 4 gives 0, 4, 8, 10. It comes twice when the step divides it.
  const auto stops = [](int last, int step) {
    std::vector<int> all;
    for (int at = 0; at <= last; at += step) all.push_back(at);
    all.push_back(last);
    return all;
  };
  ColourCandidates list;
  for (const int y : stops(search.last.y, judge.entry.scanStep.y)) {
    for (const int x : stops(search.last.x, judge.entry.scanStep.x)) {
      const auto [distance, ofDominant] = judge.At({x, y});
      if (distance < kFarthest && ofDominant[0] < kMostDifference &&
          ofDominant[1] < kMostDifference)
        AddOrUpdate(search, {{x, y}, float(std::trunc(ScoreOfDistance(distance)))}, list);
    }
  }
  return list;
}

// Moves windows while their colours get more like the template's.
class ClimbingPass {
 public:
  // The fine pass compares by entry 0 and the coarse one by entry 2, whatever strategy is asked
  // for; that one still chooses the row of thresholds.
  ClimbingPass(const WindowSearch& search, bool fine)
      : search_(search),
        row_(search.block.rows[search.strategy]),
        fine_(fine),
        judge_(search, /*strategy=*/fine ? 0 : 2) {}

  // Climbs from the best candidate down, so that weaker ones give way to the windows already in
  // done_. That list is moved out at the end, so an object serves for one run.
  ColourCandidates Run(ColourCandidates candidates) {
    SortBy(&ColorCandidate::colourScore, candidates);
    const int64_t limit = fine_ ? 5 * search_.requested + 5 : 10 * search_.requested;
    for (ColorCandidate& candidate : candidates) {
      if (std::ssize(done_) == limit) break;
      if (IsTaken(candidate.corner)) continue;
      Refine(candidate);
      done_.push_back(candidate);
    }
    return std::move(done_);
  }

 private:
  bool IsTaken(Point_struct corner) const {
    // A block of 57 by 61 gives 45 and 48 pixels, and a window is taken only if it is within both.
    const int reachX = int(0.8 * search_.block.width), reachY = int(0.8 * search_.block.height);
    return std::ranges::any_of(done_, [&](const ColorCandidate& c) {
      return AreWithin(corner, c.corner, reachX, reachY);
    });
  }

  void Refine(ColorCandidate& candidate) {
    // The score so far may come from another entry, so the start is judged anew before any step is
    // compared with it.
    const Difference start = judge_.At(candidate.corner);
    ofLargestBin_ = start.ofDominant[0];
    candidate.colourScore = float(ScoreOfDistance(start.distance));
    if (candidate.colourScore <= 0) return;
    float before;
    do {
      before = candidate.colourScore;
      // The opposite direction is tried only if the first brought no gain. The coarse pass makes
      // one round without the diagonals; the fine pass repeats its rounds while they raise the
      // score.
      for (int direction = 0; direction < (fine_ ? 8 : 4); direction += 2) {
        if (!Climb(candidate, kDirections[direction])) Climb(candidate, kDirections[direction + 1]);
      }
    } while (fine_ && candidate.colourScore > before && !wentTooFar_);
  }

  // Better windows take smaller steps: 4, 2 and 1 pixels in the fine pass, 3, 2 and 1 times the
  // sampling step in the coarse one.
  int StepAt(double score) const {
    int stage = 2;
    if (score > row_.mid) stage = 1;
    if (score >= row_.high) stage = 0;
    return fine_ ? 1 << stage : (stage + 1) * judge_.entry.sought.step;
  }

  // Returns whether a step brought a gain.
  bool Climb(ColorCandidate& candidate, Point_struct direction) {
    const bool heedsDominant = search_.strategy == 1 || search_.strategy == 2;
    const Point_struct start = candidate.corner;
    const int step = StepAt(candidate.colourScore);
    double distance = (1000.0 - candidate.colourScore) * 0.002;  // ScoreOfDistance turned round
    bool gained = false, atEdge = false;
    // Only an axis that moves can reach the edge, so a window may climb along a border. With a
    // last of 10, a step of 4 from 8 ends at 10 and is the final one.
    const auto advanced = [&](int at, int sense, int last) {
      at += sense * step;
      atEdge |= sense != 0 && (at < 1 || at >= last);
      return std::clamp(at, 0, last);
    };
    while (!atEdge) {
      const Point_struct next{advanced(candidate.corner.x, direction.x, search_.last.x),
                              advanced(candidate.corner.y, direction.y, search_.last.y)};
      const bool tooFar = !AreWithin(next, start, row_.farthestX, row_.farthestY);
      wentTooFar_ |= tooFar;
      // The candidate itself joins done_ only after Refine, so it does not block its own way.
      if (tooFar || IsTaken(next)) break;
      const auto [there, ofDominant] = judge_.At(next);
      // Equal distances go on, which crosses plateaus. Strategies 1 and 2 also accept a greater
      // distance if the largest bin comes closer to the template's.
      if (there > distance && (!heedsDominant || ofDominant[0] >= ofLargestBin_)) break;
      gained |= there < distance && (!heedsDominant || ofDominant[0] <= ofLargestBin_);
      if (atEdge && there >= distance) break;
      candidate.corner = next;
      distance = there;
      ofLargestBin_ = ofDominant[0];
    }
    candidate.colourScore = float(ScoreOfDistance(distance));
    return gained;
  }

  const WindowSearch& search_;
  const ColorSearchRow& row_;
  bool fine_;
  WindowJudge judge_;
  ColourCandidates done_;
  double ofLargestBin_ = 0;  // the relative difference where the candidate stands
  bool wentTooFar_ = false;  // for any candidate so far
};

}  // namespace

void SortBy(float ColorCandidate::*score, ColourCandidates& candidates) {
  std::vector<float> keys;
  for (const ColorCandidate& candidate : candidates) keys.push_back(candidate.*score);
  // Copied because the output overwrites the list. Writing from the back turns the ascending order
  // round.
  const ColourCandidates unsorted = candidates;
  std::ranges::transform(IndexSortAscending(keys), candidates.rbegin(),
                         [&](int index) { return unsorted[index]; });
}

ColourCandidates FindColorCandidates(const WindowSearch& search, bool toThePixel) {
  ColourCandidates candidates = ClimbingPass(search, /*fine=*/false).Run(ScanColorWindows(search));
  SortBy(&ColorCandidate::colourScore, candidates);
  // For strategy 1 nothing counts as a repeat, and only the limit cuts the list: 3 * 2 + 5 = 11
  // for two requested matches.
  const auto repeats = [&](const auto& a, const auto& b) {
    return search.strategy != 1 && Overlap(search.block, a.corner, b.corner);
  };
  RemoveRepeats(candidates, repeats, 3 * search.requested + 5);
  // The fine pass returns the windows in the order in which it climbed, which their new scores
  // need not follow.
  return toThePixel ? ClimbingPass(search, /*fine=*/true).Run(candidates) : candidates;
}

}  // namespace PatternMatching::Colour
