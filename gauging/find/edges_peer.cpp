/*
 * Prints how far the gauging tools are off and how long they take. Accuracy is measured on drawn
 * scenes whose edges are known exactly, where the depth at a found point is its error, and on
 * chessboard photographs against OpenCV's corners. Speed is set against an OpenCV warp with a
 * similar number of samples, or against the rake alone. Scenes come from one seeded generator, so
 * the order of the draws decides what each comparison sees.
 */
#include <opencv2/calib3d.hpp>
#include <opencv2/imgproc.hpp>
#include <optional>

#include "gauging/straightedge/straight_edges.h"
#include "ovra/find.h"
#include "platform/services/regions/raster.h"
#include "testing/edge_scenes.h"
#include "testing/peer.h"

namespace {

// Keeps running sums, so the single errors need not be stored. Print divides by the count and
// needs at least one error.
struct Errors {
  double squares = 0, worst = 0;
  int count = 0;

  void Add(double error) {
    squares += error * error, worst = std::max(worst, std::abs(error)), ++count;
  }
  void Print(const std::string& what, const std::string& unit) const {
    PrintFigure(what + ", rms of " + std::to_string(count), std::sqrt(squares / count), unit);
    PrintFigure(what + ", worst", worst, unit);
  }
};

double Uniform(double low, double high) {
  // Static, so the calls share one sequence: a draw added anywhere changes the scenes that follow
  // it.
  static std::mt19937 random(7);
  return std::uniform_real_distribution(low, high)(random);
}

// The strongest edge on a line through `point`.
std::optional<PointDouble> EdgeAcross(const TestImage& image, PointDouble point, PointDouble half) {
  // Rounding the ends moves and turns the line a little. The callers measure the error at a right
  // angle to the edge, where this does not matter.
  const Point_struct start = NearestPixel(point - half), end = NearestPixel(point + half);
  const AutoROI line = RegionOf({{OVRA_CONTOUR_LINE, {start.x, start.y, end.x, end.y}}});
  const auto list = Owned(ovraEdgeTool4(image, line, OVRA_PROCESS_STRONGEST, nullptr, 0));
  return list->edges ? std::optional(ToDouble(list->edges->point)) : std::nullopt;
}

StraightEdgeOptions OptionsOf(uint32_t mode, double tolerance = 1, uint32_t step = 3) {
  // Filled by position, so the values must keep the order of the struct's members.
  return {1, mode, 10, 1000, 0, 10, tolerance, step, 0, 25, 5};
}

// Against a bilinear warp that makes 1000 x `rows` samples.
void CompareWithWarp(const std::string& work, const TestImage& image, int rows,
                     FunctionRef<void()> ours) {
  constexpr int kRowsAtOnce = 1000;
  // With the inverse map this leads from the output to the image: the output's point (500, 500) is
  // read at (600, 600), turned by 5 degrees. The samples span about 58 to 1142 and so stay inside
  // an image of 1300 pixels.
  const cv::Mat turn =
      cv::getRotationMatrix2D({500, 500}, 5, 1) + cv::Mat(cv::Matx23d(0, 0, 100, 0, 0, 100));
  cv::Mat warped;
  CompareTimes(work, ours, "cv::warpAffine", [&] {
    // Works in strips, so that the samples stay inside the image for any number of rows: 1002 rows
    // make one strip of 1000 and one of 2.
    for (int left = rows; left > 0; left -= kRowsAtOnce) {
      cv::warpAffine(AsMat(image), warped, turn, {1000, std::min(left, kRowsAtOnce)},
                     cv::INTER_LINEAR | cv::WARP_INVERSE_MAP);
    }
  });
}

// Both calls search the same lines at the same step, so the difference in time is what the
// straight edge costs beyond its rake.
void CompareWithRake(const std::string& work, const TestImage& image, const ROI_struct* roi,
                     const StraightEdgeOptions& options) {
  CompareTimes(
      work, [&] { Owned(ovraStraightEdge(image, roi, 0, nullptr, &options)); }, "its rake",
      [&] { Owned(ovraRake2(image, roi, 0, OVRA_PROCESS_ALL, options.stepSize, nullptr)); });
}

}  // namespace

COMPARISON(EdgeToolAccuracy) {
  ForEachType<PixelU8, PixelI16, PixelFloat32, PixelRGB32>([]<class P>(P) {
    Errors errors;
    for (int i = 0; i < 2000; ++i) {
      // The point lies anywhere within one pixel, and the line reaches 8 to 18 pixels to both
      // sides of it, which stays inside the 42 pixels of the scene.
      const PointDouble point{Uniform(20, 21), Uniform(20, 21)};
      const double degrees = Uniform(0, 360);
      const auto depth = HalfPlaneDepth(point, degrees);
      // The line runs along the normal of the half plane. A scene without an edge would throw at
      // value().
      errors.Add(depth(EdgeAcross(EdgeScene<P>(42, 42, depth, i), point,
                                  Uniform(8, 18) * ScreenDirection(degrees))
                           .value()));
    }
    errors.Print("edge tool, type " + std::to_string(P::kType), "px");
  });
}

COMPARISON(EdgeToolOnChessboards) {
  constexpr int kColumns = 9, kRows = 6;
  Errors errors;
  // OpenCV's sample photographs have no number 10.
  for (const int number : {1, 2, 3, 4, 5, 6, 7, 8, 9, 11, 12, 13, 14}) {
    const TestImage image = Photograph(cv::format("left%02d.jpg", number));
    std::vector<cv::Point2f> corners;
    if (!cv::findChessboardCorners(AsMat(image), {kColumns, kRows}, corners)) continue;
    cv::cornerSubPix(AsMat(image), corners, {5, 5}, {-1, -1}, {cv::TermCriteria::COUNT, 30, 0});
    // Looks for the edge at the middle of a side, up to 8 pixels to both sides, and takes its
    // distance from the straight line through the two corners. A side without an edge adds
    // nothing.
    const auto measureSide = [&](int from, int to) {
      const PointDouble a{corners[from].x, corners[from].y}, b{corners[to].x, corners[to].y};
      const PointDouble normal = QuarterTurnClockwise(b - a) / PointLength(b - a);
      if (const auto edge = EdgeAcross(image, (a + b) / 2, 8 * normal))
        errors.Add(Dot(normal, *edge - a));
    };
    // The corners are stored row by row. Each is joined to its right and its lower neighbour where
    // there is one, which makes 6 * 8 + 5 * 9 = 93 sides a board.
    for (int i = 0; i < kColumns * kRows; ++i) {
      if ((i + 1) % kColumns != 0) measureSide(i, i + 1);
      if (i / kColumns + 1 < kRows) measureSide(i, i + kColumns);
    }
  }
  errors.Print("sides of chessboard squares", "px");
}

COMPARISON(StraightEdgeAccuracy) {
  const AutoROI box = RegionOf({{OVRA_CONTOUR_RECT, {30, 30, 230, 230}}});
  for (const StraightEdgeOptions& options : {OptionsOf(0), OptionsOf(1), OptionsOf(2), OptionsOf(3),
                                             OptionsOf(4), OptionsOf(3, 0.1), OptionsOf(4, 0.1)}) {
    Errors angles, places;
    for (int i = 0; i < 200; ++i) {
      const double tilt = Uniform(-8, 8);
      // The base angle goes with the search direction i % 4, so that the edge lies across the
      // search in each of them and the reported angle can be compared with the tilt alone.
      const auto depth = HalfPlaneDepth({Uniform(90, 170), Uniform(90, 170)},
                                        std::array{0, 180, 270, 90}[i % 4] + tilt);
      const auto report =
          Owned(ovraStraightEdge(EdgeScene(260, 260, depth, i), box, i % 4, nullptr, &options));
      for (const auto& line : std::span(report->straightEdges, report->numStraightEdges)) {
        angles.Add(line.angle - tilt);
        places.Add(depth((ToDouble(line.start) + ToDouble(line.end)) / 2));
      }
    }
    const std::string name =
        cv::format("mode %u, tolerance %g", options.mode, options.angleTolerance);
    angles.Print(name, "degrees");
    places.Print(name, "px");
  }
}

COMPARISON(FindAccuracy) {
  const AutoROI side = RegionOf({{OVRA_CONTOUR_RECT, {30, 80, 90, 260}}});
  const AutoROI top = RegionOf({{OVRA_CONTOUR_RECT, {80, 30, 280, 90}}});
  const AutoROI ring = RegionOf({{OVRA_CONTOUR_ANNULUS, {180, 170, 25, 60, 0, 0}}});
  const FindEdgeOptions one{1, 0, 0, 0, 0, 0, 0, 0, 0, "", kDefaultEdgeOptions};
  const FindTransformRectOptions corner{one, kDefaultEdgeOptions};
  const StraightEdgeOptions fit = OptionsOf(1);
  CoordinateSystem reference{{60, 60}, 0, 1}, measured;
  Errors origins, angles, centres, radii, radials;
  for (int i = 0; i < 100; ++i) {
    const NotchedPlate plate{{Uniform(50, 70), Uniform(50, 70)}, Uniform(-4, 4)};
    const TestImage image = EdgeScene(340, 340, plate, i);
    // Has to come before the search for the hole: it fills `measured`, by which the ring is moved
    // to follow the plate.
    ovraFindTransformRects2(image, side, top, 1, &reference, &measured, &corner, &fit, &fit,
                            nullptr);
    origins.Add(PointLength(ToDouble(measured.origin) - plate.corner));
    // The remainder takes out whole turns: 359.9 against 0.1 counts as -0.2.
    angles.Add(std::remainder(measured.angle - plate.degrees, 360));
    const auto hole =
        Owned(ovraFindCircularEdge2(image, ring, &reference, &measured, &one, nullptr));
    centres.Add(PointLength(ToDouble(hole->result.center) - plate.HoleCentre()));
    radii.Add(hole->result.radius - NotchedPlate::kHoleRadius);

    const double degrees = Uniform(0, 360);
    // The sector is 70 degrees wide and starts 20 to 50 before the edge, so the edge keeps at
    // least 20 degrees from both ends.
    const int32_t start = AngleWord(degrees - Uniform(20, 50));
    const auto radial = Owned(ovraFindConcentricEdge2(
        EdgeScene(220, 220, HalfPlaneDepth({110, 110}, degrees + 90), i),
        RegionOf({{OVRA_CONTOUR_ANNULUS, {110, 110, 20, 100, start, start + 70000}}}), nullptr,
        nullptr, nullptr, nullptr));
    radials.Add(std::remainder(radial->result.angle - degrees, 360));
  }
  origins.Print("origin of a plate", "px");
  angles.Print("angle of a plate", "degrees");
  centres.Print("centre of its hole", "px");
  radii.Print("radius of its hole", "px");
  radials.Print("radial edge", "degrees");
}

COMPARISON(RakeSpeed) {
  const TestImage image = EdgeScene(1300, 1300, HalfPlaneDepth({650, 650}, 43));
  const auto rake = [&](const char* work, int32_t angle, uint32_t direction) {
    const AutoROI roi = RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {150, 150, 1150, 1150, angle}}});
    // At a step of 3, 334 lines fit into 1000 pixels; the warp makes three times as many rows.
    CompareWithWarp(work, image, 334 * 3,
                    [&] { Owned(ovraRake2(image, roi, direction, OVRA_PROCESS_ALL, 3, nullptr)); });
  };
  rake("rake along rows", 0, OVRA_LEFT_TO_RIGHT);
  rake("rake along columns", 0, OVRA_TOP_TO_BOTTOM);
  // Turned by 10 degrees, the box reaches from about 71 to 1229 and is still inside the image.
  rake("rake turned by 10 degrees", 10000, OVRA_LEFT_TO_RIGHT);
}

COMPARISON(ProjectionSpeed) {
  const TestImage image = EdgeScene(1300, 1300, HalfPlaneDepth({650, 650}, 3));
  const AutoROI box = RegionOf({{OVRA_CONTOUR_RECT, {150, 150, 1150, 1150}}});
  // One share of 333 rows for each of the 21 angles and one for the report.
  CompareWithWarp("projection at 21 angles, and its report", image, 22 * 333,
                  [&] { Owned(ovraStraightEdge(image, box, 0, nullptr, nullptr)); });
}

COMPARISON(VotingAndFitSpeed) {
  const AutoROI box = RegionOf({{OVRA_CONTOUR_RECT, {10, 10, 1010, 1010}}});
  CompareWithRake("voting, one edge", EdgeScene(1020, 1020, HalfPlaneDepth({500, 500}, 3)), box,
                  OptionsOf(2));
  CompareWithRake("voting, all texture", RandomImage<PixelU8>(1020, 1020), box, OptionsOf(2));
  // A constant depth draws no side, so the edges found here come from the noise.
  const TestImage texture = EdgeScene(
      220, 4020, [](PointDouble) { return 0; }, 1, /*noise=*/5);
  // Rows 10 to 4009 make 4000 lines at a step of 1.
  const AutoROI tall = RegionOf({{OVRA_CONTOUR_RECT, {10, 10, 210, 4009}}});
  for (const uint32_t mode : {0, 1})
    CompareWithRake("fit on 4000 lines of texture", texture, tall, OptionsOf(mode, 1, 1));
}
