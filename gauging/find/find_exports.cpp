/*
 * Exports the edge searches and the coordinate systems twice, as ovra functions for C and as GW_
 * functions for the host. An edge search turns the caller's options into settings, moves the
 * region from the reference to the measurement system, reverses the direction where a mirrored
 * part needs it, and runs an engine. The C searches return a new report, while the host's write
 * into the caller's arrays and records. The work runs in a lambda passed to CCall, CCallReturning
 * or GWCall with an error number, so the helpers can throw.
 */
#include "gw/find.h"

#include <bit>
#include <type_traits>

#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gauging/find/coordinate_systems.h"
#include "gauging/find/find_edges.h"
#include "gauging/find/find_transform.h"
#include "platform/kernels/numbers.h"
#include "platform/services/regions/roi_shapes.h"

namespace {

constexpr EdgeFitOptions kDefaultFitOptions{
    .maxPixelRadius = 3, .stepSize = 3, .process = OVRA_PROCESS_FIRST};

// A string_view made from a null pointer is undefined, hence the test. The two overloads let
// SettingsOf read the name from either kind of record.
std::string_view GroupOf(const char* name) { return name ? name : ""; }
std::string_view GroupOf(GWHandle name) { return HostString(name); }

// From the C record or the host's.
FindSettings SettingsOf(const auto* options) {
  if (!options) return {};
  // A colour is absent when its flag is 0, whatever its value, so black with the flag set is still
  // a colour. bit_cast needs RGB_struct to be as large as uint32_t, or it does not compile.
  const auto colour = [](uint32_t shown, uint32_t value) {
    return shown ? std::optional(std::bit_cast<RGB_struct>(value)) : std::nullopt;
  };
  // Filled by position, so the order must stay that of the members of FindSettings and
  // FindOverlays: area, lines, edges, result, group.
  return {options->direction,
          options->edgeOptions,
          {colour(options->showSearchArea, options->searchAreaColor),
           colour(options->showSearchLines, options->searchLinesColor),
           colour(options->showEdgesFound, options->searchEdgesColor),
           colour(options->showResult, options->resultColor), GroupOf(options->overlayGroupName)}};
}

// Returns a reference to the caller's record or to the shared default, not a copy. Whoever changes
// the options must copy them first, as FindMovedEdge does by taking them by value.
const StraightEdgeOptions& OrDefault(const StraightEdgeOptions* options) {
  return options ? *options : kDefaultStraightEdgeOptions;
}

// C callers get a whole-number step within the range of int32_t, although the field is a double.
// The host calls skip this function, so GW_FindCircularEdge2 keeps a step of 2.5.
EdgeFitOptions WithWholeStep(const EdgeFitOptions* options) {
  EdgeFitOptions whole = options ? *options : kDefaultFitOptions;
  whole.stepSize = Saturate<int32_t>(whole.stepSize);
  return whole;
}

AutoROI MovedRegion(const ROI_struct* roi, const CoordinateSystem* reference,
                    const CoordinateSystem* measurement) {
  // A missing system counts as a default one; with both missing, the two are equal and no
  // rectangle is converted.
  const CoordinateSystem from = reference ? *reference : CoordinateSystem{};
  const CoordinateSystem to = measurement ? *measurement : CoordinateSystem{};
  // The contours are changed in `own`, a copy, because the caller's region must stay as it is.
  AutoROI own, moved;
  ThrowIfError(CopyROI(roi, own));
  // An upright rectangle stays one in quarter turns, and its search would not turn with the part.
  if (from.angle != to.angle || from.axisOrientation != to.axisOrientation) {
    // From a reference at 0 degrees to a measurement at 30, a rectangle must be able to hold an
    // angle before TransformROIImpl turns it. A change of axis orientation alone also converts it,
    // and FindMovedEdge relies on that when it looks for a rotated rectangle.
    for (ROIContour_struct& contour : WritableContoursOf(own))
      ThrowIfError(MakeRotatedRect(&contour));
  }
  ThrowIfError(TransformROIImpl(own, from, to, moved));
  return moved;
}
AutoROI MovedRegion(const GW_ROI* roi, const CoordinateSystem* reference,
                    const CoordinateSystem* measurement) {
  // The temporary from OrEmpty lives until the call returns, and the result is a region of its
  // own, so the pointer from get() stays valid throughout.
  return MovedRegion(AutoROI::OrEmpty(roi).get(), reference, measurement);
}

// Whether the part lies on its other side.
bool IsMirrored(const CoordinateSystem* reference, const CoordinateSystem* measurement) {
  // A missing system counts as orientation 0. The difference is what matters: two systems that are
  // both 1 are not mirrored.
  const auto orientation = [](const auto* system) { return system ? system->axisOrientation : 0; };
  return orientation(reference) != orientation(measurement);
}

// Over a mirrored part, a search across the x axis runs the other way. A polygon needs no help: its
// directions are those of its corners.
Status FindMovedEdge(GRImage_struct* image, const auto* roi, const CoordinateSystem* reference,
                     const CoordinateSystem* measurement, FindSettings settings,
                     StraightEdgeOptions lineOptions, TypedArray1D<StraightEdge>& found,
                     UsedEdges& used) {
  const AutoROI moved = MovedRegion(roi, reference, measurement);
  if (IsMirrored(reference, measurement)) {
    // Mirroring turns an angle of 15 into -15, whatever the kind of contour.
    lineOptions.orientation = -lineOptions.orientation;
    // Looked up in the moved region, where MovedRegion has turned an upright rectangle into a
    // rotated one. The first contour decides, and an empty region has none.
    const ROIContour_struct* contour = moved.get()->first;
    const bool isRectangle = contour && contour->kind == OVRA_CONTOUR_ROTATED_RECT;
    // Flipping the lowest bit swaps a pair of opposite directions, such as 2 and 3. Directions
    // below OVRA_TOP_TO_BOTTOM run along the x axis, and the mirroring leaves them alone.
    if (isRectangle && settings.direction >= OVRA_TOP_TO_BOTTOM) settings.direction ^= 1;
  }
  return FindEdgeImpl(image, moved, settings, lineOptions, found, used);
}

// `name` defaults to __builtin_FUNCTION(), which is evaluated where the call is written and so
// gives the name of the exported function. A wrapper between the two would put its own name there.
FindEdgeReport* FindEdge(uint32_t id, bool needsBitDepth, GRImage_struct* image,
                         const ROI_struct* roi, const CoordinateSystem* reference,
                         const CoordinateSystem* measurement, const FindEdgeOptions* options,
                         const StraightEdgeOptions* lineOptions,
                         const char* name = __builtin_FUNCTION()) {
  const auto find = [&] {
    if (needsBitDepth) ThrowIfError(RequireBitDepth(image));
    TypedArray1D<StraightEdge> found;
    UsedEdges used;
    ThrowIfError(FindMovedEdge(image, roi, reference, measurement, SettingsOf(options),
                               OrDefault(lineOptions), found, used));
    auto report = NewResult<FindEdgeReport, &FindEdgeReport::straightEdges>();
    // The count is set by the same call that builds the array. After release() the array belongs
    // to the report and no longer to a local owner.
    report->straightEdges =
        MoveStraightEdgesToCaller(found, used, report->numStraightEdges).release();
    return report;
  };
  return CCallReturning(id, {Write(image), NotNull(roi)}, find, name);
}

void HostFindEdge(bool needsBitDepth, GW_GRImage_struct* image, const GW_ROI* roi,
                  const CoordinateSystem* reference, const CoordinateSystem* measurement,
                  const GW_FindEdgeOptions* options, const StraightEdgeOptions* lineOptions,
                  GWHandle straightEdges, GW_Error_struct* error,
                  const char* name = __builtin_FUNCTION()) {
  const auto find = [&](GRImage_struct* target) {
    if (needsBitDepth) ThrowIfError(RequireBitDepth(target));
    const CZRGWArray<StraightEdge> found(straightEdges);
    // The caller's array is emptied before the region is moved, because FindEdgeImpl would empty
    // it too late for a failure in MovedRegion. A wrong bit depth fails earlier and leaves the
    // array as it was.
    found->Reset();
    UsedEdges used;
    return FindMovedEdge(target, roi, reference, measurement, SettingsOf(options),
                         OrDefault(lineOptions), *found, used);
  };
  GWCall(40399, error, {Write(image)}, find, name);
}

// Over a mirrored part arcs run the other way, but spokes do not.
template <class Result>
FindSettings MovedSettings(FindSettings settings, const CoordinateSystem* reference,
                           const CoordinateSystem* measurement) {
  // The type of the result picks the rule at compile time. Spokes run inwards or outwards, which a
  // mirror image keeps, while clockwise and anticlockwise change places, so 0 becomes 1 and 1
  // becomes 0.
  const bool alongArcs = std::is_same_v<Result, ConcentricEdgeResult>;
  if (alongArcs && IsMirrored(reference, measurement)) settings.direction ^= 1;
  return settings;
}

// kEngine is a template argument, so a call names its engine at compile time, and the type of
// report->result tells MovedSettings whether the search runs along arcs.
template <class Report, auto kEngine>
Report* FindShape(uint32_t id, GRImage_struct* image, const ROI_struct* roi,
                  const CoordinateSystem* reference, const CoordinateSystem* measurement,
                  const FindEdgeOptions* options, const EdgeFitOptions* fitOptions,
                  const char* name = __builtin_FUNCTION()) {
  const auto find = [&] {
    auto report = NewResult<Report>();
    const auto settings =
        MovedSettings<decltype(report->result)>(SettingsOf(options), reference, measurement);
    // The moved region is a temporary that lives until kEngine returns, so the engine must not
    // keep the pointer.
    ThrowIfError(kEngine(image, MovedRegion(roi, reference, measurement), settings,
                         WithWholeStep(fitOptions), report->pointCount, report->result));
    return report;
  };
  return CCallReturning(id, {Write(image), NotNull(roi)}, find, name);
}

// The host's counterpart of FindShape takes the step as given, without WithWholeStep, and writes
// straight to the caller's count and result. The engine sets the count to 0 first, but a failure
// in MovedRegion comes before that and leaves it unchanged.
template <auto kEngine, class Result>
void HostFindShape(uint32_t id, GW_GRImage_struct* image, const GW_ROI* roi,
                   const CoordinateSystem* reference, const CoordinateSystem* measurement,
                   const GW_FindEdgeOptions* options, const EdgeFitOptions& fitOptions,
                   uint32_t* pointCount, Result* result, GW_Error_struct* error,
                   const char* name = __builtin_FUNCTION()) {
  const auto find = [&](GRImage_struct* target) {
    const auto settings = MovedSettings<Result>(SettingsOf(options), reference, measurement);
    return kEngine(target, MovedRegion(roi, reference, measurement), settings, fitOptions,
                   *pointCount, *result);
  };
  GWCall(id, error, {Write(image), NotNull(pointCount, result)}, find, name);
}

TransformSearch TransformSearchOf(const auto* options, const StraightEdgeOptions* primary,
                                  const StraightEdgeOptions* secondary) {
  // The test comes before taking the address of `primary`, as null options have no members. Each
  // part falls back by itself, so options without line options still count.
  return {SettingsOf(options ? &options->primary : nullptr),
          options ? options->secondaryEdgeOptions : kDefaultEdgeOptions, OrDefault(primary),
          OrDefault(secondary)};
}

void FindTransform(GRImage_struct* image, const ROI_struct* primaryRoi,
                   const ROI_struct* secondaryRoi, const TransformSearch& search, uint32_t update,
                   CoordinateSystem* reference, CoordinateSystem* measurement, AxisReport* axes) {
  AxisSegment primary{}, secondary{};
  // A nonzero `update` withholds the reference system, so the one from an earlier call survives
  // while the measurement system follows the part.
  ThrowIfError(
      FindCoordSysRectsImpl(image, primaryRoi, secondaryRoi, search,
                            {update ? nullptr : reference, *measurement, primary, secondary}));
  // Reached after success, so a failure leaves `axes` as it was. It holds three points: the
  // primary start serves as the common corner and the secondary start is dropped.
  SetIfGiven(axes, AxisReport{primary.start, primary.end, secondary.end});
}

std::span<const Point_struct> ReferencePoints(const Point_struct* points, uint32_t mode) {
  // Checked before the span is built, since the mode decides how many points are read: two for
  // OVRA_FROM_TWO_POINTS, three for the modes below it. The caller's array must hold that many,
  // which a bare pointer cannot show.
  ThrowUnless(mode <= OVRA_FROM_TWO_POINTS, kBadCoordinateSystemMode);
  return {points, mode == OVRA_FROM_TWO_POINTS ? 2u : 3u};
}

void BuildSystem(std::span<const Point_struct> points, uint32_t axisOrientation,
                 CoordinateSystem* system) {
  // The C call does not list `system` among its own checks. A bad mode is reported first, as
  // ReferencePoints runs while the arguments are made.
  ThrowUnless(system, kNullPointer);
  // Locals take the output, so `system` is written when all has succeeded and not before.
  Point_struct origin;
  float degrees;
  ThrowIfError(BuildCoordinateSystemImpl(points, &origin, nullptr, &degrees));
  *system = {{float(origin.x), float(origin.y)}, degrees, axisOrientation};
}

}  // namespace

// Leaves the bit depth unchecked, which is the difference from ovraFindEdge3 besides the error
// number.
extern "C" FindEdgeReport* ovraFindEdge2(GRImage_struct* image, const ROI_struct* roi,
                                         const CoordinateSystem* reference,
                                         const CoordinateSystem* measurement,
                                         const FindEdgeOptions* options,
                                         const StraightEdgeOptions* lineOptions) {
  return FindEdge(40403, /*needsBitDepth=*/false, image, roi, reference, measurement, options,
                  lineOptions);
}

extern "C" FindEdgeReport* ovraFindEdge3(GRImage_struct* image, const ROI_struct* roi,
                                         const CoordinateSystem* reference,
                                         const CoordinateSystem* measurement,
                                         const FindEdgeOptions* options,
                                         const StraightEdgeOptions* lineOptions) {
  return FindEdge(666, /*needsBitDepth=*/true, image, roi, reference, measurement, options,
                  lineOptions);
}

extern "C" void GW_FindEdge(GW_GRImage_struct* image, const GW_ROI* roi,
                            const CoordinateSystem* reference, const CoordinateSystem* measurement,
                            const GW_FindEdgeOptions* options,
                            const StraightEdgeOptions* lineOptions, GWHandle straightEdges,
                            GW_Error_struct* error) {
  HostFindEdge(/*needsBitDepth=*/false, image, roi, reference, measurement, options, lineOptions,
               straightEdges, error);
}

// The check of the bit depth is the one difference from GW_FindEdge, which shares its error
// number.
extern "C" void GW_FindEdge2(GW_GRImage_struct* image, const GW_ROI* roi,
                             const CoordinateSystem* reference, const CoordinateSystem* measurement,
                             const GW_FindEdgeOptions* options,
                             const StraightEdgeOptions* lineOptions, GWHandle straightEdges,
                             GW_Error_struct* error) {
  HostFindEdge(/*needsBitDepth=*/true, image, roi, reference, measurement, options, lineOptions,
               straightEdges, error);
}

extern "C" CircularEdgeReport* ovraFindCircularEdge2(GRImage_struct* image, const ROI_struct* roi,
                                                     const CoordinateSystem* reference,
                                                     const CoordinateSystem* measurement,
                                                     const FindEdgeOptions* options,
                                                     const EdgeFitOptions* fitOptions) {
  return FindShape<CircularEdgeReport, FindCircularEdgeImpl>(40470, image, roi, reference,
                                                             measurement, options, fitOptions);
}

extern "C" void GW_FindCircularEdge(GW_GRImage_struct* image, const GW_ROI* roi,
                                    const CoordinateSystem* reference,
                                    const CoordinateSystem* measurement,
                                    const GW_FindEdgeOptions* options, uint32_t maxPixelRadius,
                                    uint32_t* pointCount, int32_t step, uint32_t process,
                                    CircularEdgeResult* result, GW_Error_struct* error) {
  HostFindShape<FindCircularEdgeImpl>(40445, image, roi, reference, measurement, options,
                                      {maxPixelRadius, double(step), process}, pointCount, result,
                                      error);
}

extern "C" void GW_FindCircularEdge2(GW_GRImage_struct* image, const GW_ROI* roi,
                                     const CoordinateSystem* reference,
                                     const CoordinateSystem* measurement,
                                     const GW_FindEdgeOptions* options, uint32_t maxPixelRadius,
                                     uint32_t* pointCount, double step, uint32_t process,
                                     CircularEdgeResult* result, GW_Error_struct* error) {
  // Without an image the failure goes by the number of GW_FindCircularEdge.
  const uint32_t id = image && IsImage(image->image) ? 624 : 40445;
  // The step passes through unrounded, so 2.5 reaches the engine as 2.5.
  HostFindShape<FindCircularEdgeImpl>(id, image, roi, reference, measurement, options,
                                      {maxPixelRadius, step, process}, pointCount, result, error);
}

extern "C" ConcentricEdgeReport* ovraFindConcentricEdge2(GRImage_struct* image,
                                                         const ROI_struct* roi,
                                                         const CoordinateSystem* reference,
                                                         const CoordinateSystem* measurement,
                                                         const FindEdgeOptions* options,
                                                         const EdgeFitOptions* fitOptions) {
  return FindShape<ConcentricEdgeReport, FindConcentricEdgeImpl>(40477, image, roi, reference,
                                                                 measurement, options, fitOptions);
}

extern "C" void GW_FindConcentricEdge(GW_GRImage_struct* image, const GW_ROI* roi,
                                      const CoordinateSystem* reference,
                                      const CoordinateSystem* measurement,
                                      const GW_FindEdgeOptions* options, uint32_t maxPixelRadius,
                                      uint32_t* pointCount, uint32_t step, uint32_t process,
                                      ConcentricEdgeResult* result, GW_Error_struct* error) {
  // The step arrives unsigned but is read as signed before it widens: 0xFFFFFFFF becomes -1.0 and
  // not 4294967295.0.
  HostFindShape<FindConcentricEdgeImpl>(40464, image, roi, reference, measurement, options,
                                        {maxPixelRadius, double(int32_t(step)), process},
                                        pointCount, result, error);
}

extern "C" int ovraFindTransformRect2(GRImage_struct* image, const ROI_struct* roi, uint32_t update,
                                      CoordinateSystem* reference, CoordinateSystem* measurement,
                                      const FindEdgeOptions* options,
                                      const StraightEdgeOptions* lineOptions, AxisReport* axes) {
  return CCall(40404, {Write(image), NotNull(roi, reference, measurement)}, [&] {
    // One region gives both axes, so the same edge and line options serve for the primary and the
    // secondary search.
    const FindSettings settings = SettingsOf(options);
    FindTransform(image, roi, nullptr,
                  {settings, settings.edgeOptions, OrDefault(lineOptions), OrDefault(lineOptions)},
                  update, reference, measurement, axes);
  });
}

extern "C" int ovraFindTransformRects2(GRImage_struct* image, const ROI_struct* primaryRoi,
                                       const ROI_struct* secondaryRoi, uint32_t update,
                                       CoordinateSystem* reference, CoordinateSystem* measurement,
                                       const FindTransformRectOptions* options,
                                       const StraightEdgeOptions* primaryOptions,
                                       const StraightEdgeOptions* secondaryOptions,
                                       AxisReport* axes) {
  return CCall(40405, {Write(image), NotNull(primaryRoi, secondaryRoi, reference, measurement)},
               [&] {
                 FindTransform(image, primaryRoi, secondaryRoi,
                               TransformSearchOf(options, primaryOptions, secondaryOptions), update,
                               reference, measurement, axes);
               });
}

extern "C" void GW_FindCoordSysRect(GW_GRImage_struct* image, const GW_ROI* roi, uint32_t update,
                                    CoordinateSystem* reference, CoordinateSystem* measurement,
                                    const GW_FindTransformRectOptions* options,
                                    const StraightEdgeOptions* lineOptions,
                                    AxisSegment* primaryAxis, AxisSegment* secondaryAxis,
                                    GW_Error_struct* error) {
  // The axis segments go straight to the caller, with both ends of each, so they are required
  // here, while `axes` in the C calls may be null.
  GWCall(40400, error, {Write(image), NotNull(reference, measurement, primaryAxis, secondaryAxis)},
         [&](auto* target) {
           // There is no second region, but the secondary edge options still come from `options`,
           // unlike in ovraFindTransformRect2, which repeats the primary ones.
           return FindCoordSysRectsImpl(
               target, AutoROI::OrEmpty(roi), nullptr,
               TransformSearchOf(options, lineOptions, lineOptions),
               {update ? nullptr : reference, *measurement, *primaryAxis, *secondaryAxis});
         });
}

extern "C" void GW_FindCoordSys2Rects(GW_GRImage_struct* image, const GW_ROI* primaryRoi,
                                      const GW_ROI* secondaryRoi, uint32_t update,
                                      CoordinateSystem* reference, CoordinateSystem* measurement,
                                      const GW_FindTransformRectOptions* options,
                                      const StraightEdgeOptions* primaryOptions,
                                      const StraightEdgeOptions* secondaryOptions,
                                      AxisSegment* primaryAxis, AxisSegment* secondaryAxis,
                                      GW_Error_struct* error) {
  GWCall(40401, error, {Write(image), NotNull(reference, measurement, primaryAxis, secondaryAxis)},
         [&](auto* target) {
           // Null regions go through OrEmpty instead of failing a null check, unlike in
           // ovraFindTransformRects2. Both temporaries live until the call returns.
           return FindCoordSysRectsImpl(
               target, AutoROI::OrEmpty(primaryRoi), AutoROI::OrEmpty(secondaryRoi),
               TransformSearchOf(options, primaryOptions, secondaryOptions),
               {update ? nullptr : reference, *measurement, *primaryAxis, *secondaryAxis});
         });
}

extern "C" int ovraBuildCoordinateSystem(const Point_struct* points, uint32_t mode,
                                         uint32_t axisOrientation, CoordinateSystem* system) {
  return CCall(40197, {NotNull(points), Require(axisOrientation <= 1, kBadAxisDirection)},
               [&] { BuildSystem(ReferencePoints(points, mode), axisOrientation, system); });
}

extern "C" int ovraCoordinateReference(const Point_struct* points, uint32_t mode,
                                       Point_struct* origin, float* angle) {
  return CCall(428, {NotNull(points)}, [&] {
    return BuildCoordinateSystemImpl(ReferencePoints(points, mode), origin, nullptr, angle);
  });
}

extern "C" void GW_BuildCoordSysFromPoints(GWHandle points, uint32_t axisOrientation,
                                           CoordinateSystem* system, GW_Error_struct* error) {
  // The host array knows its length, so the number of points takes the place of a mode. `system`
  // is checked in BuildSystem, hence the empty list.
  GWCall(56, error, {},
         [&] { BuildSystem(HostElements<const Point_struct>(points), axisOrientation, system); });
}
