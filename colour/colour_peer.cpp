/*
 * Sets the running times of the colour functions beside OpenCV calls that do comparable work on
 * the same random image. Each comparison hands a pair of callables to CompareTimes; the results
 * are not checked against each other, and the colour models of the two sides can differ.
 */
#include <opencv2/imgproc.hpp>

#include "frame/calls/results.h"
#include "gw/colour.h"
#include "testing/peer.h"

namespace {

// 2448 x 2048 = 5,013,504 pixels, about 20 MB at 4 bytes each.
TestImage FiveMegapixels() { return RandomImage(OVRA_IMAGE_RGB32, 2448, 2048); }

}  // namespace

COMPARISON(ColourThreshold) {
  const TestImage image = FiveMegapixels(), selected;
  const ColorPlaneRange range{20, 200};
  // inRange includes both limits. The fourth channel accepts 0 to 255, so alpha rejects no pixel.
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
        // The conversion drops alpha, so inRange then compares three channels.
        cv::cvtColor(AsMat(image), converted, cv::COLOR_BGR2HSV);
        cv::inRange(converted, low, high, theirs);
      });
}

COMPARISON(ColourPlanes) {
  const TestImage image = FiveMegapixels(), red, green, blue;
  cv::Mat theirs[4];
  // Must come before the second comparison, which takes the planes and `theirs` filled here as its
  // input.
  CompareTimes(
      "planes, RGB", [&] { ovraExtractColorPlanes(image, 0, red, green, blue); }, "cv::split",
      [&] { cv::split(AsMat(image), theirs); });
  cv::Mat planes, colours;
  cv::merge(theirs, 3, planes);
  const TestImage merged(OVRA_IMAGE_RGB32);
  // The 4 asks OpenCV for a fourth channel, so that both sides write 32-bit pixels. The FULL
  // variant spreads the hue over the whole byte.
  CompareTimes(
      "from hexcone planes", [&] { ovraReplaceColorPlanes(merged, image, 2, red, green, blue); },
      "cv::cvtColor", [&] { cv::cvtColor(planes, colours, cv::COLOR_HSV2BGR_FULL, 4); });
}

COMPARISON(ColourHistograms) {
  const TestImage image = FiveMegapixels();
  const cv::Mat pixels = AsMat(image);
  const int bins = 256;
  // The upper limit is exclusive, so 256 bins over 0 to 256 give each byte value its own.
  const float levels[] = {0, 256}, *range = levels;
  cv::Mat theirs;
  CompareTimes(
      "histograms, RGB",
      [&] {
        CallerResult<ColorHistogramResult_struct>(ovraColorHistogram(image, bins, 0, nullptr));
      },
      "cv::calcHist, three times",
      [&] {
        for (const int channel : {0, 1, 2})
          cv::calcHist(&pixels, 1, &channel, cv::noArray(), theirs, 1, &bins, &range);
      });
}

COMPARISON(ColorSpectrum) {
  const TestImage image = FiveMegapixels();
  // 14 hues by 2 saturations make 28 bins. The hue range ends at 180 because OpenCV halves the
  // degrees to fit 8 bits.
  const int channels[] = {0, 1}, bins[] = {14, 2};
  const float hues[] = {0, 180}, saturations[] = {0, 256}, *ranges[] = {hues, saturations};
  cv::Mat converted, theirs;
  CompareTimes(
      "spectrum", [&] { CallerResult<ColorSpectrumInfo>(ovraLearnColor(image, nullptr, 1, 80)); },
      "cv::cvtColor, calcHist",
      [&] {
        cv::cvtColor(AsMat(image), converted, cv::COLOR_BGR2HSV);
        cv::calcHist(&converted, 1, channels, cv::noArray(), theirs, 2, bins, ranges);
      });
}
