/*
 * Samples an image along a path and reports where the values cross a threshold, with hysteresis to
 * pass over small ripples. Next finds the last sample before a crossing, and EdgeAt turns it into
 * a point: the pixel itself, or a place on a parabola through three neighbouring samples. The
 * parabola is solved in fixed point first and in double where that gives no finite point. Profile
 * and path run in parallel, so an index means the same pixel in both.
 */
#include "gauging/firstgen/simple_edge.h"

#include <optional>

#include "geometry/points.h"
#include "geometry/sampling/point_interpolation.h"
#include "platform/services/images/pixel_types.h"

namespace {

// A number with 12 bits of fraction in 32, held exactly in a double. An overflow gives NaN.
class Fixed {
 public:
  Fixed(double number) : Fixed(std::trunc(number * kOne), Raw{}) {}
  explicit operator double() const { return raw_ / kOne; }

  friend Fixed operator+(Fixed a, Fixed b) { return {a.raw_ + b.raw_, Raw{}}; }
  friend Fixed operator-(Fixed a, Fixed b) { return {a.raw_ - b.raw_, Raw{}}; }
  friend Fixed operator*(Fixed a, Fixed b) { return {std::floor(a.raw_ * b.raw_ / kOne), Raw{}}; }
  friend Fixed operator/(Fixed a, Fixed b) {
    // Over 0 all bits are set, which reads as -1 / 4096, unless `a` is 0 too.
    if (b.raw_ == 0) return {a.raw_ == 0 ? 0. : -1., Raw{}};
    return {std::trunc(a.raw_ * kOne / b.raw_), Raw{}};
  }
  friend Fixed sqrt(Fixed a) { return {std::floor(std::sqrt(a.raw_ * kOne)), Raw{}}; }
  friend auto operator<=>(const Fixed&, const Fixed&) = default;

 private:
  struct Raw {};
  static constexpr double kOne = 4096;

  Fixed(double raw, Raw) : raw_(std::abs(raw) < 0x1p31 ? raw : NAN) {}

  double raw_;
};

// Where the parabola through three values reaches the threshold, along the way through their three
// points, or the end of that way if it does so only beyond it. `otherwise` where it never does, or
// only beyond both ends, and NaN when Number cannot hold the work.
template <class Number>
PointFloat ThresholdCrossing(const Point_struct* points, const float* values, double threshold,
                             PointFloat otherwise) {
  using std::sqrt;
  const auto stepFrom = [&](int i) { return PixelCentre(points[i + 1]) - PixelCentre(points[i]); };
  const Number firstSquared = SquaredLength(stepFrom(0)), first = sqrt(firstSquared);
  const Number length = first + sqrt(Number(SquaredLength(stepFrom(1)))), squared = length * length;
  const Number determinant = first * squared - firstSquared * length;
  if (determinant == 0) return otherwise;

  const Number toSecond = values[1] - values[0], toThird = values[2] - values[0];
  // The parabola is a * s * s + b * s + values[0] over the distance s walked. Points one pixel
  // apart with values 0, 4, 16 and threshold 9 give b = 0, a = 4, c = -9 and a root of 12 / 8 =
  // 1.5, halfway between the second and third.
  const Number b = (toSecond * squared - toThird * firstSquared) / determinant;
  const Number a = (toThird - b * length) / squared, c = Number(values[0]) - threshold;
  Number root = (0 - c) / b, otherRoot = root;
  if (a != 0) {
    const Number discriminant = b * b - 4 * a * c;
    if (discriminant < 0) return otherwise;
    root = (sqrt(discriminant) - b) / (2 * a);
    otherRoot = (0 - b - sqrt(discriminant)) / (2 * a);
  }
  // NaN makes the == and < tests above false, so an overflow in Fixed comes through to here
  // instead of passing for a missing root.
  if (std::isnan(double(root) + double(otherRoot))) return {NAN, NAN};
  const auto liesOnTheWay = [&](Number s) { return s >= 0 && s <= length; };
  if (!liesOnTheWay(root)) {
    // Roots beyond opposite ends have the whole way between them; beyond the same end, that end is
    // taken.
    if (!liesOnTheWay(otherRoot) && (root < 0) != (otherRoot < 0)) return otherwise;
    root = std::clamp<Number>(otherRoot, 0, length);
  }
  const int from = root <= first ? 0 : 1;
  const Number fraction = from == 0 ? root / first : (root - first) / (length - first);
  return ToFloat(PixelCentre(points[from]) + double(fraction) * stepFrom(from));
}

// Below 2^18 the raw values stay under 2^30, so the difference of two still fits; products may
// still overflow, and then EdgeAt falls back to double.
bool SuitsFixedPoint(const Point_struct* points, const float* values, double threshold) {
  const auto fits = [](double number) { return std::abs(number) < 0x1p18; };
  return fits(threshold) && std::all_of(values, values + 3, fits) &&
         std::all_of(points, points + 3, [&](Point_struct p) { return fits(p.x) && fits(p.y); });
}

struct ThresholdSearch {
  std::vector<float> profile;
  std::vector<Point_struct> path;
  int64_t threshold, hysteresis;
  bool subpixel;

  // The last sample before the next crossing; the side to be left is that of sample `first`.
  std::optional<size_t> Next(size_t first) const {
    if (first >= profile.size()) return {};
    const bool above = profile[first] > float(threshold);
    // Leaving a side takes the full hysteresis, but the edge is placed at the threshold: with
    // threshold 100, hysteresis 10 and samples 90, 105, 95, 108, 120 the scan stops at 120, then
    // steps back to 95, index 2.
    const auto level = float(above ? threshold - hysteresis : threshold + hysteresis);
    size_t i = first + 1;
    while (i < profile.size() && (profile[i] > level) == above) ++i;
    if (i == profile.size()) return {};
    while ((profile[i] > float(threshold)) != above) --i;
    return i;
  }

  PointFloat EdgeAt(size_t sample) const {
    const PointFloat pixel = ToFloat(PixelCentre(path[sample]));
    if (!subpixel || path.size() < 3) return pixel;
    // The start of three samples that stay inside the path and include the one after the edge: of
    // 5 samples, sample 0 gives 0 and sample 3 gives 2.
    const size_t window = std::clamp<size_t>(sample, 1, path.size() - 2) - 1;
    const Point_struct* points = &path[window];
    const float* values = &profile[window];
    const auto level = double(threshold);
    PointFloat edge{NAN, NAN};
    if (SuitsFixedPoint(points, values, level))
      edge = ThresholdCrossing<Fixed>(points, values, level, pixel);
    if (!IsFinitePoint(edge)) edge = ThresholdCrossing<double>(points, values, level, pixel);
    return IsFinitePoint(edge) ? edge : pixel;
  }

  // Overwrites the percentages, so it may run only once, and needs a profile with samples. Values
  // from 40 to 240 with 50 and 10 percent give threshold 140 and hysteresis 20, which is a
  // difference and takes no offset.
  void TurnPercentIntoLevels() {
    const float low = std::ranges::min(profile), range = std::ranges::max(profile) - low;
    const auto share = [&](int64_t percent) {
      return float(std::clamp<int64_t>(percent, 0, 100)) * range / 100.0;
    };
    threshold = Saturate<int32_t>(share(threshold) + low);
    hysteresis = Saturate<int32_t>(share(hysteresis));
  }
};

}  // namespace

std::vector<PointFloat> SimpleEdgeImpl(const GRImage_struct* image,
                                       std::span<const Point_struct> path,
                                       const SimpleEdgeOptions& options) {
  ThresholdSearch search{PixelsAt(image, path),
                         {path.begin(), path.end()},
                         options.threshold,
                         options.hysteresis,
                         options.subpixel != 0};
  ThrowUnless(!path.empty(), kTooFewPoints);
  if (options.type != 0) search.TurnPercentIntoLevels();

  std::vector<PointFloat> edges;
  const auto addNext = [&](size_t first) {
    const std::optional<size_t> sample = search.Next(first);
    if (sample) edges.push_back(search.EdgeAt(*sample));
    return sample;
  };
  // The cast turns negative values into large ones, which select all edges too.
  if (uint32_t(options.process) >= OVRA_SELECT_ALL_EDGES) {
    for (auto sample = addNext(0); sample;) sample = addNext(*sample + 1);
    return edges;
  }
  addNext(1);  // unlike the search for all edges, these two leave out the pixel at their end
  if (options.process == OVRA_SELECT_FIRST_AND_LAST_EDGE) {
    // Both are reversed to stay in step. The last edge is now the first one met, and a lone
    // crossing can be reported twice, once from each side.
    std::ranges::reverse(search.profile);
    std::ranges::reverse(search.path);
    addNext(1);
  }
  return edges;
}
