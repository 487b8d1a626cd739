/*
 * Compares the logic operators with a plain 64-bit model, bit for bit, and checks which types they
 * refuse. Plain takes the numeric operation codes, so the test also pins the order of the
 * PixelOperation values that it covers.
 */
#include "operators/pixelwise/logic.h"

#include "testing/checks.h"

namespace {

using enum PixelOperation;

uint64_t Plain(uint32_t code, uint64_t a, uint64_t b) {
  // Code 41 writes b where a is 0, and 44 where it is not: for 44 and a = 5 both comparisons are
  // false, thus equal, and b is chosen.
  if (code > 40) return (a == 0) == (code == 41) ? b : 0;
  const uint64_t results[] = {a & b, ~(a & b), a | b, ~(a | b), a ^ b, ~(a ^ b), a & ~b};
  // Codes go in pairs, images then constant: 29 and 30 both give index 1. The model's surplus high
  // bits fall away when the result is stored in a pixel.
  return results[(code - 27) / 2];
}

TEST(Logic, EveryBitOfEveryTypeTakesPart) {
  constexpr int kWidth = 1031;
  // Its eight bytes all differ, so a constant cut at the wrong end shows up; one byte of it must
  // be 0xEF.
  constexpr int64_t kConstant = 0x7123'4567'89AB'CDEF;
  for (const uint32_t type : {0, 1, 4, 5, 6, 7}) {
    ForPixelSize(type, [&]<class P>(P) {
      const auto a = RandomImage(type, kWidth, 2, 1), b = RandomImage(type, kWidth, 2, 2),
                 result = a;
      // Random wide pixels are hardly ever 0, and codes 41 and 44 need one that is.
      a.at<P>(5, 1) = 0;
      for (const uint32_t code : {27, 28, 29, 30, 31, 32, 33, 34, 35, 36, 37, 38, 39, 40, 41, 44}) {
        const bool twoImages = code < 40 && code % 2;
        ASSERT_EQ(LogicalOperationImpl(a, twoImages ? b.get() : nullptr, result, kConstant,
                                       PixelOperation(code)),
                  kSuccess);
        auto expected = AllPixels<P>(a);
        const auto second = AllPixels<P>(b);
        for (size_t i = 0; i < expected.size(); ++i)
          expected[i] = Plain(code, expected[i], twoImages ? second[i] : kConstant);
        EXPECT_TRUE(AllPixels<P>(result) == expected) << "operation " << code << ", type " << type;
      }
    });
  }
}

TEST(Logic, RefusesFloatsAndMixedTypesBeforeItChangesAnything) {
  const TestImage real(OVRA_IMAGE_FLOAT, 2, 2), words(OVRA_IMAGE_U16, 2, 2),
      bytes(OVRA_IMAGE_U8, 2, 2);
  const TestImage result(OVRA_IMAGE_U16);
  EXPECT_EQ(LogicalOperationImpl(real, nullptr, result, 1, kAndConstant), kTypeNotSupported);
  EXPECT_EQ(LogicalOperationImpl(words, bytes, result, 0, kAnd), kTypesDiffer);
  // The inputs agree here; it is the U16 destination that does not fit.
  EXPECT_EQ(LogicalOperationImpl(bytes, bytes, result, 0, kAnd), kTypesDiffer);
  EXPECT_EQ(result->width, 0);
  EXPECT_EQ(RunConcurrentLogic(RecordOf(kAnd, words, bytes, words)), kTypesDiffer);
  EXPECT_EQ(RunConcurrentLogic(RecordOf(kAnd, real, real, real)), kTypeNotSupported);
}

}  // namespace
