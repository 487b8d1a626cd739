/*
 * Rates a pose by looking at pixels, with scores of up to 1000. Correlator reads the image where
 * the pose puts the template's sample points and correlates these greys with the template's.
 * EdgeProximityScore starts from the target's edges under the template and looks for template
 * edges near them; CoverageScorer goes the other way, from the template's curve points to the
 * target's edges. Both search in steps along a line through a middle, the reference point or a
 * curve's centroid, and weigh the steps by one table. The curves need their ways before
 * CoverageScorer scores them.
 */
#include "geometricmatching/scoring/pose_scores.h"

#include "platform/kernels/numbers.h"
#include "platform/kernels/vector_sums.h"
#include "platform/services/regions/raster.h"

namespace GeometricMatching {
namespace {

// exp(-d * d / 50) by distance.
constexpr double kEdgeDistanceWeights[] = {1.0,      0.980199, 0.923116, 0.83527,
                                           0.726149, 0.606531, 0.486752, 0.375311,
                                           0.278037, 0.197899, 0.135335};
// The weights cover distances 0 to 10, so an edge found 11 or 12 steps away adds nothing to a sum.
constexpr int kWeightCount = std::size(kEdgeDistanceWeights);
constexpr double kSearchLength = 12;
constexpr uint8_t kNotCorrelated = 4;

// The digits of `index` mirrored behind the point, and moved round by a half.
template <uint32_t kBase>
float ShiftedRadicalInverse(uint64_t index) {
  // Index 6 in base 2 has the digits 0, 1, 1 from the lowest up: 0.25 + 0.125 = 0.375, and 0.875
  // after the half. Index 1 gives exactly 1, so callers scale by the last column or row and not by
  // the size.
  float sum = 0, weight = 1;
  for (; index; index /= kBase) sum += float(index % kBase) * (weight /= kBase);
  // Only rounding can bring the sum to 1, as the digits alone stay below it.
  if (sum == 1) return 0;
  return sum + 0.5f > 1 ? sum + 0.5f - 1 : sum + 0.5f;
}

// Where a template lies on the very pixels that it was cut from, it is compared with those, and not
// with the image half a pixel beside them, where its reference point would put it.
bool IsIdentityPose(const GeometricMatch& match, TemplateSize size) {
  return match.angle == 0 && match.scale == 1 && match.position.x == (size.width - 1) * 0.5 &&
         match.position.y == (size.height - 1) * 0.5;
}

// Callers subtract the reference point before they place a pixel, so a placement at that same
// point, unturned and unscaled, brings each pixel back to itself.
Placement PlacementForPixels(const GeometricMatch& match, TemplateSize size) {
  return IsIdentityPose(match, size) ? Placement(size.ReferencePoint(), 0, 1) : Placement(match);
}

bool LiesOn(GreyPlane pixels, double x, double y) {
  return x >= 0 && y >= 0 && x <= pixels.width - 1 && y <= pixels.height - 1;
}

bool IsEdgeNear(GreyPlane edges, PointDouble at) {
  const auto isEdge = [&](double x, double y) {
    return LiesOn(edges, x, y) && edges(int(x), int(y));
  };
  // The half makes the cut to int round to the nearest pixel: 3.6 becomes 4.1 and then 4.
  const double u = at.x + 0.5, v = at.y + 0.5;
  // Away from the borders, all five are read at once: none foretells the others.
  if (LiesOn(edges, u - 1, v - 1) && LiesOn(edges, u + 1, v + 1)) {
    const int x = int(u), y = int(v);
    return edges(x, y) | edges(int(u - 1), y) | edges(x, int(v - 1)) | edges(int(u + 1), y) |
           edges(x, int(v + 1));
  }
  return isEdge(u, v) || isEdge(u - 1, v) || isEdge(u, v - 1) || isEdge(u + 1, v) ||
         isEdge(u, v + 1);
}

bool IsEdgeNear(GreyPlane edges, Point_struct at) {
  const auto [x, y] = at;
  // Close to the borders the neighbours may lie outside, so the other overload checks each of
  // them; further in, they are read straight from memory.
  if (x < 1 || y < 1 || x > edges.width - 3 || y > edges.height - 3)
    return IsEdgeNear(edges, PixelCentre(at));
  const uint8_t* pixel = &edges(x, y);
  return pixel[0] | pixel[-1] | pixel[1] | pixel[-edges.step] | pixel[edges.step];
}

Point_struct Truncated(PointDouble p) { return {Saturate<int>(p.x), Saturate<int>(p.y)}; }

// Runs over the pixels of a short RasterLine, without its division for each.
class LineWalk {
 public:
  explicit LineWalk(const RasterLine& line)
      : at_(line.start),
        steps_(int(line.size()) - 1),
        x_(line.end.x - at_.x, steps_),
        y_(line.end.y - at_.y, steps_) {}

  int steps() const { return steps_; }
  Point_struct Next() { return at_ = {at_.x + x_.Next(steps_), at_.y + y_.Next(steps_)}; }

 private:
  struct Axis {
    Axis(int way, int steps) : distance(std::abs(way)), sign(way < 0 ? -1 : 1), rest(steps / 2) {}
    // Each step adds the axis's distance, and the axis moves when the rest reaches the number of
    // steps. With a distance of 2 in 5 steps, the rest starts at 2 and runs 4, 6, so the second
    // step moves and leaves 1; then 3, 5, so the fourth moves too.
    int Next(int steps) {
      rest += distance;
      const bool moves = rest >= steps;
      rest -= moves ? steps : 0;
      return moves ? sign : 0;
    }

    int distance, sign, rest;
  };

  Point_struct at_;
  int steps_;
  Axis x_, y_;
};

// In steps, towards `at` less and plus `reach`.
std::optional<int> NearestEdgeAlongLines(GreyPlane edges, PointDouble at, PointDouble reach) {
  if (IsEdgeNear(edges, at)) return 0;
  const Point_struct start = Truncated(at);
  LineWalk in({start, Truncated(at - reach)}), out({start, Truncated(at + reach)});
  for (int i = 1, last = std::min(in.steps(), out.steps()); i <= last; ++i) {
    const Point_struct inner = in.Next(), outer = out.Next();
    if (IsEdgeNear(edges, inner) || IsEdgeNear(edges, outer)) return i;
  }
  return std::nullopt;
}

bool HasEdgeOnOval(GreyPlane edges, PointDouble at, std::span<const Point_struct> oval) {
  const auto [x, y] = Truncated(at);
  // Every second point will do, because IsEdgeNear looks at the neighbours as well.
  for (size_t i = 0; i < oval.size(); i += 2) {
    if (IsEdgeNear(edges, Point_struct{x + oval[i].x, y + oval[i].y})) return true;
  }
  return false;
}

KERNEL void Normalize(float* samples, size_t count) {
  const double mean = SumInLanes(count, [=](size_t i) { return double{samples[i]}; }) / count;
  const double squares =
      SumInLanes(count, [=](size_t i) { return (samples[i] - mean) * (samples[i] - mean); });
  // 1, 2, 3 become about -0.707, 0, 0.707. Equal samples all become 0, and the factor 1 avoids a
  // division by 0.
  const double factor = squares > 0 ? 1 / std::sqrt(squares) : 1;
  LANES for (size_t i = 0; i < count; ++i) samples[i] = float((samples[i] - mean) * factor);
}

// For two normalised lists this is their correlation coefficient, from -1 to 1 but for rounding.
KERNEL double SumOfProducts(const float* a, const float* b, size_t count) {
  return SumInLanes(count, [=](size_t i) { return double{a[i] * b[i]}; });
}

// SampleGreys keeps arrays of this size on the stack, so no caller may pass it more points at
// once.
constexpr size_t kSamplesOfABlock = 128;

// The bilinear values at a block of points, cut to whole grey levels. Those of the last row and
// column and beyond are 0.
KERNEL void SampleGreys(GreyPlane image, const PointDouble* points, size_t count, float* greys) {
  if (image.width < 2 || image.height < 2) {
    std::fill_n(greys, count, 0.f);
    return;
  }
  const double right = image.width - 1, bottom = image.height - 1;
  int columns[kSamplesOfABlock], rows[kSamplesOfABlock];
  uint32_t corners[kSamplesOfABlock];
  // Points outside read pixels at the border, and become 0 in the end.
  const auto before = [](double at, double end) { return int(std::min(at > 0 ? at : 0, end - 1)); };
  LANES for (size_t i = 0; i < count; ++i) {
    columns[i] = before(points[i].x, right), rows[i] = before(points[i].y, bottom);
  }
  for (size_t i = 0; i < count; ++i) {
    const uint8_t* upper = &image(columns[i], rows[i]);
    const uint8_t* lower = upper + image.step;
    // The four greys are packed into one number, so that the loop below needs no look-ups in the
    // image.
    corners[i] = upper[0] | upper[1] << 8 | lower[0] << 16 | uint32_t{lower[1]} << 24;
  }
  LANES for (size_t i = 0; i < count; ++i) {
    const auto corner = [four = corners[i]](int place) { return int(four >> 8 * place & 255); };
    const auto [x, y] = points[i];
    const double along = x - columns[i], down = y - rows[i];
    // Greys 10, 20 above 30, 40, halfway along and a quarter down, give 15 and 35, and then 20.
    const double upper = corner(0) + along * (corner(1) - corner(0));
    const double lower = corner(2) + along * (corner(3) - corner(2));
    const bool inside = (x >= 0) & (y >= 0) & (x < right) & (y < bottom);
    greys[i] = float(int(inside ? upper + down * (lower - upper) : 0));
  }
}

// Where the pixels of row `v` of a template lie. Outside the image, the column is -1.
KERNEL void PlaceRow(GreyPlane image, const Placement& place, PointDouble reference, int v,
                     std::span<Point_struct> pixels) {
  const double right = image.width - 1, bottom = image.height - 1;
  LANES for (int u = 0; u < int(pixels.size()); ++u) {
    const auto [x, y] = place(PointDouble{double(u), double(v)} - reference);
    // The last row and column count as outside here too, and callers need to look only at the
    // column.
    const bool inside = (x >= 0) & (y >= 0) & (x < right) & (y < bottom);
    pixels[u] = {inside ? int(x) : -1, inside ? int(y) : 0};
  }
}

}  // namespace

void NormalizeSamples(std::span<float> samples) { Normalize(samples.data(), samples.size()); }

TemplateSamples SampleTemplatePoints(GreyPlane pixels, GreyPlane mask) {
  const uint64_t area = uint64_t(pixels.width) * pixels.height;
  TemplateSamples samples;
  // A template of 100 by 100 gets at most 2500 points from at most 10000 tries. Masked pixels use
  // up tries, so a large mask may leave fewer points.
  for (uint64_t k = 0; k < area && samples.points.size() < area / 4; ++k) {
    // Different bases for column and row keep the two from running in step, which would line the
    // points up.
    const int x = int(float(pixels.width - 1) * ShiftedRadicalInverse<2>(k));
    const int y = int(float(pixels.height - 1) * ShiftedRadicalInverse<3>(k));
    if (!mask.empty() && mask(x, y) == kNotCorrelated) continue;
    samples.points.push_back({x, y});
    samples.values.push_back(pixels(x, y));
  }
  NormalizeSamples(samples.values);
  return samples;
}

double Correlator::Correlation(const GeometricMatch& match, size_t step) const {
  constexpr size_t kBlock = kSamplesOfABlock;
  const Placement place = PlacementForPixels(match, size);
  const bool corrected = SearchesCorrectedImage(view) && !IsIdentityPose(match, size);
  // 2501 samples in steps of 10 give 251, the last of them at index 2500.
  const size_t count = DivideRoundingUp(samples.points.size(), step);
  std::vector<float> found(count), expected(count);
  PointDouble points[kBlock];
  for (size_t first = 0; first < count; first += kBlock) {
    const std::span block(points, std::min(kBlock, count - first));
    for (size_t i = 0; i < block.size(); ++i) {
      const size_t sample = (first + i) * step;
      points[i] = place(PixelCentre(samples.points[sample]) - size.ReferencePoint());
      expected[first + i] = samples.values[sample];
    }
    // The pose counts in corrected pixels but the image is read in its own, so the points are
    // converted first. An identity pose skips this, as it is compared with the very pixels of the
    // template.
    if (corrected) {
      if (view.IsMirrored()) {
        for (PointDouble& point : block) point.y = view.GetImageHeight() - point.y;
      }
      view.Convert(block, Towards::kPixels, WorldUnits::kCorrectedPixels);
    }
    SampleGreys(image, points, block.size(), &found[first]);
  }
  NormalizeSamples(found);
  return SumOfProducts(found.data(), expected.data(), count);
}

void Correlator::Score(GeometricMatch& match) const {
  const double correlation = Correlation(match, /*step=*/1);
  match.contrastReversed = correlation < 0;
  // Rounding may carry the coefficient just past 1. A correlation of -0.85 scores 850 with the
  // contrast flag set.
  match.correlationScore = float(std::min(1.0, std::abs(correlation)) * 1000);
}

bool Correlator::IsPolarityReversed(const GeometricMatch& match) const {
  // A tenth of the samples tells the sign. Their expected values no longer have the mean 0, but
  // the found ones do, so that offset cancels out; the size of the result is no coefficient.
  return Correlation(match, /*step=*/10) < 0;
}

float EdgeProximityScore(GreyPlane targetEdges, GreyPlane templateEdges,
                         const GeometricMatch& match) {
  const TemplateSize size{templateEdges.width, templateEdges.height};
  const Placement place = PlacementForPixels(match, size);
  std::vector<Point_struct> pixels(size.width);
  double count = 0, sum = 0;
  for (int v = 0; v < size.height; ++v) {
    PlaceRow(targetEdges, place, size.ReferencePoint(), v, pixels);
    for (int u = 0; u < size.width; ++u) {
      if (pixels[u].x < 0 || !targetEdges(pixels[u].x, pixels[u].y)) continue;
      ++count;
      const PointDouble own = PixelCentre({u, v});
      std::optional<int> distance = 0;
      if (!IsEdgeNear(templateEdges, own)) {  // as few are, so that few need a ray
        const PolarPoint ray = PolarPoint::Of(own - size.ReferencePoint());
        distance = NearestEdgeAlongLines(templateEdges, own, kSearchLength * ray.Direction());
      }
      // An edge without a partner still counts, and so lowers the score: four edges at distances
      // 0, 5, 11 and none give (1 + 0.606531) / 4, about 402.
      if (distance && *distance < kWeightCount) sum += kEdgeDistanceWeights[*distance];
    }
  }
  return count ? float(sum * 1000 / count) : 0;
}

void CoverageCurve::FindWays() {
  // Score reads the ways by the index of the points, so a second call must replace them and not
  // append.
  ways.clear();
  for (const PolarPoint& point : points) ways.push_back(point.Direction());
}

CoverageScorer::CoverageScorer(GreyPlane targetEdges, std::span<const CoverageCurve> curves)
    : targetEdges_(targetEdges), curves_(curves) {
  for (const CoverageCurve& curve : curves) total_ += curve.points.size();
}

bool CoverageScorer::Score(GeometricMatch& match, double mostOcclusion) const {
  // With 200 points and a limit of 20 percent this is 41, so the 42nd missing point ends the
  // scoring. At 100 percent the limit is never passed.
  const double mostMissing = total_ * mostOcclusion / 100 + 1;
  const Placement place(match);
  // The ray below carries the scale, so lines reach 24 pixels each way at scale 2 and 6 at 0.5.
  // Under 0.5 the division cancels the scale, and they reach 12.
  const double length = place.scale >= 0.5 ? kSearchLength : kSearchLength / place.scale;
  const int radius = int(length / 2);
  const std::vector<Point_struct> oval = GetOvalCoordinates(-radius, -radius, radius, radius);
  double missing = 0, matched = 0, sum = 0;
  for (const CoverageCurve& curve : curves_) {
    const PointDouble centroid = place(curve.centroid.Vector());
    for (size_t i = 0; i < curve.points.size(); ++i) {
      const PointDouble ray = place.scale * place.turn(curve.ways[i]);
      const PointDouble at = centroid + curve.points[i].radius * ray;
      std::optional<int> distance;
      if (LiesOn(targetEdges_, at.x, at.y)) {
        distance = NearestEdgeAlongLines(targetEdges_, at, length * ray);
        // An edge beside the line is caught by the oval, and counts as half the oval's radius
        // away.
        if (!distance && HasEdgeOnOval(targetEdges_, at, oval)) distance = radius / 2;
      }
      if (!distance) {
        if (++missing > mostMissing) return false;
      } else if (const int unscaled = int(*distance / place.scale); unscaled < kWeightCount) {
        ++matched, sum += kEdgeDistanceWeights[unscaled];
      }
    }
  }
  match.occlusion = total_ && missing / total_ >= 0.01 ? float(missing / total_ * 100) : 0;
  // The score averages over matched points only, the edge fit over all: if 100 of 200 match
  // exactly and the rest are missing, they are 1000 and 500.
  match.score = matched ? float(sum * 1000 / matched) : 0;
  match.edgeFitScore = total_ ? float(sum * 1000 / total_) : 0;
  return true;
}

}  // namespace GeometricMatching
