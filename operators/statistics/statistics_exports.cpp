/*
 * Exports histograms and block statistics, both as C calls that return a new result and as host
 * calls that fill the host's own report or array. Both kinds check their arguments first and then
 * run the same Impl functions, so they differ in how results are handed over and in a few checks.
 */
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/statistics.h"
#include "operators/statistics/block_statistics.h"
#include "operators/statistics/histogram.h"

namespace {

// Common body of the two host histograms, which differ in id and name only. `name` defaults to the
// name of the calling export.
void HostHistogram(uint32_t id, const GW_GRImage_struct* image, const GW_GRImage_struct* mask,
                   int32_t classCount, const GW_FloatRange* range, GW_HistogramReport* report,
                   GW_Error_struct* error, const char* name = __builtin_FUNCTION()) {
  // Reads `range` only when it runs, after NotNull below has been checked. `from` and `under`
  // stand for the image and the mask, in the order of the checks.
  const auto count = [&](auto* from, auto* under) {
    return ComputeHistogramImpl(from, under, classCount, {range->minimum, range->maximum},
                                *CZRGWDataType<HistogramReport>(report));
  };
  GWCall(id, error, {Read(image), ReadIfGiven(mask), NotNull(range)}, count, name);
}

}  // namespace

extern "C" HistogramReport_struct* ovraHistogram(const GRImage_struct* image, int32_t classCount,
                                                 float minimum, float maximum,
                                                 const GRImage_struct* mask) {
  return CCallReturning(298, {Read(image), ReadIfGiven(mask)}, [&] {
    HistogramReport report;
    ThrowIfError(ComputeHistogramImpl(image, mask, classCount, {minimum, maximum}, report));
    // Made only after the histogram succeeded; the report's contents then move into it.
    auto result = NewResult<HistogramReport_struct, &HistogramReport_struct::histogram>();
    MoveToCaller(report, *result);
    return result;
  });
}

extern "C" BlockStatisticsResult* ovraBlockStatistics(const GRImage_struct* image, BlockSize size,
                                                      int32_t findExtremes) {
  return CCallReturning(40570, {Read(image)}, [&] {
    // Only this call refuses blocks larger than the image at this point; GW_BlockStatistics passes
    // its size straight on. On an image 100 wide, a width of 100 passes and 101 fails.
    ThrowUnless(size.width <= image->width && size.height <= image->height, kBadBlockSize);
    // Made before the computation here, because the numbers of columns and rows are written
    // straight into it.
    auto result = NewResult<BlockStatisticsResult, &BlockStatisticsResult::reports>();
    TypedArray1D<BlockStatisticReport_struct> reports;
    // A negative `findExtremes` counts as no, as 0 does.
    ThrowIfError(BlockStatisticsImpl(image, size, findExtremes > 0, reports, &result->columns,
                                     &result->rows));
    result->reports = reports.DetachToCaller(&result->count).release();
    return result;
  });
}

extern "C" void GW_Histogram(const GW_GRImage_struct* image, const GW_GRImage_struct* mask,
                             int32_t classCount, const GW_FloatRange* range,
                             GW_HistogramReport* report, GW_Error_struct* error) {
  HostHistogram(625, image, mask, classCount, range, report, error);
}

extern "C" void GW_Histograph(const GW_GRImage_struct* image, const GW_GRImage_struct* mask,
                              int32_t classCount, const GW_FloatRange* range,
                              GW_HistogramReport* report, GW_Error_struct* error) {
  HostHistogram(221, image, mask, classCount, range, report, error);
}

// The size comes by pointer, so it is checked for null before it is read. The reports go straight
// into the host's array.
extern "C" void GW_BlockStatistics(const GW_GRImage_struct* image, const BlockSize* size,
                                   int32_t findExtremes, GWHandle reports, int32_t* columns,
                                   int32_t* rows, GW_Error_struct* error) {
  GWCall(40427, error, {Read(image), NotNull(size)}, [&](auto* from) {
    return BlockStatisticsImpl(from, *size, findExtremes > 0,
                               *CZRGWArray<BlockStatisticReport_struct>(reports), columns, rows);
  });
}
