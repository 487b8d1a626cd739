/*
 * Times learning a template over a full circle and building an image pyramid, each beside an
 * OpenCV call. The time to learn is set against one unrotated cv::matchTemplate with the same 96
 * by 96 pattern on a 1280 by 960 scene.
 */
#include <opencv2/imgproc.hpp>

#include "ovra.h"
#include "patternmatching/levels/pyramid.h"
#include "testing/peer.h"

// The unit is one search of the peer, without rotation.
COMPARISON(PatternLearning) {
  const TestImage scene(OVRA_IMAGE_U8, 1280, 960), pattern(OVRA_IMAGE_U8, 96, 96);
  cv::resize(AsMat(Photograph("building.jpg")), AsMat(scene), {1280, 960});
  AsMat(Photograph("graf1.png"))({300, 250, 96, 96}).copyTo(AsMat(pattern));
  cv::Mat scores;
  const RotationAngleRange circle{0, 360};
  LearnPattern4Results results;
  for (const uint32_t kind : {OVRA_LEARN_GREY_VALUES, OVRA_LEARN_GRADIENTS}) {
    CompareTimes(
        kind == OVRA_LEARN_GRADIENTS ? "learn 360 degrees, gradients"
                                     : "learn 360 degrees, grey values",
        [&] { ovraLearnPattern6(pattern, nullptr, nullptr, kind, &circle, nullptr, 0, &results); },
        "cv::matchTemplate",
        [&] { cv::matchTemplate(AsMat(scene), AsMat(pattern), scores, cv::TM_CCOEFF_NORMED); });
  }
}

COMPARISON(Pyramid) {
  for (const uint32_t type : {OVRA_IMAGE_U8, OVRA_IMAGE_U16}) {
    const TestImage image = RandomImage(type, 1280, 960);
    std::vector<cv::Mat> levels;
    // cv::buildPyramid puts the image itself at index 0 and 4 reduced ones after it. The vector
    // outlives the runs, so its buffers can be used again.
    CompareTimes(
        type == OVRA_IMAGE_U8 ? "pyramid, U8" : "pyramid, U16",
        [&] { PatternMatching::ImagePyramid(image, nullptr, 4); }, "cv::buildPyramid",
        [&] { cv::buildPyramid(AsMat(image), levels, 4); });
  }
}
