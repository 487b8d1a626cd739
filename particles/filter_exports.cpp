/*
 * Exposes the particle filter through two families of exported functions that all end in
 * ParticleFilter4Impl. The ovra functions and Ord_296 pass through ParticleFilterCommon, the GW_
 * functions through GWParticleFilterCommon; both bring their arguments into a common form and call
 * Filter. The entry points differ in which settings a caller can choose, and fill in fixed values
 * for the rest.
 */
#include <vector>

#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "particles/filter.h"
#include "platform/services/regions/roi.h"
#include "private/particles.h"

namespace {

// Stands in when a caller passes null settings: matches stay, nothing is rejected at the border,
// holes are left open and diagonal neighbours connect.
constexpr ParticleFilterSettings2_struct kDefaultSettings = {
    .rejectMatches = 0, .rejectBorder = 0, .fillHoles = 0, .connectivity8 = 1};

Status Filter(GRImage_struct* source, GRImage_struct* destination,
              std::span<const ParticleFilterCriterion> criteria,
              const ParticleFilterSettings2_struct& settings, const ROI_struct* roi,
              int32_t* count) {
  const ParticleEncodingOptions options{settings.connectivity8 != 0, roi,
                                        settings.rejectBorder != 0, settings.fillHoles != 0};
  // Takes the count when the caller passes null for it, since the implementation needs a
  // reference.
  int32_t unwanted;
  return ParticleFilter4Impl(source, destination, options, criteria, settings.rejectMatches != 0,
                             count ? *count : unwanted);
}

// Takes the destination before the source, unlike Filter and the GW_ side, so mind the order when
// adding a caller. The default for `name` is evaluated where the function is called, which yields
// the name of the exported function and not of this helper.
int ParticleFilterCommon(uint32_t id, GRImage_struct* destination, GRImage_struct* source,
                         const ParticleRangeCriterion2_struct* criteria, int32_t criterionCount,
                         const ParticleFilterSettings2_struct& settings, const ROI_struct* roi,
                         int32_t* count, const char* name = __builtin_FUNCTION()) {
  const auto filter = [&] {
    // The caller's criteria carry their flags as integers, where any value but 0 means true. They
    // are converted inside the lambda, so CCall runs this step together with the filtering.
    std::vector<ParticleFilterCriterion> converted;
    for (const auto& c : CallerElements(criteria, criterionCount))
      converted.push_back({c.measurement, c.lower, c.upper, c.exclude != 0, c.calibrated != 0});
    return Filter(source, destination, converted, settings, roi, count);
  };
  // The source is taken for writing as well, because TransferParticles drops the particles that it
  // keeps.
  return CCall(id, {Write(source), Write(destination), NotNull(criteria)}, filter, name);
}

// Counterpart for the GW_ functions, with the source first. Here the criteria already have the
// layout of ParticleFilterCriterion, so they are read in place and not converted. `name` again
// comes from the exported caller.
void GWParticleFilterCommon(uint32_t id, GW_GRImage_struct* source, GW_GRImage_struct* destination,
                            GWHandle criteria, const ParticleFilterSettings2_struct& settings,
                            const GW_ROI* roi, int32_t* count, GW_Error_struct* error,
                            const char* name = __builtin_FUNCTION()) {
  const auto filter = [&](auto* from, auto* to) {
    // Has to live until Filter returns, as the encoding options hold only a pointer to the region.
    const AutoROI region = AutoROI::OrEmpty(roi);
    return Filter(from, to, HostElements<const ParticleFilterCriterion>(criteria), settings, region,
                  count);
  };
  GWCall(id, error, {Write(source), WriteOrInPlace(destination)}, filter, name);
}

}  // namespace

extern "C" int ovraParticleFilter2(GRImage_struct* destination, GRImage_struct* source,
                                   const ParticleRangeCriterion2_struct* criteria,
                                   int32_t criterionCount, int rejectMatches, int connectivity8,
                                   int32_t* count) {
  // The braces fill the settings by position: rejectMatches, rejectBorder, fillHoles,
  // connectivity8. All four are integers, so a swapped pair would still compile.
  return ParticleFilterCommon(40279, destination, source, criteria, criterionCount,
                              {rejectMatches, /*rejectBorder=*/0, /*fillHoles=*/0, connectivity8},
                              /*roi=*/nullptr, count);
}

extern "C" int ovraParticleFilter3(GRImage_struct* destination, GRImage_struct* source,
                                   const ParticleRangeCriterion2_struct* criteria,
                                   int32_t criterionCount,
                                   const ParticleFilterSettings_struct* settings,
                                   const ROI_struct* roi, int32_t* count) {
  // ParticleFilterSettings_struct is copied field by field, as it goes without fillHoles; holes
  // thus stay open whether settings are given or not.
  ParticleFilterSettings2_struct all = kDefaultSettings;
  if (settings)
    all = {settings->rejectMatches, settings->rejectBorder, /*fillHoles=*/0,
           settings->connectivity8};
  return ParticleFilterCommon(40387, destination, source, criteria, criterionCount, all, roi,
                              count);
}

extern "C" int ovraParticleFilter4(GRImage_struct* destination, GRImage_struct* source,
                                   const ParticleRangeCriterion2_struct* criteria,
                                   int32_t criterionCount,
                                   const ParticleFilterSettings2_struct* settings,
                                   const ROI_struct* roi, int32_t* count) {
  return ParticleFilterCommon(40407, destination, source, criteria, criterionCount,
                              settings ? *settings : kDefaultSettings, roi, count);
}

// Does the same as ovraParticleFilter2 under another id, but has no way to return the count.
extern "C" int Ord_296(GRImage_struct* destination, GRImage_struct* source,
                       const ParticleRangeCriterion2_struct* criteria, int32_t criterionCount,
                       int rejectMatches, int connectivity8) {
  return ParticleFilterCommon(40181, destination, source, criteria, criterionCount,
                              {rejectMatches, /*rejectBorder=*/0, /*fillHoles=*/0, connectivity8},
                              /*roi=*/nullptr, /*count=*/nullptr);
}

// Connectivity comes early and rejectMatches late in these signatures, the reverse of their places
// in the settings, so each call below reorders them.
extern "C" void GW_ParticleFilter2(GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                   int32_t connectivity8, int32_t* count, GWHandle criteria,
                                   int32_t rejectMatches, GW_Error_struct* error) {
  GWParticleFilterCommon(40267, source, destination, criteria,
                         {rejectMatches, /*rejectBorder=*/0, /*fillHoles=*/0, connectivity8},
                         /*roi=*/nullptr, count, error);
}

// Reports under the same id as GW_ParticleFilter2 and adds the region and border rejection.
extern "C" void GW_ParticleFilter3(GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                   const GW_ROI* roi, int32_t connectivity8, int32_t rejectBorder,
                                   int32_t* count, GWHandle criteria, int32_t rejectMatches,
                                   GW_Error_struct* error) {
  GWParticleFilterCommon(40267, source, destination, criteria,
                         {rejectMatches, rejectBorder, /*fillHoles=*/0, connectivity8}, roi, count,
                         error);
}

// The one GW_ variant that lets the caller fill holes, so no setting is fixed here.
extern "C" void GW_ParticleFilter4(GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                   const GW_ROI* roi, int32_t connectivity8, int32_t rejectBorder,
                                   int32_t fillHoles, int32_t* count, GWHandle criteria,
                                   int32_t rejectMatches, GW_Error_struct* error) {
  GWParticleFilterCommon(40408, source, destination, criteria,
                         {rejectMatches, rejectBorder, fillHoles, connectivity8}, roi, count,
                         error);
}
