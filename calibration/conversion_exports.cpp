/*
 * Converts points between the pixels of a calibrated image and real-world units, and between image
 * pixels and the pixels of its corrected form. The list conversions end in ConvertPoints, which
 * works in doubles a block at a time and gives floats with a flag for each point. One pair of
 * exports returns a new report, another fills host arrays or, with an empty list, a single point.
 * The last pair takes one double point through the mapping and the correction lattice and gives no
 * flag.
 */
#include "calibration/storage/attached.h"
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "geometry/points.h"
#include "gw/calibration.h"
#include "private/calibration.h"

using namespace Calibration;

namespace {

ImageCalibrationView CalibratedView(const GRImage_struct* image) {
  ImageCalibrationView view(image);
  ThrowUnless(view.IsCalibrated(), kNotCalibrated);
  return view;
}

// `results` may be `points`.
void ConvertPoints(const ImageCalibrationView& view, Towards direction,
                   std::span<const PointFloat> points, PointFloat* results, int32_t* valid) {
  // Points are widened into a stack buffer, so the working memory stays the same however long the
  // list is: 1100 points go as 512, 512 and 76.
  constexpr size_t kBlock = 512;
  PointDouble block[kBlock];
  for (size_t first = 0; first < points.size(); first += kBlock) {
    const auto given = points.subspan(first, std::min(kBlock, points.size() - first));
    std::ranges::transform(given, block, ToDouble);
    view.Convert({block, given.size()}, direction, WorldUnits::kReal, valid + first);
    // With `results` the same as `points`, a result overwrites its input. The block holds its own
    // copy by then, and given[i] is tested before results[first + i] is stored; keep that order.
    for (size_t i = 0; i < given.size(); ++i) {
      const bool finite = IsFinitePoint(given[i]);
      // An input that is infinite or not a number comes back unchanged, with its flag cleared
      // below whatever Convert put there.
      results[first + i] = finite ? ToFloat(block[i]) : given[i];
      valid[first + i] &= finite;
    }
  }
}

// The default argument is evaluated where Transform is called, so `name` becomes that of the
// exported function.
PointConversionReport* Transform(uint32_t id, Towards direction, const GRImage_struct* image,
                                 const PointFloat* points, int32_t count,
                                 const char* name = __builtin_FUNCTION()) {
  const auto engine = [&] {
    using Report = PointConversionReport;
    const ImageCalibrationView view = CalibratedView(image);
    const auto given = CallerElements(points, count);
    auto report = NewResult<Report, &Report::points, &Report::valid>();
    // Each array is released into the report as soon as it exists, so the report already holds the
    // first when the second is allocated.
    report->points = NewResult<PointFloat>(given.size()).release();
    report->valid = NewResult<int32_t>(given.size()).release();
    report->count = int32_t(given.size());
    ConvertPoints(view, direction, given, report->points, report->valid);
    return report;
  };
  return CCallReturning(id, {Read(image), NotNull(points)}, engine, name);
}

// Converts the list if it has elements, and otherwise the single `point` if there is one; a filled
// list leaves `result` and `valid` untouched.
void ConvertForHost(const GRImage_struct* image, Towards direction, const PointFloat* point,
                    GWHandle points, PointFloat* result, GWHandle results, int32_t* valid,
                    GWHandle valids) {
  const CZRGWArray<PointFloat> converted(results);
  const CZRGWArray<int32_t> flags(valids);
  // An image without a calibration fails below, and leaves the lists empty.
  const size_t count = ImageCalibrationView(image).IsCalibrated() ? HostCount(points) : 0;
  // Both resizes come before the input span is taken below. If `points` and `results` are one
  // array, a span taken earlier could point to storage that the resize has moved.
  converted->Resize(count);
  flags->Resize(count);
  const ImageCalibrationView view = CalibratedView(image);
  ConvertPoints(view, direction, HostElements<const PointFloat>(points), converted->data(),
                flags->data());
  if (count > 0 || !point) return;
  PointFloat one;
  int32_t holds;
  ConvertPoints(view, direction, {point, 1}, &one, &holds);
  SetIfGiven(result, one);
  SetIfGiven(valid, holds);
}

// Towards::kRealWorld here means towards the corrected image. The shift is added before the
// mapping and taken off at the end of the way back: with a shift of (-12, -11), pixel (42, 41) is
// looked up at (30, 30). Both ways must use the same frame, or one would not undo the other.
PointDouble BetweenImageAndCorrected(const GRImage_struct* image, PointDouble point,
                                     Towards direction) {
  const ImageCalibration calibration = Required(GetAnyCalibrationData(image));
  ThrowUnless(calibration->kind != Kind::kNone, kNotCalibrated);
  const Mapping& mapping = calibration->mapping;
  const CorrectionMapping& correction = calibration->table.mapping;
  const Frame frame = calibration->correctionFrame;
  if (direction == Towards::kRealWorld)
    return UnscalePointByMapping(correction, mapping.FromPixel(point + calibration.shift(), frame));
  return mapping.ToPixel(ScalePointByMapping(correction, point), frame) - calibration.shift();
}

}  // namespace

extern "C" PointConversionReport* ovraTransformPixelToRealWorld(const GRImage_struct* image,
                                                                const PointFloat* points,
                                                                int32_t count) {
  return Transform(40194, Towards::kRealWorld, image, points, count);
}

extern "C" PointConversionReport* ovraTransformRealWorldToPixel(const GRImage_struct* image,
                                                                const PointFloat* points,
                                                                int32_t count) {
  return Transform(40195, Towards::kPixels, image, points, count);
}

extern "C" void GW_ConvertPixelToRealWorld(const GW_GRImage_struct* image, const PointFloat* point,
                                           GWHandle points, PointFloat* result, GWHandle results,
                                           int32_t* valid, GWHandle valids,
                                           GW_Error_struct* error) {
  GWCall(40174, error, {Read(image)}, [&](auto* from) {
    ConvertForHost(from, Towards::kRealWorld, point, points, result, results, valid, valids);
  });
}

extern "C" void GW_ConvertRealWorldToPixel(const GW_GRImage_struct* image, const PointFloat* point,
                                           GWHandle points, PointFloat* result, GWHandle results,
                                           int32_t* valid, GWHandle valids,
                                           GW_Error_struct* error) {
  GWCall(40175, error, {Read(image)}, [&](auto* from) {
    ConvertForHost(from, Towards::kPixels, point, points, result, results, valid, valids);
  });
}

// Both points are required here. `pixel` is read by value before `corrected` is written, so they
// may be the same point.
extern "C" void Priv_PixelPointToCorrectedPixel(const GW_GRImage_struct* image,
                                                const PointDouble* pixel, PointDouble* corrected,
                                                GW_Error_struct* error) {
  GWCall(40174, error, {Read(image), NotNull(pixel, corrected)}, [&](auto* from) {
    *corrected = BetweenImageAndCorrected(from, *pixel, Towards::kRealWorld);
  });
}

extern "C" void Priv_CorrectedPixelToPixelPoint(const GW_GRImage_struct* image,
                                                const PointDouble* corrected, PointDouble* pixel,
                                                GW_Error_struct* error) {
  GWCall(40175, error, {Read(image), NotNull(pixel, corrected)}, [&](auto* from) {
    *pixel = BetweenImageAndCorrected(from, *corrected, Towards::kPixels);
  });
}
