#include "codes/linear/decoders/units.h"

#include <array>
#include <numeric>

#include "codes/linear/decoders/decoders.h"
#include "platform/kernels/numbers.h"

namespace barcode {
namespace {

constexpr size_t kLongestCharacter = 6;
constexpr int kWidestElement = 4;

double Total(Widths widths) { return std::accumulate(widths.begin(), widths.end(), 0.0); }

// Makes up for `missing` modules, or takes a surplus, at the elements that rounding changed most,
// each once. `fractions` are those of the widths plus a half.
void CorrectRoundingError(std::span<int> rounded, std::span<double> fractions, int missing) {
  for (size_t i = 0; i < rounded.size(); ++i) {
    if (rounded[i] < 1) rounded[i] = 1, fractions[i] = 0, --missing;
  }
  const int change = missing > 0 ? 1 : -1;
  for (uint32_t used = 0; missing != 0; missing -= change) {
    int best = -1;
    for (int i = 0; i < std::ssize(rounded); ++i) {
      const bool hasRoom = change > 0 ? rounded[i] < kWidestElement : rounded[i] > 1;
      if (!hasRoom || used >> i & 1) continue;
      if (best < 0 || change * fractions[i] > change * fractions[best]) best = i;
    }
    if (best < 0) return;
    rounded[best] += change;
    used |= 1u << best;
  }
}

// Takes measured widths from the front and appends their modules.
struct ModuleRounder {
  Widths widths;
  double moduleWidth;
  std::vector<int>& modules;

  double Next(size_t ahead = 0) const { return widths[modules.size() + ahead] / moduleWidth + 0.5; }

  void RoundElements(size_t count) {
    for (; count > 0; --count) modules.push_back(Saturate<uint16_t>(Next()));
  }

  void RoundCharacters(size_t count, size_t elements, int modulesEach) {
    // Of two equal claims to a correction, the bar's is met before that of the space in its pair.
    const size_t swap = modules.size() % 2;
    for (; count > 0; --count) {
      std::array<int, kLongestCharacter> rounded;
      std::array<double, kLongestCharacter> fractions;
      int missing = modulesEach;
      for (size_t i = 0; i < elements; ++i) {
        const double value = Next(i ^ swap);
        missing -= rounded[i] = Saturate<uint16_t>(value);
        fractions[i] = value - rounded[i];
      }
      if (missing != 0) CorrectRoundingError({rounded.data(), elements}, fractions, missing);
      for (size_t i = 0; i < elements; ++i) modules.push_back(rounded[i ^ swap]);
    }
  }
};

// Characters of three bars and three spaces, and a closing bar.
Status ConvertSixes(Widths widths, int modulesEach, int closingModules, UnitWidths& units) {
  const size_t characters = widths.size() / 6;
  if (characters == 0) return kBarcodeTooFewBars;
  const double modules = double(characters) * modulesEach + closingModules;
  ModuleRounder rounder{widths, Total(widths) / modules, units.elements};
  rounder.RoundCharacters(characters, 6, modulesEach);
  rounder.RoundElements(1);
  return kSuccess;
}

// Ink that spreads, or a threshold that is off, widens bars as much as it narrows spaces. So each
// is measured together with its neighbour, and a kind by its bars and its spaces alike.
double StrayOf(Widths widths, std::span<const int> kinds) {
  constexpr double kLeastRatio = 1.2;  // blur leaves so much of 2
  std::array<std::array<double, 2>, 3> sums{}, counts{};
  for (size_t i = 0; i < widths.size(); ++i)
    sums[kinds[i]][i % 2] += widths[i], ++counts[kinds[i]][i % 2];
  const auto mean = [&](int kind) {
    return (sums[kind][0] / counts[kind][0] + sums[kind][1] / counts[kind][1]) / 2;
  };
  const std::array means{0.0, mean(kNarrow), mean(kWide)};
  if (!(means[kWide] >= kLeastRatio * means[kNarrow])) return 1;
  double most = 0;
  for (size_t i = 1; i < widths.size(); ++i) {
    const double expected = means[kinds[i - 1]] + means[kinds[i]];
    most = std::max(most, std::abs(widths[i - 1] + widths[i] - expected) / expected);
  }
  return most;
}

}  // namespace

Status ConvertToNarrowWide(Widths widths, UnitWidths& units) {
  units.elements.resize(widths.size());
  for (const size_t first : {0, 1}) {
    double least = kTop<double>, most = 0;
    for (size_t i = first; i < widths.size(); i += 2)
      least = std::min(least, widths[i]), most = std::max(most, widths[i]);
    for (size_t i = first; i < widths.size(); i += 2)
      units.elements[i] = widths[i] > (least + most) / 2 ? kWide : kNarrow;
  }
  units.stray = StrayOf(widths, units.elements);
  return kSuccess;
}

Status ConvertCode93(Widths widths, UnitWidths& units) {
  return ConvertSixes(widths, /*modulesEach=*/9, /*closingModules=*/1, units);
}

Status ConvertCode128(Widths widths, UnitWidths& units) {
  const Status status = ConvertSixes(widths, 11, 2, units);
  if (status != kSuccess || !IsCode128ScanReversed(units.elements)) return status;
  units.elements.clear();
  units.reversed = true;
  return ConvertSixes(std::vector(widths.rbegin(), widths.rend()), 11, 2, units);
}

Status ConvertEanUpc(Widths widths, UnitWidths& units) {
  const size_t digitsInHalf = EanDigitsInHalf(widths.size());
  const double modules = digitsInHalf == 4 ? 66 : 94;  // one fewer than are printed
  ModuleRounder rounder{widths, Total(widths) / modules, units.elements};
  rounder.RoundElements(kEanSideGuard);
  rounder.RoundCharacters(digitsInHalf, 4, 7);
  rounder.RoundElements(kEanCentreGuard);
  rounder.RoundCharacters(digitsInHalf, 4, 7);
  rounder.RoundElements(kEanSideGuard);
  return kSuccess;
}

// Narrow bars, spaces and wide bars measure 1, 2 and 3 modules. A scan may take all bars for wider
// than the spaces, so these count only where the bars are of one kind.
Status ConvertPharmacode(Widths widths, UnitWidths& units) {
  double narrowest = widths[0], widest = widths[0], spaces = 0;
  for (size_t i = 0; i < widths.size(); i += 2) {
    narrowest = std::min(narrowest, widths[i]);
    widest = std::max(widest, widths[i]);
  }
  for (size_t i = 1; i < widths.size(); i += 2) spaces += widths[i];
  const double meanSpace = spaces / (BarCount(widths) - 1);
  const bool hasBothKinds = widest > 1.7 * narrowest;
  const double threshold = hasBothKinds ? (narrowest + widest) / 2 : meanSpace;
  units.elements.assign(widths.size(), kPharmacodeSpace);
  for (size_t i = 0; i < widths.size(); i += 2)
    units.elements[i] = widths[i] > threshold ? kPharmacodeWide : kNarrow;
  return kSuccess;
}

}  // namespace barcode
