#include "geometricmatching/scoring/pose_scores.h"

#include <numeric>

#include "platform/kernels/numbers.h"
#include "platform/services/regions/raster.h"

namespace GeometricMatching {
namespace {

// exp(-d * d / 50) by distance.
constexpr double kEdgeDistanceWeights[] = {1.0,      0.980199, 0.923116, 0.83527,
                                           0.726149, 0.606531, 0.486752, 0.375311,
                                           0.278037, 0.197899, 0.135335};
constexpr int kWeightCount = std::size(kEdgeDistanceWeights);
constexpr double kSearchLength = 12;
constexpr uint8_t kNotCorrelated = 4;

// The digits of `index` mirrored behind the point, and moved round by a half.
template <uint32_t kBase>
float ShiftedRadicalInverse(uint64_t index) {
  float sum = 0, weight = 1;
  for (; index; index /= kBase) sum += float(index % kBase) * (weight /= kBase);
  if (sum == 1) return 0;
  return sum + 0.5f > 1 ? sum + 0.5f - 1 : sum + 0.5f;
}

// Where a template lies on the very pixels that it was cut from, it is compared with those, and not
// with the image half a pixel beside them, where its reference point would put it.
bool IsIdentityPose(const GeometricMatch& match, TemplateSize size) {
  return match.angle == 0 && match.scale == 1 && match.position.x == (size.width - 1) * 0.5 &&
         match.position.y == (size.height - 1) * 0.5;
}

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

Point_struct Truncated(PointDouble p) { return {Saturate<int>(p.x), Saturate<int>(p.y)}; }

// In steps, towards `at` less and plus `reach`.
std::optional<int> NearestEdgeAlongLines(GreyPlane edges, PointDouble at, PointDouble reach) {
  if (IsEdgeNear(edges, at)) return 0;
  const RasterLine in{Truncated(at), Truncated(at - reach)}, out{in.start, Truncated(at + reach)};
  for (uint64_t i = 1, end = std::min(in.size(), out.size()); i < end; ++i) {
    if (IsEdgeNear(edges, PixelCentre(in[i])) || IsEdgeNear(edges, PixelCentre(out[i])))
      return int(i);
  }
  return std::nullopt;
}

bool HasEdgeOnOval(GreyPlane edges, PointDouble at, std::span<const Point_struct> oval) {
  for (size_t i = 0; i < oval.size(); i += 2) {
    if (IsEdgeNear(edges, PixelCentre(Truncated(at)) + PixelCentre(oval[i]))) return true;
  }
  return false;
}

}  // namespace

void NormalizeSamples(std::span<float> samples) {
  const double mean = std::accumulate(samples.begin(), samples.end(), 0.0) / samples.size();
  double squares = 0;
  for (const float sample : samples) squares += (sample - mean) * (sample - mean);
  const double factor = squares > 0 ? 1 / std::sqrt(squares) : 1;
  for (float& sample : samples) sample = float((sample - mean) * factor);
}

TemplateSamples SampleTemplatePoints(GreyPlane pixels, GreyPlane mask) {
  const uint64_t area = uint64_t(pixels.width) * pixels.height;
  TemplateSamples samples;
  for (uint64_t k = 0; k < area && samples.points.size() < area / 4; ++k) {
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
  const Placement place = PlacementForPixels(match, size);
  std::vector<PointDouble> points(DivideRoundingUp(samples.points.size(), step));
  for (size_t i = 0; i < points.size(); ++i)
    points[i] = place(PixelCentre(samples.points[i * step]) - size.ReferencePoint());
  if (SearchesCorrectedImage(view) && !IsIdentityPose(match, size)) {
    if (view.IsMirrored()) {
      for (PointDouble& point : points) point.y = view.GetImageHeight() - point.y;
    }
    view.Convert(points, Towards::kPixels, WorldUnits::kCorrectedPixels);
  }
  std::vector<float> found(points.size());
  for (size_t i = 0; i < points.size(); ++i)
    found[i] = float(int(BilinearOrZero(image, points[i])));
  NormalizeSamples(found);
  double sum = 0;
  for (size_t i = 0; i < found.size(); ++i) sum += found[i] * samples.values[i * step];
  return sum;
}

void Correlator::Score(GeometricMatch& match) const {
  const double correlation = Correlation(match, /*step=*/1);
  match.contrastReversed = correlation < 0;
  match.correlationScore = float(std::min(1.0, std::abs(correlation)) * 1000);
}

bool Correlator::IsPolarityReversed(const GeometricMatch& match) const {
  return Correlation(match, /*step=*/10) < 0;
}

float EdgeProximityScore(GreyPlane targetEdges, GreyPlane templateEdges,
                         const GeometricMatch& match) {
  const TemplateSize size{templateEdges.width, templateEdges.height};
  const Placement place = PlacementForPixels(match, size);
  double count = 0, sum = 0;
  for (int v = 0; v < size.height; ++v) {
    for (int u = 0; u < size.width; ++u) {
      const PointDouble own = PixelCentre({u, v}), ray = own - size.ReferencePoint();
      const auto [x, y] = place(ray);
      const bool inside =
          x >= 0 && y >= 0 && x < targetEdges.width - 1 && y < targetEdges.height - 1;
      if (!inside || !targetEdges(int(x), int(y))) continue;
      ++count;
      const auto distance = NearestEdgeAlongLines(templateEdges, own,
                                                  kSearchLength * PolarPoint::Of(ray).Direction());
      if (distance && *distance < kWeightCount) sum += kEdgeDistanceWeights[*distance];
    }
  }
  return count ? float(sum * 1000 / count) : 0;
}

void ComputeCurveCoverageScore(GreyPlane targetEdges, std::span<const CoverageCurve> curves,
                               GeometricMatch& match) {
  const Placement place(match);
  const double length = place.scale >= 0.5 ? kSearchLength : kSearchLength / place.scale;
  const int radius = int(length / 2);
  const std::vector<Point_struct> oval = GetOvalCoordinates(-radius, -radius, radius, radius);
  double total = 0, missing = 0, matched = 0, sum = 0;
  for (const CoverageCurve& curve : curves) {
    total += curve.points.size();
    const PointDouble centroid = place(curve.centroid.Vector());
    for (const PolarPoint& point : curve.points) {
      const PointDouble ray = place.scale * place.turn(point.Direction());
      const PointDouble at = centroid + point.radius * ray;
      std::optional<int> distance;
      if (LiesOn(targetEdges, at.x, at.y)) {
        distance = NearestEdgeAlongLines(targetEdges, at, length * ray);
        if (!distance && HasEdgeOnOval(targetEdges, at, oval)) distance = radius / 2;
      }
      if (!distance) {
        ++missing;
      } else if (const int unscaled = int(*distance / place.scale); unscaled < kWeightCount) {
        ++matched, sum += kEdgeDistanceWeights[unscaled];
      }
    }
  }
  match.occlusion = total && missing / total >= 0.01 ? float(missing / total * 100) : 0;
  match.score = matched ? float(sum * 1000 / matched) : 0;
  match.edgeFitScore = total ? float(sum * 1000 / total) : 0;
}

}  // namespace GeometricMatching
