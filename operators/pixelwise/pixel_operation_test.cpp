/*
 * Tests the layer beneath the exported functions. ImageArithmeticImpl is called with whole images
 * to check types, sizes, attachments and threads, while the row functions of the three families
 * get records made by RecordOf. The latter shows that a record can describe a part of an image,
 * and that a family leaves foreign operation codes alone.
 */
#include "operators/pixelwise/pixel_operation.h"

#include "operators/pixelwise/arithmetic.h"
#include "operators/pixelwise/comparison.h"
#include "operators/pixelwise/logic.h"
#include "platform/services/attachments/custom_data.h"
#include "testing/checks.h"

namespace {

using enum PixelOperation;

TEST(PixelOperation, TypeRulesAndHowFarARefusedCallGets) {
  // These enumerators are passed as image types, so their order is what gives them meaning.
  enum : uint32_t { U8, I16, Float, Complex, RGB32, HSL32, RGB64, U16 };
  struct Case {
    uint32_t first, second, destination;
    bool promotion;
    Status status;
    bool resized;
  };
  for (const Case& c :
       {Case{U8, Float, Float, true, kSuccess, true}, Case{U16, RGB64, RGB64, true, kSuccess, true},
        Case{U8, Float, U8, true, kTypesDiffer, false},
        Case{U8, Float, Float, false, kTypesDiffer, false},
        Case{I16, U16, U16, true, kTypesDiffer, false},
        Case{I16, U16, I16, true, kTypesDiffer, true},
        Case{RGB32, Float, RGB32, true, kTypesDiffer, true},
        Case{U8, HSL32, HSL32, true, kTypeNotSupported, true},
        Case{Complex, Complex, Complex, true, kTypeNotSupported, true}}) {
    SCOPED_TRACE(testing::Message()
                 << "types " << c.first << ", " << c.second << ", " << c.destination);
    // The result starts without size. If it ends with the size of the first image, the call got
    // past the type checks and was refused, if at all, by the row function.
    const TestImage first(c.first, 3, 2), second(c.second, 3, 2), result(c.destination);
    EXPECT_EQ(ImageArithmeticImpl(first, second, result, 0, kAdd, c.promotion), c.status);
    EXPECT_EQ(SameSize(result, first), c.resized);
  }
}

// The other operand comes back unchanged whatever the operation: nothing minus an image is not
// negated, and an image times nothing is not 0. Two empty operands give an empty result, even
// where the destination had pixels before.
TEST(PixelOperation, AnOperandWithoutSizeGivesTheOther) {
  const TestImage none, image = Drawn({"12", "34"}), result, other;
  EXPECT_EQ(ImageArithmeticImpl(none, image, result, 0, kSubtract), kSuccess);
  EXPECT_TRUE(SamePixels(result, image));
  EXPECT_EQ(ImageArithmeticImpl(image, none, other, 0, kMultiply), kSuccess);
  EXPECT_TRUE(SamePixels(other, image));
  EXPECT_EQ(ImageArithmeticImpl(none, result, result, 0, kAdd), kSuccess);
  EXPECT_TRUE(SamePixels(result, image));
  EXPECT_EQ(ImageArithmeticImpl(none, none, result, 0, kAdd), kSuccess);
  EXPECT_TRUE(SameSize(result, none));
  EXPECT_EQ(ImageArithmeticImpl(image, Drawn({"12"}), result, 0, kAdd), kSizesDiffer);
  EXPECT_EQ(ImageArithmeticImpl(image, nullptr, result, 0, kAdd), kNotAnImage);
}

TEST(PixelOperation, OnlyAConstantKeepsTheCustomData) {
  const TestImage source = Drawn({"12"}), result;
  ASSERT_EQ(WriteCustomData(source, "lot", "7", 1), kSuccess);
  for (const PixelOperation operation : {kAddConstant, kAdd}) {
    // Starts at -1, so a call that leaves it alone matches neither expected value. The constant
    // form runs first, and the same result image must then lose the key in the second pass.
    int32_t kept = -1;
    EXPECT_EQ(ImageArithmeticImpl(source, source, result, 1, operation), kSuccess);
    EXPECT_EQ(HasCustomDataKey(result, "lot", &kept), kSuccess);
    EXPECT_EQ(kept, operation == kAddConstant);
  }
}

TEST(PixelOperation, ARecordMayNameAPartAndRepeatARow) {
  const auto image = Drawn({"5555", "6666", "7777"}), row = Drawn({"1234"});
  PixelOperationRecord record = RecordOf(kSubtract, image, row, image);
  // Each row now meets the same 1234. The part covers columns 1 and 2 of rows 1 and 2, so 66 - 23
  // gives 43 and 77 - 23 gives 54, digit by digit; the pixels around it must not change.
  record.secondStep = 0;
  EXPECT_EQ(RunArithmeticOperation(record.Part(1, 1, 2, 2)), kSuccess);
  EXPECT_TRUE(SamePixels(image, Drawn({"5555", "6436", "7547"})));
}

// Codes 0 to 15 are comparisons, 27 to 41 and 44 logic, and 16 to 26, 42 and 43 arithmetic; 45 and
// 46 belong to nobody. Each code goes to the families that do not own it, and the 99 must survive.
// The status is dropped because the pixels are what counts here.
TEST(PixelOperation, EachFamilyLeavesTheOperationsOfOthersAlone) {
  const auto image = Drawn({"12"}), result = Drawn({"99"});
  for (uint32_t code = 0; code < 47; ++code) {
    const auto record = RecordOf(PixelOperation(code), image, image, result);
    const bool logic = (code >= 27 && code <= 41) || code == 44;
    if (code > 15) (void)CopyCompareOperatorArgs(record);
    if (code < 16 || logic || code > 44) (void)RunArithmeticOperation(record);
    if (!logic) (void)RunConcurrentLogic(record);
    EXPECT_TRUE(SamePixels(result, Drawn({"99"}))) << code;
  }
}

// A row of 1500 colour pixels takes 6000 bytes, more than one strip of 4096, so rows are split as
// well as shared out. The three steps cover a widened grey operand, a constant in place and a
// destination that is the second operand.
TEST(PixelOperationThreads, AllCoresGiveWhatOneGives) {
  const auto colour = RandomImage<PixelRGB32>(1500, 203), grey = RandomImage<PixelU8>(1500, 203, 2);
  const auto onCores = [&](uint32_t count) {
    const ScopedCores cores(count);
    TestImage result(OVRA_IMAGE_RGB32);
    EXPECT_EQ(ImageArithmeticImpl(colour, grey, result, 0, kAbsoluteDifference), kSuccess);
    EXPECT_EQ(ImageArithmeticImpl(result, nullptr, result, 0x010203, kAddConstant), kSuccess);
    EXPECT_EQ(ImageArithmeticImpl(colour, result, result, 0, kSubtract), kSuccess);
    return result;
  };
  EXPECT_TRUE(SamePixels(onCores(0), onCores(1)));
}

}  // namespace
