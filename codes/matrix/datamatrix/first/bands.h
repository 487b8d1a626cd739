// The extent of a symbol along its two axes, as raised stretches of Hough votes.
#pragma once

#include <optional>

#include "codes/matrix/datamatrix/first/hough.h"

// Bins of HoughLines. The band was noticed at `start`; `end` may lie on either side of it.
struct SymbolBand {
  int start, end, angle;

  // Its ends in ascending order, `margin` further out as far as there are bins.
  int Low(int margin) const { return std::max(std::min(start, end) - margin, 0); }
  int High(int margin) const {
    return std::min(std::max(start, end) + margin, HoughLines::kBins - 1);
  }
};

struct SymbolBands {
  SymbolBand a, b;  // about perpendicular
};

// The strongest pair with quiet zones whose lengths fit the symbol shape nearest to `aspect`.
// `wide` is for modules that are dots: a band's start is then judged by twice as many bins.
std::optional<SymbolBands> FindSymbolBands(GreyView crop, double aspect, bool wide);
