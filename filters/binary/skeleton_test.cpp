/*
 * Checks thinning in two ways. The connected method is compared pixel by pixel with a slow
 * reference that rebuilds the image for one pattern at a time. Otherwise the tests look at what is
 * left: the number of connected pieces, whether an erosion still finds anything, and how long a
 * line remains.
 */
#include "frame/regions/labelled_runs.h"
#include "gw/binary.h"
#include "ovra/binary.h"
#include "testing/checks.h"
#include "testing/plain_filters.h"

namespace {

// Whole passes over an image whose border is 0.
TestImage ThinnedPlainly(TestImage image) {
  const std::pair<int, int> patterns[] = {{308, 73}, {432, 11}, {464, 7},  {216, 38},
                                          {89, 292}, {27, 416}, {23, 448}, {54, 200}};
  // The number of rounds is fixed, with no test for change, so larger or thicker sources may need
  // more.
  for (int round = 0; round < 20; ++round) {
    for (const auto& pattern : patterns) {
      // The new image is complete before it replaces the one being read, so a deletion cannot
      // affect its neighbours within the same pass.
      image = WithBorder(GeneratedImage<PixelU8>(image->width, image->height, [&](int x, int y) {
        int code = 0;
        // Bits run down the columns from the right: bit 7 gives x - 1 and y, the left neighbour.
        for (int bit = 0; bit < 9; ++bit)
          code |= (PixelsOf<PixelU8>(image)(x + 1 - bit / 3, y - 1 + bit % 3) != 0) << bit;
        // For {308, 73} a set pixel goes if the three below it are set and the three above are
        // clear.
        return (code & 16) && (code & (pattern.first | pattern.second)) != pattern.first;
      }));
    }
  }
  return image;
}

TEST(Skeleton, EqualsWholePassesAndKeepsTheParticles) {
  // In the image one column wide, all side neighbours come from the border.
  for (const TestImage& source :
       {Speckled(31, 20, 0.5), Speckled(31, 20, 0.95), Speckled(1, 9, 0.8)}) {
    const TestImage result;
    ASSERT_TRUE(ovraSkeleton(result, source, OVRA_SKELETON_CONNECTED));
    EXPECT_TRUE(SamePixels(result, ThinnedPlainly(source)));
    EXPECT_EQ(LabelledRuns(result, true).count(), LabelledRuns(source, true).count());
  }
}

TEST(Skeleton, LeavesNoSolidCoreInThickParticles) {
  for (const int method : {OVRA_SKELETON_CONNECTED, OVRA_SKELETON_LOOSE}) {
    const TestImage image = DiscImage(600, 600, {{300, 300, 290}});
    ASSERT_TRUE(ovraSkeleton(image, image, method));
    EXPECT_GE(LabelledRuns(image, true).count(), 1);
    ASSERT_TRUE(ovraMorphology(image, image, MorphErosion, nullptr));
    EXPECT_EQ(LabelledRuns(image, true).count(), 0);
  }
}

TEST(Skeleton, OfTheBackgroundFencesEachParticle) {
  const TestImage image = DiscImage(60, 30, {{15, 15, 6}, {45, 15, 6}});
  HostError error;
  GW_Skeleton(image.ref(), image.ref(), OVRA_SKELETON_OF_BACKGROUND, &error);
  EXPECT_EQ(LabelledRuns(image, true).count(), 1);
  // Zones are joined through sides only, so a fence with diagonal steps still parts them.
  const LabelledRuns zones(Combined<PixelU8>(std::logical_not(), image), false);
  // A disc of radius 6 spans 13 pixels, so a longer run shows that the fence stands clear of it.
  EXPECT_EQ(std::ranges::count_if(zones.row(15), [](auto run) { return run.end - run.begin > 13; }),
            2);
  EXPECT_EQ(Outcome(ovraSkeleton(image, image, -1)), kUnknownSkeletonMethod);
  GW_Skeleton(image.ref(), image.ref(), 3, &error);
  EXPECT_EQ(error.Take(), kBadSkeletonMethod);
}

TEST(Skeleton, OfTheBackgroundShortensOpenLinesByAFewPixels) {
  const TestImage object = WithBorder(GeneratedImage<PixelU8>(
                      140, 40, [](int x, int y) { return y != 20 || x > 100; })),
                  lines;
  ASSERT_TRUE(ovraSkeleton(lines, object, OVRA_SKELETON_OF_BACKGROUND));
  const auto row = PixelsOf<PixelU8>(lines).line(20);
  // Without the rim column the line covers x = 1 to 100; its open end loses a pixel per pass, and
  // 100 - 24 = 76.
  EXPECT_EQ(std::ranges::count(row.subspan(1, 138), 1), 76);  // three rounds of eight passes
}

}  // namespace
