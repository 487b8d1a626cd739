#include <opencv2/imgproc.hpp>

#include "ovra.h"
#include "testing/patterns.h"
#include "testing/peer.h"

namespace {

constexpr const char* kPhotographs[] = {
    "camera.png", "astronaut.png", "coffee.png", "chelsea.png", "building.jpg",
    "home.jpg",   "fruits.jpg",    "baboon.jpg", "messi5.jpg",  "graf1.png"};
constexpr int kCutsPerPhotograph = 10;
constexpr std::pair<uint32_t, const char*> kMatchers[] = {{2, "grey values"}, {3, "gradients"}};

TestImage ImageFrom(const cv::Mat& pixels) {
  TestImage image(OVRA_IMAGE_U8, pixels.cols, pixels.rows, 3);
  pixels.convertTo(AsMat(image), CV_8U);
  return image;
}

// It has contrast, and nothing else in the photograph looks like it, not even a few pixels away.
bool IsDistinct(const cv::Mat& photograph, const cv::Rect& cut) {
  cv::Scalar mean, deviation;
  cv::meanStdDev(photograph(cut), mean, deviation);
  if (deviation[0] < 25) return false;
  cv::Mat scores;
  cv::matchTemplate(photograph, photograph(cut), scores, cv::TM_CCOEFF_NORMED);
  cv::circle(scores, cut.tl(), 6, 0, cv::FILLED);
  double rival;
  cv::minMaxLoc(scores, nullptr, &rival);
  return rival < 0.8;
}

struct Trial {
  TestImage pattern, scene;
  cv::Point2d centre;
  double degrees;
};

// `shadow` is the share of the light that is missing beyond an edge through the pattern's centre.
Trial MakeTrial(const cv::Mat& photograph, const cv::Rect& cut, bool turned, double shadow,
                cv::RNG& random) {
  const cv::Point2d from(cut.x + (cut.width - 1) / 2.0, cut.y + (cut.height - 1) / 2.0);
  const cv::Point2d to(random.uniform(120.0, 280.0), random.uniform(120.0, 200.0));
  const double degrees = turned ? random.uniform(0.0, 360.0) : 0;
  cv::Mat motion = cv::getRotationMatrix2D(from, degrees, 1), scene, noise(320, 400, CV_32F);
  motion.at<double>(0, 2) += to.x - from.x, motion.at<double>(1, 2) += to.y - from.y;
  photograph.convertTo(scene, CV_32F, 0.8, 20);
  cv::warpAffine(scene.clone(), scene, motion, noise.size(), cv::INTER_LANCZOS4);
  const double slant = random.uniform(0.0, 2 * CV_PI);
  for (int y = 0; shadow > 0 && y < scene.rows; ++y) {
    for (int x = 0; x < scene.cols; ++x) {
      const double across = (x - to.x) * std::cos(slant) + (y - to.y) * std::sin(slant);
      scene.at<float>(y, x) *= float(1 - shadow * (0.5 - 0.5 * std::tanh(across / 2)));
    }
  }
  random.fill(noise, cv::RNG::NORMAL, 0, 3);
  return {ImageFrom(photograph(cut)), ImageFrom(scene + noise), to, degrees};
}

std::vector<Trial> MakeTrials(bool turned, double shadow) {
  cv::RNG random(7 + turned + 2 * (shadow > 0));
  std::vector<Trial> trials;
  for (const char* name : kPhotographs) {
    const TestImage image = Photograph(name);
    const cv::Mat photograph = AsMat(image);
    for (int tries = 0, cuts = 0; tries < 100 && cuts < kCutsPerPhotograph; ++tries) {
      const int width = random.uniform(48, 97), height = random.uniform(48, 97);
      const cv::Rect cut(random.uniform(8, photograph.cols - width - 8),
                         random.uniform(8, photograph.rows - height - 8), width, height);
      if (!IsDistinct(photograph, cut)) continue;
      ++cuts;
      trials.push_back(MakeTrial(photograph, cut, turned, shadow, random));
      LearnPattern(trials.back().pattern, {0, turned ? 360.f : 0});
    }
  }
  return trials;
}

void PrintAccuracy(const std::string& what, const std::vector<Trial>& trials, PatternQuery query) {
  double found = 0, pixels = 0, degrees = 0, scores = 0;
  for (const Trial& trial : trials) {
    for (const PatternMatchRecord4& match : FindPattern(trial.scene, trial.pattern, query)) {
      const double off = cv::norm(cv::Point2d(match.position.x, match.position.y) - trial.centre);
      const double turn = std::remainder(match.rotation - trial.degrees, 360);
      if (off > 2 || std::abs(turn) > 2) continue;
      ++found, pixels += off * off, degrees += turn * turn, scores += match.score;
    }
  }
  PrintFigure(what + ": found of " + std::to_string(trials.size()), 100 * found / trials.size(),
              "%");
  PrintFigure(what + ": error", std::sqrt(pixels / found), "pixels rms");
  if (!query.ranges.empty())
    PrintFigure(what + ": error", std::sqrt(degrees / found), "degrees rms");
  PrintFigure(what + ": score", scores / found, "mean");
}

double ErrorOfParabola(const std::vector<Trial>& trials) {
  double squares = 0;
  for (const Trial& trial : trials) {
    cv::Mat_<float> scores;
    cv::matchTemplate(AsMat(trial.scene), AsMat(trial.pattern), scores, cv::TM_CCOEFF_NORMED);
    cv::Point best;
    cv::minMaxLoc(scores, nullptr, nullptr, nullptr, &best);
    const auto vertex = [&](cv::Point step) {
      const double before = scores(best - step), after = scores(best + step);
      return (before - after) / (2 * (before + after - 2 * scores(best)));
    };
    squares += std::norm(
        std::complex(best.x + vertex({1, 0}) + (trial.pattern->width - 1) / 2.0 - trial.centre.x,
                     best.y + vertex({0, 1}) + (trial.pattern->height - 1) / 2.0 - trial.centre.y));
  }
  return std::sqrt(squares / trials.size());
}

std::vector<RotationAngleRange> RangesFor(bool turned) {
  return turned ? std::vector<RotationAngleRange>{{0, 360}} : std::vector<RotationAngleRange>{};
}

}  // namespace

COMPARISON(PatternAccuracy) {
  for (const bool turned : {false, true}) {
    const std::vector<Trial> trials = MakeTrials(turned, /*shadow=*/0);
    for (const auto& [algorithm, matcher] : kMatchers) {
      const std::string what = matcher + std::string(turned ? ", turned" : ", shifted");
      PatternQuery query{.algorithm = algorithm, .minimumScore = 700, .ranges = RangesFor(turned)};
      PrintAccuracy(what, trials, query);
      query.options = {};
      PrintAccuracy(what + ", without option 103", trials, query);
    }
    if (!turned)
      PrintFigure("cv::matchTemplate with a parabola", ErrorOfParabola(trials), "pixels rms");
  }
}

COMPARISON(PatternUnderShadow) {
  for (const bool turned : {false, true}) {
    for (const int percent : {30, 45, 60}) {
      const std::vector<Trial> trials = MakeTrials(turned, percent / 100.0);
      const std::string what =
          (turned ? "turned, " : "shifted, ") + std::to_string(percent) + " % darker, ";
      PatternQuery query{.minimumScore = 700, .ranges = RangesFor(turned)};
      for (const auto& [algorithm, matcher] : kMatchers) {
        query.algorithm = algorithm;
        PrintAccuracy(what + matcher, trials, query);
      }
      query.options.push_back({100, 2});
      PrintAccuracy(what + "gradients from level 2", trials, query);
    }
  }
}

COMPARISON(PatternSpeed) {
  for (const char* name : {"building.jpg", "graf1.png", "astronaut.png"}) {
    cv::Mat photograph, scores;
    cv::resize(AsMat(Photograph(name)), photograph, {1280, 960}, 0, 0, cv::INTER_CUBIC);
    cv::RNG random(1);
    cv::Rect cut;
    do cut = {random.uniform(100, 1000), random.uniform(100, 700), 96, 96};
    while (!IsDistinct(photograph, cut));
    cv::Mat noisy(photograph.size(), CV_32F);
    random.fill(noisy, cv::RNG::NORMAL, 0, 3);
    cv::add(noisy, photograph, noisy, {}, CV_32F);
    const TestImage scene = ImageFrom(noisy), pattern = ImageFrom(photograph(cut));
    LearnPattern(pattern, {0, 360});
    const double unit = LeastMilliseconds(
        [&] { cv::matchTemplate(AsMat(scene), AsMat(pattern), scores, cv::TM_CCOEFF_NORMED); });
    for (const bool turned : {false, true}) {
      for (const auto& [algorithm, matcher] : kMatchers) {
        const PatternQuery query{.algorithm = algorithm, .ranges = RangesFor(turned)};
        CompareFigures(matcher + std::string(turned ? ", any angle, " : ", shifted, ") + name,
                       LeastMilliseconds([&] { FindPattern(scene, pattern, query); }),
                       "cv::matchTemplate", unit, "ms");
      }
    }
  }
}
