/*
 * Checks templates from learning to storage, and the features of a searched image, on drawn parts
 * whose true outline is known. A placed part can be called with a point and gives about 0 on its
 * edge, so learnt and found points are held against the drawing itself. The storage tests pass a
 * model through bytes in both stored forms, and some of them damage the bytes or the model in
 * between to see which status comes back.
 */
#include <gtest/gtest.h>

#include "geometricmatching/matching/search.h"
#include "geometricmatching/models/templates.h"
#include "patternmatching/store/extra_info.h"
#include "testing/part_scenes.h"
#include "testing/traced_curves.h"

namespace GeometricMatching {
namespace {

using enum FeatureKind;

TestImage Plate() { return PartScene(200, 170, {{PartKind::kPlate, {{100, 85}}}}); }

std::vector<FeatureKind> UsedKinds(const ImageTemplateModelData& model) {
  std::vector<FeatureKind> kinds;
  for (size_t i = 0; i < model.usedFeatureCount; ++i)
    kinds.push_back(model.sortedFeatures[i].feature->kind);
  return kinds;
}

// Stores a model with its curves, or else as the image does.
struct Stored {
  // The same method saves and loads. Without an image it takes the form with curves; with one, the
  // returned status is thrown again, so that StatusOf sees failures of both forms alike.
  SharedTemplateModel model;
  const GRImage_struct* image = nullptr;

  void Exchange(PropertyExchange& exchange) {
    if (!image) return ExchangeTemplateModelWithCurves(exchange, model);
    ThrowIfError(PatternMatching::ExchangeStoredTemplateModel(exchange, model, image));
  }
};

TEST(FeatureTemplates, RankTheirFeaturesAndKeepLongLinesBeyondTheLimit) {
  LearnOptions options;
  // The limit holds for the usable features, here the first five. The four lines come after them
  // and are used as well, which makes nine.
  options.block.maxFeatureCount = 5;
  const auto model = CreateImageTemplate(Plate(), options, nullptr, {});
  EXPECT_EQ(UsedKinds(*model), (std::vector{kRectangle, kCircle, kCircle, kCircle, kClosedCurve,
                                            kLine, kLine, kLine, kLine}));
  EXPECT_EQ(model->usableFeatureCount, 5u);
  EXPECT_EQ(model->distinctiveFeatureCount, 5u);
  EXPECT_NEAR(model->salientLineLength, 540, 15);
  EXPECT_NEAR(model->sizeRanges.circleDiameters.minimum, 22, 1);
  EXPECT_NEAR(model->sizeRanges.circleDiameters.maximum, 36, 1);

  // The signature is measured from the reference point, so the plate it is compared with stands at
  // the origin and not at (100, 85).
  const PlacedPart part{PartKind::kPlate, {{0, 0}}};
  EXPECT_GT(model->curveSignature.size(), 170u);
  for (const PolarPoint point : model->curveSignature) EXPECT_NEAR(part(point.Vector()), 0, 1);
  ASSERT_EQ(model->finalScoreData.size(), 4u);
  // The points of a coverage curve count from its own centroid, which must be added before they
  // can be compared with the plate.
  for (const CoverageCurve& curve : model->finalScoreData) {
    for (const PolarPoint point : curve.points)
      EXPECT_NEAR(part(curve.centroid.Vector() + point.Vector()), 0, 1.5);
  }
}

TEST(FeatureTemplates, NeedAFeatureToStartFrom) {
  const auto outcome = [](TestImage image) {
    const Status status = StatusOf([&] { LearnGeometricTemplate(image, {}, nullptr, {}); });
    // A failed learning must also leave the image without a template that could be read from it.
    EXPECT_EQ(StatusOf([&] { LearntTemplateModel(image); }), kNoEdgePointTemplate);
    return status;
  };
  const auto drawn = [](auto distance) { return PartImage(200, 120, distance); };
  EXPECT_EQ(outcome(TestImage(OVRA_IMAGE_I16, 50, 50)), kTypeNotSupported);
  EXPECT_EQ(outcome(TestImage()), kGeometricNoFeatures);
  // The edge is two parallel straight lines, at y = 40 and y = 80, without a corner or a closed
  // outline.
  EXPECT_EQ(outcome(drawn([](PointDouble p) { return std::abs(p.y - 60) - 20; })),
            kGeometricNoFeatures);
  // The edge is one very blunt corner: it runs from y = 70 at x = 0 to y = 40 at x = 100 and back
  // down to 70 at x = 200. There is a feature, but not a strong one, hence the other status.
  EXPECT_EQ(outcome(drawn([](PointDouble p) { return 0.3 * std::abs(p.x - 100) - p.y + 40; })),
            kGeometricFeaturesTooWeak);
}

TEST(FeatureTemplates, BothStoredFormsGiveTheSameModelAgain) {
  TestImage image = Plate();
  // The mask covers one of the plate's three circles, which is why two are expected after loading.
  const TestImage mask = GeneratedImage<PixelU8>(
      200, 170, [](int x, int y) { return std::hypot(x - 55, y - 65) < 25; });
  LearnGeometricTemplate(image, {}, mask, {3, 4});
  for (const GRImage_struct* carrier : {image.get(), (GRImage_struct*)nullptr}) {
    Stored saved{LearntTemplateModel(image), carrier}, loaded{nullptr, carrier};
    const auto bytes = Lumeno::SaveToBytes(saved);
    EXPECT_TRUE(Lumeno::LoadFromBytes(bytes, loaded).empty());
    // Saving the loaded model again shows that no stored field was lost or altered on the way.
    EXPECT_EQ(Lumeno::SaveToBytes(loaded), bytes);
    EXPECT_EQ(UsedKinds(*loaded.model->data), UsedKinds(*saved.model->data));
    EXPECT_EQ(loaded.model->data->features.circles.size(), 2u);
    EXPECT_EQ(loaded.model->data->curveSignature.size(), saved.model->data->curveSignature.size());
  }
}

// An image yields them again; a template without one goes without a correlation score.
TEST(FeatureTemplates, TheOlderStoredFormHasNoSamples) {
  TestImage image = Plate();
  LearnGeometricTemplate(image, {}, nullptr, {});
  for (const GRImage_struct* carrier : {image.get(), (GRImage_struct*)nullptr}) {
    Stored saved{LearntTemplateModel(image), carrier}, loaded{nullptr, carrier}, again = loaded;
    auto bytes = Lumeno::SaveToBytes(saved);
    // The low byte of the inner version follows the outer version and a flag, 4 + 1 bytes. The
    // form with curves starts with one more flag, so there it lies one byte later.
    uint8_t& version = bytes.at(carrier ? 5 : 6);
    ASSERT_EQ(version, 0x11);
    version = 0x12;
    EXPECT_EQ(StatusOf([&] { Lumeno::LoadFromBytes(bytes, loaded); }), kDataTooNew);
    version = 0x10;
    // The samples come last, so cutting them off leaves what the older form holds: 8 bytes for the
    // two counts and 12 for a point with its value.
    bytes.resize(bytes.size() - 8 - 12 * saved.model->data->samples->points.size());
    EXPECT_TRUE(Lumeno::LoadFromBytes(bytes, loaded).empty());
    // Saving a model without samples writes them as empty lists. The second model is loaded from
    // that and must score as the first does.
    Lumeno::LoadFromBytes(Lumeno::SaveToBytes(loaded), again);
    for (const Stored& stored : {loaded, again}) {
      const MatchState state(*stored.model, {});
      const FeatureMatches matches = MatchGeometricTemplates(image, nullptr, {&state, 1});
      ASSERT_EQ(matches.size(), 1u);
      EXPECT_NEAR(matches[0].pixel.correlationScore, carrier ? 1000 : 0, 20);
    }
  }
}

TEST(FeatureTemplates, StorageRefusesWhatNoLearningMakes) {
  using Model = ImageTemplateModelData;
  struct Case {
    const char* name;
    void (*change)(Model&);
    Status status;
  };
  const Case cases[] = {
      {"absent and tiny curves",
       [](Model& m) {
         // Neither curve can give a feature: the first is stored as a mere flag, the second has
         // one point.
         m.features.curves.insert(m.features.curves.begin(), {{}, {{{5, 5}}}});
       },
       kSuccess},
      {"where a mask has brought two ends together",
       [](Model& m) {
         // Without points 7 to 26 there is one long step, from point 6 to point 27, and one is
         // allowed. The case "jump" below moves a single point by 12 pixels, which makes two steps
         // longer than 8, before and after it, and is refused.
         std::vector<PointDouble>& points = m.features.curves[0].points;
         points.erase(points.begin() + 7, points.begin() + 27);
       },
       kSuccess},
      {"no curves", [](Model& m) { m.features.curves.clear(); }, kGeometricNoFeatures},
      {"point", [](Model& m) { m.features.curves[0].points[7].x = NAN; }, kDataEndEarly},
      {"jump", [](Model& m) { m.features.curves[0].points[7].x += 12; }, kDataEndEarly},
      {"signature", [](Model& m) { m.curveSignature[0].radius = HUGE_VAL; }, kDataEndEarly},
      {"size", [](Model& m) { m.templateSize.x = 1e30; }, kDataEndEarly},
      {"samples", [](Model& m) { m.samples->values.pop_back(); }, kDataEndEarly},
  };
  const TestImage image = Plate();
  for (const Case& c : cases) {
    auto data = CreateImageTemplate(image, {}, nullptr, {});
    // The reference is taken before the model takes over the data, since the model gives const
    // access only. The object itself does not move, so the change reaches what is saved.
    Model& model = *data;
    Stored saved{std::make_shared<TemplateModel>(std::move(data))}, loaded;
    c.change(model);
    const auto roundTrip = [&] { Lumeno::LoadFromBytes(Lumeno::SaveToBytes(saved), loaded); };
    EXPECT_EQ(StatusOf(roundTrip), c.status) << c.name;
    // A load assigns the model as its last step, so a refused one must leave it null.
    EXPECT_EQ(loaded.model != nullptr, c.status == kSuccess) << c.name;
  }
}

TEST(FeaturesFromCurves, ComeByRankForTheTypesAskedFor) {
  ModelCurve wild = TracedEllipse(50, 50);
  // One NaN coordinate keeps the curve out of the reports, as having no points does for the empty
  // curve.
  wild.points[3].y = NAN;
  const std::vector<ModelCurve> curves{
      TracedEllipse(30, 30), wild, {}, TracedLoop({{100, 0}, {220, 0}, {220, 60}, {100, 60}})};
  const auto typesFor = [&](std::vector<int32_t> asked) {
    std::vector<int> types;
    for (const FeatureReport& report : GetFeaturesFromCurves(curves, asked))
      types.push_back(report.Type());
    return types;
  };
  // The reports come in order of rank and not in the order asked for.
  EXPECT_EQ(typesFor({1, 4}), (std::vector{4, 1}));
  EXPECT_EQ(typesFor({2}), (std::vector{1}));
  EXPECT_EQ(typesFor({9}), (std::vector{9, 9, 9, 9}));
  EXPECT_TRUE(typesFor({0}).empty());
  EXPECT_EQ(StatusOf([&] { typesFor({11}); }), kGeometricBadFeatureKind);
}

TEST(TargetModel, HoldsWhatTheTemplateCouldMatchAndFindsItByPlaceAndDirection) {
  const auto model = CreateImageTemplate(Plate(), {}, nullptr, {});
  const PlacedPart part{PartKind::kPlate, {{150, 150}, 30}};
  const TestImage scene = PartScene(500, 300, {part, {PartKind::kRing, {{380, 150}}}});
  MatchOptions options;
  options.angleRanges = {}, options.scaleRange = {1, 1};
  const auto table = MatchExtractionOptions(model->sizeRanges, options);
  for (const bool smooth : {false, true}) {
    const TargetModelData target(scene, kDefaultCurveOptions, nullptr, table, true, smooth);
    // Three circles and a rectangle are the plate's. The ring adds nothing, because the table was
    // made from the template's size ranges at a scale of exactly 1.
    EXPECT_EQ(WriteTargetFeatures(target.features, std::vector{1, 2, 4}).size(), 3u + 1);

    FeatureList found;
    const TargetFeatures features(target);
    // The box ends at the part's middle, x = 150, and just one circle has its centre in that half.
    features.CollectInBox(kCircle, {{0, 0}, {150, 300}}, found);
    ASSERT_EQ(found.size(), 1u);
    EXPECT_NEAR(found[0]->Size(), kTwoPi * 18, 2);
    found.clear();
    // The plate was placed with a turn of 30, which as a region's angle is -30. Its two long sides
    // are the lines over 150 pixels within the window.
    features.CollectByProjectedAngle(kLine, {.angle = ToRadians(-30)}, 0, found);
    EXPECT_EQ(std::ranges::count_if(found, [](auto* line) { return line->Size() > 150; }), 2);

    int count = 0;
    target.EdgePoints().ForEachIn({0, 0}, {300, 300}, [&](const DirectedPoint& point) {
      // A point counts if it lies within 0.3 pixels of the drawn edge, with smoothed curves as
      // without.
      count += std::abs(part(point.at)) < 0.3;
    });
    EXPECT_GT(count, 650) << smooth;
    const auto [x, y] = target.features.curves[0].points[0];
    EXPECT_EQ(target.EdgeImage()(int(x), int(y)), 255);
  }
}

}  // namespace
}  // namespace GeometricMatching
