/*
 * Exposes the bitwise and mask operators as C functions in two families. The ovra functions take
 * the destination first, have separate entries for images and constants, and return an int; the GW
 * functions take it after the inputs, choose between image and constant by whether the second
 * image is null, and report through an error struct. Three helpers bring both orders into the one
 * that LogicalOperationImpl expects, and wrap the work in CCall or GWCall together with the images
 * that it reads and writes.
 */
#include "gw/logic.h"
#include "ovra/logic.h"

#include "frame/calls/export.h"
#include "operators/pixelwise/logic.h"
#include "operators/pixelwise/mask.h"
#include "platform/services/images/pixel_types.h"

namespace {

using enum PixelOperation;

// Each of these three takes the operation in its form for two images.
int OfImages(uint32_t id, PixelOperation operation, GRImage_struct* destination,
             const GRImage_struct* first, const GRImage_struct* second,
             const char* name = __builtin_FUNCTION()) {
  // The constant 0 is a filler, since the forms for two images do not use it. The default for
  // `name` is evaluated where OfImages is called, which makes it the exported function's name; it
  // is passed on by hand because a default taken in here would name the helper.
  const auto engine = [&] {
    return LogicalOperationImpl(first, second, destination, 0, operation);
  };
  return CCall(id, {Read(first), Read(second), Write(destination)}, engine, name);
}

int WithValue(uint32_t id, PixelOperation operation, GRImage_struct* destination,
              const GRImage_struct* source, PixelValue value,
              const char* name = __builtin_FUNCTION()) {
  // The value depends on the source's type, and is worked out inside the lambda so that `source`
  // is not dereferenced before CCall has received it. Saturating to 64 bits comes first; the cut
  // to the pixel's width follows later, in LogicRows.
  const auto engine = [&] {
    const auto constant = Saturate<int64_t>(ConstantOf(value, source->type));
    return LogicalOperationImpl(source, nullptr, destination, constant, ConstantForm(operation));
  };
  return CCall(id, {Read(source), Write(destination)}, engine, name);
}

void GWLogicCall(uint32_t id, PixelOperation operation, const GW_GRImage_struct* first,
                 const GW_GRImage_struct* second, GW_GRImage_struct* destination, int64_t constant,
                 GW_Error_struct* error, const char* name = __builtin_FUNCTION()) {
  // The three pointers come in the order of the list given to GWCall below. A null second image
  // switches to the constant form; with a second image the constant is passed along but has no
  // effect. Testing `b` here keeps that choice in one place for the eight GW functions that use
  // this helper.
  const auto engine = [&](auto* a, auto* b, auto* to) {
    return LogicalOperationImpl(a, b, to, constant, b ? operation : ConstantForm(operation));
  };
  GWCall(id, error, {Read(first), ReadIfGiven(second), WriteOrInPlace(destination)}, engine, name);
}

}  // namespace

extern "C" int ovraAnd(GRImage_struct* destination, const GRImage_struct* first,
                       const GRImage_struct* second) {
  return OfImages(283, kAnd, destination, first, second);
}

extern "C" int ovraAndConstant(GRImage_struct* destination, const GRImage_struct* source,
                               PixelValue value) {
  return WithValue(318, kAnd, destination, source, value);
}

// The inversion spans the whole pixel: 0xF0 and 0x3C share 0x30, which gives 0xCF in a U8 image
// and 0xFFCF in a U16 one.
extern "C" int ovraNand(GRImage_struct* destination, const GRImage_struct* first,
                        const GRImage_struct* second) {
  return OfImages(40103, kNand, destination, first, second);
}

// A value of 0 sets all bits of the result, as nothing is left to invert but zeros.
extern "C" int ovraNandConstant(GRImage_struct* destination, const GRImage_struct* source,
                                PixelValue value) {
  return WithValue(324, kNand, destination, source, value);
}

extern "C" int ovraOr(GRImage_struct* destination, const GRImage_struct* first,
                      const GRImage_struct* second) {
  return OfImages(291, kOr, destination, first, second);
}

extern "C" int ovraOrConstant(GRImage_struct* destination, const GRImage_struct* source,
                              PixelValue value) {
  return WithValue(326, kOr, destination, source, value);
}

extern "C" int ovraNor(GRImage_struct* destination, const GRImage_struct* first,
                       const GRImage_struct* second) {
  return OfImages(40102, kNor, destination, first, second);
}

extern "C" int ovraNorConstant(GRImage_struct* destination, const GRImage_struct* source,
                               PixelValue value) {
  return WithValue(325, kNor, destination, source, value);
}

extern "C" int ovraXor(GRImage_struct* destination, const GRImage_struct* first,
                       const GRImage_struct* second) {
  return OfImages(293, kXor, destination, first, second);
}

// Applying the same value twice restores the source: 0x5A with 0x0F gives 0x55, and 0x55 with 0x0F
// gives 0x5A.
extern "C" int ovraXorConstant(GRImage_struct* destination, const GRImage_struct* source,
                               PixelValue value) {
  return WithValue(329, kXor, destination, source, value);
}

// Bits that agree become 1, so equal pixels turn into all ones and not into 0.
extern "C" int ovraXnor(GRImage_struct* destination, const GRImage_struct* first,
                        const GRImage_struct* second) {
  return OfImages(40101, kXnor, destination, first, second);
}

// A value of 0 inverts the image: a U8 pixel of 0x5A becomes 0xA5.
extern "C" int ovraXnorConstant(GRImage_struct* destination, const GRImage_struct* source,
                                PixelValue value) {
  return WithValue(328, kXnor, destination, source, value);
}

// The one bitwise operator here whose operands cannot be swapped: it keeps the bits of `first`
// that `second` lacks. 0x0C and 0x0A give 0x04, the other way round 0x02.
extern "C" int ovraLogicalDifference(GRImage_struct* destination, const GRImage_struct* first,
                                     const GRImage_struct* second) {
  return OfImages(286, kLogicalDifference, destination, first, second);
}

// Clears the bits that are set in the value: 0x3C with 0x0F leaves 0x30.
extern "C" int ovraLogicalDifferenceConstant(GRImage_struct* destination,
                                             const GRImage_struct* source, PixelValue value) {
  return WithValue(40107, kLogicalDifference, destination, source, value);
}

// Here the mask is listed with Read, like the source, while GW_Mask lists it with ReadIfGiven. No
// name is passed, because CCall is called straight from the export.
extern "C" int ovraMask(GRImage_struct* destination, const GRImage_struct* source,
                        const GRImage_struct* mask) {
  return CCall(287, {Read(source), Read(mask), Write(destination)},
               [&] { return MaskImpl(source, mask, destination); });
}

// The 32-bit constant is widened with its sign, so -1 sets all bits even in a 64-bit pixel. A
// pattern with bit 31 set and the upper half clear needs GW_And2. Any non-zero `invert` selects
// the inverted operation.
extern "C" void GW_And(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                       GW_GRImage_struct* destination, int32_t constant, uint8_t invert,
                       GW_Error_struct* error) {
  GWLogicCall(213, invert ? kNand : kAnd, first, second, destination, constant, error);
}

extern "C" void GW_And2(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                        GW_GRImage_struct* destination, int64_t constant, uint8_t invert,
                        GW_Error_struct* error) {
  GWLogicCall(213, invert ? kNand : kAnd, first, second, destination, constant, error);
}

extern "C" void GW_Or(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                      GW_GRImage_struct* destination, int32_t constant, uint8_t invert,
                      GW_Error_struct* error) {
  GWLogicCall(79, invert ? kNor : kOr, first, second, destination, constant, error);
}

extern "C" void GW_Or2(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                       GW_GRImage_struct* destination, int64_t constant, uint8_t invert,
                       GW_Error_struct* error) {
  GWLogicCall(79, invert ? kNor : kOr, first, second, destination, constant, error);
}

// With no second image, constant 0 and `invert` set, this gives the bitwise complement of `first`.
extern "C" void GW_Xor(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                       GW_GRImage_struct* destination, int32_t constant, uint8_t invert,
                       GW_Error_struct* error) {
  GWLogicCall(241, invert ? kXnor : kXor, first, second, destination, constant, error);
}

extern "C" void GW_Xor2(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                        GW_GRImage_struct* destination, int64_t constant, uint8_t invert,
                        GW_Error_struct* error) {
  GWLogicCall(241, invert ? kXnor : kXor, first, second, destination, constant, error);
}

// There is no `invert` here. The constant takes the place of `second`, so its set bits are the
// ones that get cleared.
extern "C" void GW_LogDiff(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                           GW_GRImage_struct* destination, int32_t constant,
                           GW_Error_struct* error) {
  GWLogicCall(230, kLogicalDifference, first, second, destination, constant, error);
}

extern "C" void GW_LogDiff2(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                            GW_GRImage_struct* destination, int64_t constant,
                            GW_Error_struct* error) {
  GWLogicCall(230, kLogicalDifference, first, second, destination, constant, error);
}

// A null mask goes on to MaskImpl, which then copies the source.
extern "C" void GW_Mask(const GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                        GW_GRImage_struct* destination, GW_Error_struct* error) {
  GWCall(81, error, {Read(source), ReadIfGiven(mask), WriteOrInPlace(destination)},
         [](auto* from, auto* under, auto* to) { return MaskImpl(from, under, to); });
}
