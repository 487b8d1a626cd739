/*
 * Tests stack averages and medians through the exported functions, covering pixel values,
 * refusals, the host's arrays of references and calls from two threads that swap their images.
 */
#include <thread>

#include "gw/stacks.h"
#include "ovra/stacks.h"
#include "testing/checks.h"

namespace {

TEST(ImageStacks, TheMedianRemovesAPassingObject) {
  ForEachType<PixelU8, PixelI16, PixelU16>([]<class P>(P) {
    const TestImage scene = RandomImage<P>(90, 7);
    const std::vector<TestImage> frames(41, scene);
    const std::vector<GRImage_struct*> stack(frames.begin(), frames.end());
    const TestImage mean(P::kType);
    EXPECT_TRUE(ovraComputeAverageImage(stack.data(), 41, mean));
    EXPECT_TRUE(SamePixels(mean, scene));

    // The bar starts at column i in frame i, so it covers a given column in at most 20 of the 41
    // frames. The median is the 21st value in order and therefore still the scene's.
    for (int i = 0; i < 41; ++i) std::fill_n(&frames[i].at<P>(i, 3), 20, 250);
    // The destination is itself in the stack, so its pixels must be read before they are
    // overwritten.
    EXPECT_TRUE(ovraComputeMedianImage(stack.data(), 41, frames[9]));
    EXPECT_TRUE(SamePixels(frames[9], scene));
  });
}

TEST(ImageStacks, Refusals) {
  const TestImage a = Drawn({"1"}), wider = Drawn({"11"}), real(OVRA_IMAGE_FLOAT, 1, 1), result;
  const auto median = [&](std::vector<GRImage_struct*> stack, GRImage_struct* to) {
    return Outcome(ovraComputeMedianImage(stack.data(), int(stack.size()), to));
  };
  EXPECT_EQ(median({a, a}, result), kTooFewImagesForMedian);
  EXPECT_EQ(median({a, a, nullptr}, result), kNotAnImage);
  EXPECT_EQ(median({a, a, wider}, result), kSizesDiffer);
  EXPECT_EQ(median({a, a, real}, result), kTypesDiffer);
  // The types agree here, yet only integer images are combined.
  EXPECT_EQ(median({real, real, real}, real), kTypesDiffer);
  EXPECT_EQ(median({a, a, a}, nullptr), kNullPointer);
}

TEST(ImageStacks, HostFunctionsTakeAnArrayOfReferences) {
  const TestImage a = Drawn({"19"}), b = Drawn({"21"}), c = Drawn({"88"}), result;
  using Stack = HostArray<GW_GRImage_struct>;
  HostError error;
  GW_ComputeAverageImage(Stack{{a}, {b}}, result.ref(), &error);
  // By pixel, (1 + 2) / 2 is truncated to 1, and (9 + 1) / 2 is 5.
  EXPECT_TRUE(SamePixels(result, Drawn({"15"})));
  GW_ComputeMedianImage(Stack{{a}, {b}, {c}}, result.ref(), &error);
  EXPECT_TRUE(SamePixels(result, Drawn({"28"})));
  EXPECT_EQ(error.Take(), kSuccess);
  GW_ComputeAverageImage(Stack{{nullptr}}, result.ref(), &error);
  EXPECT_EQ(error.Take(), kTooFewImagesForAverage);
}

// Each thread reads the image that the other writes. If both locked their source first and then
// waited for the destination, neither could go on; the 500 rounds make such an overlap likely.
TEST(ImageStacksThreads, CrossedImagesDoNotDeadlock) {
  const TestImage a = Drawn({"1"}), b = Drawn({"1"});
  const auto average = [](GRImage_struct* from, GRImage_struct* to) {
    GRImage_struct* const stack[] = {from, from};
    for (int i = 0; i < 500; ++i) ASSERT_TRUE(ovraComputeAverageImage(stack, 2, to));
  };
  const std::jthread other(average, a.get(), b.get());
  average(b, a);
}

}  // namespace
