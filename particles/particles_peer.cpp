/*
 * Sets the particle functions against OpenCV and against figures known from geometry. Each
 * comparison makes binary images from photographs, noise, drawings or formulas, runs the ovra
 * calls on them and prints the figures or times of both sides. CompareParticles holds the checks
 * that are repeated for several images and both connectivities.
 */
#include <map>
#include <numbers>
#include <opencv2/imgproc.hpp>
#include <random>

#include "ovra.h"
#include "testing/particle_tables.h"
#include "testing/particles.h"
#include "testing/peer.h"

namespace {

constexpr int kSide = 2048;
// The order matters: it is that of the five columns of OpenCV's stats, followed by the two
// coordinates of its centroids, so that whole rows can be compared.
const std::vector<uint32_t> kBasics{
    OVRA_PARTICLE_LEFT, OVRA_PARTICLE_TOP,      OVRA_PARTICLE_WIDTH,   OVRA_PARTICLE_HEIGHT,
    OVRA_PARTICLE_AREA, OVRA_PARTICLE_CENTRE_X, OVRA_PARTICLE_CENTRE_Y};

TestImage Binary(const cv::Mat& grey, int above) {
  // The image gets its size and type first. Otherwise cv::threshold would allocate new memory for
  // the temporary Mat and the image would not receive the result.
  const TestImage binary(OVRA_IMAGE_U8, grey.cols, grey.rows);
  cv::threshold(grey, AsMat(binary), above, 1, cv::THRESH_BINARY);
  return binary;
}

TestImage Gravel() { return Binary(cv::repeat(AsMat(Photograph("gravel.png")), 4, 4), 140); }

TestImage LargeParts() {
  return GeneratedImage<PixelU8>(kSide, kSide, [](int x, int y) {
    // 2040 is 10 times 204, which gives 10 by 10 discs. Each covers 23 to 181 of its square, so
    // none touches another.
    return x < 2040 && y < 2040 && std::hypot(x % 204 - 102, y % 204 - 102) < 80;
  });
}

void Analyse(GRImage_struct* image, const std::vector<uint32_t>& ids) {
  ovraCountParticles(image, 1, nullptr);
  ovraDispose(ovraMeasureParticles(image, OVRA_PARTICLE_UNITS_PIXELS, ids.data(), ids.size()));
}

// No criterion is passed, as their number is 0; `none` only supplies a valid pointer. Returns the
// count that the filter reports.
int32_t FillHoles(GRImage_struct* filled, GRImage_struct* image, bool eightConnected) {
  const ParticleRangeCriterion2_struct none{};
  const ParticleFilterSettings2_struct settings{0, 0, 1, eightConnected};
  int32_t count;
  ovraParticleFilter4(filled, image, &none, 0, &settings, nullptr, &count);
  return count;
}

// Labels of the background in a frame of one pixel, whose label is 1.
int LabelBackground(const TestImage& image, bool eightConnected, cv::Mat& labels) {
  cv::Mat framed;
  // The frame joins all background that reaches the edge into one component, which holds the first
  // pixel scanned and so gets label 1.
  cv::copyMakeBorder(AsMat(image) == 0, framed, 1, 1, 1, 1, cv::BORDER_CONSTANT, 255);
  // The background takes the opposite connectivity. With 8 neighbours for it as well, it would
  // leak out of a hole between two particle pixels that touch only at their corners. The 1
  // subtracted is label 0, here the particles.
  return cv::connectedComponents(framed, labels, eightConnected ? 4 : 8, CV_32S, cv::CCL_SAUF) - 1;
}

void CompareParticles(const std::string& name, const TestImage& image, bool eightConnected) {
  const std::string work = name + (eightConnected ? ", 8: " : ", 4: ");
  const int connectivity = eightConnected ? 8 : 4;
  cv::Mat labels, stats, centres;
  // OpenCV counts its label 0, the background, as a component. Hence the 1 taken off here and the
  // i + 1 for its rows below.
  const int count = cv::connectedComponentsWithStats(AsMat(image), labels, stats, centres,
                                                     connectivity, CV_32S, cv::CCL_SAUF) -
                    1;
  const ParticleTable ours = CountAndMeasure(image, kBasics, eightConnected);
  int differing = 0;
  // Rows are paired by index, so both sides must number the particles in the same order. The
  // smaller count keeps the loop within both tables.
  for (int i = 0; i < std::min<int>(count, ours.size()); ++i) {
    std::vector<double> theirs(stats.ptr<int>(i + 1), stats.ptr<int>(i + 1) + 5);
    theirs.insert(theirs.end(), centres.ptr<double>(i + 1), centres.ptr<double>(i + 1) + 2);
    // An exact comparison, also for the centres: a difference in the last bit counts.
    differing += ours[i] != theirs;
  }
  CompareFigures(work + "count", ours.size(), "connectedComponents", count, "");
  PrintFigure(work + "another area, box or centre", differing, "particles");

  double holes = 0;
  for (const auto& row : MeasureKept(image, {OVRA_PARTICLE_HOLE_COUNT})) holes += row[0];
  // One component is the background outside; each of the others is a hole.
  CompareFigures(work + "holes", holes, "enclosed background",
                 LabelBackground(image, eightConnected, labels) - 1, "");

  // Whatever is not the outer background is set: particles have label 0 and holes labels above 1.
  // The rectangle cuts the frame off again. The result is a matrix of its own, so `labels` may be
  // overwritten below.
  const cv::Mat flooded = labels(cv::Rect(1, 1, image->width, image->height)) != 1;
  const TestImage filled;
  // This call also paints `filled`, which the next figure reads, so the two must stay in this
  // order.
  CompareFigures(work + "count when filled", FillHoles(filled, image, eightConnected), "flood",
                 cv::connectedComponents(flooded, labels, connectivity) - 1, "");
  // Comparisons in OpenCV give 255 for true, while the filtered image holds 1, hence the factor.
  PrintFigure(work + "filled otherwise", cv::countNonZero(flooded != AsMat(filled) * 255),
              "pixels");
}

}  // namespace

COMPARISON(Particles) {
  for (const bool eightConnected : {false, true}) {
    CompareParticles("coins", Binary(AsMat(Photograph("coins.png")), 107), eightConnected);
    CompareParticles("gravel", Gravel(), eightConnected);
    CompareParticles("noise", Speckles(kSide, kSide, 33), eightConnected);
  }
}

COMPARISON(Ellipses) {
  using std::numbers::pi;
  // The seed is fixed, so each run draws the same ellipses. A change in the order of the draws
  // below changes them all.
  std::mt19937 random(5);
  const auto between = [&](double low, double high) {
    // The generator gives 32 bits, so the quotient lies from 0 to just under 1, and `high` itself
    // is left out.
    return low + (high - low) * random() / 0x1p32;
  };
  std::map<std::string, double> worst;
  const auto note = [&](const char* what, double error) {
    // A new entry of the map starts at 0, so the first error needs no special case.
    worst[what] = std::max(worst[what], std::abs(error));
  };
  for (int i = 0; i < 225; ++i) {
    // The longer half axis stays below 90 and the centre between 99 and 100, so the ellipse never
    // reaches the edge of the 200 pixels.
    const double b = between(15, 30), a = b * between(1.5, 3), angle = between(0, pi);
    const double x0 = between(99, 100), y0 = between(99, 100), c = cos(angle), s = sin(angle);
    const TestImage image = GeneratedImage<PixelU8>(200, 200, [&](int x, int y) {
      // Turns the offset from the centre into the axes of the ellipse and scales each by its half
      // axis, so that the outline lies at distance 1. The signs of s allow for y pointing down: a
      // positive angle turns the long axis upwards.
      return std::hypot(((x - x0) * c - (y - y0) * s) / a, ((x - x0) * s + (y - y0) * c) / b) <= 1;
    });
    const auto measure = [&](uint32_t id) { return CountAndMeasure(image, {id})[0][0]; };
    // Ramanujan's approximation, as the perimeter has no elementary formula. For a circle, with a
    // = b = r, it gives pi * (6r - 4r), which is exact.
    const double length = pi * (3 * (a + b) - std::sqrt((3 * a + b) * (a + 3 * b)));
    note("centre, pixels",
         std::hypot(measure(OVRA_PARTICLE_CENTRE_X) - x0, measure(OVRA_PARTICLE_CENTRE_Y) - y0));
    note("area, %", 100 * measure(OVRA_PARTICLE_AREA) / (pi * a * b) - 100);
    note("hull area, %", 100 * measure(OVRA_PARTICLE_HULL_AREA) / (pi * a * b) - 100);
    // Directions repeat after 180 degrees: 179 measured for a true 1 is an error of -2, not 178.
    note("orientation, degrees",
         std::remainder(measure(OVRA_PARTICLE_ORIENTATION) - angle * 180 / pi, 180));
    note("diameter, pixels", measure(OVRA_PARTICLE_FERET_DIAMETER) - 2 * a);
    note("perimeter, %", 100 * measure(OVRA_PARTICLE_PERIMETER) / length - 100);
    note("hull perimeter, %", 100 * measure(OVRA_PARTICLE_HULL_PERIMETER) / length - 100);
  }
  for (const auto& [what, error] : worst) PrintFigure("ellipses, worst " + what, error, "");
}

COMPARISON(Invariants) {
  const TestImage hook = Drawn({"...####..", "#######..", ".##.#####", "####.....", "##......."});
  // Hu's invariants do not change when a shape is moved. Far to the right the sums of squared
  // coordinates are large, so rounding shows if central moments are derived from them.
  const TestImage far(OVRA_IMAGE_U8, 40000, hook->height);
  AsMat(hook).copyTo(AsMat(far).colRange(39900, 39900 + hook->width));
  double theirs[7], worst = 0;
  cv::HuMoments(cv::moments(AsMat(hook), /*binaryImage=*/true), theirs);
  for (uint32_t i = 0; i < 7; ++i) {
    // Counts on the ids of the seven invariants being consecutive.
    const double ours = CountAndMeasure(far, {OVRA_PARTICLE_HU_1 + i})[0][0];
    worst = std::max(worst, std::abs(ours / theirs[i] - 1));
  }
  PrintFigure("invariants at column 39,900 against HuMoments", worst * 1e15, "parts in 1e15");
}

COMPARISON(Coins) {
  cv::Mat levelled;
  // The top hat subtracts the opening, which takes away uneven light and keeps bright things too
  // narrow to hold the square of 71 pixels.
  cv::morphologyEx(AsMat(Photograph("coins.png")), levelled, cv::MORPH_TOPHAT,
                   cv::Mat::ones(71, 71, CV_8U));
  const TestImage coins = Binary(levelled, 58);
  const ParticleRangeCriterion2_struct large{OVRA_PARTICLE_AREA, 300, 1e9, 0, 0};
  const ParticleFilterSettings2_struct settings{0, 1, 1, 1};
  ovraParticleFilter4(coins, coins, &large, 1, &settings, nullptr, nullptr);
  const CallerResult<ParticleSummaryReport_struct> report(ovraHighLevelParticleAnalysis(coins, 1));
  double leastFill = 1;
  // A box of 40 by 40 holds an ellipse of about 1257 pixels, so a coin of 1131 gives 0.9. Coins
  // that hang together fill their common box less.
  for (const auto& coin : std::span(report->inPixels, report->particleCount))
    leastFill = std::min(leastFill, coin.area / (coin.width * coin.height * std::numbers::pi / 4));
  CompareFigures("coins left by one filter", report->particleCount, "truth", 24, "");
  PrintFigure("coins, least share of the ellipse in the box", 100 * leastFill, "%");
}

COMPARISON(CountingSpeed) {
  for (const auto& [name, image] : {std::pair{"100 large parts", LargeParts()},
                                    {"gravel", Gravel()},
                                    {"noise of 50 %", Speckles(kSide, kSide, 50)}}) {
    cv::Mat labels, stats, centres;
    CompareTimes(
        std::string("area, box and centre, ") + name, [&] { Analyse(image, kBasics); },
        "connectedComponentsWithStats",
        [&] { cv::connectedComponentsWithStats(AsMat(image), labels, stats, centres); });
  }
}

COMPARISON(MeasuringSpeed) {
  const TestImage gravel = Gravel();
  const auto theirs = [&] {
    std::vector<std::vector<cv::Point>> contours;
    std::vector<cv::Point> hull;
    // The list takes in the contours of holes too, and without approximation each contour keeps
    // all its pixels.
    cv::findContours(AsMat(gravel), contours, cv::RETR_LIST, cv::CHAIN_APPROX_NONE);
    for (const auto& contour : contours) {
      cv::moments(contour);
      cv::arcLength(contour, /*closed=*/true);
      cv::convexHull(contour, hull);
    }
  };
  CompareTimes(
      "81 measurements, gravel", [&] { Analyse(gravel, AllParticleMeasurements()); },
      "contours, moments, lengths, hulls", theirs);
}

COMPARISON(FillingSpeed) {
  // Both images have the same height and density. If the time goes with the number of pixels, the
  // wide one takes about 8 times as long; much more would show that the cost grows faster than the
  // image.
  const TestImage narrow = Speckles(kSide, 256, 45), wide = Speckles(8 * kSide, 256, 45), filled;
  CompareTimes(
      "filling holes, 8 times the width", [&] { FillHoles(filled, wide, true); },
      "the narrow image", [&] { FillHoles(filled, narrow, true); });
}
