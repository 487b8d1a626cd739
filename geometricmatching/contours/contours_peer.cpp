/*
 * Sets curve extraction, joining and circle fitting beside OpenCV's counterparts, or times them
 * alone at two image sizes. The comparisons report times, distances or counts as figures and set
 * no limit that a result must meet. Where results are compared, OpenCV finds the outlines or
 * circles first, and the library's curves or fits are then measured against them.
 */
#include <opencv2/imgproc.hpp>

#include "testing/contours.h"
#include "testing/peer.h"

namespace {

// The edge image and the contour list live outside the timed function, so OpenCV can reuse their
// memory from run to run.
void CompareWithCanny(const std::string& scene, const TestImage& image) {
  cv::Mat edges;
  std::vector<std::vector<cv::Point>> theirs;
  CompareTimes(
      "curves, " + scene, [&] { Owned(ovraExtractCurves(image, nullptr, nullptr, nullptr)); },
      "Canny, findContours",
      [&] {
        cv::Canny(AsMat(image), edges, 100, 200);
        cv::findContours(edges, theirs, cv::RETR_LIST, cv::CHAIN_APPROX_NONE);
      });
}

double JoiningMilliseconds(const TestImage& image, uint32_t selection) {
  const AutoROI all = BoxRegion(0, 0, image->width, image->height);
  return LeastMilliseconds([&] {
    Extract(image, all, OVRA_CONTOUR_LEFT_TO_RIGHT, selection, {{OVRA_CONNECTION_DISTANCE, 0, 30}});
  });
}

}  // namespace

COMPARISON(Curves) {
  CompareWithCanny("256 discs", PartImage(2048, 2048, DiscGrid{128}));
  CompareWithCanny("board", Photograph("board.jpg"));
}

COMPARISON(CurvesOfBlades) {
  const TestImage image = Photograph("pca_test1.jpg");
  cv::Mat parts;
  // Otsu's method picks the threshold from the histogram, so the 0 given here has no effect.
  cv::threshold(AsMat(image), parts, 0, 255, cv::THRESH_OTSU);
  std::vector<std::vector<cv::Point>> outlines;
  cv::findContours(parts, outlines, cv::RETR_LIST, cv::CHAIN_APPROX_NONE);
  uint32_t count;
  const auto curves = Owned(ovraExtractCurves(image, nullptr, nullptr, &count));
  for (const auto& outline : outlines) {
    if (cv::contourArea(outline) < 1e3 || cv::contourArea(outline) > 1e5) continue;
    // Stays infinite, and is printed so, if no curve qualifies for this outline.
    double best = HUGE_VAL;
    for (const ExtractedCurve_struct& curve : std::span(curves.get(), count)) {
      // Without the demand for 80% of the outline's points, a short curve that touches the outline
      // would score well. An outline of 500 points needs a curve of at least 400.
      if (!curve.closed || curve.pointCount < 0.8 * outline.size()) continue;
      double sum = 0;
      // The polygon test returns a signed distance, positive inside, so without the absolute value
      // deviations to both sides would cancel out.
      for (const auto [x, y] : std::span(curve.points, curve.pointCount))
        sum += std::abs(cv::pointPolygonTest(outline, {x, y}, true));
      best = std::min(best, sum / curve.pointCount);
    }
    PrintFigure("closed curve from a blade's outline", best, "px");
  }
}

COMPARISON(ContoursOfCoins) {
  const TestImage image = Photograph("coins.png");
  std::vector<cv::Vec3f> coins;
  cv::HoughCircles(AsMat(image), coins, cv::HOUGH_GRADIENT, 1, 35, 150, 20, 15, 35);
  int agreeing = 0;
  for (const cv::Vec3f& coin : coins) {
    const int radius = cvRound(coin[2]);
    // The circle search accepts radii from 15 up, so the inner radius of the ring stays at 5 or
    // more.
    Extract(image, RingRegion({cvRound(coin[0]), cvRound(coin[1])}, radius - 10, radius + 10),
            OVRA_CONTOUR_INWARDS);
    const auto circle = Owned(ovraContourFitCircle(image, 3, /*rejectOutliers=*/1));
    // A coin without a fitted circle counts as not agreeing. Otherwise both the radius and the
    // centre must be less than 3 pixels off.
    agreeing += circle && std::abs(circle->radius - coin[2]) < 3 &&
                std::hypot(circle->centre.x - coin[0], circle->centre.y - coin[1]) < 3;
  }
  CompareFigures("coins within 3 px", agreeing, "HoughCircles", coins.size(), "coins");
}

COMPARISON(ContourJoining) {
  const TestImage board = Photograph("board.jpg");
  // The remainders repeat the board twice each way. Four times the pixels with the same content
  // show how the joining time grows with the number of curves.
  const TestImage four = GeneratedImage<PixelU8>(
      2 * board->width, 2 * board->height,
      [&](int x, int y) { return board.at<PixelU8>(x % board->width, y % board->height); });
  for (const uint32_t selection : {OVRA_CONTOUR_NEAREST, OVRA_CONTOUR_LONGEST}) {
    const std::string work = selection == OVRA_CONTOUR_NEAREST ? "nearest" : "longest";
    PrintFigure(work + " contour, board", JoiningMilliseconds(board, selection), "ms");
    PrintFigure(work + " contour, four boards", JoiningMilliseconds(four, selection), "ms");
  }
}
