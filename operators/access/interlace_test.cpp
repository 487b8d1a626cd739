/*
 * Tests weaving and separating on small drawn frames whose rows can be told apart, then on random
 * images of several types. Covered are fields of unequal size, a missing field, and a frame that
 * is also one of its fields. Later steps reuse images that earlier ones have written.
 */
#include "gw/copy.h"
#include "ovra/copy.h"
#include "platform/services/attachments/overlays.h"
#include "testing/checks.h"
#include "testing/extra_info.h"

namespace {

TEST(Interlace, CombinesWhatBothFieldsHave) {
  const TestImage even = Drawn({"123", "456"}), odd = Drawn({"78", "91", "23"}), frame;
  // The smaller width is 2 and the smaller height 2, so the frame is 2 x 4 and the odd field's
  // third row is left out.
  const TestImage expected = Drawn({"12", "78", "45", "91"});
  ThrowIfError(OverlayLine(frame, {0, 0}, {1, 1}, {}));
  EXPECT_TRUE(ovraInterlaceCombine(frame, odd, even));
  EXPECT_TRUE(SamePixels(frame, expected));
  EXPECT_EQ(KindsOf(frame), 0u);

  HostError error;
  GW_Interlace(frame.ref(), nullptr, even.ref(), /*separate=*/0, &error);
  GW_Interlace(frame.ref(), nullptr, nullptr, /*separate=*/0, &error);
  // The single field gave each row twice, and the call with no fields changed nothing.
  EXPECT_TRUE(SamePixels(frame, Drawn({"123", "123", "456", "456"})));
  GW_Interlace(even.ref(), even.ref(), odd.ref(), /*separate=*/0, &error);
  EXPECT_TRUE(SamePixels(even, expected));
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_EQ(Outcome(ovraInterlaceCombine(frame, TestImage(OVRA_IMAGE_I16), even)), kTypesDiffer);
}

TEST(Interlace, SeparatesAlsoIntoTheFrame) {
  const TestImage frame = Drawn({"12", "34", "56", "78", "99"}), field;
  HostError error;
  GW_Interlace(frame.ref(), field.ref(), nullptr, /*separate=*/1, &error);
  // Half of 5 rows is 2, so the fifth row "99" reaches no field.
  EXPECT_TRUE(SamePixels(field, Drawn({"12", "56"})));
  EXPECT_TRUE(ovraInterlaceSeparate(frame, /*odd=*/field, /*even=*/frame));
  EXPECT_TRUE(SamePixels(frame, Drawn({"12", "56"})));
  EXPECT_TRUE(SamePixels(field, Drawn({"34", "78"})));
  EXPECT_TRUE(ovraInterlaceSeparate(Drawn({"12"}), field, nullptr));
  // A frame of one row has no pair of rows, which leaves the field empty.
  EXPECT_FALSE(HasPixels(field));
}

TEST(InterlaceThreads, CombiningUndoesSeparating) {
  for (uint32_t type : {OVRA_IMAGE_U8, OVRA_IMAGE_U16, OVRA_IMAGE_RGB32, OVRA_IMAGE_COMPLEX}) {
    // The height of 602 is even, so separating drops no row and the round trip can be exact.
    const TestImage frame = RandomImage(type, 701, 602), even(type), odd(type), result(type);
    EXPECT_TRUE(ovraInterlaceSeparate(frame, odd, even) && ovraInterlaceCombine(result, odd, even));
    EXPECT_TRUE(SamePixels(result, frame));
  }
}

}  // namespace
