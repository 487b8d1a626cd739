/*
 * Gives the centroid and the region statistics their C entry points, in a plain form and in a host
 * form that reports through an error struct. Each names the images it reads and the pointers that
 * must be given, then hands over a lambda that does the work and either returns a Status or throws
 * it. The plain statistics forms build a report for the caller, while the host forms fill storage
 * that the caller brings.
 */
#include <bit>

#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/quantify.h"
#include "operators/statistics/quantify.h"
#include "particles/grey/centroid.h"

extern "C" int ovraCentroid(const GRImage_struct* image, PointFloat* centre,
                            const GRImage_struct* mask) {
  return CCall(294, {Read(image), ReadIfGiven(mask), NotNull(centre)},
               [&] { return CentroidImpl(image, mask, *centre); });
}

extern "C" RegionStatisticsReport_struct* ovraQuantify(const GRImage_struct* image,
                                                       const GRImage_struct* labels) {
  return CCallReturning(300, {Read(image), ReadIfGiven(labels)}, [&] {
    using Report = RegionStatisticsReport_struct;
    auto report = NewResult<Report, &Report::regions>();
    TypedArray1D<QuantifyReport> regions;
    ThrowIfError(QuantifyRegionsImpl(image, labels, report->global, regions));
    // Detaching also writes regionCount. After release() the report's pointer is what leads to the
    // array, so this comes after the last step that can throw for a failed computation.
    report->regions = regions.DetachToCaller(&report->regionCount).release();
    return report;
  });
}

extern "C" RegionStatisticsReport2_struct* ovraQuantify2(const GRImage_struct* image,
                                                         const GRImage_struct* labels) {
  return CCallReturning(40574, {Read(image), ReadIfGiven(labels)}, [&] {
    using Report = RegionStatisticsReport2_struct;
    auto report = NewResult<Report, &Report::regions>();
    QuantifyReport2 global;
    TypedArray1D<QuantifyReport2> regions;
    ThrowIfError(Quantify2Impl(image, labels, global, regions));
    // Compiles only while both structs have the same size and are trivially copyable; the cast of
    // the regions below leans on the same match of layouts.
    report->global = std::bit_cast<RegionStatistics2_struct>(global);
    // Without labels there are no regions, and the report's pointer stays null.
    if (!regions.empty()) {
      report->regions = reinterpret_cast<RegionStatistics2_struct*>(
          regions.DetachToCaller(&report->regionCount).release());
    }
    return report;
  });
}

extern "C" void GW_Centroid(const GW_GRImage_struct* image, const GW_GRImage_struct* mask,
                            PointFloat* centre, GW_Error_struct* error) {
  GWCall(216, error, {Read(image), ReadIfGiven(mask), NotNull(centre)},
         [&](auto* from, auto* under) { return CentroidImpl(from, under, *centre); });
}

extern "C" void GW_Quantify(const GW_GRImage_struct* image, const GW_GRImage_struct* labels,
                            RegionStatistics_struct* global, GWHandle regions,
                            GW_Error_struct* error) {
  GWCall(235, error, {Read(image), ReadIfGiven(labels), NotNull(global)},
         [&](auto* from, auto* under) {
           return QuantifyRegionsImpl(from, under, *global, *CZRGWArray<QuantifyReport>(regions));
         });
}

extern "C" void GW_Quantify_v2(const GW_GRImage_struct* image, const GW_GRImage_struct* labels,
                               RegionStatistics2_struct* global, GWHandle regions,
                               GW_Error_struct* error) {
  GWCall(310, error, {Read(image), ReadIfGiven(labels), NotNull(global)},
         [&](auto* from, auto* under) {
           // A local report takes the overall statistics first, so a failed computation leaves
           // *global as it was.
           QuantifyReport2 found;
           ThrowIfError(Quantify2Impl(from, under, found, *CZRGWArray<QuantifyReport2>(regions)));
           *global = std::bit_cast<RegionStatistics2_struct>(found);
         });
}
