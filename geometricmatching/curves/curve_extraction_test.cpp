/*
 * Draws test images from outlines given by formulas and measures the traced curves against the
 * same formulas. The first tests go through the C call, the engine function and the host calls,
 * and compare points, refusals and empty results. Later ones set options by id, cut and add curves
 * with an edit image, and locate single edge points. Options start from the defaults, so a changed
 * default can shift the numbers expected here.
 */
#include "geometricmatching/curves/curve_extraction.h"

#include <numbers>

#include "frame/objects/host_array.h"
#include "geometricmatching/curves/curve_records.h"
#include "geometricmatching/curves/edge_points.h"
#include "geometricmatching/curves/edit_masks.h"
#include "private/curves.h"
#include "testing/checks.h"
#include "testing/outlines.h"
#include "testing/regions.h"

namespace GeometricMatching {
namespace {

CurveOptions With(std::initializer_list<std::pair<int32_t CurveOptions::*, int32_t>> changes) {
  CurveOptions options = kDefaultCurveOptions;
  for (const auto& [field, value] : changes) options.*field = value;
  return options;
}

constexpr DiscOutline kDisc{{40.3, 39.6}, 25};
double RightHalf(PointDouble p) { return 30.3 - p.x; }

TEST(ExtractCurves, FindsEachDiscOnceAndToAFractionOfAPixel) {
  const DiscGrid discs{100};
  const TestImage image = PartImage(500, 400, discs);
  const CurveOptions options = With({{&CurveOptions::subpixel, 1}});
  uint32_t count = 0;
  const CallerResult<ExtractedCurve_struct> curves(
      ovraExtractCurves(image, nullptr, &options, &count));
  // The grid of 100 pixels puts 5 by 4 discs into the image; an edge traced twice would raise the
  // count above 20.
  ASSERT_EQ(count, 20u);
  for (const ExtractedCurve_struct& curve : std::span(curves.get(), count)) {
    const DiscOutline disc = discs.At(ToDouble(curve.points[0]));
    double squares = 0;
    for (const PointFloat p : std::span(curve.points, curve.pointCount))
      squares += std::pow(disc(ToDouble(p)), 2);
    EXPECT_TRUE(curve.closed);
    EXPECT_LT(std::sqrt(squares / curve.pointCount), 0.08);
    EXPECT_NEAR(curve.length / (2 * std::numbers::pi * disc.radius), 1, 0.03);
    EXPECT_NEAR(curve.meanEdgeStrength, 150, 20);
  }
}

TEST(ExtractCurves, KeepsToTheFrameAndTheRegion) {
  const TestImage image = PartImage(60, 50, RightHalf);
  const AutoROI partlyOutside = RegionOf({{OVRA_CONTOUR_RECT, {-9, 15, 900, 900}}});
  // The edge is vertical, so the smallest and largest y show which rows the curve reaches. Given a
  // range, minmax returns copies, which therefore outlive the temporary vector of curves.
  const auto rows = [&](const CurveOptions& options, const CurveSearch& search) {
    const auto [top, bottom] = std::ranges::minmax(
        ExtractEdgeCurves(image, options, search).at(0).points, {}, &PointDouble::y);
    return std::pair(top.y, bottom.y);
  };
  // Rows run from 0 to 49. The default filter costs four at each end, size 0 costs three, and
  // padding loses none. The region starts at row 15 and ends far below the image, so it sets the
  // upper limit and the frame still sets the lower one.
  EXPECT_EQ(rows(kDefaultCurveOptions, {}), std::pair(4.0, 45.0));
  EXPECT_EQ(rows(With({{&CurveOptions::filterSize, 0}}), {}), std::pair(3.0, 46.0));
  EXPECT_EQ(rows(kDefaultCurveOptions, {.pad = true}), std::pair(0.0, 49.0));
  EXPECT_EQ(rows(kDefaultCurveOptions, {partlyOutside}), std::pair(15.0, 45.0));
}

TEST(ExtractCurves, RefusesOrFindsNothing) {
  const TestImage disc = PartImage(80, 80, kDisc), tiny = RandomImage<PixelU8>(8, 80);
  const TestImage wide(OVRA_IMAGE_U16, 80, 80);
  const TestContour box{OVRA_CONTOUR_RECT, {100, 0, 190, 90}};
  const AutoROI outside = RegionOf({box}), two = RegionOf({box, box});
  struct Case {
    const GRImage_struct* image;
    const ROI_struct* roi;
    CurveOptions options;
    Status status;
  };
  // The order of checks shows in two cases: a U16 image with a bad mode is refused for its type,
  // and an image of 8 by 80 succeeds with two contours, so its size must end the search before
  // they are counted. In the last case, 65535 squared is 4294836225, which wraps to -131071.
  for (const Case& c : std::initializer_list<Case>{
           {wide, nullptr, With({{&CurveOptions::mode, 2}}), kTypeNotSupported},
           {disc, nullptr, With({{&CurveOptions::mode, 2}}), kCurveBadExtractionMode},
           {disc, nullptr, With({{&CurveOptions::rowStep, 256}}), kCurveBadRowStep},
           {disc, two, kDefaultCurveOptions, kTooManyContours},
           {disc, outside, kDefaultCurveOptions, kSuccess},
           {tiny, two, kDefaultCurveOptions, kSuccess},
           // The square of this one is negative in 32 bits.
           {disc, nullptr, With({{&CurveOptions::edgeThreshold, 65535}}), kSuccess}}) {
    uint32_t count = 0;
    const CallerResult<ExtractedCurve_struct> curves(
        ovraExtractCurves(c.image, c.roi, &c.options, &count));
    EXPECT_EQ(Outcome(bool(curves)), c.status);
    EXPECT_EQ(count, 0u);
  }
}

TEST(ExtractCurves, HostRecordsAgreeWithThoseOfC) {
  const TestImage image = PartImage(80, 80, kDisc);
  HostArray<GW_ExtractedCurve> host;
  HostError error;
  GW_ExtractCurves(image.ref(), &kDefaultCurveOptions, nullptr, host, &error);
  ASSERT_EQ(error.Take(), kSuccess);
  const CallerResult<ExtractedCurve_struct> c(ovraExtractCurves(image, nullptr, nullptr, nullptr));
  const ModelCurve curve = CurvesFromCRecords({c.get(), 1}).at(0);
  const GW_ExtractedCurve record = host.elements().at(0);
  // The C points went through float, so exact equality needs coordinates that float can hold; the
  // defaults leave subpixel off.
  EXPECT_TRUE(std::ranges::equal(HostElements<PointDouble>(record.points), curve.points,
                                 [](auto a, auto b) { return a.x == b.x && a.y == b.y; }));
  EXPECT_EQ(record.closed, 1u);
  EXPECT_EQ(record.length, c->length);
  EXPECT_EQ(record.maximumEdgeStrength, curve.strength.maximum);
  DisposeHandle(record.points);
}

TEST(ExtractCurves, StretchesSixteenBitsAndTheThresholdWithThem) {
  const TestImage narrow = PartImage(80, 80, kDisc);
  // Edges of about 150 grey levels become about 3000 through the factor of 20, just above the
  // threshold of 2500. If the pixels alone were stretched, 2500 would be compared with 8-bit
  // strengths.
  const TestImage image = GeneratedImage<PixelU16>(
      80, 80, [&](int x, int y) { return 9000 + 20 * narrow.at<PixelU8>(x, y); });
  const CurveOptions options = With({{&CurveOptions::edgeThreshold, 2500}});
  HostArray<GW_CurveData> host;
  HostError error;
  PGWECE(image.ref(), nullptr, &options, /*pad=*/1, nullptr, host, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  {
    const CZRGWArray<CurveData> records{GWHandle(host)};
    ASSERT_EQ(records->size(), 1u);
    EXPECT_TRUE((*records)[0].closed && (*records)[0].vertices.empty());
  }
  PGWECE(image.ref(), /*editImage=*/image.ref(), &options, /*pad=*/1, nullptr, host, &error);
  EXPECT_EQ(error.Take(), kTypeNotSupported);
  EXPECT_TRUE(host.elements().empty());
}

TEST(CurveOptions, AreSetOneByOne) {
  CurveOptions options = kDefaultCurveOptions;
  const auto set = [&](uint16_t id, double value, FilterCoding coding = FilterCoding::kPlain) {
    return StatusOf([&] { EXPECT_EQ(SetCurveOption(options, id, value, coding), id < 9); });
  };
  EXPECT_EQ(set(0, 0.5), kCurveBadExtractionMode);
  EXPECT_EQ(set(6, NAN), kCurveBadEndGap);
  // 100.7 loses its fraction, a swapped 1 is stored as 0, -3 counts as true, and id 9 changes
  // nothing.
  for (const Status status :
       {set(1, 100.7), set(2, 1, FilterCoding::kSwapped), set(8, -3), set(9, 1)})
    EXPECT_EQ(status, kSuccess);
  const CurveOptions expected{0, 100, 0, 25, 15, 15, 10, 0, 1};
  EXPECT_EQ(std::memcmp(&options, &expected, sizeof options), 0);
}

std::vector<ModelCurve> Edited(const TestImage& image, auto edit, bool closedOnly = false) {
  const TestImage editImage = GeneratedImage<PixelU8>(image->width, image->height, edit);
  const CurveOptions options =
      With({{&CurveOptions::subpixel, 1}, {&CurveOptions::closedOnly, closedOnly}});
  return ExtractEdgeCurves(image, options, {.pad = true, .editImage = editImage});
}

TEST(EditImage, CutsCurves) {
  const TestImage disc = PartImage(80, 80, kDisc);
  const auto cutAtTop = [](int width) {
    return [=](int x, int y) { return y < 40 && x >= 30 && x < 30 + width ? kEditRemoves : 0; };
  };
  // Removing columns 30 to 33 leaves neighbours at 29 and 34, a gap of 5 that the default end gap
  // of 10 still accepts as closed. Removing 30 to 49 leaves 29 and 50, which are 21 apart, so the
  // curve is open. The limit y < 40 keeps the cut off the lower side of the disc.
  for (const auto& [width, closed] : {std::pair{4, true}, {20, false}}) {
    const auto curves = Edited(disc, cutAtTop(width));
    ASSERT_EQ(curves.size(), 1u);
    EXPECT_EQ(curves[0].closed, closed);
    EXPECT_NEAR(std::abs(curves[0].points.front().x - curves[0].points.back().x), width + 1, 1);
  }
  EXPECT_TRUE(Edited(disc, cutAtTop(20), /*closedOnly=*/true).empty());
  EXPECT_TRUE(Edited(disc, [](int, int) { return kEditRemoves; }).empty());
  // True is stored as 1, the removing bit, in rows 20 and 21. The two pieces stay separate
  // although the gap between them is shorter than 10.
  EXPECT_EQ(Edited(PartImage(60, 50, RightHalf), [](int, int y) { return y / 2 == 10; }).size(),
            2u);
}

TEST(EditImage, AddsOutlinesAndKeepsOpenCurvesInPlace) {
  // The edge runs from x = 62.5 in the top row to about 45 in the bottom one, clear of the box,
  // whose last column is 24.
  const auto slope = [](PointDouble p) { return Dot(p, {0.96, 0.28}) - 60; };
  const auto box = [](int x, int y) {
    return x >= 5 && x < 25 && y >= 5 && y < 15 ? kEditAdds : 0;
  };
  const auto curves = Edited(PartImage(80, 60, slope), box);
  ASSERT_GE(curves.size(), 2u);
  EXPECT_TRUE(curves[0].closed);
  // The box is 20 by 10 pixels: 20 outline pixels along the top and the bottom, and 8 more on each
  // side, make 56.
  EXPECT_EQ(curves[0].points.size(), 2u * (20 + 8));
  EXPECT_GE(curves[1].points.size(), 55u);
  for (const PointDouble p : curves[1].points) EXPECT_LT(std::abs(slope(p)), 1);
  EXPECT_EQ(Edited(PartImage(80, 60, slope), box, /*closedOnly=*/true).size(), 1u);
}

TEST(EdgePoints, AreLocatedLeftOfTheImageAsAnywhereElse) {
  const TestImage image = PartImage(20, 20, [](PointDouble p) {
    return Dot(p, {0.8, 0.6}) - 14.3;
  });
  const GreyPlane whole = PixelsOf<PixelU8>(image);
  const PointDouble inside = LocateEdgeAlongGradient(whole, {10, 10}, true);
  // Pixel (0, 0) of the part is (10, 10) of the whole image, so its neighbours above and to the
  // left exist although their coordinates are negative. The two results may therefore differ by
  // that offset alone.
  const PointDouble atCorner = LocateEdgeAlongGradient(whole.part(10, 10, 9, 9), {0, 0}, false);
  EXPECT_NEAR(Dot(inside, {0.8, 0.6}), 14.3, 0.06);
  EXPECT_NEAR(PointLength(inside - atCorner - PointDouble{10, 10}), 0, 1e-9);
}

TEST(EdgePoints, AreLocatedTogetherAsAlone) {
  // Where x / 8 and y / 8 are both odd, the image is flat and offers no gradient; elsewhere the
  // values wrap at 256 and jump.
  const auto image = GeneratedImage<PixelU8>(43, 37, [](int x, int y) {
    const bool even = x / 8 % 2 && y / 8 % 2;
    return uint8_t(even ? 90 : x * x * 37 + y * y * 11);
  });
  const GreyPlane pixels = PixelsOf<PixelU8>(image);
  std::vector<PointDouble> points, expected;
  for (int y = 0; y < pixels.height; ++y) {
    for (int x = 0; x < pixels.width; ++x) {
      points.push_back(PixelCentre({x, y}));
      expected.push_back(LocateEdgeAlongGradient(pixels, {x, y}, /*checkBorder=*/true));
    }
  }
  MoveOntoEdge(pixels, points, /*checkBorder=*/true);
  EXPECT_EQ(points, expected);
}

TEST(EdgePoints, DirectionsPointToTheBrightSide) {
  const TestImage image = PartImage(80, 80, kDisc, /*noise=*/0);
  const auto at = [&](double x, double y) {
    return SobelGradientAtPoint(PixelsOf<PixelU8>(image), {x, y}).value_or(-1);
  };
  // These points lie within half a pixel of the outline. The third is 17.7 right of the centre and
  // 17.4 below it, hence about 45 degrees.
  EXPECT_NEAR(at(15, 40), 270, 2);
  EXPECT_NEAR(at(40, 15), 180, 2);
  EXPECT_NEAR(at(58, 57), 45, 2);
  EXPECT_EQ(at(0.9, 5), -1);
  EXPECT_EQ(at(5, 79), -1);
}

}  // namespace
}  // namespace GeometricMatching
