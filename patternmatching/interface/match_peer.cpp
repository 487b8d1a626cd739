/*
 * Measures how often, how exactly and how fast learnt templates are found, with cv::matchTemplate
 * as the yardstick. MakeTrials supplies scenes with known poses, LearntTrials learns their
 * patterns, and PrintAccuracy compares the matches with the truth. The three comparisons cover
 * plain scenes, scenes with a shadow, and the time on cuts from photographs.
 */
#include <opencv2/imgproc.hpp>

#include "ovra.h"
#include "testing/pattern_trials.h"
#include "testing/patterns.h"
#include "testing/peer.h"

namespace {

constexpr std::pair<uint32_t, const char*> kMatchers[] = {{2, "grey values"}, {3, "gradients"}};

std::vector<Trial> LearntTrials(bool turned, double shadow) {
  std::vector<Trial> trials = MakeTrials(48, 96, turned, shadow);
  for (const Trial& trial : trials) LearnPattern(trial.pattern, {0, turned ? 360.f : 0});
  return trials;
}

void PrintAccuracy(const std::string& what, const std::vector<Trial>& trials, PatternQuery query) {
  double found = 0, pixels = 0, degrees = 0, scores = 0;
  for (const Trial& trial : trials) {
    for (const PatternMatchRecord4& match : FindPattern(trial.scene, trial.pattern, query)) {
      // cv::norm gives the length, not its square, so it is squared again for the rms.
      const double off = cv::norm(cv::Point2d(match.position.x, match.position.y) - trial.centre);
      // The remainder lies between -180 and 180, so 359.9 against 0.1 counts as -0.2 degrees and
      // not as 359.8.
      const double turn = std::remainder(match.rotation - trial.degrees, 360);
      // A match more than 2 pixels or 2 degrees off counts as not found. The errors below cover
      // the found parts alone and have to be read together with their share.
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
    // The vertex of the parabola through the best score and its two neighbours, as an offset from
    // the best. Scores of 0.8, 1.0 and 0.9 give -0.1 / -0.6, or 0.17 towards the higher neighbour.
    // The best must not lie on the rim of the scores, as both neighbours are read.
    const auto vertex = [&](cv::Point step) {
      const double before = scores(best - step), after = scores(best + step);
      return (before - after) / (2 * (before + after - 2 * scores(best)));
    };
    // Scores are indexed by the upper left corner, so half the size less one leads to the centre:
    // 47.5 for 96 pixels. std::norm is already the square.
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
    const std::vector<Trial> trials = LearntTrials(turned, /*shadow=*/0);
    for (const auto& [algorithm, matcher] : kMatchers) {
      const std::string what = matcher + std::string(turned ? ", turned" : ", shifted");
      PatternQuery query{.algorithm = algorithm, .minimumScore = 700, .ranges = RangesFor(turned)};
      PrintAccuracy(what, trials, query);
      // Empties the default options, option 103 among them.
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
      const std::vector<Trial> trials = LearntTrials(turned, percent / 100.0);
      const std::string what =
          (turned ? "turned, " : "shifted, ") + std::to_string(percent) + " % darker, ";
      PatternQuery query{.minimumScore = 700, .ranges = RangesFor(turned)};
      for (const auto& [algorithm, matcher] : kMatchers) {
        query.algorithm = algorithm;
        PrintAccuracy(what + matcher, trials, query);
      }
      // The loop has left the query on its last matcher, the gradients, and option 100 now makes
      // them start at level 2.
      query.options.push_back({100, 2});
      PrintAccuracy(what + "gradients from level 2", trials, query);
    }
  }
}

COMPARISON(PatternSpeed) {
  for (const char* name : {"building.jpg", "graf1.png", "astronaut.png"}) {
    const SpeedTrial trial = MakeSpeedTrial(name, 96);
    // A range that begins at 0 also brings the shift template, so one learning serves both
    // searches.
    LearnPattern(trial.pattern, {0, 360});
    for (const bool turned : {false, true}) {
      for (const auto& [algorithm, matcher] : kMatchers) {
        const PatternQuery query{.algorithm = algorithm, .ranges = RangesFor(turned)};
        CompareFigures(matcher + std::string(turned ? ", any angle, " : ", shifted, ") + name,
                       LeastMilliseconds([&] { FindPattern(trial.scene, trial.pattern, query); }),
                       "cv::matchTemplate", trial.unit, "ms");
      }
    }
  }
}
