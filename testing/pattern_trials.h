// Cuts of photographs, and scenes in which they have moved, for the comparisons of matchers.
#pragma once

#include <opencv2/imgproc.hpp>

#include "testing/peer.h"

inline constexpr const char* kPhotographs[] = {
    "camera.png", "astronaut.png", "coffee.png", "chelsea.png", "building.jpg",
    "home.jpg",   "fruits.jpg",    "baboon.jpg", "messi5.jpg",  "graf1.png"};
inline constexpr int kCutsPerPhotograph = 10;

// U8, or RGB32 for four channels.
inline TestImage ImageFrom(const cv::Mat& pixels) {
  TestImage image(pixels.channels() == 4 ? OVRA_IMAGE_RGB32 : OVRA_IMAGE_U8, pixels.cols,
                  pixels.rows, 3);
  // AsMat wraps the image's own memory. As size and type already agree, convertTo writes there
  // instead of allocating, and it rounds and saturates floating-point pixels.
  pixels.convertTo(AsMat(image), CV_8U);
  return image;
}

// It has contrast, and nothing else in the photograph looks like it, not even a few pixels away.
inline bool IsDistinct(const cv::Mat& photograph, const cv::Rect& cut) {
  // For a grey photograph this shares its pixels. For four channels, cvtColor gives `grey` a
  // matrix of its own.
  cv::Mat grey = photograph, scores;
  if (grey.channels() == 4) cv::cvtColor(photograph, grey, cv::COLOR_BGRA2GRAY);
  cv::Scalar mean, deviation;
  cv::meanStdDev(grey(cut), mean, deviation);
  if (deviation[0] < 25) return false;
  cv::matchTemplate(grey, grey(cut), scores, cv::TM_CCOEFF_NORMED);
  // Scores are indexed by the top left corner of each placement, so the cut itself scores 1 at
  // cut.tl(). Blanking a radius of 6 pixels removes that peak, and the highest score left belongs
  // to a rival.
  cv::circle(scores, cut.tl(), 6, 0, cv::FILLED);
  double rival;
  cv::minMaxLoc(scores, nullptr, &rival);
  return rival < 0.8;
}

// Of 3 levels for grey values, and half that for colours.
inline TestImage WithNoise(const cv::Mat& pixels, cv::RNG& random) {
  // The sum is formed in floating point, so that negative noise survives until ImageFrom rounds
  // and saturates it once.
  cv::Mat noisy(pixels.size(), CV_32FC(pixels.channels()));
  random.fill(noisy, cv::RNG::NORMAL, cv::Scalar(),
              cv::Scalar::all(pixels.channels() == 1 ? 3 : 1.5));
  // The operands differ in depth when the pixels are U8, so cv::add must be told the depth of the
  // result.
  cv::add(noisy, pixels, noisy, {}, CV_32F);
  return ImageFrom(noisy);
}

// The pattern's centre is given in pixels of the scene, where whole numbers are the middles of
// pixels. The rotation is in degrees.
struct Trial {
  TestImage pattern, scene;
  cv::Point2d centre;
  double degrees;
};

// `shadow` is the share of the light that is missing beyond an edge through the pattern's centre.
inline Trial MakeTrial(const cv::Mat& photograph, const cv::Rect& cut, bool turned, double shadow,
                       cv::RNG& random) {
  // Halving the width less 1 gives the middle between the first and last pixels: a cut 40 wide
  // from x = 100 has its centre at 119.5.
  const cv::Point2d from(cut.x + (cut.width - 1) / 2.0, cut.y + (cut.height - 1) / 2.0);
  // In the scene of 400 x 320 this leaves at least 119 pixels between the centre and each edge,
  // which is room for a turned cut whose half diagonal is shorter.
  const cv::Point2d to(random.uniform(120.0, 280.0), random.uniform(120.0, 200.0));
  const double degrees = turned ? random.uniform(0.0, 360.0) : 0;
  cv::Mat motion = cv::getRotationMatrix2D(from, degrees, 1), scene;
  const bool grey = photograph.channels() == 1;
  // The rotation leaves `from` in place, so adding the difference to the translation brings that
  // point exactly to `to`.
  motion.at<double>(0, 2) += to.x - from.x, motion.at<double>(1, 2) += to.y - from.y;
  // Greys from 0 to 255 become 20 to 224, so the scene differs from the pattern in contrast and
  // brightness, with room for noise at both ends.
  photograph.convertTo(scene, CV_32F, grey ? 0.8 : 1, grey ? 20 : 0);
  // The source is cloned because warpAffine cannot work in place.
  cv::warpAffine(scene.clone(), scene, motion, {400, 320}, cv::INTER_LANCZOS4);
  const double slant = random.uniform(0.0, 2 * CV_PI);
  for (int y = 0; shadow > 0 && y < scene.rows; ++y) {
    for (int x = 0; x < scene.cols; ++x) {
      const double across = (x - to.x) * std::cos(slant) + (y - to.y) * std::sin(slant);
      // The factor rises smoothly over a few pixels across the edge. With a shadow of 0.6 it is
      // 0.4 far on the dark side, 0.7 on the edge and 1 far on the other side.
      scene.at<float>(y, x) *= float(1 - shadow * (0.5 - 0.5 * std::tanh(across / 2)));
    }
  }
  // The pattern comes from the untouched photograph; only the scene carries the changes of light
  // and the noise.
  return {ImageFrom(photograph(cut)), WithNoise(scene, random), to, degrees};
}

inline std::vector<Trial> MakeTrials(int leastSide, int greatestSide, bool turned,
                                     double shadow = 0, uint32_t type = OVRA_IMAGE_U8) {
  // The seed depends only on the two modes, from 7 to 10, so a repeated call with the same
  // arguments gives every matcher the same trials.
  cv::RNG random(7 + turned + 2 * (shadow > 0));
  std::vector<Trial> trials;
  for (const char* name : kPhotographs) {
    const TestImage image = Photograph(name, type);
    const cv::Mat photograph = AsMat(image);
    // The limit on tries ends the search in a photograph with few distinct cuts, which then gives
    // fewer than kCutsPerPhotograph trials.
    for (int tries = 0, cuts = 0; tries < 100 && cuts < kCutsPerPhotograph; ++tries) {
      // cv::RNG::uniform excludes its upper bound for integers, hence the 1 added to reach
      // greatestSide.
      const int width = random.uniform(leastSide, greatestSide + 1),
                height = random.uniform(leastSide, greatestSide + 1);
      const cv::Rect cut(random.uniform(8, photograph.cols - width - 8),
                         random.uniform(8, photograph.rows - height - 8), width, height);
      if (!IsDistinct(photograph, cut)) continue;
      ++cuts;
      trials.push_back(MakeTrial(photograph, cut, turned, shadow, random));
    }
  }
  return trials;
}

struct SpeedTrial {
  TestImage pattern, scene;
  double unit;  // the milliseconds of cv::matchTemplate
};

// A square cut of the photograph at 1280 x 960.
inline SpeedTrial MakeSpeedTrial(const char* name, int side, uint32_t type = OVRA_IMAGE_U8) {
  cv::Mat photograph, scores;
  cv::resize(AsMat(Photograph(name, type)), photograph, {1280, 960}, 0, 0, cv::INTER_CUBIC);
  cv::RNG random(1);
  cv::Rect cut;
  // Corners reach x = 999 and y = 699, so a side of up to 261 keeps the cut inside the picture.
  do cut = {random.uniform(100, 1000), random.uniform(100, 700), side, side};
  while (!IsDistinct(photograph, cut));
  TestImage scene = WithNoise(photograph, random), pattern = ImageFrom(photograph(cut));
  cv::Mat theirScene = AsMat(scene), theirPattern = AsMat(pattern);
  for (cv::Mat* pixels : {&theirScene, &theirPattern}) {
    // The fourth channel is dropped from their copies before the clock starts. The new matrices
    // have another type and so their own memory, which leaves `scene` and `pattern` as they were.
    if (pixels->channels() == 4) cv::cvtColor(pixels->clone(), *pixels, cv::COLOR_BGRA2BGR);
  }
  const double unit = LeastMilliseconds(
      [&] { cv::matchTemplate(theirScene, theirPattern, scores, cv::TM_CCOEFF_NORMED); });
  return {std::move(pattern), std::move(scene), unit};
}

// find(trial) returns match records; those within 2 pixels and degrees count.
void PrintMedianErrors(const std::string& what, const std::vector<Trial>& trials,
                       const auto& find) {
  std::vector<double> pixels, degrees;
  for (const Trial& trial : trials) {
    for (const auto& match : find(trial)) {
      const double off = cv::norm(cv::Point2d(match.position.x, match.position.y) - trial.centre);
      // The remainder takes the short way round: 359 against 1 degree counts as 2, not 358.
      const double turn = std::abs(std::remainder(match.rotation - trial.degrees, 360));
      if (off <= 2 && turn <= 2) pixels.push_back(off), degrees.push_back(turn);
    }
  }
  PrintFigure(what + ": found of " + std::to_string(trials.size()),
              100.0 * double(pixels.size()) / double(trials.size()), "%");
  if (pixels.empty()) return;
  // Each list is sorted by itself, so the two medians may come from different matches.
  std::ranges::sort(pixels), std::ranges::sort(degrees);
  PrintFigure(what + ": median error", pixels[pixels.size() / 2], "pixels");
  if (degrees.back() > 0)
    PrintFigure(what + ": median error", degrees[degrees.size() / 2], "degrees");
}
