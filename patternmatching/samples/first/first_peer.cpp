/*
 * Measures the grey and the colour matcher of the first generation. One comparison prints the
 * median errors for shifted and turned parts, the other sets the least time of a step beside that
 * of cv::matchTemplate. In both, learning comes first, since the finders read the template out of
 * the pattern image.
 */
#include "ovra.h"
#include "patternmatching/candidates/match_report.h"
#include "testing/pattern_trials.h"

namespace {

constexpr const char* kSpeedPhotographs[] = {"building.jpg", "graf1.png", "astronaut.png"};

// With the position of the template's centre.
std::vector<PatternMatchRecord> Taken(PatternMatchRecord* found, int32_t count,
                                      const TestImage& pattern) {
  // Copied first, because ovraDispose frees the array that `found` points to.
  std::vector<PatternMatchRecord> matches(found, found + count);
  ovraDispose(found);
  // An odd size needs no shift; an even one moves back half a pixel, as the match names the middle
  // pixel: of 56 columns that is 28, and the centre is 27.5.
  const PointFloat toCentre{float(pattern->width % 2 - 1) / 2, float(pattern->height % 2 - 1) / 2};
  for (PatternMatchRecord& match : matches) PatternMatching::ApplyMatchOffset(match, toCentre, 0);
  return matches;
}

std::vector<PatternMatchRecord> FindGrey(const auto& trial, bool turned) {
  const MatchPatternOptions_struct options{1u + turned, 10, 1, nullptr, 0, 1, 0, 700};
  int32_t count;
  PatternMatchRecord* found =
      ovraMatchPattern(trial.scene, trial.pattern, &options, nullptr, &count);
  return Taken(found, count, trial.pattern);
}

// Takes no motion: one learning serves both shifted and turned searches.
void LearnColours(const auto& trial) {
  const ColorPatternLearnOptions_struct options{0, 0, 80, 0, nullptr, 0};
  ovraLearnColorPattern(trial.pattern, &options);
}

std::vector<PatternMatchRecord> FindColours(const auto& trial, bool turned) {
  const ColorPatternMatchOptions_struct options{1u + turned, 0, 0, 1, nullptr, 0,
                                                500,         0, 1, 1, 700};
  int32_t count;
  PatternMatchRecord* found =
      ovraMatchColorPattern(trial.scene, trial.pattern, &options, nullptr, &count);
  return Taken(found, count, trial.pattern);
}

std::string Motion(bool turned) { return turned ? ", turned" : ", shifted"; }

}  // namespace

COMPARISON(FirstGenerationAccuracy) {
  for (const bool turned : {false, true}) {
    const auto grey = [&](const Trial& trial) {
      // The learn mode has to follow the motion, 1 for shifted and 2 for turned, because a
      // template learnt for one refuses the other.
      ovraLearnPattern(trial.pattern, 1 + turned);
      return FindGrey(trial, turned);
    };
    PrintMedianErrors("grey" + Motion(turned), MakeTrials(61, 91, turned), grey);
    const auto colour = [&](const Trial& trial) {
      LearnColours(trial);
      return FindColours(trial, turned);
    };
    PrintMedianErrors("colour" + Motion(turned),
                      MakeTrials(61, 91, turned, /*shadow=*/0, OVRA_IMAGE_RGB32), colour);
  }
}

COMPARISON(FirstGenerationSpeed) {
  for (const char* name : kSpeedPhotographs) {
    const SpeedTrial grey = MakeSpeedTrial(name, 97),
                     colour = MakeSpeedTrial(name, 97, OVRA_IMAGE_RGB32);
    const auto compare = [&](const std::string& work, double theirs, FunctionRef<void()> call) {
      CompareFigures(work + ", " + name, LeastMilliseconds(call), "cv::matchTemplate", theirs,
                     "ms");
    };
    // Mode 0 learns for shifts and turns at once, which the loop below needs, since it searches
    // the same pattern in both ways.
    compare("learning both parts", grey.unit, [&] { ovraLearnPattern(grey.pattern, 0); });
    LearnColours(colour);
    for (const bool turned : {false, true}) {
      compare("grey" + Motion(turned), grey.unit, [&] { FindGrey(grey, turned); });
      compare("colour" + Motion(turned), colour.unit, [&] { FindColours(colour, turned); });
    }
  }
}
