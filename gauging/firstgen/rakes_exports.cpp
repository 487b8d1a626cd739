/*
 * Offers the three rakes through two interfaces. The ovra functions validate their options with
 * CheckedSettings, run the search and return a newly allocated report; the GW functions pack their
 * arguments into a HostRake, whose Call runs the same search and whose Fill writes the results to
 * arrays the host supplied. Both reduce the edges with EdgeLists to the paths that have some, so
 * the first edges, the last edges and the nested lists are indexed by entries of the index list,
 * not by path.
 */
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gauging/firstgen/rakes.h"
#include "gw/rakes_v1.h"
#include "platform/services/regions/roi_shapes.h"

namespace {

// What both interfaces tell of the paths that have an edge.
struct EdgeLists {
  // Entry k of first, and of last if it is filled, belongs to path indices[k]. If paths 2 and 3 of
  // four have edges, indices is {2, 3} and first[1] comes from path 3. A path with a single edge
  // gives the same point to both lists. Without a request for more than first edges, last stays
  // empty.
  EdgeLists(const std::vector<std::vector<PointFloat>>& edges, int32_t selection) {
    for (size_t i = 0; i < edges.size(); ++i) {
      if (edges[i].empty()) continue;
      indices.push_back(int32_t(i));
      first.push_back(edges[i].front());
      if (selection > OVRA_SELECT_FIRST_EDGE) last.push_back(edges[i].back());
    }
  }

  std::vector<int32_t> indices;
  std::vector<PointFloat> first, last;
};

template <class T>
void HandOver(const std::vector<T>& elements, T*& list, int32_t& count) {
  // release() gives up ownership, so from here on the copy belongs to whatever holds the list
  // pointer. An empty list has a count of 0, yet its pointer need not be null.
  list = CopyToCaller<T>(elements).release();
  count = int32_t(elements.size());
}

// The list of paths, kPaths, is left to the caller.
template <class Report, auto kPaths>
CallerResult<Report> ReportOf(const std::vector<std::vector<PointFloat>>& edges,
                              int32_t selection) {
  auto report = NewResult<Report, kPaths, &Report::firstEdges, &Report::lastEdges,
                          &Report::allEdges, &Report::pathsWithEdges>();
  const EdgeLists lists(edges, selection);
  HandOver(lists.first, report->firstEdges, report->firstEdgeCount);
  HandOver(lists.last, report->lastEdges, report->lastEdgeCount);
  HandOver(lists.indices, report->pathsWithEdges, report->pathsWithEdgesCount);
  // Has one element for each path with edges, so pathsWithEdgesCount is its length as well. It is
  // attached to the report before its elements are filled.
  EdgeLocationReport* location = report->allEdges =
      NewResult<EdgeLocationReport, &EdgeLocationReport::edges>(lists.indices.size()).release();
  for (const int32_t path : lists.indices) {
    HandOver(edges[path], location->edges, location->edgeCount);
    ++location;
  }
  return report;
}

CallerResult<RakeReport_v1> LineReportOf(const SearchedPaths<SearchLine>& searched,
                                         int32_t selection) {
  auto report = ReportOf<RakeReport_v1, &RakeReport_v1::lines>(searched.edges, selection);
  // Holds the searched lines without edges too, since pathsWithEdges contains indices into this
  // list.
  HandOver(searched.paths, report->lines, report->lineCount);
  return report;
}

template <class Options>
ProfileRakeSettings CheckedSettings(uint32_t direction, uint32_t selection,
                                    const Options* options) {
  ThrowUnless(selection <= OVRA_SELECT_ALL_EDGES, kBadEdgeSearchMode);
  // Both option types must keep these six fields in this order, for the names are bound by
  // position. Null options mean contrast 40, width 4, steepness 2 and spacing 5.
  const auto [contrast, width, steepness, spacing, interpolation, factor] =
      options ? *options : Options{40, 4, 2, 5, OVRA_LOCATE_QUADRATIC, 1};
  // The order of the checks decides which status a caller sees when several options are bad.
  // Contrast and interpolation are left to the search itself.
  ThrowUnless(steepness >= 0, kBadEdgeSteepness);
  // Written so that NaN fails as well.
  ThrowUnless(spacing > 0, kBadSubsampling);
  ThrowUnless(width > 0, kBadFilterWidth);
  // The five values form an EdgeOptions_v1, whose Of lowers the interpolation and the factor by
  // one: interpolation code 2 becomes kQuadratic, which is 1.
  return {ProfileEdgeOptions::Of({contrast, width, steepness, interpolation, factor}),
          int32_t(selection), int32_t(direction), double(spacing)};
}

// The arguments of the three host functions, in their order.
struct HostRake {
  const GW_GRImage_struct* image;
  const GW_ROI* roi;
  const GW_EdgeParameters* parameters;
  const GW_SubpixelSettings* subpixel;
  int32_t selection, direction;
  double spacing;
  GWHandle firstEdges, lastEdges, allEdges, indices, paths;

  template <class Path>
  void Fill(const SearchedPaths<Path>& searched) const {
    const EdgeLists lists(searched.edges, selection);
    CZRGWArray<PointFloat>(firstEdges)->Assign(lists.first);
    // If only first edges were asked for, the host's array keeps what it held before.
    if (selection > OVRA_SELECT_FIRST_EDGE) CZRGWArray<PointFloat>(lastEdges)->Assign(lists.last);
    CZRGWArray<int32_t>(indices)->Assign(lists.indices);
    CZRGWArray<Path>(paths)->Assign(searched.paths);
    const CZRGWArray<TypedArray1D<PointFloat>> all(allEdges);
    // Creates the nested arrays, one for each path with edges, which the loop then fills. The host
    // has to dispose of them.
    all->Resize(lists.indices.size());
    for (size_t i = 0; i < all->size(); ++i) (*all)[i].Assign(searched.edges[lists.indices[i]]);
  }

  // The default of name is evaluated where Call is called, so it is the name of the exported
  // function, such as GW_Rake. Calling through another helper would change it.
  void Call(uint32_t id, auto engine, GW_Error_struct* error,
            const char* name = __builtin_FUNCTION()) const {
    const auto search = [&](GRImage_struct* source) {
      // Path is deduced from the engine's result: SearchLine for lines and spokes, int32_t for
      // radii. The settings are dereferenced here, inside the callback, so that the null checks
      // listed below can come first.
      Fill(engine(source, AutoROI(roi),
                  {ProfileEdgeOptions::Of(*parameters, *subpixel), selection, direction, spacing}));
    };
    GWCall(id, error, {Read(image), NotNull(parameters, subpixel)}, search, name);
  }
};

}  // namespace

extern "C" RakeReport_v1* ovraRake(const GRImage_struct* image, const ROI_struct* roi,
                                   uint32_t direction, uint32_t selection,
                                   const RakeOptions_v1* options) {
  // The direction is unsigned, so one comparison covers its range. Being a step of the call, it is
  // reported before a bad selection or bad options, which are checked within the callback.
  const Step known = Require(direction <= OVRA_BOTTOM_TO_TOP, kBadRakeDirection);
  return CCallReturning(40214, {Read(image), NotNull(roi), known}, [&] {
    return LineReportOf(RakeImpl(image, roi, CheckedSettings(direction, selection, options)),
                        selection);
  });
}

extern "C" RakeReport_v1* ovraSpoke(const GRImage_struct* image, const ROI_struct* roi,
                                    uint32_t direction, uint32_t selection,
                                    const SpokeOptions_v1* options) {
  const Step known = Require(direction <= OVRA_OUTWARDS, kBadSpokeDirection);
  return CCallReturning(40215, {Read(image), NotNull(roi), known}, [&] {
    return LineReportOf(SpokeImpl(image, roi, CheckedSettings(direction, selection, options)),
                        selection);
  });
}

extern "C" ConcentricRakeReport_v1* ovraConcentricRake(const GRImage_struct* image,
                                                       const ROI_struct* roi, uint32_t direction,
                                                       uint32_t selection,
                                                       const RakeOptions_v1* options) {
  const Step known = Require(direction <= OVRA_COUNTER_CLOCKWISE, kBadConcentricRakeDirection);
  return CCallReturning(40216, {Read(image), NotNull(roi), known}, [&] {
    const auto [radii, edges] =
        ConcentricRakeImpl(image, roi, CheckedSettings(direction, selection, options));
    Annulus ring;
    // The search above has already thrown for a region that does not begin with an annulus. This
    // second conversion is needed because the arcs are reported in degrees, while the search works
    // in radians.
    ThrowIfError(ConvertContourToAnnulus(roi->first, &ring));
    std::vector<ArcInfo> arcs;
    for (const int32_t r : radii) {
      // Each radius becomes the square round its circle, top before left: centre (50, 40) and
      // radius 20 give 20, 30, 40, 40.
      arcs.push_back(
          {{ring.centre.y - r, ring.centre.x - r, 2 * r, 2 * r}, ring.startAngle, ring.endAngle});
    }
    auto report =
        ReportOf<ConcentricRakeReport_v1, &ConcentricRakeReport_v1::arcs>(edges, selection);
    HandOver(arcs, report->arcs, report->arcCount);
    return report;
  });
}

extern "C" void GW_Rake(const GW_GRImage_struct* image, const GW_ROI* roi,
                        const GW_EdgeParameters* parameters, const GW_SubpixelSettings* subpixel,
                        int32_t selection, int32_t direction, int32_t spacing, GWHandle firstEdges,
                        GWHandle lastEdges, GWHandle allEdges, GWHandle indices, GWHandle lines,
                        GW_Error_struct* error) {
  const HostRake rake{image,           roi,        parameters, subpixel, selection, direction,
                      double(spacing), firstEdges, lastEdges,  allEdges, indices,   lines};
  rake.Call(549, RakeImpl, error);
}

extern "C" void GW_Spoke(const GW_GRImage_struct* image, const GW_ROI* roi,
                         const GW_EdgeParameters* parameters, const GW_SubpixelSettings* subpixel,
                         int32_t selection, int32_t direction, double spacing, GWHandle firstEdges,
                         GWHandle lastEdges, GWHandle allEdges, GWHandle indices, GWHandle lines,
                         GW_Error_struct* error) {
  const HostRake rake{image,   roi,        parameters, subpixel, selection, direction,
                      spacing, firstEdges, lastEdges,  allEdges, indices,   lines};
  rake.Call(5, SpokeImpl, error);
}

extern "C" void GW_ConcentricRake(const GW_GRImage_struct* image, const GW_ROI* roi,
                                  const GW_EdgeParameters* parameters,
                                  const GW_SubpixelSettings* subpixel, int32_t selection,
                                  int32_t direction, int32_t spacing, GWHandle firstEdges,
                                  GWHandle lastEdges, GWHandle allEdges, GWHandle indices,
                                  GWHandle radii, GW_Error_struct* error) {
  const HostRake rake{image,           roi,        parameters, subpixel, selection, direction,
                      double(spacing), firstEdges, lastEdges,  allEdges, indices,   radii};
  rake.Call(32, ConcentricRakeImpl, error);
}
