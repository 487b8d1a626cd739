/*
 * Times ovraFFT against OpenCV's cv::dft on the same random 2048 x 2048 float image, both giving
 * complex output.
 */
#include "ovra/frequency.h"
#include "testing/peer.h"

COMPARISON(Transform) {
  const TestImage image = RandomImage<PixelFloat32>(2048, 2048), spectrum(OVRA_IMAGE_COMPLEX);
  cv::Mat theirs;
  CompareTimes(
      "Fourier transform, float", [&] { ovraFFT(spectrum, image); }, "cv::dft",
      [&] { cv::dft(AsMat(image), theirs, cv::DFT_COMPLEX_OUTPUT); });
}
