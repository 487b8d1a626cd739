/*
 * Measures how far a contour lies from its own fit or from a template's contour, and groups the
 * distances into labelled stretches. Measuring is done once, in real-world units where the
 * contours involved have them, and the records are then converted to pixels; both lists therefore
 * share their indices. Classification relies on this when it finds stretches in one list and reads
 * points, lengths and peaks from both.
 */
#include "geometricmatching/contours/analysis/distances.h"

#include "calibration/view/view.h"
#include "geometricmatching/contours/analysis/correspondence.h"
#include "geometricmatching/contours/analysis/stretches.h"
#include "geometricmatching/curves/model_curve.h"
#include "platform/services/images/pixel_types.h"

namespace GeometricMatching {
namespace {

using Records = std::span<const LineSegment>;

template <class Field>
std::vector<Field> Column(Records records, Field LineSegment::*field) {
  std::vector<Field> column(records.size());
  std::ranges::transform(records, column.begin(), field);
  return column;
}

// The real-world points of a contour that was moved to an image of its own count from the corner of
// its box. That is not stored, but the first point tells it.
std::vector<LineSegment> Converted(Records records, Towards direction, const Contour& contour,
                                   const GRImage_struct* image) {
  const ImageCalibrationView view(image);
  ThrowUnless(view.IsCalibrated(), kNotCalibrated);
  PointDouble first = contour.pixel.points[0];
  view.PixelToRealWorld({&first, 1});
  // The view gives the first point's full real-world position and the contour gives it relative to
  // the corner, so the difference is the corner. For a corner at (-1.25, -1.25), a stored (2, 3)
  // is seen by the view as (0.75, 1.75).
  PointDouble before = {0, 0}, after = first - contour.realWorld.points[0];
  // Towards pixels the corner must be added before the view converts; towards real-world units it
  // is subtracted afterwards.
  if (direction == Towards::kPixels) std::swap(before, after);

  std::vector<PointDouble> points;
  for (const LineSegment& record : records)
    points.insert(points.end(), {record.measured + before, record.reference + before});
  view.Convert(points, direction);
  std::vector<LineSegment> converted;
  // Measured and reference points alternate in the list, hence the step of 2. Lengths are computed
  // anew, since they change with the unit.
  for (size_t i = 0; i < points.size(); i += 2)
    converted.push_back(SegmentBetween(points[i] - after, points[i + 1] - after));
  return converted;
}

std::vector<LineSegment> DistancesFromFit(const ContourTrack& track) {
  ThrowUnless(bool(track.fit), kContourHasNoPoints);
  // A fit that has a list of points is measured as a reference contour, which may give fewer
  // records than points. Otherwise each contour point is paired with the closest point of the
  // equation.
  if (const auto* fitted = track.fit->GetPoints())
    return MeasureContourDistances(*fitted, track.points, /*smoothingKernel=*/0);
  std::vector<LineSegment> records;
  for (const PointDouble point : track.points)
    records.push_back(SegmentBetween(point, track.fit->ClosestPoint(point)));
  return records;
}

ContourDistances AgainstFit(const GRImage_struct* image, std::span<const uint8_t> matchSetup) {
  const auto contour = GetContour(image);
  ThrowUnless(!contour->pixel.points.empty() && contour->pixel.fit, kContourHasNoPoints);
  ThrowUnless(matchSetup.empty(), kContourNoTemplate);
  std::vector<LineSegment> records = DistancesFromFit(contour->MeasuringTrack());
  if (!contour->HasRealWorld()) return {std::move(records), {}};
  return FromRealWorldDistances(std::move(records), *contour, image);
}

ContourDistances AgainstMaster(const GRImage_struct* image, const Contour& master,
                               uint32_t smoothingKernel) {
  const auto contour = GetContour(image);
  // Both contours need real-world points; if either lacks them, the comparison is in pixels and
  // the real-world list stays empty.
  if (!contour->HasRealWorld() || !master.HasRealWorld())
    return {MeasureContourDistances(master.pixel.points, contour->pixel.points, smoothingKernel),
            {}};
  return FromRealWorldDistances(
      MeasureContourDistances(master.realWorld.points, contour->realWorld.points, smoothingKernel),
      *contour, image);
}

}  // namespace

ContourDistances FromPixelDistances(std::vector<LineSegment> pixel, const Contour& contour,
                                    const GRImage_struct* image) {
  std::vector<LineSegment> realWorld = Converted(pixel, Towards::kRealWorld, contour, image);
  return {std::move(pixel), std::move(realWorld)};
}

ContourDistances FromRealWorldDistances(std::vector<LineSegment> realWorld, const Contour& contour,
                                        const GRImage_struct* image) {
  // Braced initialisers are evaluated from left to right, so the records are converted before they
  // are moved from. Swapping the two members would break this.
  return {Converted(realWorld, Towards::kPixels, contour, image), std::move(realWorld)};
}

ContourDistances ComputeContourDistances(const GRImage_struct* target,
                                         const GRImage_struct* templateImage,
                                         std::span<const uint8_t> matchSetup,
                                         uint32_t smoothingKernel) {
  const auto master = templateImage ? GetContour(templateImage) : nullptr;
  // An image given as its own template is measured against its fit if it has one, and otherwise
  // against its own points.
  if (!master || (templateImage == target && master->pixel.fit))
    return AgainstFit(target, matchSetup);
  ThrowUnless(SameSize(target, templateImage), kContourImageSizesDiffer);
  ThrowUnless(matchSetup.empty(), kContourNoTemplate);
  return AgainstMaster(target, *master, smoothingKernel);
}

void ClassifyContourDistances(const ContourDistances& distances,
                              std::span<const DistanceRange> ranges,
                              TypedArray1D<DistanceClassSegment>& segments) {
  const Records pixel = distances.pixel, realWorld = distances.realWorld;
  // Ranges apply to real-world lengths if there are any: at a quarter unit a pixel, a distance of
  // 2 pixels is classified as 0.5.
  const std::vector<Stretch> stretches =
      FindStretches(Column(realWorld.empty() ? pixel : realWorld, &LineSegment::length), ranges);
  segments.Resize(stretches.size());
  for (DistanceClassSegment* segment = segments.data(); const Stretch& stretch : stretches) {
    // Without real-world records the stretch's indices have nothing to refer to, so the empty list
    // is passed on uncut.
    const auto points = [&](Records records, PointDouble LineSegment::*field) {
      return Column(records.empty() ? records : records.subspan(stretch.first, stretch.count),
                    field);
    };
    segment->templatePoints.Assign(points(pixel, &LineSegment::reference));
    segment->targetPoints.Assign(points(pixel, &LineSegment::measured));
    segment->pixelLength = PolylineLength(segment->targetPoints);
    segment->realWorldLength = PolylineLength(points(realWorld, &LineSegment::measured));
    segment->maxPixelDistance = pixel[stretch.peak].length;
    segment->maxRealWorldDistance = realWorld.empty() ? 0 : realWorld[stretch.peak].length;
    segment++->label = stretch.label;
  }
}

}  // namespace GeometricMatching
