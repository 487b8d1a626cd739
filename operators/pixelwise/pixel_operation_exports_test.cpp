// The exported arithmetic, comparison and logic functions.
#include <string>

#include "gw/arithmetic.h"
#include "gw/comparison.h"
#include "gw/logic.h"
#include "ovra/arithmetic.h"
#include "ovra/comparison.h"
#include "ovra/logic.h"
#include "platform/services/runtime/errors.h"
#include "platform/services/runtime/memory.h"
#include "testing/channels.h"
#include "testing/checks.h"

namespace {

// A single pixel, so that a result can be compared as one number.
TestImage Byte(uint8_t value) { return ImageOf<PixelU8>({{value}}); }
double Only(const TestImage& image, int channel = 0) { return ChannelAt(image, 0, 0, channel); }

// In binary 29 is 11101 and 6 is 00110, which gives 4 for and, 31 for or, 27 for xor and 25 for 29
// & ~6; the inverted forms are 255 minus these. The average of 17.5 goes up to 18, while the
// quotient of 4.83 is cut to 4.
TEST(PixelOperationExports, EachCFunctionRunsItsOperation) {
  struct Case {
    decltype(&ovraAdd) ofImages;
    decltype(&ovraAddConstant) withValue;
    int result;
  };
  for (const Case& c : {Case{ovraAdd, ovraAddConstant, 35},
                        {ovraSubtract, ovraSubtractConstant, 23},
                        {ovraMultiply, ovraMultiplyConstant, 174},
                        {ovraDivide, ovraDivideConstant, 4},
                        {ovraModulo, ovraModuloConstant, 5},
                        {ovraAbsoluteDifference, ovraAbsoluteDifferenceConstant, 23},
                        {ovraAverage, ovraAverageConstant, 18},
                        {ovraMin, ovraMinConstant, 6},
                        {ovraMax, ovraMaxConstant, 29},
                        {ovraAnd, ovraAndConstant, 4},
                        {ovraNand, ovraNandConstant, 251},
                        {ovraOr, ovraOrConstant, 31},
                        {ovraNor, ovraNorConstant, 224},
                        {ovraXor, ovraXorConstant, 27},
                        {ovraXnor, ovraXnorConstant, 228},
                        {ovraLogicalDifference, ovraLogicalDifferenceConstant, 25}}) {
    // New and without size for each case, so the functions have to size them and no earlier result
    // can pass for a new one.
    const TestImage ofImages, withValue;
    ASSERT_TRUE(c.ofImages(ofImages, Byte(29), Byte(6)) && c.withValue(withValue, Byte(29), {6}));
    EXPECT_EQ(Only(ofImages), c.result);
    EXPECT_EQ(Only(withValue), c.result);
  }
  const TestImage result;
  // 100 * 3 / 50 = 6. A mask value of 1 is enough to keep the pixel, and the quotients 3.5 and
  // 3.67 both round to 4 where truncation would give 3.
  EXPECT_TRUE(ovraMulDiv(result, Byte(100), Byte(50), 3) && Only(result) == 6);
  EXPECT_TRUE(ovraMask(result, Byte(100), Byte(1)) && Only(result) == 100);
  EXPECT_TRUE(ovraDivide2(result, Byte(7), Byte(2), OVRA_ROUND_NEAREST) && Only(result) == 4);
  EXPECT_TRUE(ovraDivideConstant2(result, Byte(11), {3}, OVRA_ROUND_NEAREST) && Only(result) == 4);
}

// The pixels 1, 2 and 3 lie below, at and above the 2 they are compared with, so each rule leaves
// a different pattern. Rule 0 clears just the 1, rule 2 just the 2, rule 4 just the 3.
TEST(PixelOperationExports, RulesOfComparison) {
  const TestImage source = Drawn({"123"}), twos = Drawn({"222"}), a, b, c;
  uint32_t rule = 0;
  HostError error;
  for (const char* expected : {".23", "..3", "1.3", "1..", "12."}) {
    EXPECT_TRUE(ovraCompare(a, source, twos, rule) && ovraCompareConstant(b, source, {2}, rule));
    // The host numbers the rules differently: its 3 to 6 are the C rules 0 to 3, and 99, outside
    // that run, is expected to act as rule 4.
    GW_Compare(source.ref(), twos.ref(), c.ref(), rule < 4 ? rule + 3 : 99, 0, &error);
    ++rule;
    for (const TestImage& result : {a, b, c}) EXPECT_TRUE(SamePixels(result, Drawn({expected})));
  }
  // An empty second struct makes the host function take the constant, here 5. The code -1
  // averages: (1 + 5) / 2 = 3, 3.5 goes up to 4, and (3 + 5) / 2 = 4.
  const GW_GRImage_struct none{};
  GW_Compare(source.ref(), &none, c.ref(), -1, 5, &error);
  EXPECT_TRUE(SamePixels(c, Drawn({"344"})));
  EXPECT_EQ(error.Take(), kSuccess);
  // 5 is the first number past the last rule. The C functions refuse it, unlike the host's, which
  // accepts odd codes.
  EXPECT_EQ(Outcome(ovraCompare(a, source, twos, 5)), kBadComparisonOperator);
  EXPECT_EQ(Outcome(ovraCompareConstant(a, source, {2}, -1)), kBadComparisonOperator);
}

// The byte comes first and the 16-bit image second, so each call needs promotion to succeed.
// ovraAnd is refused although its operands could change places, in line with TakesEitherOrder,
// which lists no logic operation.
TEST(PixelOperationExports, OnlySymmetricOperationsPromote) {
  const auto words = ImageOf<PixelI16>({{-300}}), result = words;
  for (const auto function :
       {ovraAdd, ovraMultiply, ovraAbsoluteDifference, ovraAverage, ovraMin, ovraMax})
    EXPECT_EQ(Outcome(function(result, Byte(2), words)), kSuccess);
  for (const auto function : {ovraSubtract, ovraDivide, ovraModulo, ovraAnd})
    EXPECT_EQ(Outcome(function(result, Byte(2), words)), kTypesDiffer);
  EXPECT_EQ(Outcome(ovraCompare(result, Byte(2), words, OVRA_ZERO_WHERE_LESS)), kTypesDiffer);
  // After the exchange -300 is the first operand, and it stays because it differs from 2.
  EXPECT_TRUE(ovraCompare(result, Byte(2), words, OVRA_ZERO_WHERE_EQUAL) && Only(result) == -300);
}

// The third channel shows both steps: 1 + 30 = 31, then 31 | 128 = 159; in the wide image 1 +
// 60000 = 60001, and xor with 1 gives 60000. The fourth stays 1 although the values carry 99, 255
// and 1 there.
TEST(PixelOperationExports, AColourValueHasThreeChannels) {
  const auto narrow = ImageOf<PixelRGB32>({{{1, 1, 1, 1}}});
  const auto wide = ImageOf<PixelRGBU64>({{{1, 1, 1, 1}}});
  EXPECT_TRUE(ovraAddConstant(narrow, narrow, {.rgb = {10, 20, 30, 99}}));
  EXPECT_TRUE(ovraOrConstant(narrow, narrow, {.rgb = {0, 0, 128, 255}}));
  EXPECT_TRUE(SamePixels(narrow, ImageOf<PixelRGB32>({{{11, 21, 159, 1}}})));
  EXPECT_TRUE(ovraAddConstant(wide, wide, {.rgbU64 = {1000, 2000, 60000, 99}}));
  EXPECT_TRUE(ovraXorConstant(wide, wide, {.rgbU64 = {0, 0, 1, 1}}));
  EXPECT_TRUE(SamePixels(wide, ImageOf<PixelRGBU64>({{{1001, 2001, 60000, 1}}})));
}

// Each step works in place on the last result: (1, 2) + 3 = (4, 2), times i = (-2, 4), minus 2 =
// (-4, 4), halved = (-2, 2). The rounding mode 9 passes because complex quotients are not rounded,
// while a bad mode for bytes is refused in the next test.
TEST(PixelOperationExports, OnlyFourCFunctionsTakeComplexImages) {
  const auto image = ImageOf<PixelComplex>({{{1, 2}}});
  EXPECT_TRUE(ovraAdd(image, Byte(3), image));
  EXPECT_TRUE(ovraMultiplyConstant(image, image, {.complexValue = {0, 1}}));
  EXPECT_TRUE(ovraSubtract(image, image, Byte(2)));
  EXPECT_TRUE(ovraDivide2(image, image, Byte(2), /*rounding=*/9));
  EXPECT_TRUE(SamePixels(image, ImageOf<PixelComplex>({{{-2, 2}}})));
  // Subtraction does not promote, so a byte image cannot come before a complex one, though it may
  // come after.
  EXPECT_EQ(Outcome(ovraSubtract(image, Byte(3), image)), kTypesDiffer);
  EXPECT_EQ(Outcome(ovraAbsoluteDifferenceConstant(image, image, {})), kTypeNotSupported);
  HostError error;
  // The host's addition refuses the complex type that ovraAdd accepts.
  GW_Add(image.ref(), image.ref(), image.ref(), 0, &error);
  EXPECT_EQ(error.Take(), kTypeNotSupported);
}

// The name is read straight after each failure, before another call can replace it.
TEST(PixelOperationExports, AFailureNamesTheExportedFunction) {
  const auto image = Byte(1);
  EXPECT_EQ(Outcome(ovraDivide2(image, image, image, 2)), kBadRoundingMode);
  EXPECT_EQ(FailedFunction(), "ovraDivide2");
  EXPECT_EQ(Outcome(ovraNorConstant(image, nullptr, {})), kNotAnImage);
  EXPECT_EQ(FailedFunction(), "ovraNorConstant");
  EXPECT_EQ(Outcome(ovraMask(image, image, nullptr)), kNotAnImage);
}

// `call` gives `expected` for 29 and 6, as a second image and as a constant, both times in place.
void ExpectHostResult(int expected, auto call) {
  // The operand not in use is made harmless or wrong on purpose: with a second image the constant
  // is 77, which would spoil the result if it were read, and without one the struct is empty.
  for (const bool withImage : {true, false}) {
    const auto first = Byte(29), second = Byte(6);
    GW_GRImage_struct none{}, destination{};
    HostError error;
    call(first.ref(), withImage ? second.ref() : &none, &destination, withImage ? 77 : 6, &error);
    EXPECT_EQ(error.Take(), kSuccess);
    // The destination struct comes in empty and must come back naming the first image, which then
    // holds the result.
    EXPECT_EQ(destination.image, first.get());
    EXPECT_EQ(Only(first), expected);
  }
}

TEST(PixelOperationExports, EachHostFunctionRunsItsOperation) {
  // The fold over the comma runs the versions one after another, each with fresh images.
  const auto all = [](int expected, auto... versions) {
    (ExpectHostResult(expected, versions), ...);
  };
  all(35, GW_Add, GW_Add2);
  all(23, GW_Subtract, GW_Subtract2, GW_AbsDiff, GW_AbsDiff2);
  all(174, GW_Multiply, GW_Multiply2);
  all(4, GW_Divide);
  all(5, GW_Modulo, GW_Modulo2);
  all(25, GW_LogDiff, GW_LogDiff2);

  // Adds the rounding mode after the error argument, where these functions take it. The quotient
  // 4.83 becomes 5, against the 4 of GW_Divide above.
  const auto rounded = [](auto function) {
    return [=](auto... rest) { function(rest..., OVRA_ROUND_NEAREST); };
  };
  all(5, rounded(GW_Divide2), rounded(GW_Divide3));

  // The flag stands before the error argument, so it needs a wrapper of its own. 0 gives the plain
  // operation and 2 its complement: 255 - 4 = 251, 255 - 31 = 224, 255 - 27 = 228.
  for (const uint8_t invert : {0, 2}) {
    const auto flagged = [=](auto function) {
      return [=](auto a, auto b, auto to, int constant, auto error) {
        function(a, b, to, constant, invert, error);
      };
    };
    all(invert ? 251 : 4, flagged(GW_And), flagged(GW_And2));
    all(invert ? 224 : 31, flagged(GW_Or), flagged(GW_Or2));
    all(invert ? 228 : 27, flagged(GW_Xor), flagged(GW_Xor2));
  }
}

// Without a mask GW_Mask must copy the 100, since the next call works on that result: 100 * 3 / 50
// = 6. A missing divisor is an error instead, because the constant is already the factor.
TEST(PixelOperationExports, TheHostMayOmitAMaskButNoDivisor) {
  const TestImage source = Byte(100), divisor = Byte(50), result;
  const GW_GRImage_struct none{};
  HostError error;
  GW_Mask(source.ref(), &none, result.ref(), &error);
  GW_MulDiv(result.ref(), divisor.ref(), result.ref(), 3, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_EQ(Only(result), 6);
  GW_MulDiv2(source.ref(), &none, result.ref(), 3, &error);
  EXPECT_EQ(error.Take(), kNotAnImage);
}

}  // namespace
