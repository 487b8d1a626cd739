/*
 * Checks StackMean and StackMedian on random images against a plain sum and a sort of the values
 * at each pixel, and on stacks of equal images, which must give that image back.
 */
#include "platform/kernels/stack.h"

#include <numeric>

#include "testing/checks.h"

namespace {

TEST(StackKernels, AgreeWithSumAndSortAlsoInPlace) {
  ForEachType<PixelU8, PixelI16, PixelU16>([]<class P, class T = ValueOf<P>>(P) {
    // 300 images are more than an 8-bit counter holds, so PixelU8 also runs the median with 32-bit
    // counters; 530 columns leave a short strip of 18 after the first 512.
    for (const int count : {1, 2, 3, 41, 300}) {
      std::vector<TestImage> images;
      for (int i = 0; i < count; ++i) images.push_back(RandomImage<P>(530, 2, /*seed=*/i + 1));
      std::vector<Plane<const T>> stack;
      for (const TestImage& image : images) stack.push_back(PixelsOf<P>(image));

      const TestImage mean(P::kType, 530, 2), median(P::kType, 530, 2), result(P::kType, 530, 2);
      for (int y = 0; y < 2; ++y) {
        for (int x = 0; x < 530; ++x) {
          std::vector<T> values;
          for (const auto& plane : stack) values.push_back(plane(x, y));
          std::ranges::sort(values);
          mean.at<P>(x, y) = T(std::accumulate(values.begin(), values.end(), 0) / count);
          median.at<P>(x, y) = values[count / 2];
        }
      }
      StackMean<T>(stack, WritablePixelsOf<P>(result), /*top=*/0);
      EXPECT_TRUE(SamePixels(result, mean)) << count << " images";
      // This overwrites an image of the stack, so it must come after the mean.
      StackMedian<T>(stack, WritablePixelsOf<P>(images[0]), /*top=*/0);
      EXPECT_TRUE(SamePixels(images[0], median)) << count << " images";
    }
  });
}

TEST(StackKernels, AnyNumberOfEqualImagesGivesThatImage) {
  const TestImage image = ImageOf<PixelU16>({{0, 1, 65535}});
  // 1.0 / 49 is rounded down, so without the added half the mean of ones would become 0; 70000 *
  // 65535 needs the 64-bit sums.
  for (const int count : {41, 49, 70000}) {
    const std::vector stack(count, PixelsOf<PixelU16>(image));
    for (const auto combine : {StackMean<uint16_t>, StackMedian<uint16_t>}) {
      const TestImage result(OVRA_IMAGE_U16, 3, 1);
      combine(stack, WritablePixelsOf<PixelU16>(result), /*top=*/0);
      EXPECT_TRUE(SamePixels(result, image)) << count << " images";
    }
  }
}

}  // namespace
