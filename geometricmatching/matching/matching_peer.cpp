/*
 * Prints figures on how well and how fast the feature search does, without passing or failing.
 * PrintShareFound serves the first comparison: it draws one part per scene, lets the caller change
 * the pose, and counts matches that lie there. The others count false matches among foreign parts,
 * blades found from one of their own, and mixed parts placed by a set of templates, which is also
 * timed against OpenCV's Ballard detector. Seeds follow the loop counters, so that runs can be
 * compared.
 */
#include <opencv2/imgproc.hpp>

#include "testing/blades.h"
#include "testing/part_scenes.h"
#include "testing/peer.h"

namespace {

constexpr int kTrials = 100;
constexpr std::pair<PartKind, const char*> kParts[] = {
    {PartKind::kPlate, "plate"}, {PartKind::kAngle, "angle"}, {PartKind::kBracket, "bracket"}};

// vary(pose, share) changes a random pose.
void PrintShareFound(const std::string& what, const FeatureSearch& search,
                     FunctionRef<void(BracketPose&, double)> vary) {
  for (const auto& [kind, name] : kParts) {
    const TestImage learnt = LearntPart(kind);
    int right = 0;
    for (int i = 0; i < kTrials; ++i) {
      auto parts = PartGrid({kind}, 1, 1, 1000 + i);
      // Multiples of the golden ratio's fraction spread the shares evenly over 0 to 1 however many
      // trials there are: 0.618, 0.236, 0.854 and so on.
      vary(parts[0].pose, std::fmod((i + 1) * 0.618034, 1.0));
      for (const auto& match : search(PartScene(300, 300, parts, i), learnt))
        right += LiesAt(match.pixel, parts[0].pose);
    }
    PrintFigure(what + ", " + name, 100.0 * right / kTrials, "% right");
  }
}

}  // namespace

COMPARISON(FeaturePoses) {
  FeatureSearch limited, scaled, hidden;
  const AngleRange_struct range{-10, 40};
  // The options hold a pointer to the local range, which has to outlive the searches.
  limited.options.angleRanges = &range, limited.options.angleRangeCount = 1;
  scaled.options.mode |= OVRA_GEOMETRIC_SCALE, hidden.options.mode |= OVRA_GEOMETRIC_OCCLUSION;
  PrintShareFound("any angle", {}, [](BracketPose&, double) {});
  // A share of 0.618 gives 20.9 degrees here, and a scale of 1.047 in the next comparison.
  PrintShareFound("-10 to 40 degrees", limited,
                  [](BracketPose& pose, double share) { pose.angle = -10 + 50 * share; });
  PrintShareFound("80 to 120 %", scaled,
                  [](BracketPose& pose, double share) { pose.scale = 0.8 + 0.4 * share; });
  PrintShareFound("one end hidden", hidden,
                  [](BracketPose& pose, double) { pose.hiddenFrom = 62; });
}

COMPARISON(FeatureStrangers) {
  FeatureSearch search;
  search.options.mode |= OVRA_GEOMETRIC_SCALE, search.options.matchCount = 12;
  for (const auto& [kind, name] : kParts) {
    std::vector others{PartKind::kPlate, PartKind::kAngle, PartKind::kRing, PartKind::kWedge,
                       PartKind::kCross};
    // The learnt part must not be in the scenes, so that each match counted is a false one. The
    // bracket is not in the list to begin with. Five scenes of 4 by 3 make the 60 parts, and
    // matchCount 12 leaves room for a false match on each part of a scene.
    std::erase(others, kind);
    size_t count = 0;
    for (int seed = 0; seed < 5; ++seed)
      count += search(PartScene(1280, 960, PartGrid(others, 4, 3, seed)), LearntPart(kind)).size();
    PrintFigure(std::string(name) + " among 60 other parts", count, "matches");
  }
}

COMPARISON(FeatureBlades) {
  const Blades blades;
  FeatureSearch search;
  search.options = {
      OVRA_GEOMETRIC_ROTATION | OVRA_GEOMETRIC_SCALE, 1, nullptr, 0, 90, 120, 0, 0, 6, 800};
  for (const auto& outline : blades.outlines) {
    const TestImage learnt = blades.Cut(outline);
    ovraLearnGeometricPattern(learnt, {}, nullptr, nullptr, blades.NeighbourMask(outline));
    PrintFigure("blades that one of them finds", blades.Found(search(blades.image, learnt)),
                "of 6");
  }
}

COMPARISON(FeatureSets) {
  const std::vector kinds{PartKind::kPlate, PartKind::kAngle};
  const auto set = PlateAndAngleSet(4), largeSet = PlateAndAngleSet(16);
  // A 4 by 2 grid holds 8 parts, so 8 is the best a scene can do and a safe start for the minimum.
  int found = 0, least = 8;
  for (int seed = 0; seed < 20; ++seed) {
    const auto parts = PartGrid(kinds, 4, 2, seed);
    const int right = PlacedAndNamed(SetMatches(PartScene(1280, 960, parts), set.get()), parts);
    found += right, least = std::min(least, right);
  }
  PrintFigure("mixed parts placed and named, mean", found / 20.0, "of 8");
  PrintFigure("  in the worst of 20 scenes", least, "of 8");

  // Scene, detector and template are made before the clock runs, so that the searches alone are
  // compared.
  const TestImage scene = PartScene(1280, 960, PartGrid(kinds, 4, 2));
  const auto ballard = cv::createGeneralizedHoughBallard();
  ballard->setTemplate(AsMat(LearntPart(PartKind::kPlate)));
  cv::Mat places;
  const auto eight = [&] { SetMatches(scene, set.get()); };
  CompareTimes("two templates, all angles", eight, "GeneralizedHoughBallard",
               [&] { ballard->detect(AsMat(scene), places); });
  const auto many = PartGrid(kinds, 8, 4);
  const TestImage large = PartScene(2560, 1920, many);
  PrintFigure("32 parts", PlacedAndNamed(SetMatches(large, largeSet.get()), many), "found");
  // The large scene has four times the area and four times the parts, so a ratio near 4 means that
  // time grows in proportion.
  PrintFigure("32 parts against 8", LeastMilliseconds([&] {
                                      SetMatches(large, largeSet.get());
                                    }) / LeastMilliseconds(eight),
              "times the time");
}
