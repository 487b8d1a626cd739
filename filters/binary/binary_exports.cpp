/*
 * Exports the filters for binary images in two forms: ovra functions, which take images directly
 * and return their result, and GW_ functions, which take wrapped images and report through an
 * error record. Both forms hand an id, a list of access and argument steps and a body to CCall,
 * CCallReturning or GWCall, and the body calls the Impl function that does the work. Paired
 * exports share that Impl, so they differ only in how arguments are checked and converted. The
 * ovra functions take the destination first, the Impl functions the source. Each export passes an
 * id of its own.
 */
#include "filters/binary/circles.h"
#include "filters/binary/convex_fill.h"
#include "filters/binary/danielsson.h"
#include "filters/binary/particle_selection.h"
#include "filters/binary/segmentation.h"
#include "filters/binary/skeleton.h"
#include "filters/binary/watershed.h"
#include "filters/morphology/simple_distance.h"
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/binary.h"

namespace {

// Some flags count only with their low 16 bits.
bool ShortFlag(int flag) { return uint16_t(flag) != 0; }

// Stands in for an element in the GW_ calls that let their caller choose only between a hexagonal
// and a square neighbourhood.
StructuringElement Ones3x3(int hexagonal) { return StructuringElement::Box(3, 3, hexagonal); }

// Shared by both watershed exports. The caller may pass null for zoneCount; the count then goes to
// a local variable that is dropped.
Status Watershed(const GRImage_struct* source, GRImage_struct* destination, int connectivity8,
                 int32_t* zoneCount) {
  int32_t unwanted;
  // Both arms of the conditional are variables of the same type, so it yields the variable itself
  // and not a copy, and the count can be written through it.
  return WatershedTransformImpl(source, destination, ShortFlag(connectivity8),
                                zoneCount ? *zoneCount : unwanted);
}

// Common body of the two ovra circle searches. The default for name is evaluated where the call
// stands, so it holds the name of the export and not of this helper; a further layer between them
// would change that.
DetectedCircle_struct* CirclesForCaller(uint32_t id, GRImage_struct* destination,
                                        const GRImage_struct* source, float minimumRadius,
                                        float maximumRadius, int32_t* count, bool keepsRejected,
                                        const char* name = __builtin_FUNCTION()) {
  // Cleared before anything can fail, so a caller who reads the count after a failed call finds 0.
  SetIfGiven(count, 0);
  const auto find = [&] {
    TypedArray1D<DetectedCircle_struct> circles;
    // A bad status is thrown here, so a list is detached only after a complete search. The
    // detached list then belongs to the caller, who releases it with ovraDispose.
    ThrowIfError(
        FindCirclesImpl(source, destination, minimumRadius, maximumRadius, circles, keepsRejected));
    return circles.DetachToCaller(count);
  };
  return CCallReturning(id, {Write(destination), Read(source)}, find, name);
}

}  // namespace

// The flag goes on with all its bits, unlike in ovraRejectBorder: 0x10000 is not zero here, but
// counts as 0 there because its low 16 bits are 0.
extern "C" int ovraFillHoles(GRImage_struct* destination, const GRImage_struct* source,
                             int connectivity8) {
  return CCall(377, {Read(source), Write(destination)},
               [&] { return FillHolesImpl(source, destination, connectivity8); });
}

extern "C" void GW_FillHole(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                            int connectivity8, GW_Error_struct* error) {
  GWCall(164, error, {Read(source), WriteOrInPlace(destination)},
         [&](auto* from, auto* to) { return FillHolesImpl(from, to, connectivity8); });
}

extern "C" int ovraRejectBorder(GRImage_struct* destination, GRImage_struct* source,
                                int connectivity8) {
  // The source is claimed for writing too, in line with its parameter, which is not const. The
  // size filter and the separation do the same.
  return CCall(381, {Write(source), Write(destination)},
               [&] { return RejectBorderImpl(source, destination, ShortFlag(connectivity8)); });
}

extern "C" void GW_RejectBorder(GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                int connectivity8, GW_Error_struct* error) {
  GWCall(165, error, {Write(source), WriteOrInPlace(destination)}, [&](auto* from, auto* to) {
    return RejectBorderImpl(from, to, ShortFlag(connectivity8));
  });
}

extern "C" int ovraSizeFilter(GRImage_struct* destination, GRImage_struct* source,
                              int connectivity8, int erosions, int sizeToKeep,
                              const StructuringElement_struct* element) {
  // The cast turns negative values into large ones, so one comparison covers both ends of the
  // range: -1 becomes 4294967295 and is refused.
  const Step known = Require(uint32_t(sizeToKeep) <= OVRA_KEEP_SMALL, kBadSizeToKeep);
  // The element is examined as a step, and bound only within the body that uses it.
  return CCall(386, {Write(source), Write(destination), known, Usable(element)}, [&] {
    return SizeFilterImpl(source, destination, BindCallerStructuringElement(element), erosions,
                          sizeToKeep, ShortFlag(connectivity8));
  });
}

extern "C" void GW_RemoveParticle(GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                  int connectivity8, int hexagonal, int erosions, int sizeToKeep,
                                  GW_Error_struct* error) {
  // No element comes from the caller, so the erosions use the full 3 by 3 box. The value of
  // sizeToKeep goes to SizeFilterImpl as given.
  GWCall(163, error, {Write(source), WriteOrInPlace(destination)}, [&](auto* from, auto* to) {
    return SizeFilterImpl(from, to, Ones3x3(hexagonal), erosions, sizeToKeep,
                          ShortFlag(connectivity8));
  });
}

extern "C" int ovraSkeleton(GRImage_struct* destination, const GRImage_struct* source, int method) {
  // The methods are numbered from 0, with OVRA_SKELETON_OF_BACKGROUND as the last; as an unsigned
  // number a negative method lies beyond it and gets the same error.
  const Step known =
      Require(uint32_t(method) <= OVRA_SKELETON_OF_BACKGROUND, kUnknownSkeletonMethod);
  return CCall(388, {Read(source), Write(destination), known},
               [&] { return SkeletonImpl(source, destination, method); });
}

extern "C" void GW_Skeleton(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                            int method, GW_Error_struct* error) {
  GWCall(169, error, {Read(source), WriteOrInPlace(destination)},
         [&](auto* from, auto* to) { return SkeletonImpl(from, to, method); });
}

extern "C" int ovraDanielssonDistance(GRImage_struct* destination, const GRImage_struct* source) {
  return CCall(376, {Read(source), Write(destination)},
               [&] { return DanielssonImpl(source, destination); });
}

extern "C" void GW_Danielsson(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                              GW_Error_struct* error) {
  // The body works on the two image pointers that GWCall hands it, because the Impl functions do
  // not take the wrappers.
  GWCall(162, error, {Read(source), WriteOrInPlace(destination)},
         [](auto* from, auto* to) { return DanielssonImpl(from, to); });
}

extern "C" int ovraSimpleDistance(GRImage_struct* destination, const GRImage_struct* source,
                                  const StructuringElement_struct* element) {
  return CCall(385, {Read(source), Write(destination), Usable(element)}, [&] {
    return SimpleDistanceImpl(source, destination, BindCallerStructuringElement(element));
  });
}

extern "C" void GW_Distance(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                            int hexagonal, GW_Error_struct* error) {
  // Where ovraSimpleDistance takes any usable element, this call measures with the 3 by 3 box
  // alone.
  GWCall(159, error, {Read(source), WriteOrInPlace(destination)},
         [&](auto* from, auto* to) { return SimpleDistanceImpl(from, to, Ones3x3(hexagonal)); });
}

extern "C" int ovraConvex(GRImage_struct* destination, const GRImage_struct* source) {
  return CCall(375, {Read(source), Write(destination)},
               [&] { return ConvexImpl(source, destination); });
}

extern "C" int ovraSegmentation(GRImage_struct* destination, const GRImage_struct* source) {
  return CCall(382, {Read(source), Write(destination)},
               [&] { return SegmentationImpl(source, destination); });
}

extern "C" void GW_Segmentation(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                GW_Error_struct* error) {
  GWCall(168, error, {Read(source), WriteOrInPlace(destination)},
         [](auto* from, auto* to) { return SegmentationImpl(from, to); });
}

extern "C" int ovraSeparation(GRImage_struct* destination, GRImage_struct* source, int erosions,
                              const StructuringElement_struct* element) {
  // The count of erosions is passed on unchanged; only the element has a step of its own.
  return CCall(383, {Write(source), Write(destination), Usable(element)}, [&] {
    return SeparationImpl(source, destination, erosions, BindCallerStructuringElement(element));
  });
}

extern "C" void GW_Separation(GW_GRImage_struct* source, GW_GRImage_struct* destination,
                              int erosions, int hexagonal, GWHandle element,
                              GW_Error_struct* error) {
  // Unlike the other GW_ filters here this one accepts an element, as a handle. The handle and the
  // hexagonal flag are bound together, inside the body.
  GWCall(170, error, {Write(source), WriteOrInPlace(destination)}, [&](auto* from, auto* to) {
    return SeparationImpl(from, to, erosions, BindHostStructuringElement(element, hexagonal));
  });
}

extern "C" int ovraWatershedTransform(GRImage_struct* destination, const GRImage_struct* source,
                                      int connectivity8, int32_t* zoneCount) {
  // The flag is cut to 16 bits in Watershed, so both exports read it alike.
  return CCall(40353, {Read(source), Write(destination)},
               [&] { return Watershed(source, destination, connectivity8, zoneCount); });
}

extern "C" void GW_WatershedTransform(const GW_GRImage_struct* source,
                                      GW_GRImage_struct* destination, int connectivity8,
                                      int32_t* zoneCount, GW_Error_struct* error) {
  GWCall(605, error, {Read(source), WriteOrInPlace(destination)},
         [&](auto* from, auto* to) { return Watershed(from, to, connectivity8, zoneCount); });
}

// Circles whose radius is outside the limits are left out of the list and the count.
extern "C" DetectedCircle_struct* ovraFindCircles(GRImage_struct* destination,
                                                  const GRImage_struct* source, float minimumRadius,
                                                  float maximumRadius, int32_t* count) {
  return CirclesForCaller(40281, destination, source, minimumRadius, maximumRadius, count,
                          /*keepsRejected=*/false);
}

// Circles outside the limits stay in the list, marked by a negative radius, so the count covers
// them as well. A caller has to look at the sign before using a radius.
extern "C" DetectedCircle_struct* ovraCircles(GRImage_struct* destination,
                                              const GRImage_struct* source, float minimumRadius,
                                              float maximumRadius, int32_t* count) {
  return CirclesForCaller(464, destination, source, minimumRadius, maximumRadius, count,
                          /*keepsRejected=*/true);
}

extern "C" void GW_FindCircles(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                               float minimumRadius, float maximumRadius, int32_t* count,
                               GWHandle circles, GW_Error_struct* error) {
  // The results go into the array behind the caller's handle, so nothing is detached or left to
  // release. The count is 0 until the search has succeeded, since a bad status is thrown before
  // the second SetIfGiven.
  GWCall(40182, error, {Read(source), WriteOrInPlace(destination)}, [&](auto* from, auto* to) {
    SetIfGiven(count, 0);
    const CZRGWArray<DetectedCircle_struct> found(circles);
    ThrowIfError(
        FindCirclesImpl(from, to, minimumRadius, maximumRadius, *found, /*keepsRejected=*/false));
    SetIfGiven(count, found->size());
  });
}
