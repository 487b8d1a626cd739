/*
 * C entry points that have the edge curves of an image extracted and hand them out as plain
 * records. The arguments pass through CCallReturning or GWCall, and the work itself is a lambda
 * that gets the image. One function returns its records and a count; the others write into an
 * array that the caller names by a handle. The two with an edit image share TraceEdges, which
 * checks the options itself.
 */
#include "private/curves.h"

#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "geometricmatching/curves/curve_extraction.h"
#include "geometricmatching/curves/curve_records.h"
#include "platform/services/regions/roi.h"

using namespace GeometricMatching;

// The internal records and those of the C interface must agree in size, or the build stops here.
// The order of the fields is not compared, so a change to one struct has to be made in the other
// by hand.
static_assert(sizeof(CurveRecord) == sizeof(GW_ExtractedCurve));
static_assert(sizeof(CurveData) == sizeof(GW_CurveData));

namespace {

void TraceEdges(const GRImage_struct* image, GRImage_struct* editImage, const CurveOptions& options,
                int32_t pad, const GW_ROI* roi, GWHandle curves) {
  // Options that fail the check throw here, before the caller's array is reset.
  ThrowIfError(ValidateCurveOptions(options));
  const AutoROI region = AutoROI::OrEmpty(roi);
  const CZRGWArray<CurveData> records(curves);
  records->Reset();
  GetEdgeContourResults(ExtractEdgeCurvesOfAnyDepth(image, options, {region, pad != 0, editImage}),
                        *records);
}

}  // namespace

// Null options mean the defaults, and `count` may be null. The count is set after the conversion,
// from the same curves as the records.
extern "C" ExtractedCurve_struct* ovraExtractCurves(const GRImage_struct* image,
                                                    const ROI_struct* roi,
                                                    const CurveOptions* options, uint32_t* count) {
  return CCallReturning(40350, {Read(image)}, [&] {
    const auto curves = ExtractEdgeCurves(image, options ? *options : kDefaultCurveOptions, {roi});
    auto records = ConvertCurvesToC(curves);
    SetIfGiven(count, Lumeno::CheckedCount(curves.size()));
    return records;
  });
}

extern "C" void GW_ExtractCurves(GW_GRImage_struct* image, const CurveOptions* options,
                                 const GW_ROI* roi, GWHandle curves, GW_Error_struct* error) {
  GWCall(40349, error, {Read(image), NotNull(options)}, [&](auto* source) {
    GetCurveRecords(ExtractEdgeCurves(source, *options, {AutoROI::OrEmpty(roi)}),
                    *CZRGWArray<CurveRecord>(curves));
  });
}

extern "C" void Priv_GW_EdgeContourExtraction(GW_GRImage_struct* image,
                                              GW_GRImage_struct* editImage,
                                              const CurveOptions* options, int32_t pad,
                                              const GW_ROI* roi, GWHandle curves,
                                              GW_Error_struct* error) {
  GWCall(40181, error, {Read(image), ReadIfGiven(editImage), NotNull(options)},
         [&](auto* source, auto* edit) { TraceEdges(source, edit, *options, pad, roi, curves); });
}

// Does the same as Priv_GW_EdgeContourExtraction, under the same number; a change to one belongs
// in both.
extern "C" void PGWECE(GW_GRImage_struct* image, GW_GRImage_struct* editImage,
                       const CurveOptions* options, int32_t pad, const GW_ROI* roi, GWHandle curves,
                       GW_Error_struct* error) {
  GWCall(40181, error, {Read(image), ReadIfGiven(editImage), NotNull(options)},
         [&](auto* source, auto* edit) { TraceEdges(source, edit, *options, pad, roi, curves); });
}
