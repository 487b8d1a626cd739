/*
 * Checks the calculation of perspective transforms and the warp that applies them. Expected warps
 * come from a slow double-precision reference, which goes from a destination pixel through the
 * inverse matrix to a source position and sums weighted pixels around it. Small drawn images cover
 * what the reference leaves out: shifts by whole pixels, infinite and undefined values, and
 * refused calls, where the state of the destination afterwards counts as much as the status.
 */
#include "operators/geometric/perspective.h"

#include <cmath>

#include "geometry/fits/projection.h"
#include "testing/checks.h"
#include "testing/regions.h"

namespace {

// The default fill of 9 is also what PlainWarp returns outside the source and what the drawn
// results show as the digit 9, so the three must change together.
Status Warp(const TestImage& source, const TestImage& result, const ProjectiveMatrix& matrix,
            int method, float fill = 9) {
  TypedArray2D<double> coefficients;
  coefficients.AssignFrom(matrix.data(), 3, 3);
  return PerspectiveWarpImpl(source, result, coefficients, method, 0, fill);
}

TEST(PerspectiveTransform, CarriesTheCornerPixelsOntoTheQuadrangle) {
  // Five points for four corners: the last repeats the first, which closes the polygon. Without it
  // the shape is refused, as the case "four points" below shows.
  const std::vector<int32_t> polygon{5, 7, 120, -3, 90, 80, -10, 60, 5, 7};
  TypedArray2D<double> cells;
  ASSERT_EQ(
      GetPerspectiveTransformImpl(RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {10, 20, 50, 90, 0}}}),
                                  RegionOf({{OVRA_CONTOUR_POLYGON, polygon}}), cells),
      kSuccess);
  ASSERT_EQ(std::pair(cells.rows(), cells.columns()), std::pair(3uL, 3uL));
  ProjectiveMatrix matrix;
  std::copy_n(cells.data(), 9, matrix.begin());
  // Right and bottom of the rectangle are exclusive, so 10 to 50 and 20 to 90 end at the pixels 49
  // and 89.
  const PointDouble corners[] = {{10, 20}, {49, 20}, {49, 89}, {10, 89}};
  for (int i = 0; i < 4; ++i) {
    EXPECT_NEAR(Project(matrix, corners[i]).x, polygon[2 * i], 1e-10);
    EXPECT_NEAR(Project(matrix, corners[i]).y, polygon[2 * i + 1], 1e-10);
  }
  // A projective matrix times any factor gives the same points, so the corner checks above can't
  // see its scale. This one does: w has to be 1 at (10, 20).
  EXPECT_NEAR(matrix[6] * 10 + matrix[7] * 20 + matrix[8], 1, 1e-14);
}

TEST(PerspectiveTransform, RefusesOtherShapes) {
  const TestContour box{OVRA_CONTOUR_RECT, {0, 0, 9, 9}};
  const TestContour square{OVRA_CONTOUR_POLYGON, {0, 0, 8, 0, 8, 8, 0, 8, 0, 0}};
  // Each case breaks one rule. "one column" spans 3 to 4, which is 1 pixel wide; "crossed" swaps
  // two corners so that edges intersect; "three in line" has (4, 0) between (0, 0) and (8, 0), so
  // the shape is not strictly convex.
  const struct {
    const char* name;
    TestContour rectangle, quadrangle;
    Status status;
  } cases[] = {
      {"oval", {OVRA_CONTOUR_OVAL, box.words}, square, kBadRegion},
      {"turned", {OVRA_CONTOUR_ROTATED_RECT, {0, 0, 9, 9, 1}}, square, kBadRegion},
      {"negative", {box.kind, {-1, 0, 9, 9}}, square, kBadRegion},
      {"one column", {box.kind, {3, 0, 4, 9}}, square, kBadRegion},
      {"open", box, {OVRA_CONTOUR_POLYLINE, square.words}, kBadRegion},
      {"four points", box, {square.kind, {0, 0, 8, 0, 8, 8, 0, 8}}, kBadRegion},
      {"crossed", box, {square.kind, {0, 0, 8, 8, 8, 0, 0, 8, 0, 0}}, kGeneralFailure},
      {"three in line", box, {square.kind, {0, 0, 4, 0, 8, 0, 0, 8, 0, 0}}, kGeneralFailure}};
  TypedArray2D<double> cells;
  for (const auto& [name, rectangle, quadrangle, status] : cases) {
    EXPECT_EQ(GetPerspectiveTransformImpl(RegionOf({rectangle}), RegionOf({quadrangle}), cells),
              status)
        << name;
  }
  // A region without a contour has no first contour to read.
  EXPECT_EQ(GetPerspectiveTransformImpl(AutoROI(), RegionOf({square}), cells), kBadRegion);
  EXPECT_TRUE(cells.empty());
}

// The weight of a source pixel at `offset` from the sampled position. Nearest takes the half-open
// range (-0.5, 0.5], so position 2.5 picks pixel 3 and not 2. The last line is the Catmull-Rom
// cubic: halfway between pixels the weights are -0.0625, 0.5625, 0.5625 and -0.0625, which add up
// to 1. It reaches 0 at a distance of 2, the furthest that PlainWarp asks for.
double PlainWeight(int method, double offset) {
  const double d = std::abs(offset);
  if (method == kWarpNearest) return offset > -0.5 && offset <= 0.5;
  if (method == kWarpLinear) return std::max(0., 1 - d);
  return d < 1 ? (1.5 * d - 2.5) * d * d + 1 : ((2.5 - 0.5 * d) * d - 4) * d + 2;
}

template <class P>
TestImage PlainWarp(const TestImage& source, const ProjectiveMatrix& inverse, int method) {
  const auto in = PixelsOf<P>(source);
  return GeneratedImage<P>(in.width, in.height, [&](int column, int row) {
    const PointDouble exact = Project(inverse, {double(column), double(row)});
    // Rounding to 1/65536 pixel absorbs the error of the projection: -0.000001 becomes 0 and still
    // counts as inside, where the unrounded value would give the fill.
    const double x = std::rint(exact.x * 65536) / 65536, y = std::rint(exact.y * 65536) / 65536;
    // Written as a negation so that a NaN position, for which every comparison is false, gets the
    // fill too and never reaches the conversions to int below.
    if (!(x >= 0 && y >= 0 && x <= in.width - 1 && y <= in.height - 1)) return ValueOf<P>(9);
    double sum = 0;
    // Four by four pixels hold the widest kernel, the cubic; the narrower ones have weight 0 on
    // the rest. Truncation equals rounding down here because x and y are not negative. At the
    // edges the window hangs over, and the clamp repeats the edge pixel.
    for (int v = int(y) - 1; v <= int(y) + 2; ++v) {
      for (int u = int(x) - 1; u <= int(x) + 2; ++u) {
        sum += PlainWeight(method, u - x) * PlainWeight(method, v - y) *
               in(std::clamp(u, 0, in.width - 1), std::clamp(v, 0, in.height - 1));
      }
    }
    return Saturate<ValueOf<P>>(P::kType == OVRA_IMAGE_FLOAT ? sum : sum + 0.5);
  });
}

TEST(PerspectiveWarpThreads, AgreesWithThePlainRule) {
  // Inverses of each other, exactly; the horizon crosses the destination.
  const ProjectiveMatrix forward{1.25, 0.75, 0, 0.5, 1.5, 0, 0x1p-7, 0, 1};
  // The product of the two matrices is 1.5 times the identity, for instance 1.25 * 1.5 - 0.75 *
  // 0.5 = 1.5 in the first cell, and the factor cancels in the division by w. In row 0, w is 0 at
  // column 128 of 261.
  const ProjectiveMatrix inverse{1.5, -0.75, 0, -0.5, 1.25, 0, -1.5 / 128, 0.75 / 128, 1.5};
  ForEachType<PixelU8, PixelU16, PixelFloat32>([&]<class P>(P) {
    const TestImage source = RandomImage<P>(261, 140);
    for (const int method : {kWarpNearest, kWarpLinear, kWarpCubic}) {
      // Single precision may tip a rounding; linear U8 has weights of 8 bits.
      const double tolerance = method == kWarpNearest                               ? 0
                               : P::kType == OVRA_IMAGE_FLOAT                       ? 1e-3
                               : P::kType == OVRA_IMAGE_U8 && method == kWarpLinear ? 2
                                                                                    : 1;
      const TestImage image = source;
      // In place, while `source` keeps the original pixels for the reference.
      ASSERT_EQ(Warp(image, image, forward, method), kSuccess);
      EXPECT_TRUE(NearPixels(image, PlainWarp<P>(source, inverse, method), tolerance))
          << "type " << P::kType << ", method " << method;
    }
  });
}

TEST(PerspectiveWarp, WholeShiftsKeepEveryPixelUpToTheEdges) {
  const TestImage source = ImageOf<PixelFloat32>({{1, NAN, 3, 4}, {INFINITY, 6, 7, 8}});
  const TestImage result(OVRA_IMAGE_FLOAT, 9, 9);
  for (const int method : {1, 2, 4, kWarpCatmullRom | kWarpSmoothEdge}) {
    // A shift by one column with a negative common factor. In doubles -0.1 * 3 differs from -0.3
    // in the last bit, so positions miss whole pixels by a trace. Were a neighbour blended in even
    // with weight 0, NAN and INFINITY would spread, as 0 times either is NaN.
    ASSERT_EQ(Warp(source, result, {-0.3, 0, -0.1 * 3, 0, -0.1 * 3, 0, 0, 0, -0.3}, method),
              kSuccess);
    EXPECT_TRUE(SamePixels(result, ImageOf<PixelFloat32>({{9, 1, NAN, 3}, {9, INFINITY, 6, 7}})));
  }
}

TEST(PerspectiveWarp, RefusalsKeepTheSourceAndFillAnotherDestination) {
  const ProjectiveMatrix identity{1, 0, 0, 0, 1, 0, 0, 0, 1};
  const TestImage image = Drawn({"123", "456"}), signedImage(OVRA_IMAGE_I16, 2, 2);
  // Source type and destination type are both wrong for this call; the difference between them is
  // reported first.
  EXPECT_EQ(Warp(signedImage, image, identity, 1), kTypesDiffer);
  EXPECT_EQ(Warp(signedImage, signedImage, identity, 1), kTypeNotSupported);
  EXPECT_EQ(Warp(image, image, identity, 3), kBadInterpolation);
  // In turn: c22 is 0, although the matrix has an inverse; the first two rows are proportional, so
  // there is none; w = 1 - x vanishes at column 1, inside the source; a coefficient is NaN.
  for (const ProjectiveMatrix& degenerate : {ProjectiveMatrix{1, 0, 1, 0, 1, 0, 1, 0, 0},
                                             {1, 2, 0, 2, 4, 0, 0, 0, 1},
                                             {1, 0, 0, 0, 1, 0, -1, 0, 1},
                                             {NAN, 0, 0, 0, 1, 0, 0, 0, 1}}) {
    EXPECT_EQ(Warp(image, image, degenerate, 2), kNoSolution);
  }
  EXPECT_TRUE(SamePixels(image, Drawn({"123", "456"})));

  // A destination apart from the source is filled even though the call is refused.
  const TestImage other = image;
  EXPECT_EQ(Warp(image, other, identity, 0), kBadInterpolation);
  EXPECT_TRUE(SamePixels(other, Drawn({"999", "999"})));
}

}  // namespace
