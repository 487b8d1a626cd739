/*
 * Runs the flow functions through their C and host entry points and compares velocities, followed
 * points and overlay lines with known answers. Flow and PointFlow hold the frames together with
 * the results, and their methods turn a call into a Status. PlainFlow recomputes the dense methods
 * pixel by pixel, rounding where the real ones do, so that the results can be compared exactly.
 * Waves gives patterns with a known shift, against which the measured motion is checked within a
 * tolerance.
 */
#include "tracking/flow/flow.h"

#include "geometry/points.h"
#include "platform/services/attachments/overlays.h"
#include "testing/checks.h"
#include "testing/owned.h"
#include "testing/point_checks.h"
#include "testing/regions.h"

namespace {

using StopRule = OpticalFlowStopRule_struct;

TestImage Waves(int width, int height, PointDouble shift = {}, double ripple = 25) {
  return GeneratedImage<PixelU8>(width, height, [=](int column, int row) {
    const double x = column - shift.x, y = row - shift.y;
    return 128.5 + ripple * (std::sin(0.31 * x + 0.1 * y) + std::sin(0.37 * y - 0.13 * x)) +
           (50 - ripple) * (std::sin(0.07 * x + 0.03 * y) + std::sin(0.08 * y - 0.02 * x));
  });
}

// Two frames and the velocities between them. The methods are const although they write u and v. A
// copy has pixels of its own, so one made before a run keeps the old state.
struct Flow {
  Status HornSchunck(StopRule rule, const ROI_struct* roi = nullptr, int usePrevious = 0,
                     int polar = 0, float lambda = 10) const {
    return Outcome(ovraOpticalFlowHornSchunck(previous, current, roi, u, v, usePrevious, lambda,
                                              &rule, polar));
  }
  Status LucasKanade(OpticalFlowWindow_struct window, const ROI_struct* roi = nullptr,
                     int polar = 0) const {
    return Outcome(ovraOpticalFlowLucasKanade(previous, current, roi, u, v, &window, polar));
  }
  PointDouble At(int x, int y) const {
    return {u.at<PixelFloat32>(x, y), v.at<PixelFloat32>(x, y)};
  }
  // Compares the velocities, not the frames.
  bool operator==(const Flow& other) const {
    return SamePixels(u, other.u) && SamePixels(v, other.v);
  }

  TestImage previous, current, u{OVRA_IMAGE_FLOAT}, v{OVRA_IMAGE_FLOAT};
};

// The methods as a textbook has them.
template <class P>
struct PlainFlow : Flow {
  PlainFlow(int columns, int rows)
      : Flow{RandomImage<P>(columns, rows, 1), RandomImage<P>(columns, rows, 2)},
        width(columns),
        height(rows) {}

  // Positions beyond an edge take the nearest pixel inside.
  template <class Q>
  float Clamped(const TestImage& image, int x, int y) const {
    return PixelsOf<Q>(image)(std::clamp(x, 0, width - 1), std::clamp(y, 0, height - 1));
  }
  std::array<float, 3> Sobel(int x, int y) const {
    const auto p = [&](int dx, int dy) { return Clamped<P>(previous, x + dx, y + dy); };
    return {p(1, -1) + 2 * p(1, 0) + p(1, 1) - p(-1, -1) - 2 * p(-1, 0) - p(-1, 1),
            p(-1, 1) + 2 * p(0, 1) + p(1, 1) - p(-1, -1) - 2 * p(0, -1) - p(1, -1),
            Clamped<P>(current, x, y) - p(0, 0)};
  }
  void Set(auto rule) {
    const auto component = [&](int i) {
      return GeneratedImage<PixelFloat32>(width, height,
                                          [&](int x, int y) { return rule(x, y)[i]; });
    };
    // Both components are complete before either is assigned, since the rule reads the old u and
    // v. Assigning u first would compute v from new values.
    std::tie(u, v) = std::pair(component(0), component(1));
  }

  // One Horn-Schunck step from the current u and v, with lambda 10 as is the default in Flow.
  void Iterate() {
    Set([&](int x, int y) {
      const auto mean = [&](const TestImage& field) {
        const auto f = [&](int dx, int dy) { return Clamped<PixelFloat32>(field, x + dx, y + dy); };
        // Before the first step the fields have no pixels and count as zero.
        return field->width ? (f(1, 0) + f(-1, 0) + f(0, -1) + f(0, 1)) / 4 : 0;
      };
      const auto [gx, gy, t] = Sobel(x, y);
      // 100 is lambda squared. Products are grouped and neighbours added in the same order as in
      // Relax, because another order would round differently.
      const float a = gx / 8, b = gy / 8, inverse = 1 / (100 + a * a + b * b), mu = mean(u),
                  mv = mean(v);
      return std::array{mu - (mu * (a * a) + mv * (a * b) + a * t) * inverse,
                        mv - (mu * (a * b) + mv * (b * b) + b * t) * inverse};
    });
  }
  // Weighted least squares over a window centred on the pixel; `across` weights its columns and
  // `down` its rows. The five sums are of xx, xy, yy, xt and yt.
  void Solve(const std::vector<double>& across, const std::vector<double>& down) {
    Set([&](int x, int y) {
      double s[5] = {};
      for (int j = 0, row = y - int(down.size() / 2); j < std::ssize(down); ++j, ++row) {
        double h[5] = {};
        for (int i = 0, column = x - int(across.size() / 2); i < std::ssize(across);
             ++i, ++column) {
          // Window pixels outside the frame are left out, not repeated.
          if (row < 0 || row >= height || column < 0 || column >= width) continue;
          const auto [a, b, t] = Sobel(column, row);
          for (int k = 0; const float product : {a * a, a * b, b * b, a * t, b * t})
            h[k++] += across[i] * product;
        }
        // A row's sum is rounded to float before its weight is applied, which shows in the last
        // bits.
        for (int k = 0; k < 5; ++k) s[k] += down[j] * float(h[k]);
      }
      // Cramer's rule. Sobel's sums are 8 times the slopes, so the numerators grow by 8^3 and the
      // determinant by 8^4; the factor of 8 makes up for that.
      const double determinant = s[0] * s[2] - s[1] * s[1];
      return std::array{-8 * (s[2] * s[3] - s[1] * s[4]) / determinant,
                        -8 * (s[0] * s[4] - s[1] * s[3]) / determinant};
    });
  }

  int width, height;
};

TEST(DenseFlow, AgreesWithThePlainMethods) {
  ForEachType<PixelU8, PixelI16, PixelU16>([]<class P>(P) {
    // Widths around the strip width of 128: 128 fits one strip, 129 needs two and 245 needs three.
    for (const auto& [width, height] : {std::pair(1, 1), {2, 9}, {128, 3}, {129, 1}, {245, 20}}) {
      PlainFlow<P> plain(width, height);
      const Flow flow = plain;
      // 11 iterations make one pass of 8 and one of 3.
      for (int i = 0; i < 11; ++i) plain.Iterate();
      EXPECT_EQ(flow.HornSchunck({1, 11, 0}), kSuccess);
      EXPECT_TRUE(flow == plain) << width;
    }
    for (const auto& [width, height] : {std::pair(16, 135), {99, 6}}) {
      PlainFlow<P> plain(width, height);
      const Flow flow = plain;
      // The binomial coefficients of 14 and of 4, for a window of 15 by 5.
      plain.Solve({1, 14, 91, 364, 1001, 2002, 3003, 3432, 3003, 2002, 1001, 364, 91, 14, 1},
                  {1, 4, 6, 4, 1});
      EXPECT_EQ(flow.LucasKanade({15, 5}), kSuccess);
      EXPECT_TRUE(flow == plain) << width;
    }
  });
}

TEST(DenseFlow, MeasuresAShiftWithinARegionInBothForms) {
  const PointDouble shift{0.5, -0.3};
  const Flow flow{Waves(80, 60), Waves(80, 60, shift)};
  // The region reaches above the frame, so columns 10 to 69 and rows 0 to 49 remain.
  const AutoROI roi = RegionOf({{OVRA_CONTOUR_RECT, {10, -5, 70, 50}}});
  // -2 has to act as Cartesian and 7 as polar, where the expected length is 0.583 and the angle
  // -0.540.
  for (const int polar : {-2, 7}) {
    const PointDouble expected =
        polar > 0 ? PointDouble{PointLength(shift), std::atan2(shift.y, shift.x)} : shift;
    for (const bool iterative : {false, true}) {
      ASSERT_EQ(iterative ? flow.HornSchunck({1, 100, 0}, roi, 0, polar)
                          : flow.LucasKanade({15, 15}, roi, polar),
                kSuccess);
      // Continues from the stored velocities. In polar form they have to be converted back first,
      // or the result would leave the expected shift.
      if (iterative) {
        ASSERT_EQ(flow.HornSchunck({1, 1, 0}, roi, /*usePrevious=*/1, polar), kSuccess);
      }
      EXPECT_LT(PointLength(flow.At(40, 30) - expected), 0.08);
      // The last pixel inside the region has motion, while those just right of it, below it and
      // left of it are 0.
      EXPECT_GT(PointLength(flow.At(69, 49)), 0);
      EXPECT_EQ(
          PointLength(flow.At(70, 30)) + PointLength(flow.At(40, 50)) + PointLength(flow.At(9, 30)),
          0);
    }
  }
  // Size 0 puts the region right of the frame, so nothing is left to process. Size 1 leaves the
  // pixel (79, 5), whose repeated edges give slopes of 0 and so no motion.
  for (const int size : {0, 1}) {
    const AutoROI tiny = RegionOf({{OVRA_CONTOUR_RECT, {80 - size, 5, 90, 6}}});
    EXPECT_EQ(flow.LucasKanade({15, 15}, tiny), kSuccess);
    EXPECT_EQ(flow.HornSchunck({2, 0, 0.01}, tiny), kSuccess);
    EXPECT_EQ(PointLength(flow.At(79, 5)), 0);
  }
}

TEST(DenseFlow, LucasKanadeFindsOnlyTheMotionAcrossAnEdge) {
  for (const PointDouble slope : {PointDouble{2, 0}, {0, 2}, {2, 2}, {2, -2}, {-2, 4}}) {
    // The brightness falls by 2 between the frames, so the motion along the slope is 2 divided by
    // the slope's length. For (2, 2) that is 2 / 8 * (2, 2) = (0.5, 0.5). With one slope direction
    // the window's determinant is 0, and motion along the edge can't be known.
    const auto ramp = [&](int level) {
      return GeneratedImage<PixelU8>(
          20, 20, [&](int x, int y) { return level + slope.x * x + slope.y * y; });
    };
    const Flow flow{ramp(102), ramp(100)};
    ASSERT_EQ(flow.LucasKanade({3, 3}), kSuccess);
    EXPECT_THAT(ToFloat(flow.At(10, 10)), NearPoint(2 / SquaredLength(slope) * slope));
  }
}

TEST(DenseFlow, HornSchunckStopsAfterTheFirstSmallChange) {
  const Flow stepped{Waves(140, 20), Waves(140, 20, {0.6, 0.2})}, flow = stepped;
  ASSERT_EQ(stepped.HornSchunck({1, 1, 0}), kSuccess);
  for (const double threshold : {0.05, 0.01, 0.004, 0.001}) {
    // Takes single steps until one changes both fields by less than the threshold. `stepped` goes
    // on from where the last threshold left it, while `flow` starts from zero again, so equal
    // results show that the solver ends at the same iteration, even in the middle of a pass.
    for (bool changing = true; changing;) {
      const Flow before = stepped;
      ASSERT_EQ(stepped.HornSchunck({1, 1, 0}, nullptr, /*usePrevious=*/1), kSuccess);
      changing = !NearPixels(before.u, stepped.u, threshold) ||
                 !NearPixels(before.v, stepped.v, threshold);
    }
    ASSERT_EQ(flow.HornSchunck({3, 1000, threshold}), kSuccess);
    EXPECT_TRUE(flow == stepped) << threshold;
  }
}

TEST(DenseFlowThreads, BitsDependNeitherOnCoresNorOnPauses) {
  const Flow one{Waves(300, 400), Waves(300, 400, {0.6, 0.2})}, all = one, window = one;
  {
    const ScopedCores cores(1);
    ASSERT_EQ(one.HornSchunck({1, 100, 0}), kSuccess);
    ASSERT_EQ(window.LucasKanade({15, 15}), kSuccess);
  }
  // 37 and 63 iterations make the same 100 with passes cut elsewhere, as 37 ends in a pass of 5.
  // The tiny threshold turns the comparisons on, which must not alter the bits.
  ASSERT_EQ(all.HornSchunck({1, 37, 0}), kSuccess);
  ASSERT_EQ(all.HornSchunck({3, 63, 1e-30}, nullptr, /*usePrevious=*/1), kSuccess);
  EXPECT_TRUE(all == one);
  ASSERT_EQ(all.LucasKanade({15, 15}), kSuccess);
  EXPECT_TRUE(all == window);
}

TEST(DenseFlow, RefusalsEmptyTheVelocities) {
  const Flow flow{Waves(20, 15), Waves(20, 15)};
  // Modes 0 and 5 are out of range, 1 lacks iterations, 2 lacks a threshold above 0, which NaN is
  // not either, and 3 lacks both.
  for (const StopRule rule :
       {StopRule{0, 1, 1}, {5, 1, 1}, {1, 0, 1}, {2, 1, 0}, {2, 1, NAN}, {3, 0, -1}})
    EXPECT_EQ(flow.HornSchunck(rule), kFlowBadStopCriterion);
  EXPECT_EQ(flow.HornSchunck({1, 1, 0}, nullptr, 0, 0, NAN), kFlowBadSmoothness);
  EXPECT_EQ(flow.HornSchunck({1, 1, 0}, RegionOf({{OVRA_CONTOUR_OVAL, {0, 0, 9, 9}}})), kBadRegion);
  // The refusals have emptied both images, which is why the next call, with usePrevious, finds the
  // wrong sizes.
  EXPECT_EQ(flow.u->width + flow.v->width, 0);
  EXPECT_EQ(flow.HornSchunck({1, 1, 0}, nullptr, /*usePrevious=*/1), kSizesDiffer);
  EXPECT_EQ(flow.LucasKanade({15, 15}), kSizesDiffer);
  for (const int columns : {17, 4, 1, -3})
    EXPECT_EQ(flow.LucasKanade({columns, 3}), kFlowBadWindowSize);
  // The previous frame doubles as velocityX. A failure empties velocity images, but a frame has to
  // keep its size, as the last check confirms.
  EXPECT_EQ(Outcome(ovraOpticalFlowLucasKanade(flow.previous, flow.current, nullptr, flow.previous,
                                               flow.v, nullptr, 0)),
            kSizesDiffer);
  EXPECT_EQ(flow.previous->width, 20);
}

TEST(DenseFlow, HostFunctionsAgreeWithTheDefaultsOfC) {
  const Flow flow{Waves(30, 20), Waves(30, 20, {0.5, 0})}, host = flow;
  HostError error;
  // The null rule means 2 iterations, which the host call spells out. Its threshold is 0 instead
  // of 0.01, without effect in this mode.
  ovraOpticalFlowHornSchunck(flow.previous, flow.current, nullptr, flow.u, flow.v, 0, 5, nullptr,
                             1);
  GW_OpticalFlow_HornSchunck(host.previous.ref(), host.current.ref(), nullptr, host.u.ref(),
                             host.v.ref(), 0, 5, 1, 2, 0, 1, &error);
  EXPECT_TRUE(host == flow);
  const OpticalFlowWindow_struct window{15, 15};
  ovraOpticalFlowLucasKanade(flow.previous, flow.current, nullptr, flow.u, flow.v, nullptr, 0);
  GW_OpticalFlow_LucasKanade(host.previous.ref(), host.current.ref(), nullptr, host.u.ref(),
                             host.v.ref(), &window, 0, &error);
  EXPECT_TRUE(host == flow);
  EXPECT_EQ(error.Take(), kSuccess);
}

struct PointFlow {
  Status Follow(PyramidFlowOptions_struct options, std::vector<float> kernel = {}) {
    const PointFloatList_struct in{points.data(), uint32_t(points.size())};
    // Both lists may start uninitialised, since the function clears them before it can fail. After
    // a refusal the counts are 0 and nothing is copied below.
    PointFloatList_struct out;
    DoubleList_struct lengths;
    const Status status = Outcome(ovraOpticalFlowPyramidLucasKanade(
        current, previous, &options, kernel.data(), int(kernel.size()), &lengths, &in, &out));
    std::copy_n(Owned(out.elements).get(), out.count, ends.begin());
    std::copy_n(Owned(lengths.elements).get(), lengths.count, distances.begin());
    return status;
  }

  static constexpr double kRipple = 8;  // a stronger one would match a period further on
  static constexpr PointDouble kShift{12.4, -7.7};
  TestImage previous = Waves(161, 120, {}, kRipple), current = Waves(161, 120, kShift, kRipple);
  // Two points in the interior, one whose target at x = 169.4 is outside the frame, one left of
  // the frame, one with NaN, and one on the far corner, which counts as inside.
  std::array<PointFloat, 6> points{
      {{60, 60}, {90.5, 71.25}, {157, 60}, {-0.5, 9}, {5, NAN}, {161, 120}}},
      ends{};
  std::array<double, 6> distances{};
};

TEST(PointFlow, FollowsPointsAndMarksThoseOutside) {
  PointFlow flow;
  for (const auto& kernel : {std::vector<float>{}, {1, 2, 1}, {-1, 2, 8, 12, 8, 2, -1}}) {
    ASSERT_EQ(flow.Follow({INT32_MAX, 10, 16, 0.01}, kernel), kSuccess);
    for (const int i : {0, 1}) {
      EXPECT_LT(PointLength(ToDouble(flow.ends[i]) - ToDouble(flow.points[i]) - flow.kShift), 0.1);
      EXPECT_NEAR(flow.distances[i], PointLength(flow.kShift), 0.1);
    }
    for (const int i : {3, 4})
      EXPECT_TRUE(std::isnan(flow.ends[i].x) && std::isnan(flow.distances[i]));
  }
  // Between equal frames the points must stay exactly where they are, even with a window larger
  // than the frame, a NaN threshold or INT32_MAX iterations.
  flow.current = flow.previous;
  for (const int window : {2, 17, 300}) {
    ASSERT_EQ(flow.Follow({4, INT32_MAX, window, window == 2 ? NAN : 0.01}), kSuccess);
    for (const int i : {0, 1, 2, 5}) EXPECT_EQ(flow.ends[i], flow.points[i]);
  }
}

TEST(PointFlow, Refusals) {
  PointFlow flow;
  // An even length, ends of zero, no symmetry, a sum of zero and a single weight.
  for (const auto& kernel : {std::vector<float>{1, 2, 1, 0}, {0, 1, 0}, {1, 2, 3}, {1, -2, 1}, {1}})
    EXPECT_EQ(flow.Follow({1, 5, 9, 0}, kernel), kBadSmoothingKernel);
  EXPECT_EQ(flow.Follow({-1, 5, 9, 0}), kFlowBadLevelCount);
  for (const int window : {-1, 1, INT32_MAX})
    EXPECT_EQ(flow.Follow({1, 5, window, 0}), kFlowBadWindowSize);
  // An empty image of another type: the difference in type is reported, not the one in size.
  flow.current = TestImage(OVRA_IMAGE_U16);
  EXPECT_EQ(flow.Follow({1, 5, 9, 0}), kTypesDiffer);
}

TEST(PointFlow, HostFunctionMarksItsInput) {
  const PointFlow flow;
  const HostArray<PointFloat> in{{60, 60}, {-1, 0}}, out;
  const HostArray<double> distances;
  HostError error;
  for (const int size : {5, 3}) {
    // A size of 5 contradicts the three weights passed; 3 matches them.
    const PyramidFlowParameters options{3, 10, 17, size, 0.01};
    GW_OpticalFlow_PyramidLucasKanade(flow.current.ref(), flow.previous.ref(), &options,
                                      HostArray<float>{1, 2, 1}, distances, in, out, &error);
    EXPECT_EQ(error.Take(), size == 3 ? kSuccess : kBadSmoothingKernel);
  }
  EXPECT_NEAR(out.elements().at(0).x, 60 + flow.kShift.x, 0.1);
  EXPECT_TRUE(std::isnan(distances.elements().at(1)));
  EXPECT_EQ(in.elements()[1], (PointFloat{261, 220}));
}

TEST(MotionVectors, PointAtTheSampledPixels) {
  const TestImage image(OVRA_IMAGE_U8, 3, 1);
  // A step of 2 samples columns 0 and 2 and passes over the 9s. The vector in column 0 has length
  // 2, which doesn't exceed the threshold, so one vector is drawn.
  const TestImage first = ImageOf<PixelFloat32>({{2, 9, 5.2f}}),
                  second = ImageOf<PixelFloat32>({{0, 9, 2}});
  const auto lineFrom = [&](size_t group) {
    const std::vector<OverlayItem> items = OverlayOf(image).groups.at(group).items;
    EXPECT_EQ(items.size(), 2u);
    EXPECT_EQ(items.at(1).points.at(0), (PointDouble{2, 0}));
    EXPECT_EQ(items[0].colour.red, 255);
    return items[0].points.at(0);
  };
  EXPECT_EQ(Outcome(ovraOverlayMotionVectors(image, image, image, 0, 2, 0, 0, nullptr, nullptr)),
            kSuccess);
  EXPECT_EQ(Outcome(ovraOverlayMotionVectors(image, first, second, 0, 2, 1, 0, nullptr, nullptr)),
            kBadStepSize);
  // The tip is at 2 + 5.2 * 2.2 = 13.44 and 2 * 2.2 = 4.4, which become (13, 4).
  ASSERT_TRUE(ovraOverlayMotionVectors(image, first, second, 7, 2, 2.2, 2, nullptr, nullptr));
  EXPECT_EQ(lineFrom(0), (PointDouble{13, 4}));
  HostError error;
  const uint32_t red = 0xFF0000;
  // Read as length 5.2 and angle 2, the tip is at 2 + 10.4 * cos 2 = -2.33 and 10.4 * sin 2 =
  // 9.46, which become (-2, 9).
  GW_OverlayMotionVectors(image.ref(), first.ref(), second.ref(), 1, 2, 2, 2, &red,
                          HostText("polar"), &error);
  EXPECT_EQ(lineFrom(1), (PointDouble{-2, 9}));
}

}  // namespace
