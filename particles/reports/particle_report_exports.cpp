/*
 * C and host entry points that report, measure, select and filter particles. Each opens a call
 * frame with its id and the images or pointers it needs, converts what the caller passes, and
 * leaves the work to an Impl function. The C calls use boxes of top, left, height and width, while
 * the engine uses left, top, right and bottom, so reports pass through EngineFormOf on the way in
 * and CallerFormOf on the way out. The host calls exchange records without that change of box, but
 * their records lack the connectivity, which has to be added again before measuring.
 */
#include <algorithm>
#include <bit>
#include <vector>

#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "frame/parallel.h"
#include "gw/particle_reports.h"
#include "particles/reports/particle_measures.h"
#include "particles/reports/selection.h"
#include "platform/services/attachments/extra_info.h"
#include "private/particles.h"

namespace {

// The host's record does not tell its connectivity; 8 neighbours are assumed.
ComplexParticleReport InternalReport(const ParticleReportRecord& report) {
  return {report, /*connectivity=*/1};
}

// A box that overflows wraps, and comes back as it was.
ComplexParticleReport EngineFormOf(const ComplexParticleReport_struct& report) {
  // The bit cast carries over each field as it is, and demands that both structs have the same
  // size. The box is then rewritten, as the same four integers mean different things on the two
  // sides.
  auto converted = std::bit_cast<ComplexParticleReport>(report);
  const auto [top, left, height, width] = report.bounds;
  // A caller's {2, 7, 1, 2} becomes {7, 2, 9, 3}. The sum is made in 64 bits because a signed
  // 32-bit overflow would be undefined, while the narrowing wraps.
  converted.bounds = {left, top, int32_t(int64_t{left} + width), int32_t(int64_t{top} + height)};
  return converted;
}

// Undoes EngineFormOf. The differences are narrowed the same way, so even a box that wrapped
// regains its height and width.
ComplexParticleReport_struct CallerFormOf(const ComplexParticleReport& report) {
  auto converted = std::bit_cast<ComplexParticleReport_struct>(report);
  const auto [left, top, right, bottom] = report.bounds;
  converted.bounds = {top, left, int32_t(int64_t{bottom} - top), int32_t(int64_t{right} - left)};
  return converted;
}

// A basic record states only the two areas and the box. The other fields stay those of an empty
// report, so the hole count is 0 even for a particle with holes.
ComplexParticleReport_struct CallerFormOf(const BasicParticleRecord& record) {
  ComplexParticleReport report{};
  report.area = record.area;
  report.calibratedArea = record.calibratedArea;
  report.bounds = record.bounds;
  return CallerFormOf(report);
}

// The element type picks the overload of CallerFormOf. The count is set once the list is filled,
// so a failure before that leaves the 0 that the entry point stored.
template <class Report>
CallerResult<ComplexParticleReport_struct> HandToCaller(const TypedArray1D<Report>& reports,
                                                        int32_t* count) {
  auto list = NewResult<ComplexParticleReport_struct>(reports.size());
  const std::span<const Report> from = reports;
  // Each index writes its own element, so the ranges can run in any order.
  ParallelRows(int(from.size()), 2 * sizeof(Report), [&](int begin, int end) {
    for (int i = begin; i < end; ++i) list.get()[i] = CallerFormOf(from[i]);
  });
  SetIfGiven(count, reports.size());
  return list;
}

// Shared by the two C filters, whose flags are integers: any value but 0 means yes.
Status FilterByReports(GRImage_struct* source, GRImage_struct* destination, int connectivity8,
                       std::span<const ParticleRangeCriterion_struct> criteria, int rejectMatches) {
  return ParticleFilterImpl(source, destination, connectivity8 != 0, criteria, rejectMatches != 0);
}

}  // namespace

// The count is cleared before the image is looked at, so that a call that fails reports 0 rather
// than a stale number.
extern "C" ComplexParticleReport_struct* ovraGetParticleInfo(GRImage_struct* image,
                                                             int32_t connectivity, int32_t mode,
                                                             int32_t* count) {
  SetIfGiven(count, 0);
  return CCallReturning(470, {Write(image)}, [&] {
    int32_t found;
    if (mode == OVRA_PARTICLE_INFO_BASIC) {
      TypedArray1D<BasicParticleRecord> records;
      ThrowIfError(BasicParticleInfoImpl(image, connectivity, &found, records));
      return HandToCaller(records, count);
    }
    // Any mode other than these two ends the call here, before particles are searched for.
    ThrowUnless(mode == OVRA_PARTICLE_INFO_COMPLETE, kBadParticleInfoMode);
    TypedArray1D<ComplexParticleReport> reports;
    ThrowIfError(GetParticleInfoImpl(image, connectivity, &found, reports));
    return HandToCaller(reports, count);
  });
}

// Gives one measure of one report. The list of reports, the list of measures and the outputs for
// several values stay empty, which leaves CalcCoeffImpl the single coefficient.
extern "C" int ovraCalcCoeff(const GRImage_struct* image,
                             const ComplexParticleReport_struct* report, int32_t measure,
                             float* coefficient) {
  return CCall(473, {Read(image), NotNull(report, coefficient)}, [&] {
    const ComplexParticleReport particle = EngineFormOf(*report);
    return CalcCoeffImpl(image, &particle, /*reports=*/{}, measure, /*measures=*/{}, coefficient,
                         /*list=*/nullptr, /*table=*/nullptr);
  });
}

// Returns a new list with the reports that meet the criteria, in their old order. Both pointers
// must be given, even when there are no criteria to read.
extern "C" ComplexParticleReport_struct* ovraSelectParticles(
    const GRImage_struct* image, const ComplexParticleReport_struct* reports, int32_t reportCount,
    int rejectBorder, const ParticleCriterion* criteria, int32_t criterionCount,
    int32_t* selectedCount) {
  SetIfGiven(selectedCount, 0);
  return CCallReturning(472, {Read(image), NotNull(reports, criteria)}, [&] {
    // Leaves before the count is used as a size, so a negative one does not reach Resize. The
    // selected count is still 0.
    if (reportCount <= 0) return NewResult<ComplexParticleReport_struct>();
    TypedArray1D<ComplexParticleReport> selected;
    selected.Resize(reportCount);
    // The selection removes elements in place, so it works on converted copies and the caller's
    // reports stay as they are.
    std::transform(reports, reports + reportCount, selected.begin(), EngineFormOf);
    // Only 1 turns the border rule on; 2 counts as off, unlike the flags of the filters below.
    ThrowIfError(SelectParticlesImpl(image, selected, CallerElements(criteria, criterionCount),
                                     rejectBorder == 1));
    return HandToCaller(selected, selectedCount);
  });
}

// The destination comes first here, but second in FilterByReports.
extern "C" int ovraParticleFilter(GRImage_struct* destination, GRImage_struct* source,
                                  const ParticleRangeCriterion_struct* criteria,
                                  int32_t criterionCount, int rejectMatches, int connectivity8) {
  return CCall(378, {Write(source), Write(destination), NotNull(criteria)}, [&] {
    return FilterByReports(source, destination, connectivity8,
                           CallerElements(criteria, criterionCount), rejectMatches);
  });
}

// The same filter with its criteria in an array object. Its elements and size are fetched first,
// and if either fails the call ends before an image is touched.
extern "C" int Ord_207(GRImage_struct* destination, GRImage_struct* source, const Array1D* criteria,
                       int rejectMatches, int connectivity8) {
  return CCall(40181, {Write(source), Write(destination), NotNull(criteria)}, [&] {
    const void* elements;
    uint32_t count;
    ThrowIfError(GetConstArray1DPtr(criteria, &elements));
    ThrowIfError(GetArray1DSize(criteria, &count));
    return FilterByReports(source, destination, connectivity8,
                           {static_cast<const ParticleRangeCriterion_struct*>(elements), count},
                           rejectMatches);
  });
}

// Unlike the C filters, the host passes the source first.
extern "C" void GW_ParticleFilter(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                  int32_t connectivity8, GWHandle criteria, int32_t rejectMatches,
                                  GW_Error_struct* error) {
  GWCall(314, error, {Read(source), WriteOrInPlace(destination)}, [&](auto* from, auto* to) {
    return ParticleFilterImpl(from, to, connectivity8 != 0,
                              HostElements<const ParticleRangeCriterion_struct>(criteria),
                              rejectMatches != 0);
  });
}

extern "C" void GW_ComplexParticle(const GW_GRImage_struct* image, int32_t connectivity,
                                   int32_t* count, GWHandle reports, GW_Error_struct* error) {
  GWCall(218, error, {Read(image), NotNull(count)}, [&](auto* source) {
    TypedArray1D<ComplexParticleReport> found;
    ThrowIfError(GetParticleInfoImpl(source, connectivity, count, found));
    // Returns before the host's array is opened, so it keeps its former elements. The count tells
    // that they do not belong to this image.
    if (*count == 0) return;
    const CZRGWArray<ParticleReportRecord> records(reports);
    records->Resize(found.size());
    // The copy drops the connectivity of each report, which is why InternalReport has to assume
    // one when the records come back.
    std::ranges::copy(found, records->begin());
  });
}

// What is given decides where the results go. One report without a list of measures fills the
// coefficient. One report with such a list, or several reports without, fills the list. Several
// reports with several measures fill the table, one row for each report.
extern "C" void GW_ComplexMeasure(const GW_GRImage_struct* image,
                                  const ParticleReportRecord* report, GWHandle reports,
                                  uint32_t measure, GWHandle measures, float* coefficient,
                                  GWHandle coefficients, GWHandle table, GW_Error_struct* error) {
  GWCall(236, error, {Read(image)}, [&](auto* source) {
    // Without a report this is only a placeholder: the null pointer passed below tells
    // CalcCoeffImpl that there is none.
    const auto single = report ? InternalReport(*report) : ComplexParticleReport{};
    // Holds the completed records until the measuring is done, since the host's own elements have
    // no field for the connectivity.
    std::vector<ComplexParticleReport> all;
    for (const auto& record : HostElements<const ParticleReportRecord>(reports))
      all.push_back(InternalReport(record));
    const CZRGWArray<float> list(coefficients);
    CZRGWArray2D<float> cells(table);
    return CalcCoeffImpl(source, report ? &single : nullptr, all, measure,
                         HostElements<const uint32_t>(measures), coefficient, &*list, &*cells);
  });
}
