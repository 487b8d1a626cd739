#include "frame/export.h"
#include "frame/host_array.h"
#include "gw/similarity.h"
#include "operators/similarity/shape_match.h"
#include "operators/similarity/ssim.h"
#include "ovra/similarity.h"
#include "platform/services/rectangles.h"

namespace {

template <class CReport, class Report>
CallerResult<CReport> ReportsForCaller(const TypedArray1D<Report>& reports, int32_t* count) {
  CallerResult<CReport> result = NewResult<CReport>(reports.size());
  std::ranges::transform(reports, result.get(), [](const Report& report) {
    return CReport{RectOf(report.bounds), report.centroid, report.size, report.score};
  });
  SetIfGiven(count, reports.size());
  return result;
}

}  // namespace

extern "C" int ovraNormalSSIM(const GRImage_struct* first, const GRImage_struct* second,
                              GRImage_struct* map, int32_t windowSize, double* score,
                              SSIMComponents* components) {
  return CCall(40566, {Read(first), Read(second), Write(map), NotNull(score, components)},
               [&] { return NormalSSIMImpl(first, second, map, windowSize, *score, *components); });
}

extern "C" int ovraFastSSIM(const GRImage_struct* first, const GRImage_struct* second,
                            GRImage_struct* map, int32_t windowSize, double* score,
                            SSIMComponents* components) {
  return CCall(40567, {Read(first), Read(second), Write(map), NotNull(score, components)},
               [&] { return FastSSIMImpl(first, second, map, windowSize, *score, *components); });
}

extern "C" void GW_NormalSSIM(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                              GW_GRImage_struct* map, int32_t windowSize, double* score,
                              SSIMComponents* components, GW_Error_struct* error) {
  GWCall(40469, error, {Read(first), Read(second), WriteIfGiven(map), NotNull(score, components)},
         [&](auto* a, auto* b, auto* to) {
           return NormalSSIMImpl(a, b, to, windowSize, *score, *components);
         });
}

extern "C" void GW_FastSSIM(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                            GW_GRImage_struct* map, int32_t windowSize, double* score,
                            SSIMComponents* components, GW_Error_struct* error) {
  GWCall(40468, error, {Read(first), Read(second), WriteIfGiven(map), NotNull(score, components)},
         [&](auto* a, auto* b, auto* to) {
           return FastSSIMImpl(a, b, to, windowSize, *score, *components);
         });
}

extern "C" ShapeReport_struct* ovraMatchShape(GRImage_struct* destination, GRImage_struct* source,
                                              const GRImage_struct* templateImage,
                                              int scaleInvariant, int connectivity8,
                                              double tolerance, int32_t* matchCount) {
  const ShapeMatchOptions options{connectivity8 != 0, tolerance, scaleInvariant != 0};
  SetIfGiven(matchCount, 0);
  return CCallReturning(416, {Write(source), Read(templateImage), Write(destination)}, [&] {
    TypedArray1D<ShapeMatchReport> reports;
    ThrowIfError(MatchShapeImpl(source, templateImage, destination, options, reports));
    return ReportsForCaller<ShapeReport_struct>(reports, matchCount);
  });
}

extern "C" ShapeReport2_struct* ovraMatchShape2(GRImage_struct* destination, GRImage_struct* source,
                                                const GRImage_struct* templateImage,
                                                int scaleInvariant, int connectivity8,
                                                double tolerance, int32_t* matchCount) {
  const ShapeMatchOptions options{connectivity8 != 0, tolerance, scaleInvariant != 0};
  SetIfGiven(matchCount, 0);
  return CCallReturning(40572, {Write(source), Read(templateImage), Write(destination)}, [&] {
    TypedArray1D<ShapeMatchReport2> reports;
    ThrowIfError(MatchShape2Impl(source, templateImage, destination, options, reports));
    return ReportsForCaller<ShapeReport2_struct>(reports, matchCount);
  });
}

extern "C" void GW_ShapeMatch2(GW_GRImage_struct* source, const GW_GRImage_struct* templateImage,
                               GW_GRImage_struct* destination, int32_t connectivity8,
                               double tolerance, int32_t scaleInvariant, int32_t* matchCount,
                               GWHandle reports, GW_Error_struct* error) {
  const ShapeMatchOptions options{connectivity8 != 0, tolerance, scaleInvariant != 0};
  GWCall(83, error,
         {Write(source), Read(templateImage), WriteOrInPlace(destination), NotNull(matchCount)},
         [&](auto* from, auto* shape, auto* to) {
           *matchCount = 0;
           const CZRGWArray<ShapeMatchReport2> matches(reports);
           ThrowIfError(MatchShape2Impl(from, shape, to, options, *matches));
           *matchCount = int32_t(matches->size());
         });
}
