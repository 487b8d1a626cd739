/*
 * Measures the detectors on drawn scenes and a photograph, and prints the figures next to those of
 * OpenCV where it has a counterpart. Accuracy is taken over ten scenes with fixed seeds, by
 * comparing what was found with the nearest drawn shape. The last comparison times both on the
 * same images.
 */
#include <opencv2/imgproc.hpp>

#include "testing/peer.h"
#include "testing/shape_scenes.h"

namespace {

constexpr CircleSizeRange_struct kRadii{10, 80};
constexpr LineLengthRange_struct kLengths{30, 200};
// These are full widths and heights, while a DrawnShape holds half of each.
constexpr RectangleSizeRange_struct kSides{60, 170, 30, 140};
constexpr uint32_t kScenes = 10;

// Circles closer than 100 pixels to a stronger one are dropped. The last two numbers are the
// limits of the radius and have to match kRadii for a fair comparison.
std::vector<cv::Vec3f> HoughCirclesOf(const TestImage& image) {
  std::vector<cv::Vec3f> circles;
  cv::HoughCircles(AsMat(image), circles, cv::HOUGH_GRADIENT, 1, 100, 150, 20, 10, 80);
  return circles;
}

// Keeps the largest absolute error so far, so errors of either sign count.
void Raise(double& worst, std::initializer_list<double> errors) {
  for (const double error : errors) worst = std::max(worst, std::abs(error));
}

}  // namespace

COMPARISON(DetectedCircles) {
  double ours = 0, theirs = 0, found = 0, onBoxes = 0;
  for (uint32_t seed = 101; seed <= 100 + kScenes; ++seed) {
    const auto scene = ShapeScene::Random(DrawnShape::kDisc, 5, 4, seed);
    // A false circle is judged against the nearest disc as well, and so shows up as a large error.
    const auto judge = [&](double& worst, PointDouble centre, double radius) {
      const DrawnShape& disc = scene.Nearest(centre);
      Raise(worst, {PointLength(centre - disc.centre), radius - disc.major});
    };
    for (const auto& circle : Detected(ovraDetectCircles, scene.image, kRadii))
      judge(ours, ToDouble(circle.centre), circle.radius), ++found;
    for (const cv::Vec3f& c : HoughCirclesOf(scene.image)) judge(theirs, {c[0], c[1]}, c[2]);
    // No box is round, so the count wanted here is 0.
    const auto boxes = ShapeScene::Random(DrawnShape::kBox, 5, 4, seed);
    onBoxes += Detected(ovraDetectCircles, boxes.image, kRadii).size();
  }
  PrintFigure("circles on 20 discs", found / kScenes, "circles");
  PrintFigure("circles on 20 boxes", onBoxes / kScenes, "circles");
  CompareFigures("worst centre or radius", ours, "HoughCircles", theirs, "px");
}

COMPARISON(DetectedEllipses) {
  double pixels = 0, degrees = 0, found = 0;
  for (uint32_t seed = 101; seed <= 100 + kScenes; ++seed) {
    const auto scene = ShapeScene::Random(DrawnShape::kEllipse, 5, 4, seed);
    for (const auto& ellipse : Detected(ovraDetectEllipses, scene.image, {30, 80, 15, 70})) {
      const DrawnShape& drawn = scene.Nearest(ToDouble(ellipse.centre));
      Raise(pixels, {PointLength(ToDouble(ellipse.centre) - drawn.centre),
                     ellipse.majorRadius - drawn.major, ellipse.minorRadius - drawn.minor});
      // An ellipse looks the same after half a turn, hence the period of 180.
      Raise(degrees, {AngleApart(ellipse.angle, drawn.degrees, 180)}), ++found;
    }
  }
  PrintFigure("of 20 ellipses", found / kScenes, "found");
  PrintFigure("worst centre or radius", pixels, "px");
  PrintFigure("worst angle", degrees, "degrees");
}

COMPARISON(DetectedBoxes) {
  // The two minimums start at their best values, 20 boxes with 4 sides each, and can only sink;
  // twice adds up over the scenes.
  int fewestSides = 80, fewestBoxes = 20, twice = 0;
  for (uint32_t seed = 101; seed <= 100 + kScenes; ++seed) {
    const auto scene = ShapeScene::Random(DrawnShape::kBox, 5, 4, seed);
    const auto lines = Detected(ovraDetectLines, scene.image, kLengths);
    int sides = 0, boxes = 0;
    for (const DrawnShape& box : scene.shapes) {
      for (int k = 0; k < 4; ++k)
        sides += LinesOnSide(lines, box, k) > 0, twice += LinesOnSide(lines, box, k) > 1;
    }
    for (const auto& found : Detected(ovraDetectRectangles, scene.image, kSides)) {
      const DrawnShape& box = scene.Nearest(CentreOf(found));
      // Adds 1 when centre, size and angle all fit. The drawn half sides are doubled, and the
      // angle is compared modulo a quarter turn.
      boxes += PointLength(CentreOf(found) - box.centre) <= 0.3 &&
               std::abs(found.width - 2 * box.major) <= 0.5 &&
               std::abs(found.height - 2 * box.minor) <= 0.5 &&
               AngleApart(found.angle, box.degrees, 90) <= 0.3;
    }
    fewestSides = std::min(fewestSides, sides), fewestBoxes = std::min(fewestBoxes, boxes);
  }
  PrintFigure("of 80 sides, in the worst scene", fewestSides, "lines");
  PrintFigure("sides found twice", twice, "sides");
  PrintFigure("of 20 boxes, in the worst scene", fewestBoxes, "rectangles");
}

COMPARISON(DetectedCoins) {
  // The second copy only provides a buffer of the right size and type, into which the median
  // filter writes.
  const TestImage photograph = Photograph("coins.png"), image = Photograph("coins.png");
  cv::medianBlur(AsMat(photograph), AsMat(image), 5);
  CurveOptions curves = kSubpixelCurves;
  curves.edgeThreshold = 50;
  PrintFigure("of 24 coins",
              Detected(ovraDetectCircles, image, {15, 35}, kAtAnyAngle, curves).size(), "circles");
}

COMPARISON(DetectionTimes) {
  const auto discs = ShapeScene::Random(DrawnShape::kDisc, 5, 4);
  CompareTimes(
      "20 circles", [&] { Detected(ovraDetectCircles, discs.image, kRadii); }, "HoughCircles",
      [&] { HoughCirclesOf(discs.image); });
  const auto boxes = ShapeScene::Random(DrawnShape::kBox, 5, 4);
  // Kept outside the timed function so that repeated runs can reuse the memory.
  cv::Mat edges;
  std::vector<cv::Vec4i> lines;
  CompareTimes(
      "80 lines", [&] { Detected(ovraDetectLines, boxes.image, kLengths); }, "Canny, HoughLinesP",
      [&] {
        // HoughLinesP needs a binary edge image, so Canny belongs to the time measured. Its
        // minimum length of 30 is that of kLengths.
        cv::Canny(AsMat(boxes.image), edges, 100, 200);
        cv::HoughLinesP(edges, lines, 1, CV_PI / 180, 25, 30, 5);
      });
}
