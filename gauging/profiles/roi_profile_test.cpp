/*
 * Checks the outline walk by reading pixel positions back out of the grey levels. One test runs a
 * table of contours through the C interface, another follows a sector pixel by pixel through
 * ROIProfileImpl, and the last passes no region through the host's interface.
 */
#include "gauging/profiles/roi_profile.h"

#include <cmath>

#include "gw/profiles.h"
#include "testing/checks.h"

namespace {

using Floats = std::vector<float>;

// A pixel's value is its row and its column, as two digits.
TestImage Numbered() {
  // Column 3 of row 4 holds 43, so a list of values spells out the path.
  return GeneratedImage<PixelU8>(10, 10, [](int x, int y) { return 10 * y + x; });
}

TEST(RoiProfile, WalksEachKindOfContour) {
  struct Case {
    uint32_t kind;
    std::vector<int32_t> words;
    Floats values;
    Status status = kSuccess;
  };
  const auto image = Numbered();
  // The rectangle 40 wide fails because its right side, at column 39, lies wholly beyond the
  // image, while the line from -5 is merely clipped. The polygon gives up its final pixel, the
  // open path keeps it and the polyline repeats its corner.
  for (const Case& c :
       {Case{OVRA_CONTOUR_POINT, {3, 4}, {43}}, Case{OVRA_CONTOUR_POINT, {10, 4}, {}, kBadRegion},
        Case{OVRA_CONTOUR_LINE, {-5, 1, 2, 1}, {10, 11, 12}},
        Case{OVRA_CONTOUR_RECT, {0, 0, 4, 3}, {0, 1, 2, 3, 13, 23, 22, 21, 20, 10}},
        Case{OVRA_CONTOUR_RECT, {0, 0, 40, 3}, {}, kBadRegion},
        Case{OVRA_CONTOUR_ROTATED_RECT, {1, 1, 3, 3, 90000}, {31, 21, 11, 12, 13, 23, 33, 32}},
        Case{OVRA_CONTOUR_OVAL, {2, 3, 3, 9}, {32}},
        Case{OVRA_CONTOUR_POLYGON, {0, 0, 2, 0, 2, 2, 0, 0}, {0, 1, 2, 12, 22, 11}},
        Case{OVRA_CONTOUR_OPEN_PATH, {0, 0, 1, 0, 1, 1}, {0, 1, 11}},
        Case{OVRA_CONTOUR_POLYLINE, {0, 0, 1, 0, 1, 1}, {0, 1, 1, 11}},
        Case{OVRA_CONTOUR_ANNULUS, {5, 5, 0, 0, 0, 0}, {55}}}) {
    const AutoROI roi;
    ASSERT_EQ(AddROIContour(roi, c.kind, c.words), kSuccess);
    const CallerResult<ROIProfile_struct> profile(ovraROIProfile(image, roi));
    ASSERT_EQ(Outcome(profile != nullptr), c.status) << c.kind;
    if (!profile) continue;
    EXPECT_EQ(Floats(profile->values, profile->values + profile->count), c.values) << c.kind;
    for (int i = 0; i < profile->count; ++i)
      EXPECT_EQ(profile->values[i], 10 * profile->points[i].y + profile->points[i].x);
  }
}

TEST(RoiProfile, ASectorIsOneClosedWalk) {
  const TestImage image(OVRA_IMAGE_U8, 100, 100);
  const AutoROI roi;
  ASSERT_EQ(AddAnnulusContour(roi, {{50, 50}, 10, 30, 270, 90}), kSuccess);
  ProfileReport report;
  TypedArray1D<Point_struct> points;
  ASSERT_EQ(ROIProfileImpl(image, roi, report, points), kSuccess);
  // Right and bottom are one past the last pixel: 50 + 30 + 1 = 81.
  const auto [left, top, right, bottom] = report.bounds;
  EXPECT_EQ((std::array{left, top, right, bottom}), (std::array{50, 20, 81, 81}));
  EXPECT_TRUE(SamePixel(points[0], {50, 80}));
  for (size_t i = 0; i < points.size(); ++i) {
    // The modulo also compares the last pixel with the first, so a gap where the walk closes would
    // show.
    const Point_struct a = points[i], b = points[(i + 1) % points.size()];
    EXPECT_LE(std::max(std::abs(a.x - b.x), std::abs(a.y - b.y)), 1) << i;
  }
}

TEST(RoiProfile, NoRegionGivesNoValues) {
  // Filled beforehand, so that empty arrays prove the call cleared them.
  const HostArray<float> values{1};
  const HostArray<Point_struct> points{{1, 1}};
  GW_ProfileReport report{values, {}, 0, 0, 0, 0, 1};
  HostError error;
  GW_ROIProfile(Numbered().ref(), nullptr, &report, points, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_TRUE(values.elements().empty() && points.elements().empty() && std::isnan(report.mean));
  EXPECT_EQ(report.minimum, 1e38f);
}

}  // namespace
