/*
 * Chooses template pixels by weighted draws from a fixed sequence, so the same input gives the
 * same points. PointDraws turns the weights into a distribution across the columns and one down
 * each column, and inverts both for each draw. One running index serves weighted draws and draws
 * in a disc alike, so the second kind goes on where the first stopped. Masked pixels are rejected
 * after the draw, and the points are sorted at the end.
 */
#include "patternmatching/samples/sample_points.h"

#include <utility>

#include "geometry/points.h"
#include "patternmatching/samples/halton.h"
#include "platform/kernels/plane_pixels.h"
#include "platform/services/images/pixel_types.h"

namespace PatternMatching {
namespace {

struct SampleCountStep {
  int64_t area;  // of templates up to this size
  int count;
};
// The areas must ascend, and the last entry catches whatever is larger.
constexpr SampleCountStep kShiftCounts[] = {
    {600, 60}, {2400, 120}, {9600, 240}, {42000, 420}, {INT64_MAX, 600}};
constexpr SampleCountStep kRotationCounts[] = {{200, 60},    {1200, 120},  {4800, 240},
                                               {16800, 420}, {60000, 600}, {INT64_MAX, 840}};

// Turns weights into their cumulative distribution, and returns their total.
double Accumulate(std::span<double> weights) {
  // The weights 1 and 3 become 0.25 and 1, and 4 is returned. A total of 0 is not divided by. The
  // last entry is set to 1 so that rounding cannot leave it short of a share.
  double total = 0;
  for (double& weight : weights) {
    total += weight;
    weight = total;
  }
  const double scale = total > 0 ? 1 / total : 1;
  for (double& weight : weights) weight *= scale;
  weights.back() = 1;
  return total;
}

// Interpolates between the entries around the share: in {0.25, 1} a share of 0.625 lies halfway up
// the second step and gives 0.5. The search leaves out the last entry, so the result never passes
// the last index. Nearly equal entries return the lower index, as dividing by their difference
// would be meaningless.
double InverseAt(std::span<const double> distribution, double share) {
  const auto cell = std::lower_bound(distribution.begin(), distribution.end() - 1, share);
  const auto index = double(cell - distribution.begin());
  if (index == 0 || *cell == share) return index;
  const double step = cell[0] - cell[-1];
  return step < std::numeric_limits<double>::epsilon() ? index - 1 : index - (*cell - share) / step;
}

// For positions that are not negative.
Point_struct PixelUnder(PointDouble p) { return {int(p.x + 0.5), int(p.y + 0.5)}; }

struct Disc {
  PointFloat centre;
  double radius;

  bool Holds(PointDouble p) const { return SquaredLength(p - ToDouble(centre)) <= radius * radius; }
};

// Draws a column by its total weight, then a row within that column. The weights must have the
// size of the mask.
class PointDraws {
 public:
  PointDraws(const std::vector<double>& weights, const GRImage_struct* mask)
      : mask_(PixelsOf<PixelU8>(mask)),
        columns_(weights.size()),
        across_(mask_.width),
        taken_(weights.size()) {
    // The weights come row by row but are stored column by column, so that each column is one
    // contiguous distribution. Its total, taken before scaling, is the column's weight in
    // `across_`.
    for (int x = 0; x < mask_.width; ++x) {
      const std::span<double> column = Column(x);
      for (int y = 0; y < mask_.height; ++y) column[y] = weights[size_t(y) * mask_.width + x];
      across_[x] = Accumulate(column);
    }
    Accumulate(across_);
  }

  int64_t index() const { return index_; }

  // The next position whose nearest pixel is free.
  PointDouble NextByWeight() {
    // Both coordinates come from the same index, which Passes moves on whether or not the pixel is
    // free.
    for (;;) {
      const double x = InverseAt(across_, ShiftedHalton<2>(index_));
      const double y = InverseAt(Column(int(x + 0.5)), ShiftedHalton<3>(index_));
      if (Passes(PixelUnder({x, y}))) return {x, y};
    }
  }

  Point_struct NextInDisc(const Disc& disc) {
    for (;;) {
      const Point_struct pixel = DrawPixelOfDisc(index_, disc.centre, disc.radius);
      // A pixel outside the disc moves the index on without reaching the check in Passes.
      if (!disc.Holds(PixelCentre(pixel))) {
        ++index_;
      } else if (Passes(pixel)) {
        return pixel;
      }
    }
  }

  // Whether it is the first time.
  bool Take(Point_struct pixel) {
    return !std::exchange(taken_[size_t(pixel.y) * mask_.width + pixel.x], 1);
  }

 private:
  std::span<double> Column(int x) {
    return std::span(columns_).subspan(size_t(x) * mask_.height, mask_.height);
  }

  // Ends a draw. After one for each pixel of the template, only a mask that leaves a fair share of
  // them free is worth further ones.
  bool Passes(Point_struct p) {
    // With 100 pixels, masked draws are tolerated up to index 100. At index 150 a masked one
    // throws if fewer than 15 draws have hit a free pixel. This ends the endless loops of the
    // callers when the mask leaves too little.
    constexpr int kFairShare = 10;  // one in so many
    const bool free = IsInside(mask_, p) && mask_(p.x, p.y) == 0;
    passed_ += free;
    ThrowUnless(free || index_ <= int64_t(taken_.size()) || passed_ >= index_ / kFairShare,
                kTemplateContrastTooLow);
    ++index_;
    return free;
  }

  // Must stay declared before `across_`, whose size is taken from it.
  Plane<const uint8_t> mask_;
  std::vector<double> columns_, across_;
  std::vector<uint8_t> taken_;
  int64_t index_ = 0, passed_ = 0;
};

// From the draw `limit` on, a pixel may come twice.
std::vector<Point_struct> DrawAnywhere(PointDraws& draws, size_t count, int64_t limit) {
  std::vector<Point_struct> points;
  while (points.size() < count) {
    const Point_struct pixel = PixelUnder(draws.NextByWeight());
    // Take comes first, so that a pixel is marked even when the limit no longer demands a new one.
    if (draws.Take(pixel) || draws.index() > limit) points.push_back(pixel);
  }
  return points;
}

// From the draw `limit` on, the weights no longer count.
std::vector<Point_struct> DrawInDisc(PointDraws& draws, size_t count, int64_t limit,
                                     PointFloat centre) {
  const Disc disc{centre, std::min(centre.x, centre.y) - 0.5};
  ThrowUnless(disc.radius >= 1, kTemplateContrastTooLow);  // a smaller one may hold no pixel
  std::vector<Point_struct> points;
  // Draws outside the disc or on a taken pixel use up the limit too. The points still wanting then
  // come from NextInDisc, which may repeat pixels.
  while (points.size() < count && draws.index() < limit) {
    const PointDouble p = draws.NextByWeight();
    // The drawn position is tested, not the pixel's centre, so the pixel may stick out a little.
    // Testing it before Take keeps rejected pixels unmarked.
    if (disc.Holds(p) && draws.Take(PixelUnder(p))) points.push_back(PixelUnder(p));
  }
  while (points.size() < count) points.push_back(draws.NextInDisc(disc));
  return points;
}

}  // namespace

// Picks the first step whose area is not below the given one: for shifts 2400 gives 120 points and
// 2401 gives 240, while with rotation both give 240.
int DefaultFeatureCount(int64_t area, bool withRotation) {
  using Steps = std::span<const SampleCountStep>;
  const Steps steps = withRotation ? Steps(kRotationCounts) : Steps(kShiftCounts);
  return std::ranges::lower_bound(steps, area, {}, &SampleCountStep::area)->count;
}

// The 1 under the root keeps flat pixels in the draw with a weight of 1; a gradient of 0.01 weighs
// about 8.
std::vector<double> GradientSampleWeights(const TemplateGradientData& data) {
  std::vector<double> weights(data.gx.size());
  std::ranges::transform(data.gx, data.gy, weights.begin(), [](double gx, double gy) {
    constexpr double kGain = 800;
    return std::sqrt(1 + (kGain * gx) * (kGain * gx) + (kGain * gy) * (kGain * gy));
  });
  return weights;
}

// The sign of r does not matter, and the factor cancels when the distributions are scaled to 1.
std::vector<double> RotationSampleWeights(const TemplateGradientData& data) {
  std::vector<double> weights(data.r.size());
  std::ranges::transform(data.r, weights.begin(), [](double r) { return 100 * std::abs(r); });
  return weights;
}

std::vector<Point_struct> SelectWeightedSamplePoints(int count, const std::vector<double>& weights,
                                                     const GRImage_struct* mask,
                                                     std::optional<PointFloat> centre) {
  ThrowUnless(count > 0 && !weights.empty(), kPatternNoSamplePoints);
  PointDraws draws(weights, mask);
  // For 240 points, 2400 pixels allow 720 draws before the rules loosen, and 600 pixels allow 600.
  const int64_t limit = std::min(int64_t(weights.size()), 3 * int64_t{count});
  std::vector<Point_struct> points =
      centre ? DrawInDisc(draws, count, limit, *centre) : DrawAnywhere(draws, count, limit);
  std::ranges::sort(points, {}, [](Point_struct p) { return std::pair(p.y, p.x); });
  return points;
}

TemplateSampleSet LearnStageSelectFeatures(const TemplateGradientData& data,
                                           const GRImage_struct* image, const GRImage_struct* mask,
                                           int count, bool withRotation) {
  TemplateSampleSet set;
  set.points = SelectWeightedSamplePoints(
      count, withRotation ? RotationSampleWeights(data) : GradientSampleWeights(data), mask);
  FillSampleSetDerivatives(set, data, image, withRotation);
  return set;
}

}  // namespace PatternMatching
