/*
 * Checks CompareOperatorImpl against Plain, a slow model in doubles that saturates to the pixel
 * type once, at the very end. Even codes combine two images, odd codes an image and a constant.
 * Both tests repeat for the grey types, and ChannelsAre asks the model for the value of a channel
 * from the same inputs that the operator had.
 */
#include "operators/pixelwise/comparison.h"

#include "testing/channels.h"
#include "testing/checks.h"

namespace {

template <class T>
T Plain(uint32_t code, double a, double b) {
  // Only the integer mean uses this. A U8 pair rounds up, so 2 and 3 give floor(6 / 2) = 3, while
  // a U16 pair gives floor(5 / 2) = 2. With a constant, unsigned types round up if it fits the
  // type: 300 does not fit U8, so a pixel of 2 gives floor(302 / 2) = 151 and 1 gives floor(301 /
  // 2) = 150.
  const bool up = std::is_unsigned_v<T> && (code == 0 ? sizeof(T) == 1 : Saturate<T>(b) == b);
  const double results[] = {std::is_integral_v<T> ? std::floor((a + b + up) / 2) : (a + b) / 2,
                            std::min(a, b),
                            std::max(a, b),
                            a < b ? 0 : a,
                            a <= b ? 0 : a,
                            a == b ? 0 : a,
                            a >= b ? 0 : a,
                            a > b ? 0 : a};
  // Codes 2n and 2n + 1 share rule n: 6 and 7 both use a < b ? 0 : a.
  return Saturate<T>(results[code / 2]);
}

TEST(Comparison, TwoImagesAgreeWithThePlainRules) {
  ForEachGreyType([]<class P>(P) {
    for (const uint32_t second : {P::kType, PixelU8::kType}) {
      const auto a = AwkwardImage(P::kType, 101, 9, 1), b = AwkwardImage(second, 101, 9, 2);
      const TestImage result(P::kType);
      for (uint32_t code = 0; code < 16; code += 2) {
        ASSERT_EQ(CompareOperatorImpl(a, b, result, 0, PixelOperation(code)), kSuccess);
        ASSERT_TRUE(SameSize(a, result));
        EXPECT_TRUE(ChannelsAre(result,
                                [&](int x, int y, int k) {
                                  return Plain<ValueOf<P>>(code, ChannelAt(a, x, y, k),
                                                           ChannelAt(b, x, y, k));
                                }))
            << "operation " << code << ", types " << P::kType << " and " << second;
      }
    }
  });
}

TEST(Comparison, ConstantsMayLieOutsideThePixelRange) {
  ForEachGreyType([]<class P>(P) {
    const auto source = AwkwardImage(P::kType, 101, 3, 1), result = source;
    for (const float constant :
         {0.f, 3.9f, -2.9f, 255.f, 300.f, -32768.f, -40000.f, 65535.f, 70000.f, 1e10f, -INFINITY}) {
      // Integer types drop the fraction towards zero, so -2.9 acts as -2, not -3. The constant is
      // not clamped: against 300 a U8 pixel of 255 is still the smaller, and code 7 turns it into
      // 0, where a constant clamped to 255 would have kept it.
      const double b = P::kType == OVRA_IMAGE_FLOAT ? constant : std::trunc(constant);
      for (uint32_t code = 1; code < 16; code += 2) {
        ASSERT_EQ(CompareOperatorImpl(source, nullptr, result, constant, PixelOperation(code)),
                  kSuccess);
        EXPECT_TRUE(ChannelsAre(result,
                                [&](int x, int y, int k) {
                                  return Plain<ValueOf<P>>(code, ChannelAt(source, x, y, k), b);
                                }))
            << "operation " << code << ", type " << P::kType << ", constant " << constant;
      }
    }
  });
}

}  // namespace
