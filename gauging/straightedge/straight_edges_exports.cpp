/*
 * Opens the search to C callers and to a GW host. The ovra functions return one report that holds
 * the lines and the search lines, while the GW functions write into three host arrays and take an
 * error struct. Both kinds turn their pointers and flags into a StraightEdgeSearch, enter a call
 * wrapper and end in StraightEdgeImpl. The variants differ in whether the caller chooses about the
 * profile, whether a bit depth is required and, for the first GW function, in what the scores
 * mean.
 */
#include "gw/straight_edges.h"

#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gauging/straightedge/straight_edges.h"

namespace {

// Null options stand for the defaults. Noise measurement and the scale of 1000 are not set here,
// so they stay on unless the calling function clears them.
StraightEdgeSearch SearchOf(const EdgeOptions* edgeOptions, const StraightEdgeOptions* options,
                            uint32_t direction, bool noProfile) {
  return {edgeOptions ? *edgeOptions : kDefaultEdgeOptions,
          options ? *options : kDefaultStraightEdgeOptions, direction, noProfile};
}

// The default argument is evaluated where the call stands, so `name` is that of the exported
// function. A helper in between would put its own name there.
StraightEdgeReport* FindStraightEdges(uint32_t id, bool needsBitDepth, const GRImage_struct* image,
                                      const ROI_struct* roi, const StraightEdgeSearch& search,
                                      const char* name = __builtin_FUNCTION()) {
  using Report = StraightEdgeReport;
  const auto find = [&] {
    // Comes first, so a missing bit depth is reported even where the options are bad, too.
    if (needsBitDepth) ThrowIfError(RequireBitDepth(image));
    // The search fills local lists, and the report is made once it has succeeded, so a failed
    // search has none to hand over.
    TypedArray1D<StraightEdge> found;
    UsedEdges used;
    TypedArray1D<SearchLineReport> lines;
    ThrowIfError(StraightEdgeImpl(image, roi, search, found, used, lines));
    auto report = NewResult<Report, &Report::straightEdges, &Report::searchLines>();
    // The count is written through a reference, and release() hands the array over to the report.
    report->straightEdges =
        MoveStraightEdgesToCaller(found, used, report->numStraightEdges).release();
    report->searchLines =
        MovePathsToCaller<LineSearchResult>(lines, report->numSearchLines).release();
    return report;
  };
  return CCallReturning(id, {Read(image), NotNull(roi)}, find, name);
}

void HostStraightEdges(bool needsBitDepth, const GW_GRImage_struct* image, const GW_ROI* roi,
                       const StraightEdgeSearch& search, GWHandle straightEdges, GWHandle usedEdges,
                       GWHandle searchLines, GW_Error_struct* error,
                       const char* name = __builtin_FUNCTION()) {
  const auto find = [&](const GRImage_struct* source) {
    // A null region is taken as an empty one here. The search itself then fails, and so the host
    // arrays are emptied rather than left with old results.
    const AutoROI region = AutoROI::OrEmpty(roi);
    // Thrown before the arrays are opened, so this failure leaves their contents alone.
    if (needsBitDepth) ThrowIfError(RequireBitDepth(source));
    const CZRGWArray<StraightEdge> found(straightEdges);
    const CZRGWArray<TypedArray1D<EdgeInfo>> used(usedEdges);
    const CZRGWArray<SearchLineReport> lines(searchLines);
    return StraightEdgeImpl(source, region, search, *found, *used, *lines);
  };
  // The GW functions share this id; `name` tells them apart.
  GWCall(40379, error, {Read(image)}, find, name);
}

}  // namespace

// Accepts 16-bit images without a bit depth and scores them against the range of their type: in a
// U16 image, a step of 819 then scores about 12, not the 200 that it has in 12 bits.
extern "C" StraightEdgeReport* ovraStraightEdge(const GRImage_struct* image, const ROI_struct* roi,
                                                uint32_t direction, const EdgeOptions* edgeOptions,
                                                const StraightEdgeOptions* options) {
  return FindStraightEdges(40390, /*needsBitDepth=*/false, image, roi,
                           SearchOf(edgeOptions, options, direction, /*noProfile=*/false));
}

// Any nonzero `noProfile` counts as true.
extern "C" StraightEdgeReport* ovraStraightEdge2(const GRImage_struct* image, const ROI_struct* roi,
                                                 uint32_t direction, const EdgeOptions* edgeOptions,
                                                 const StraightEdgeOptions* options,
                                                 int32_t noProfile) {
  return FindStraightEdges(40498, /*needsBitDepth=*/false, image, roi,
                           SearchOf(edgeOptions, options, direction, noProfile));
}

// Refuses the I16, U16 and float images for which ovraStraightEdge2 falls back on the range of the
// type.
extern "C" StraightEdgeReport* ovraStraightEdge3(const GRImage_struct* image, const ROI_struct* roi,
                                                 uint32_t direction, const EdgeOptions* edgeOptions,
                                                 const StraightEdgeOptions* options,
                                                 int32_t noProfile) {
  return FindStraightEdges(665, /*needsBitDepth=*/true, image, roi,
                           SearchOf(edgeOptions, options, direction, noProfile));
}

extern "C" void GW_StraightEdge(const GW_GRImage_struct* image, const GW_ROI* roi,
                                const EdgeOptions* edgeOptions, const StraightEdgeOptions* options,
                                uint32_t direction, GWHandle straightEdges, GWHandle usedEdges,
                                GWHandle searchLines, GW_Error_struct* error) {
  StraightEdgeSearch search = SearchOf(edgeOptions, options, direction, /*noProfile=*/false);
  // Scores are grey levels here, and so is the score window. That includes the default one, which
  // then runs from 10 to 1000 levels.
  search.measureNoise = search.scoreScale = false;
  HostStraightEdges(/*needsBitDepth=*/false, image, roi, search, straightEdges, usedEdges,
                    searchLines, error);
}

// Has the signature of GW_StraightEdge, yet scores run to 1000 and noise is measured, so a score
// window made for one does not fit the other.
extern "C" void GW_StraightEdge2(const GW_GRImage_struct* image, const GW_ROI* roi,
                                 const EdgeOptions* edgeOptions, const StraightEdgeOptions* options,
                                 uint32_t direction, GWHandle straightEdges, GWHandle usedEdges,
                                 GWHandle searchLines, GW_Error_struct* error) {
  HostStraightEdges(/*needsBitDepth=*/false, image, roi,
                    SearchOf(edgeOptions, options, direction, /*noProfile=*/false), straightEdges,
                    usedEdges, searchLines, error);
}

// Works like GW_StraightEdge2, but leaves the profile to the caller.
extern "C" void GW_StraightEdge3(const GW_GRImage_struct* image, const GW_ROI* roi,
                                 const EdgeOptions* edgeOptions, const StraightEdgeOptions* options,
                                 uint32_t direction, uint32_t noProfile, GWHandle straightEdges,
                                 GWHandle usedEdges, GWHandle searchLines, GW_Error_struct* error) {
  HostStraightEdges(/*needsBitDepth=*/false, image, roi,
                    SearchOf(edgeOptions, options, direction, noProfile), straightEdges, usedEdges,
                    searchLines, error);
}

// Adds to GW_StraightEdge3 that I16, U16 and float images must have a bit depth.
extern "C" void GW_StraightEdge4(const GW_GRImage_struct* image, const GW_ROI* roi,
                                 const EdgeOptions* edgeOptions, const StraightEdgeOptions* options,
                                 uint32_t direction, uint32_t noProfile, GWHandle straightEdges,
                                 GWHandle usedEdges, GWHandle searchLines, GW_Error_struct* error) {
  HostStraightEdges(/*needsBitDepth=*/true, image, roi,
                    SearchOf(edgeOptions, options, direction, noProfile), straightEdges, usedEdges,
                    searchLines, error);
}
