/*
 * Exports the edge tool under two calling conventions that share EdgeToolImpl. The ovra functions
 * return a newly made list, while the GW_ functions fill arrays that the caller passes as handles
 * and report through an error struct. The exported functions supply fixed values for what their
 * version does not let the caller choose, then go through EdgeTool or HostEdgeTool, which hand the
 * work as a lambda to a common call wrapper.
 */
#include "gw/edge_tool.h"

#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gauging/edgesearch/edge_report.h"

namespace {

// The default for `name` is evaluated where the call is written, so it holds the name of the
// exported function and not of this helper. The exported functions must therefore call it directly
// and leave the argument out.
PathEdgeList* EdgeTool(uint32_t id, const GRImage_struct* image, const ROI_struct* roi,
                       uint32_t process, const EdgeOptions* options, bool reverse,
                       const char* name = __builtin_FUNCTION()) {
  const auto search = [&] {
    auto list = NewResult<PathEdgeList, &PathEdgeList::edges, &PathEdgeList::profile>();
    PathReport report;
    // An error code becomes an exception here, so the report is moved into the list only after
    // success.
    ThrowIfError(EdgeToolImpl(image, roi, options, process, reverse, report.edges,
                              &report.conversionOk, &report.profile));
    report.MoveTo(*list);
    // A search without a profile still gives the caller an array, of zero elements. The list takes
    // it over through release().
    if (!list->profile) list->profile = NewResult<double>(0).release();
    return list;
  };
  return CCallReturning(id, {Read(image), NotNull(roi)}, search, name);
}

void HostEdgeTool(const GW_GRImage_struct* image, const GW_ROI* roi, const EdgeOptions* options,
                  uint32_t process, bool reverse, bool noProfile, GWHandle edges,
                  uint32_t* conversionOk, GWHandle profile, GW_Error_struct* error,
                  const char* name = __builtin_FUNCTION()) {
  const auto search = [&](const GRImage_struct* source) {
    // Here a null region turns into an empty one and ends as a bad region, while EdgeTool rejects
    // it as a null pointer.
    const AutoROI region = AutoROI::OrEmpty(roi);
    const CZRGWArray<EdgeInfo> edgeArray(edges);
    const CZRGWArray<double> profileArray(profile);
    // With a null profile the array of the caller keeps what it held.
    return EdgeToolImpl(source, region, options, process, reverse, *edgeArray, conversionOk,
                        noProfile ? nullptr : &*profileArray);
  };
  GWCall(40380, error, {Read(image)}, search, name);
}

}  // namespace

extern "C" PathEdgeList* ovraEdgeTool3(const GRImage_struct* image, const ROI_struct* roi,
                                       uint32_t process, const EdgeOptions* options) {
  return EdgeTool(40381, image, roi, process, options, /*reverse=*/false);
}

extern "C" PathEdgeList* ovraEdgeTool4(const GRImage_struct* image, const ROI_struct* roi,
                                       uint32_t process, const EdgeOptions* options,
                                       int32_t reverse) {
  // Any value other than 0 turns into true, so it reverses the path.
  return EdgeTool(40406, image, roi, process, options, reverse);
}

extern "C" void GW_EdgeTool_v3(const GW_GRImage_struct* image, const GW_ROI* roi,
                               const EdgeOptions* options, uint32_t process, GWHandle edges,
                               uint32_t* conversionOk, GWHandle profile, GW_Error_struct* error) {
  HostEdgeTool(image, roi, options, process, /*reverse=*/false, /*noProfile=*/false, edges,
               conversionOk, profile, error);
}

extern "C" void GW_EdgeTool_v4(const GW_GRImage_struct* image, const GW_ROI* roi,
                               const EdgeOptions* options, uint32_t process, int32_t reverse,
                               GWHandle edges, uint32_t* conversionOk, GWHandle profile,
                               GW_Error_struct* error) {
  HostEdgeTool(image, roi, options, process, reverse, /*noProfile=*/false, edges, conversionOk,
               profile, error);
}

extern "C" void GW_EdgeTool_v5(const GW_GRImage_struct* image, const GW_ROI* roi,
                               const EdgeOptions* options, uint32_t process, int32_t reverse,
                               int32_t noProfile, GWHandle edges, uint32_t* conversionOk,
                               GWHandle profile, GW_Error_struct* error) {
  HostEdgeTool(image, roi, options, process, reverse, noProfile, edges, conversionOk, profile,
               error);
}
