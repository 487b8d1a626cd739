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
    for (double& kept : least) width = std::max(width, std::exchange(kept, std::min(kept, width)));
  }
  const size_t count = std::min(least.size(), widths.size() / 2);
  return std::accumulate(least.begin(), least.begin() + count, 0.0) / double(count);
}

struct GuardSearch {
  Widths widths;
  NarrowWidths unit;
  double leastMargin;  // the space that must lie outside a guard, if anything does

  // `inwards` is 1 from a first bar and -1 from a last one.
  bool Matches(std::string_view pattern, int bar, int inwards) const {
    const auto exists = [&](int i) { return i >= 0 && i < std::ssize(widths); };
    if (exists(bar - inwards) && widths[bar - inwards] < leastMargin) return false;
    for (int i = bar; const char digit : pattern) {
      if (!exists(i)) return false;
      const double error = widths[i] / (i % 2 == 0 ? unit.bar : unit.space) - (digit - '0');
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
      break;
    }
    return {};
  }
};

}  // namespace

NarrowWidths EstimateNarrowWidths(Widths widths) {
  return {MeanOfNarrowest(widths, 0), MeanOfNarrowest(widths, 1)};
}

NarrowWidths EstimateUnitWidths(Widths widths, UnitWidths& scratch) {
  (void)ConvertToNarrowWide(widths, scratch);
  const double unit = std::accumulate(widths.begin(), widths.end(), 0.0) /
                      std::accumulate(scratch.elements.begin(), scratch.elements.end(), 0);
  return {unit, unit};
}

Widths IsolateSymbolAtQuietZones(Widths widths, NarrowWidths narrow) {
  const size_t spaces = widths.size() / 2;
  if (spaces < 6) return widths;
  const double quiet = 8 * narrow.space;
  size_t begin = spaces / 2 * 2 + 2, end = begin + 1;
  while (begin > 0 && widths[begin - 1] < quiet) begin -= 2;
  while (end < widths.size() && widths[end] < quiet) end += 2;
  return widths.subspan(begin, end - begin);
}

// The guards of these two also occur within their digits.
double LeastMargin(const Symbology& symbology, NarrowWidths narrow) {
  return symbology.type & (OVRA_BARCODE_INTERLEAVED_2_OF_5 | OVRA_BARCODE_MSI) ? 4 * narrow.space
                                                                               : 0;
}

Widths TrimToGuardPatterns(Widths widths, NarrowWidths narrow, const Symbology& symbology) {
  if (symbology.guards.empty()) return widths;
  const double leastMargin = LeastMargin(symbology, narrow);
  for (const double change : {0, 1, -1}) {
    const GuardSearch search{widths, {narrow.bar + change, narrow.space + change}, leastMargin};
    if (search.unit.bar <= 0 || search.unit.space <= 0) continue;
    for (const GuardPattern& guard : symbology.guards) {
      if (const Widths symbol = search.Find(guard); !symbol.empty()) return symbol;
    }
  }
  return {};
}

}  // namespace barcode
