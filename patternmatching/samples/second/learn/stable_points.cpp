/*
 * Chooses points that change little when the template is turned about its centre. Disc draws
 * pixels from a numbered sequence and looks around each for the one whose circle crosses the
 * smallest sum of gradient weights. SelectRotationStablePoints leaves out draws near masked
 * pixels, avoids repeats at first and sorts the result.
 */
#include "patternmatching/samples/second/learn/stable_points.h"

#include <algorithm>
#include <array>
#include <utility>

#include "patternmatching/samples/halton.h"
#include "patternmatching/samples/sample_points.h"
#include "platform/kernels/numbers.h"
#include "platform/kernels/plane_pixels.h"

namespace PatternMatching {
namespace {

class Disc {
 public:
  explicit Disc(const TemplateGradientData& gradients)
      : width_(gradients.width),
        centre_{float(gradients.width - 1) / 2, float(gradients.height - 1) / 2},
        radius_(std::min(centre_.x, centre_.y) - 0.5),
        weights_(GradientSampleWeights(gradients)) {
    for (int k = 0; k < 360; ++k) {
      const double radians = k * kDecimalRadiansPerDegree;
      directions_[k] = {std::cos(radians), std::sin(radians)};
    }
  }

  Point_struct Draw(int64_t index) const { return DrawPixelOfDisc(index, centre_, radius_); }

  std::optional<Point_struct> CalmestNear(Point_struct drawn, int reach) const {
    std::optional<Point_struct> best;
    double least = kHighest<double>;
    for (int x = drawn.x - reach; x <= drawn.x + reach; ++x) {
      for (int y = drawn.y - reach; y <= drawn.y + reach; ++y) {
        const double dx = x - double{centre_.x}, dy = y - double{centre_.y};
        // The radius ends half a pixel short of the centre's smaller coordinate, so SumAlongCircle
        // needs no bounds check. With a width of 21 the centre is 10 and the radius 9.5, and the
        // rounded columns run from 1 to 20.
        if (dx * dx + dy * dy > radius_ * radius_) continue;
        // The best sum so far is the limit: a circle that reaches it can't win, so its sum need
        // not be finished.
        const double cost = SumAlongCircle(dx, dy, least);
        if (cost < least) least = cost, best = {x, y};
      }
    }
    return best;
  }

 private:
  // It may stop once it reaches the limit.
  double SumAlongCircle(double dx, double dy, double limit) const {
    double sum = 0;
    for (const auto [cosine, sine] : directions_) {
      const int x = int(dx * cosine - dy * sine + centre_.x + 0.5);
      const int y = int(dy * cosine + dx * sine + centre_.y + 0.5);
      sum += weights_[size_t(y) * width_ + x];
      if (sum >= limit) break;
    }
    return sum;
  }

  int width_;
  PointFloat centre_;
  double radius_;
  std::vector<double> weights_;
  std::array<PointDouble, 360> directions_;
};

// Looks at nine pixels, the centre and those `step` away, not at the ones between. The step must
// be above 0, or the loops would not end.
bool IsLatticeFree(GreyPlane mask, Point_struct centre, int step) {
  for (int y = centre.y - step; y <= centre.y + step; y += step) {
    for (int x = centre.x - step; x <= centre.x + step; x += step) {
      if (!IsInside(mask, x, y) || mask(x, y) != 0) return false;
    }
  }
  return true;
}

}  // namespace

SamplePoints SelectRotationStablePoints(int count, const TemplateGradientData& gradients, int reach,
                                        GreyPlane mask) {
  const Disc disc(gradients);
  const int64_t area = std::ssize(gradients.gx), repeatsFrom = std::min(2 * int64_t{count}, area);
  std::vector<uint8_t> taken(area);
  SamplePoints points;
  for (int64_t i = 0; std::ssize(points) < count; ++i) {
    const Point_struct drawn = disc.Draw(i);
    const auto point =
        IsLatticeFree(mask, drawn, reach) ? disc.CalmestNear(drawn, reach) : std::nullopt;
    // From draw `area` on, one failure ends the search. As repeats are accepted by then, each
    // further draw either adds a point or throws, so the loop ends.
    ThrowUnless(point || i < area, kTemplateContrastTooLow);
    if (!point) continue;
    const bool isNew = !std::exchange(taken[size_t(point->y) * mask.width + point->x], 1);
    // For 60 points of a large template, draws 0 to 119 add only new pixels; from 120 on a pixel
    // may be taken twice.
    if (isNew || i >= repeatsFrom) points.push_back(*point);
  }
  std::ranges::sort(points, {}, [](Point_struct p) { return std::pair(p.y, p.x); });
  return points;
}

}  // namespace PatternMatching
