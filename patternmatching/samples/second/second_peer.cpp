/*
 * Measures the accuracy and speed of matching by samples: the median errors of found and of
 * refined poses against known ones, and times beside those of OpenCV's matchTemplate. A pattern
 * has to be learnt for a level before it is searched, so LearnFor comes before FindPattern.
 */
#include "frame/calls/results.h"
#include "testing/pattern_trials.h"
#include "testing/patterns.h"

namespace {

constexpr RotationAngleRange kCircle{0, 360};

// Level 0 is the shifted search.
void LearnFor(const TestImage& pattern, int level) {
  const RotationAngleRange range = level > 0 ? kCircle : RotationAngleRange{};
  // Levels 0 and 1 ask for level 2 as well, so the learning goes beyond what their query uses.
  const AdvancedSetupDataOption_struct highest{0, double(std::max(level, 2))};
  LearnPattern4Results results;
  if (!ovraLearnPattern4(pattern, nullptr, OVRA_LEARN_SAMPLES, &range, &highest, 1, &results))
    throw Status(ovraGetLastError());
}

PatternQuery QueryFor(int level) {
  PatternQuery query{.algorithm = 1, .minimumScore = 700, .options = {{1, 1}, {2, double(level)}}};
  if (level > 0) query.ranges = {kCircle};
  return query;
}

std::string NameOf(int level) { return level > 0 ? "level " + std::to_string(level) : "shifted"; }

}  // namespace

COMPARISON(SecondGenerationAccuracy) {
  for (int level = 0; level <= 3; ++level) {
    PrintMedianErrors(NameOf(level), MakeTrials(61, 91, level > 0), [&](const Trial& trial) {
      LearnFor(trial.pattern, level);
      return FindPattern(trial.scene, trial.pattern, QueryFor(level));
    });
  }
}

COMPARISON(SecondGenerationRefinement) {
  PrintMedianErrors(
      "from 1.5 pixels and 2 degrees off", MakeTrials(61, 91, /*turned=*/true),
      [](const Trial& trial) {
        LearnFor(trial.pattern, 2);
        // The offsets of 1.2 and 0.9 pixels make a distance of sqrt(1.44 + 0.81) = 1.5.
        const PointFloat position{float(trial.centre.x + 1.2), float(trial.centre.y - 0.9)};
        const PatternMatchRecord rough{position, float(trial.degrees + 2), 1, 0, {}};
        const MatchPatternOptions_struct options{OVRA_MATCH_TURNED, 10, 1, nullptr, 0, 1, 0, 0};
        int32_t count;
        const CallerResult<PatternMatchRecord> refined(
            ovraRefineMatches(trial.scene, trial.pattern, &rough, 1, &options, nullptr, &count));
        // Copied into a vector, because the records belong to `refined`, which ends with this
        // function.
        return std::vector(refined.get(), refined.get() + count);
      });
}

COMPARISON(SecondGenerationSpeed) {
  for (const char* name : {"building.jpg", "graf1.png", "astronaut.png", "baboon.jpg"}) {
    const SpeedTrial trial = MakeSpeedTrial(name, 97);
    const auto compare = [&](const std::string& what, const auto& work) {
      CompareFigures(what + ", " + name, LeastMilliseconds(work), "cv::matchTemplate", trial.unit,
                     "ms");
    };
    // These runs also prepare the pattern: the last one learns it up to level 3, and the searches
    // below use it without learning again.
    for (const int level : {2, 3})
      compare("learning " + NameOf(level), [&] { LearnFor(trial.pattern, level); });
    for (int level = 0; level <= 3; ++level)
      compare(NameOf(level), [&] { FindPattern(trial.scene, trial.pattern, QueryFor(level)); });
  }
}
