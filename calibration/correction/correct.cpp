/*
 * Makes the corrected image of a calibrated one. CorrectCalibratedImageImpl checks the request,
 * finds the window of the correction table to show, works out the calibration of the result, and
 * only then has the pixels resampled into the target. Window, new calibration and resampling share
 * one copy of the source's CalibrationData, so an origin moved for a shifted source reaches all
 * three.
 */
#include "calibration/correction/correct.h"

#include "calibration/correction/resample.h"
#include "calibration/data/axes.h"
#include "calibration/data/correction_table.h"
#include "calibration/setters.h"
#include "frame/objects/image_holder.h"

using namespace Calibration;

namespace {

// Without any region the option makes no difference, so the whole image is corrected then too.
bool CorrectsWholeImage(const CalibrationData& data) {
  return data.options.correctionRegion == OVRA_REGION_IMAGE ||
         (!data.calibrationRegion && !data.userRegion);
}

// For a source that lies `shift` off the calibrated image. Regions stay in their place; where the
// whole image is corrected, the corrected one moves along with the source.
CalibrationData ForShiftedSource(CalibrationData data, PointDouble shift) {
  // Stored sources would not fit a moved origin; without them the resampler maps each row afresh.
  data.table.sources = nullptr;
  if (!CorrectsWholeImage(data)) return data;
  // The shift is measured in the correction frame at the image centre. At 0.5 units per pixel
  // without distortion, (-12, -11) moves the origin by (-6, -5.5).
  PointDouble centres[] = {data.ImageCentre(), data.ImageCentre() + shift};
  data.mapping.FromPixels(centres, data.correctionFrame);
  PointDouble& origin = data.table.mapping.origin;
  origin = origin + (centres[1] - centres[0]);
  ThrowUnless(IsFinitePoint(origin), kCalibrationNoSolution);
  return data;
}

// The caller's region in the pixels of the calibrated image; null for none.
Region CheckedRegion(const CalibrationData& data, const ROI_struct* roi, Point_struct offset) {
  if (GetROIContourCount(roi) == 0) return nullptr;
  // Tested in the source's own pixels, before the move. The caller has already made sure that the
  // source has the size of the grid.
  ValidateCalibrationROI(roi, data.grid.width, data.grid.height);
  const AutoROI moved = MovedROI(roi, offset);
  ThrowUnless(CorrectsWholeImage(data) || IsRectInsideCorrectionRegion(data, moved->bounds),
              kCalibrationBadRegion);
  return MakeRegion(moved);
}

// The part of the table that holds the region.
Rect_struct WindowOf(const CalibrationData& data, const Region& region) {
  const CorrectionTable& table = data.table;
  // A Rect_struct lists top, left, height and width, so rows come before columns.
  if (!region) return {0, 0, table.rows, table.columns};
  const Box bounds = MapRegionBounds(data, region);
  const PointDouble low = UnscalePointByMapping(table.mapping, bounds.low);
  const PointDouble high = UnscalePointByMapping(table.mapping, bounds.high);
  const int left = std::max(0, Saturate<int32_t>(low.x)),
            top = std::max(0, Saturate<int32_t>(low.y));
  // The bounds are cut to the table and count inclusively: columns 170 to 199 give a width of 30.
  // In a table of 320 columns, a region that starts at 400 leaves `right` at 319, below `left`,
  // and is refused.
  const int right = std::min(table.columns - 1, Saturate<int32_t>(high.x));
  const int bottom = std::min(table.rows - 1, Saturate<int32_t>(high.y));
  ThrowUnless(left <= right && top <= bottom, kCalibrationBadRegion);
  return {top, left, bottom - top + 1, right - left + 1};
}

// The corrected image shows the plane, on which the source's coordinate system still has its place.
void PlaceAxesOnPlane(const CalibrationData& source, const CorrectionMapping& lattice,
                      CalibrationData& result) {
  const AxisTransform& axes = source.mapping.transform;
  // A learnt plane has its origin in plane units already; otherwise the axis scale still has to be
  // applied.
  const PointDouble origin =
      source.mapping.HasLearntPlane()
          ? axes.origin
          : PointDouble{axes.origin.x * axes.scale.x, axes.origin.y * axes.scale.y};
  const auto [unused, angle, direction] = axes.axis;
  // The lattice has the target's units, which steps behind a lens multiply.
  if (source.mapping.HasLearntPlane())
    result.grid.step = {result.grid.step.x * axes.scale.x, result.grid.step.y * axes.scale.y};
  result.kind = Kind::kSimple;
  // With a direction of 0 the angle changes sign, so 20 is placed as -20.
  PlaceAxes(result,
            {UnscalePointByMapping(lattice, origin), direction ? angle : -angle, direction});
  if (source.IsInImage(source.axisReference)) {
    result.axisReference = UnscalePointByMapping(
        lattice, source.mapping.FromPixel(source.axisReference, Frame::kPlane));
  }
  result.correctionFrame = Frame::kPlane;
}

// Pixel (0, 0) of the result is the window's corner, so the lattice origin moves there while the
// scale stays: from origin 0 at scale 0.5, a window that starts at column 40 gets origin 20.
CalibrationData CalibrationOfCorrected(const CalibrationData& source, const Rect_struct& window) {
  const CorrectionMapping lattice = {
      ScalePointByMapping(source.table.mapping, PixelCentre({window.left, window.top})),
      source.table.mapping.scale};
  CalibrationData result = source.modelBased ? CalibrationData::NewModel() : CalibrationData();
  result.grid = {
      ToDouble(ToFloat(lattice.scale)), source.grid.unit, 0, 0, window.width, window.height};
  if (source.correctionFrame == Frame::kPlane) {
    PlaceAxesOnPlane(source, lattice, result);
    return result;
  }
  // This kind makes a second correction of the result fail with kImageAlreadyCorrected; a result
  // in the plane's frame becomes kSimple instead and passes that check.
  result.kind = Kind::kCorrected;
  result.mapping.corrected = {lattice.origin, lattice.scale.x, source.grid.unit};
  result.table = {window.width, window.height, lattice, nullptr};
  PlaceAxes(result, {UnscalePointByMapping(lattice, {0, 0}), 0, 1});
  result.SetErrors({.map = nullptr, .statistics = source.errors->Peek().statistics});
  return result;
}

}  // namespace

// The order of the checks decides which error a caller sees when several apply.
Status CorrectCalibratedImageImpl(const GRImage_struct* source, GRImage_struct* destination,
                                  const ROI_struct* roi, float greyFill, uint32_t colourFill,
                                  uint32_t interpolation) {
  return StatusOf([&] {
    ThrowUnless(destination->type == source->type, kTypesDiffer);
    const ImageCalibration calibration = Required(GetAnyCalibrationData(source));
    ThrowUnless(calibration->kind != Kind::kNone, kNotCalibrated);
    const CalibrationData data = calibration.IsShifted()
                                     ? ForShiftedSource(*calibration, calibration.shift())
                                     : *calibration;
    ThrowUnless(interpolation <= 1, kBadInterpolation);
    ThrowUnless(data.kind != Kind::kCorrected, kImageAlreadyCorrected);
    ThrowUnless(source->width == data.grid.width && source->height == data.grid.height,
                kSizesDiffer);
    ThrowUnless(HasPixels(source), kNoPixels);
    const Region region = CheckedRegion(data, roi, calibration.corner());
    ThrowUnless(!IsOneOf<PixelComplex, PixelRGBU64>(source->type), kTypeNotSupported);
    const Rect_struct window = WindowOf(data, region);
    CalibrationData result = CalibrationOfCorrected(data, window);
    // Kept aside because `result` has been moved away by the time the image scale is set.
    const PointDouble step = result.grid.step;

    const Resampling resampling = {.corner = {window.left, window.top},
                                   .shift = calibration.shift(),
                                   .bilinear = interpolation == 1,
                                   .greyFill = greyFill,
                                   .colourFill = colourFill,
                                   .roi = region};
    // When an image is corrected in place, its old pixels must stay readable while the new ones
    // are written. The target is then a separate image, which is why the attributes are copied
    // over first.
    WriteApart(source, destination, [&](GRImage_struct* target) {
      if (source == destination) ThrowIfError(CopyAttributes(source, target));
      ThrowIfError(ResizeImage(target, window.width, window.height));
      TakeBitDepth(source, target);
      ResampleCorrected(data, resampling, source, target);
      AttachCalibration(target, std::move(result),
                        calibration.IsShifted() ? std::nullopt : calibration.offset);
      SetImageScale(target, data.grid.unit, step);
    });
  });
}
