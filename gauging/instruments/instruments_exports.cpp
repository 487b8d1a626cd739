/*
 * C entry points for reading dial meters and seven-segment displays, in two families. The ovra
 * functions take plain pointers and return a status or a report; the GW functions write through
 * handles and pointers and report through an error struct. Each passes its argument checks and a
 * lambda to a call wrapper, and both families end in the same Impl functions, so they differ in
 * how arguments and results are converted. A meter's arc has to be found before the meter can be
 * read.
 */
#include "gw/instruments.h"

#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gauging/instruments/lcd.h"
#include "gauging/instruments/meter.h"

namespace {

// The null test has to come first, as the kind is read through the pointer. The span does not own
// the points, so the region must outlive it.
std::span<const Point_struct> NeedleLineOf(const ROI_struct* roi, uint32_t index) {
  const ROIContour_struct* contour = GetROIContour(roi, index);
  ThrowUnless(contour && contour->kind == OVRA_CONTOUR_LINE, kMeterBadRegion);
  return ContourPoints(contour);
}

// For the functions whose options may be null; the GW functions build theirs from separate
// arguments.
LCDOptions OrDefaults(const LCDOptions* options) {
  return options ? *options
                 : LCDOptions{.mode = 0, .threshold = 8, .signOption = 0, .decimalPointOption = 0};
}

GW_LCDSegments HostSegmentsOf(uint32_t bits) {
  GW_LCDSegments segments;
  // Lowest bit first: 5 sets lit[0] and lit[2] and clears the rest.
  for (uint8_t& lit : segments.lit) lit = bits & 1, bits >>= 1;
  return segments;
}

}  // namespace

extern "C" MeterArc* ovraGetMeterArc(uint32_t needleMode, uint32_t mode, const ROI_struct* roi,
                                     PointFloat base, PointFloat start, PointFloat end) {
  // The region is not checked for null here because the points mode never reads it; the region
  // mode in turn ignores the three points.
  return CCallReturning(452, {Require(mode <= OVRA_METER_FROM_POINTS, kMeterBadMode)}, [&] {
    const MeterScale scale =
        mode == OVRA_METER_FROM_ROI
            ? GetMeterArcFromLinesImpl(NeedleLineOf(roi, 0), NeedleLineOf(roi, 1))
            : GetMeterArcFromPointsImpl(base, start, end);
    // The report takes over the copied arc through release. needleMode is only carried along, for
    // ovraReadMeter to take from the arc.
    auto report = NewResult<MeterArc, &MeterArc::arcCoordinates>();
    *report = {scale.base, CopyToCaller<PointFloat>(scale.arc).release(),
               uint32_t(scale.arc.size()), needleMode};
    return report;
  });
}

extern "C" void GW_GetMeter(GWHandle startLine, GWHandle endLine, PointFloat* base, GWHandle arc,
                            GWHandle circle, GW_Error_struct* error) {
  GWCall(91, error, {NotNull(base)}, [&] {
    // The base is written after the arc is worked out, so a throw on the way leaves the caller's
    // value as it was.
    const MeterScale scale = GetMeterArcFromLinesImpl(HostElements<const Point_struct>(startLine),
                                                      HostElements<const Point_struct>(endLine));
    *base = scale.base;
    CZRGWArray<PointFloat>(arc)->Assign(scale.arc);
    CZRGWArray<PointFloat>(circle)->Assign(scale.circle);
  });
}

extern "C" void GW_GetMeter2(const PointFloat* base, const PointFloat* start, const PointFloat* end,
                             PointFloat* baseOut, GWHandle arc, GW_Error_struct* error) {
  GWCall(92, error, {NotNull(base, start, end, baseOut)}, [&] {
    const MeterScale scale = GetMeterArcFromPointsImpl(*base, *start, *end);
    *baseOut = scale.base;
    CZRGWArray<PointFloat>(arc)->Assign(scale.arc);
  });
}

extern "C" int ovraReadMeter(const GRImage_struct* image, const MeterArc* arc, double* percentage,
                             PointFloat* needleEnd) {
  return CCall(451, {Read(image), NotNull(arc, percentage, needleEnd)}, [&] {
    // The needle end goes before the percentage, the reverse of this function's own parameters.
    ReadMeterImpl(image, arc->needleBase,
                  CallerElements(arc->arcCoordinates, arc->numOfArcCoordinates), arc->needleMode,
                  *needleEnd, *percentage);
  });
}

extern "C" void GW_ReadMeter(const GW_GRImage_struct* image, const PointFloat* base, GWHandle arc,
                             uint32_t needleMode, PointFloat* needleEnd, double* percentage,
                             GW_Error_struct* error) {
  GWCall(90, error, {Read(image), NotNull(base, needleEnd, percentage)}, [&](auto* source) {
    ReadMeterImpl(source, *base, HostElements<const PointFloat>(arc), needleMode, *needleEnd,
                  *percentage);
  });
}

extern "C" int ovraFindLCDSegments(ROI_struct* roi, const GRImage_struct* image,
                                   const LCDOptions* options) {
  // The region is both input and output: the search is over before its result is copied back, and
  // that result is empty where no display is found.
  return CCall(444, {Read(image), NotNull(roi)},
               [&] { return CopyROI(CalibrateLCDImpl(image, roi, OrDefaults(options)), roi); });
}

extern "C" void GW_CalibrateLCD(const GW_GRImage_struct* image, const GW_ROI* roi, uint32_t mode,
                                float threshold, GW_ROI* digits, GW_Error_struct* error) {
  GWCall(96, error, {Read(image), NotNull(digits)}, [&](auto* source) {
    // Calibration looks at the mode and threshold alone, so the other two options can be fixed at
    // 0.
    return ConvertToGWROI(
        CalibrateLCDImpl(source, AutoROI(roi),
                         {mode, threshold, /*signOption=*/0, /*decimalPointOption=*/0}),
        digits);
  });
}

extern "C" LCDReport* ovraReadLCD(const GRImage_struct* image, const ROI_struct* roi,
                                  const LCDOptions* options) {
  return CCallReturning(457, {Read(image), NotNull(roi)}, [&] {
    const LCDReading reading = ReadLCDImpl(image, roi, OrDefaults(options));
    auto report = NewResult<LCDReport, &LCDReport::text, &LCDReport::segmentInfo>();
    // One more than the size takes the closing zero along: "12.5" copies 5 characters.
    report->text = CopyToCaller<char>({reading.text.c_str(), reading.text.size() + 1}).release();
    report->segmentInfo = CopyToCaller<uint32_t>(reading.segments).release();
    // Counted from the segments, since the text may also hold a sign and a point.
    report->numberOfDigits = uint32_t(reading.segments.size());
    return report;
  });
}

extern "C" void GW_ReadLCD(const GW_GRImage_struct* image, const GW_ROI* roi, uint32_t mode,
                           float threshold, uint32_t signOption, uint32_t decimalPointOption,
                           GWHandle text, double* value, GWHandle segments,
                           GW_Error_struct* error) {
  GWCall(97, error, {Read(image)}, [&](auto* source) {
    const LCDReading reading =
        ReadLCDImpl(source, AutoROI(roi), {mode, threshold, signOption, decimalPointOption});
    CZRGWArray<char>(text)->Assign(reading.text);
    SetIfGiven(value, reading.value);
    const CZRGWArray<GW_LCDSegments> states(segments);
    // transform writes into existing elements, so the array must get its size first.
    states->Resize(reading.segments.size());
    std::ranges::transform(reading.segments, states->begin(), HostSegmentsOf);
  });
}

extern "C" void GW_ReadSingleDigitLCD(const GW_GRImage_struct* image, const GW_ROI* roi,
                                      uint32_t mode, float threshold, uint32_t decimalPointOption,
                                      GWHandle text, float* value, GW_LCDSegments* segments,
                                      GW_Error_struct* error) {
  GWCall(98, error, {Read(image)}, [&](auto* source) {
    const LCDReading reading = ReadSingleDigitImpl(
        source, AutoROI(roi), {mode, threshold, /*signOption=*/0, decimalPointOption});
    CZRGWArray<char>(text)->Assign(reading.text);
    SetIfGiven(value, reading.value);
    // front needs a digit in the reading even when segments is null, as the argument is worked out
    // before the call.
    SetIfGiven(segments, HostSegmentsOf(reading.segments.front()));
  });
}
