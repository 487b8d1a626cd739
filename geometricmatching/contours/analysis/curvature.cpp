/*
 * Computes curvature along a contour and splits the contour into labelled stretches by curvature
 * range. Classification first computes and attaches the curvature, then finds the stretches in one
 * track and uses their indices in both, which relies on pixel and real-world points matching one
 * to one.
 */
#include "geometricmatching/contours/analysis/curvature.h"

#include "geometricmatching/contours/analysis/stretches.h"
#include "geometricmatching/curves/model_curve.h"

namespace GeometricMatching {
namespace {

std::vector<double> CurvatureOf(std::span<const PointDouble> points, size_t reach) {
  std::vector<double> curvature(points.size());
  // Points without a neighbour at full reach on both sides keep 0: a kernel of 21 leaves 10 at
  // either end.
  for (size_t i = reach; i + reach < points.size(); ++i) {
    const PointDouble before = points[i - reach], after = points[i + reach];
    // Half the chord stands for the first derivative and the second difference for the second, so
    // cross product over cubed speed becomes 4 * cross / chord^3.
    const double cubedChord = std::pow(SquaredLength(after - before), 1.5);
    if (cubedChord != 0)
      curvature[i] = 4 * Cross(after - before, before - 2 * points[i] + after) / cubedChord;
  }
  return curvature;
}

// Up to the point after the stretch; 0 for a track without points.
double LengthOf(const Stretch& stretch, std::span<const PointDouble> points) {
  if (points.empty()) return 0;
  // The extra point adds the step to the next stretch. At the end there is none: from index 7 of
  // 10, a count of 3 measures 3 points, not 4.
  return PolylineLength(
      points.subspan(stretch.first, std::min(stretch.count + 1, points.size() - stretch.first)));
}

}  // namespace

std::shared_ptr<const Contour> ComputeContourCurvature(GRImage_struct* image, uint32_t kernelSize) {
  Contour contour = *GetContour(image);
  ThrowUnless(kernelSize >= 3 && kernelSize % 2 == 1, kContourBadCurvatureKernel);
  for (ContourTrack* track : {&contour.pixel, &contour.realWorld})
    track->curvature = CurvatureOf(track->points, kernelSize / 2);
  return AttachContourToImage(image, std::move(contour));
}

void ClassifyContourCurvature(GRImage_struct* image, uint32_t kernelSize,
                              std::span<const CurvatureRange> ranges,
                              TypedArray1D<CurvatureClassSegment>& segments) {
  const auto contour = ComputeContourCurvature(image, kernelSize);
  CheckRanges(ranges);
  const ContourTrack &pixel = contour->pixel, &realWorld = contour->realWorld;
  const std::vector<Stretch> stretches = FindStretches(contour->MeasuringTrack().curvature, ranges);
  segments.Resize(stretches.size());
  for (CurvatureClassSegment* segment = segments.data(); const Stretch& stretch : stretches) {
    segment->pixelLength = LengthOf(stretch, pixel.points);
    segment->realWorldLength = LengthOf(stretch, realWorld.points);
    segment->pixelCurvature = pixel.curvature[stretch.peak];
    segment->realWorldCurvature = contour->HasRealWorld() ? realWorld.curvature[stretch.peak] : 0;
    segment->label = stretch.label;
    segment++->points.Assign(std::span(pixel.points).subspan(stretch.first, stretch.count));
  }
}

}  // namespace GeometricMatching
