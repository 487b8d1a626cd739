/*
 * Finds a template at any angle by narrowing down candidates in ever costlier stages. A ring scan
 * proposes places and whole degrees, the region samples rescore them, the ring's profile corrects
 * each by up to a pixel and 5 degrees, and all samples give the final score. Candidates stay in
 * window coordinates, at the top left pixel of the unturned template, until Run turns them into
 * poses and adds the window's origin. The meaning of a score changes with the stage, so scores are
 * compared only within one.
 */
#include "geometry/turns.h"
#include "patternmatching/candidates/thinning.h"
#include "patternmatching/samples/first/search/search.h"
#include "patternmatching/samples/ring_scan.h"
#include "patternmatching/samples/search_window.h"
#include "platform/kernels/numbers.h"
#include "platform/kernels/vector_sums.h"
#include "platform/services/regions/angles.h"

namespace PatternMatching::First {
namespace {

// Holds references into the search and its template, so it must not outlive them. The template
// must have rotation data.
class RotationMatcher {
 public:
  explicit RotationMatcher(const SampledSearch& search)
      : search_(search),
        set_(*search.learnt.rotation),
        ring_{search.window, set_.ring, int(search.setup.leastContrast)} {
    if (search.setup.hasRanges) ring_.shifts = search.setup.sectors;
  }

  Matches Run() const {
    // Ranges can leave every sector closed, for example if all are reversed. Then nothing can
    // match.
    if (search_.setup.hasRanges && std::ranges::count(ring_.shifts, 0) == kRingSize) return {};
    RingSearch scan = ring_;  // an automatic contrast is for the scan alone
    if (scan.leastContrast == 0)
      scan.leastContrast =
          AutomaticContrast(search_.window, search_.learnt.greyRange, set_.ring.valueRange);
    Candidates found = ring_.SearchNeighbourhoods(scan.Scan(search_.Budget(300)));
    Rescore(found, {std::span(set_.regionValues).first(set_.regionCount), set_.regionSumOfSquares});
    // Twice the requested number goes on to the profile stage, but at least 20: for 3 requested it
    // is 20, for 15 it is 30.
    Thin(found, std::max<size_t>(2 * size_t(search_.requested), 20), /*keepsEquals=*/true);
    // The profile's scores are on a scale of their own, and the Rescore below replaces them.
    for (Candidate& candidate : found) candidate = BestByProfile(candidate);
    SortByScore(found);
    Rescore(found, {std::span(set_.values).first(set_.count), set_.sumOfSquares});
    Thin(found, search_.requested, /*keepsEquals=*/false);
    // The last Rescore used all samples, so a perfect score is the sum of squares of all of them
    // and not that of the region samples.
    search_.KeepReported(found, set_.sumOfSquares);

    Matches matches;
    for (const Candidate& candidate : found) {
      const Pose pose = search_.setup.subpixel ? Refined(candidate) : PoseOf(candidate);
      // The scan heeds the ranges only by whole sectors, and refinement can move an angle out of
      // its range, so the final angle is tested. Fewer matches than requested may remain.
      if (!search_.setup.Accepts(pose.degrees)) continue;
      const PointFloat position = ToFloat(PixelCentre(search_.origin) + pose.middle);
      matches.push_back(MatchAt(position, position, pose.degrees, candidate.score,
                                search_.learnt.width, search_.learnt.height));
    }
    return matches;
  }

 private:
  struct Pose {
    PointDouble middle;  // the template's pixel (width / 2, height / 2)
    double degrees;
  };

  // For the template at `origin`, turned about its point `pivot`.
  Pose PoseAbout(PointDouble pivot, PointDouble origin, double degrees) const {
    // At 0 degrees the turn changes nothing, and the result is the origin plus this point.
    const PointDouble middle = PixelCentre({search_.learnt.width / 2, search_.learnt.height / 2});
    return {origin + CounterClockwiseTurn(degrees * kDecimalRadiansPerDegree).About(pivot, middle),
            degrees};
  }
  Pose PoseOf(const Candidate& found) const {
    return PoseAbout(PixelCentre(set_.ring.centre), {found.x, found.y}, found.angle);
  }

  // 0 if more than an eighth of the samples lie outside.
  int32_t ScoreAtSamples(const Candidate& at, const SampleValues& samples) const {
    // Region samples come first in the set, so the same list of points serves for the region
    // values alone and for all values.
    const auto points = std::span(set_.points[int(at.angle)]).first(samples.values.size());
    std::array<uint16_t, kMostSamples> greys;
    if (!GatherOffsetPixelsU8(search_.window, points, {int(at.x), int(at.y)}, greys.data()))
      return 0;
    return samples.ScoreOf(std::span(greys).first(points.size()));
  }

  void Rescore(Candidates& candidates, const SampleValues& samples) const {
    for (Candidate& candidate : candidates) candidate.score = ScoreAtSamples(candidate, samples);
    // This also drops the candidates with too many samples outside, which score 0.
    std::erase_if(candidates, [](const Candidate& candidate) { return candidate.score <= 0; });
    SortByScore(candidates);
  }

  void Thin(Candidates& candidates, size_t limit, bool keepsEquals) const {
    RemoveCloseTurnedMatches(candidates, kLeastSquaredDistance, keepsEquals, search_.learnt.width,
                             search_.learnt.height, set_.ring.centre, limit);
  }

  // Within a pixel and 5 degrees.
  Candidate BestByProfile(const Candidate& start) const {
    constexpr int kReach = 5;
    const Point_struct first = ring_.FirstPosition(), last = ring_.LastPosition();
    const int left = int(start.x) - 1, top = int(start.y) - 1;
    Candidate best{.score = kLowest<double>};
    for (int x = std::max(left, first.x); x <= std::min(left + 2, last.x); ++x) {
      for (int y = std::max(top, first.y); y <= std::min(top + 2, last.y); ++y) {
        // The profile does not depend on the angle, so one serves for all 11 turns tried at this
        // position.
        const RingProfile profile = set_.ProfileAt(search_.window, {x, y});
        for (int turn = -kReach; turn <= kReach; ++turn) {
          // A whole turn is added to keep the remainder from being negative: 2 degrees with a turn
          // of -5 gives 357.
          const int degrees = (int(start.angle) + turn + kDegrees) % kDegrees;
          // The template's profile is stored three times around, so a turn is a mere offset
          // without wrapping: 359 degrees reads entries 359 to 718. The template's own factor is
          // the same for every turn and can be left out of the comparison.
          const auto score =
              double(profile.factor *
                     DotProductI16To64(profile.values, std::span(set_.profile).subspan(degrees)));
          if (score > best.score) best = {float(x), float(y), score, double(degrees)};
        }
      }
    }
    return best;
  }

  // By the phases of the ring's harmonic and of the square about it, unless they lead too far.
  Pose Refined(const Candidate& found) const {
    constexpr double kTooFar = 2;  // pixels and degrees
    const int x = int(found.x), y = int(found.y), degrees = int(found.angle);
    const Phasor harmonic = Coefficient<int16_t>(set_.ProfileAt(search_.window, {x, y}).values,
                                                 set_.harmonicTable.data());
    // A harmonic's phase moves as many times faster than the ring as its number says, hence the
    // division: with harmonic 6, a phase 9 degrees off means a turn of 1.5 degrees.
    const double turn =
        -ToDegrees(harmonic.AngleFrom(set_.angleReference[degrees])) / set_.harmonic;

    const RotatedPhaseTables& phase = set_.refinement;
    const EllipseWindow& window = phase.last.window;
    const int radius = set_.ring.radius, frequency = phase.frequencies[degrees];
    const auto [cx, cy] = set_.ring.centre;
    // The tables turn about a point half a pixel above and left of the ring's centre.
    const PointDouble toPivot{-0.5, -0.5},
        expected = TurnedCounterClockwise(toPivot, degrees * kDecimalRadiansPerDegree) - toPivot;
    const int left = std::clamp(x + cx - radius + RoundHalfAway(expected.x), 0,
                                search_.window.width - window.width);
    const int top = std::clamp(y + cy - radius + RoundHalfAway(expected.y), 0,
                               search_.window.height - window.height);
    const PointDouble shift = window.ShiftOf(
        search_.window.part(left, top, window.width, window.height), frequency,
        window.TablesAt(frequency), {phase.referenceX[degrees], phase.referenceY[degrees]});
    // Written as a negation so that a value that is not a number also falls back to the unrefined
    // pose.
    if (!(std::abs(shift.x) < kTooFar && std::abs(shift.y) < kTooFar && std::abs(turn) < kTooFar))
      return PoseOf(found);
    const double refined = WithinOneTurn(degrees + turn);
    // The shift was measured where the square was really taken, so the origin is derived from left
    // and top, which clamping may have moved away from the candidate. An angle just below 360 can
    // round to 360 as a float and is then given as 0.
    return PoseAbout(PixelCentre({cx, cy}) + toPivot,
                     PixelCentre({left + radius - cx, top + radius - cy}) + shift,
                     float(refined) < kDegrees ? refined : 0);
  }

  const SampledSearch& search_;
  const RotationRingSet& set_;
  RingSearch ring_;
};

}  // namespace

Matches MatchRotationInvariant(const SampledSearch& search) {
  ThrowUnless(search.learnt.rotation != nullptr, kRotationNotLearned);
  return RotationMatcher(search).Run();
}

}  // namespace PatternMatching::First
