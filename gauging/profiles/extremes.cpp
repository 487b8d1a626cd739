#include "gauging/profiles/extremes.h"

#include <cmath>
#include <optional>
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

  // Located from the window's first sample; none when it is not in the middle.
  std::optional<ExtremeReport> CentralVertex(std::span<const double> window) const {
    double sum = 0, slope = 0, bend = 0, u = 1 - width_;
    for (const double value : window) {
      const double rise = value - window[0];
      sum += rise;
      slope += u * rise;
      bend += Bend(u) * rise;
      u += 2;
    }
    const double vertex = -(slope * bendNorm_) / (6 * bend * slopeNorm_);
    if (!(vertex >= -1 && vertex < 1)) return {};
    slope /= slopeNorm_;
    bend /= bendNorm_;
    return ExtremeReport{(vertex + width_ - 1) / 2,
                         window[0] + (sum / width_ + slope * vertex + bend * Bend(vertex)),
                         24 * bend};
  }

 private:
  double Bend(double u) const { return 3 * u * u - (width_ * width_ - 1); }

  double width_, slopeNorm_ = 0, bendNorm_ = 0;
};

}  // namespace

Status DetectExtremesImpl(std::span<const double> values, double threshold, int32_t width,
                          bool valleys, TypedArray1D<ExtremeReport>& extremes) {
  if (std::ssize(values) < width) return kTooFewPoints;
  if (width < 3) return kBadFilterWidth;
  return StatusOf([&] {
    const ParabolaFit fit(width);
    const double up = valleys ? -1 : 1;
    std::vector<ExtremeReport> found;
    for (size_t i = 0; i + width <= values.size(); ++i) {
      auto vertex = fit.CentralVertex(values.subspan(i, width));
      if (!vertex ||
          !(up * vertex->secondDerivative < 0 && up * vertex->amplitude > up * threshold))
        continue;
      vertex->location += double(i);
      if (found.empty() || vertex->location - found.back().location > 1) {
        found.push_back(*vertex);
      } else if (std::abs(vertex->secondDerivative) > std::abs(found.back().secondDerivative)) {
        found.back() = *vertex;
      }
    }
    extremes.Assign(found);
  });
}
