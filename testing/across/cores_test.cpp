// Calls whose work is shared out in ways of their own, so that a cut could show.
#include "geometry/turns.h"
#include "ovra.h"
#include "testing/checks.h"
#include "testing/outlines.h"
#include "testing/owned.h"
#include "testing/part_scenes.h"
#include "testing/plain_filters.h"
#include "testing/symbols.h"

namespace {

using Call = std::function<int(GRImage_struct* result)>;

// Large enough for each to use all cores.
TEST(CoresThreads, EachCallGivesTheSameOnAnyNumberOfThem) {
  const TestImage grey = WithBorder(PartImage(1300, 900, DiscGrid{36})), binary;
  ASSERT_TRUE(ovraThreshold(binary, grey, 120, 255, true, 1));
  const TestImage objects = WithBorder(binary);
  // Centred in the 1300 by 900 picture; the outer radius of 440 stays just within the 450 rows
  // above and below.
  const Annulus ring{{650, 450}, 100, 440, 10, 350};
  // Stores the raw bytes of the numbers as an image of one row, four pixels to a float. Results
  // that are not images can thus be compared bit for bit like the others.
  const auto draw = [](GRImage_struct* to, const std::vector<float>& values) {
    return ovraArrayToImage(to, values.data(), int(values.size() * sizeof(float)), 1);
  };
  FeatureSearch search;
  // As many as the scene below has plates, 4 by 3.
  search.options.matchCount = 12;
  search.advanced.searchFeatureCount = 25;  // as far as the lines
  // Writes four floats for each match in the order returned, so a change of order shows as well as
  // a change of value.
  const auto drawMatches = [&](GRImage_struct* to, const ExtendedMatches& matches) {
    std::vector<float> values;
    for (const auto& match : matches) {
      const GeometricMatchResult_struct& found = match.pixel;
      values.insert(values.end(), {found.position.x, found.position.y, found.angle, found.score});
    }
    return draw(to, values);
  };
  const TestImage plate = LearntPart(PartKind::kPlate),
                  plates = PartScene(1200, 900, PartGrid({PartKind::kPlate}, 4, 3));
  const auto templates = PlateAndAngleSet(12);
  // A piece of the pattern in grey: its pixel (0, 0) shows what that pattern has at (720, 360).
  // The template therefore meets many lookalikes there.
  const TestImage discs = PartImage(150, 120, [](PointDouble p) {
    return DiscGrid{36}(p + PointDouble{720, 360});
  });
  ASSERT_TRUE(ovraLearnGeometricPattern(discs, {}, nullptr, nullptr, nullptr));
  const auto drawCurves = [&](GRImage_struct* to) {
    uint32_t count = 0;
    // Owns the array that the call hands out. The points are copied into values, so nothing refers
    // to the curves after they are released.
    const CallerResult<ExtractedCurve_struct> curves(
        ovraExtractCurves(grey, nullptr, nullptr, &count));
    std::vector<float> values;
    for (const ExtractedCurve_struct& curve : std::span(curves.get(), count)) {
      for (const PointFloat point : std::span(curve.points, curve.pointCount))
        values.insert(values.end(), {point.x, point.y});
    }
    return draw(to, values);
  };
  // Each turned in its own way.
  const TestImage squares = PartImage(1300, 900, [](PointDouble p) {
    const auto [centre, half] = DiscGrid{50}.At(p);
    // The disc's half size also serves as the angle, so squares of different sizes are turned
    // differently.
    const PointDouble own = TurnedClockwise(p - centre, /*radians=*/half);
    // The distance to a square with sides of 1.6 times half: a half of 20 gives sides of 32
    // pixels, within the 15 to 35 that the search allows.
    return std::max(std::abs(own.x), std::abs(own.y)) - 0.8 * half;
  });
  const auto drawRectangles = [&](GRImage_struct* to) {
    const RectangleSizeRange_struct sizes{15, 35, 15, 35};
    int32_t count = 0;
    const CallerResult<DetectedRectangle_struct> found(
        ovraDetectRectangles(squares, &sizes, nullptr, nullptr, nullptr, &count));
    std::vector<float> values;
    for (const DetectedRectangle_struct& rectangle : std::span(found.get(), count)) {
      for (const PointFloat corner : rectangle.corners)
        values.insert(values.end(), {corner.x, corner.y});
    }
    return draw(to, values);
  };
  const TestImage speckles = Speckled(1300, 900, 0.2), grains = Speckled(1300, 900, 0.4),
                  labels(OVRA_IMAGE_I16);
  // The labels go into 16 bits, which leaves room for more than 255 particles.
  ASSERT_TRUE(ovraLabel(labels, objects, 1, nullptr));
  // Gives one core little to do at first, and all of them much later on.
  const TestImage seeds = WithBorder(GeneratedImage<PixelU8>(
      1300, 900, [](int x, int y) { return y == 450 && x / 3 == 200 ? x % 3 + 1 : 0; }));
  // Each particle's report becomes one row of raw bytes, so a difference in any field, in the
  // order or in the number of particles shows.
  const auto drawParticles = [&](GRImage_struct* to) {
    const auto found = Owned(ovraHighLevelParticleAnalysis(speckles, 0));
    return ovraArrayToImage(to, found->inPixels, sizeof(*found->inPixels), found->particleCount);
  };
  // In effect only a lower limit, as the whole image has 1,170,000 pixels, far below 1e9.
  const ParticleRangeCriterion2_struct area{OVRA_PARTICLE_AREA, 3, 1e9, 0, 0};
  const ParticleFilterSettings2_struct withoutHoles{0, /*rejectBorder=*/1, /*fillHoles=*/1, 0};
  // The filled labels are cast to 8 bits because the final check reads each result as 8-bit
  // pixels. If the filling fails, the cast is skipped and the call counts as failed.
  const auto fillLabels = [&](GRImage_struct* to) {
    const TestImage filled(OVRA_IMAGE_I16);
    return ovraConvex(filled, labels) && ovraCast(to, filled, OVRA_IMAGE_U8, nullptr, 0);
  };
  // Serves both code readers, whose different report types each have corners.
  const auto drawCorners = [&](GRImage_struct* to, const auto* reports, uint32_t count) {
    std::vector<float> values;
    for (const auto& report : std::span(reports, count)) {
      for (const PointFloat corner : report.corners)
        values.insert(values.end(), {corner.x, corner.y});
    }
    return draw(to, values);
  };
  const TestImage labels2D = GeneratedImage<PixelU8>(1300, 900, [](int, int) { return 215; });
  // Three columns and two rows of symbols, each turned 10 degrees further. Symbol 4 is shifted by
  // (0, 200) and turned by 40 degrees.
  for (int i = 0; i < 6; ++i) {
    PaintSymbol(labels2D, EncodeSymbol({BARCODE_PDF417, "Part " + std::to_string(i)}),
                {.moduleSize = 2.5,
                 .degrees = 10. * i,
                 .rowHeight = 3,
                 .offset = {420. * (i % 3 - 1), i < 3 ? -200. : 200.}});
  }
  const auto drawPDF417 = [&](GRImage_struct* to) {
    uint32_t count = 0;
    const auto found =
        Owned(ovraReadPDF417Barcode(labels2D, nullptr, OVRA_CODE2D_SEARCH_ALL, &count));
    return drawCorners(to, found.get(), count);
  };
  // The code's finder patterns are also tried with stray ones.
  const TestImage strays = GeneratedImage<PixelU8>(1300, 900, [](int, int) { return 215; });
  // Starts with all 49 modules inked; the loop then clears the ring two steps from the middle.
  // Entry 8, at row 1 and column 1, is cleared, while entry 0 in the corner and entry 24 in the
  // middle stay.
  SymbolModules finder{7, 7, std::vector<uint8_t>(49, 1)};
  for (int i = 0; i < 49; ++i)
    finder.ink[i] = std::max(std::abs(i / 7 - 3), std::abs(i % 7 - 3)) != 2;
  // Five finder patterns 250 pixels apart, alternately 150 and 300 above the middle, so they stay
  // clear of the real code below it.
  for (int i = 0; i < 5; ++i) {
    PaintSymbol(strays, finder,
                {.moduleSize = 6, .offset = {250. * (i - 2), i % 2 ? -300. : -150.}});
  }
  PaintSymbol(strays, EncodeSymbol({BARCODE_QRCODE, "Part"}),
              {.moduleSize = 6, .offset = {0, 200}});
  const auto drawQRCode = [&](GRImage_struct* to) {
    const auto found = Owned(ovraReadQRCode(strays, nullptr, 0, nullptr, nullptr, nullptr));
    return drawCorners(to, found.get(), found->found);
  };
  // Each call fills the result it is given and returns zero on failure. The inputs are captured by
  // reference and shared by all runs, so a call must leave them as they are.
  const std::pair<const char*, Call> calls[] = {
      {"skeleton", [&](auto* to) { return ovraSkeleton(to, objects, OVRA_SKELETON_CONNECTED); }},
      {"fences", [&](auto* to) { return ovraSkeleton(to, objects, OVRA_SKELETON_OF_BACKGROUND); }},
      {"separation", [&](auto* to) { return ovraSeparation(to, objects, 2, nullptr); }},
      {"segmentation", [&](auto* to) { return ovraSegmentation(to, objects); }},
      {"growth from three pixels", [&](auto* to) { return ovraSegmentation(to, seeds); }},
      {"particles", drawParticles},
      {"filtered particles",
       [&](auto* to) {
         return ovraParticleFilter4(to, grains, &area, 1, &withoutHoles, nullptr, nullptr);
       }},
      {"large particles",
       [&](auto* to) { return ovraSizeFilter(to, grains, 0, 1, OVRA_KEEP_LARGE, nullptr); }},
      {"filled labels", fillLabels},
      {"hulls", [&](auto* to) { return ovraConvexHull(to, objects, 1); }},
      {"Canny", [&](auto* to) { return ovraCannyEdgeFilter(to, grey, nullptr); }},
      {"ring", [&](auto* to) { return ovraUnwrapImage(to, grey, &ring, 1, 1); }},
      {"curves", drawCurves},
      {"rectangles", drawRectangles},
      {"PDF417", drawPDF417},
      {"QR code", drawQRCode},
      {"features", [&](auto* to) { return drawMatches(to, search(plates, plate)); }},
      {"features in clutter", [&](auto* to) { return drawMatches(to, search(grey, discs)); }},
      {"a set of templates",
       [&](auto* to) { return drawMatches(to, SetMatches(plates, templates.get())); }}};
  for (const auto& [name, call] : calls) {
    const auto on = [&](uint32_t count) {
      // Limits the cores until this run is over. Each run also gets a new result image, so nothing
      // from an earlier one can pass for its output.
      const ScopedCores cores(count);
      TestImage result;
      EXPECT_TRUE(call(result)) << name;
      return result;
    };
    const TestImage expected = on(1);
    // Without a pixel that is not zero, the comparisons below could pass because every run had
    // found nothing.
    EXPECT_GT(std::ranges::count_if(AllPixels<PixelU8>(expected), std::identity()), 0) << name;
    // The counts place cuts differently, and 7 divides neither 900 rows nor 1300 columns evenly.
    for (const uint32_t count : {2, 3, 7}) EXPECT_TRUE(SamePixels(on(count), expected)) << name;
  }
}

}  // namespace
