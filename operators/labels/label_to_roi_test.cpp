/*
 * Checks the traced regions by turning them back into masks and comparing these with the pixels of
 * each label. A second test fixes the order of the refusals, the limit on points and the effect of
 * the image's offset.
 */
#include "operators/labels/label_to_roi.h"

#include "testing/checks.h"
#include "testing/regions.h"

namespace {

TEST(LabelToROI, EachRegionCoversExactlyItsLabel) {
  ForEachType<PixelU8, PixelI16, PixelU16>([]<class P>(P) {
    using Limits = std::numeric_limits<ValueOf<P>>;
    // The smallest value is 0 again in the unsigned types and -32768 in I16.
    const ValueOf<P> values[] = {0, 3, Limits::max(), Limits::min()};
    const TestImage noise = RandomImage<PixelU8>(37, 20);
    const TestImage image = GeneratedImage<P>(
        37, 20, [&](int x, int y) { return values[noise.at<PixelU8>(x / 3, y) % 4]; });
    // 3 is asked for twice, 9 is not in the image and gives an empty region, and 100000 stands for
    // the largest value of each type.
    const std::vector<uint32_t> labels{3, 0, 9, 3, 100000};
    std::vector<ROI_struct> rois(labels.size());
    // Filled with 7, so the zeros expected below must have been written.
    std::vector<uint32_t> cut(labels.size(), 7);
    TypedArray1D<uint32_t> labelsOut;
    ASSERT_EQ(LabelToROIImpl(image, labels, {}, rois, labelsOut, cut), kSuccess);
    EXPECT_TRUE(std::ranges::equal(labelsOut, labels));
    EXPECT_EQ(cut, std::vector<uint32_t>(labels.size()));
    for (size_t i = 0; i < labels.size(); ++i) {
      const TestImage expected = GeneratedImage<PixelU8>(37, 20, [&](int x, int y) {
        return image.at<P>(x, y) == Saturate<ValueOf<P>>(labels[i]);
      });
      EXPECT_TRUE(SamePixels(MaskOf(&rois[i], 37, 20), expected)) << labels[i];
      DestroyROIContours(&rois[i]);
    }
  });
}

TEST(LabelToROI, ChecksInOrderAndLimitsEachLabelAlone) {
  const uint32_t labels[] = {1, 2};
  ROI_struct rois[2] = {};
  uint32_t cut[2];
  TypedArray1D<uint32_t> out;
  const TestImage image = Drawn({"1.1.2"});
  // Each call breaks the rule of the next one as well: missing pixels are reported before the
  // type, and the type before the empty list of labels.
  EXPECT_EQ(LabelToROIImpl(TestImage(OVRA_IMAGE_FLOAT), {}, {}, rois, out, cut), kNoPixels);
  EXPECT_EQ(LabelToROIImpl(TestImage(OVRA_IMAGE_FLOAT, 1, 1), {}, {}, rois, out, cut),
            kTypeNotSupported);
  EXPECT_EQ(LabelToROIImpl(image, {}, {}, rois, out, {}), kBadLabel);
  // Two labels, but room for only one flag.
  EXPECT_EQ(LabelToROIImpl(image, labels, {}, rois, out, {cut, 1}), kBadLabel);

  ASSERT_EQ(SetOffset(image, 10, 20), kSuccess);
  ASSERT_EQ(LabelToROIImpl(image, labels, {.pointLimit = 3}, rois, out, cut), kSuccess);
  // Label 1 has two separate pixels, more than 3 points can outline, while the single pixel of
  // label 2 fits. Being cut in one region does not carry over to the next.
  EXPECT_EQ(std::pair(cut[0], cut[1]), std::pair(1u, 0u));
  // Label 2 is at x = 4, so the offset of (10, 20) puts it at 14..15 and 20..21, with the right
  // and bottom ends exclusive.
  EXPECT_EQ(WordsOf(rois[1].bounds), (std::vector{14, 20, 15, 21}));
  for (ROI_struct& roi : rois) DestroyROIContours(&roi);
}

}  // namespace
