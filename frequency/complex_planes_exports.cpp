/*
 * Two families of C entry points pass their work to the engine functions that move planes between
 * complex images, other images and arrays. The ovra calls check the plane code before the engine
 * runs, while the GW calls leave that to the engine. An ovra call that replaces a plane first
 * duplicates the source into the destination and then overwrites one part, so the other part comes
 * from the source. Its GW counterpart changes the given image itself.
 */
#include <optional>

#include "frame/calls/export.h"
#include "frame/calls/rectangle_arguments.h"
#include "frame/objects/host_array.h"
#include "frame/objects/image_holder.h"
#include "frequency/complex_planes.h"
#include "gw/frequency.h"
#include "platform/services/attachments/attachments.h"

namespace {

// The codes are unsigned and phase is the highest, so one comparison covers the range: 3 passes
// and 4 is refused.
Step Extractable(uint32_t plane) {
  return Require(plane <= OVRA_COMPLEX_PHASE, kBadComplexPlaneToExtract);
}

// Magnitude and phase lie above the imaginary code, so code 2 can be extracted but is refused
// here.
Step Replaceable(uint32_t plane) {
  return Require(plane <= OVRA_COMPLEX_IMAGINARY, kBadComplexPlaneToReplace);
}

}  // namespace

extern "C" int ovraExtractComplexPlane(GRImage_struct* destination, const GRImage_struct* source,
                                       uint32_t plane) {
  return CCall(423, {Read(source), Write(destination), Extractable(plane)},
               [&] { return ExtractComplexPlaneImpl(source, destination, plane); });
}

extern "C" int ovraReplaceComplexPlane(GRImage_struct* destination, const GRImage_struct* source,
                                       const GRImage_struct* newValues, uint32_t plane) {
  return CCall(417, {Read(source), Read(newValues), Write(destination), Replaceable(plane)}, [&] {
    // This has to come before DuplicateImage, which would otherwise already have changed the
    // destination.
    ThrowUnless(destination->type == OVRA_IMAGE_COMPLEX && source->type == OVRA_IMAGE_COMPLEX,
                kTypeNotSupported);
    // Declared outside the branch because the last statement still reads the copy.
    std::optional<AutoGRImage> saved;  // from being overwritten by the source
    // With one image as destination and source, duplicating brings in no other pixels, so nothing
    // has to be saved.
    if (destination != source) {
      // What the new values carry is copied last, and needs memory.
      if (newValues == destination || AttachmentsOf(newValues).HasData() ||
          AttachmentsOf(source).HasData())
        KeepOriginal(destination);
      // Without the copy the duplicate would wipe out the new values. With 5 in the image and 1 in
      // the source, the real part would end as 1.
      if (newValues == destination)
        ThrowIfError(CopyImagePixels(newValues, saved.emplace(newValues)));
    }
    // This also brings the plane that is not replaced, so it must run before the replacement.
    ThrowIfError(DuplicateImage(source, destination));
    return ReplaceComplexPlaneImpl(saved ? saved->get() : newValues, destination, plane);
  });
}

extern "C" int ovraArrayToComplexPlane(GRImage_struct* destination, const GRImage_struct* source,
                                       const float* newValues, uint32_t plane) {
  // The first check that fails decides the result: a null array together with plane 2 is reported
  // as the null pointer.
  return CCall(415, {Read(source), Write(destination), NotNull(newValues), Replaceable(plane)},
               [&] {
                 ThrowIfError(DuplicateImage(source, destination));
                 // The array carries no length. The source's size decides how much is read: width
                 // * height floats, in rows without gaps.
                 return ArrayToComplexPlaneImpl(
                     destination, {newValues, source->width, source->width, source->height}, plane);
               });
}

extern "C" float* ovraComplexPlaneToArray(const GRImage_struct* image, uint32_t plane,
                                          Rect_struct rectangle, int32_t* rows, int32_t* columns) {
  return CCallReturning(458, {Read(image), NotNegative(rectangle), Extractable(plane)}, [&] {
    TypedArray2D<float> values;
    ThrowIfError(ComplexPlaneToArrayImpl(image, BoundsOf(rectangle), plane, values));
    // The counts are read before DetachToCaller gives the buffer away.
    SetIfGiven(rows, values.rows());
    SetIfGiven(columns, values.columns());
    return values.DetachToCaller();
  });
}

extern "C" void GW_ComplexPlaneToImage(const GW_GRImage_struct* source,
                                       GW_GRImage_struct* destination, uint32_t plane,
                                       GW_Error_struct* error) {
  // Source comes before destination here, the reverse of the ovra calls.
  GWCall(184, error, {Read(source), WriteOrInPlace(destination)},
         [&](auto* from, auto* to) { return ExtractComplexPlaneImpl(from, to, plane); });
}

extern "C" void GW_ImageToComplexPlane(const GW_GRImage_struct* newValues, GW_GRImage_struct* image,
                                       uint32_t plane, GW_Error_struct* error) {
  // The image is input and output at once: the plane that is not named keeps its values.
  GWCall(188, error, {Read(newValues), WriteOrInPlace(image)},
         [&](auto* from, auto* to) { return ReplaceComplexPlaneImpl(from, to, plane); });
}

extern "C" void GW_ArrayToComplexImage(GW_GRImage_struct* image, GWHandle pixels,
                                       GW_Error_struct* error) {
  GWCall(174, error, {Write(image)}, [&](auto* to) {
    return ArrayToComplexImageImpl(to, CZRGWArray2D<Complex_struct>(pixels)->plane());
  });
}

extern "C" void GW_ArrayToComplexPlane(GW_GRImage_struct* image, GWHandle values, uint32_t plane,
                                       GW_Error_struct* error) {
  GWCall(175, error, {Write(image)}, [&](auto* to) {
    return ArrayToComplexPlaneImpl(to, CZRGWArray2D<float>(values)->plane(), plane);
  });
}

extern "C" void GW_ComplexImageToArray(const GW_GRImage_struct* image, GWHandle rectangle,
                                       GWHandle pixels, GW_Error_struct* error) {
  GWCall(181, error, {Read(image)}, [&](auto* from) {
    return ComplexImageToArrayImpl(from, HostBounds(rectangle),
                                   *CZRGWArray2D<Complex_struct>(pixels));
  });
}

extern "C" void GW_ComplexPlaneToArray(const GW_GRImage_struct* image, GWHandle rectangle,
                                       uint32_t plane, GWHandle values, GW_Error_struct* error) {
  GWCall(183, error, {Read(image)}, [&](auto* from) {
    // An empty rectangle succeeds with an empty array even if the plane code is out of range.
    return ComplexPlaneToArrayImpl(from, HostBounds(rectangle), plane,
                                   *CZRGWArray2D<float>(values));
  });
}
