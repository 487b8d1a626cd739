/*
 * Exports morphology and reconstruction twice over: as C functions that return an int through
 * CCall, and as functions for the host that report through a GW_Error_struct and GWCall. The plain
 * operations funnel into MorphForCaller or MorphForHost, which take the engine, MorphologyImpl or
 * GrayMorphologyImpl, as a parameter. The reconstructions call their engines from a lambda of
 * their own. Both families declare how the images are used, and turn elements, points and regions
 * into the engines' types inside the lambda.
 */
#include "filters/morphology/morphology.h"
#include "filters/morphology/reconstruction.h"
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/morphology.h"
#include "platform/services/regions/roi.h"

namespace {

using Engine = decltype(MorphologyImpl);

// The default argument for name is evaluated where this function is called, so it holds the
// exported function's name, not this one's. Another wrapper in between would put its own name
// there.
int MorphForCaller(uint32_t id, Engine engine, GRImage_struct* destination, GRImage_struct* source,
                   int operation, const StructuringElement_struct* element, int count,
                   const char* name = __builtin_FUNCTION()) {
  // The cast makes -1 into 4294967295, so one comparison refuses both negative and too large
  // operations. The engine by itself would limit them to the range instead.
  const Step known = Require(uint32_t(operation) <= MorphThinning, kBadMorphologyOperation);
  const auto morph = [&] {
    return engine(source, destination, BindCallerStructuringElement(element), operation, count);
  };
  return CCall(id, {Write(source), Write(destination), known, Usable(element)}, morph, name);
}

// The operation is not checked here, so a number out of range reaches the engine and is limited
// there, unlike in MorphForCaller. The source comes before the destination, as in the engine but
// not as in the C functions.
void MorphForHost(uint32_t id, Engine engine, GW_GRImage_struct* source,
                  GW_GRImage_struct* destination, GWHandle element, int hexagonal, int operation,
                  int count, GW_Error_struct* error, const char* name = __builtin_FUNCTION()) {
  const auto morph = [&](auto* from, auto* to) {
    return engine(from, to, BindHostStructuringElement(element, hexagonal), operation, count);
  };
  GWCall(id, error, {Write(source), WriteOrInPlace(destination)}, morph, name);
}

// A null region gives a default AutoROI; the engine works on the whole image when a region has no
// contours.
AutoROI RegionOrNone(const GW_ROI* roi) { return roi ? AutoROI(roi) : AutoROI(); }

}  // namespace

extern "C" int ovraMorphology(GRImage_struct* destination, GRImage_struct* source, int operation,
                              const StructuringElement_struct* element) {
  return MorphForCaller(380, MorphologyImpl, destination, source, operation, element, /*count=*/1);
}

extern "C" int ovraGrayMorphology(GRImage_struct* destination, GRImage_struct* source,
                                  int operation, const StructuringElement_struct* element) {
  return MorphForCaller(379, GrayMorphologyImpl, destination, source, operation, element,
                        /*count=*/1);
}

// Shares its number with ovraGrayMorphology, so the function name passed along tells the two
// apart. The count acts on dilation and erosion alone.
extern "C" int ovraGrayMorphology2(GRImage_struct* destination, GRImage_struct* source,
                                   int operation, const StructuringElement_struct* element,
                                   int count) {
  return MorphForCaller(379, GrayMorphologyImpl, destination, source, operation, element, count);
}

extern "C" void GW_Morphology(GW_GRImage_struct* source, GW_GRImage_struct* destination,
                              GWHandle element, int hexagonal, int operation,
                              GW_Error_struct* error) {
  MorphForHost(160, MorphologyImpl, source, destination, element, hexagonal, operation, /*count=*/1,
               error);
}

// Passes its count on where GW_Morphology fixes it at 1; a count below 1 makes a dilation or
// erosion copy the source.
extern "C" void GW_Morphology_v2(GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                 GWHandle element, int hexagonal, int operation, int count,
                                 GW_Error_struct* error) {
  MorphForHost(160, MorphologyImpl, source, destination, element, hexagonal, operation, count,
               error);
}

extern "C" void GW_GrayMorphology(GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                  GWHandle element, int hexagonal, int operation,
                                  GW_Error_struct* error) {
  MorphForHost(161, GrayMorphologyImpl, source, destination, element, hexagonal, operation,
               /*count=*/1, error);
}

extern "C" void GW_GrayMorphology_v2(GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                     GWHandle element, int hexagonal, int operation, int count,
                                     GW_Error_struct* error) {
  MorphForHost(161, GrayMorphologyImpl, source, destination, element, hexagonal, operation, count,
               error);
}

extern "C" int ovraMorphologyReconstruct(GRImage_struct* destination, const GRImage_struct* source,
                                         const GRImage_struct* marker, const PointFloat* points,
                                         int pointCount, uint32_t operation, uint32_t connectivity,
                                         const ROI_struct* roi) {
  // The marker may be null, in which case the points must supply the seeds; the engine refuses
  // both together and neither.
  return CCall(40481, {Read(source), Write(destination), ReadIfGiven(marker)}, [&] {
    // The engine takes connectivity before operation, the reverse of this function's parameters.
    // Both are uint32_t, so the compiler would not notice a swap.
    return MorphologyReconstructImpl(source, destination, marker,
                                     CallerElements(points, pointCount), roi, connectivity,
                                     operation);
  });
}

extern "C" int ovraGrayMorphologyReconstruct(GRImage_struct* destination,
                                             const GRImage_struct* source,
                                             const GRImage_struct* marker, const PointFloat* points,
                                             int pointCount, uint32_t operation,
                                             const StructuringElement_struct* element,
                                             const ROI_struct* roi) {
  return CCall(40482, {Read(source), Write(destination), ReadIfGiven(marker), Usable(element)},
               [&] {
                 return GrayMorphologyReconstructImpl(source, destination, marker,
                                                      CallerElements(points, pointCount), roi,
                                                      TableOf(element), operation);
               });
}

extern "C" void GW_MorphologyReconstruct(const GW_GRImage_struct* source,
                                         GW_GRImage_struct* destination,
                                         const GW_GRImage_struct* marker, GWHandle points,
                                         const GW_ROI* roi, uint32_t connectivity,
                                         uint32_t operation, GW_Error_struct* error) {
  GWCall(40466, error, {Read(source), WriteOrInPlace(destination), ReadIfGiven(marker)},
         [&](auto* from, auto* to, auto* seeds) {
           return MorphologyReconstructImpl(from, to, seeds, HostElements<const PointFloat>(points),
                                            RegionOrNone(roi), connectivity, operation);
         });
}

extern "C" void GW_GrayMorphologyReconstruct(const GW_GRImage_struct* source,
                                             GW_GRImage_struct* destination,
                                             const GW_GRImage_struct* marker, GWHandle points,
                                             const GW_ROI* roi, GWHandle element,
                                             uint32_t operation, GW_Error_struct* error) {
  GWCall(40467, error, {Read(source), WriteOrInPlace(destination), ReadIfGiven(marker)},
         [&](auto* from, auto* to, auto* seeds) {
           // The AutoROI and the array holder are temporaries that live until this full expression
           // ends, so the region and the plane taken from them hold throughout the call. Keeping
           // the plane in a variable first could leave it without its array.
           return GrayMorphologyReconstructImpl(
               from, to, seeds, HostElements<const PointFloat>(points), RegionOrNone(roi),
               CZRGWArray2D<int32_t>(element)->plane(), operation);
         });
}
