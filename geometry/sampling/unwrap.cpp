/*
 * Turns a ring of an image into a rectangular strip, and a strip back into a ring.
 * AnnulusUnwrapGeometry supplies the angles, radii and size, which both directions share.
 * Unwrapping walks a ray for each column, one step per row, while rewrapping computes the strip
 * position of each pixel in a mask of the ring. With a calibration, the annulus is first converted
 * to corrected pixels, and each sampling point is converted back to a source pixel.
 */
#include "geometry/sampling/unwrap.h"

#include <array>
#include <atomic>
#include <cstring>
#include <vector>

#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "frame/regions/roi_masks.h"
#include "geometry/fits/circle_fit.h"
#include "geometry/sampling/annulus_geometry.h"
#include "geometry/sampling/calibrated_sampler.h"
#include "platform/services/regions/angles.h"

namespace {

// Of a sample, in the bytes of ParallelRows.
constexpr size_t kCostOfSample = 64;

// A smaller opening is lost in the single precision of the points that are fitted.
constexpr double kClosingDegrees = 1e-3;

// The ray of each column: its point in the current row, and the step to the next row.
struct UnwrapColumns {
  std::vector<PointDouble> points, steps;
};

UnwrapColumns BuildUnwrapColumns(const AnnulusUnwrapGeometry& ring, int count) {
  UnwrapColumns columns{std::vector<PointDouble>(count), std::vector<PointDouble>(count)};
  for (int i = 0; i < count; ++i) {
    // Columns run from the start angle downwards or from the end angle upwards. A count above
    // ring.columns carries on beyond the arc at the same step.
    const double angle =
        ring.outwards ? ring.startRadians - i * ring.step : ring.endRadians + i * ring.step;
    const PointDouble direction{std::cos(angle), std::sin(angle)};
    columns.points[i] = ring.firstRadius * direction + ring.centre;
    columns.steps[i] = ring.radialStep * direction;
  }
  return columns;
}

template <class T>
void UnwrapAnnulusPixels(Plane<const T> image, Plane<T> strip, const AnnulusUnwrapGeometry& ring,
                         uint32_t interpolation, const UnwrapOptions& options) {
  T fill;
  // Each byte of the pixel gets the fill, so 1 becomes 0x0101 = 257 in a 16-bit pixel.
  std::memset(&fill, options.fill, sizeof fill);
  // A ray is walked from its start, so the columns are shared out, not the rows.
  const UnwrapColumns columns = BuildUnwrapColumns(ring, strip.width);
  // Shared by the threads. Each part collects its own plain flag and merges it here once, at its
  // end.
  std::atomic<bool> valid = true;
  ParallelRowsApart(strip.width, strip.height * kCostOfSample, [&](int begin, int end) {
    // A copy, because the points move on with each row, while the steps are only read.
    std::vector<PointDouble> points(columns.points.begin() + begin, columns.points.begin() + end);
    const std::span steps = std::span(columns.steps).subspan(begin, end - begin);
    // Empty without a calibration, so the conversion loop below does nothing.
    std::vector<PointDouble> converted(options.calibration ? points.size() : 0);
    // The address holds for the whole part, since neither vector is resized; rows are changed in
    // place and `pointAt` sees the new values.
    const PointDouble* const sampled = options.calibration ? converted.data() : points.data();
    const auto pointAt = [sampled](int x) { return sampled[x]; };
    bool partIsValid = true;
    for (int y = 0; y < strip.height; ++y) {
      for (size_t x = 0; x < converted.size(); ++x)
        converted[x] = CorrectedToPixel(points[x], *options.calibration, &partIsValid);
      // Parts cover separate columns of the same rows, so both outputs are offset by `begin`.
      uint8_t* const outside =
          options.outside ? options.outside->data() + size_t(y) * strip.width + begin : nullptr;
      SamplePointsOrFill<double>(image, interpolation, pointAt, 0, end - begin,
                                 strip.row(y) + begin, fill, outside);
      // Comes after sampling, so that row 0 lies at the first radius.
      for (size_t x = 0; x < points.size(); ++x) points[x] = points[x] + steps[x];
    }
    if (!partIsValid) valid = false;
  });
  // The flag is only cleared, so a caller can gather the outcome of several calls in it.
  if (options.valid && !valid) *options.valid = false;
}

// Where a pixel of the ring, given from its centre, lies in the strip.
PointFloat StripPosition(const AnnulusUnwrapGeometry& ring, float dx, float dy) {
  // Brings the end angle into [0, 2 pi) and moves the start by the same number of turns.
  const double wholeTurns = std::floor(ring.endRadians / kTwoPi) * kTwoPi;
  const double end = ring.endRadians - wholeTurns, start = ring.startRadians - wholeTurns;
  float angle = std::atan2(dy, dx);
  // From atan2's range to [0, 2 pi), the range of `end`.
  if (angle < 0) angle = float(angle + kTwoPi);
  // An angle at or before the end goes one turn up, so that it counts from the start's side. In a
  // closed ring from 0 to 2 pi, the angle 0 becomes 2 pi, which is the start.
  if (angle - end < 1e-5) angle += float(kTwoPi);
  // A pixel on or just beyond an end of an open arc belongs to that end, not to the other one.
  const double opening = kTwoPi - ring.arc;
  // With an end at 0 and a start at 90 degrees, the opening is 270. A pixel at 350 is 260 beyond
  // the start, more than 135, and becomes -10, beside the end; one at 100 stays beside the start.
  if (opening > 1e-4 && angle - start > opening / 2) angle -= float(kTwoPi);

  const double along = ring.outwards ? start - angle : angle - end;
  const float radius = std::sqrt(dy * dy + dx * dx);
  return {float(along * ring.columns / ring.arc),
          (radius - float(ring.firstRadius)) * float(ring.radialStep) + 1};
}

template <class T>
void RewrapAnnulusPixels(Plane<const T> strip, Plane<T> out, const GRImage_struct* mask,
                         const AnnulusUnwrapGeometry& ring, uint32_t interpolation) {
  // Without the bounds test, a position that falls just beyond the strip takes the nearest pixel
  // instead of 0.
  const CalibratedSampler sampler(strip, interpolation, {}, nullptr, /*boundsTest=*/false);
  const auto onRing = PixelsOf<PixelU8>(mask);
  // The mask's first pixel, seen from the ring's centre: an offset of 90 and a centre at 100 give
  // -10.
  const PointDouble corner =
      PointDouble{double(mask->xOffset), double(mask->yOffset)} - ring.centre;
  ParallelRows(out.height, out.width * kCostOfSample, [&](int begin, int end) {
    for (int y = begin; y < end; ++y) {
      for (int x = 0; x < out.width; ++x) {
        // Needs `out` to have the mask's size. Skipped pixels keep the 0 that the caller has
        // cleared them to.
        if (!onRing(x, y)) continue;
        out(x, y) = sampler.Sample(StripPosition(ring, float(corner.x + x), float(corner.y + y)));
      }
    }
  });
}

// Asks for less and less until the fit is good enough; the last round asks for nothing.
CircleFit FitCircleLeniently(std::span<const PointFloat> points) {
  CircleFitOptions options{
      .rejectOutliers = 0, .minimumScore = 1000, .pixelRadius = 0.1, .maxIterations = 10000};
  CircleFit fit{};
  // The score falls from 1000 to 0 in steps of 2.5, at most 401 rounds, while the radius grows
  // from 0.1 to about 20.1. An error from the fit ends the search at once by throwing.
  while (!fit.valid && options.minimumScore >= 0) {
    ThrowIfError(FitCircleCore(points, options, fit));
    options.minimumScore -= 2.5;
    options.pixelRadius += 0.05;
  }
  return fit;
}

}  // namespace

Status UnwrapAnnulus(const GRImage_struct* source, GRImage_struct* destination,
                     const Annulus& annulus, uint32_t orientation, uint32_t interpolation,
                     const UnwrapOptions& options) {
  return StatusOf([&] {
    ThrowUnless(source && destination, kNullPointer);
    ThrowUnless(source->type == destination->type, kTypesDiffer);
    ThrowUnless(HasPixels(source), kNoPixels);
    const auto& view = options.calibration;
    ThrowUnless(!view || view->IsCalibrated(), kCalibrationBadMode);
    // From here on the ring is in corrected pixels if there is a calibration, and its size follows
    // from the converted annulus.
    const AnnulusUnwrapGeometry ring(view ? ConvertAnnulusToCalibrated(annulus, *view) : annulus,
                                     orientation);
    ThrowUnless(interpolation <= kBilinear, kBadUnwrapInterpolation);
    // The sum is formed in 64 bits, so a large number of extra columns is limited and does not
    // wrap round.
    const int width = Saturate<int32_t>(ring.columns + 2 * int64_t{options.extraColumns});
    WriteApart(source, destination, [&](GRImage_struct* strip) {
      ThrowIfError(ResizeImage(strip, width, ring.rows));
      TakeBitDepth(source, strip);
      // Must be zeroed at its full size beforehand, as sampling writes only the 255s.
      if (options.outside) options.outside->assign(size_t(width) * ring.rows, 0);
      ForGreyOrColourType(source->type, [&]<class P>(P) {
        if (!HasPixels(strip)) return;
        UnwrapAnnulusPixels(PixelsOf<P>(source), WritablePixelsOf<P>(strip), ring, interpolation,
                            options);
      });
    });
  });
}

Status UnwrapImageImpl(const GRImage_struct* source, GRImage_struct* destination,
                       const Annulus& annulus, uint32_t orientation, uint32_t interpolation,
                       bool calibrated, int32_t extraColumns, bool* valid) {
  return StatusOf([&] {
    UnwrapOptions options{.extraColumns = extraColumns, .valid = valid};
    // The view is made even for an uncalibrated source; UnwrapAnnulus then refuses it with
    // kCalibrationBadMode.
    if (calibrated) options.calibration.emplace(source);
    ThrowIfError(UnwrapAnnulus(source, destination, annulus, orientation, interpolation, options));
  });
}

Status RewrapAnnulus(const GRImage_struct* strip, GRImage_struct* destination,
                     const Annulus& annulus, uint32_t orientation, uint32_t interpolation) {
  return StatusOf([&] {
    ThrowUnless(strip && destination, kNullPointer);
    ThrowUnless(strip->type == destination->type, kTypesDiffer);
    ForPixelType<PixelU8, PixelI16>(strip->type, [&]<class P>(P) {
      const AnnulusUnwrapGeometry ring(annulus, orientation);
      ThrowUnless(interpolation <= kBilinear, kBadUnwrapInterpolation);
      ThrowUnless(HasPixels(strip), kNoPixels);
      const AutoROI roi;
      ThrowIfError(AddAnnulusContour(roi, annulus));
      // The mask gives the result its size and position, and its nonzero pixels are the ones to
      // compute.
      const AutoGRImage mask(OVRA_IMAGE_U8);
      ThrowIfError(ROIToMaskCore(mask, /*model=*/nullptr, roi, /*value=*/255));

      WriteApart(strip, destination, [&](GRImage_struct* target) {
        ThrowIfError(ResizeImage(target, mask->width, mask->height));
        // Pixels off the ring are not written later, so they must be cleared here.
        ThrowIfError(ClearImage(target));
        RewrapAnnulusPixels(PixelsOf<P>(strip), WritablePixelsOf<P>(target), mask, ring,
                            interpolation);
      });
      // Puts the result where the ring lies in the image that the annulus refers to.
      ThrowIfError(SetOffset(destination, mask->xOffset, mask->yOffset));
    });
  });
}

Annulus ConvertAnnulusToCalibrated(const Annulus& annulus, const ImageCalibrationView& view) {
  // Whole pixels: radii 10 and 21 give a half depth of 5 and a middle radius of 15. If the fitted
  // circle also has a radius of 15, the new radii are 10 and 20.
  const int64_t halfDepth = (int64_t{annulus.outerRadius} - annulus.innerRadius) / 2;
  const double middleRadius = double(annulus.innerRadius + halfDepth);
  // From 270 to 90 degrees the remainder is -180, which becomes 180; from 0 to 360 it is 0, which
  // becomes a full turn.
  double span = std::fmod(annulus.endAngle - annulus.startAngle, 360);
  if (span < 1e-10) span += 360;  // the arc passes 0 degrees, or is closed

  // Twenty points make 19 intervals, so the first and last lie exactly on the ends of the arc,
  // which are read back from them below.
  std::array<PointFloat, 20> points;
  for (size_t i = 0; i < points.size(); ++i) {
    const double angle = i * ToRadians(span / (points.size() - 1)) + ToRadians(annulus.startAngle);
    // The sine is subtracted because y points down while angles run counter-clockwise; `degreesTo`
    // negates y to undo this.
    PointDouble point{std::cos(angle) * middleRadius + annulus.centre.x,
                      annulus.centre.y - std::sin(angle) * middleRadius};
    TransformPointByCalibration(point, view, Towards::kRealWorld, WorldUnits::kCorrectedPixels);
    points[i] = ToFloat(point);
  }

  const CircleFit circle = FitCircleLeniently(points);
  const auto degreesTo = [&](PointFloat p) {
    return ToDegrees(std::atan2(-(p.y - circle.centre.y), p.x - circle.centre.x));
  };
  double start = degreesTo(points.front());
  // Rounding must not turn a closed ring into a sliver.
  double end = span > 360 - kClosingDegrees ? start : degreesTo(points.back());
  // Mirroring reverses the sense of rotation, so the arc between the same two points runs from the
  // other end.
  if (view.IsMirrored()) std::swap(start, end);
  // Only the middle circle is converted. The depth stays as it was in source pixels, half on each
  // side.
  const int64_t radius = Saturate<int32_t>(circle.radius + 0.5);
  return {{Saturate<int32_t>(circle.centre.x), Saturate<int32_t>(circle.centre.y)},
          Saturate<int32_t>(radius - halfDepth),
          Saturate<int32_t>(radius + halfDepth),
          start,
          end};
}
