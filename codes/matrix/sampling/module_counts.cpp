/*
 * Finds how many modules a side has from the repeats in its brightness profile, and scores how
 * well a classified perimeter fits the finder pattern. For the counts, the edge strips are summed
 * into profiles, each is correlated with shifted stretches of itself, and the peaks of that curve
 * give the period. Each profile yields two counts, from the clear peaks and from all, which are
 * then reconciled between rows and columns. The scoring is independent of this and works on
 * modules alone.
 */
#include "codes/matrix/sampling/module_counts.h"

#include <utility>

namespace {

// Of the first half of the profile with each later stretch: the squared coefficient with its sign,
// in thousandths. The sums are whole numbers, and exact.
KERNEL void ProfileAutocorrelation(std::span<const int32_t> profile, std::span<int> result) {
  // The result may have at most size - size / 2 + 1 entries, or the shifted stretch would run past
  // the profile: 10 values allow lags 0 to 5.
  const int64_t window = std::ssize(profile) / 2;
  int64_t firstSum = 0, squares = 0;
  for (int64_t i = 0; i < window; ++i)
    firstSum += profile[i], squares += int64_t{profile[i]} * profile[i];
  const auto firstVariance = double(window * squares - firstSum * firstSum);

  result[0] = 1000;
  int64_t sum = firstSum;
  for (size_t lag = 1; lag < result.size(); ++lag) {
    const int64_t leaving = profile[lag - 1], entering = profile[lag - 1 + window];
    // Sliding by one place drops one value and takes in one, so only the products need a full pass
    // for each lag. `firstVariance` had to be computed before `squares` starts to move.
    sum += entering - leaving, squares += entering * entering - leaving * leaving;
    int64_t products = 0;
    LANES for (int64_t i = 0; i < window; ++i) products += int64_t{profile[lag + i]} * profile[i];
    const auto covariance = double(window * products - firstSum * sum);
    const double variances = double(window * squares - sum * sum) * firstVariance;
    // Multiplying by the absolute value squares the covariance but keeps its sign. A flat stretch
    // has no variance and gets 0.
    result[lag] =
        variances == 0 ? 0 : RoundHalfAway(1000 * covariance * std::abs(covariance) / variances);
  }
}

void Smooth(std::vector<int>& values) {
  int previous = values[0];
  // `previous` is the value before smoothing, so results do not feed into their successors. 0,
  // 100, 0 gives 50 in the middle; both ends stay as they are.
  for (size_t i = 1; i + 1 < values.size(); ++i)
    previous = std::exchange(values[i], (previous + 2 * values[i] + values[i + 1] + 2) >> 2);
}

struct Peaks {
  int count = 0, sum = 0;
  size_t last = 0;
};

Peaks FindPeaks(const std::vector<int>& values, int threshold) {
  constexpr int kLeastRise = 55;
  Peaks peaks;
  int lastMinimum = -1000, trend = 0;
  for (size_t i = 1; i + 1 < values.size(); ++i) {
    const int value = values[i];
    // On a plateau the earlier trend is kept, so its last place can be the peak: in 200, 700, 700,
    // 300 that is the second 700.
    if (value != values[i - 1]) trend = value - values[i - 1];
    if (trend < 0 && value < values[i + 1]) lastMinimum = value;
    // Small ripples are passed over, as a peak must differ from the last minimum by more than 55.
    if (trend > 0 && value > values[i + 1] && value >= threshold &&
        std::abs(value - lastMinimum) > kLeastRise) {
      peaks = {peaks.count + 1, peaks.sum + value, i};
    }
  }
  return peaks;
}

// A period is two modules.
int CountOfPeaks(const std::vector<int>& values, const Peaks& peaks, size_t length) {
  if (peaks.count == 0) return 0;
  const int before = values[peaks.last - 1], after = values[peaks.last + 1];
  const int bend = before - 2 * values[peaks.last] + after;
  // A parabola through the peak and its neighbours refines the position: 600, 800, 400 moves it by
  // 200 / -1200, about 0.17 towards the 600. FindPeaks visits inner places only, so both
  // neighbours exist.
  const double position = double(peaks.last) + (bend == 0 ? 0 : (before - after) / (2.0 * bend));
  // Five peaks with the last at 50 mean a period of 10, so a length of 100 holds 20 modules.
  return position > 0 ? RoundHalfAway(double(length) * 2 * peaks.count / position) : 0;
}

// By `cellFill`.
std::array<int, 2> EstimateModuleCountFromProfile(const std::vector<int32_t>& profile) {
  std::vector<int> likeness(profile.size() - profile.size() / 2 + 1);
  ProfileAutocorrelation(profile, likeness);
  Smooth(likeness);
  const Peaks all = FindPeaks(likeness, -100);
  // From 70 % of the mean height on; one or two peaks need a coefficient of 0.7.
  const int clear = all.count > 2 ? (all.count / 2 + all.sum) / all.count * 70 / 100 : 490;
  return {CountOfPeaks(likeness, FindPeaks(likeness, clear), profile.size()),
          CountOfPeaks(likeness, all, profile.size())};
}

// Counts that are nearly equal become one even count.
ModuleCounts Reconciled(int rows, int columns) {
  if (std::abs(rows - columns) > 2 || rows == columns) return {rows, columns};
  // 19 and 20 become 20, and so do 20 and 22.
  const int smaller = std::min(rows, columns), even = smaller + smaller % 2;
  return {even, even};
}

}  // namespace

std::array<ModuleCounts, 2> EstimateModuleCounts(const LevelGrid& levels, int depth) {
  std::vector<int32_t> across(levels.columns), down(levels.rows);
  for (int i = 0; i < depth; ++i) {
    // Opposite sides can share a profile: the solid one adds a nearly constant amount, which the
    // correlation takes out with the mean. `depth` must not exceed either dimension.
    for (int x = 0; x < levels.columns; ++x)
      across[x] += levels.at(i, x) + levels.at(levels.rows - 1 - i, x);
    for (int y = 0; y < levels.rows; ++y)
      down[y] += levels.at(y, i) + levels.at(y, levels.columns - 1 - i);
  }
  const auto rows = EstimateModuleCountFromProfile(down);
  const auto columns = EstimateModuleCountFromProfile(across);
  return {Reconciled(rows[0], columns[0]), Reconciled(rows[1], columns[1])};
}

FinderScore ScoreFinderPattern(const ModuleGrid& modules, bool anyTurn) {
  // Places on the perimeter count clockwise from the top left corner:
  //
  //              0 ------> right
  //              ^           |
  //              |           v
  //   half + right <------ half
  const int right = modules.columns - 1, bottom = modules.rows - 1, half = right + bottom;
  const int corners[] = {0, right, half, half + right};
  const auto moduleAt = [&](int place) {
    if (place >= 2 * half) place -= 2 * half;
    if (place < half) return modules.at(std::max(place - right, 0), std::min(place, right));
    // The second half is the first seen from the opposite corner. With 8 x 18 modules, `half` is
    // 24: place 20 is row 3, column 17, and place 44 is row 4, column 0.
    place -= half;
    return modules.at(bottom - std::max(place - right, 0), right - std::min(place, right));
  };
  // The clock tracks start at this corner, and the L at the opposite one.
  const auto percentFrom = [&](int corner) {
    int matches = 0;
    // Even steps must be on and odd ones off. The perimeter must hold just 0 or 1, because the
    // loop for the L adds the values themselves.
    for (int i = 0; i < half / 2 * 2; ++i) matches += moduleAt(corners[corner] + i) != i % 2;
    for (int i = 0; i < half; ++i) matches += moduleAt(corners[(corner + 2) % 4] + i);
    return 100 * float(matches) / float(2 * half);
  };

  FinderScore best;
  const auto consider = [&](int turns, int corner) {
    if (const float percent = percentFrom(corner); percent > best.percent) best = {percent, turns};
  };
  for (int turns = 0; turns < (anyTurn ? 4 : 1); ++turns) {
    // A rectangle is tried only at turns that leave it wider than high.
    if (right != bottom && (turns % 2 == 1) != (bottom > right)) continue;
    consider(turns, (4 - turns) % 4);
    // The mirrored form starts its tracks at another corner: 3, 0, 1 and 2 for turns 0 to 3.
    if (right != bottom) consider(turns, (turns % 2 == 0 ? 3 - turns : turns - 1));
  }
  return best;
}
