// The votes of one angle are the edges that lines of that direction cross, by the lines' distance.
// A symbol raises them from its first line to its last:
//
//                   top ________________ tail
//                      |    plateau     |
//     quiet zone       |                |       quiet zone
//   ______________ foot|                |___________________
//                    start             end            -> bin
//
// Its start is noticed as a peak of StepFilter, and its end is looked for inwards from there.
//
// Lengths are in bins, of which there are 320 along the longer side of the picture.
#include "codes/matrix/datamatrix/first/bands.h"

#include <cmath>
#include <numeric>

namespace {

constexpr int kAngles = HoughLines::kAngles, kBins = HoughLines::kBins;
using Votes = HoughLines::Votes;

constexpr int kLeastStep = 20;  // votes
constexpr int kShortestBand = 50;
constexpr size_t kPeaksPerAngle = 5, kPeaksInAll = 10;  // those that are measured

struct StepPeak {
  int bin, angle;
  int step;  // positive where a band begins, negative where it ends
  int Strength() const { return std::abs(step); }
};
using Peaks = std::vector<StepPeak>;  // the strongest first

// The votes of `window` bins after each bin less those before it.
Votes StepFilter(const Votes& votes, int window) {
  std::array<int32_t, kBins + 1> before{};
  std::partial_sum(votes.begin(), votes.end(), before.begin() + 1);
  const auto sumFrom = [&](int first) { return before[first + window] - before[first]; };
  Votes steps{};
  for (int bin = window; bin < kBins - window; ++bin)
    steps[bin] = sumFrom(bin + 1) - sumFrom(bin - window);
  return steps;
}

bool IsPeak(const std::vector<Votes>& steps, int bin, int angle) {
  // Beyond the first and the last angle, distances run backwards. The true mirror image of a bin is
  // kBins - bin; this one lies so far out that a peak there mostly has no neighbours.
  constexpr int kMirrorSum = 512;
  const int strength = std::abs(steps[angle][bin]);
  if (strength < kLeastStep) return false;
  for (const int other : {angle, angle - 1, angle + 1}) {
    const int middle = other < 0 || other == kAngles ? kMirrorSum - bin : bin;
    for (int at = middle - 1; at <= std::min(middle + 1, kBins - 1); ++at) {
      if (std::abs(steps[(other + kAngles) % kAngles][at]) > strength) return false;
    }
  }
  return true;
}

// Peaks of one angle arrive by ascending bin. Of two close ones the stronger stays, and both may if
// the strength of another peak lies between theirs.
void InsertPeak(Peaks& peaks, const StepPeak& peak, size_t limit) {
  constexpr int kLeastDistance = 16;
  auto at = peaks.begin();
  for (; at != peaks.end(); ++at) {
    if (at->angle == peak.angle && peak.bin - at->bin < kLeastDistance) {
      if (at->Strength() < peak.Strength()) *at = peak;
      return;
    }
    if (at->Strength() <= peak.Strength()) break;
  }
  peaks.insert(at, peak);
  if (peaks.size() > limit) peaks.pop_back();
}

// Of the bins `first` to `last` that exist; 0 if there is none.
double MeanVotes(const Votes& votes, int first, int last) {
  first = std::max(first, 0);
  last = std::min(last, kBins - 1);
  if (last < first) return 0;
  return std::accumulate(&votes[first], &votes[last] + 1, 0.) / (last - first + 1);
}

// The highest (`sense` 1) or lowest (-1) local extreme up to five bins from `bin`, or `bin`.
int NearbyExtreme(const Votes& votes, int bin, int direction, int sense) {
  const auto height = [&](int at) { return sense * votes[std::clamp(at, 0, kBins - 1)]; };
  int best = bin;
  for (int i = 0, at = bin; i <= 5 && at >= 0 && at < kBins; ++i, at += direction) {
    if (height(at) >= std::max(height(at - 1), height(at + 1)) && height(at) > height(best))
      best = at;
  }
  return best;
}

// Where the votes have fallen from the band's plateau nearly to the level before its start.
std::optional<int> FindBandEnd(const Votes& votes, int start, int inward) {
  constexpr int kWindow = 10, kShortestPlateau = 10;
  const double leastFall = inward > 0 ? 0.9 : 0.88;  // as a share of the rise at the start
  const auto exists = [](int bin) { return bin >= 0 && bin < kBins; };
  const auto mean = [&](int a, int b) { return MeanVotes(votes, std::min(a, b), std::max(a, b)); };
  const int foot = NearbyExtreme(votes, start, -inward, -1);
  const int top = NearbyExtreme(votes, start, inward, 1);
  if (!exists(foot - inward * kWindow)) return std::nullopt;
  const double background = mean(foot - inward * kWindow, foot);
  for (int tail = top + inward * (kShortestPlateau + 1); exists(tail + inward * kWindow);
       tail += inward) {
    const double plateau = mean(top, tail - inward), rise = plateau - background;
    if (rise <= 0) break;
    if ((plateau - mean(tail, tail + inward * kWindow)) / rise >= leastFall) return tail + inward;
  }
  return std::nullopt;
}

// Compares the first 20 bins inside with the bins 20 to 40 outside. Those between count for
// neither: the votes fall over them.
bool HasQuietZone(const Votes& votes, int bin, int inward) {
  constexpr int kZone = 20;
  constexpr double kMostOutside = 0.65;  // of the votes inside
  const int innerFirst = inward > 0 ? bin : bin - kZone;
  const int outerFirst = innerFirst - 2 * inward * kZone;
  const double inner = MeanVotes(votes, innerFirst, innerFirst + kZone);
  return inner > 0 && MeanVotes(votes, outerFirst, outerFirst + kZone) / inner < kMostOutside;
}

int LengthOf(const SymbolBand& band) { return std::abs(band.end - band.start) + 1; }

std::optional<SymbolBand> MeasureBand(const Votes& votes, const StepPeak& peak) {
  const int inward = peak.step > 0 ? 1 : -1;
  const auto end = FindBandEnd(votes, peak.bin, inward);
  if (!end) return std::nullopt;
  const SymbolBand band{peak.bin, *end, peak.angle};
  const bool sound = LengthOf(band) >= kShortestBand && HasQuietZone(votes, band.start, inward) &&
                     HasQuietZone(votes, band.end, -inward);
  return sound ? std::optional(band) : std::nullopt;
}

// The peaks of the angles up to two steps from `angle`, but not round the ends of the half turn,
// the strongest first.
Peaks PeaksAround(const std::vector<Peaks>& peaksByAngle, int angle) {
  Peaks merged;
  for (int at = std::max(angle - 2, 0); at <= std::min(angle + 2, kAngles - 1); ++at) {
    merged.insert(merged.end(), peaksByAngle[at].begin(), peaksByAngle[at].end());
  }
  std::ranges::stable_sort(merged, std::greater(), &StepPeak::Strength);
  return merged;
}

// Tries the strongest peaks in turn, each with the peaks about perpendicular to it.
std::optional<SymbolBands> SelectBands(const std::vector<Votes>& votes, int window, double aspect) {
  constexpr double kAspectTolerance = 0.46;
  std::vector<Votes> steps(kAngles);
  for (int angle = 0; angle < kAngles; ++angle) steps[angle] = StepFilter(votes[angle], window);
  std::vector<Peaks> peaksByAngle(kAngles);
  Peaks strongest;
  for (int angle = 0; angle < kAngles; ++angle) {
    for (int bin = window; bin < kBins - window; ++bin) {
      if (!IsPeak(steps, bin, angle)) continue;
      InsertPeak(peaksByAngle[angle], {bin, angle, steps[angle][bin]}, kPeaksPerAngle);
      InsertPeak(strongest, {bin, angle, steps[angle][bin]}, kPeaksInAll);
    }
  }
  for (const StepPeak& peak : strongest) {
    const auto band = MeasureBand(votes[peak.angle], peak);
    if (!band) continue;
    for (const StepPeak& other : PeaksAround(peaksByAngle, HoughLines::Perpendicular(peak.angle))) {
      const auto across = MeasureBand(votes[other.angle], other);
      if (!across) continue;
      const auto [shorter, longer] = std::minmax({LengthOf(*band), LengthOf(*across)});
      if (std::abs(double(longer) / shorter - aspect) <= kAspectTolerance)
        return SymbolBands{*across, *band};
    }
  }
  return std::nullopt;
}

}  // namespace

std::optional<SymbolBands> FindSymbolBands(GreyView crop, double aspect, bool wide) {
  // Longer side over shorter: squares, 12 x 26, 8 x 18 and 16 x 36, 12 x 36 and 16 x 48, 8 x 32.
  constexpr double kAspects[] = {1, 2.17, 2.25, 3, 4};
  constexpr double kMostDifference = 0.35;
  // The texture reaches beyond the symbol, which makes the blob of the slimmest look like 3.5.
  if (aspect > 3 + kMostDifference) aspect = std::max(aspect, 4.);
  const auto distance = [&](double known) { return std::abs(known - aspect); };
  const double nearest = std::ranges::min(kAspects, {}, distance);
  if (distance(nearest) > kMostDifference) return std::nullopt;
  return SelectBands(HoughLines(crop).Accumulate(crop), /*window=*/wide ? 10 : 5, nearest);
}
