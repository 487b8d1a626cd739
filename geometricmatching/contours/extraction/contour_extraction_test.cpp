/*
 * Checks contour extraction on images with edges at known places, then the collector on strokes
 * given as point lists, and last the shapes that region contours report. The images come from
 * distance functions or grey-value formulas, so expected coordinates and counts can be worked out
 * by hand. Collected feeds strokes straight into the curve processing and keeps the lists before
 * and after joining, the scores and the chosen index.
 */
#include "geometricmatching/contours/extraction/contour_extraction.h"

#include "frame/objects/host_array.h"
#include "testing/checks.h"
#include "testing/contours.h"
#include "testing/extra_info.h"

namespace GeometricMatching {
namespace {

// A bright bar from x = 40 to 80.
double Bar(PointDouble p) { return std::abs(p.x - 60) - 20; }

TEST(ExtractContour, FindsTheNearestEdgeAndRunsDownOrToTheRight) {
  const TestImage upright = PartImage(120, 120, Bar);
  const TestImage level = PartImage(120, 120, [](PointDouble p) { return Bar({p.y, p.x}); });
  const AutoROI box = BoxRegion(10, 10, 110, 110);
  // Region angles are in thousandths of a degree. Turned by 90 degrees, a search from left to
  // right runs up the image and meets the edge at y = 80 first.
  const AutoROI turned = RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {10, 10, 110, 110, 90'000}}});
  const AutoROI huge = BoxRegion(-2'000'000'000, -2'000'000'000, 2'000'000'000, 2'000'000'000);
  struct Case {
    GRImage_struct* image;
    ROI_struct* roi;
    uint32_t direction;
    PointDouble first, last;
  };
  // Boxes exclude their right and bottom bounds, so curves end at 109, not 110. In the huge box
  // the curve stops 4 pixels short of the image's own border.
  for (const Case& c : {Case{upright, box, OVRA_CONTOUR_LEFT_TO_RIGHT, {40, 10}, {40, 109}},
                        Case{upright, box, OVRA_CONTOUR_RIGHT_TO_LEFT, {80, 10}, {80, 109}},
                        Case{level, box, OVRA_CONTOUR_TOP_TO_BOTTOM, {10, 40}, {109, 40}},
                        Case{level, box, OVRA_CONTOUR_BOTTOM_TO_TOP, {10, 80}, {109, 80}},
                        Case{level, turned, OVRA_CONTOUR_LEFT_TO_RIGHT, {10, 80}, {109, 80}},
                        Case{upright, huge, OVRA_CONTOUR_RIGHT_TO_LEFT, {80, 4}, {80, 115}}}) {
    const auto points = Extract(c.image, c.roi, c.direction);
    ASSERT_FALSE(points.empty()) << c.direction;
    EXPECT_LT(PointLength(points.front() - c.first), 0.2) << c.direction;
    EXPECT_LT(PointLength(points.back() - c.last), 0.2) << c.direction;
  }
}

TEST(ExtractContour, SearchesRingsInFourDirections) {
  const DiscOutline disc{{60, 60}, 35};
  // A ring between the radii 35 - 8 = 27 and 35 + 8 = 43: the search outwards from 15 meets 27
  // first, the one inwards from 55 meets 43.
  const TestImage washer =
      PartImage(120, 120, [&](PointDouble p) { return std::abs(disc(p)) - 8; });
  for (const auto& [direction, radius] :
       {std::pair{OVRA_CONTOUR_OUTWARDS, 27}, {OVRA_CONTOUR_INWARDS, 43}}) {
    const auto points = Extract(washer, RingRegion({60, 60}, 15, 55), direction);
    ASSERT_FALSE(points.empty());
    EXPECT_NEAR(PointLength(points[9] - disc.centre), radius, 0.2);
    // A full circle has 3.14 times the squared radius, so the factor 3 demands a nearly complete
    // turn and the sign demands its direction. For 27 the bound is -2187 against -2290.
    EXPECT_LT(SignedPolygonArea(points), -3 * radius * radius) << "counter-clockwise";
  }

  const TestImage bar = PartImage(120, 120, Bar);
  struct Case {
    uint32_t direction;
    int from, to;
    double x;
  };
  // The ring's centre lies on the bar's middle line and angles grow counter-clockwise. From 20
  // degrees, on the right, the search meets x = 80 first; from 160, on the left, x = 40. Equal
  // angles give a full ring, entered at the top inside the bar, so counter-clockwise leads left to
  // 40.
  for (const Case c : {Case{OVRA_CONTOUR_COUNTER_CLOCKWISE, 20, 160, 80},
                       Case{OVRA_CONTOUR_CLOCKWISE, 20, 160, 40},
                       Case{OVRA_CONTOUR_COUNTER_CLOCKWISE, 90, 90, 40}}) {
    const auto points = Extract(bar, RingRegion({60, 115}, 45, 100, c.from, c.to), c.direction);
    ASSERT_FALSE(points.empty());
    EXPECT_NEAR(points[9].x, c.x, 0.2);
  }
}

TEST(ExtractContour, BridgesGapsUnderADistanceConstraint) {
  // The edge at x = 50 fades away for 20 pixels round y = 80, 160 and 240.
  const TestImage image = PartImage(100, 300, [](PointDouble p) {
    // Distance to the nearest multiple of 80; the fixed 40 keeps y = 0 from counting as a gap.
    const double fromGap = p.y < 40 ? 40 : std::abs(std::remainder(p.y, 80));
    // There is no contrast up to 6 pixels from a gap's centre and full contrast from 26 on; at y =
    // 90 it is (10 - 6) / 20 = 0.2.
    return std::clamp(50 - p.x, -2.0, 2.0) * std::clamp((fromGap - 6) / 20, 0.0, 1.0);
  });
  uint32_t pieces = 0;
  Owned(ovraExtractCurves(image, nullptr, nullptr, &pieces));
  ASSERT_EQ(pieces, 4u);
  const AutoROI box = BoxRegion(30, 10, 100, 290);
  for (const uint32_t selection : {OVRA_CONTOUR_NEAREST, OVRA_CONTOUR_LONGEST}) {
    const auto points = Extract(image, box, OVRA_CONTOUR_LEFT_TO_RIGHT, selection,
                                {{OVRA_CONNECTION_DISTANCE, 0, 30}});
    ASSERT_FALSE(points.empty());
    EXPECT_LT(points.front().y, 11);
    EXPECT_GT(points.back().y, 288);
    // Neighbours this close show that the gaps were filled with points, not just skipped.
    for (size_t i = 1; i < points.size(); ++i)
      EXPECT_LT(PointLength(points[i] - points[i - 1]), 2.5);
  }
  EXPECT_LT(Extract(image, box, OVRA_CONTOUR_LEFT_TO_RIGHT).size(), 80u);
}

TEST(ExtractContour, SelectsByLengthOrStrength) {
  // A stripe of grey 110 has a long edge at x = 20 with contrast 90, and a small block of 250 from
  // x = 50 to 70 has contrast 230. Each search meets the unwanted one first, so choosing the
  // nearest would fail.
  const TestImage image = GeneratedImage<PixelU8>(100, 100, [](int x, int y) {
    return x < 20 ? 110 : x < 50 || y > 40 || x > 70 ? 20 : y > 20 ? 250 : 20;
  });
  const AutoROI box = BoxRegion(0, 0, 100, 100);
  EXPECT_LT(Extract(image, box, OVRA_CONTOUR_RIGHT_TO_LEFT, OVRA_CONTOUR_LONGEST).at(0).x, 21);
  EXPECT_GT(Extract(image, box, OVRA_CONTOUR_LEFT_TO_RIGHT, OVRA_CONTOUR_STRONGEST).at(0).x, 48);
}

TEST(ExtractContour, FailsWithoutHarmingWhatTheImageCarries) {
  const ScopedClasses<TestTemplate> classes;
  const TestImage image = PartImage(120, 120, Bar);
  TestTemplate::Attach(image, std::make_shared<std::string>("learnt"));
  const AutoROI box = BoxRegion(10, 10, 110, 110), outside = BoxRegion(200, 0, 300, 100);
  const AutoROI oval = RegionOf({{OVRA_CONTOUR_OVAL, {10, 10, 110, 110}}});
  const AutoROI disc = RingRegion({60, 60}, 0, 50);
  struct Case {
    ROI_struct* roi;
    uint32_t direction, selection;
    std::vector<ConnectionConstraint> constraints;
    Status status;
  };
  // Some cases break two rules to fix the order of the checks: the region comes before the
  // selection, and both selection and constraints come before the direction.
  for (const Case& c :
       {Case{nullptr, 0, 0, {}, kBadRegion}, Case{oval, 0, 3, {}, kBadRegion},
        Case{box, 4, 3, {}, kContourBadSelection},
        Case{box, 4, 0, {{4, 0, 1}}, kContourBadConstraint},
        Case{box, 0, 0, {{1, 0, 9}, {1, 0, 5}}, kContourDuplicateConstraint},
        Case{box, 4, 0, {}, kContourBadDirection}, Case{disc, 0, 0, {}, kContourBadDirection},
        Case{outside, 0, 1, {}, kNoCurveFound},
        Case{disc, OVRA_CONTOUR_OUTWARDS, 0, {}, kNoCurveFound},
        Case{disc, OVRA_CONTOUR_CLOCKWISE, 0, {}, kSuccess}}) {
    EXPECT_EQ(Outcome(!Extract(image, c.roi, c.direction, c.selection, c.constraints).empty()),
              c.status);
    // What the image carries must survive the failures and also the last case, which succeeds.
    EXPECT_TRUE(TestTemplate::PayloadOf(image));
  }
}

TEST(ExtractContour, MovesContourAndRegionIntoADestination) {
  const ScopedClasses<TestTemplate> classes;
  const TestImage image = PartImage(120, 120, Bar), part;
  TestTemplate::Attach(part, std::make_shared<std::string>("learnt from its old pixels"));
  const AutoROI box = BoxRegion(20, -5, 70, 60);
  const auto result = Owned(ovraExtractContour(image, box, 0, nullptr, nullptr, 0, 0, part));
  ASSERT_TRUE(result);
  EXPECT_EQ(result->points[7], (result->sourcePoints[7] - PointDouble{20, -5}));
  // The caller's region has moved to the corner as well: 70 - 20 = 50 wide and 60 + 5 = 65 high.
  EXPECT_EQ(WordsOf(box->first), (std::vector{0, 0, 50, 65}));
  EXPECT_TRUE(SamePixels(part, GeneratedImage<PixelU8>(50, 65, [&](int x, int y) {
                           return y < 5 ? 0 : image.at<PixelU8>(x + 20, y - 5);
                         })));
  EXPECT_EQ(WordsOf(GetContour(part)->region->roi->bounds), WordsOf(box->bounds));
  // The old payload belonged to pixels that have been replaced. The source, in turn, gets no
  // contour.
  EXPECT_FALSE(TestTemplate::PayloadOf(part));
  EXPECT_EQ(Outcome(bool(Owned(ovraContourInfo(image)))), kContourNotExtracted);
}

// A host array of curves, with the lists that hang on it.
struct HostCurves : HostArray<GW_CurveDetail> {
  using HostArray::HostArray;
  ~HostCurves() {
    for (const GW_CurveDetail& curve : elements()) DisposeHandle(curve.points);
  }

  std::vector<size_t> Sizes() const {
    std::vector<size_t> sizes;
    for (const GW_CurveDetail& curve : elements()) sizes.push_back(HostCount(curve.points));
    return sizes;
  }
};

TEST(ExtractContour, ShowsItsCurvesAndSeedsToTheHost) {
  const TestImage image = PartImage(120, 120, Bar), labels;
  HostRegion box(BoxRegion(10, 20, 109, 59));
  HostError error;
  SelfTest_TraceSeedPoints(image.ref(), labels.ref(), box, 0, &kDefaultCurveParameters, &error);
  const auto label = [&](int x, int y) { return int{labels.at<PixelU8>(x, y)}; };
  // Seeds lie on rows 15 apart, among them 21 and 51, and labels fall by one per pixel from 255:
  // at x = 108 that is 255 - 98 = 157. Column 109 is outside the box, and row 22 lies between seed
  // rows.
  EXPECT_EQ((std::vector{label(10, 21), label(108, 51), label(109, 51), label(50, 22)}),
            (std::vector{255, 157, 0, 0}));

  SelfTest_TraceContours(image.ref(), labels.ref(), box, 0, &kDefaultCurveParameters, 0, nullptr, 0,
                         nullptr, 0, &error);
  EXPECT_EQ(std::ranges::max(AllPixels<PixelU8>(labels)), 2);
  EXPECT_EQ(KindsOf(image), 0u);

  HostCurves details;
  GW_GRImage_struct none{};
  GW_ExtractContourDetails(image.ref(), &none, box, 0, 0, &kDefaultCurveParameters, nullptr,
                           nullptr, details, 2, /*filter=*/1, HostArray<PointDouble>{{70, 0}},
                           &error);
  ASSERT_EQ(error.Take(), kSuccess);
  // Only the side at x = 80 is left: 39 rows from 20 to 58, and 80 - 10 = 70 pixels from the left
  // of the box.
  ASSERT_EQ(details.Sizes(), std::vector<size_t>{39});
  EXPECT_NEAR(details.elements()[0].sideDistance, 70, 0.2);
  EXPECT_NEAR(details.elements()[0].startGradient, 90, 5);
  EXPECT_EQ(none.image, image.get());

  HostArray<PointDouble> points;
  GW_ExtractContour(image.ref(), box, 0, &kDefaultCurveParameters, nullptr, 0, points, nullptr,
                    &(none = {}), &error);
  EXPECT_NEAR(points.elements().at(0).x, 40, 0.2);
}

struct Stroke {
  PointDouble start, step;
  int count;
};

// Drawn curves through the collector, in a box from (0, 0) to (200, 200) searched from the left.
struct Collected {
  Collected(const std::vector<Stroke>& strokes, uint32_t selection,
            const std::vector<ConnectionConstraint>& constraints = {}) {
    HostCurves input;
    {
      const CZRGWArray<CurveDetail> curves{GWHandle(input)};
      curves->Resize(strokes.size());
      for (CurveDetail* curve = curves->data(); const auto& [start, step, count] : strokes) {
        for (int i = 0; i < count; ++i) curve->points.Append(start + i * step);
        ++curve;
      }
    }
    HostError error;
    SelfTest_InputAndProcessCurves(TestImage(OVRA_IMAGE_U8, 200, 200).ref(),
                                   HostRegion(BoxRegion(0, 0, 200, 200)), 0, selection,
                                   &kDefaultCurveParameters, HostArray(constraints), input, scores,
                                   before, after, &chosen, &error);
    EXPECT_EQ(error.Take(), kSuccess);
  }

  HostArray<ConnectionScore> scores;
  HostCurves before, after;
  uint32_t chosen = 0;
};

constexpr PointDouble kDown{0, 1}, kRight{1, 0};

TEST(ContourCollector, TrimsSplitsAndJoins) {
  struct Case {
    const char* name;
    std::vector<Stroke> strokes;
    std::vector<size_t> before, after;
    uint32_t chosen;
  };
  // From y = 49 to 54 a gap takes 4 new points, so 30 + 4 + 30 = 64. A distance of sqrt(101) is
  // beyond 10, and two pixels right of x = 198 is already outside the box. The overlap ends as one
  // point for each row from 20 to 109, which makes 90. The single point has no direction and stays
  // alone, while the doubled one at y = 15 is joined: 2 + 4 + 30 = 36.
  for (const Case& c : std::initializer_list<Case>{
           {"a gap is filled", {{{20, 20}, kDown, 30}, {{20, 54}, kDown, 30}}, {30, 30}, {64}, 0},
           {"10 is too far", {{{30, 20}, kDown, 30}, {{29, 59}, kDown, 9}}, {30, 9}, {30, 9}, 1},
           {"not at the rim", {{{198, 20}, kDown, 30}, {{198, 54}, kDown, 9}}, {30, 9}, {30, 9}, 0},
           {"an overlap goes",
            {{{20, 20}, kDown, 60}, {{21, 50}, kDown, 60}},
            {58, 2, 29},
            {90},
            0},
           {"one twin stays", {{{20, 20}, kDown, 30}, {{21, 20}, kDown, 30}}, {30}, {30}, 0},
           {"a branch is left, away from the side",
            {{{20, 20}, kDown, 70}, {{23, 50}, kRight, 25}},
            {30, 25, 40},
            {25, 70},
            1},
           {"ends without a direction lead nowhere",
            {{{20, 20}, kDown, 30}, {{20, 55}, kDown, 1}, {{20, 15}, {0, 0}, 2}},
            {30, 1, 2},
            {1, 36},
            1}}) {
    const Collected collected(c.strokes, OVRA_CONTOUR_NEAREST);
    EXPECT_EQ(collected.before.Sizes(), c.before) << c.name;
    // Joined curves are appended, so those left alone come first: the branch case gives 25, then
    // 30 + 40 = 70, and chooses index 1.
    EXPECT_EQ(collected.after.Sizes(), c.after) << c.name;
    EXPECT_EQ(collected.chosen, c.chosen) << c.name;
  }
}

TEST(ContourCollector, JoinsTheCheapestEndsFirstAndClosesLoops) {
  const std::vector<ConnectionConstraint> constraints{{OVRA_CONNECTION_DISTANCE, 0, 10}};
  // Both lower strokes start within reach of the first one's end, one 6 pixels straight below, the
  // other sqrt(72) = 8.5 away to the side. The straight join wins: 30 + 5 + 10 = 45 points, listed
  // after the untouched 50.
  const Collected fork({{{20, 20}, kDown, 30}, {{26, 55}, kDown, 50}, {{20, 55}, kDown, 10}},
                       OVRA_CONTOUR_LONGEST, constraints);
  EXPECT_EQ(fork.after.Sizes(), (std::vector<size_t>{50, 45}));
  const auto scores = fork.scores.elements();
  ASSERT_EQ(scores.size(), 27u);
  const ConnectionScore &straight = scores[7], &aside = scores[3], &far = scores[5];
  // 6 of 10 pixels, with nothing added for the angle and the lateral offset, which are both 0.
  EXPECT_EQ(straight.cost, 0.6);
  EXPECT_EQ((std::vector{straight.preference, aside.preference, far.preference}),
            (std::vector{10.0, 0.0, -1.0}));
  // At 35 pixels the distance is out of range, so measuring stops and the angle keeps its initial
  // -1.
  EXPECT_EQ((std::vector{far.cost, far.measures[0], far.measures[1], aside.measures[2]}),
            (std::vector{2147483647.0, 35.0, -1.0, 6.0}));

  const Collected square({{{20, 25}, kDown, 30},
                          {{25, 59}, kRight, 30},
                          {{59, 25}, kDown, 30},
                          {{25, 20}, kRight, 30}},
                         OVRA_CONTOUR_LONGEST, constraints);
  // A corner gap of sqrt(50) = 7.1 pixels takes 6 points, but closing the loop adds none, so only
  // three corners count.
  ASSERT_EQ(square.after.Sizes(), std::vector<size_t>{4 * 30 + 3 * 6});
  EXPECT_EQ(square.after.elements()[0].closed, 1u);
}

TEST(RegionContourInfo, RenumbersKindsAndGivesShapes) {
  const AutoROI roi = RegionOf({{OVRA_CONTOUR_RECT, {10, 20, 110, 70}},
                                {OVRA_CONTOUR_OPEN_PATH, {1, 2, 3, 4, 5, 6}},
                                {OVRA_CONTOUR_ROTATED_RECT, {0, 0, 8, 6, 30'000}}});
  const auto shapeOf = [&](int index, uint32_t kind) {
    auto info = Owned(ovraGetContourInfo2(roi, GetROIContour(roi, index)->id));
    EXPECT_EQ(info->kind, kind);
    return info;
  };
  // Top, left, height and width, from bounds given as left, top, right and bottom: 70 - 20 = 50
  // and 110 - 10 = 100.
  const Rect_struct box{20, 10, 50, 100};
  EXPECT_EQ(std::memcmp(shapeOf(0, OVRA_SHAPE_OF_RECT)->shape, &box, sizeof box), 0);
  EXPECT_EQ(static_cast<ContourPointList_struct*>(shapeOf(1, OVRA_SHAPE_OF_OPEN_LIST)->shape)
                ->points[2]
                .y,
            6);
  EXPECT_EQ(static_cast<RotatedRect*>(shapeOf(2, OVRA_SHAPE_OF_ROTATED_RECT)->shape)->angle, 30);
  const auto words = Owned(ovraGetContourInfo(roi, roi->last->id));
  // This call gives the rotated rectangle's bounds without its angle, and null for an unknown
  // identifier.
  EXPECT_EQ(WordsOf({words->points, words->pointCount}), (std::vector{0, 0, 8, 6}));
  EXPECT_FALSE(ovraGetContourInfo(roi, 99));
}

}  // namespace
}  // namespace GeometricMatching
