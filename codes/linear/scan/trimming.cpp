/*
 * Estimates the unit widths of a scan and uses them to cut its list of elements down to the
 * symbol. Elements alternate from a bar at index 0, so even indices are bars throughout, and the
 * input should also end in a bar. The estimates come first, because the cuts at quiet zones and at
 * guards measure in those units; only the Pharmacode cut compares spaces with each other. The cuts
 * copy nothing: each result is a part of the widths passed in.
 */
#include "codes/linear/scan/trimming.h"

#include <array>
#include <numeric>
#include <utility>

#include "platform/kernels/numbers.h"

namespace barcode {
namespace {

double MeanOfNarrowest(Widths widths, size_t first) {
  std::array<double, 5> least;
  least.fill(kTop<double>);
  for (size_t i = first; i < widths.size(); i += 2) {
    double width = widths[i];
    // Keeps `least` in ascending order: the smaller value stays and the larger is carried on. With
    // 2 and 5 kept, a 3 passes the 2, takes the place of the 5 and pushes that one along.
    for (double& kept : least) width = std::max(width, std::exchange(kept, std::min(kept, width)));
  }
  // Counting the spaces for both kinds keeps the unfilled places of `least` out of the mean. A
  // lone bar would give 0 / 0.
  const size_t count = std::min(least.size(), widths.size() / 2);
  return std::accumulate(least.begin(), least.begin() + count, 0.0) / double(count);
}

// Tests guards whose digits are widths in units. An end guard is spelled from the last bar
// inwards.
struct GuardSearch {
  Widths widths;
  NarrowWidths unit;
  double leastMargin;  // the space that must lie outside a guard, if anything does

  // `inwards` is 1 from a first bar and -1 from a last one.
  bool Matches(std::string_view pattern, int bar, int inwards) const {
    const auto exists = [&](int i) { return i >= 0 && i < std::ssize(widths); };
    // A guard at the very edge of the scan has no outer space and passes.
    if (exists(bar - inwards) && widths[bar - inwards] < leastMargin) return false;
    for (int i = bar; const char digit : pattern) {
      if (!exists(i)) return false;
      const double error = widths[i] / (i % 2 == 0 ? unit.bar : unit.space) - (digit - '0');
      // The half-open range gives a width one digit only: 1.5 units match a 2 but not a 1. The
      // negated form also rejects NaN.
      if (!(error >= -0.5 && error < 0.5)) return false;
      i += inwards;
    }
    return true;
  }

  Widths Find(const GuardPattern& guard) const {
    constexpr int kReach = 8;  // elements
    const int last = int(widths.size()) - 1;
    for (int start = 0; start <= kReach && start < last - 2; start += 2) {
      if (!Matches(guard.start, start, 1)) continue;
      for (int end = last; end >= last - kReach && end > start; end -= 2) {
        if (Matches(guard.end, end, -1)) return widths.subspan(start, end + 1 - start);
      }
      // The first start that matches decides: if no end fits it, this guard is given up without
      // trying later starts.
      break;
    }
    return {};
  }
};

// Midway between the narrowest and the widest lie one and a half units.
NarrowWidths UnitsOfTwoKinds(Widths widths) {
  const auto unit = [&](size_t first) {
    double least = kTop<double>, most = 0;
    for (size_t i = first; i < widths.size(); i += 2)
      least = std::min(least, widths[i]), most = std::max(most, widths[i]);
    // With narrow bars of 4 and wide ones of 12 the unit is 5.33, so they measure 0.75 and 2.25
    // and match the digits 1 and 2.
    return (least + most) / 3;
  };
  return {unit(0), unit(1)};
}

}  // namespace

NarrowWidths EstimateNarrowWidths(Widths widths) {
  return {MeanOfNarrowest(widths, 0), MeanOfNarrowest(widths, 1)};
}

NarrowWidths EstimateUnitWidths(Widths widths, UnitWidths& scratch) {
  (void)ConvertToNarrowWide(widths, scratch);
  // The conversion above must run first, as it fills `scratch.elements`. Widths 3, 3, 6, 3 with
  // elements 1, 1, 2, 1 give 15 / 5 = 3.
  const double unit = std::accumulate(widths.begin(), widths.end(), 0.0) /
                      std::accumulate(scratch.elements.begin(), scratch.elements.end(), 0);
  return {unit, unit};
}

Widths IsolateSymbolAtQuietZones(Widths widths, NarrowWidths narrow, double modules) {
  const size_t spaces = widths.size() / 2;
  if (spaces < 6) return widths;
  const double quiet = modules * narrow.space;
  // Starts at a bar just right of the middle and widens both ways, two elements at a time, until a
  // space reaches `quiet`. Six spaces or more keep this start within the widths.
  size_t begin = spaces / 2 * 2 + 2, end = begin + 1;
  while (begin > 0 && widths[begin - 1] < quiet) begin -= 2;
  while (end < widths.size() && widths[end] < quiet) end += 2;
  return widths.subspan(begin, end - begin);
}

Widths IsolateDataBarLimited(Widths widths, NarrowWidths narrow) {
  // Ink that spreads takes from the narrow spaces what it adds to the bars.
  const double module = std::max(narrow.space, (narrow.bar + narrow.space) / 2);
  // Half a module of play lies above the widest space of the symbol. A bar of 5 and a space of 3
  // give a module of 4 and a limit of 34.
  return IsolateSymbolAtQuietZones(widths, {module, module}, /*modules=*/8.5);
}

Widths IsolatePharmacode(Widths widths) {
  constexpr double kLeastMargin = 3;  // spaces
  const auto areAlike = [](double a, double b) { return std::max(a, b) < 1.5 * std::min(a, b); };
  size_t begin = 0, end = 1;
  for (size_t first = 0, last = 0; last < widths.size(); last += 2) {
    // A run needs two spaces before they can be compared. Each space is compared with its
    // predecessor, not with the first of the run.
    const bool continues = last < first + 4 || areAlike(widths[last - 1], widths[last - 3]);
    // The new run takes in the bar before the differing space, so that space is the first one of
    // the new run.
    if (!continues) first = last - 2;
    // Of equally long runs the first is kept.
    if (last + 1 - first > end - begin) begin = first, end = last + 1;
  }
  const double least = end - begin > 1 ? kLeastMargin * widths[begin + 1] : 0;
  const bool isApart =
      (begin == 0 || widths[begin - 1] >= least) && (end == widths.size() || widths[end] >= least);
  return isApart ? widths.subspan(begin, end - begin) : Widths();
}

Widths TrimToGuardPatterns(Widths widths, NarrowWidths narrow, const Symbology& symbology) {
  if (symbology.guards.empty()) return widths;
  const double leastMargin = symbology.leastMargin * narrow.space;
  const auto trimmedBy = [&](NarrowWidths unit) -> Widths {
    // Trying a unit one sample narrower can bring it down to 0 or below.
    if (unit.bar <= 0 || unit.space <= 0) return {};
    const GuardSearch search{widths, unit, leastMargin};
    for (const GuardPattern& guard : symbology.guards) {
      if (const Widths symbol = search.Find(guard); !symbol.empty()) return symbol;
    }
    return {};
  };
  // The estimate itself goes first, then a unit one sample wider, then one narrower; `leastMargin`
  // stays that of the estimate.
  for (const double change : {0, 1, -1}) {  // samples
    const Widths symbol = trimmedBy({narrow.bar + change, narrow.space + change});
    if (!symbol.empty()) return symbol;
  }
  // Ink that spreads makes wide bars of three modules too wide for two units.
  return symbology.type == OVRA_BARCODE_CODE39 ? trimmedBy(UnitsOfTwoKinds(widths)) : Widths();
}

}  // namespace barcode
