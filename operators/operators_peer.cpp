/*
 * Times four operations against their OpenCV counterparts on the same pixels. Inputs are prepared
 * outside the timed lambdas, and the outputs are declared there too, so repeated runs can reuse
 * their memory.
 */
#include <opencv2/imgproc.hpp>

#include "ovra.h"
#include "testing/peer.h"

namespace {

constexpr int kSide = 2048;

COMPARISON(Add) {
  const TestImage a = RandomImage<PixelU8>(kSide, kSide), b = RandomImage<PixelU8>(kSide, kSide, 2);
  const TestImage sum;
  cv::Mat theirs;
  CompareTimes(
      "add, U8", [&] { ovraAdd(sum, a, b); }, "cv::add",
      [&] { cv::add(AsMat(a), AsMat(b), theirs); });
}

COMPARISON(Histogram) {
  const TestImage image = RandomImage<PixelU8>(kSide, kSide);
  const std::vector<cv::Mat> images{AsMat(image)};
  cv::Mat theirs;
  CompareTimes(
      "histogram, U8", [&] { ovraDispose(ovraHistogram(image, 256, 0, 255, nullptr)); },
      "cv::calcHist",
      [&] {
        // OpenCV's upper bound is exclusive: {0, 256} covers the same levels as 0 to 255 above.
        cv::calcHist(images, {0}, {}, theirs, {256}, {0, 256});
      });
}

COMPARISON(Rotate) {
  constexpr uint32_t kBilinear = 1;
  const TestImage image = RandomImage<PixelU8>(kSide, kSide), turned;
  const cv::Mat turn = cv::getRotationMatrix2D({kSide / 2, kSide / 2}, 30, 1);
  cv::Mat theirs;
  CompareTimes(
      "rotate, bilinear, U8", [&] { ovraRotate(turned, image, 30, {}, kBilinear); },
      "cv::warpAffine",
      [&] {
        cv::warpAffine(AsMat(image), theirs, turn, {kSide, kSide});
      });
}

COMPARISON(Label) {
  const TestImage binary = Photograph("gravel.png"), labels(OVRA_IMAGE_I16, 0, 0, 3);
  cv::Mat theirs;
  // Thresholds in place before the timing, so both sides label the same binary image.
  ovraThreshold(binary, binary, 128, 255, 1, 1);
  CompareTimes(
      "label gravel.png", [&] { ovraLabel(labels, binary, 1, nullptr); }, "cv::connectedComponents",
      [&] { cv::connectedComponents(AsMat(binary), theirs, 8, CV_16U); });
}

}  // namespace
