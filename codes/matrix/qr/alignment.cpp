#include "codes/matrix/qr/alignment.h"

#include "codes/matrix/qr/layout.h"
#include "geometry/sampling/quadrilateral.h"

namespace qr {
namespace {

constexpr float kModulesToCorner = 6.5f;  // from the pattern's centre, along either side
// The window that is searched and the pattern in it, in samples.
constexpr int kModule = 5, kWindowModules = 9;
constexpr int kWindow = kWindowModules * kModule, kPattern = 5 * kModule;

// Sums over the squares of a pattern anywhere in the window.
class WindowSums {
 public:
  WindowSums(Plane<const uint8_t> window, auto valueOf) {
    for (int y = 0; y < kWindow; ++y) {
      for (int x = 0, inRow = 0; x < kWindow; ++x) {
        inRow += valueOf(window(x, y));
        sums_[y + 1][x + 1] = sums_[y][x + 1] + inRow;
      }
    }
  }

  // The pattern at (x, y) without its outer `rings` of modules.
  int64_t Inside(int x, int y, int rings) const {
    const int low = rings * kModule, high = kPattern - low;
    return sums_[y + high][x + high] - sums_[y + high][x + low] - sums_[y + low][x + high] +
           sums_[y + low][x + low];
  }

 private:
  int32_t sums_[kWindow + 1][kWindow + 1] = {};
};

// Where the pattern correlates best, in samples from the middle of the window.
PointFloat FindAlignmentPattern(Plane<const uint8_t> window, int32_t polarity) {
  constexpr int64_t kArea = kPattern * kPattern, kRingArea = 8 * kModule * kModule;
  constexpr int kReach = (kWindow - kPattern) / 2;
  const WindowSums levels(window, [](int level) { return level; });
  const WindowSums squares(window, [](int level) { return level * level; });
  const auto scoreAt = [&](int x, int y) {
    const int64_t sum = levels.Inside(x, y, 0);
    const int64_t ring = levels.Inside(x, y, 1) - levels.Inside(x, y, 2);
    const auto covariance = double((polarity ? -1 : 1) * (kArea * ring - kRingArea * sum));
    const auto variance = double(kArea * squares.Inside(x, y, 0) - sum * sum);
    if (variance == 0) return 0;
    return RoundHalfAway(1000 * covariance * std::abs(covariance) /
                         (variance * kRingArea * (kArea - kRingArea)));
  };

  PointFloat best{};
  int bestScore = kLowest<int>;
  for (int y = -kReach; y <= kReach; ++y) {
    for (int x = -kReach; x <= kReach; ++x) {
      const int score = scoreAt(x + kReach, y + kReach);
      if (score > bestScore) bestScore = score, best = {float(x), float(y)};
    }
  }
  return best;
}

// Moves `centre` midway between the edges of the central module, along one axis and then the other.
void RefineAlignmentCentre(const QRReadState& state, const SymbolGeometry& symbol,
                           PointFloat& centre) {
  EdgeSearch search = MakeFineSearch(OVRA_POLARITY_ALL, state.options.finders.edgeThreshold);
  const auto centreAlong = [&](PointFloat axis, float module, float width) {
    search.width = OddWidth(width);
    const auto& edges = FindEdgesAlong(search, state.image, centre - module * axis, axis,
                                       std::trunc(2 * module) + 2, state.roi);
    for (size_t i = 0; i + 1 < edges.size(); ++i) {
      if (bool(edges[i].rising) != bool(symbol.polarity)) continue;
      centre = MidpointF32(edges[i].point, edges[i + 1].point);
      return true;
    }
    return false;
  };
  if (centreAlong(symbol.right, symbol.moduleWidth, symbol.moduleHeight))
    centreAlong(symbol.down, symbol.moduleHeight, std::round(symbol.moduleWidth));
}

}  // namespace

void CorrectCornerByAlignment(const QRReadState& state, SymbolGeometry& symbol) {
  // Model 1 has no such patterns, but is known only when it was named.
  if (state.options.model == OVRA_QR_MODEL_1 || VersionOfSize(symbol.size) <= 1) return;
  const PointFloat origin = symbol.corners[0];
  const PointFloat right = symbol.moduleWidth * symbol.right;
  const PointFloat down = symbol.moduleHeight * symbol.down;
  PointFloat centre = origin + (float(symbol.size) - kModulesToCorner) * (right + down);

  const PointFloat falling = kWindowModules / 2.f * (right + down);
  const PointFloat rising = kWindowModules / 2.f * (right - down);
  const PointFloat outline[] = {centre - falling, centre + rising, centre + falling,
                                centre - rising};
  const AutoGRImage window(OVRA_IMAGE_U8);
  ThrowIfError(ResampleQuadrilateral(state.image, window, outline, kBilinear, kWindow, kWindow));
  const PointFloat shift = FindAlignmentPattern(PixelsOf<PixelU8>(window), symbol.polarity);
  centre = centre + (shift.x * right + shift.y * down) / kModule;
  RefineAlignmentCentre(state, symbol, centre);

  const float diagonal = std::hypot(symbol.moduleWidth, symbol.moduleHeight);
  symbol.corners[2] = centre + kModulesToCorner * diagonal * UnitDirection(origin, centre);
}

}  // namespace qr
