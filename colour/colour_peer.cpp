#include <opencv2/imgproc.hpp>

#include "gw/colour.h"
#include "testing/peer.h"

namespace {

TestImage FiveMegapixels() { return RandomImage(OVRA_IMAGE_RGB32, 2448, 2048); }

}  // namespace

COMPARISON(ColorThreshold) {
  const TestImage image = FiveMegapixels(), selected;
  const ColorPlaneRange range{20, 200};
  const cv::Scalar low(20, 20, 20, 0), high(200, 200, 200, 255);
  cv::Mat converted, theirs;
  const auto threshold = [&](int32_t mode) {
    ovraColorThreshold(selected, image, 1, mode, &range, &range, &range);
  };
  CompareTimes(
      "threshold, RGB", [&] { threshold(0); }, "cv::inRange",
      [&] { cv::inRange(AsMat(image), low, high, theirs); });
  CompareTimes(
      "threshold, HSL", [&] { threshold(1); }, "cv::cvtColor, inRange",
      [&] {
        cv::cvtColor(AsMat(image), converted, cv::COLOR_BGR2HSV);
        cv::inRange(converted, low, high, theirs);
      });
}

COMPARISON(ColorPlanes) {
  const TestImage image = FiveMegapixels(), red, green, blue;
  cv::Mat theirs[4];
  CompareTimes(
      "planes, RGB", [&] { ovraExtractColorPlanes(image, 0, red, green, blue); }, "cv::split",
      [&] { cv::split(AsMat(image), theirs); });
}
