/*
 * Offers pixel arithmetic through two sets of C functions, those named ovra and those named GW_,
 * on top of the same engines. An exported function adds little more than a call number and an
 * operation, then goes through one of three adapters; ovraMulDiv alone calls CCall itself. The
 * adapter wraps the choice of engine in a closure and hands it to CCall or GWCall together with
 * the images to be read and written. Inside the closure, complex images branch off to the complex
 * engines and the rest goes to DivideImpl, which serves the other operations as well as division.
 */
#include "gw/arithmetic.h"

#include "frame/calls/export.h"
#include "frequency/complex_arithmetic.h"
#include "operators/pixelwise/arithmetic.h"

namespace {

using enum PixelOperation;

// Null when complex images have no such operation.
decltype(&ComplexAddImpl) ComplexEngineOf(PixelOperation operation) {
  // Only the forms for two images are listed, so a constant form would give null and a complex
  // image would end up in the real engine. WithValue therefore asks here before it applies
  // ConstantForm.
  switch (operation) {
    case kAdd:
      return ComplexAddImpl;
    case kSubtract:
      return ComplexSubtractImpl;
    case kMultiply:
      return ComplexMultiplyImpl;
    case kDivide:
      return ComplexDivideImpl;
    default:
      return nullptr;
  }
}

// Reads through the pointer without a check, which is why it is called only inside the engine
// closures and not while the list of steps is being built.
bool IsComplex(const GRImage_struct* image) { return image->type == OVRA_IMAGE_COMPLEX; }

// Each of these three takes the operation in its form for two images.
int OfImages(uint32_t id, PixelOperation operation, GRImage_struct* destination,
             const GRImage_struct* first, const GRImage_struct* second,
             uint32_t rounding = OVRA_ROUND_TRUNCATE, const char* name = __builtin_FUNCTION()) {
  // The choice waits inside the closure because it has to look at the image types.
  const auto engine = [&] {
    const auto complexEngine = ComplexEngineOf(operation);
    const bool promotes = TakesEitherOrder(operation);
    // Where the order of the images does not matter, one complex image on either side is enough.
    // Otherwise the first image alone decides, and a complex second image under a real first one
    // goes on to DivideImpl.
    if (complexEngine && (IsComplex(first) || (promotes && IsComplex(second))))
      return complexEngine(first, second, destination, nullptr);
    // The constant is 0 because the operations sent here take both operands from images. The same
    // flag that let a complex second image count above now allows promotion. The rounding mode
    // reaches this real path only.
    return DivideImpl(first, second, destination, 0, operation, promotes, rounding);
  };
  // The default argument __builtin_FUNCTION() is evaluated where the adapter is called, so name
  // holds the exported function, such as ovraAdd, and not OfImages. A further helper in between
  // would have to pass the name along itself.
  return CCall(id, {Read(first), Read(second), Write(destination)}, engine, name);
}

// Runs one image against a value. The type of the source decides how the value is read: a complex
// image takes its complexValue, any other image what ConstantOf makes of it for that type.
int WithValue(uint32_t id, PixelOperation operation, GRImage_struct* destination,
              const GRImage_struct* source, PixelValue value,
              uint32_t rounding = OVRA_ROUND_TRUNCATE, const char* name = __builtin_FUNCTION()) {
  const auto engine = [&] {
    const auto complexEngine = ComplexEngineOf(operation);
    if (complexEngine && IsComplex(source))
      return complexEngine(source, nullptr, destination, &value.complexValue);
    // The operation changes to its constant form only here, after the complex lookup, which knows
    // just the forms for two images.
    return DivideImpl(source, nullptr, destination, ConstantOf(value, source->type),
                      ConstantForm(operation), /*allowPromotion=*/false, rounding);
  };
  return CCall(id, {Read(source), Write(destination)}, engine, name);
}

// Serves both uses of a GW_ function: with a second image the pixels are combined pair by pair,
// and without one the constant takes its place. Nothing is returned, so error is the caller's only
// word on the outcome.
void ForHost(uint32_t id, PixelOperation operation, const GW_GRImage_struct* first,
             const GW_GRImage_struct* second, GW_GRImage_struct* destination, double constant,
             GW_Error_struct* error, uint32_t rounding = OVRA_ROUND_TRUNCATE,
             const char* name = __builtin_FUNCTION()) {
  // The images come in as parameters, since DivideImpl works on GRImage_struct and not on the GW_
  // structures the caller holds. Capturing first and second instead would not compile.
  const auto engine = [&](auto* a, auto* b, auto* to) {
    // The form follows from whether b is given. The constant is passed on in either case, because
    // kMulDiv needs it as a factor beside its two images.
    return DivideImpl(a, b, to, constant, b ? operation : ConstantForm(operation),
                      TakesEitherOrder(operation), rounding);
  };
  // kMulDiv divides by the second image and uses the constant at the same time, so a constant
  // cannot stand in for a missing image. For the other operations a null second image is a valid
  // request for the constant form.
  const Step operand = operation == kMulDiv ? Read(second) : ReadIfGiven(second);
  GWCall(id, error, {Read(first), operand, WriteOrInPlace(destination)}, engine, name);
}

}  // namespace

// The ovra functions take the destination first, whereas the GW_ functions take it after the
// sources. Swapping the two orders compiles in part, as the sources share one type, so the order
// of the arguments needs care.
extern "C" int ovraAdd(GRImage_struct* destination, const GRImage_struct* first,
                       const GRImage_struct* second) {
  return OfImages(54, kAdd, destination, first, second);
}

extern "C" int ovraAddConstant(GRImage_struct* destination, const GRImage_struct* source,
                               PixelValue value) {
  return WithValue(317, kAdd, destination, source, value);
}

extern "C" int ovraSubtract(GRImage_struct* destination, const GRImage_struct* first,
                            const GRImage_struct* second) {
  return OfImages(292, kSubtract, destination, first, second);
}

extern "C" int ovraSubtractConstant(GRImage_struct* destination, const GRImage_struct* source,
                                    PixelValue value) {
  return WithValue(327, kSubtract, destination, source, value);
}

extern "C" int ovraMultiply(GRImage_struct* destination, const GRImage_struct* first,
                            const GRImage_struct* second) {
  return OfImages(290, kMultiply, destination, first, second);
}

extern "C" int ovraMultiplyConstant(GRImage_struct* destination, const GRImage_struct* source,
                                    PixelValue value) {
  return WithValue(323, kMultiply, destination, source, value);
}

// Leaves the rounding at its default, so quotients of real images are truncated: 7 / 2 gives 3.
extern "C" int ovraDivide(GRImage_struct* destination, const GRImage_struct* first,
                          const GRImage_struct* second) {
  return OfImages(285, kDivide, destination, first, second);
}

extern "C" int ovraDivideConstant(GRImage_struct* destination, const GRImage_struct* source,
                                  PixelValue value) {
  return WithValue(320, kDivide, destination, source, value);
}

// Differs from ovraDivide only in the rounding mode and shares its number 285; the name passed
// along still tells the two apart.
extern "C" int ovraDivide2(GRImage_struct* destination, const GRImage_struct* first,
                           const GRImage_struct* second, uint32_t rounding) {
  return OfImages(285, kDivide, destination, first, second, rounding);
}

// Shares number 320 with ovraDivideConstant. The mode also affects how an integer image sees the
// divisor: 7 by 2.5 is 2 when truncating, but rounding first cuts the divisor to 2 and gives 4.
extern "C" int ovraDivideConstant2(GRImage_struct* destination, const GRImage_struct* source,
                                   PixelValue value, uint32_t rounding) {
  return WithValue(320, kDivide, destination, source, value, rounding);
}

extern "C" int ovraModulo(GRImage_struct* destination, const GRImage_struct* first,
                          const GRImage_struct* second) {
  return OfImages(288, kModulo, destination, first, second);
}

extern "C" int ovraModuloConstant(GRImage_struct* destination, const GRImage_struct* source,
                                  PixelValue value) {
  return WithValue(330, kModulo, destination, source, value);
}

extern "C" int ovraAbsoluteDifference(GRImage_struct* destination, const GRImage_struct* first,
                                      const GRImage_struct* second) {
  return OfImages(40041, kAbsoluteDifference, destination, first, second);
}

extern "C" int ovraAbsoluteDifferenceConstant(GRImage_struct* destination,
                                              const GRImage_struct* source, PixelValue value) {
  return WithValue(40187, kAbsoluteDifference, destination, source, value);
}

// Computes first x factor / second, for example 100 x 3 / 50 = 6. It bypasses OfImages because
// that adapter always passes a constant of 0, which would wipe out the factor.
extern "C" int ovraMulDiv(GRImage_struct* destination, const GRImage_struct* first,
                          const GRImage_struct* second, float factor) {
  return CCall(289, {Read(first), Read(second), Write(destination)},
               [&] { return ImageArithmeticImpl(first, second, destination, factor, kMulDiv); });
}

// The two interfaces number the same operation differently: 212 here, 54 or 317 in the ovra
// functions.
extern "C" void GW_Add(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                       GW_GRImage_struct* destination, float constant, GW_Error_struct* error) {
  ForHost(212, kAdd, first, second, destination, constant, error);
}

// A float holds whole numbers exactly only up to 2^24, too few for a packed 64-bit colour.
// 0x3'0002'0001 would lose its last 1 as a float, and with it the lowest channel; a double keeps
// it.
extern "C" void GW_Add2(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                        GW_GRImage_struct* destination, double constant, GW_Error_struct* error) {
  ForHost(212, kAdd, first, second, destination, constant, error);
}

extern "C" void GW_Subtract(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                            GW_GRImage_struct* destination, float constant,
                            GW_Error_struct* error) {
  ForHost(214, kSubtract, first, second, destination, constant, error);
}

extern "C" void GW_Subtract2(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                             GW_GRImage_struct* destination, double constant,
                             GW_Error_struct* error) {
  ForHost(214, kSubtract, first, second, destination, constant, error);
}

extern "C" void GW_Multiply(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                            GW_GRImage_struct* destination, float constant,
                            GW_Error_struct* error) {
  ForHost(227, kMultiply, first, second, destination, constant, error);
}

extern "C" void GW_Multiply2(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                             GW_GRImage_struct* destination, double constant,
                             GW_Error_struct* error) {
  ForHost(227, kMultiply, first, second, destination, constant, error);
}

extern "C" void GW_Divide(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                          GW_GRImage_struct* destination, float constant, GW_Error_struct* error) {
  ForHost(220, kDivide, first, second, destination, constant, error);
}

// Adds the rounding mode behind error, but the constant is still a float; GW_Divide3 is the form
// with a double.
extern "C" void GW_Divide2(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                           GW_GRImage_struct* destination, float constant, GW_Error_struct* error,
                           uint32_t rounding) {
  ForHost(220, kDivide, first, second, destination, constant, error, rounding);
}

extern "C" void GW_Divide3(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                           GW_GRImage_struct* destination, double constant, GW_Error_struct* error,
                           uint32_t rounding) {
  ForHost(220, kDivide, first, second, destination, constant, error, rounding);
}

extern "C" void GW_Modulo(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                          GW_GRImage_struct* destination, float constant, GW_Error_struct* error) {
  ForHost(234, kModulo, first, second, destination, constant, error);
}

extern "C" void GW_Modulo2(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                           GW_GRImage_struct* destination, double constant,
                           GW_Error_struct* error) {
  ForHost(234, kModulo, first, second, destination, constant, error);
}

// Unlike the other GW_ functions here, this pair needs the second image in every call, and the
// constant is a factor and not a replacement for it.
extern "C" void GW_MulDiv(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                          GW_GRImage_struct* destination, float constant, GW_Error_struct* error) {
  ForHost(229, kMulDiv, first, second, destination, constant, error);
}

extern "C" void GW_MulDiv2(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                           GW_GRImage_struct* destination, double constant,
                           GW_Error_struct* error) {
  ForHost(229, kMulDiv, first, second, destination, constant, error);
}

extern "C" void GW_AbsDiff(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                           GW_GRImage_struct* destination, float constant, GW_Error_struct* error) {
  ForHost(40040, kAbsoluteDifference, first, second, destination, constant, error);
}

extern "C" void GW_AbsDiff2(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                            GW_GRImage_struct* destination, double constant,
                            GW_Error_struct* error) {
  ForHost(40040, kAbsoluteDifference, first, second, destination, constant, error);
}
