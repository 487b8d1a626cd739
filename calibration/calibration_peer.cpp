/*
 * Compares calibration with OpenCV and with scenes of known geometry, and prints errors and times.
 * For the camera model both sides get the same corners, found by OpenCV, so that comparison leaves
 * detection out. The drawn scenes know where each dot belongs, which gives an error without a
 * peer. Learning attaches its result to an image, and the helpers read it back from there, so an
 * image must be learnt before it is corrected or measured.
 */
#include <opencv2/calib3d.hpp>
#include <opencv2/imgproc.hpp>

#include "calibration/lens/perspective.h"
#include "calibration/storage/attached.h"
#include "calibration/views.h"
#include "ovra.h"
#include "platform/services/attachments/extra_info.h"
#include "testing/calibration_scene.h"
#include "testing/peer.h"
#include "testing/regions.h"

using namespace Calibration;

namespace {

using LearnLens = CameraParameters_struct* (*)(GRImage_struct*, const GRImage_struct*,
                                               const CalibrationPoints_struct*,
                                               const DistortionOptions*, int32_t);

// The corners of thirteen photographs of a chessboard.
struct Chessboards {
  Chessboards() {
    for (int number = 1; number <= 14; ++number) {
      // Numbers 1 to 14 without 10 leave the thirteen views that Learn counts on in its i % 13.
      if (number == 10) continue;
      picture = Photograph(cv::format("left%02d.jpg", number));
      std::vector<cv::Point2f>& found = corners.emplace_back();
      cv::findChessboardCorners(AsMat(picture), {9, 6}, found);
      // Refines within 11 by 11 pixels, 5 to each side of the corner, without a dead zone in the
      // middle. The 3 combines both stopping rules: 30 rounds, or a step below 0.001 pixels.
      cv::cornerSubPix(AsMat(picture), found, {5, 5}, {-1, -1}, {3, 30, 0.001});
    }
  }

  TestImage Learn(LearnLens learn, double square, int form = 0, size_t rounds = 1) const {
    TestImage image(OVRA_IMAGE_U8, 640, 480);
    SceneView view({.columns = 9, .rows = 6, .step = square, .width = 640, .height = 480});
    const DistortionOptions options = {form, 1, 1};
    // One call adds one view, and only the last call says that it is the last. With 4 rounds the
    // 13 views are passed four times over, which makes 52 calls.
    for (size_t i = 0, count = rounds * corners.size(); i < count; ++i) {
      // The scene supplies the board positions, and its own pixels are overwritten by the corners
      // found. Both lists must therefore run through the board in the same order.
      for (size_t k = 0; k < view.pixels.size(); ++k)
        view.pixels[k] = {corners[i % 13][k].x, corners[i % 13][k].y};
      ovraDispose(learn(image, picture, view.points(), &options, i + 1 == count));
    }
    return image;
  }

  double LearnTheirs(cv::Mat& camera, cv::Mat& lens) const {
    std::vector<cv::Point3f> board;
    // Row by row with 9 corners to a row, as the corners are found: corner 10 lies at 25, 25.
    for (int i = 0; i < 54; ++i) board.emplace_back(i % 9 * 25, i / 9 * 25, 0);
    // Returns the root mean square reprojection error in pixels, the same measure as Residual.
    return cv::calibrateCamera(std::vector(corners.size(), board), corners, {640, 480}, camera,
                               lens, cv::noArray(), cv::noArray());
  }

  // Ends up holding the last photograph. Learn passes it for every view, and the corners alone
  // tell the views apart.
  TestImage picture;
  std::vector<std::vector<cv::Point2f>> corners;
};

// Through each view's pose, or its perspective.
double Residual(const GRImage_struct* image, bool byPose) {
  const ImageCalibration data = GetModelCalibrationData(image);
  double sum = 0, count = 0;
  for (const ImageSampleRecord& view : data->views) {
    Points predicted = Projected(view.mapping.H, view.pairs->real);
    data->mapping.lens.Distort(predicted);
    // Replaces the prediction made through the perspective and the lens; it does not build on it.
    if (byPose) predicted = ReprojectView(*data, view);
    for (size_t i = 0; i < predicted.size(); ++i, ++count)
      sum += SquaredLength(predicted[i] - view.pairs->pixels[i]);
  }
  // Counts points, not coordinates: 13 views of 54 corners divide by 702.
  return std::sqrt(sum / count);
}

double WorstRoundTrip(const GRImage_struct* image) {
  double worst = 0;
  // The corners lie farthest from the centre, where a lens distorts most and inverting it is
  // hardest.
  for (const PointDouble& corner : Box{{0, 0}, {639, 479}}.corners())
    worst = std::max(worst, PointLength(PixelOf(image, RealWorldOf(image, corner)) - corner));
  return worst;
}

constexpr TargetScene kGrid = {
    .columns = 20, .rows = 15, .pitch = 48, .width = 1280, .height = 960};
constexpr CalibrationGrid kSteps = {10, 10, 3};
// The same range as the threshold in PointsOf, so both ways of learning see the same dots.
constexpr DotRange kDark = {0, 130};

TargetScene BehindLens(bool rational = false) {
  TargetScene scene = kGrid;
  scene.barrel = 0.05;
  scene.rational = rational;
  return scene;
}

CallerResult<CalibrationPoints_struct> PointsOf(const GRImage_struct* picture) {
  const TestImage dots;
  ovraThreshold(dots, picture, 0, 130, 1, 1);
  return CallerResult<CalibrationPoints_struct>(
      ovraCalibrationTargetToPoints2(dots, picture, AutoROI(), &kSteps, nullptr));
}

TestImage LearntLens(const TargetScene& scene, int form = 0) {
  TestImage image = scene.Picture(3);
  const DistortionOptions options = {form, 1, 1};
  // The points come from the picture itself and not from the scene, so the errors printed for this
  // calibration include those of finding the dots.
  ovraLearnDistortionModel2(image, image, PointsOf(image).get(), &options, 1);
  return image;
}

// How far the dots of a corrected picture lie from where its calibration has them.
double LatticeMiss(const GRImage_struct* image) {
  const TestImage corrected;
  ovraCorrectCalibratedImage(corrected, image, {220}, 1, nullptr);
  // Made before the calibration is taken off, because the conversion below still needs it. The
  // dots are then found in a picture without calibration.
  const ImageCalibrationView view(corrected);
  ThrowIfError(RemoveLumenoInfo2(corrected, kInfoCalibration));
  const auto points = PointsOf(corrected);
  // Converts in place: from here realWorld holds the pixels where the dots should be, and the loop
  // compares pixels with pixels.
  view.RealWorldToPixel({points->realWorld, size_t(points->pixelCount)});
  double sum = 0;
  for (int i = 0; i < points->pixelCount; ++i)
    sum += SquaredLength(points->pixels[i] - points->realWorld[i]);
  return std::sqrt(sum / points->pixelCount);
}

void KeepTable(GRImage_struct* image, uint32_t scaling, bool table) {
  const CorrectionLearnSetup setup = {scaling, OVRA_REGION_IMAGE, table};
  ovraCalibrationCorrectionLearnSetup(image, &setup, nullptr);
}

}  // namespace

COMPARISON(CameraModel) {
  const Chessboards boards;
  cv::Mat camera, lens;
  const double residual = boards.LearnTheirs(camera, lens);
  const std::string peer = "calibrateCamera";
  // The unit of the board must not affect the camera's figures, which are in pixels. The peer is
  // therefore run once, with squares of 25, and serves for all three sizes.
  for (const double square : {25.0, 0.025, 1.0}) {
    const TestImage image = boards.Learn(ovraLearnCameraModel2, square);
    const CallerResult<CameraReport> ours(ovraCalibrationGetCameraParameters(image));
    const std::string of = cv::format(", square %g", square);
    CompareFigures("focal length" + of, ours->camera.focalLengthX, peer, camera.at<double>(0, 0),
                   "px");
    CompareFigures("centre x" + of, ours->camera.opticalCentreX, peer, camera.at<double>(0, 2),
                   "px");
    CompareFigures("centre y" + of, ours->camera.opticalCentreY, peer, camera.at<double>(1, 2),
                   "px");
    CompareFigures("k1" + of, 1000 * ours->radial[0], peer, 1000 * lens.at<double>(0), "/ 1000");
    // OpenCV orders its coefficients k1, k2, p1, p2, k3, so the third radial one is at index 4.
    CompareFigures("k3" + of, 1000 * ours->radial[2], peer, 1000 * lens.at<double>(4), "/ 1000");
    CompareFigures("residual" + of, Residual(image, true), peer, residual, "px");
    PrintFigure("corners there and back" + of, WorstRoundTrip(image), "px");
  }
  // These two models are judged through each view's perspective and the lens, not through a pose.
  CompareFigures("residual, polynomial in pixels",
                 Residual(boards.Learn(ovraLearnCameraModel, 25), false), peer, residual, "px");
  CompareFigures("residual, rational", Residual(boards.Learn(ovraLearnCameraModel, 25, 1), false),
                 peer, residual, "px");
  // The corners were found when boards was constructed, so neither side's time includes detection.
  CompareTimes(
      "learning 13 views", [&] { boards.Learn(ovraLearnCameraModel2, 25); }, peer,
      [&] { boards.LearnTheirs(camera, lens); });
  PrintFigure("learning 52 views",
              LeastMilliseconds([&] { boards.Learn(ovraLearnCameraModel2, 25, 0, 4); }), "ms");
  PrintFigure("learning 13 views, rational",
              LeastMilliseconds([&] { boards.Learn(ovraLearnCameraModel2, 25, 1); }), "ms");
}

COMPARISON(DotGrid) {
  for (const uint32_t mode : {0, 1}) {
    // A single perspective cannot describe a lens, so the barrel is added only for the
    // microplanes.
    const TargetScene scene = mode ? BehindLens() : kGrid;
    const TestImage image = scene.Picture(3);
    const CalibrationLearnOptions options = {mode, 0, 0, 0, 0};
    ovraLearnCalibrationGrid(image, nullptr, &options, &kSteps, &kAtFirstDot, &kDark, nullptr);
    PrintFigure(mode ? "microplanes behind a lens" : "perspective", scene.Miss(image), "px rms");
    if (mode == 0) PrintFigure("corrected lattice, perspective", LatticeMiss(image), "px rms");
  }
  const TargetScene scene = BehindLens();
  const auto points = PointsOf(scene.Picture(3));
  double sum = 0;
  for (int i = 0; i < points->pixelCount; ++i)
    sum += SquaredLength(points->pixels[i] - scene.ToPixel(points->realWorld[i]));
  // Divides by the 20 × 15 = 300 dots of the grid; the label tells how many were placed.
  PrintFigure(cv::format("%d dots placed", points->pixelCount), std::sqrt(sum / 300), "px rms");
  PrintFigure("polynomial lens", scene.Miss(LearntLens(scene)), "px rms");
  PrintFigure("rational lens", BehindLens(true).Miss(LearntLens(BehindLens(true), 1)), "px rms");
  PrintFigure("rational model of a polynomial lens", scene.Miss(LearntLens(scene, 1)), "px rms");

  const TestImage image = LearntLens(scene);
  for (const bool table : {false, true}) {
    KeepTable(image, OVRA_SCALE_PRESERVE_AREA, table);
    PrintFigure(table ? "corrected lattice, table" : "corrected lattice", LatticeMiss(image),
                "px rms");
  }

  const PointDouble at = {40, 35};
  const TestImage disc = scene.Picture({&at, 1}, 25, 3), labels;
  // One disc is not enough to learn a lens from, so it borrows the calibration learnt from the
  // grid, which was drawn with the same lens.
  ovraCopyCalibrationInfo(disc, image);
  ovraThreshold(labels, disc, 0, 130, 1, 1);
  const CallerResult<RegionStatisticsReport2_struct> areas(ovraQuantify2(disc, labels));
  // The disc has a radius of 25 units and so an area of 625 pi; the figure is the deviation in
  // percent.
  PrintFigure("area of a disc, error", 100 * (areas->global.area / (std::numbers::pi * 625) - 1),
              "%");
  const auto [x, y] = scene.ToPixel(at);
  // At 4.8 pixels to a unit the radius is about 120 pixels, midway between the ring's 80 and 160.
  // Cutting the centre to whole pixels moves it by less than one, well within that margin.
  const CallerResult<CircularEdgeReport> circle(ovraFindCircularEdge2(
      disc, RegionOf({{OVRA_CONTOUR_ANNULUS, {int(x), int(y), 80, 160, 0, 0}}}), nullptr, nullptr,
      nullptr, nullptr));
  // Turns units into pixels, so a radius of 25.1 would print about 0.48.
  PrintFigure("its radius, error", (circle->result.realRadius - 25) * 4.8, "px");
}

COMPARISON(Correction) {
  const TargetScene scene = BehindLens();
  const TestImage lens = LearntLens(scene), plane = kGrid.Picture(3), corrected;
  ovraLearnPerspectiveCalibration(plane, plane, SceneView(kGrid).points());
  const cv::Matx33d camera(1536, 0, 640, 0, 1536, 480, 0, 0, 1),
      slant(1, 0.05, -20, 0.02, 1, 5, 5e-5, 1e-4, 1);
  const cv::Matx<double, 5, 1> coefficients(-0.18, 0.01, 0.001, 0.001, 0.01);
  cv::Mat theirs, mapX, mapY;
  // Builds the maps beforehand, so that remap is timed for the lookup alone, as the kept table is.
  // The peer's matrices only have to cause the same kind of work, since times are compared here
  // and not pictures.
  cv::initUndistortRectifyMap(camera, coefficients, cv::noArray(), camera, {1280, 960}, CV_32FC1,
                              mapX, mapY);
  const auto correcting = [&](const TestImage& image, bool table) {
    // Runs when the closure is made, before timing starts. The setting stays on the image, so the
    // closure without a table must have been run before the one with a table is made for the same
    // lens.
    KeepTable(image, OVRA_SCALE_TO_FIT, table);
    return [&] { ovraCorrectCalibratedImage(corrected, image, {0}, 1, nullptr); };
  };
  CompareTimes("correction, lens", correcting(lens, false), "undistort",
               [&] { cv::undistort(AsMat(lens), theirs, camera, coefficients); });
  CompareTimes("correction, plane", correcting(plane, false), "warpPerspective", [&] {
    cv::warpPerspective(AsMat(plane), theirs, slant, {1280, 960});
  });
  CompareTimes("correction, table", correcting(lens, true), "remap",
               [&] { cv::remap(AsMat(lens), theirs, mapX, mapY, cv::INTER_LINEAR); });

  std::vector<PointFloat> points;
  // Walks diagonally across the picture and starts again after 3840 points, the least common
  // multiple of 1280 and 960.
  for (int i = 0; i < 100000; ++i) points.push_back({float(i % 1280), float(i % 960)});
  CompareTimes(
      "100,000 points through a lens",
      [&] { ovraDispose(ovraTransformPixelToRealWorld(lens, points.data(), 100000)); },
      "undistortPoints",
      [&] {
        // Wraps the vector's memory without copying it, which relies on a PointFloat being two
        // adjacent floats.
        cv::undistortPoints(cv::Mat(100000, 1, CV_32FC2, points.data()), theirs, camera,
                            coefficients);
      });
}

COMPARISON(ManyDots) {
  for (const int side : {30, 60, 120}) {
    // The picture grows with the grid, 15 pixels a side for each dot: 450 for 30 dots and 1800 for
    // 120. The dots thus stay equally dense while their number rises from 900 to 14,400.
    const TargetScene scene = {side, side, 10, 12, 15 * side, 15 * side, 0.1, 0.1, 0.02};
    const TestImage image = scene.Picture();
    const CalibrationLearnOptions options = {OVRA_CALIBRATION_MICROPLANE, 0, 0, 0, 0};
    SceneView view(scene);
    PrintFigure(cv::format("microplanes from %d dots", side * side), LeastMilliseconds([&] {
                  ovraLearnCalibrationGrid(image, nullptr, &options, &kSteps, nullptr, &kDark,
                                           nullptr);
                }),
                "ms");
    // Starts from the scene's points where the measurement above has to find the dots first, so
    // the difference between the two is roughly the cost of finding them.
    PrintFigure(cv::format("microplanes from %d points", side * side), LeastMilliseconds([&] {
                  ovraLearnMicroPlaneCalibration(image, image, view.points());
                }),
                "ms");
  }
}
