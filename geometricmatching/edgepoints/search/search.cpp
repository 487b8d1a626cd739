/*
 * Takes a search from the caller's setup to the finished matches. MatchGHTTemplate settles the
 * ranges and options, checks them against the model and bundles everything in a Search, which
 * holds references and is read by the later stages. FindMatches then goes from the coarsest
 * pyramid level to the full image: votes give candidates, refinements move them, suppression thins
 * them, and the edges of the full image decide their scores. Until then poses count in the pixels
 * of the searched or corrected image. Template offsets and calibration are applied last, after the
 * score map has taken the raw matches.
 */
#include "geometricmatching/edgepoints/search/search.h"

#include <atomic>

#include "geometricmatching/scoring/match_lists.h"
#include "patternmatching/store/parameters.h"

namespace GeometricMatching::GHT {
namespace {

// The shorter side must still have 9 pixels after division by the factor: at factor 4 the image
// needs 36.
void RequireSide(const GRImage_struct* image, int64_t factor) {
  constexpr int kSmallestSide = 9;
  ThrowUnless(std::min(image->width, image->height) >= kSmallestSide * factor, kNoPixels);
}

// Learnt scales are percentages and wanted ones are factors, with 0.01 of tolerance at both ends:
// 80 to 120 learnt admits 0.79 to 1.21. Without scale invariance, 100 percent must lie in the
// learnt range.
void CheckGHTMatchRanges(const ImageTemplateModelGHTData& model, const GHT_MatchSetupData& setup) {
  const double least = model.learnOptions.minimumScale, most = model.learnOptions.maximumScale;
  ThrowUnless(setup.ScaleInvariant() ? setup.scaleRange.first >= least * 0.01 - 0.01 &&
                                           setup.scaleRange.second <= most * 0.01 + 0.01
                                     : least <= 100 && most >= 100,
              kScaleNotLearned);
  for (const FloatInterval& wanted : setup.angleRanges) {
    const auto covers = [&](AngleRange learnt) {
      // The wanted range is {0, 0} here. Turn 0 is the same as turn 360, so a learnt range that
      // ends there covers it too.
      if (!setup.RotationInvariant()) return learnt.first == 0 || learnt.second == 360;
      return learnt.first <= int(wanted.first) && int(wanted.second) <= learnt.second;
    };
    // One learnt range has to cover the wanted one alone. Learnt ranges 0 to 90 and 90 to 180 do
    // not admit 45 to 135.
    ThrowUnless(std::ranges::any_of(model.angleRanges, covers), kRotationNotLearned);
  }
}

// From the coarsest one that the search may use.
std::span<const GHTTemplateLevel> SearchedLevels(const Search& search) {
  const ImageTemplateModelGHTData& model = search.model;
  const uint32_t limit = model.subsamplingFactor > 0 ? model.subsamplingFactor
                                                     : model.startFactors[search.TableCount() - 1];
  // A load checks that the factors halve down to 1 and that the start factors are at least 1. So a
  // loaded model always leaves at least its finest level here.
  return {
      std::ranges::find_if(model.pyramidLevels, [&](auto& level) { return level.factor <= limit; }),
      model.pyramidLevels.end()};
}

// Each level is traced on a core of its own, while the poses vote on the coarsest.
Matches TraceAndVote(const Search& search, std::span<const GHTTemplateLevel> levels,
                     std::span<std::optional<SearchLevel>> traced) {
  constexpr size_t kWorkOfAPixel = 4;
  Matches candidates;
  // Once the votes give nothing, parts that have not begun their next level skip it. Entries of
  // `traced` may then stay empty, so the caller must return before it touches them.
  std::atomic<bool> foundNone = false;
  const auto vote = [&](const GHTTemplateLevel& level, const EdgePointIndex& edges) {
    candidates = SearchGHTCandidates(search, level, edges);
    foundNone = candidates.empty();
    // FindMatches refines on the levels between the first and the last. If the votes are at factor
    // 2 or 1 there is no such level, so the refinement has to happen here.
    if (level.factor <= 2) RefineGHTCandidatesOnLevel(search, level, edges, candidates);
  };
  const size_t work = kWorkOfAPixel * search.image->width * search.image->height;
  ParallelRows(int(levels.size()), work, [&](int begin, int end) {
    for (int i = begin; i < end && !foundNone; ++i) {
      traced[i].emplace(search, levels[i].factor);
      if (i == 0) vote(levels[0], traced[0]->Index());
    }
  });
  return candidates;
}

Matches FindMatches(const Search& search) {
  const GHTMatchOptions& options = search.setup.options;
  const auto levels = SearchedLevels(search);
  RequireSide(search.image, levels[0].factor);
  ThrowUnless(search.image->type == OVRA_IMAGE_U8, kTypeNotSupported);
  std::vector<std::optional<SearchLevel>> traced(levels.size());
  Matches candidates = TraceAndVote(search, levels, traced);
  if (candidates.empty()) return {};

  // Votes end at the factor 2, unless they start at 1.
  for (size_t i = 1; i + 1 < levels.size(); ++i) {
    // The points must be dropped before Index() copies them out. At scale 1 and factor 4 the reach
    // grows by (2 + 2) * 4 = 16 pixels.
    traced[i]->DropPointsFarFrom(candidates, [&](float scale) {
      const double rounding = (2 + 2 * scale) * levels[i].factor;
      return search.VoterReach() + rounding;
    });
    RefineGHTCandidatesOnLevel(search, levels[i], traced[i]->Index(), candidates);
  }
  // Copied before the suppression, which may remove the better of two turns of one part.
  Matches rivals = candidates;
  SuppressOverlappingMatches(candidates, options.duplicates, search.model.size,
                             search.setup.ScaleInvariant());
  KeepBestOfEachPart(search, options.resultFactorOverride, /*share=*/1, candidates);
  KeepRivals(search, candidates, rivals);
  // A rival that is still among the candidates would otherwise be refined twice.
  std::erase_if(rivals, [&](const GeometricMatch& rival) {
    return std::ranges::any_of(candidates, [&](const GeometricMatch& kept) {
      return kept.position == rival.position && kept.angle == rival.angle;
    });
  });
  candidates.insert(candidates.end(), rivals.begin(), rivals.end());

  // A refinement may let a candidate grow and drift, and the scores look round it.
  traced.back()->DropPointsFarFrom(candidates, [&](float scale) {
    constexpr double kGrowth = 1.3, kDrift = 40;
    const double radius = PointLength(search.model.size.ReferencePoint());
    // For a radius of 100 this gives 130 + 40 = 170 at scale 1 and 65 + 40 = 105 at scale 0.5: the
    // drift does not shrink with small scales.
    return kGrowth * radius * scale + kDrift * std::max(scale, 1.f);
  });
  return RefineGHTMatches(search, traced.back()->EdgePoints(/*subpixel=*/true),
                          std::move(candidates));
}

}  // namespace

GHTMatches MatchGHTTemplate(const GRImage_struct* image, const GRImage_struct* templateImage,
                            GHT_MatchSetupData setup, int32_t matchCount, float minimumScore,
                            const ROI_struct* roi) {
  if (setup.formatVersion >= setup.kWithAdvancedOptions)
    setup.Apply(PMParameters::GetTemplateAndAdvancedOptions(templateImage, setup.advancedOptions));
  CheckMatchLimits(matchCount, minimumScore);
  // Neutral ranges let later stages read them without asking for the invariance. An empty list
  // that is left after this means any turn, and Search needs at least one range.
  if (!setup.RotationInvariant()) setup.angleRanges = {{0, 0}};
  if (!setup.ScaleInvariant()) setup.scaleRange = {1, 1};
  if (setup.angleRanges.empty()) setup.angleRanges = {{0, 360}};

  const auto model = GetGHTTemplate(templateImage);
  CurveOptions& curveOptions = setup.options.curveOptions;
  TakeTemplateCurveOptions(curveOptions, setup.curveOptionsSetMask,
                           model->learnOptions.curveOptions);
  curveOptions.subpixel = false;  // poses are refined from the pixels of the curves
  RequireSide(image, 1);
  CheckGHTMatchRanges(*model, setup);
  const AutoImage spare(OVRA_IMAGE_U8);
  const Search search{
      *model,
      setup,
      NarrowForCurves(image, spare, curveOptions),
      roi,
      setup.options.useCalibration ? ImageCalibrationView(image) : ImageCalibrationView(),
      size_t(matchCount),
      minimumScore};

  GHTMatches matches{FindMatches(search), {}};
  // This has to come before the loop below, because PrepareGHTScoreMap maps copies of the matches
  // itself and expects them without the template's offsets.
  if (setup.options.prepareScoreMap) {
    const Status prepared =
        StatusOf([&] { PrepareGHTScoreMap(search, image, templateImage, matches.pixel); });
    ThrowUnless(prepared != kOutOfMemory, prepared);  // the matches hold without it
  }
  // The order matters: the offsets apply to the pose as it was searched, the mapping then leads
  // back to the caller's image, and the real-world match is derived from that result.
  for (GeometricMatch& match : matches.pixel) {
    ApplyTemplateOffsets(match, model->originOffset, model->angleOffset);
    MapMatchFromCorrectedPixels(match, search.view);
    matches.calibrated.push_back(ConvertMatchToRealWorld(match, search.view));
  }
  return matches;
}

}  // namespace GeometricMatching::GHT
