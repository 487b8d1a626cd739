/*
 * Turns the calls of two interfaces, one with plain C arrays and one with host handles, into calls
 * of the edge, caliper, line gauge and rotation routines. An export passes an id, the checks of
 * its arguments and a lambda to CCall, CCallReturning or GWCall; the options are read inside the
 * lambda, behind those checks. Lists go back as new arrays in the C calls and into the host's own
 * arrays in the GW ones. Exports that differ little share an entry function, whose default
 * argument __builtin_FUNCTION() picks up the name of the export that calls it.
 */
#include "gw/path_edges.h"

#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gauging/firstgen/caliper.h"
#include "gauging/firstgen/line_gauge.h"
#include "gauging/firstgen/rotation_detection.h"
#include "gauging/firstgen/simple_edge.h"
#include "geometry/points.h"

namespace {

// The copy comes first: if it throws, the count keeps the 0 that both callers have put there.
// `count` may be null.
template <class T>
CallerResult<T> ListForCaller(const std::vector<T>& elements, int32_t* count) {
  CallerResult<T> list = CopyToCaller<T>(elements);
  SetIfGiven(count, elements.size());
  return list;
}

std::span<const Point_struct> HostPath(GWHandle path) {
  return HostElements<const Point_struct>(path);
}

// Serves ovraEdgeTool and ovraEdgeTool2. The count is set to 0 before the checks, so a refused
// call leaves 0 and not an old value. `selection` is unsigned, which makes a negative number from
// the caller too large and has it refused like an unknown one.
EdgeReport_v1* EdgeToolEntry(uint32_t id, const GRImage_struct* image, const Point_struct* points,
                             int32_t count, uint32_t selection, const EdgeOptions_v1* options,
                             int32_t* edgeCount, const char* name = __builtin_FUNCTION()) {
  SetIfGiven(edgeCount, 0);
  const Step known = Require(selection <= OVRA_SELECT_ALL_EDGES, kBadEdgeSearchMode);
  const auto search = [&] {
    return ListForCaller(EdgeTool2Impl(image, CallerElements(points, count),
                                       ProfileEdgeOptions::Of(*options), int32_t(selection)),
                         edgeCount);
  };
  return CCallReturning(id, {Read(image), NotNull(points, options), known}, search, name);
}

// Serves both versions of GW_EdgeTool under one id. Unlike in the C calls, the selection goes to
// the search unchecked; -3, for one, yields the first edge alone.
void HostEdgeTool(const GW_GRImage_struct* image, GWHandle path,
                  const GW_SubpixelSettings* subpixel, int32_t selection,
                  const GW_EdgeParameters* parameters, GWHandle edges, GWHandle points,
                  int32_t* count, GW_Error_struct* error, const char* name = __builtin_FUNCTION()) {
  const auto search = [&](auto* source) {
    const auto found = EdgeTool2Impl(source, HostPath(path),
                                     ProfileEdgeOptions::Of(*parameters, *subpixel), selection);
    // The host's arrays are touched only after the search has succeeded, so an exception from it
    // leaves them and the count as they were. Both get one element per edge, and the same index
    // means the same edge.
    const CZRGWArray<GW_PathEdge> values(edges);
    const CZRGWArray<PointFloat> places(points);
    values->Resize(found.size());
    places->Resize(found.size());
    for (size_t i = 0; i < found.size(); ++i) {
      (*values)[i] = {found[i].position, found[i].contrast, found[i].polarity, 0};
      (*places)[i] = found[i].point;
    }
    SetIfGiven(count, found.size());
  };
  GWCall(198, error, {Read(image), NotNull(subpixel, parameters)}, search, name);
}

CoordinateSystem SystemOf(const CoordinateSystem& system) { return system; }
// The origin becomes the centre of its pixel. The orientation is 0 for each system of this kind,
// so two of them agree in it and can turn and shift a line but not mirror it.
CoordinateSystem SystemOf(const PixelCoordinateSystem& system) {
  return {ToFloat(PixelCentre(system.origin)), system.angle, 0};
}

// Measures one line; without offsets the list has exactly one length. A null transform leaves both
// systems all zero, with equal origins and angles, and the points then stay where they are.
int LineGaugeEntry(uint32_t id, const GRImage_struct* image, Point_struct start, Point_struct end,
                   uint32_t mode, const EdgeOptions_v1* options, const auto* transform,
                   float* length, const char* name = __builtin_FUNCTION()) {
  const auto measure = [&] {
    const Point_struct line[] = {start, end};
    LineGaugeTransform2 systems{};
    if (transform) systems = {SystemOf(transform->reference), SystemOf(transform->measurement)};
    // The defaults only fill the argument: `complete` lets missing options through for the
    // point-to-point mode alone, which looks for no edges.
    const auto edge = options ? ProfileEdgeOptions::Of(*options) : ProfileEdgeOptions{};
    *length = LineGaugeImpl(image, line, /*offsets=*/{}, mode, edge, systems).front();
  };
  // The need for options depends on the mode, so they cannot stand in a plain NotNull list.
  const Step complete =
      Require(length && (options || mode == OVRA_GAUGE_POINT_TO_POINT), kNullPointer);
  return CCall(id, {Read(image), complete}, measure, name);
}

// Measures the line and its offset copies. Both systems must be given here, and the edge settings
// as well, even for the point-to-point mode. The line is not among these checks: a null one gets
// as far as LineGaugeImpl, which throws kTooFewPoints.
template <class System>
void HostLineGauge(uint32_t id, const GW_GRImage_struct* image, const Point_struct* line,
                   const GW_SubpixelSettings* subpixel, const GW_EdgeParameters* parameters,
                   uint32_t mode, GWHandle offsets, const System* reference,
                   const System* measurement, GWHandle lengths, GW_Error_struct* error,
                   const char* name = __builtin_FUNCTION()) {
  const auto measure = [&](auto* source) {
    const auto found = LineGaugeImpl(source, line, HostPath(offsets), mode,
                                     ProfileEdgeOptions::Of(*parameters, *subpixel),
                                     {SystemOf(*reference), SystemOf(*measurement)});
    CZRGWArray<float>(lengths)->Assign(found);
  };
  GWCall(id, error, {Read(image), NotNull(subpixel, parameters, reference, measurement)}, measure,
         name);
}

}  // namespace

extern "C" EdgeReport_v1* ovraEdgeTool(const GRImage_struct* image, const Point_struct* points,
                                       int32_t count, const EdgeOptions_v1* options,
                                       int32_t* edgeCount) {
  return EdgeToolEntry(19, image, points, count, OVRA_SELECT_ALL_EDGES, options, edgeCount);
}

extern "C" EdgeReport_v1* ovraEdgeTool2(const GRImage_struct* image, const Point_struct* points,
                                        int32_t count, uint32_t selection,
                                        const EdgeOptions_v1* options, int32_t* edgeCount) {
  return EdgeToolEntry(40293, image, points, count, selection, options, edgeCount);
}

extern "C" void GW_EdgeTool(const GW_GRImage_struct* image, GWHandle path,
                            const GW_SubpixelSettings* subpixel,
                            const GW_EdgeParameters* parameters, GWHandle edges, GWHandle points,
                            int32_t* count, GW_Error_struct* error) {
  HostEdgeTool(image, path, subpixel, OVRA_SELECT_ALL_EDGES, parameters, edges, points, count,
               error);
}

extern "C" void GW_EdgeTool_v2(const GW_GRImage_struct* image, GWHandle path,
                               const GW_SubpixelSettings* subpixel, int32_t selection,
                               const GW_EdgeParameters* parameters, GWHandle edges, GWHandle points,
                               int32_t* count, GW_Error_struct* error) {
  HostEdgeTool(image, path, subpixel, selection, parameters, edges, points, count, error);
}

extern "C" PointFloat* ovraSimpleEdge(const GRImage_struct* image, const Point_struct* points,
                                      int32_t count, const SimpleEdgeOptions* options,
                                      int32_t* edgeCount) {
  SetIfGiven(edgeCount, 0);
  return CCallReturning(17, {Read(image), NotNull(points, options)}, [&] {
    return ListForCaller(SimpleEdgeImpl(image, CallerElements(points, count), *options), edgeCount);
  });
}

extern "C" void GW_SimpleEdge(const GW_GRImage_struct* image, GWHandle path,
                              const GW_SimpleEdgeThreshold* threshold, int32_t subpixel,
                              int32_t process, GWHandle edges, int32_t* count,
                              GW_Error_struct* error) {
  GWCall(197, error, {Read(image), NotNull(threshold)}, [&](auto* source) {
    const auto [type, level, hysteresis] = *threshold;
    // The host gives `subpixel` ahead of `process`, while the options hold them the other way
    // round.
    const auto found =
        SimpleEdgeImpl(source, HostPath(path), {type, level, hysteresis, process, subpixel});
    // With no edge found the host's array keeps its old elements, so it is the count that tells
    // there are none.
    if (!found.empty()) CZRGWArray<PointFloat>(edges)->Assign(found);
    SetIfGiven(count, found.size());
  });
}

extern "C" CaliperReport* ovraCaliperTool(const GRImage_struct* image, const Point_struct* points,
                                          int32_t count, const EdgeOptions_v1* edgeOptions,
                                          const CaliperOptions* options, int32_t* pairCount) {
  SetIfGiven(pairCount, 0);
  return CCallReturning(477, {Read(image), NotNull(points, edgeOptions, options)}, [&] {
    ProfileEdgeOptions edge = ProfileEdgeOptions::Of(*edgeOptions);
    // This caliper knows no derivative peak.
    if (uint32_t(edgeOptions->interpolation) > OVRA_LOCATE_CUBIC_SPLINE)
      edge.interpolation = ProfileEdgeOptions::kCubicSpline;
    const auto pairs = CaliperToolImpl(image, CallerElements(points, count), edge, *options);
    // The reports go to the caller without the indices of their edges. Until it is returned, the
    // array belongs to `reports`, and the count is written only after the steps that can throw.
    auto reports = NewResult<CaliperReport>(pairs.size());
    std::ranges::transform(pairs, reports.get(), &CaliperPair::report);
    SetIfGiven(pairCount, pairs.size());
    return reports;
  });
}

extern "C" void GW_CaliperTool(const GW_GRImage_struct* image, GWHandle path,
                               const GW_CaliperSubpixel* subpixel,
                               const GW_EdgeParameters* parameters, const CaliperOptions* options,
                               GWHandle pairs, GWHandle points, int32_t* count,
                               GW_Error_struct* error) {
  GWCall(201, error, {Read(image), NotNull(subpixel, parameters, options)}, [&](auto* source) {
    // A factor other than 0 counts 2 more here.
    const int32_t factor = subpixel->factor ? Saturate<int32_t>(int64_t{subpixel->factor} + 2) : 0;
    // A factor of 3 from the host arrives here as 5, while 0 stays 0. The sum is made in 64 bits,
    // since a factor near the top of the range would overflow 32, and Saturate brings it back to
    // the limit.
    const auto edge = ProfileEdgeOptions::Of(*parameters, {subpixel->interpolation, factor});
    const auto found = CaliperToolImpl(source, HostPath(path), edge, *options);
    const CZRGWArray<GW_CaliperPair> values(pairs);
    const CZRGWArray<PointFloat> places(points);
    values->Resize(found.size());
    places->Resize(2 * found.size());
    for (size_t i = 0; i < found.size(); ++i) {
      // `first` and `second` are the indices of the edges, `pair.first` and `pair.second` their
      // points. Pair i has its points at 2i and 2i + 1, hence the doubled size. A float holds the
      // indices exactly up to 2 to the 24th.
      const auto& [first, second, pair] = found[i];
      (*values)[i] = {float(first),        pair.firstContrast, float(second),
                      pair.secondContrast, pair.distance,      pair.score};
      (*places)[2 * i] = pair.first;
      (*places)[2 * i + 1] = pair.second;
    }
    SetIfGiven(count, found.size());
  });
}

extern "C" int ovraLineGaugeTool(const GRImage_struct* image, Point_struct start, Point_struct end,
                                 uint32_t mode, const EdgeOptions_v1* options,
                                 const LineGaugeTransform* transform, float* length) {
  return LineGaugeEntry(20, image, start, end, mode, options, transform, length);
}

extern "C" int ovraLineGaugeTool2(const GRImage_struct* image, Point_struct start, Point_struct end,
                                  uint32_t mode, const EdgeOptions_v1* options,
                                  const LineGaugeTransform2* transform, float* length) {
  return LineGaugeEntry(40212, image, start, end, mode, options, transform, length);
}

extern "C" void GW_LineGauge(const GW_GRImage_struct* image, const Point_struct* line,
                             const GW_SubpixelSettings* subpixel,
                             const GW_EdgeParameters* parameters, uint32_t mode, GWHandle offsets,
                             const PixelCoordinateSystem* reference,
                             const PixelCoordinateSystem* measurement, GWHandle lengths,
                             GW_Error_struct* error) {
  HostLineGauge(200, image, line, subpixel, parameters, mode, offsets, reference, measurement,
                lengths, error);
}

extern "C" void GW_LineGauge_v2(const GW_GRImage_struct* image, const Point_struct* line,
                                const GW_SubpixelSettings* subpixel,
                                const GW_EdgeParameters* parameters, uint32_t mode,
                                GWHandle offsets, const CoordinateSystem* reference,
                                const CoordinateSystem* measurement, GWHandle lengths,
                                GW_Error_struct* error) {
  HostLineGauge(40180, image, line, subpixel, parameters, mode, offsets, reference, measurement,
                lengths, error);
}

extern "C" int ovraDetectRotation(const GRImage_struct* first, const GRImage_struct* second,
                                  PointFloat firstCentre, PointFloat secondCentre, int32_t radius,
                                  float precision, double* degrees) {
  return CCall(13, {Read(first), Read(second), NotNull(degrees)}, [&] {
    // The fraction is dropped: 1.5 counts as 1, and 0.9 becomes 0, which is refused with
    // kBadCirclePrecision.
    const int32_t step = Saturate<int32_t>(precision);
    *degrees = RotationDetectImpl(first, second, firstCentre, secondCentre, radius, step).degrees;
  });
}

// Either result may be null, as each is written only if given; the C call has one result and
// insists on it. The precision is a whole number already.
extern "C" void GW_RotationDetect(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                                  const PointFloat* firstCentre, const PointFloat* secondCentre,
                                  int32_t radius, int32_t precision, double* degrees,
                                  double* radians, GW_Error_struct* error) {
  GWCall(196, error, {Read(first), Read(second), NotNull(firstCentre, secondCentre)},
         [&](auto* a, auto* b) {
           const auto turn =
               RotationDetectImpl(a, b, *firstCentre, *secondCentre, radius, precision);
           SetIfGiven(degrees, turn.degrees);
           SetIfGiven(radians, turn.radians);
         });
}
