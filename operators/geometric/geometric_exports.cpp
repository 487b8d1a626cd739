/*
 * Offers rotation, shift, symmetry, transposition and the 3D view through two C interfaces. The
 * ovra functions take the destination first and return an int; the GW functions take the source
 * first and report through an error record. Both describe their access and argument checks as a
 * list of steps and pass it, with a callable that runs the operator, to CCall or GWCall. The
 * callables for GWCall work on the images it hands them, not on the caller's pointers, because
 * WriteOrInPlace allows a result in the source.
 */
#include "frame/calls/export.h"
#include "geometry/solvers/scalars.h"
#include "gw/transforms.h"
#include "operators/geometric/rotation.h"
#include "operators/geometric/shift.h"
#include "operators/geometric/symmetry.h"
#include "operators/geometric/view3d.h"
#include "ovra/transforms.h"

namespace {

// Shared by both ovra rotations. The default for the name is evaluated where the call stands, so
// it is the exported function's name and not CRotate; a further helper in between would have to
// pass it on.
int CRotate(uint32_t id, GRImage_struct* destination, const GRImage_struct* source, float angle,
            PixelValue fill, uint32_t method, int keepSize,
            const char* name = __builtin_FUNCTION()) {
  const auto rotate = [&] {
    // The one fill value is passed in two readings, as a grey number and as its first four bytes
    // for a packed colour.
    return RotateImpl(source, destination, angle, fill.grey, ReadInt32Unaligned(&fill), method,
                      keepSize);
  };
  // The limit on the method belongs to this interface alone: GWRotate passes its method on without
  // this step.
  return CCall(id,
               {Read(source), Write(destination), Require(method <= 1, kBadRotationInterpolation)},
               rotate, name);
}

void GWRotate(const GW_GRImage_struct* source, GW_GRImage_struct* destination, float angle,
              float greyFill, const void* colourFill, uint32_t method, int32_t keepSize,
              GW_Error_struct* error, const char* name = __builtin_FUNCTION()) {
  const auto rotate = [&](auto* from, auto* to) {
    // The colour has to be read inside the callable. Read while the steps are still being listed,
    // a null pointer would be used before NotNull could refuse it.
    return RotateImpl(from, to, angle, greyFill, ReadInt32Unaligned(colourFill), method, keepSize);
  };
  GWCall(84, error, {Read(source), WriteOrInPlace(destination), NotNull(colourFill)}, rotate, name);
}

// Used by both interfaces, so that they refuse the same axes with the same status. The test relies
// on the second diagonal having the highest axis value.
Step RequireAxis(uint32_t axis) {
  return Require(axis <= OVRA_FLIP_SECOND_DIAGONAL, kBadSymmetryAxis);
}

}  // namespace

extern "C" int ovraRotate(GRImage_struct* destination, const GRImage_struct* source, float angle,
                          PixelValue fill, uint32_t method) {
  // The older form has no size argument and keeps the size of the source; ovraRotate2 leaves that
  // choice to the caller.
  return CRotate(393, destination, source, angle, fill, method, /*keepSize=*/true);
}

extern "C" int ovraRotate2(GRImage_struct* destination, const GRImage_struct* source, float angle,
                           PixelValue fill, uint32_t method, int keepSize) {
  return CRotate(40280, destination, source, angle, fill, method, keepSize);
}

extern "C" void GW_Rotate(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                          float angle, float greyFill, const void* colourFill, uint32_t method,
                          GW_Error_struct* error) {
  GWRotate(source, destination, angle, greyFill, colourFill, method, /*keepSize=*/true, error);
}

extern "C" void GW_Rotate_v2(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                             float angle, float greyFill, const void* colourFill, uint32_t method,
                             int32_t keepSize, GW_Error_struct* error) {
  GWRotate(source, destination, angle, greyFill, colourFill, method, keepSize, error);
}

extern "C" int ovraShift(GRImage_struct* destination, const GRImage_struct* source, int32_t xShift,
                         int32_t yShift, PixelValue fill) {
  return CCall(395, {Read(source), Write(destination)}, [&] {
    return ShiftImpl(source, destination, xShift, yShift, fill.grey, ReadInt32Unaligned(&fill));
  });
}

extern "C" void GW_Shift(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                         int32_t xShift, int32_t yShift, float greyFill, const void* colourFill,
                         GW_Error_struct* error) {
  GWCall(86, error, {Read(source), WriteOrInPlace(destination), NotNull(colourFill)},
         [&](auto* from, auto* to) {
           // As in GWRotate, the grey fill comes by value and the colour through a pointer, which
           // need not be aligned.
           return ShiftImpl(from, to, xShift, yShift, greyFill, ReadInt32Unaligned(colourFill));
         });
}

extern "C" int ovraFlip(GRImage_struct* destination, const GRImage_struct* source, uint32_t axis) {
  return CCall(396, {Read(source), Write(destination), RequireAxis(axis)},
               [&] { return SymmetryImpl(source, destination, axis); });
}

extern "C" void GW_Symmetry(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                            uint32_t axis, GW_Error_struct* error) {
  GWCall(87, error, {Read(source), WriteOrInPlace(destination), RequireAxis(axis)},
         [&](auto* from, auto* to) { return SymmetryImpl(from, to, axis); });
}

extern "C" int ovraTranspose(GRImage_struct* destination, const GRImage_struct* source) {
  return CCall(398, {Read(source), Write(destination)},
               [&] { return TransposeImpl(source, destination); });
}

extern "C" int ovraView3D(GRImage_struct* destination, GRImage_struct* source,
                          const View3DSetup_struct* options) {
  // The source is listed with Write here, unlike in the other operators above, and for that reason
  // its parameter is not const.
  return CCall(390, {Write(source), Write(destination)}, [&] {
    if (!options)
      return View3DImpl(source, destination, /*sizeReduction=*/2, /*maxHeight=*/64,
                        /*direction=*/0, /*appearance=*/nullptr);
    // These checks are not in the list of steps because the options may be null, and the list is
    // built before that is known. The plane is tested first, so a record with both values wrong
    // reports the plane.
    ThrowUnless(options->plane <= OVRA_VIEW3D_PHASE, kView3dBadPlane);
    ThrowUnless(options->direction <= 3, kView3dBadDirection);
    // The record is split up: size, height and direction go as arguments, the rest as an
    // appearance. That lives on this stack frame and is valid just during the call.
    const View3DAppearance appearance{options->alpha, options->beta, options->border,
                                      options->background, options->plane};
    return View3DImpl(source, destination, options->sizeReduction, options->maxHeight,
                      options->direction, &appearance);
  });
}

extern "C" void GW_3DView(GW_GRImage_struct* source, GW_GRImage_struct* destination,
                          int32_t sizeReduction, int32_t maxHeight, uint32_t direction,
                          const View3DAppearance* appearance, GW_Error_struct* error) {
  // The caller's appearance pointer goes on unchanged, null included; there is no record to unpack
  // and no default to fill in.
  GWCall(85, error, {Write(source), WriteOrInPlace(destination)}, [&](auto* from, auto* to) {
    return View3DImpl(from, to, sizeReduction, maxHeight, direction, appearance);
  });
}
