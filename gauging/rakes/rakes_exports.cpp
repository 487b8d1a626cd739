/*
 * Offers the rake, the spoke and the concentric rake to two kinds of callers. The ovra functions
 * go through CallRake, which returns a newly allocated record, while the GW functions go through
 * HostRake, which fills arrays behind the caller's handles. Both gather the arguments with
 * SettingsOf, run one of the three engines and take the first and last edges out of its reports.
 * Paths without edges add nothing to those two lists, so edge i need not belong to path i.
 */
#include "gw/rakes.h"

#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gauging/rakes/parallel_rakes.h"

namespace {

// The three tools share this signature, so CallRake and HostRake need just a pointer to tell them
// apart.
template <class Path>
using RakeEngine = Status (*)(const GRImage_struct*, const ROI_struct*, const RakeSettings&,
                              TypedArray1D<SearchPathReport<Path>>&);

// Null options mean the defaults, and measureNoise keeps its own default of true. The values are
// matched to the fields of RakeSettings by position: process and direction have the same type, so
// swapping them would still compile. The ovra functions take direction first and the GW functions
// process first, but both must pass process first here.
RakeSettings SettingsOf(const EdgeOptions* options, uint32_t process, uint32_t direction,
                        bool noProfile, double step) {
  return {options ? *options : kDefaultEdgeOptions, process, direction, noProfile, step};
}

void CopyEdges(std::span<const EdgeInfo> edges, EdgeInfo*& list, uint32_t& count) {
  // An empty list leaves the pointer as it was and sets just the count. After release() the memory
  // belongs to the record that holds the pointer.
  if (!edges.empty()) list = CopyToCaller(edges).release();
  count = uint32_t(edges.size());
}

// kPaths is the member of Result that lists the paths.
template <class Result, auto kPaths, class Path>
Result* CallRake(uint32_t id, RakeEngine<Path> engine, const GRImage_struct* image,
                 const ROI_struct* roi, const RakeSettings& settings, const char* name) {
  const auto search = [&] {
    TypedArray1D<SearchPathReport<Path>> reports;
    // A failure leaves here as a throw, before the result is allocated, so the caller gets no
    // half-filled record.
    ThrowIfError(engine(image, roi, settings, reports));
    auto result = NewResult<Result, &Result::firstEdges, &Result::lastEdges, kPaths>();
    // Bound by reference, so the assignments below fill the record itself. The names follow the
    // order of its members, which must be a pointer and its count three times over.
    auto& [first, firstCount, last, lastCount, paths, pathCount] = *result;
    // The edges have to be copied before MovePathsToCaller, which moves the contents of the
    // reports away.
    CopyEdges(FirstEdgesOf(reports), first, firstCount);
    // When just the first edge was asked for, a list of last edges would hold nothing new, so the
    // record's pointer and count are left alone.
    if (settings.process != OVRA_PROCESS_FIRST) CopyEdges(LastEdgesOf(reports), last, lastCount);
    paths = MovePathsToCaller<std::remove_pointer_t<decltype(paths)>>(reports, pathCount).release();
    return result;
  };
  // Unlike HostRake, this insists on a region that is not null.
  return CCallReturning(id, {Read(image), NotNull(roi)}, search, name);
}

// As a default argument, __builtin_FUNCTION() is evaluated where the call stands, so `name` is
// that of the exported function, such as ovraRake2. An extra helper in between would put its own
// name there.
RakeResult* RakeOfLines(uint32_t id, RakeEngine<SearchLine> engine, const GRImage_struct* image,
                        const ROI_struct* roi, const RakeSettings& settings,
                        const char* name = __builtin_FUNCTION()) {
  return CallRake<RakeResult, &RakeResult::lineResults>(id, engine, image, roi, settings, name);
}

// Both concentric exports use the same id and engine, so these are fixed here and just the
// settings vary.
ConcentricRakeResult* RakeOfArcs(const GRImage_struct* image, const ROI_struct* roi,
                                 const RakeSettings& settings,
                                 const char* name = __builtin_FUNCTION()) {
  return CallRake<ConcentricRakeResult, &ConcentricRakeResult::arcResults>(
      40395, ParallelConcentricRake, image, roi, settings, name);
}

struct HostOutputs {
  // `paths` stands for lines or arcs; its records must match the Path of the engine that HostRake
  // is given.
  GWHandle firstEdges, lastEdges, paths;
};

template <class Path>
void HostRake(uint32_t id, RakeEngine<Path> engine, const GW_GRImage_struct* image,
              const GW_ROI* roi, const RakeSettings& settings, const HostOutputs& outputs,
              GW_Error_struct* error, const char* name = __builtin_FUNCTION()) {
  const auto search = [&](const GRImage_struct* source) {
    // The region is not among the checked arguments below; one without contours is refused by the
    // engine with kBadRegion.
    const AutoROI region = AutoROI::OrEmpty(roi);
    const CZRGWArray<EdgeInfo> first(outputs.firstEdges), last(outputs.lastEdges);
    const CZRGWArray<SearchPathReport<Path>> reports(outputs.paths);
    // Kept instead of thrown, so that the edge lists are still brought up to date after a failure.
    // The engine has then emptied the reports, and the lists become empty too.
    const Status status = engine(source, region, settings, *reports);
    first->Assign(FirstEdgesOf(*reports));
    // After a success with OVRA_PROCESS_FIRST the caller's last edges stay untouched; after a
    // failure they are emptied whatever the process.
    if (status != kSuccess || settings.process != OVRA_PROCESS_FIRST)
      last->Assign(LastEdgesOf(*reports));
    return status;
  };
  GWCall(id, error, {Read(image)}, search, name);
}

}  // namespace

// Keeps the profile of each line. A step of 0 or less ends as kBadStepSize in the engine.
extern "C" RakeResult* ovraRake2(const GRImage_struct* image, const ROI_struct* roi,
                                 uint32_t direction, uint32_t process, int32_t step,
                                 const EdgeOptions* options) {
  return RakeOfLines(40393, ParallelRake, image, roi,
                     SettingsOf(options, process, direction, /*noProfile=*/false, step));
}

// As ovraRake2, but a non-zero noProfile does without the profiles, which also spares their
// memory.
extern "C" RakeResult* ovraRake3(const GRImage_struct* image, const ROI_struct* roi,
                                 uint32_t direction, uint32_t process, int32_t noProfile,
                                 int32_t step, const EdgeOptions* options) {
  return RakeOfLines(40393, ParallelRake, image, roi,
                     SettingsOf(options, process, direction, noProfile, step));
}

// The step counts whole degrees between spokes, not pixels, and the engine accepts two directions
// instead of four.
extern "C" RakeResult* ovraSpoke2(const GRImage_struct* image, const ROI_struct* roi,
                                  uint32_t direction, uint32_t process, int32_t step,
                                  const EdgeOptions* options) {
  return RakeOfLines(40394, ParallelSpoke, image, roi,
                     SettingsOf(options, process, direction, /*noProfile=*/false, step));
}

// The spoke with the choice of leaving out the profiles.
extern "C" RakeResult* ovraSpoke3(const GRImage_struct* image, const ROI_struct* roi,
                                  uint32_t direction, uint32_t process, int32_t noProfile,
                                  int32_t step, const EdgeOptions* options) {
  return RakeOfLines(40394, ParallelSpoke, image, roi,
                     SettingsOf(options, process, direction, noProfile, step));
}

// The step is the distance between radii in whole pixels, starting from the inner one.
extern "C" ConcentricRakeResult* ovraConcentricRake2(const GRImage_struct* image,
                                                     const ROI_struct* roi, uint32_t direction,
                                                     uint32_t process, int32_t step,
                                                     const EdgeOptions* options) {
  return RakeOfArcs(image, roi, SettingsOf(options, process, direction, /*noProfile=*/false, step));
}

extern "C" ConcentricRakeResult* ovraConcentricRake3(const GRImage_struct* image,
                                                     const ROI_struct* roi, uint32_t direction,
                                                     uint32_t process, int32_t noProfile,
                                                     int32_t step, const EdgeOptions* options) {
  return RakeOfArcs(image, roi, SettingsOf(options, process, direction, noProfile, step));
}

// Reports through `error` and the three handles instead of a returned record; `lines` receives the
// full reports.
extern "C" void GW_Rake2(const GW_GRImage_struct* image, const GW_ROI* roi,
                         const EdgeOptions* options, uint32_t process, uint32_t direction,
                         int32_t step, GWHandle firstEdges, GWHandle lastEdges, GWHandle lines,
                         GW_Error_struct* error) {
  HostRake(40378, ParallelRake, image, roi,
           SettingsOf(options, process, direction, /*noProfile=*/false, step),
           {firstEdges, lastEdges, lines}, error);
}

// Any non-zero noProfile counts as true.
extern "C" void GW_Rake3(const GW_GRImage_struct* image, const GW_ROI* roi,
                         const EdgeOptions* options, uint32_t process, uint32_t direction,
                         int32_t noProfile, int32_t step, GWHandle firstEdges, GWHandle lastEdges,
                         GWHandle lines, GW_Error_struct* error) {
  HostRake(40378, ParallelRake, image, roi,
           SettingsOf(options, process, direction, noProfile, step), {firstEdges, lastEdges, lines},
           error);
}

// Takes whole degrees; GW_Spoke4 accepts fractions.
extern "C" void GW_Spoke2(const GW_GRImage_struct* image, const GW_ROI* roi,
                          const EdgeOptions* options, uint32_t process, uint32_t direction,
                          int32_t step, GWHandle firstEdges, GWHandle lastEdges, GWHandle lines,
                          GW_Error_struct* error) {
  HostRake(40392, ParallelSpoke, image, roi,
           SettingsOf(options, process, direction, /*noProfile=*/false, step),
           {firstEdges, lastEdges, lines}, error);
}

extern "C" void GW_Spoke3(const GW_GRImage_struct* image, const GW_ROI* roi,
                          const EdgeOptions* options, uint32_t process, uint32_t direction,
                          int32_t noProfile, int32_t step, GWHandle firstEdges, GWHandle lastEdges,
                          GWHandle lines, GW_Error_struct* error) {
  HostRake(40392, ParallelSpoke, image, roi,
           SettingsOf(options, process, direction, noProfile, step), {firstEdges, lastEdges, lines},
           error);
}

// The step is a double here, so spokes can lie closer than one degree: 0.5 over a sweep of 90
// degrees gives 181 of them.
extern "C" void GW_Spoke4(const GW_GRImage_struct* image, const GW_ROI* roi,
                          const EdgeOptions* options, uint32_t process, uint32_t direction,
                          int32_t noProfile, double step, GWHandle firstEdges, GWHandle lastEdges,
                          GWHandle lines, GW_Error_struct* error) {
  HostRake(40413, ParallelSpoke, image, roi,
           SettingsOf(options, process, direction, noProfile, step), {firstEdges, lastEdges, lines},
           error);
}

// The third handle receives arc records, matching the engine's SearchArc paths.
extern "C" void GW_ConcentricRake2(const GW_GRImage_struct* image, const GW_ROI* roi,
                                   const EdgeOptions* options, uint32_t process, uint32_t direction,
                                   int32_t step, GWHandle firstEdges, GWHandle lastEdges,
                                   GWHandle arcs, GW_Error_struct* error) {
  HostRake(40391, ParallelConcentricRake, image, roi,
           SettingsOf(options, process, direction, /*noProfile=*/false, step),
           {firstEdges, lastEdges, arcs}, error);
}

// Shares its id and engine with GW_ConcentricRake2 and differs in passing noProfile on.
extern "C" void GW_ConcentricRake3(const GW_GRImage_struct* image, const GW_ROI* roi,
                                   const EdgeOptions* options, uint32_t process, uint32_t direction,
                                   int32_t noProfile, int32_t step, GWHandle firstEdges,
                                   GWHandle lastEdges, GWHandle arcs, GW_Error_struct* error) {
  HostRake(40391, ParallelConcentricRake, image, roi,
           SettingsOf(options, process, direction, noProfile, step), {firstEdges, lastEdges, arcs},
           error);
}
