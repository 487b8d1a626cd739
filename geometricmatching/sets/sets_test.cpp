/*
 * Exercises template sets and feature records end to end, through the C calls and the host calls
 * alike. Images come from drawn part scenes, templates are learnt from single parts, and results
 * are checked against the places and names of the drawn parts. The set tests learn, write, read
 * back and search, and pin down the status of each refusal. The feature tests compare what the two
 * interfaces return for the same input. Host arrays may hold handles inside their records, so
 * small owners here release the inner handles before the outer ones.
 */
#include <map>
#include <thread>

#include "frame/objects/host_array.h"
#include "geometricmatching/curves/curve_records.h"
#include "geometricmatching/sets/template_set.h"
#include "gw.h"
#include "ovra_private.h"
#include "platform/services/files/image_files.h"
#include "testing/checks.h"
#include "testing/files.h"
#include "testing/host_runtime.h"
#include "testing/part_scenes.h"

namespace {

using namespace GeometricMatching;
using enum PartKind;

// A host array of records that hold arrays.
template <class Record, auto... kNested>
struct NestedArray : HostArray<Record> {
  // This body runs before the base class is destroyed, so the records can still be read while
  // their inner handles are released. The fold disposes of each member named in kNested, for each
  // record.
  ~NestedArray() {
    for (const Record& record : this->elements()) (DisposeHandle(record.*kNested), ...);
  }
};
// Gives a bare handle a member that can be pointed to, so that NestedArray also serves for arrays
// of handles.
struct Handle {
  GWHandle handle;
};
using HostMatches = NestedArray<GW_GeometricMatch, &GW_GeometricMatch::corners>;
using HostFeatures = NestedArray<GW_GeometricFeature, &GW_GeometricFeature::values>;

// Writing and reading must not change what a set finds, so the same scene is searched before and
// after the round trip.
TEST(TemplateSets, PlaceAndNameMixedPartsAlikeAfterAFile) {
  const auto parts = PartGrid({kPlate, kAngle}, 2, 2);
  const TestImage scene = PartScene(600, 600, parts);
  const auto set = PlateAndAngleSet(3);
  const auto before = SetMatches(scene, set.get());
  EXPECT_EQ(PlacedAndNamed(before, parts), 4);

  const TestFolder folder;
  char description[256];
  ASSERT_TRUE(ovraWriteMultipleGeometricPatternFile(set.get(), folder / "set", "two kinds"));
  const auto read = Owned(ovraReadMultipleGeometricPatternFile(folder / "set", description));
  EXPECT_STREQ(description, "two kinds");
  const auto after = SetMatches(scene, read.get());
  ASSERT_EQ(after.size(), 4u);
  // Here sizeof binds before the plus, so the compared bytes run from the start of the record for
  // the size of pixel and 256 more. Matches must therefore return in the same order and be equal
  // to the bit.
  for (size_t i = 0; i < after.size(); ++i)
    EXPECT_EQ(std::memcmp(&before[i], &after[i], sizeof after[i].pixel + 256), 0);
}

// The scene also holds a ring and a plate that no template describes, so a match on a wrong part
// would show up as a different pose.
TEST(TemplateSets, FindTheSameInAnyOrderOfTheTemplates) {
  const TestImage scene = PartScene(600, 600, PartGrid({kPlate, kAngle, kRing, kBracket}, 2, 2));
  const TestImage angle = LearntPart(kAngle), bracket = LearntPart(kBracket);
  // Learns both images in the given order and returns one pose for each label. The lambda is
  // called twice, with images and labels swapped together.
  const auto found = [&](std::array<GRImage_struct*, 2> images, std::array<const char*, 2> labels) {
    const auto set = Owned(ovraLearnMultipleGeometricPatterns(images.data(), 2, labels.data()));
    FeatureSearch search;
    search.options.minimumScore = 600;
    for (const char* label : labels)
      ovraSetMultipleGeometricPatternsOptions(set.get(), label, nullptr, &search.options, nullptr);
    // The map removes the order of the matches from the comparison. A second match with the same
    // label would overwrite the first, so a size of 2 means that both names were found.
    std::map<std::string, std::array<float, 3>> poses;
    for (const auto& match : SetMatches(scene, set.get()))
      poses[match.label] = {match.position.x, match.position.y, match.angle};
    return poses;
  };
  const auto poses = found({angle, bracket}, {"angle", "bracket"});
  EXPECT_EQ(poses.size(), 2u);
  // The poses are compared without a tolerance: the order of learning may not shift even the last
  // bit.
  EXPECT_EQ(found({bracket, angle}, {"bracket", "angle"}), poses);
}

// Both threads search one shared set with no lock in the test. The threads are declared last, so
// they are joined before the set, the scene and the parts go away.
TEST(TemplateSetsThreads, ServeSeveralSearchesAtOnce) {
  const auto parts = PartGrid({kPlate, kAngle}, 2, 1);
  const TestImage scene = PartScene(600, 300, parts);
  const auto set = PlateAndAngleSet(1);
  const auto search = [&] { EXPECT_EQ(PlacedAndNamed(SetMatches(scene, set.get()), parts), 2); };
  const std::jthread first(search), second(search);
}

TEST(TemplateSets, RefuseWhatDoesNotFit) {
  const TestImage plate = LearntPart(kPlate), plain = PartScene(50, 50, {});
  // One character more than kLongestSetText allows.
  const std::string tooLong(256, 'x');
  // The first template is the plate named "a" each time; the second image, its label and the count
  // vary. Owned releases the set when learning succeeds unexpectedly or on purpose.
  const auto learn = [&](GRImage_struct* second, const char* label, uint32_t count = 2) {
    GRImage_struct* const images[] = {plate, second};
    const char* const labels[] = {"a", label};
    return Outcome(bool(Owned(ovraLearnMultipleGeometricPatterns(images, count, labels))));
  };
  // Names are compared exactly, so "A" and "a" are two names, while a second "a" is found at place
  // 0 instead of 1 and refused.
  EXPECT_EQ(learn(plate, "A"), kSuccess);
  EXPECT_EQ(learn(plate, "a"), kDuplicateName);
  EXPECT_EQ(learn(plate, tooLong.c_str()), kTemplateNameTooLong);
  EXPECT_EQ(learn(plain, "b"), kNoEdgePointTemplate);
  EXPECT_EQ(learn(nullptr, "b"), kNotAnImage);
  // With a count of 0 the two arrays are not looked at, and the empty set is refused.
  EXPECT_EQ(learn(plate, "b", 0), kMultiTemplateEmpty);

  const auto set = PlateAndAngleSet(1);
  const auto setCurves = [&](const char* label, const CurveOptions& curves) {
    return Outcome(
        ovraSetMultipleGeometricPatternsOptions(set.get(), label, &curves, nullptr, nullptr));
  };
  // Only the plate gets the fine filter. The misspelt name comes first and must change nothing;
  // after the correct one the two templates ask for different filter sizes, which
  // CombineCurveOptions refuses.
  CurveOptions fine = kDefaultCurveOptions;
  fine.filterSize = OVRA_CURVE_FILTER_FINE;
  EXPECT_EQ(setCurves("Plate", fine), kUnknownTemplateName);
  EXPECT_EQ(setCurves("plate", fine), kSuccess);
  EXPECT_EQ(Outcome(SetMatches(plain, set.get()).data()), kGeometricFilterSizesDiffer);
  EXPECT_EQ(Outcome(SetMatches(plain, nullptr).data()), kNotAMultiTemplate);

  const TestFolder folder;
  EXPECT_EQ(
      Outcome(ovraWriteMultipleGeometricPatternFile(set.get(), folder / "set", tooLong.c_str())),
      kDescriptionTooLong);
  // The plate's file is a good image file and even carries a learnt template, but no set, so
  // reading must tell the two apart.
  ASSERT_EQ(Common_WriteImageAndLumenoInfo(plate, folder / "image"), kSuccess);
  EXPECT_EQ(Outcome(ovraReadMultipleGeometricPatternFile(folder / "image", nullptr)),
            kNotAMultiTemplate);
}

// The set is put together by hand, because learning and writing both refuse texts of more than 255
// characters.
TEST(TemplateSets, LongTextsOfAForeignFileAreCut) {
  const std::string text(300, 'x');
  const TestImage carrier(OVRA_IMAGE_U8, 1, 1), plate = LearntPart(kPlate);
  const MultipleTemplateModel foreign{{{LearntTemplateModel(plate), text}}, true};
  MultipleTemplateExtraInfo::Attach(carrier,
                                    {std::make_shared<MultipleTemplateModel>(foreign), text});
  const TestFolder folder;
  ASSERT_EQ(Common_WriteImageAndLumenoInfo(carrier, folder / "set"), kSuccess);
  char description[256];
  const auto set = Owned(ovraReadMultipleGeometricPatternFile(folder / "set", description));
  // Dropping 45 of 300 characters leaves 255, which fills the buffer of 256 with its closing null.
  // All characters are alike, so this checks the length and not which end was cut.
  EXPECT_EQ(description, text.substr(45));
  const auto matches = SetMatches(plate, set.get());
  ASSERT_EQ(matches.size(), 1u);
  EXPECT_EQ(matches[0].label, text.substr(45));
}

// Walks a set through its life in the host: learnt, written, read into a second refnum, searched
// with different options, then disposed of.
TEST(TemplateSets, TheHostHoldsThemByRefnumAndNamesChooseOptions) {
  StoreGWRTModule(ThisProgram());
  TestImage plate = LearntPart(kPlate), angle = LearntPart(kAngle);
  TestImage scene = PartScene(600, 600, PartGrid({kPlate, kAngle}, 2, 2));
  // These two texts are used again in several arrays below. Those are plain HostArrays and not
  // NestedArrays, so the texts are not disposed of with each array.
  const auto first = HostText("plate"), second = HostText("angle");
  HostError error;
  uint32_t set = 0, copy = 0;
  GW_LearnMultipleGeometricPatterns(HostArray<GW_GRImage_struct>{*plate.ref(), *angle.ref()},
                                    HostArray<GWHandle>{first, second}, nullptr, &set, &error);
  ASSERT_EQ(error.Take(), kSuccess);
  const TestFolder folder;
  GW_WriteMultipleGeometricTemplate(set, folder / "set", "", &error);
  GW_ReadMultipleGeometricTemplate(&copy, folder / "set", nullptr, &error);

  // One record without a setup, for up to 5 matches with a score of at least 800.
  const HostArray<TemplateMatchOptionsEntry> several{{nullptr, 5, 800}};
  // Returns the first letters of the labels in sorted order, so "aap" stands for two angles and
  // one plate in whatever order they were found.
  const auto found = [&](uint32_t in, GWHandle options, GWHandle names) {
    HostMatches matches;
    NestedArray<Handle, &Handle::handle> labels;
    GW_MatchMultipleGeometricPatterns(scene.ref(), in, options, names, nullptr, matches, nullptr,
                                      labels, &error);
    std::string initials;
    for (const Handle& label : labels.elements()) initials += HostString(label.handle)[0];
    std::ranges::sort(initials);
    return initials;
  };
  // The scene has two of each part. The named angle gets the record and finds both, while the
  // plate keeps its own options and finds one.
  EXPECT_EQ(found(set, several, HostArray<GWHandle>{second}), "aap");
  // The record of the search before must not have stayed in the set, or there would be two angles
  // here.
  EXPECT_EQ(found(set, nullptr, nullptr), "ap");
  // Without names, the one record goes to both templates.
  EXPECT_EQ(found(copy, several, nullptr), "aapp");
  // One name with no record at all: the counts 0 and 1 do not go together.
  found(set, nullptr, HostArray<GWHandle>{second});
  EXPECT_EQ(error.Take(), kMultiTemplateCountsDiffer);
  // The set is disposed of while the error still holds the failure of the search. Disposal must
  // work all the same and must leave that first failure in place.
  found(set, several, HostArray<GWHandle>{second, second});
  GW_DisposeMultipleGeometricTemplate(set, &error);
  EXPECT_EQ(error.Take(), kDuplicateName);
  found(set, nullptr, nullptr);
  EXPECT_EQ(error.Take(), kNotAMultiTemplate);
  // Taking the entry out of the map leaves the close call as the one owner of the set that was
  // read.
  EXPECT_EQ(GW_GMMultipleTemplateClose(hostSessions.extract(copy).mapped()), kSuccess);
  StoreGWRTModule(nullptr);
}

TEST(FeatureRecords, TheHostGetsMatchesWithFeaturesAsValues) {
  TestImage ring = PartScene(200, 170, {{kRing, {{100, 85}}}});
  HostError error;
  // The host call needs a non-null mask, so an empty image record stands for having none.
  GW_GRImage_struct noMask{};
  const PointFloat origin{};
  GW_LearnGeometricPattern(ring.ref(), nullptr, &noMask, &origin, &error);
  HostFeatures learnt, found;
  Priv_GW_GetGeometricTemplateAndTargetFeatures(ring.ref(), ring.ref(), nullptr, nullptr,
                                                HostArray<int32_t>{1}, learnt, found, &error);
  ASSERT_EQ(found.elements().size(), 2u);
  const auto values = HostElements<double>(learnt.elements().at(0).values);
  ASSERT_EQ(values.size(), 3u);
  // The ring was drawn around (100, 85), and the second value is the y of its centre.
  EXPECT_NEAR(values[1], 85, 0.5);

  HostMatches matches;
  NestedArray<Handle, &Handle::handle> lists;
  uint32_t count;
  GW_AdvancedMatchGeometricPattern(ring.ref(), ring.ref(), nullptr, 2, 800, nullptr, &count,
                                   matches, nullptr, lists, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  ASSERT_EQ(count, 1u);
  // There is one list for each match, and one partner in it for each learnt feature. The values
  // lie a level deeper than NestedArray reaches, so the loop below disposes of them while the list
  // still exists.
  const auto partners = HostElements<GW_GeometricFeature>(lists.elements().at(0).handle);
  ASSERT_EQ(partners.size(), learnt.elements().size());
  EXPECT_EQ(partners[1].type, OVRA_FEATURE_CIRCLE);
  for (const GW_GeometricFeature& partner : partners) DisposeHandle(partner.values);
}

TEST(FeatureRecords, BothInterfacesMakeTheSameFeaturesOfCurves) {
  const TestImage image = PartScene(200, 170, {{kPlate, {{100, 85}}}});
  uint32_t curveCount;
  const auto curves = Owned(ovraExtractCurves(image, nullptr, nullptr, &curveCount));
  // The first call is given both types and must refuse the -1; the second is given a count of 1
  // and sees only the rectangle.
  const int32_t types[] = {OVRA_FEATURE_RECTANGLE, -1};
  int32_t count;
  EXPECT_EQ(Outcome(ovraGetGeometricFeaturesFromCurves(curves.get(), curveCount, types, 2, &count)),
            kGeometricBadFeatureKind);
  const auto features =
      Owned(ovraGetGeometricFeaturesFromCurves(curves.get(), curveCount, types, 1, &count));
  ASSERT_EQ(count, 1);
  // The feature pointer has no type of its own. The cast holds because rectangles were the only
  // type asked for.
  const double longSide = static_cast<RectangleReportData*>(features->feature)->longSide;
  EXPECT_NEAR(longSide, 160, 4);

  // The curves of the C call are turned into host records, so both interfaces start from the same
  // points and the long side must agree exactly.
  NestedArray<GW_ExtractedCurve, &GW_ExtractedCurve::points> hostCurves;
  GetCurveRecords(CurvesFromCRecords({curves.get(), curveCount}),
                  *CZRGWArray<CurveRecord>(hostCurves));
  HostFeatures hostFeatures;
  HostError error;
  GW_GetGeometricFeaturesFromCurves(hostCurves, HostArray<int32_t>{types[0]}, hostFeatures, &error);
  const auto values = HostElements<double>(hostFeatures.elements().at(0).values);
  ASSERT_EQ(values.size(), 13u);
  EXPECT_EQ(values[11], longSide);
}

// The same model and feature arrays are filled first from the bracket and then from the ring, and
// nothing of the bracket may remain.
TEST(FeatureRecords, ModelInformationReplacesWhatTheArraysHeld) {
  TestImage bracket = LearntPart(kBracket), ring = LearntPart(kRing, {1, 2});
  GW_TemplateModelData model{};
  NestedArray<TemplateFeatureRecord, &TemplateFeatureRecord::relations,
              &TemplateFeatureRecord::extentVectors>
      features;
  HostError error;
  Priv_GW_ExtractModelData(bracket.ref(), &model, features, nullptr, nullptr, nullptr, &error);
  EXPECT_EQ(HostCount(model.circles), 2u);
  ASSERT_GE(HostCount(model.corners), 6u);
  EXPECT_EQ(HostCount(HostElements<GW_CornerModel>(model.corners)[0].armEnds), 4u);
  EXPECT_EQ(HostCount(HostElements<GW_ClosedCurveModel>(model.closedCurves)[0].samples), 50u);

  PointFloat origin;
  Priv_GW_GetTemplateModelInfo(ring.ref(), &model, features, nullptr, nullptr, &origin, nullptr,
                               &error);
  EXPECT_EQ(origin.y, 2);
  EXPECT_EQ(HostCount(model.lines), 0u);
  // Both features are circles of the ring, one nested in the other. The index leads into the
  // circles of the model, and the circle with a semi-major axis below 40 must be the one reported
  // as inside.
  for (const int rank : {0, 1}) {
    const TemplateFeatureRecord feature = features.elements().at(rank);
    const FeatureRelationRecord relation =
        HostElements<FeatureRelationRecord>(feature.relations)[0];
    EXPECT_TRUE(relation.nested);
    EXPECT_EQ(relation.firstInside,
              HostElements<GW_CircleModel>(model.circles)[feature.index].semiMajor < 40);
  }
  for (const GW_CurveData& c : HostElements<GW_CurveData>(model.contours))
    std::ranges::for_each(std::array{c.points, c.vertices, c.vertexIndices, c.segments},
                          DisposeHandle);
  for (const GW_CornerModel& c : HostElements<GW_CornerModel>(model.corners))
    std::ranges::for_each(std::array{c.armPoints, c.arms, c.armEnds}, DisposeHandle);
  // The handles within contours and corners went first, in the loops above. The cast compiles only
  // while the model is exactly as large as ten handles, so a new member must be dealt with here.
  std::ranges::for_each(std::bit_cast<std::array<GWHandle, 10>>(model), DisposeHandle);

  double least, most;
  const auto scales = [&] {
    Priv_GW_GetTemplateModelInfo_v2(ring.ref(), nullptr, nullptr, nullptr, nullptr, &least, &most,
                                    nullptr, nullptr, nullptr, &error);
    return std::pair{least, most};
  };
  // Learning the image again replaces its scale range: 10 to 1000 before, and 100 to 100 after a
  // call without options.
  EXPECT_EQ(scales(), std::pair(10.0, 1000.0));
  ASSERT_TRUE(ovraLearnGeometricPattern2(ring, {}, 0, nullptr, nullptr, nullptr));
  EXPECT_EQ(scales(), std::pair(100.0, 100.0));
  EXPECT_EQ(error.Take(), kSuccess);
}

}  // namespace
