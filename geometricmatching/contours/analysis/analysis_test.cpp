/*
 * Checks contour fits, curvature, distances, overlays and the stored form on synthetic parts whose
 * outline is known as a formula. A part is drawn and its contour extracted into the image; the
 * calls under test then work on that contour and leave their fit or curvature in it. So the order
 * of calls within a test matters: distances without a master are measured against the latest fit.
 * Some tests skip the images and hand point lists or bytes directly to the functions underneath.
 */
#include <functional>

#include "geometricmatching/contours/analysis/correspondence.h"
#include "geometricmatching/contours/contour.h"
#include "gw/contours.h"
#include "platform/services/attachments/overlays.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/roi_shapes.h"
#include "testing/checks.h"
#include "testing/contours.h"
#include "testing/files.h"

namespace GeometricMatching {
namespace {

// The centre lies between pixels, so a result that is rounded to whole pixels misses the tolerance
// of 0.05.
constexpr DiscOutline kDisc{{120.3, 119.6}, 90};

// With its contour, whose trace starts at that angle.
TestImage RoundPart(auto outline, int startAngle = 0, uint32_t seed = 1) {
  TestImage image = PartImage(240, 240, outline, 2, seed);
  // Equal start and end angles make a full ring. The rim, at a radius of 90 and less than half a
  // pixel off the centre of the ring, lies well between 50 and 112.
  Extract(image, RingRegion({120, 120}, 50, 112, startAngle, startAngle), OVRA_CONTOUR_INWARDS);
  return image;
}

// 4 pixels deep, at the top.
double NickedDisc(PointDouble p) {
  // The outline is negative inside the part, so adding to it moves the rim inwards. The test on y
  // keeps the bottom of the disc whole, since the bump depends on x alone. At 16 pixels from the
  // middle only 4 * exp(-4) = 0.07 is left.
  return kDisc(p) + (p.y < 60 ? 4 * std::exp(-std::pow((p.x - 120) / 8, 2)) : 0);
}

TEST(ContourFits, FindCirclesAndTheirArcs) {
  const TestImage image = RoundPart(kDisc);
  for (const bool rejectOutliers : {false, true}) {
    const auto circle = Owned(ovraContourFitCircle(image, 3, rejectOutliers));
    EXPECT_LT(PointLength(ToDouble(circle->centre) - kDisc.centre), 0.05);
    EXPECT_NEAR(circle->radius, kDisc.radius, 0.05);
  }
  // Replaces the contour by an arc of 120 degrees that passes through 0, so the start angle is
  // larger than the end angle.
  Extract(image, RingRegion({120, 120}, 50, 112, 300, 60), OVRA_CONTOUR_OUTWARDS);
  ContourCircleFitReport arc;
  HostError error;
  GW_ContourFit_Circle(image.ref(), 3, 0, &arc, &error);
  EXPECT_NEAR(arc.startAngle, 300, 1);
  EXPECT_NEAR(arc.endAngle, 60, 1);

  // A half disc, whose trace begins on the arc or on the straight side.
  for (int turn = 0; turn < 360; turn += 60) {
    const PointDouble cutOff = ScreenDirection(turn);
    const TestImage half = WithContour(PartImage(240, 240, [&](PointDouble p) {
      // The maximum of two outlines is what both have in common: the disc without its half towards
      // cutOff.
      return std::max(kDisc(p), Dot(p - kDisc.centre, cutOff));
    }));
    const auto circle = Owned(ovraContourFitCircle(half, 1.5, 1));
    // With turn 0 the right half is gone and the arc runs from 90 to 270 degrees. The remainder
    // brings differences to within 180 of zero, so 359 and 0 count as neighbours.
    EXPECT_NEAR(std::remainder(circle->startAngle - turn - 90, 360), 0, 8);
    EXPECT_NEAR(std::remainder(circle->endAngle - turn + 90, 360), 0, 8);
  }
}

TEST(ContourFits, FindEllipses) {
  // The y axis points down, so a negative sine turns the axis 25 degrees counterclockwise on the
  // screen.
  const PointDouble major{std::cos(ToRadians(25)), -std::sin(ToRadians(25))};
  const TestImage image = RoundPart([&](PointDouble p) {
    const double u = Dot(p - kDisc.centre, major) / 100, v = Cross(major, p - kDisc.centre) / 65;
    // Dividing by the length of the gradient makes this close to a distance in pixels. At 101
    // along the major axis, u is 1.01 and the value 0.01 * 1.01 / 0.0101 = 1.
    return (std::hypot(u, v) - 1) * std::hypot(u, v) / std::hypot(u / 100, v / 65);
  });
  const auto ellipse = Owned(ovraContourFitEllipse(image, 3, 0));
  EXPECT_LT(PointLength(ToDouble(ellipse->centre) - kDisc.centre), 0.05);
  EXPECT_NEAR(ellipse->majorRadius, 100, 0.05);
  EXPECT_NEAR(ellipse->minorRadius, 65, 0.05);
  EXPECT_NEAR(ellipse->orientation, 25, 0.05);
  const DistanceRange off{0.3, 9, 0};
  // The image is its own reference, so its fit is what it is compared with. No point is off by 0.3
  // or more, which gives null without an error.
  EXPECT_FALSE(ovraContourClassifyDistances(image, image, nullptr, 0, &off, 1));
  EXPECT_EQ(ovraGetLastError(), kSuccess);
}

TEST(ContourFits, FindLinesPolynomialsAndSplines) {
  const TestImage image = PartImage(200, 100, [](PointDouble p) {
    // The normal has unit length, 0.0784 + 0.9216 = 1, so its numbers can be compared directly
    // with the a and c of the fitted equation.
    return Dot(p, {-0.28, 0.96}) - 20.3;
  });
  Extract(image, BoxRegion(10, 10, 190, 90), OVRA_CONTOUR_TOP_TO_BOTTOM);
  const auto line = Owned(ovraContourFitLine(image, 3));
  EXPECT_NEAR(ToDegrees(std::asin(line->equation.a) + std::asin(0.28)), 0, 0.05);
  EXPECT_NEAR(line->equation.c, -20.3, 0.05);
  const auto polynomial = Owned(ovraContourFitPolynomial(image, 1));
  // Solving the equation for y gives the slope 0.28 / 0.96, about 0.2917.
  EXPECT_NEAR(polynomial->coefficients[1], 0.28 / 0.96, 0.001);
  const auto spline = Owned(ovraContourFitSpline(image, 3, 6));
  EXPECT_EQ(spline->pointCount, polynomial->pointCount);

  HostArray<LineSegment> distances;
  HostError error;
  // No master is given, so the distances are to the spline, the latest fit.
  GW_ComputeDistances(image.ref(), nullptr, nullptr, /*smoothingKernel=*/2, distances, nullptr,
                      &error);
  ASSERT_GT(distances.elements().size(), 150u);
  EXPECT_LT(std::ranges::max(distances.elements(), {}, &LineSegment::length).length, 0.5);
}

TEST(ContourFits, ThatFailLeaveTheEarlierOne) {
  const TestImage image = RoundPart(kDisc);
  // Two control points are too few for degree 3. The contour must still be without a fit
  // afterwards, as the info shows below.
  EXPECT_FALSE(ovraContourFitSpline(image, 3, 2));
  EXPECT_EQ(Outcome(ovraContourComputeDistances(image, TestImage(), nullptr, 0)),
            kContourNotExtracted);
  EXPECT_FALSE(Owned(ovraContourInfo(image))->hasFit);
  Owned(ovraContourFitCircle(image, 3, 0));
  // Holding the contour allows a comparison of identity: a call that fails must leave the very
  // same object in place, not an equal copy.
  const auto before = GetContour(image);
  EXPECT_EQ(Outcome(ovraContourFitEllipse(image, /*pixelRadius=*/0, 1)), kNoSolution);
  // A kernel needs a middle point, so an even size is refused.
  EXPECT_EQ(Outcome(ovraContourComputeCurvature(image, 4)), kContourBadCurvatureKernel);
  EXPECT_EQ(GetContour(image), before);
}

TEST(ContourCurvature, IsTheInverseRadiusAndZeroAtTheEnds) {
  const TestImage image = RoundPart(kDisc);
  const auto curvature = Owned(ovraContourComputeCurvature(image, 41));
  const uint32_t count = curvature->pixelCount;
  // A kernel of 41 needs 20 points on either side, so the first and last 20 values are zero.
  // Elsewhere the curvature is -1/90 for this direction of trace, and the condition serves as the
  // expected 1 or 0.
  for (uint32_t i = 0; i < count; ++i)
    EXPECT_NEAR(curvature->pixel[i] * -kDisc.radius, i >= 20 && i < count - 20, 0.2) << i;

  // Zero lies on the edge of both ranges and goes to the first one. That makes three segments: 20
  // points labelled 7, the rim labelled 8, and 20 more labelled 7.
  const CurvatureRange ranges[] = {{0, 1, 7}, {-1, 0, 8}};
  const auto classes = Owned(ovraContourClassifyCurvature(image, 41, ranges, 2));
  ASSERT_EQ(classes->segmentCount, 3u);
  const CurvatureClassSegment_struct* segments = classes->segments;
  EXPECT_EQ(segments[1].label, 8u);
  EXPECT_EQ(segments[1].pointCount, count - 40);
  // The lengths add up to the whole contour, so no step between two neighbouring segments is lost
  // or counted twice.
  EXPECT_NEAR(segments[0].pixelLength + segments[1].pixelLength + segments[2].pixelLength,
              Owned(ovraContourInfo(image))->pixelLength, 1e-9);
  const CurvatureRange reversed{1, 0, 0};
  EXPECT_EQ(Outcome(ovraContourClassifyCurvature(image, 41, &reversed, 1)), kBadThresholdRange);
}

TEST(ContourDistances, BetweenRimsThatStartAtDifferentPlaces) {
  const TestImage master = RoundPart(kDisc);
  // The traces start 130 degrees apart, so pairing points by their index would give far more than
  // 1.5. The other seed keeps the two images from being alike.
  const TestImage part = RoundPart(DiscOutline{kDisc.centre, kDisc.radius + 1.5}, 130, 2);
  const auto& outline = GetContour(master)->pixel.points;
  ASSERT_EQ(outline.front(), outline.back());
  const auto distances = Owned(ovraContourComputeDistances(part, master, nullptr, 0));
  ASSERT_GT(distances->pixelCount, 480u);
  double sum = 0;
  for (const LineSegment& s : std::span(distances->pixel, distances->pixelCount)) sum += s.length;
  EXPECT_NEAR(sum / distances->pixelCount, 1.5, 0.05);

  uint8_t byte = 0;
  const SetupData_struct setup{&byte, 1};
  // A setup that holds no template is refused, unlike a null setup, which asks for no template at
  // all.
  EXPECT_EQ(Outcome(ovraContourComputeDistances(part, master, &setup, 0)), kContourNoTemplate);
  // A smoothing kernel of 2 is refused with a master, whereas the measurement against the spline
  // above is given the same size and delivers distances.
  EXPECT_EQ(Outcome(ovraContourComputeDistances(part, master, nullptr, 2)),
            kContourBadSmoothingKernel);
}

TEST(ContourDistances, ShowANickAgainstAMasterAndAgainstTheFit) {
  // The trace of the part starts at 200 degrees, well away from the nick at 90, so the ends of the
  // trace do not split the fault in two.
  const TestImage master = RoundPart(kDisc), part = RoundPart(NickedDisc, 200, 2);
  // A radius of 1 and the rejection keep the nick, 4 pixels deep, from pulling the circle inwards.
  Owned(ovraContourFitCircle(part, 1, /*rejectOutliers=*/1));
  const DistanceRange faulty{1, 99, 5};
  // The part as its own reference stands for its fit, which must show the same fault as the master
  // does.
  for (const GRImage_struct* reference : {master.get(), part.get()}) {
    const auto classes =
        Owned(ovraContourClassifyDistances(part, reference, nullptr, 0, &faulty, 1));
    ASSERT_EQ(classes->segmentCount, 1u);
    const DistanceClassSegment_struct& nick = classes->segments[0];
    EXPECT_NEAR(nick.maxPixelDistance, 4, 0.3);
    EXPECT_NEAR(nick.targetPoints[nick.targetPointCount / 2].x, 120, 2);
    // The template side of the fault lies on the undamaged rim, not in the nick.
    EXPECT_NEAR(kDisc(nick.templatePoints[nick.templatePointCount / 2]), 0, 0.2);
  }
}

TEST(ContourDistances, PairEachPointWithTheFirstOfItsNearest) {
  // The sequence of this generator is set by the standard, so each run tests the same points.
  std::mt19937 random(3);
  std::vector<PointDouble> measured(200), reference(500);
  // The 5.0 has to be a double: with an integer, the unsigned remainder would wrap around instead
  // of going below zero.
  for (PointDouble& p : measured) p = {random() % 40 + 0.5, random() % 40 - 5.0};
  // 500 points on 900 places give duplicates, and the halves in the measured x give equal
  // distances to the left and the right. In such ties the lowest index is expected, as min_element
  // returns it.
  for (PointDouble& p : reference) p = {random() % 30 + 0.0, random() % 30 + 0.0};
  for (const PointCorrespondence& pair : MatchContourPoints(measured, reference, 1)) {
    const auto distance = [&](PointDouble p) { return PointLength(p - measured[pair.measured]); };
    EXPECT_EQ(pair.reference,
              std::ranges::min_element(reference, {}, distance) - reference.begin());
  }
}

TEST(ContourDistances, StopAtTheEndsOfTheMaster) {
  std::vector<PointDouble> target, master;
  for (double x = 0; x < 200; ++x) target.push_back({x, 3});
  for (double x = 45.25; x < 140; ++x) master.push_back({x, 0});
  const auto records = MeasureContourDistances(master, target, /*smoothingKernel=*/3);
  // The master spans 45.25 to 139.25. The target points at 45 and 139 lie next to its ends and
  // stay; 44 and 140 are already beyond them.
  EXPECT_EQ(records.front().measured.x, 45);
  EXPECT_EQ(records.back().measured.x, 139);
  // Exactly 3 is the distance to the line through the master. To its nearest point, 0.25 to the
  // side, it would be about 3.01.
  EXPECT_EQ(records[22].length, 3);

  const auto arc = [](double radius, double from, double to) {
    std::vector<PointDouble> points;
    for (; from < to; ++from) points.push_back(radius * ScreenDirection(from));
    return points;
  };
  // The starts cover an end of the master, its middle, and two places within the gap, where the
  // ring begins with points to be left out.
  for (const double start : {0, 100, 285, 350}) {  // the master lacks 270 to 360 degrees
    const auto ring = MeasureContourDistances(arc(60, 0, 270), arc(70, start, start + 360), 0);
    EXPECT_GT(ring.size(), 250u) << start;
    // The radii differ by 10. A point in the middle of the gap is about 50 from the nearest end of
    // the master, so a limit of 13 shows that such points are dropped.
    EXPECT_LT(std::ranges::max(ring, {}, &LineSegment::length).length, 13) << start;
  }

  const std::vector<PointDouble> spike{{0, 0}, {1, 9}, {4, 2}};
  // The expected point is the mean of the two neighbours, (0 + 4) / 2 and (0 + 2) / 2. With the
  // point itself included it would be (5/3, 11/3).
  EXPECT_EQ(SmoothContourPoints(spike, 3)[1], (PointDouble{2, 1}));
}

TEST(ContourAnalysis, ReachesTheHost) {
  const TestImage image = RoundPart(NickedDisc);
  HostError error;
  LineFloat segment;
  LineEquation equation;
  ContourEllipseFitReport ellipse;
  HostArray<double> coefficients, curvature, storedCurvature;
  HostArray<PointDouble> polynomial, spline, points;
  HostArray<GW_CurvatureClassSegment> hollows;
  HostArray<GW_DistanceClassSegment> faults;
  GW_ContourFit_Line(image.ref(), 3, &segment, &equation, &error);
  GW_ContourFit_Polynominal(image.ref(), 2, coefficients, polynomial, &error);
  GW_ContourFit_Spline(image.ref(), 3, 12, spline, &error);
  // This has to be the last of the fits, as the distances below are measured against it. Its small
  // radius and the rejection leave the nick out.
  GW_ContourFit_Ellipse(image.ref(), 1, 1, &ellipse, &error);
  GW_ContourComputeCurvature(image.ref(), 15, curvature, nullptr, &error);
  // The rim has a curvature of about -0.011, so a lower limit of 0.03 leaves the bottom of the
  // nick alone.
  GW_ContourCurvatureAnalysis(image.ref(), 15, HostArray<CurvatureRange>{{0.03, 9, 4}}, hollows,
                              &error);
  GW_ClassifyDistances(image.ref(), nullptr, nullptr, 0, HostArray<DistanceRange>{{2, 9, 5}},
                       faults, &error);
  const ContourOverlaySettings_struct on{1, {}, 1, 1}, off{};
  GW_ContourOverlay(image.ref(), nullptr, &on, &off, HostText("rim"), &error);
  uint32_t hasFit = 0;
  GW_ContourInfo(image.ref(), points, nullptr, storedCurvature, nullptr, nullptr, nullptr, &hasFit,
                 &error);
  ASSERT_EQ(error.Take(), kSuccess);

  EXPECT_EQ(coefficients.elements().size(), 3u);
  EXPECT_EQ(spline.elements().size(), points.elements().size());
  EXPECT_NEAR(ellipse.minorRadius, kDisc.radius, 0.1);
  EXPECT_EQ(storedCurvature.elements(), curvature.elements());
  EXPECT_EQ(OverlayOf(image).groups.back().items.at(0).points.size(), points.elements().size() + 1);
  EXPECT_TRUE(hasFit);
  // The product is 1 only if there is one hollow and one fault, which the element access below
  // needs.
  ASSERT_EQ(hollows.elements().size() * faults.elements().size(), 1u);
  const GW_DistanceClassSegment fault = faults.elements()[0];
  // These handles sit inside the elements, so they are disposed of one by one here.
  for (const GWHandle list :
       {hollows.elements()[0].points, fault.templatePoints, fault.targetPoints}) {
    EXPECT_LT(PointLength(HostElements<PointDouble>(list)[3] - PointDouble{120, 32}), 6);
    DisposeHandle(list);
  }
}

TEST(ContourOverlay, PutsPointsAndFitWhereTheContourWasFound) {
  const TestImage image = PartImage(240, 240, kDisc), part;
  // The contour goes into part, a separate image, and yet the overlay on the first image must lie
  // on the rim of its disc.
  Extract(image, RingRegion({120, 120}, 50, 100, 300, 60), OVRA_CONTOUR_INWARDS, 0, {}, part);
  const ContourOverlaySettings_struct red{1, {0, 0, 255, 0}, 1, 1};
  Owned(ovraContourFitEllipse(part, 3, 0));
  ASSERT_TRUE(ovraContourOverlay(image, part, &red, &red, "rim"));
  const std::vector<OverlayItem> items = OverlayOf(image).groups.back().items;
  ASSERT_EQ(items.size(), 2u);
  for (const OverlayItem& item : items) {
    EXPECT_NEAR(kDisc(item.points[0]), 0, 0.3);
    // Short steps show that the arc is not closed by a chord, which would be 2 * 90 * sin(60),
    // about 156 pixels long.
    for (size_t i = 1; i < item.points.size(); ++i)
      EXPECT_LT(PointLength(item.points[i] - item.points[i - 1]), 2);
  }
  // Drawing on the image that holds the contour, with the points and the group left null, must not
  // cost it the contour.
  ASSERT_TRUE(ovraContourOverlay(part, part, nullptr, &red, nullptr));
  EXPECT_TRUE(Owned(ovraContourInfo(part)));
}

// The stored bytes serve as a comparison of whole contours, including the curvature and the fit.
std::vector<uint8_t> StoredContour(const GRImage_struct* image) {
  Contour contour = *GetContour(image);
  return Lumeno::SaveToBytes(contour);
}

TEST(StoredContour, SurvivesFilesAndTheFitsOfACopy) {
  const TestFolder folder;
  const TestImage image = RoundPart(kDisc);
  // Computed before the fits, so that each fit can be shown to leave the stored curvature alone.
  Owned(ovraContourComputeCurvature(image, 11));
  const std::function<void*(GRImage_struct*)> fits[] = {
      [](auto* on) { return ovraContourFitLine(on, 3); },
      [](auto* on) { return ovraContourFitCircle(on, 3, 0); },
      [](auto* on) { return ovraContourFitEllipse(on, 3, 0); },
      [](auto* on) { return ovraContourFitSpline(on, 3, 9); },
      [](auto* on) { return ovraContourFitPolynomial(on, 2); }};
  for (const auto& fit : fits) {
    const std::vector<uint8_t> original = StoredContour(image);
    const TestImage copy, loaded;
    ASSERT_TRUE(ovraDuplicate(copy, image) && Owned(fit(copy)));
    ASSERT_TRUE(ovraWriteLumenoFile(copy, folder / "part.png", nullptr));
    ASSERT_TRUE(ovraReadLumenoFile(loaded, folder / "part.png", nullptr, nullptr));
    EXPECT_EQ(StoredContour(loaded), StoredContour(copy));
    EXPECT_EQ(GetContour(loaded)->pixel.curvature, GetContour(image)->pixel.curvature);
    // The copy was fitted, not the original: a fit must not write through to a contour that a
    // duplicate came from.
    EXPECT_EQ(StoredContour(image), original);
    // The flag stays false although the trace of a full ring ends on the point where it began.
    EXPECT_FALSE(GetContour(loaded)->closed);
  }
}

TEST(StoredContour, HasAFixedLayoutAndRefusesDamage) {
  Contour contour;
  contour.pixel = {
      {{1, 2}, {3, 4}}, {}, std::make_shared<ContourEquation>(ContourCircleFitReport{})};
  contour.region = std::make_shared<ContourRegion>(BoxRegion(1, 2, 3, 4));
  const std::vector<uint8_t> bytes = Lumeno::SaveToBytes(contour);
  // The offsets add up the fields in the order they are stored: kFit is 52, kRegion 98, kKind 147,
  // and the whole 215 bytes. Saved files depend on this order, so a change here means that older
  // data can no longer be read.
  constexpr size_t kFit = 4 + 4 + 32 + 3 * 4, kRegion = kFit + 1 + 12 + 32 + 1;
  constexpr size_t kKind = kRegion + 1 + 28 + 20;
  ASSERT_EQ(bytes.size(), kKind + 8 + 16 + 28 + 16);
  const auto load = [](std::span<const uint8_t> stored) {
    Contour loaded;
    return StatusOf([&] { Lumeno::LoadFromBytes(stored, loaded); });
  };
  // Each case changes one byte of a good contour. Byte 7 is the top of the little-endian number of
  // points, so 0x7F claims over two billion of them, and the loader must report that the data ends
  // early.
  for (const auto& [at, value, status] : {std::tuple{size_t{0}, 1, kContourDataTooNew},
                                          {7, 0x7F, kDataEndEarly},
                                          {kFit + 1, 5, kDataEndEarly},
                                          {kFit + 9, 1, kContourDataTooNew},
                                          {kKind, OVRA_CONTOUR_ANNULUS, kBadRegion}}) {
    std::vector<uint8_t> damaged = bytes;
    damaged[at] = uint8_t(value);
    EXPECT_EQ(load(damaged), status) << at;
  }
  // Each shorter length is tried, from no bytes up to all but the last one.
  for (size_t size = 0; size < bytes.size(); ++size)
    EXPECT_EQ(load(std::span(bytes).first(size)), kDataEndEarly);

  // One curvature for two points.
  std::vector<uint8_t> uneven = bytes;
  // Sets the number of curvature values to 1 and inserts the 8 bytes of that value before the next
  // count. The data is then complete, so the refusal comes from the mismatch with the two points.
  uneven[kFit - 8] = 1;
  uneven.insert(uneven.begin() + kFit - 4, 8, 0);
  EXPECT_EQ(load(uneven), kDataEndEarly);
}

}  // namespace
}  // namespace GeometricMatching
