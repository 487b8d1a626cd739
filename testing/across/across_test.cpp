// Subsystems at work together, through the C functions.
#include <barrier>
#include <functional>
#include <thread>

#include "testing/across/line.h"
#include "testing/checks.h"
#include "testing/files.h"

namespace {

// Runs several C functions on the same generated images and checks that their results agree. The
// first two tests calibrate a scene, measure it in different ways, and compare the real-world
// places with the ones it was painted from, after turning the distance into pixels. The third
// notes what an image carries, then sends that one image through a chain of steps and compares
// exactly after each. The last lets threads share one const ProductionLine and compares their
// numbers with those of a line used by a single thread. Must throws when a C function fails, so no
// later step works on its leftovers.
std::vector<PointFloat> InRealWorld(const GRImage_struct* image, std::vector<PointFloat> pixels) {
  const auto real =
      Owned(Must(ovraTransformPixelToRealWorld(image, pixels.data(), int(pixels.size()))));
  return {real->points, real->points + real->count};
}
// Goes through the list version with one pixel, so the place has float precision on the way in and
// out.
PointDouble InRealWorld(const GRImage_struct* image, PointDouble pixel) {
  return ToDouble(InRealWorld(image, std::vector{ToFloat(pixel)})[0]);
}

// All have about this many pixels to the unit.
constexpr float kPixelsPerUnit = 3;
// A pixel is a third of a unit both ways, so a distance in units times kPixelsPerUnit is a
// distance in pixels: 0.1 units are 0.3 pixels.
constexpr CalibrationGrid kPixelSize{1 / kPixelsPerUnit, 1 / kPixelsPerUnit, 3};
constexpr CoordinateSystem kTurnedAxes{{20, 150}, 25, 0};

void SetSimple(GRImage_struct* image) {
  Must(ovraSetSimpleCalibration(image, 0, false, &kPixelSize, &kTurnedAxes));
}
// Arrives at the grid and axes of SetSimple by two calls: the second adds the axes to the
// calibration that the first has put on the image.
void SetSimpleModel(GRImage_struct* image) {
  Must(ovraSetSimpleCalibration2(image, &kPixelSize));
  Must(ovraCalibrationSetAxisInfo(image, &kTurnedAxes));
}
void LearnPerspective(GRImage_struct* image) {
  const SceneView view = ViewOfBelt(image);
  std::vector<PointFloat> pixels, real;
  for (const PointDouble& p : view.pixels) pixels.push_back(ToFloat(p));
  for (const PointDouble& p : view.real) real.push_back(ToFloat(p));
  // Holds bare pointers into the two vectors, so these must stay alive and unchanged until the
  // call below returns. One length serves for both, so each pixel needs its real point at the same
  // index.
  const PointPairs pairs{pixels.data(), real.data(), int(real.size())};
  const CalibrationLearnOptions options{OVRA_CALIBRATION_PERSPECTIVE, 0, OVRA_REGION_IMAGE, 0, 0};
  Must(ovraLearnCalibrationPoints(image, &pairs, nullptr, &options, nullptr, nullptr, nullptr));
}

// One entry of a test's table: the name goes into the failure trace, and run gets the image to
// work on.
struct NamedStep {
  const char* name;
  std::function<void(GRImage_struct*)> run;
};

TEST(AcrossSubsystems, DefectMapsOfBothKindsOfMatchShowABlotWhereItLies) {
  const NamedStep calibrations[] = {{"simple", SetSimple}, {"simple model", SetSimpleModel}};
  // Counted from the middle of the part in the part's own axes, before it is turned.
  constexpr PointDouble kBlotOnPart{-12, 18};
  // An even side puts the middle between two pixels, at 49.5 for 100; an odd one puts it on a
  // pixel, at 50 for 101. A slip of half a pixel would show in one of them.
  for (const int side : {100, 101}) {
    const PointDouble middle{(side - 1) / 2.0, (side - 1) / 2.0};
    const TestImage learnt = BracketScene(side, side, {{middle, 0, 0.5}});
    LearnBothKinds(learnt);
    const NamedStep searches[] = {{"pattern", [&](auto* in) { PatternMatch(in, learnt); }},
                                  {"edge points", [&](auto* in) { EdgePointMatch(in, learnt); }}};
    for (const double angle : {0, 30, 180}) {
      const BracketPose part{middle + PointDouble{40, 30}, angle, 0.5};
      // Carries the blot along with the part. For side 100 the part lies at (89.5, 79.5), so the
      // blot is at (77.5, 97.5) for angle 0 and at (101.5, 61.5) for 180.
      const DiscOutline blot{GeometricMatching::Placement(part.at, angle, 1)(kBlotOnPart), 3.5};
      // Outlines are negative inside, so the larger of the part and the negated blot is the part
      // with the disc cut out of it.
      const TestImage scene =
          PartImage(180, 160, [&](PointDouble p) { return std::max(part(p), -blot(p)); });
      for (const auto& [calibration, calibrate] : calibrations) {
        calibrate(scene);
        for (const auto& [kind, search] : searches) {
          SCOPED_TRACE(testing::Message()
                       << kind << ", " << calibration << ", side " << side << ", angle " << angle);
          // The search must come right before the map, which is worked out from what the match
          // left on the scene.
          search(scene);
          const TestImage map = DefectMap(scene);
          const float peak = std::ranges::max(AllPixels<PixelFloat32>(map));
          // The limit follows the map's own peak, so weak differences along the part's edges drop
          // out whatever the scale of the values.
          const PointDouble found = LargestParticle(map, peak / 10);
          const auto miss = [&](PointDouble to) {
            return kPixelsPerUnit * PointLength(found - to);
          };
          // The map lies in the template's frame, so the blot is expected at the same map pixel
          // for each angle: (37.5, 67.5) for side 100.
          EXPECT_LT(miss(InRealWorld(map, middle + kBlotOnPart)), 0.5) << "in the map";
          // The same place is now compared through the scene's calibration. It agrees only if the
          // map's calibration takes in where the part lies and how it is turned.
          EXPECT_LT(miss(InRealWorld(scene, blot.centre)), 0.2) << "in the real world";
        }
      }
    }
  }
}

// A plate that is a rectangle in the real world, with its middle at a pixel.
void PaintPlate(const TestImage& calibrated, PointDouble middle) {
  const int width = calibrated->width, height = calibrated->height;
  std::vector<PointFloat> pixels;
  // Row by row, the order that the lookup below counts on: with a width of 220, pixel (3, 2) is
  // entry 443.
  for (int i = 0; i < width * height; ++i) pixels.push_back({float(i % width), float(i / width)});
  const std::vector<PointFloat> real = InRealWorld(calibrated, pixels);
  const PointDouble centre = InRealWorld(calibrated, middle);
  const TestImage picture = PartImage(width, height, [&](PointDouble pixel) {
    // Needs whole pixel coordinates, since a fraction of a row would move the index to another
    // column.
    const PointDouble p = ToDouble(real[size_t(pixel.y * width + pixel.x)]) - centre;
    // Half sizes of 9 and 6 units make a plate of 18 by 12, about 54 by 36 pixels. The factor
    // turns the distance to the outline from units into pixels.
    return kPixelsPerUnit * std::max(std::abs(p.x) - 9, std::abs(p.y) - 6);
  });
  // The picture was painted without a calibration, so it is copied into the image that has one.
  Must(ovraCopyRect(calibrated, picture, {0, 0, height, width}, {0, 0}));
}

// Each tool measures the middle of the plate, which lies at the pixel `at`.
PointDouble ByEdges(const GRImage_struct* image, Point_struct at) {
  // A line through the middle of a rectangle leaves it at two points opposite each other, so their
  // mean is the middle even where the plate is turned against the pixel rows.
  const AutoROI line = RegionOf({{OVRA_CONTOUR_LINE, {at.x - 40, at.y, at.x + 40, at.y}}});
  const EdgeOptions options{OVRA_POLARITY_ALL, 5, 3, 40, 4, OVRA_COLUMNS_AVERAGE};
  const auto list = Owned(Must(ovraEdgeTool3(image, line, OVRA_PROCESS_ALL, &options)));
  Require(list->edgeCount == 2, "not two edges");
  return (ToDouble(list->edges[0].realWorldPoint) + ToDouble(list->edges[1].realWorldPoint)) / 2;
}

PointDouble ByContour(GRImage_struct* image, Point_struct at) {
  Extract(image, BoxRegion(at.x - 45, at.y - 40, at.x + 45, at.y + 40), OVRA_CONTOUR_LEFT_TO_RIGHT);
  const auto info = Owned(Must(ovraContourInfo(image)));
  const std::span points(info->realWorldPoints, info->realWorldPointCount);
  Require(!points.empty(), "no real-world contour");
  // The plate is symmetric about its middle, so halfway between its extremes in x and in y is the
  // middle, however unevenly the contour points are spread.
  const auto [left, right] = std::ranges::minmax(points, {}, &PointDouble::x);
  const auto [top, bottom] = std::ranges::minmax(points, {}, &PointDouble::y);
  return {(left.x + right.x) / 2, (top.y + bottom.y) / 2};
}

// Searches the whole image, so the plate must be the only thing in it with corners. The mean of a
// rectangle's four corners is its middle.
PointDouble ByKeypoints(const GRImage_struct* image) {
  const CornerDetectionOptions_struct options{OVRA_CORNER_HARRIS, 5, 20};
  const auto found = Owned(Must(ovraCornerDetection(image, nullptr, &options, 0)));
  EXPECT_EQ(found->numKeypoints, 4);
  PointDouble sum{};
  for (const PointFloat& corner : std::span(found->realWorldKeypoints, found->numKeypoints))
    sum = sum + ToDouble(corner);
  return sum / found->numKeypoints;
}

PointDouble ByTracking(const GRImage_struct* image, Point_struct at) {
  const auto session = Owned(Must(ovraObjectTrackingCreateSession()));
  // The object is added from the very image it is then tracked in, so it should be reported where
  // it was marked.
  Must(ovraObjectTrackingAddObject(session.get(), image,
                                   BoxRegion(at.x - 30, at.y - 22, at.x + 31, at.y + 23), "plate"));
  const auto step = Owned(Must(ovraObjectTrackingTrackObjects(session.get(), image, 500)));
  return {step->realWorldReports->x, step->realWorldReports->y};
}

TEST(AcrossSubsystems, AllToolsReportOneRealWorldPlaceAlsoInAPartOfTheImage) {
  const NamedStep calibrations[] = {{"simple", SetSimple},
                                    {"simple model", SetSimpleModel},
                                    {"perspective", LearnPerspective},
                                    {"lens", LearnLens}};
  constexpr Point_struct kMiddle{135, 100};
  for (const auto& [calibration, calibrate] : calibrations) {
    const TestImage whole(OVRA_IMAGE_U8, 220, 170);
    calibrate(whole);
    PaintPlate(whole, PixelCentre(kMiddle));
    // Taken once from the whole image. A cut-out must give the same real-world place although its
    // pixel coordinates differ.
    const PointDouble truth = InRealWorld(whole, PixelCentre(kMiddle));
    // Odd sizes put the plate's middle on the template's middle pixel: 41 columns lie on either
    // side of column 135, and 36 rows above and below row 100.
    const TestImage learnt = Cropped(whole, {kMiddle.y - 36, kMiddle.x - 41, 73, 83});
    LearnBothKinds(learnt);

    for (const Point_struct corner : {Point_struct{0, 0}, {67, 41}}) {
      SCOPED_TRACE(testing::Message() << calibration << ", from column " << corner.x);
      // Column 0 stands for the whole image. The other start gives a part of 140 by 120 pixels,
      // which ends at column 207 and row 161, within the 220 by 170.
      const TestImage image =
          corner.x ? Cropped(whole, {corner.y, corner.x, 120, 140}) : TestImage(whole);
      // In the part that starts at (67, 41), the middle is at pixel (68, 59).
      const Point_struct at{kMiddle.x - corner.x, kMiddle.y - corner.y};
      const auto miss = [&](PointDouble p) { return kPixelsPerUnit * PointLength(p - truth); };
      EXPECT_LT(miss(LargestParticle(image, 125)), 0.2);
      EXPECT_LT(miss(ByEdges(image, at)), 0.2);
      EXPECT_LT(miss(ByContour(image, at)), 0.2);
      EXPECT_LT(miss(ToDouble(PatternMatch(image, learnt).calibratedPosition)), 0.2);
      EXPECT_LT(miss(ToDouble(EdgePointMatch(image, learnt).position)), 0.6);
      EXPECT_LT(miss(ByKeypoints(image)), 0.3);
      EXPECT_LT(miss(ByTracking(image, at)), 1);
    }
  }
}

// What the calibration, the two templates, the overlay and the custom data of an image give.
auto WorkOf(const GRImage_struct* carrier, const GRImage_struct* scene) {
  const PointDouble real = InRealWorld(carrier, PointDouble{20, 30});
  const PatternMatchRecord4 byPattern = PatternMatch(scene, carrier);
  const GeometricMatchResult_struct byEdges = EdgePointMatch(scene, carrier).pixel;
  const TestImage shown(OVRA_IMAGE_RGB32), green;
  // The marks are merged into a separate colour image, so the carrier keeps its overlay. White
  // marks show in the green plane too, so losing them changes the bytes compared.
  Must(ovraMergeOverlay(shown, carrier, nullptr, 0, nullptr));
  Must(ovraExtractColorPlanes(shown, 0, nullptr, green, nullptr));
  uint32_t size;
  const auto lot = Owned(static_cast<char*>(Must(ovraReadCustomData(carrier, "lot", &size))));
  return std::tuple(real.x, real.y, byPattern.position.x, byPattern.rotation, byPattern.score,
                    byEdges.position.x, byEdges.angle, byEdges.score, AllPixels<PixelU8>(green),
                    std::string(lot.get(), size));
}

TEST(AcrossSubsystems, AnImageKeepsAllThatItCarriesWhenStoredAndWhenInspected) {
  const TestImage scene = ProductionLine::Frame(5), whole = ProductionLine::Frame(0);
  LearnLens(whole);
  const TestImage image = Cropped(whole, {.top = 12, .left = 10, .height = 56, .width = 66});
  const RGB_struct white{255, 255, 255, 0};
  Must(ovraOverlayLine(image, {2, 3}, {50, 20}, &white, "marks"));
  Must(ovraWriteCustomData(image, "lot", "A-17", 4));
  // Learnt after cropping, so both templates belong to the cropped image, which serves as the
  // template in WorkOf.
  LearnBothKinds(image);
  Must(ovraCopyCalibrationInfo(scene, whole));
  // Must be taken before the first step, as the steps change or replace what the image carries.
  const auto expected = WorkOf(image, scene);

  const TestFolder folder;
  const NamedStep steps[] = {
      {"file",
       [&](auto* carrier) {
         Must(ovraWriteLumenoFile(carrier, folder / "part.png", nullptr));
         // Strips the image first, so that what is found afterwards can only have come from the
         // file. Otherwise the old information could hide a loss.
         Must(ovraRemoveLumenoInfo2(carrier, OVRA_INFO_ALL));
         Must(ovraReadLumenoFile(carrier, folder / "part.png", nullptr, nullptr));
       }},
      {"flattened",
       [](auto* carrier) {
         uint32_t size;
         const auto bytes = Owned(static_cast<char*>(Must(ovraFlatten(carrier, 0, 0, 0, &size))));
         Must(ovraRemoveLumenoInfo2(carrier, OVRA_INFO_ALL));
         Must(ovraUnflatten(carrier, bytes.get(), size));
       }},
      {"written", [&](auto* in) { Must(ovraWriteLumenoFile(in, folder / "part.png", nullptr)); }},
      {"histogram", [](auto* in) { Owned(Must(ovraHistogram(in, 256, 0, 255, nullptr))); }},
      {"barcode", [](auto* in) { Owned(ovraReadBarcode(in, 1, nullptr, false)); }},
      {"Data Matrix",
       [](auto* in) {
         // The code and text readers go without Must, since the image shows a bracket and they may
         // well find nothing. Only what the image still carries afterwards counts.
         Owned(ovraReadDataMatrixBarcode2(in, nullptr, 0, nullptr, nullptr, nullptr));
       }},
      {"QR", [](auto* in) { Owned(ovraReadQRCode(in, nullptr, 0, nullptr, nullptr, nullptr)); }},
      {"text",
       [](auto* in) {
         const auto set = Owned(ovraCreateCharSet());
         Owned(ovraReadText3(in, set.get(), nullptr, nullptr, nullptr, nullptr));
       }},
      {"thresholded", [](auto* in) { LargestParticle(in, 125); }},
      {"counted", [](auto* in) { Owned(Must(ovraHighLevelParticleAnalysis(in, true))); }},
      {"edges",
       [](auto* in) { Owned(Must(ovraEdgeTool3(in, BoxRegion(9, 9, 50, 40), 0, nullptr))); }},
      {"contour", [](auto* in) { Extract(in, BoxRegion(0, 0, 66, 56), 0); }},
      {"keypoints", [](auto* in) { Owned(Must(ovraFastDetection(in, nullptr, 30, true))); }},
      {"tracked",
       [](auto* in) {
         // The middle of the 66 by 56 image. ByTracking's box then runs from (3, 6) to (64, 51)
         // and stays inside.
         ByTracking(in, {33, 28});
       }},
      {"matched", [](auto* in) { PatternMatch(in, in), EdgePointMatch(in, in), DefectMap(in); }}};
  for (const auto& [name, run] : steps) {
    SCOPED_TRACE(name);
    run(image);
    // Compares without tolerance and stops at the first loss, because the next step would go on
    // with the same damaged image.
    ASSERT_TRUE(WorkOf(image, scene) == expected);
  }
}

TEST(AcrossSubsystemsThreads, EightThatShareWhatWasLearntGetTheBitsOfOne) {
  constexpr int kThreads = 8, kFrames = 4;
  // The threads get a line of their own, so that they meet at whatever is worked out on first use.
  const ProductionLine alone, shared;
  std::vector<TestImage> frames;
  std::vector<std::vector<double>> expected;
  // Fills the expected numbers from frames 0, 2, 4 and 6 before any thread starts, so the threads
  // only read both lists.
  for (int i = 0; i < kFrames; ++i)
    expected.push_back(alone.Inspect(frames.emplace_back(ProductionLine::Frame(2 * i))));

  std::barrier start(kThreads);
  // Declared last, so the threads are joined first, before the barrier, the lists and the shared
  // line that they refer to go away.
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < kThreads; ++thread) {
    // The number is captured by value, as the loop variable changes while the threads run.
    threads.emplace_back([&, thread] {
      start.arrive_and_wait();
      // Each thread goes through all four frames from a start of its own: thread 5 takes 1, 2, 3,
      // 0. Threads 1 and 5 thus begin on the same frame together.
      for (int i = thread; i < thread + kFrames; ++i)
        EXPECT_TRUE(shared.Inspect(frames[i % kFrames]) == expected[i % kFrames]) << i % kFrames;
    });
  }
}

}  // namespace
