// The accuracy of the simple gauges, the clamp and the instrument readers over many scenes.
#include <opencv2/imgproc.hpp>

#include "ovra.h"
#include "testing/instruments.h"
#include "testing/peer.h"

namespace {

// trial(uniform, seed) draws its scene with uniform(low, high) and returns the error.
void PrintErrors(const std::string& what, const std::string& unit, uint32_t count, auto trial) {
  // The fixed seed repeats the same draws on every run, so that figures can be compared.
  std::mt19937 random(7);
  const auto uniform = [&](double low, double high) {
    return std::uniform_real_distribution(low, high)(random);
  };
  double worst = 0, squares = 0;
  for (uint32_t seed = 0; seed < count; ++seed) {
    const double error = trial(uniform, seed);
    // An INFINITY from a failed trial makes both figures infinite, so even a single failure shows.
    worst = std::max(worst, std::abs(error)), squares += error * error;
  }
  PrintFigure(what + ", rms", std::sqrt(squares / count), unit);
  PrintFigure(what + ", worst of " + std::to_string(count), worst, unit);
}

double ClampError(const TestImage& image, double degrees, double truth) {
  // The corners average to 120, 120, the middle of the 240 by 240 scenes.
  const AutoROI roi =
      RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {40, 60, 200, 180, AngleWord(degrees)}}});
  const auto report = Owned(ovraClampMax3(image, roi, nullptr, nullptr, nullptr, nullptr, nullptr));
  return report ? report->measurement.distance - truth : INFINITY;
}

}  // namespace

COMPARISON(LineGauge) {
  for (const int step : {90, 1}) {
    const std::string what = step == 90 ? "line gauge, along an axis" : "line gauge, oblique";
    PrintErrors(what, "pixel", 200, [&](auto uniform, uint32_t seed) {
      const PointDouble centre{uniform(59, 61), uniform(59, 61)};
      // A draw of 7.4 is cut to 7: with step 90 that makes 630 degrees, along an axis, and with
      // step 1 it makes 7 degrees.
      const PointDouble across = ScreenDirection(step * int(uniform(0, 360)));
      const double width = uniform(20, 60);
      const EdgeOptions_v1 options{40, 4, 2, OVRA_LOCATE_DERIVATIVE_PEAK, 1};
      const auto end = [&](double side) {
        // 55 pixels each way stays inside the 120 pixel scene and passes both edges of the bar,
        // which lie at most about 32 from the middle.
        return NearestPixel(PointDouble{60, 60} + 55 * side * across);
      };
      // Stays infinite if the call writes no length.
      float length = INFINITY;
      ovraLineGaugeTool(EdgeScene(120, 120, BarDepth(centre, across, width), seed), end(-1), end(1),
                        OVRA_GAUGE_EDGE_TO_EDGE, &options, nullptr, &length);
      return length - width;
    });
  }
}

COMPARISON(Clamp) {
  PrintErrors("clamp, bar", "pixel", 1000, [](auto uniform, uint32_t seed) {
    const PointDouble centre{uniform(115, 125), uniform(115, 125)};
    const double width = uniform(20, 100), degrees = uniform(0, 360);
    // The bar is up to 4 degrees askew to the region, while the truth remains the width across the
    // bar itself.
    const auto bar = BarDepth(centre, ScreenDirection(degrees + uniform(-4, 4)), width);
    return ClampError(EdgeScene(240, 240, bar, seed), degrees, width);
  });
  PrintErrors("clamp, disc", "pixel", 1000, [](auto uniform, uint32_t seed) {
    const PointDouble centre{uniform(115, 125), uniform(115, 125)};
    const double radius = uniform(15, 50);
    // A disc is 2 * radius wide from any side, so the region's angle is drawn freely.
    return ClampError(EdgeScene(240, 240, DiscDepth(centre, radius), seed), uniform(0, 360),
                      2 * radius);
  });
}

COMPARISON(Dial) {
  PrintErrors("dial of 270 degrees", "%", 100, [](auto uniform, uint32_t seed) {
    const PointDouble base{uniform(115, 125), uniform(115, 125)};
    const auto at = [&](double degrees) { return ToFloat(base + 100 * ScreenDirection(degrees)); };
    const auto arc = Owned(ovraGetMeterArc(OVRA_DARK_NEEDLE, OVRA_METER_FROM_POINTS, nullptr,
                                           ToFloat(base), at(225), at(-45)));
    const double percent = uniform(0, 100);
    double reading = INFINITY;
    PointFloat tip;
    // 0 percent is drawn at 225 degrees and 100 percent at 225 - 270 = -45, the two ends given for
    // the arc; 50 percent is at 90.
    ovraReadMeter(DialImage(240, base, 105, 225 - 2.7 * percent, seed), arc.get(), &reading, &tip);
    return reading - percent;
  });
}

COMPARISON(Displays) {
  std::mt19937 random(7);
  int right = 0;
  for (uint32_t seed = 0; seed < 100; ++seed) {
    const LCDOptions options{seed % 2, 8, true, true};
    std::string shown(1, random() % 2 ? '-' : ' ');
    // The decimal point follows digit number `point`, and 4 leaves it out: with 1 the digits 1234
    // become 12.34.
    for (size_t i = 0, point = random() % 5; i < 4; ++i) {
      shown += char('0' + random() % 10);
      if (i == point) shown += '.';
    }
    const AutoROI roi;
    ThrowIfError(AddRectContour(roi, kDisplayDigits));
    // Calibration needs three segments down each digit, which an 8 lights and a 1 would not. It
    // replaces the rectangle in roi with one for each digit.
    ovraFindLCDSegments(roi, DisplayImage(" 8888", options.mode, 100 + seed), &options);
    const auto report = Owned(ovraReadLCD(DisplayImage(shown, options.mode, seed), roi, &options));
    right += report && report->text == shown;
  }
  PrintFigure("displays read right", right, "of 100");
}

COMPARISON(DetectRotation) {
  for (const char* name : {"baboon.jpg", "building.jpg", "fruits.jpg", "board.jpg"}) {
    const TestImage photograph = Photograph(name), turned = photograph;
    const PointFloat centre{float(photograph->width / 2), float(photograph->height / 2)};
    PrintErrors(std::string("rotation of ") + name, "degrees", 50, [&](auto uniform, uint32_t) {
      const double degrees = uniform(0, 360);
      // The matrix shares the memory of `turned` and already has the right size and type, so the
      // warp writes into that image.
      const cv::Mat pixels = AsMat(turned);
      cv::warpAffine(AsMat(photograph), pixels,
                     cv::getRotationMatrix2D({centre.x, centre.y}, degrees, 1), pixels.size());
      double found;
      // remainder folds the difference into -180 to 180: 359.5 found for 0.5 counts as -1, not
      // 359. Precision 1 gives 361 steps of 0.997 degrees, so errors near half a degree come from
      // the step alone.
      return ovraDetectRotation(photograph, turned, centre, centre, 150, 1, &found)
                 ? std::remainder(found - degrees, 360)
                 : INFINITY;
    });
  }
}
