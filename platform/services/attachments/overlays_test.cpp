/*
 * Checks that an overlay follows its image through mirroring, turning, shifting and scaling, and
 * that groups are cleared by name. Marked puts one line off the centre of a small image, and
 * MarkOf reads back where its first point ends up. The expected positions hold for that point and
 * that size only, so a change to Marked means working them out again.
 */
#include "platform/services/attachments/overlays.h"

#include <cmath>

#include "testing/checks.h"

namespace {

// 7 x 4, with a line that starts at (5, 1).
TestImage Marked() {
  TestImage image(OVRA_IMAGE_U8, 7, 4);
  ThrowIfError(OverlayLine(image, {5, 1}, {0, 0}, {}));
  return image;
}

// Where the first point of the only item lies.
std::pair<double, double> MarkOf(const GRImage_struct* image) {
  // The items are copied out, because the Overlay is a temporary that ends with this statement.
  const std::vector<OverlayItem> items = OverlayOf(image).groups.at(0).items;
  EXPECT_EQ(items.size(), 1u);
  // The stored point gives a position only once the item's matrix has been applied.
  const PointDouble point = items.at(0).matrix(items.at(0).points.at(0));
  return {point.x, point.y};
}

TEST(Overlays, FollowEverySymmetry) {
  // In 7 x 4 pixels x mirrors to 6 - x and y to 3 - y, so axis 0 takes (5, 1) to (5, 2), and axis
  // 4 takes it to (3 - 1, 6 - 5) = (2, 1).
  const std::pair<double, double> expected[] = {{5, 2}, {1, 1}, {1, 2}, {1, 5}, {2, 1}};
  for (uint32_t axis = 0; axis < 5; ++axis) {
    const TestImage source = Marked(), mirrored(OVRA_IMAGE_U8, axis < 3 ? 7 : 4, axis < 3 ? 4 : 7);
    ASSERT_EQ(CopyAttributes(source, mirrored), kSuccess);
    ASSERT_EQ(SymmetryAndDuplicateImOverlays(source, mirrored, axis), kSuccess);
    EXPECT_EQ(MarkOf(mirrored), expected[axis]) << axis;
  }
}

TEST(Overlays, QuarterTurnsAreExactDespiteTruncatedOffsets) {
  // Exact centres would need the offset (3 - 1.5, 1.5 - 3) = (1.5, -1.5), which integers cannot
  // hold. With (1, -1) the result must still fall on whole pixels.
  const TestImage source = Marked(), turned(OVRA_IMAGE_U8, 4, 7);
  ASSERT_EQ(RotateAndDuplicateImOverlays(source, turned, 90, false, 1, -1), kSuccess);
  EXPECT_EQ(MarkOf(turned), std::pair(1.0, 1.0));
  ASSERT_EQ(RotateAndDuplicateImOverlays(source, turned, 270, false, 1, -1), kSuccess);
  EXPECT_EQ(MarkOf(turned), std::pair(2.0, 5.0));
}

TEST(Overlays, OtherTurnsAreAboutTheOffsetCentre) {
  // The centre (4, 3) plus the offset gives the pivot (3, 1).
  const TestImage turned(OVRA_IMAGE_U8, 9, 7);
  ASSERT_EQ(RotateAndDuplicateImOverlays(Marked(), turned, 30, false, -1, -2), kSuccess);
  EXPECT_NEAR(MarkOf(turned).first, 4 + std::sqrt(3.0), 1e-12);  // two pixels right of (3, 1)
  EXPECT_NEAR(MarkOf(turned).second, 3 - 1, 1e-12);
}

TEST(Overlays, TransformsApplyInTheirOrder) {
  const TestImage image = Marked();
  ASSERT_EQ(ShiftAndDuplicateImOverlays(image, image, {-1, 2}), kSuccess);
  ASSERT_EQ(ScaleImOverlays(image, 0.5, 3), kSuccess);
  // (5, 1) is shifted to (4, 3) and then scaled to (2, 9). The other order would give (1.5, 5).
  EXPECT_EQ(MarkOf(image), std::pair(2.0, 9.0));
  ASSERT_EQ(CopyAllImageOverlays(TestImage(), image), kSuccess);
  EXPECT_FALSE(OverlayOf(image).HasItems());
}

TEST(Overlays, AnEmptyNameIsOneGroupAndAnEmptyListIsAll) {
  const TestImage image = Marked();
  ASSERT_EQ(OverlayRect(image, {2, 3, 4, 5}, OverlayFill::kFilled, {}, "defects"), kSuccess);
  const std::string_view unnamed[] = {""};
  ASSERT_EQ(ClearOverlays(image, unnamed), kSuccess);
  // MarkOf looks at group 0, so this holds only if clearing removed the unnamed group itself and
  // "defects" moved up.
  EXPECT_EQ(MarkOf(image), std::pair(2.0, 3.0));
  ASSERT_EQ(ClearOverlays(image), kSuccess);
  EXPECT_FALSE(OverlayOf(image).HasItems());
}

}  // namespace
