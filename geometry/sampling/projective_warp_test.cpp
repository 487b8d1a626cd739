/*
 * Tests the three steps of a projective warp separately: the matrix from corner pairs, the
 * clipping of a polygon, and the filling of row spans. Expected results are small polygons or
 * images drawn as digits, so each pixel can be checked by hand. Refused corners, image types and
 * codes are tested as well.
 */
#include "geometry/sampling/projective_warp.h"

#include <cmath>

#include "geometry/points.h"
#include "testing/checks.h"

namespace {

TEST(WarpMatrix, MapsCornersOntoCorners) {
  for (const float size : {10.0f, 500.0f, 8000.0f}) {
    const PointFloat from[] = {{0, 0}, {size, 0}, {size, size}, {0, size}};
    // Slightly off a square and far from the origin, so a mere shift would miss the corners.
    const PointFloat to[] = {
        {3000, 2000}, {3000 + size, 2003}, {2998 + 0.9f * size, 2000 + size}, {2999, 2001 + size}};
    const PerspectiveMapping mapping = ComputeWarpMatrix(from, to);
    for (int i = 0; i < 4; ++i) {
      EXPECT_LT(PointLength(Project(mapping.G, ToDouble(from[i])) - ToDouble(to[i])), 1e-6) << size;
      // H must lead back the way G came.
      EXPECT_LT(PointLength(Project(mapping.H, ToDouble(to[i])) - ToDouble(from[i])), 1e-6) << size;
    }
    // Points on one line allow no projective mapping, whether they are the source or the target.
    const PointFloat line[] = {{0, 0}, {1, 1}, {2, 2}, {3, 3}};
    EXPECT_THROW(ComputeWarpMatrix(from, line), Status) << size;
    EXPECT_THROW(ComputeWarpMatrix(line, from), Status) << size;
    const PointFloat triangle[] = {{42, 120}, {5, 9}, {116, 46}, {116, 46}};
    EXPECT_THROW(ComputeWarpMatrix(from, triangle), Status) << size;
  }
}

TEST(ClipPolygon, KeepsThePartInside) {
  const ClosedPolygon frame = MakeClosedQuadrilateral({0, 0}, {10, 0}, {10, 10}, {0, 10});
  struct Case {
    ClosedPolygon subject, expected;
  };
  const ClosedPolygon touching{{5, 0}, {8, 5}, {5, 8}, {2, 5}, {5, 0}};
  // A corner on the frame counts as inside, and a triangle beyond it leaves nothing. In the last
  // case the edge from (10, 5) leaves the frame at its own start, so the crossing repeats that
  // corner and must merge with it.
  for (const Case& c : {Case{touching, touching}, Case{{{20, 0}, {30, 0}, {25, 5}, {20, 0}}, {}},
                        Case{{{5, 5}, {15, 5}, {15, 15}, {5, 15}, {5, 5}},
                             {{5, 5}, {10, 5}, {10, 10}, {5, 10}, {5, 5}}},
                        Case{{{5, 5}, {10, 5}, {15, 8}, {5, 8}, {5, 5}},
                             {{5, 5}, {10, 5}, {10, 8}, {5, 8}, {5, 5}}}}) {
    const ClosedPolygon clipped = ClipPolygonToConvexPolygonD(c.subject, frame);
    ASSERT_EQ(clipped.size(), c.expected.size());
    for (size_t i = 0; i < clipped.size(); ++i) {
      EXPECT_LT(PointLength(clipped[i] - c.expected[i]), 1e-12) << i;
    }
  }
}

TEST(ProjectiveWarp, SamplesTheSpansAndFillsTheRest) {
  const auto source = ImageOf<PixelFloat32>({{1, 3, 5}, {2, 4, 6}});
  const RowSpan spans[] = {{1, 4}, {-5, 2}};
  const auto warp = [&](const ProjectiveMatrix& matrix, float fill) {
    auto image = Drawn({"77777", "77777", "77777", "77777"});
    WarpImageProjective(image, {source, matrix, spans, /*firstRow=*/1, /*interpolation=*/1, fill});
    return image;
  };
  // After division by the weight 2 this is x - 0.5, y - 1. In row 1, x = 1 and 2 read halfway
  // between pixels, 2 and 4, while x = 3 leads to 2.5, just beyond the rim, and gets the fill.
  const ProjectiveMatrix shift{2, 0, -1, 0, 2, -2, 0, 0, 2};
  EXPECT_TRUE(SamePixels(warp(shift, 9), Drawn({"99999", "92499", "93999", "99999"})));
  // Now the fill reaches just the pixels within the spans; the others keep their 7.
  EXPECT_TRUE(SamePixels(warp(shift, -1), Drawn({"77777", "724.7", ".3777", "77777"})));
  // This matrix gives no usable position, so the spans hold nothing but fill.
  EXPECT_TRUE(SamePixels(warp({}, -1), Drawn({"77777", "7...7", "..777", "77777"})));
}

TEST(ProjectiveWarp, RefusesOtherTypesAndCodes) {
  TestImage grey, other, colour(OVRA_IMAGE_RGB32);
  const auto warp = [](GRImage_struct* to, GRImage_struct* from, uint32_t interpolation) {
    return StatusOf([&] { WarpImageProjective(to, {from, {}, {}, 0, interpolation, 0}); });
  };
  EXPECT_EQ(warp(colour, grey, 1), kTypeNotSupported);
  EXPECT_EQ(warp(grey, colour, 1), kTypeNotSupported);
  EXPECT_EQ(warp(grey, other, 4), kBadInterpolation);
}

}  // namespace
