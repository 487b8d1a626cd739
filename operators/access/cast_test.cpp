/*
 * Tests the casts from four sides: each pair of pixel types against the plain conversion, the
 * choice between plain, shift and lookup, what stays untouched after a failure or a cast to the
 * same type, and the host's way of passing tables and empty images.
 */
#include "ovra/cast.h"

#include "gw/cast.h"
#include "ovra/pixels.h"
#include "platform/services/images/convert.h"
#include "testing/checks.h"
#include "testing/extra_info.h"

namespace {

TEST(Cast, EveryPairOfTypesInPlaceAndApart) {
  // Relies on the type numbers being consecutive from OVRA_IMAGE_U8 to OVRA_IMAGE_U16.
  for (uint32_t from = OVRA_IMAGE_U8; from <= OVRA_IMAGE_U16; ++from) {
    for (uint32_t to = OVRA_IMAGE_U8; to <= OVRA_IMAGE_U16; ++to) {
      SCOPED_TRACE(testing::Message() << from << " to " << to);
      const TestImage source = RandomImage(from, 19, 3), expected(to), apart;
      // A border and an offset other than 0 make it visible whether the result takes them over.
      ThrowIfError(ResizeBorder(source, 2));
      ThrowIfError(SetOffset(source, 5, 6));
      ThrowIfError(Convert(source, expected));
      ASSERT_TRUE(ovraCast(apart, source, to, nullptr, 0));
      // The cast in place comes last because it replaces the source that the other two conversions
      // read.
      ASSERT_TRUE(ovraCast(nullptr, source, to, nullptr, 0));
      for (const GRImage_struct* result : {apart.get(), source.get()}) {
        EXPECT_TRUE(SamePixels(result, expected));
        EXPECT_EQ(std::pair(result->border, result->yOffset), std::pair(2, 6));
      }
    }
  }
}

TEST(Cast, WhichWayAPixelTakes) {
  // As a mode, -1 selects ovraCast, which has no mode argument, instead of ovraCast2.
  constexpr int kFirstVersion = -1, kLookedUp = 77;
  // Every entry is 77, so a looked-up pixel shows as such whatever its index. The length is enough
  // for 16 bits, and a U8 source uses the first 256.
  const std::vector<float> table(65536, kLookedUp);
  constexpr uint32_t kU8 = OVRA_IMAGE_U8, kI16 = OVRA_IMAGE_I16, kU16 = OVRA_IMAGE_U16,
                     kFloat = OVRA_IMAGE_FLOAT;
  struct Case {
    const char* name;
    uint32_t from, to;
    int mode;
    bool lookup;
    int shift;
    float in, out;
  };
  // The inputs are chosen so that the ways give different results. A shift of 12 acts as 8 and
  // turns 0x1200 into 0x12. A shift of -1 still beats the table, because it is not 0, and then
  // leaves 200 as it is. In shift mode 4 bits turn 0x120 into 0x12, while plain mode ignores the 4
  // and scales 0x1200 by the bit depth.
  const Case cases[] = {
      {"I16 is not scaled", kI16, kU8, kFirstVersion, false, 0, 200, 200},
      {"I16 is limited", kI16, kU8, kFirstVersion, false, 0, -200, 0},
      {"U16 has 16 bits", kU16, kU8, kFirstVersion, false, 0, 0x1200, 0x12},
      {"lookup without a shift", kI16, kU8, kFirstVersion, true, 0, -5, kLookedUp},
      {"a shift of at most 8 wins", kI16, kU8, kFirstVersion, true, 12, 0x1200, 0x12},
      {"a negative shift is 0", kU16, kU8, kFirstVersion, true, -1, 200, 200},
      {"lookup from U8", kU8, kI16, kFirstVersion, true, 3, 9, kLookedUp},
      {"lookup to float", kU16, kFloat, kFirstVersion, true, 0, 9, kLookedUp},
      {"no lookup between 16 bits", kU16, kI16, kFirstVersion, true, 0, 9, 9},
      {"no lookup from float", kFloat, kU8, kFirstVersion, true, 0, 9, 9},
      {"no lookup to the same type", kU8, kU8, kFirstVersion, true, 0, 9, 9},
      {"plain mode", kU16, kU8, OVRA_CAST_PLAIN, true, 4, 0x1200, 0x12},
      {"shift mode", kU16, kU8, OVRA_CAST_SHIFT, true, 4, 0x120, 0x12},
      {"lookup mode", kU16, kU8, OVRA_CAST_LOOKUP, true, 4, 65535, kLookedUp},
      {"the mode counts only to U8", kU16, kFloat, 5, true, 0, 9, kLookedUp},
  };
  for (const Case& c : cases) {
    const TestImage image(c.from, 1, 1), result;
    const float* lookup = c.lookup ? table.data() : nullptr;
    // Serves as input first and is then overwritten with the result.
    PixelValue pixel{.grey = c.in};
    ASSERT_TRUE(ovraSetPixel(image, {0, 0}, pixel));
    EXPECT_TRUE(c.mode == kFirstVersion ? ovraCast(result, image, c.to, lookup, c.shift)
                                        : ovraCast2(result, image, c.to, c.mode, lookup, c.shift))
        << c.name;
    ASSERT_TRUE(ovraGetPixel(result, {0, 0}, &pixel));
    EXPECT_EQ(pixel.grey, c.out) << c.name;
  }
}

TEST(Cast, NothingChangesWhenItFailsOrHasNothingToDo) {
  const ScopedClasses<TestTemplate> classes;
  // The second image is the one worked on; the first stays as the reference for the last check.
  const TestImage original = RandomImage<PixelU16>(3, 2), image = original;
  TestTemplate::Attach(image, std::make_shared<std::string>("learnt"));
  EXPECT_EQ(Outcome(ovraCast(nullptr, image, 8, nullptr, 0)), kTypeNotSupported);
  // A cast in place to the same type must succeed and keep the attached template, which the next
  // line looks for.
  EXPECT_EQ(Outcome(ovraCast(nullptr, image, OVRA_IMAGE_U16, nullptr, 0)), kSuccess);
  EXPECT_EQ(KindsOf(image), kInfoPatternTemplate);
  // The mode asks for a table that is not there, so it fails instead of falling back to the plain
  // conversion.
  EXPECT_EQ(Outcome(ovraCast2(nullptr, image, OVRA_IMAGE_U8, 2, nullptr, 0)), kNoLookupTable);
  // The same mode 5 passes in the table of cases above, where the target is float and the mode is
  // not consulted.
  EXPECT_EQ(Outcome(ovraCast2(nullptr, image, OVRA_IMAGE_U8, 5, nullptr, 0)), kBadCastMode);
  EXPECT_TRUE(SamePixels(image, original));
}

TEST(Cast, HostFunctions) {
  const TestImage image = Drawn({".19"}), result;
  GW_GRImage_struct none{};
  HostError error;
  // The pixels are 0, 1 and 9 and the table has two entries: 0 gives 16, 1 gives 32, and 9, beyond
  // the end, takes the last entry, 32.
  GW_CastImage(image.ref(), &none, OVRA_IMAGE_U16, HostArray<float>{16, 32}, 0, &error);
  EXPECT_TRUE(SamePixels(image, ImageOf<PixelU16>({{16, 32, 32}})));
  // Continues with the U16 image just made: 16 and 32 shifted by 4 bits are 1 and 2.
  GW_CastImage2(image.ref(), result.ref(), OVRA_IMAGE_U8, OVRA_CAST_SHIFT, nullptr, 4, &error);
  EXPECT_TRUE(SamePixels(result, Drawn({"122"})));
  EXPECT_EQ(error.Take(), kSuccess);
}

}  // namespace
