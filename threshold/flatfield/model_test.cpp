/*
 * Builds pictures whose lighting is a known polynomial, estimates the model from them and compares
 * it with that light. Most tests use the C function through Model; the host functions are called
 * directly for the samples and the coefficients, which the C function does not give. Several
 * expected values follow from how the fit picks grid lines, fills masked edges and drops terms
 * that the samples cannot determine.
 */
#include "private/flat_field.h"
#include "testing/checks.h"
#include "testing/lit_scenes.h"
#include "testing/regions.h"

namespace {

// All zero, so rejection is off and only a mask can leave pixels out.
constexpr FlatFieldRejectionOptions_struct kKeepAll{};

TestImage Model(const GRImage_struct* source, const GRImage_struct* mask,
                FlatFieldModelParameters_struct parameters,
                FlatFieldRejectionOptions_struct rejection = {}, const ROI_struct* roi = nullptr) {
  TestImage model(source->type);
  EXPECT_EQ(Outcome(ovraEstimateFlatFieldModel(source, model, mask, roi, &parameters, &rejection)),
            kSuccess);
  return model;
}

// Print pixels get `ink` times the light: with 1 there is no visible print, with 0.4 it is much
// darker than the paper around it.
template <class P>
TestImage Light(int width, int height, int order, double ink = 1) {
  return NoisyImage<P>(width, height, 0, [=](int x, int y) {
    const double light = PolynomialLight(x, y, width, height, order);
    return OverWholeRange<P>(IsPrint(x, y, width, height) ? ink * light : light);
  });
}

TEST(FlatFieldModel, RecoversPolynomialLight) {
  ForEachType<PixelU8, PixelI16, PixelU16>([]<class P>(P) {
    for (const int order : {2, 9}) {
      const TestImage light = Light<P>(64, 48, order);
      // -1 is no valid number of lines, so every pixel is a sample. 20 lines give steps of 64 / 20
      // = 3 columns and 48 / 20 = 2 rows.
      for (const int grid : {-1, 20})
        EXPECT_TRUE(NearPixels(Model(light, nullptr, {grid, grid, order}), light, 1)) << order;
    }
  });
}

TEST(FlatFieldModelThreads, DoesNotDependOnTheCores) {
  const TestImage source = RandomImage<PixelU16>(300, 240);
  const auto on = [&](int count) {
    const ScopedCores cores(count);
    return Model(source, nullptr, {-1, -1, 9});
  };
  // Equality must be exact. Each grid row is summed into a row of its own and in a fixed order, so
  // sharing out the rows cannot change the rounding.
  EXPECT_TRUE(SamePixels(on(1), on(0)));
}

TEST(FlatFieldModel, PrintIsLeftOutByAMaskOrByRejection) {
  const TestImage page = Light<PixelU8>(160, 120, 2, 0.4), light = Light<PixelU8>(160, 120, 2);
  // Any nonzero value selects a pixel, so 200 serves as well as 1, in U8 and in U16.
  const auto paper = [](int x, int y) { return IsPrint(x, y, 160, 120) ? 0 : 200; };
  const TestImage mask = GeneratedImage<PixelU8>(160, 120, paper);
  // Shows that the print does spoil the fit when nothing leaves it out; otherwise the checks below
  // would prove little.
  EXPECT_FALSE(NearPixels(Model(page, nullptr, {40, 30, 2}), light, 5));
  EXPECT_TRUE(NearPixels(Model(page, mask, {40, 30, 2}), light, 1));
  EXPECT_TRUE(
      NearPixels(Model(page, GeneratedImage<PixelU16>(160, 120, paper), {40, 30, 2}), light, 1));
  for (const int method : {0, 1, 2}) {
    EXPECT_TRUE(NearPixels(Model(page, nullptr, {-1, -1, 2}, {1, method, 2, 15, 15, 0.9}), light,
                           method == 1 ? 1 : 3))
        << method;
  }

  const GW_FlatFieldModelParameters parameters{0, {-1, -1, 2}};
  const FlatFieldRejectionOptions_struct rejection{1, 1, 2, 15, 15, 0.2};
  const TestImage samples(OVRA_IMAGE_U8), model;
  HostError error;
  Priv_ComputeFlatFieldImageModel(page.ref(), model.ref(), nullptr, samples.ref(), &parameters,
                                  &rejection, nullptr, &error);
  // The samples are 1 on paper and 0 on print. Scored as if they marked the print, nearly all
  // pixels must come out wrong.
  EXPECT_GT(ScorePrint<PixelU8>(samples).wrongPercent, 99.9);
}

TEST(FlatFieldModel, MaskedEdgePixelsCountWithTheMeanOfTheSamples) {
  const auto ramp = GeneratedImage<PixelU8>(9, 9, [](int x, int) { return 20 + 20 * x; });
  // Selects the square around the centre (4, 4) that leaves out `margin` pixels on each side: 3 x
  // 3 pixels for a margin of 3, 7 x 7 for 1.
  const auto inner = [](int margin) {
    return GeneratedImage<PixelU8>(9, 9, [=](int x, int y) {
      return std::max(std::abs(x - 4), std::abs(y - 4)) <= 4 - margin;
    });
  };
  EXPECT_TRUE(SamePixels(Model(ramp, inner(3), {-1, -1, 1}), ramp));  // nine samples: no anchors
  // The 49 inner pixels hold 196 of the 540 of the sum of x^2, and the edge has no slope.
  EXPECT_EQ(Model(ramp, inner(1), {-1, -1, 1}).at<PixelU8>(8, 0),
            std::lround(100 + 80 * 196 / 540.0));
}

TEST(FlatFieldModel, TooFewSamplesGiveTheLowestOrderThatFits) {
  const auto ramp = GeneratedImage<PixelI16>(9, 4, [](int x, int) { return -30 * x; });
  // In a single row y is constant, so terms with y add nothing to those before them and become 0.
  // The ramp then continues unchanged into the rows without samples.
  const TestImage oneRow = Drawn({".........", "111111111", ".........", "........."});
  EXPECT_TRUE(SamePixels(Model(ramp, oneRow, {-1, -1, 9}), ramp));
  // Two lines each way give the columns 0, 4 and 8 and the rows 0, 2 and 3: nine samples, far
  // fewer than the terms of the order asked for.
  EXPECT_TRUE(SamePixels(Model(ramp, nullptr, {2, 2, 12}), ramp));
}

TEST(FlatFieldModel, IsWrittenOnlyInsideTheRegion) {
  // A constant 1 has a model of 1, so the result must equal the region's mask: 1 inside and 0
  // outside. The second rectangle lies beyond the 12 columns and leaves only zeros.
  const TestImage plain = GeneratedImage<PixelU8>(12, 9, [](int, int) { return 1; });
  for (const TestContour& contour : {TestContour{OVRA_CONTOUR_RECT, {-4, 2, 5, 7}},
                                     {OVRA_CONTOUR_RECT, {20, 2, 25, 7}},
                                     {OVRA_CONTOUR_ROTATED_RECT, {2, 3, 10, 6, 40000}}}) {
    const AutoROI roi = RegionOf({contour});
    EXPECT_TRUE(SamePixels(Model(plain, nullptr, {-1, -1, 3}, {}, roi), MaskOf(roi, 12, 9)));
  }
}

TEST(FlatFieldModel, CoefficientsAreThoseOfThousandsOfPixelsFromTheCentre) {
  // 3 + 2 x - y + x y + x^2 y, from pixel (10, 4).
  const auto source = GeneratedImage<PixelI16>(21, 8, [](int x, int y) {
    x -= 10, y -= 4;
    return 3 + 2 * x - y + x * y + x * x * y;
  });
  // Asks for order 1, yet ten coefficients are expected, since this host function always fits a
  // cubic.
  const GW_FlatFieldModelParameters parameters{7, {-1, -1, 1}};
  HostArray<double> found;
  FlatFieldModelCoefficients result{found, 0, 0};
  int32_t median = 0;
  HostError error;
  GW_ComputeFlatFieldModelCoefficients(source.ref(), nullptr, &parameters, &kKeepAll, 1, &result,
                                       &median, &error);
  ASSERT_EQ(error.Take(), kSuccess);
  // The order is 1, x, y, x^2, x y, y^2, x^3, x^2 y, x y^2, y^3. Per thousand pixels the 2 of x
  // becomes 2e3, the 1 of x y becomes 1e6 and that of x^2 y 1e9.
  const std::vector<double> expected{3, 2e3, -1e3, 0, 1e6, 0, 0, 1e9, 0, 0};
  ASSERT_EQ(found.elements().size(), expected.size());
  for (size_t i = 0; i < expected.size(); ++i)
    EXPECT_NEAR(found.elements()[i], expected[i], 1e-3) << i;
  EXPECT_EQ(std::pair(result.width, result.height), std::pair(21, 8));

  std::vector<int16_t> values = AllPixels<PixelI16>(source);
  std::ranges::sort(values);
  // The cubic reproduces the source exactly, so the source's pixels can stand for those of the
  // model. Repeated values count once.
  EXPECT_EQ(median, values[(std::unique(values.begin(), values.end()) - values.begin()) / 2]);
}

TEST(FlatFieldModel, Refusals) {
  const TestImage image = RandomImage<PixelU8>(4, 8), model;
  const auto estimate = [&](const GRImage_struct* source, const GRImage_struct* mask,
                            FlatFieldRejectionOptions_struct rejection = {}) {
    const FlatFieldModelParameters_struct parameters{-1, -1, 2};
    return Outcome(
        ovraEstimateFlatFieldModel(source, model, mask, nullptr, &parameters, &rejection));
  };
  EXPECT_EQ(estimate(TestImage(OVRA_IMAGE_U8, 5, 6), nullptr), kNoPixels);
  // A mask that selects nothing leaves no samples, and also too few for a mean to put on the edge.
  EXPECT_EQ(estimate(image, TestImage(OVRA_IMAGE_U8, 4, 8)), kBadKernelSize);
  EXPECT_EQ(estimate(image, TestImage(OVRA_IMAGE_U8, 8, 4)), kSizesDiffer);
  // The same type of mask is accepted above, where rejection is off.
  EXPECT_EQ(estimate(image, RandomImage<PixelU16>(4, 8), {1, 0, 2, 3, 3, 0}), kTypeNotSupported);
  EXPECT_EQ(estimate(image, nullptr, {1, 3, 2, 3, 3, 0}), kInternalError);
  EXPECT_EQ(estimate(image, nullptr, {1, 1, 2, 16, 16, 0}), kBadWindowSize);
  EXPECT_EQ(estimate(image, nullptr, {1, 2, 2, 3, 3, NAN}), kBadDeviationWeight);
}

}  // namespace
