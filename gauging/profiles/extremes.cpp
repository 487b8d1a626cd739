#include "gauging/profiles/extremes.h"

#include <cmath>
#include <vector>

namespace {

// Least squares in the orthogonal basis 1, u and 3 u^2 - (width^2 - 1), where u counts half samples
// from the middle of the window. Values count from the window's first, so a plateau is exactly
// flat.
class ParabolaFit {
 public:
  explicit ParabolaFit(int width) : width_(width) {
    for (double u = 1 - width_; u < width_; u += 2) {
      slopeNorm_ += u * u;
      bendNorm_ += Bend(u) * Bend(u);
    }
  }

  struct Parabola {
    double vertex;  // half samples from the window's middle; not finite without a bend
    double level, slope, bend;
  };

  Parabola Fit(std::span<const double> window) const {
    double sum = 0, slope = 0, bend = 0, u = 1 - width_;
    for (const double value : window) {
      const double rise = value - window[0];
      sum += rise;
      slope += u * rise;
      bend += Bend(u) * rise;
      u += 2;
    }
    return {-(slope * bendNorm_) / (6 * bend * slopeNorm_), sum / width_, slope / slopeNorm_,
            bend / bendNorm_};
  }

  double ValueAt(double u, const Parabola& p) const {
    return p.level + p.slope * u + p.bend * Bend(u);
  }

 private:
  double Bend(double u) const { return 3 * u * u - (width_ * width_ - 1); }

  double width_, slopeNorm_ = 0, bendNorm_ = 0;
};

// Of two that are at most one sample apart, the sharper stays.
void Add(const ExtremeReport& extreme, std::vector<ExtremeReport>& found) {
  if (found.empty() || extreme.location - found.back().location > 1) {
    found.push_back(extreme);
  } else if (std::abs(extreme.secondDerivative) > std::abs(found.back().secondDerivative)) {
    found.back() = extreme;
  }
}

}  // namespace

Status DetectExtremesImpl(std::span<const double> values, double threshold, int32_t width,
                          bool valleys, TypedArray1D<ExtremeReport>& extremes) {
  if (std::ssize(values) < width) return kTooFewPoints;
  if (width < 3) return kBadFilterWidth;
  return StatusOf([&] {
    const ParabolaFit fit(width);
    const double up = valleys ? -1 : 1;
    std::vector<ExtremeReport> found;
    // The middle of the last window whose vertex lay ahead of it, if the series has bent the same
    // way since and has no gap of NaN; else NaN.
    double ahead = NAN;
    for (size_t i = 0; i + width <= values.size(); ++i) {
      const auto parabola = fit.Fit(values.subspan(i, width));
      const double bend = up * parabola.bend, middle = double(i) + (width - 1) / 2.0;
      if (!(bend <= 0)) ahead = NAN;
      if (!(bend < 0)) continue;

      const bool isHere = parabola.vertex >= -1 && parabola.vertex < 1;
      // From one window to the next, that of a flat or lopsided extreme leaps over the middle.
      const bool hasLeapt = parabola.vertex < -1 && !std::isnan(ahead);
      if (parabola.vertex >= 1) ahead = middle;
      if (!isHere && !hasLeapt) continue;
      const double vertex = hasLeapt ? -1 : parabola.vertex;
      const double location =
          hasLeapt ? (ahead + middle) / 2 : (vertex + width - 1) / 2 + double(i);
      ahead = NAN;

      const double amplitude = values[i] + fit.ValueAt(vertex, parabola);
      if (up * amplitude > up * threshold) Add({location, amplitude, 24 * parabola.bend}, found);
    }
    extremes.Assign(found);
  });
}
