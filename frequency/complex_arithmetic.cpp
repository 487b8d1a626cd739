/*
 * Combines a complex image, pixel by pixel, with a second image or with one constant. The four
 * entry points differ only in the operation they give to ComplexArithImpl, which orders and checks
 * the operands, prepares the destination and then runs one of the two Combine templates. An
 * operation supplies the arithmetic as overloads of Of, and two flags that permit swapping the
 * operands or skipping the work. Failures are thrown inside and leave as the Status made by
 * StatusOf.
 */
#include "frequency/complex_arithmetic.h"

#include <bit>
#include <limits>
#include <utility>

#include "frame/parallel.h"
#include "frequency/complex_image.h"

namespace {

using Complex = Complex_struct;

constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();

// Each operation has a rule for a complex and one for a real second operand.
struct Add {
  // kCommutes lets ComplexArithImpl swap the images; kZeroIsNeutral lets CombineWithConstant copy
  // instead of calculating.
  static constexpr bool kCommutes = true, kZeroIsNeutral = true;
  static Complex Of(Complex a, Complex b) { return {a.real + b.real, a.imaginary + b.imaginary}; }
  static Complex Of(Complex a, float b) { return {a.real + b, a.imaginary}; }
};

// Zero is neutral only as the second operand, which is where the constant stands.
struct Subtract {
  static constexpr bool kCommutes = false, kZeroIsNeutral = true;
  static Complex Of(Complex a, Complex b) { return {a.real - b.real, a.imaginary - b.imaginary}; }
  static Complex Of(Complex a, float b) { return {a.real - b, a.imaginary}; }
};

// GCC fuses products with alternating subtractions and additions although contraction is off, and
// so rounds differently on some processors. It does not see a subtraction in this.
template <class Real>
Real Minus(Real a, Real b) {
  using Bits = std::conditional_t<sizeof(Real) == 4, uint32_t, uint64_t>;
  // The bits of -0 are the sign bit alone, so the exclusive or negates b, and a + (-b) rounds
  // exactly as a - b does.
  return a + std::bit_cast<Real>(std::bit_cast<Bits>(b) ^ std::bit_cast<Bits>(-Real{0}));
}

// For example, (5, 10) times (1, 2) is (5 - 20, 10 + 10) = (-15, 20).
struct Multiply {
  static constexpr bool kCommutes = true, kZeroIsNeutral = false;
  static Complex Of(Complex a, Complex b) {
    return {Minus(a.real * b.real, a.imaginary * b.imaginary),
            a.real * b.imaginary + a.imaginary * b.real};
  }
  // Treating b as (b, 0) would add products with zero, and an infinite part of the pixel would
  // then turn the other part into NaN.
  static Complex Of(Complex a, float b) { return {a.real * b, a.imaginary * b}; }
};

struct Divide {
  static constexpr bool kCommutes = false, kZeroIsNeutral = false;
  // In double precision the squares can neither overflow nor vanish.
  static Complex Of(Complex a, Complex b) {
    // Even the smallest float, 2^-149, has the square 2^-298, and the largest squares stay near
    // 2^256; both are well within a double.
    const double re = b.real, im = b.imaginary, norm = re * re + im * im;
    const float real = float((a.real * re + a.imaginary * im) / norm);
    const float imaginary = float(Minus(a.imaginary * re, a.real * im) / norm);
    // Comparing with 0 also catches -0. The single & evaluates both sides, so that there is no
    // branch inside the pixel loop.
    const bool byZero = (b.real == 0) & (b.imaginary == 0);
    return {byZero ? kNaN : real, byZero ? kNaN : imaginary};
  }
  static Complex Of(Complex a, float b) {
    const float real = a.real / b, imaginary = a.imaginary / b;
    // Plain division of a nonzero part by zero would give infinity, hence the test on the divisor.
    return {b == 0 ? kNaN : real, b == 0 ? kNaN : imaginary};
  }
};

// Dereferences no image but the two given; the caller has already sized the destination and made
// sure that the source has pixels.
template <class Operation>
void CombineWithConstant(const GRImage_struct* image, Complex constant,
                         GRImage_struct* destination) {
  // Adding would turn -0 into 0 and make a signalling NaN quiet.
  if (Operation::kZeroIsNeutral && constant.real == 0 && constant.imaginary == 0)
    return ThrowIfError(CopyImagePixels(image, destination));
  ParallelMapPixels(
      WritablePixelsOf<PixelComplex>(destination),
      [constant](const Complex& a) { return Operation::Of(a, constant); },
      PixelsOf<PixelComplex>(image));
}

template <class Operation>
void CombineImages(const GRImage_struct* first, const GRImage_struct* second,
                   GRImage_struct* destination) {
  // The pixel type of `second` selects the overload of Of: grey values convert to float and take
  // the real rule, complex ones the complex rule.
  ForPixelType<PixelU8, PixelI16, PixelU16, PixelFloat32, PixelComplex>(
      second->type, [&]<class P>(P) {
        ParallelMapPixels(
            WritablePixelsOf<PixelComplex>(destination),
            [](const Complex& a, const ValueOf<P>& b) { return Operation::Of(a, b); },
            PixelsOf<PixelComplex>(first), PixelsOf<P>(second));
      });
}

template <class Operation>
Status ComplexArithImpl(const GRImage_struct* first, const GRImage_struct* second,
                        GRImage_struct* destination, const Complex* constant) {
  return StatusOf([&] {
    // Puts the complex image first, so U16 + complex works like complex + U16. A colour image
    // ranks higher still and is then refused by RequireComplex as the first operand.
    if (Operation::kCommutes && second && TypeRank(second->type) > TypeRank(first->type))
      std::swap(first, second);
    RequireComplex(first);
    ThrowUnless(!second || !IsColour(second->type), kTypesDiffer);
    RequireComplex(destination);
    // The constant matters only without a second image, and may be null otherwise.
    ThrowUnless(second || constant, kNullPointer);
    ThrowIfError(CopyAttributes(first, destination));
    if (second && !SameSize(first, second)) {
      // Different sizes are accepted only if one image is empty. The other is copied as it is,
      // whatever the operation: empty minus 3 gives 3, not -3.
      ThrowUnless(!HasPixels(first) || !HasPixels(second), kSizesDiffer);
      return ThrowIfError(CopyImagePixels(HasPixels(first) ? first : second, destination));
    }
    // A destination that is also an operand already has this size, as the sizes were found equal
    // above.
    ThrowIfError(ResizeImage(destination, first->width, first->height));
    if (!HasPixels(first)) return;
    if (second) return CombineImages<Operation>(first, second, destination);
    CombineWithConstant<Operation>(first, *constant, destination);
  });
}

}  // namespace

Status ComplexAddImpl(const GRImage_struct* first, const GRImage_struct* second,
                      GRImage_struct* destination, const Complex_struct* constant) {
  return ComplexArithImpl<Add>(first, second, destination, constant);
}

// The order of the operands counts here, so a grey first image is refused and not swapped.
Status ComplexSubtractImpl(const GRImage_struct* first, const GRImage_struct* second,
                           GRImage_struct* destination, const Complex_struct* constant) {
  return ComplexArithImpl<Subtract>(first, second, destination, constant);
}

Status ComplexMultiplyImpl(const GRImage_struct* first, const GRImage_struct* second,
                           GRImage_struct* destination, const Complex_struct* constant) {
  return ComplexArithImpl<Multiply>(first, second, destination, constant);
}

Status ComplexDivideImpl(const GRImage_struct* first, const GRImage_struct* second,
                         GRImage_struct* destination, const Complex_struct* constant) {
  return ComplexArithImpl<Divide>(first, second, destination, constant);
}
