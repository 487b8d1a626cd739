/*
 * Checks the arithmetic engines against a second, slow statement of the same rules. Plain computes
 * one channel at a time in double precision, rounding to float where the rules do, and ExpectPlain
 * runs DivideImpl in place and compares each channel with it. Most tests feed ExpectPlain with
 * many types, sizes and constants. The last one uses results written out by hand, so it does not
 * depend on Plain being right.
 */
#include "operators/pixelwise/arithmetic.h"

#include "testing/channels.h"
#include "testing/checks.h"

namespace {

using enum PixelOperation;

constexpr uint32_t kU8 = OVRA_IMAGE_U8, kI16 = OVRA_IMAGE_I16, kU16 = OVRA_IMAGE_U16,
                   kFloat = OVRA_IMAGE_FLOAT, kRGB32 = OVRA_IMAGE_RGB32, kRGB64 = OVRA_IMAGE_RGBU64;

// The rules, one channel at a time and in double precision.
struct Plain {
  PixelOperation operation;
  // With a constant there is no second image and ExpectPlain repeats the first type here, which
  // keeps the test for equal types in OfTwo true.
  uint32_t first, second;
  double constant;
  // 0 rounds to the nearest and 1 truncates.
  uint32_t rounding;

  // Brings a result into the range of a channel. Fractions are cut towards zero before the limits
  // apply, so -3.9 becomes -3 in an int16_t and 0 in a byte. NaN must be caught first, since
  // clamping would let it through.
  double Limited(double value) const {
    if (first == kFloat) return float(value);
    const double high = first == kU8 || first == kRGB32 ? 255 : first == kI16 ? 32767 : 65535;
    return std::isnan(value) ? 0 : std::clamp(std::trunc(value), first == kI16 ? -32768. : 0, high);
  }

  double MulDiv(double a, double b) const {
    const bool unsignedFactor = first == kU8 || (IsColour(first) && IsGrey(second));
    const bool whole = (first == kI16 || first == kU16) && second == kU8;
    // A word image over a byte image uses only the whole part of the factor, so 2.7 counts as 2.
    // Where the factor is unsigned, -3 counts as 3.
    const float m = whole ? std::trunc(constant) : unsignedFactor ? std::abs(constant) : constant;
    // Multiplying by infinity leaves only the sign, which Limited turns into an end of the range.
    // A product of 0 gives NaN and so 0. Bytes ignore the factor here altogether: 5 over 0 is 255
    // even with a factor of 0.
    if (b == 0) return (first == kU8 ? a : first == kU16 ? a * std::abs(m) : a * m) * INFINITY;
    // The precision matters because truncation follows: a quotient just below a whole number in
    // double may reach it in float.
    return whole || first == kRGB64 ? a * m / b : float(a) * m / float(b);
  }

  double OfTwo(double a, double b) const {
    // Rounding to nearest applies only between integer images of one type; an int16_t image over
    // bytes truncates in either mode.
    const bool nearest = rounding == 0 && first == second && first != kFloat && first != kRGB64;
    switch (ImageForm(operation)) {
      case kAdd:
        return a + b;
      case kSubtract:
        return a - b;
      case kMultiply:
        return a * b;
      case kDivide:
        return nearest ? std::nearbyint(a / b) : a / b;
      case kModulo:
        if (b == 0) return a;
        // The quotient is rounded to float before it is cut, as in the engine. For 1 and 0.1f it
        // becomes 10 and the remainder 0, where fmod would give nearly 0.1.
        return first == kFloat ? float(a) - std::trunc(float(a / b)) * float(b) : std::fmod(a, b);
      case kMulDiv:
        return MulDiv(a, b);
      default:
        return std::abs(a - b);
    }
  }

  double WithConstant(double a, int k) const {
    const auto nonZero = [](double d) { return d == 0 ? 1 : d; };
    double c = first == kFloat ? float(constant) : std::trunc(constant);
    // A colour constant is packed with channel 0 lowest: 0x040200 gives 0, 2 and 4 for channels 0
    // to 2.
    if (first == kRGB32) c = int64_t(c) >> 8 * k & 0xFF;
    if (first == kRGB64) c = int64_t(c) >> 16 * k & 0xFFFF;
    const float real = first == kU8 ? std::abs(constant) : constant;
    // A constant modulus of 0 counts as 1 and leaves 0, whereas a pixel of 0 in a second image
    // leaves the dividend unchanged.
    if (operation == kModuloConstant) return OfTwo(a, nonZero(c));
    // For bytes the constant is limited before the difference is taken, so 300 acts as 255 and -1
    // as 0.
    if (operation == kAbsoluteDifferenceConstant && first == kU8) return OfTwo(a, Limited(c));
    // Grey images keep the fraction of a factor: 5 x 2.5 = 12.5, stored as 12 in an integer image.
    if (operation == kMultiplyConstant && IsGrey(first)) return float(a) * real;
    if (operation != kDivideConstant) return OfTwo(a, c);
    if (IsColour(first) || first == kFloat) return a / nonZero(c);
    if (rounding == 1) return float(a / nonZero(real));
    if (first == kU8) c = std::min(std::abs(c), 255.);
    return OfTwo(a, nonZero(first == kU16 ? std::min(c, 65535.) : c));
  }

  double operator()(double a, double b, int k) const {
    const bool twoImages = OperationTakesTwoImages(operation);
    // The fourth channel of an RGB32 image depends on the factor: a whole one clears it, a
    // fractional one leaves it alone.
    if (k == 3 && first == kRGB32 && operation == kMultiplyConstant)
      return float(constant) == std::floor(float(constant)) ? 0 : a;
    if (k == 3 && !(twoImages && first == kRGB32 && second == kRGB32 && operation <= kDivide))
      return a;
    return Limited(twoImages ? OfTwo(a, b) : WithConstant(a, k));
  }
};

// In place, so that a rule which reads what it has written shows.
void ExpectPlain(PixelOperation operation, const TestImage& a, const GRImage_struct* b,
                 double constant, uint32_t rounding = OVRA_ROUND_TRUNCATE) {
  const Plain plain{operation, a->type, b ? b->type : a->type, constant, rounding};
  // The expected values are read from a after the call, so the operation has to overwrite a copy.
  const TestImage result = a;
  ASSERT_EQ(DivideImpl(result, b, result, constant, operation, false, rounding), kSuccess);
  EXPECT_TRUE(ChannelsAre(result,
                          [&](int x, int y, int k) {
                            return plain(ChannelAt(a, x, y, k), b ? ChannelAt(b, x, y, k) : 0, k);
                          }))
      << "operation " << int(operation) << ", types " << plain.first << " and " << plain.second
      << ", constant " << constant << ", rounding " << rounding << ", width " << a->width;
}

// kMulDiv is left out because it needs a factor as well; it has a loop of its own.
constexpr PixelOperation kOperations[] = {kAdd,    kSubtract, kMultiply,
                                          kDivide, kModulo,   kAbsoluteDifference};

TEST(Arithmetic, TwoImagesAgreeWithThePlainRules) {
  const std::pair<uint32_t, uint32_t> pairs[] = {
      {kU8, kU8},       {kI16, kU8},    {kI16, kI16},   {kU16, kU8},      {kU16, kU16},
      {kFloat, kU8},    {kFloat, kI16}, {kFloat, kU16}, {kFloat, kFloat}, {kRGB32, kU8},
      {kRGB32, kRGB32}, {kRGB64, kU8},  {kRGB64, kU16}, {kRGB64, kRGB32}, {kRGB64, kRGB64}};
  for (const auto& [first, second] : pairs) {
    for (const auto& [width, height] : {std::pair{1, 3}, {77, 60}, {2101, 2}}) {
      const auto a = AwkwardImage(first, width, height, 1),
                 b = AwkwardImage(second, width, height, 2);
      for (const PixelOperation operation : kOperations) ExpectPlain(operation, a, b, 0);
      ExpectPlain(kDivide, a, b, 0, OVRA_ROUND_NEAREST);
      for (const double factor : {0., 2.7, -3., 1001.}) ExpectPlain(kMulDiv, a, b, factor);
    }
  }
}

TEST(Arithmetic, ConstantsAgreeWithThePlainRules) {
  for (const uint32_t type : {kU8, kI16, kU16, kFloat, kRGB32, kRGB64}) {
    const auto image = AwkwardImage(type, 131, 3, 1);
    // The list reaches past each integer type and includes packed colours. 0x1p32 has only zeros
    // in its low 32 bits, so it also tests divisors of 0 in RGB32 channels.
    for (const double constant : {0., 0.5, 2., 2.5, -1., -3.9, 255., 300., -32768., 32768., -40000.,
                                  70000., double(0x040200), 0x1p32, double(0x3'0002'0001), -1e12}) {
      for (const PixelOperation operation : kOperations)
        ExpectPlain(ConstantForm(operation), image, nullptr, constant);
      ExpectPlain(kDivideConstant, image, nullptr, constant, OVRA_ROUND_NEAREST);
    }
  }
}

TEST(Arithmetic, AllPairsOfBytes) {
  const auto a = GeneratedImage<PixelU8>(256, 256, [](int x, int) { return x; });
  const auto b = GeneratedImage<PixelU8>(256, 256, [](int, int y) { return y; });
  for (const PixelOperation operation : kOperations) ExpectPlain(operation, a, b, 0);
  ExpectPlain(kDivide, a, b, 0, OVRA_ROUND_NEAREST);
}

TEST(Arithmetic, AllBytesByAllDivisors) {
  const auto bytes = GeneratedImage<PixelU8>(256, 1, [](int x, int) { return x; });
  // Runs past 255 on purpose: from 256 on, every quotient is 0 and every remainder is the byte
  // itself.
  for (int divisor = 1; divisor < 260; ++divisor) {
    ExpectPlain(kDivideConstant, bytes, nullptr, divisor);
    ExpectPlain(kModuloConstant, bytes, nullptr, divisor);
  }
}

TEST(Arithmetic, ExtremeFactorsAndDivisors) {
  for (const uint32_t type : {kU8, kI16, kU16}) {
    const auto image = AwkwardImage(type, 131, 3, 1);
    // Tiny divisors overflow the quotient, and NaN has to come out as 0.
    for (const float constant : {1e-30f, -1e-5f, 1e30f, -INFINITY, NAN}) {
      ExpectPlain(kMultiplyConstant, image, nullptr, constant);
      ExpectPlain(kDivideConstant, image, nullptr, constant);
    }
  }
}

TEST(Arithmetic, EdgesOfTheRules) {
  struct Case {
    const char* name;
    uint32_t type;
    PixelOperation operation;
    float a, b, constant, result;
    uint32_t rounding = 1;
  };
  for (const Case& c :
       {Case{"a tie goes down to even", kU8, kDivide, 5, 2, 0, 2, 0},
        Case{"a tie goes up to even", kI16, kDivide, -7, 2, 0, -4, 0},
        Case{"the one quotient that overflows", kI16, kDivide, -32768, -1, 0, 32767},
        Case{"by zero", kI16, kDivide, -5, 0, 0, -32768},
        Case{"zero by zero", kU16, kDivide, 0, 0, 0, 0},
        Case{"the sign of a zero does not count", kFloat, kDivide, 1, -0.f, 0, INFINITY},
        Case{"rounding drops the fraction of a divisor", kU8, kDivideConstant, 7, 0, 2.5, 4, 0},
        Case{"truncation keeps it", kU8, kDivideConstant, 7, 0, 2.5, 2},
        Case{"bytes ignore the sign of a factor", kU8, kMulDiv, 100, 50, -3, 6},
        Case{"words do so only over zero", kU16, kMulDiv, 100, 0, -3, 65535},
        Case{"a remainder has the dividend's sign", kFloat, kModulo, -7.5, 2, 0, -1.5},
        Case{"a quotient beyond 32 bits", kFloat, kModulo, 0x1p40, 2, 0, 0},
        Case{"a modulus beyond a byte", kU8, kModuloConstant, 200, 0, 256, 200},
        Case{"an infinite constant", kI16, kAddConstant, -32768, 0, INFINITY, 32767}}) {
    ForGreyType(c.type, [&]<class P>(P) {
      // Both images are passed even for constant operations, where b is merely 0.
      const auto a = ImageOf<P>({{ValueOf<P>(c.a)}}), b = ImageOf<P>({{ValueOf<P>(c.b)}});
      EXPECT_EQ(DivideImpl(a, b, a, c.constant, c.operation, false, c.rounding), kSuccess);
      EXPECT_EQ(ChannelAt(a, 0, 0, 0), c.result) << c.name;
    });
  }
}

}  // namespace
