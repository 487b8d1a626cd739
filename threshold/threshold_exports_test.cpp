/*
 * Calls the plain threshold through both of its entry points and checks how they treat flags,
 * missing images and missing ranges.
 */
#include "gw/threshold.h"
#include "ovra/threshold.h"
#include "testing/checks.h"

namespace {

TEST(ThresholdExports, CFunctionReadsOnlyTheLowByteOfItsFlag) {
  const TestImage source = Drawn({"1357"}), result;
  EXPECT_EQ(Outcome(ovraThreshold(result, source, 3, 5, /*useNewValue=*/1, 9)), kSuccess);
  EXPECT_TRUE(SamePixels(result, Drawn({".99."})));
  // The low byte of 256 is 0, so the pixels from 3 to 5 keep their values instead of becoming 9.
  EXPECT_EQ(Outcome(ovraThreshold(result, source, 3, 5, /*useNewValue=*/256, 9)), kSuccess);
  EXPECT_TRUE(SamePixels(result, Drawn({".35."})));
  EXPECT_EQ(Outcome(ovraThreshold(nullptr, source, 3, 5, 1, 9)), kNotAnImage);
}

TEST(ThresholdExports, HostFunctionWorksInPlaceWithoutADestination) {
  const TestImage source = Drawn({"1357"}), result;
  const GW_FloatRange range{3, 5};
  HostError error;
  // With an image in the destination the source stays as it is, which the next call relies on.
  GW_Threshold(source.ref(), result.ref(), &range, 9, /*useNewValue=*/true, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_TRUE(SamePixels(result, Drawn({".99."})));

  GW_GRImage_struct destination{};
  GW_Threshold(source.ref(), &destination, &range, 9, /*useNewValue=*/false, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  // An empty destination receives the source's own image, and the result replaces the source's
  // pixels.
  EXPECT_EQ(destination.image, source.get());
  EXPECT_TRUE(SamePixels(source, Drawn({".35."})));

  // The missing range is reported as an error before anything reads it.
  GW_Threshold(source.ref(), result.ref(), nullptr, 9, true, &error);
  EXPECT_EQ(error.Take(), kNullPointer);
}

}  // namespace
