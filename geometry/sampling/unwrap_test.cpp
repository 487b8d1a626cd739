/*
 * Checks the unwrapping of a ring into a strip, the way back, and the ring's conversion to a
 * corrected image. Where pixel values are predicted the source is a linear ramp, which bilinear
 * interpolation reproduces between pixels, so the expected value is the ramp at the point worked
 * out from column and row. Angles run counter-clockwise while rows grow downwards, hence the minus
 * before the sines.
 */
#include "geometry/sampling/unwrap.h"

#include <cmath>
#include <numbers>

#include "testing/calibration.h"
#include "testing/checks.h"

namespace {

constexpr double kRadiansPerDegree = std::numbers::pi / 180;

double Ramp(double x, double y) { return 30 * x + 100 * y; }

TEST(Unwrap, ColumnsFollowTheArcAndRowsTheRadius) {
  const auto source = GeneratedImage<PixelFloat32>(60, 60, Ramp);
  struct Case {
    double start, end, sweep;
    int columns;
  };
  // The mean radius is 15, so 90 degrees make 15 * pi / 2 = 23.56 pixels of arc, truncated to 23
  // columns. An end below the start is reached through 360: 350 to 10 sweeps 20. Ends that differ
  // by whole turns, backwards too, sweep the full 360, while -90 to 300 keeps only the 30 beyond
  // one turn.
  for (const Case& c :
       {Case{0, 90, 90, 23}, Case{350, 10, 20, 5}, Case{0, 720, 360, 94}, Case{-90, 300, 30, 7},
        Case{99.224, 819.224, 360, 94}, Case{-144.621, -504.621, 360, 94}}) {
    for (const uint32_t outwards : {0, 1}) {
      TestImage strip(OVRA_IMAGE_FLOAT);
      ASSERT_EQ(UnwrapImageImpl(source, strip, {{30, 25}, 10, 20, c.start, c.end}, outwards, 1,
                                /*calibrated=*/false, /*extraColumns=*/1),
                kSuccess);
      // The extra column counts twice and keeps the step of the arc. The 11 rows are 20 - 10 + 1:
      // outwards they hold the radii 10 to 20, inwards 19 down to 9.
      const auto expected = GeneratedImage<PixelFloat32>(c.columns + 2, 11, [&](int x, int y) {
        const double swept = x * c.sweep / c.columns, radius = outwards ? 10 + y : 19 - y;
        const double angle = (outwards ? c.start + swept : c.end - swept) * kRadiansPerDegree;
        return Ramp(30 + radius * std::cos(angle), 25 - radius * std::sin(angle));
      });
      EXPECT_TRUE(NearPixels(strip, expected, 1e-3)) << c.start;  // float pixels
    }
  }
}

TEST(Unwrap, FillsOutsideAndWorksInPlace) {
  TestImage source = RandomImage<PixelU16>(20, 20), strip(OVRA_IMAGE_U16);
  const Annulus ring{{10, 10}, 5, 15, 0, 360};
  std::vector<uint8_t> outside;
  ASSERT_EQ(UnwrapAnnulus(source, strip, ring, 1, 0, {.fill = 7, .outside = &outside}), kSuccess);
  // Row 3 has the radius 5 + 3 = 8 and column 0 the angle 0, which leads to pixel (18, 10). Two
  // rows further x is 20, one past the last column, so both bytes of the pixel take the fill.
  EXPECT_EQ(strip.at<PixelU16>(0, 3), source.at<PixelU16>(18, 10));
  EXPECT_EQ(outside[3 * strip->width], 0);
  EXPECT_EQ(strip.at<PixelU16>(0, 5), 0x0707);
  EXPECT_EQ(outside[5 * strip->width], 255);
  // With one image for both, no source pixel may be lost before it is sampled; the separate strip
  // shows what must come out.
  ASSERT_EQ(UnwrapAnnulus(source, source, ring, 1, 0, {.fill = 7}), kSuccess);
  EXPECT_TRUE(SamePixels(source, strip));
}

TEST(Unwrap, RefusesWhatItCannotSample) {
  TestImage image(OVRA_IMAGE_U8, 9, 9), real(OVRA_IMAGE_FLOAT, 9, 9), empty;
  const Annulus ring{{4, 4}, 1, 3, 0, 90};
  EXPECT_EQ(UnwrapAnnulus(image, real, ring, 1, 1), kTypesDiffer);
  EXPECT_EQ(UnwrapAnnulus(empty, image, ring, 1, 1), kNoPixels);
  EXPECT_EQ(UnwrapImageImpl(image, image, ring, 1, 1, /*calibrated=*/true), kCalibrationBadMode);
  EXPECT_EQ(UnwrapAnnulus(image, image, ring, 2, 1), kBadOrientation);
  EXPECT_EQ(UnwrapAnnulus(image, image, ring, 1, 4), kBadUnwrapInterpolation);
  EXPECT_EQ(RewrapAnnulus(real, real, ring, 1, 1), kTypeNotSupported);
  // Refused are an inner radius above the outer, an angle that is not a number, angles that are
  // finite but huge, and a depth whose row count, INT32_MAX + 1, does not fit into 32 bits.
  for (const Annulus& bad : {Annulus{{}, 5, 3, 0, 90}, Annulus{{}, 1, 3, NAN, 90},
                             Annulus{{}, 1, 3, 1e300, 1e300}, Annulus{{}, 0, INT32_MAX, 0, 0}}) {
    EXPECT_EQ(UnwrapAnnulus(image, image, bad, 1, 1), kBadRegion);
  }
}

TEST(Rewrap, PutsTheStripBackOneRowFurther) {
  const auto source = GeneratedImage<PixelI16>(100, 100, Ramp);
  for (const auto& [start, end] : {std::pair{0, 90}, {300, 45}, {-100, -10}, {810, 900}, {0, 0}}) {
    for (const uint32_t outwards : {0, 1}) {
      const Annulus ring{{50, 50}, 20, 40, double(start), double(end)};
      TestImage image = source;
      ASSERT_EQ(UnwrapImageImpl(image, image, ring, outwards, 1), kSuccess);
      ASSERT_EQ(RewrapAnnulus(image, image, ring, outwards, 1), kSuccess);
      int onRing = 0;
      for (int y = 0; y < image->height; ++y) {
        for (int x = 0; x < image->width; ++x) {
          const int value = image.at<PixelI16>(x, y);
          // Zero marks what lies off the ring; on the ring the ramp is far above it.
          if (value == 0) continue;
          ++onRing;
          // The rewrapped image covers only the bounds of the ring, so its offset leads back to
          // the source's coordinates.
          const double dx = x + image->xOffset - 50, dy = y + image->yOffset - 50;
          // Outwards, row 1 was sampled at radius 21 but lands on 20, so a pixel shows the ramp
          // one pixel further out, at 21 / 20 of its offset. Inwards it is one pixel further in.
          const double radius = std::hypot(dx, dy), scale = 1 + (outwards ? 1 : -1) / radius;
          ASSERT_NEAR(radius, 30, 11);
          // The last column stands for up to two pixels of arc.
          ASSERT_NEAR(value, Ramp(50 + dx * scale, 50 + dy * scale), 200)
              << start << ": " << dx << ", " << dy;
        }
      }
      // The smallest sweep is 90 degrees, with an area of pi / 4 * (1600 - 400) = 942 pixels.
      EXPECT_GT(onRing, 900);
    }
  }
}

// The corrected image is twice as large and, with mirrored axes, upside down. The calibration
// holds in the source's columns up to 60.
struct DoublingCalibration final : StandInCalibration {
  explicit DoublingCalibration(bool mirrored) : ySign(mirrored ? -1 : 1) {
    facts_.axes.mirrored = mirrored;
  }

  // Validity is judged by the source pixel in both directions, and the point is converted even
  // when the result is false.
  bool Transform(PointDouble& p, Towards direction) const override {
    const bool toPixels = direction == Towards::kPixels;
    const PointDouble pixel =
        toPixels ? PointDouble{(p.x - 0.5) / 2, ySign * (p.y - 200.5) / 2} : p;
    p = toPixels ? pixel : PointDouble{2 * p.x + 0.5, ySign * 2 * p.y + 200.5};
    return pixel.x <= 60;
  }

  double ySign;
};

TEST(Unwrap, FollowsTheRingOfTheCorrectedImage) {
  const auto source = GeneratedImage<PixelFloat32>(100, 65, Ramp);
  struct Case {
    double start, end, sweep;
    bool valid;
  };
  // The first arc stays left of the centre and so within column 60. The others cross the angle 0,
  // where x is at least 49.75 + 18 = 67.75; that clears `valid`, yet the pixels are still
  // expected.
  for (const Case& c :
       {Case{100, 190, 90, true}, Case{350, 10, 20, false}, Case{0, 0, 360, false}}) {
    for (const bool mirrored : {false, true}) {
      const DoublingCalibration calibration(mirrored);
      TestImage strip(OVRA_IMAGE_FLOAT);
      bool valid = true;
      ASSERT_EQ(UnwrapAnnulus(source, strip, {{50, 50}, 16, 24, c.start, c.end}, 1, 1,
                              {.calibration = ImageCalibrationView(calibration), .valid = &valid}),
                kSuccess);
      EXPECT_EQ(valid, c.valid) << c.start;

      // The mean radius doubles and the depth stays; a mirrored arc begins at its other end. The
      // centre loses half a corrected pixel each way.
      const int columns = int(40 * c.sweep * kRadiansPerDegree);
      const auto expected = GeneratedImage<PixelFloat32>(columns, 9, [&](int column, int row) {
        const double swept = column * c.sweep / columns, radius = (36 + row) / 2.0;
        const double angle = (mirrored ? c.end - swept : c.start + swept) * kRadiansPerDegree;
        // The centre (50, 50) becomes (100.5, 300.5), is truncated to (100, 300) and returns as
        // (49.75, 49.75). Mirrored, it goes through (100.5, 100.5) and returns as (49.75, 50.25).
        const double x = 49.75 + radius * std::cos(angle);
        const double y = 50 - calibration.ySign / 4 - radius * std::sin(angle);
        return y <= 64 ? Ramp(x, y) : 0;
      });
      // The fitted ends of the arc have single precision.
      EXPECT_TRUE(NearPixels(strip, expected, 0.1)) << c.start << ", mirrored " << mirrored;
    }
  }
}

TEST(CalibratedAnnulus, MovesWithTheCalibrationAndKeepsItsSweep) {
  const ShiftedCalibration calibration({7.25, -3.75});
  for (const auto& [start, end] : {std::pair{20.0, 110.0},
                                   {-10, 10},
                                   {350, 10},
                                   {33, 33},
                                   {-30, 400},
                                   {0.1, 360.1},
                                   {0, 720}}) {
    const Annulus ring = ConvertAnnulusToCalibrated({{200, 300}, 90, 110, start, end},
                                                    ImageCalibrationView(calibration));
    EXPECT_EQ(ring.centre.x, 207);
    EXPECT_EQ(ring.centre.y, 296);
    EXPECT_EQ(ring.innerRadius, 90);
    EXPECT_EQ(ring.outerRadius, 110);
    // Angles come back within half a turn of 0: 350 as -10 and 400 as 40.
    EXPECT_NEAR(ring.startAngle, std::remainder(start, 360), 1e-3);
    EXPECT_NEAR(ring.endAngle, std::remainder(end, 360), 1e-3);
    // Equal ends stand for a full turn, so whole turns must give exactly equal ends and no other
    // sweep may. The tolerance is for 360.1 - 0.1, which need not be exactly 360 in doubles.
    EXPECT_EQ(ring.startAngle == ring.endAngle, std::abs(std::remainder(end - start, 360)) < 1e-9);
  }
}

}  // namespace
