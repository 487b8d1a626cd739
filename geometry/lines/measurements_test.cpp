/*
 * Checks angles, distances, polygon areas, pixels on lines and interpolated profiles on inputs
 * small enough to work out by hand. The ovra and private calls are judged by what they return,
 * with Outcome giving the status, while the GW calls fill host arrays and report through a
 * HostError. The interfaces can answer the same input differently, so an expectation for one does
 * not carry over to another.
 */
#include "gw/measurements.h"
#include "ovra/measurements.h"

#include "frame/calls/results.h"
#include "frame/objects/typed_array.h"
#include "private/measurements.h"
#include "testing/checks.h"
#include "testing/point_checks.h"

namespace {

using testing::ElementsAre;
using testing::FieldsAre;

auto NearAll(const std::vector<float>& values) {
  return testing::Pointwise(testing::FloatNear(1e-4f), values);
}

TEST(Measurements, AnglesRunClockwiseAndStayBelowATurn) {
  struct Case {
    PointFloat from, to;
    float angle;
  };
  // {1, -1} and {-1, -1} point at 315 and 225 degrees, and 225 - 315 = -90 becomes 270. The last
  // turn is about -6e-7 degrees: adding 360 would round to 360 as a float, and the result must be
  // 0.
  for (const Case& c : {Case{{10, 0}, {0, 10}, 90}, Case{{0, 10}, {10, 0}, 270},
                        Case{{1, -1}, {-1, -1}, 270}, Case{{1, 0}, {1, -1e-8f}, 0}}) {
    float angle = NAN;
    ASSERT_TRUE(ovraGetAngle({0, 0}, c.from, {0, 0}, c.to, &angle));
    EXPECT_FLOAT_EQ(angle, c.angle);
  }
}

TEST(Measurements, AngleModes) {
  HostError error;
  HostArray<float> degrees, radians;
  const HostArray<PointFloat> three{{2, 1}, {1, 1}, {1, 2}};
  const HostArray<PointFloat> seven{{0, 0}, {1, 0}, {5, 5}, {4, 6}, {1, 0}, {2, 0}, {3, 0}};
  const PointFloat vertex{2, 2};
  GW_GetAngles(three, nullptr, 0, degrees, radians, &error);
  EXPECT_THAT(degrees.elements(), NearAll({90}));
  EXPECT_THAT(radians.elements(), NearAll({1.5708f}));
  // About the vertex the points lie at 270, 225 and 180 degrees, so each step of -45 becomes 315.
  // The arrays are refilled by each call, not appended to.
  GW_GetAngles(three, &vertex, 1, degrees, radians, &error);
  EXPECT_THAT(degrees.elements(), NearAll({315, 315}));
  // Mode 2 compares two lines, of two points each: {1, 0} against {-1, 1} gives 135. The three
  // points left over give no angle.
  GW_GetAngles(seven, nullptr, 2, degrees, radians, &error);
  EXPECT_THAT(degrees.elements(), NearAll({135}));
  GW_GetAngles(nullptr, nullptr, 1, degrees, radians, &error);
  EXPECT_EQ(error.Take(), kOutsideImage);
  GW_GetAngles(HostArray<PointFloat>{{0, 0}, {1, 1}}, nullptr, 0, degrees, radians, &error);
  EXPECT_EQ(error.Take(), kTooFewPoints);
}

TEST(Measurements, Distances) {
  HostError error;
  HostArray<float> distances;
  GW_PointDistances(HostArray<PointFloat>{{0, 0}, {3, 4}, {3, 0}}, distances, &error);
  EXPECT_THAT(distances.elements(), ElementsAre(5, 4));
  GW_PointDistances(HostArray<PointFloat>{{0, 0}}, distances, &error);
  EXPECT_EQ(error.Take(), kTooFewPoints);
  float distance = 0;
  EXPECT_TRUE(ovraGetDistance({1, 1}, {4, 5}, &distance));
  EXPECT_EQ(distance, 5);
  EXPECT_TRUE(ovraGetDistance({0, 0}, {0.1f, 0.2f}, &distance));
  EXPECT_EQ(distance, 0.22360681f);  // the nearest float is the one below
}

TEST(Measurements, PolygonAreas) {
  using Polygon = std::vector<PointFloat>;
  float area = NAN;
  // The second polygon runs counter-clockwise and has a notch of 25, so its signed area of -75
  // must lose its sign. The third depends on 17996997 - 17996999; floats of that size hold only
  // even numbers, so products in single precision would miss the area of 1.
  for (const auto& [polygon, expected] :
       {std::pair{Polygon{{0, 0}, {10, 0}, {10, 10}, {0, 10}}, 100.0f},
        {Polygon{{10, 10}, {10, 0}, {0, 0}, {0, 10}, {5, 5}}, 75.0f},
        {Polygon{{0, 0}, {3001, 2999}, {6001, 5997}}, 1.0f}}) {
    ASSERT_TRUE(ovraGetPolygonArea(polygon.data(), int(polygon.size()), &area));
    EXPECT_EQ(area, expected);
  }
  // Two corners are an error for the one call and an area of 0 for the other.
  const Polygon two{{0, 0}, {1, 1}};
  EXPECT_EQ(Outcome(ovraGetPolygonArea(two.data(), 2, &area)), kTooFewPoints);
  HostError error;
  GW_PolygonArea(HostArray<PointFloat>(two), &area, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_EQ(area, 0);
}

TEST(Measurements, PixelsOnLines) {
  int32_t count = 0;
  const CallerResult<Point_struct> pixels(ovraGetPointsOnLine({0, 1}, {3, 1}, &count));
  ASSERT_EQ(count, 4);
  EXPECT_THAT(pixels.get()[2], FieldsAre(2, 1));

  HostError error;
  HostArray<Point_struct> path;
  uint32_t length = 0;
  // The corner {2, 0} belongs to both lines but counts once: 3 + 3 - 1 = 5 pixels.
  GW_GetPointsOnLine(HostArray<Point_struct>{{0, 0}, {2, 0}, {2, 2}}, path, &length, &error);
  EXPECT_EQ(length, 5u);
  EXPECT_THAT(path.elements().at(3), FieldsAre(2, 1));
}

// Method 1 follows the parabola 10 + 5x + 5x^2, which is 13.75 at 0.5. Method 2 is a cubic spline:
// midway between two points it gives their mean less a sixteenth of the sum of their second
// derivatives, so 0 + 144 / 16 = 9 and -28 - 96 / 16 = -34.
TEST(Measurements, InterpolatedProfiles) {
  const TestImage image = ImageOf<PixelI16>({{10, 20, 40}, {0, -56, 0}});
  const auto profile = [&](const HostArray<Point_struct>& points, GW_InterpolationOptions options) {
    HostError error;
    HostArray<float> values;
    uint32_t count = 0;
    GW_Interpolate1D(image.ref(), points, &options, values, &count, &error);
    EXPECT_EQ(count, values.elements().size());
    return values.elements();
  };
  EXPECT_THAT(profile({{0, 0}, {1, 0}, {2, 0}}, {0, 1}), ElementsAre(10, 15, 20, 30, 40));
  EXPECT_THAT(profile({{0, 0}, {1, 0}, {2, 0}}, {1, 1}), ElementsAre(10, 13.75, 20, 28.75, 40));
  // The second derivatives are 0, -144, 240, -144, 0.
  EXPECT_THAT(profile({{0, 1}, {0, 1}, {1, 1}, {2, 1}, {2, 1}}, {2, 1}),
              NearAll({0, 9, 0, -34, -56, -34, 0, 9, 0}));
}

TEST(Measurements, InterpolationRefusesBadInput) {
  const TestImage grey(OVRA_IMAGE_U8, 3, 1), colour(OVRA_IMAGE_RGB32, 3, 1);
  const Point_struct points[] = {{0, 0}, {1, 0}, {2, 0}, {3, 0}};
  struct Case {
    const TestImage& image;
    int32_t count, method, inserted;
    Status status;
  };
  // Three points with three values inserted in each gap give 2 * 4 + 1 = 9. Method 3 reports too
  // few points although the fourth lies outside the image, so the number is checked before the
  // positions.
  for (const Case& c :
       {Case{grey, 3, 1, 3, kSuccess}, Case{grey, 3, 0, 1, kBadPointInterpolation},
        Case{grey, 3, 4, 1, kBadPointInterpolation}, Case{grey, 2, 2, 1, kTooFewPoints},
        Case{grey, 4, 3, 1, kTooFewPoints}, Case{grey, 4, 1, 1, kOutsideImage},
        Case{colour, 3, 1, 1, kTypeNotSupported}, Case{grey, 3, 1, -1, kCountTooLarge}}) {
    int32_t count = -1;
    const CallerResult<float> values(
        ovraInterpolatePoints(c.image, points, c.count, c.method, c.inserted, &count));
    EXPECT_EQ(Outcome(values != nullptr), c.status);
    EXPECT_EQ(count, values ? 9 : 0);
  }
}

TEST(PrivateMeasurements, TakeAnglesAboutAVertexExactlyWhenOneIsGiven) {
  const PointFloat corners[] = {{3, 0}, {0, 0}, {0, 4}}, vertex{3, 4};
  const TypedArray1D<PointFloat> points(corners);
  TypedArray1D<float> distances, degrees;
  ASSERT_TRUE(Ord_211(points.get(), distances.get()));
  EXPECT_EQ(std::vector(distances.begin(), distances.end()), (std::vector<float>{3, 4}));
  ASSERT_TRUE(Ord_220(points.get(), degrees.get(), /*radians=*/nullptr, /*vertex=*/nullptr));
  ASSERT_EQ(degrees.size(), 1u);
  EXPECT_FLOAT_EQ(degrees[0], 90);

  int32_t count;
  // Seen from the vertex, the first two corners lie along {0, -4} and {-3, -4}, which is atan(3 /
  // 4) counter-clockwise and so a full turn less that.
  const CallerResult<float> radians(Priv_GetAngles(corners, 3, &count, &vertex));
  ASSERT_EQ(count, 2);
  EXPECT_NEAR(*radians, 2 * M_PI - std::atan(0.75), 1e-6);
  EXPECT_EQ(Outcome(Priv_GetAngles(corners, 2, &count, nullptr)), kTooFewPoints);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(Outcome(Ord_211(nullptr, distances.get())), kNullPointer);
}

}  // namespace
