/*
 * Two C entry points through which a host finds the particles of an image and derives measures
 * from their reports. Both run inside GWCall, which gets the error record, and leave the work to
 * the Impl functions. Reports go out of the first call as plain records and come back into the
 * second, where each gets a connectivity again before the calculation.
 */
#include <algorithm>
#include <vector>

#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/particle_reports.h"
#include "particles/particle_measures.h"

namespace {

// The host's record does not tell its connectivity; 8 neighbours are assumed.
ComplexParticleReport InternalReport(const ParticleReportRecord& report) {
  return {report, /*connectivity=*/1};
}

}  // namespace

extern "C" void GW_ComplexParticle(const GW_GRImage_struct* image, int32_t connectivity,
                                   int32_t* count, GWHandle reports, GW_Error_struct* error) {
  GWCall(218, error, {Read(image), NotNull(count)}, [&](auto* source) {
    TypedArray1D<ComplexParticleReport> found;
    ThrowIfError(GetParticleInfoImpl(source, connectivity, count, found));
    // The host must go by `count`: with no particles its array is not touched.
    if (*count == 0) return;
    const CZRGWArray<ParticleReportRecord> records(reports);
    records->Resize(found.size());
    // Copying to the base type drops the connectivity of each report.
    std::ranges::copy(found, records->begin());
  });
}

extern "C" void GW_ComplexMeasure(const GW_GRImage_struct* image,
                                  const ParticleReportRecord* report, GWHandle reports,
                                  uint32_t measure, GWHandle measures, float* coefficient,
                                  GWHandle coefficients, GWHandle table, GW_Error_struct* error) {
  GWCall(236, error, {Read(image)}, [&](auto* source) {
    // The empty report only fills the variable: without `report`, CalcCoeffImpl gets null instead.
    const auto single = report ? InternalReport(*report) : ComplexParticleReport{};
    std::vector<ComplexParticleReport> all;
    for (const auto& record : HostElements<const ParticleReportRecord>(reports))
      all.push_back(InternalReport(record));
    const CZRGWArray<float> list(coefficients);
    CZRGWArray2D<float> cells(table);
    return CalcCoeffImpl(source, report ? &single : nullptr, all, measure,
                         HostElements<const uint32_t>(measures), coefficient, &*list, &*cells);
  });
}
