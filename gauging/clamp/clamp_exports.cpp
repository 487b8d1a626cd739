/*
 * Offers the clamp measurement to C callers and to the host, each with two refinements. The four
 * exported functions only choose a refinement and forward to ClampEntry or HostClamp, which gather
 * the arguments into ClampOptions and call ClampMaxImpl inside the wrapper of their interface. The
 * C side returns a newly made report and accepts null for its optional settings. The host side
 * requires all settings and copies the report into whichever outputs were given.
 */
#include "gw/clamp.h"

#include <bit>

#include "frame/calls/export.h"
#include "gauging/clamp/clamp.h"
#include "platform/host/handles.h"
#include "platform/services/regions/roi.h"

namespace {

// The default for `name` is evaluated where this is called and so yields the exported function's
// name. A further helper in between would put its own name there.
ClampMaxReport* ClampEntry(uint32_t id, ClampRefinement refinement, GRImage_struct* image,
                           const ROI_struct* roi, const CoordinateSystem* reference,
                           const CoordinateSystem* measurement, const CurveOptions* curveOptions,
                           const MaxClampSettings* settings, const ClampOverlaySettings* overlay,
                           const char* name = __builtin_FUNCTION()) {
  const auto measure = [&] {
    // Each structure replaces its defaults as a whole, so a caller who passes one must fill in
    // every field of it.
    ClampOptions options{.refinement = refinement};
    if (reference) options.reference = *reference;
    if (measurement) options.measurement = *measurement;
    if (curveOptions) options.curves = *curveOptions;
    if (settings) options.settings = *settings;
    if (overlay) options.overlay = *overlay;
    // The view borrows the caller's string, which is enough because the options live only during
    // this call. With no name, the group stays empty.
    if (overlay && overlay->overlayGroupName) options.overlayGroup = overlay->overlayGroupName;
    auto report = NewResult<ClampMaxReport>();
    *report = ClampMaxImpl(image, roi, options);
    return report;
  };
  // Only the image and the region are required; the other pointers are tested one by one in
  // `measure`.
  return CCallReturning(id, {Write(image), NotNull(roi)}, measure, name);
}

// `values`, `segment` and `calibrated` may each be null. The settings may not, because the lambda
// dereferences them without a test.
void HostClamp(ClampRefinement refinement, const GW_GRImage_struct* image, const GW_ROI* roi,
               const CoordinateSystem* reference, const CoordinateSystem* measurement,
               const CurveOptions* curveOptions, const MaxClampSettings* settings,
               const GW_ClampOverlaySettings* overlay, ClampMeasurement* values,
               ClampSegment* segment, uint32_t* calibrated, GW_Error_struct* error,
               const char* name = __builtin_FUNCTION()) {
  const auto measure = [&](auto* source) {
    // The host's group name comes as characters with a count, so it is passed on as a pointer and
    // a length.
    const auto group = HostElements<const char>(overlay->overlayGroupName);
    // The braces follow the member order of ClampOptions. The bit cast demands that both overlay
    // structures have the same size; its group name keeps the host's bits and must not be read as
    // a C string, which is why `group` is passed separately.
    const ClampMaxReport report = ClampMaxImpl(source, AutoROI(roi),
                                               {*reference,
                                                *measurement,
                                                *curveOptions,
                                                *settings,
                                                std::bit_cast<ClampOverlaySettings>(*overlay),
                                                {group.data(), group.size()},
                                                refinement});
    // The outputs are set only after the measurement has succeeded, so an exception leaves them as
    // they were.
    SetIfGiven(values, report.measurement);
    SetIfGiven(segment, report.segment);
    SetIfGiven(calibrated, report.calibrated);
  };
  // Both host functions share this id, so only `name` tells them apart.
  GWCall(40499, error,
         {Write(image), NotNull(reference, measurement, curveOptions, settings, overlay)}, measure,
         name);
}

}  // namespace

// Image and overlay are changed even though the result is a report: the drawing goes into the
// image passed in.
extern "C" ClampMaxReport* ovraClampMax2(GRImage_struct* image, const ROI_struct* roi,
                                         const CoordinateSystem* reference,
                                         const CoordinateSystem* measurement,
                                         const CurveOptions* curveOptions,
                                         const MaxClampSettings* settings,
                                         const ClampOverlaySettings* overlay) {
  return ClampEntry(40524, ClampRefinement::kProbes, image, roi, reference, measurement,
                    curveOptions, settings, overlay);
}

extern "C" ClampMaxReport* ovraClampMax3(GRImage_struct* image, const ROI_struct* roi,
                                         const CoordinateSystem* reference,
                                         const CoordinateSystem* measurement,
                                         const CurveOptions* curveOptions,
                                         const MaxClampSettings* settings,
                                         const ClampOverlaySettings* overlay) {
  return ClampEntry(40553, ClampRefinement::kStraightEdges, image, roi, reference, measurement,
                    curveOptions, settings, overlay);
}

// `calibrated` tells whether the real values come from a calibration; at 0 they repeat the pixel
// values.
extern "C" void GW_ClampMax(const GW_GRImage_struct* image, const GW_ROI* roi,
                            const CoordinateSystem* reference, const CoordinateSystem* measurement,
                            const CurveOptions* curveOptions, const MaxClampSettings* settings,
                            const GW_ClampOverlaySettings* overlay, ClampMeasurement* values,
                            ClampSegment* segment, uint32_t* calibrated, GW_Error_struct* error) {
  HostClamp(ClampRefinement::kProbes, image, roi, reference, measurement, curveOptions, settings,
            overlay, values, segment, calibrated, error);
}

// Differs from GW_ClampMax only in the refinement, so both take the same arguments.
extern "C" void GW_ClampMax_v2(const GW_GRImage_struct* image, const GW_ROI* roi,
                               const CoordinateSystem* reference,
                               const CoordinateSystem* measurement,
                               const CurveOptions* curveOptions, const MaxClampSettings* settings,
                               const GW_ClampOverlaySettings* overlay, ClampMeasurement* values,
                               ClampSegment* segment, uint32_t* calibrated,
                               GW_Error_struct* error) {
  HostClamp(ClampRefinement::kStraightEdges, image, roi, reference, measurement, curveOptions,
            settings, overlay, values, segment, calibrated, error);
}
