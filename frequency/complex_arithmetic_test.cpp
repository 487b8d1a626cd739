/*
 * Checks the complex operations through three doors: the GW_ functions, the general ovra functions
 * and the engines themselves. Random images are compared with std::complex in double precision,
 * while small images with results worked out by hand cover zeros, extreme magnitudes, empty images
 * and refused types. Several cases write into one of their operands, so the order of the calls
 * within a test matters.
 */
#include "frequency/complex_arithmetic.h"

#include <cmath>
#include <complex>
#include <functional>

#include "gw/frequency.h"
#include "ovra/arithmetic.h"
#include "testing/checks.h"
#include "testing/complex.h"

namespace {

using Complex = std::complex<double>;

// Every operation runs once for each type of second image, and then once in place with a constant.
TEST(ComplexArithmetic, AgreesWithThePlainRule) {
  struct Operation {
    decltype(&GW_ComplexAdd) call;
    std::function<Complex(Complex, Complex)> rule;
  };
  const auto first = RandomImage<PixelComplex>(37, 3);
  // `secondAt` hides whether the second operand comes from an image or is the same constant
  // everywhere.
  const auto expect = [&](const Operation& operation, const TestImage& result, auto secondAt) {
    for (int i = 0; i < 37 * 3; ++i) {
      // Walks the image row by row: i = 40 is x = 3, y = 1.
      const int x = i % 37, y = i / 37;
      const Complex second = Widened(secondAt(x, y));
      // Random grey images may contain zeros, for which division has no finite result to compare.
      if (second == 0.0) continue;
      const Complex expected = operation.rule(Widened(first.at<PixelComplex>(x, y)), second);
      // The error is measured on the whole complex number, because cancellation can leave one part
      // of a product with few correct digits. The bound is a little under two steps of float
      // precision, which is about 1.2e-7.
      ASSERT_LE(std::abs(Widened(result.at<PixelComplex>(x, y)) - expected),
                2e-7 * std::abs(expected));
    }
  };
  HostError error;
  for (const Operation& operation : {Operation{GW_ComplexAdd, std::plus()},
                                     {GW_ComplexSubtract, std::minus()},
                                     {GW_ComplexMultiply, std::multiplies()},
                                     {GW_ComplexDivide, std::divides()}}) {
    ForEachType<PixelU8, PixelI16, PixelU16, PixelFloat32, PixelComplex>([&]<class P>(P) {
      const TestImage second = RandomImage<P>(37, 3, /*seed=*/2), result(OVRA_IMAGE_COMPLEX);
      operation.call(first.ref(), second.ref(), result.ref(), nullptr, &error);
      ASSERT_EQ(error.Take(), kSuccess);
      expect(operation, result, PixelsOf<P>(second));
    });
    // Works on an image of its own, as `expect` still reads the first operands from `first`.
    const TestImage inPlace = first;
    const Complex_struct constant{1.5f, -4};
    // Empty structures stand for images that are not given, so the constant is used and the result
    // lands in `inPlace`.
    GW_GRImage_struct noSecond{}, noDestination{};
    operation.call(inPlace.ref(), &noSecond, &noDestination, &constant, &error);
    ASSERT_EQ(error.Take(), kSuccess);
    expect(operation, inPlace, [&](int, int) { return constant; });
  }
}

TEST(ComplexArithmetic, ServesTheGeneralExports) {
  struct Case {
    decltype(&ovraAdd) ofImages;
    decltype(&ovraAddConstant) withConstant;
    Complex_struct expected;
  };
  // The same number serves as constant and as the only pixel of `second`, so both forms must give
  // equal results.
  const PixelValue constant{.complexValue = {1, 2}};
  const TestImage first = ImageOf<PixelComplex>({{{5, 10}}}),
                  second = ImageOf<PixelComplex>({{constant.complexValue}});
  // The quotient, for instance, is (5 * 1 + 10 * 2) / 5 = 5 and (10 * 1 - 5 * 2) / 5 = 0.
  for (const Case& c : {Case{ovraAdd, ovraAddConstant, {6, 12}},
                        {ovraSubtract, ovraSubtractConstant, {4, 8}},
                        {ovraMultiply, ovraMultiplyConstant, {-15, 20}},
                        {ovraDivide, ovraDivideConstant, {5, 0}}}) {
    const TestImage ofImages(OVRA_IMAGE_COMPLEX), withConstant(OVRA_IMAGE_COMPLEX);
    ASSERT_TRUE(c.ofImages(ofImages, first, second));
    ASSERT_TRUE(c.withConstant(withConstant, first, constant));
    EXPECT_TRUE(SamePixels(ofImages, ImageOf<PixelComplex>({{c.expected}})));
    EXPECT_TRUE(SamePixels(withConstant, ofImages));
  }
}

TEST(ComplexArithmetic, DividesAtTheEndsOfTheRange) {
  const auto dividend = ImageOf<PixelComplex>({{{1, 2}, {0x1p100f, 0}, {0x1p-100f, 0}}});
  // The first divisor is zero despite its negative sign. The squares of the other two, 2^200 and
  // 2^-200, would overflow or vanish in a float.
  const auto divisor = ImageOf<PixelComplex>({{{0, -0.f}, {0, 0x1p100f}, {0x1p-100f, 0}}});
  // The divisor is also the destination, which leaves `dividend` intact for the next call.
  ASSERT_EQ(ComplexDivideImpl(dividend, divisor, divisor, nullptr), kSuccess);
  EXPECT_TRUE(SamePixels(divisor, ImageOf<PixelComplex>({{{NAN, NAN}, {0, -1}, {1, 0}}})));
  // Takes the rule for real divisors: 2^100 / 2 = 2^99, and both zeros must give NaN in both
  // parts, not infinity.
  ASSERT_EQ(ComplexDivideImpl(dividend, ImageOf<PixelU8>({{0, 2, 0}}), dividend, nullptr),
            kSuccess);
  EXPECT_TRUE(
      SamePixels(dividend, ImageOf<PixelComplex>({{{NAN, NAN}, {0x1p99f, 0}, {NAN, NAN}}})));
}

TEST(ComplexArithmetic, AddingZeroKeepsTheBits) {
  const TestImage source = ImageOf<PixelComplex>({{{-0.f, 1}}}), result(OVRA_IMAGE_COMPLEX);
  const Complex_struct zero{};
  ASSERT_EQ(ComplexAddImpl(source, nullptr, result, &zero), kSuccess);
  // -0 equals 0 in a comparison, so only the sign bit shows whether the pixel was copied or added
  // to.
  EXPECT_TRUE(std::signbit(result.at<PixelComplex>(0, 0).real));
}

TEST(ComplexArithmetic, OrderTypesAndSizesOfTheOperands) {
  const TestImage complex = ImageOf<PixelComplex>({{{1, 2}}}), grey = ImageOf<PixelU16>({{3}});
  const TestImage colour(OVRA_IMAGE_RGB32, 1, 1), empty(OVRA_IMAGE_COMPLEX),
      result(OVRA_IMAGE_COMPLEX);
  // The operands are swapped, and 3 * (1, 2) = (3, 6).
  EXPECT_EQ(ComplexMultiplyImpl(grey, complex, result, nullptr), kSuccess);
  EXPECT_TRUE(SamePixels(result, ImageOf<PixelComplex>({{{3, 6}}})));
  EXPECT_EQ(ComplexDivideImpl(complex, empty, result, nullptr), kSuccess);
  EXPECT_TRUE(SamePixels(result, complex));
  // An empty first image yields the second one converted to complex, without a change of sign.
  EXPECT_EQ(ComplexSubtractImpl(empty, grey, result, nullptr), kSuccess);
  EXPECT_TRUE(SamePixels(result, ImageOf<PixelComplex>({{{3, 0}}})));

  EXPECT_EQ(ComplexSubtractImpl(grey, complex, result, nullptr), kNotAComplexImage);
  // Subtraction does not swap, so the colour image is still second when it is refused, with
  // another error than in the addition below.
  EXPECT_EQ(ComplexSubtractImpl(complex, colour, result, nullptr), kTypesDiffer);
  EXPECT_EQ(ComplexAddImpl(complex, colour, result, nullptr), kNotAComplexImage);  // ranks first
  EXPECT_EQ(ComplexAddImpl(complex, complex, grey, nullptr), kNotAComplexImage);
  EXPECT_EQ(ComplexAddImpl(complex, TestImage(OVRA_IMAGE_U8, 1, 2), result, nullptr), kSizesDiffer);
  // Neither a second image nor a constant is given.
  EXPECT_EQ(ComplexAddImpl(complex, nullptr, result, nullptr), kNullPointer);
}

}  // namespace
