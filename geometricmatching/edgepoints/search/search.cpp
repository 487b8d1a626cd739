#include "geometricmatching/edgepoints/search/search.h"

#include "geometricmatching/curves/curve_extraction.h"
#include "geometricmatching/scoring/match_lists.h"
#include "patternmatching/store/parameters.h"
#include "platform/kernels/numbers.h"

namespace GeometricMatching::GHT {
namespace {

void RequireSide(const GRImage_struct* image, int64_t factor) {
  constexpr int kSmallestSide = 9;
  ThrowUnless(std::min(image->width, image->height) >= kSmallestSide * factor, kNoPixels);
}

void CheckGHTMatchRanges(const ImageTemplateModelGHTData& model, const GHT_MatchSetupData& setup) {
  const double least = model.learnOptions.minimumScale, most = model.learnOptions.maximumScale;
  ThrowUnless(setup.ScaleInvariant() ? setup.scaleRange.first >= least * 0.01 - 0.01 &&
                                           setup.scaleRange.second <= most * 0.01 + 0.01
                                     : least <= 100 && most >= 100,
              kScaleNotLearned);
  for (const FloatInterval& wanted : setup.angleRanges) {
    const auto covers = [&](AngleRange learnt) {
      if (!setup.RotationInvariant()) return learnt.first == 0 || learnt.second == 360;
      return learnt.first <= int(wanted.first) && int(wanted.second) <= learnt.second;
    };
    ThrowUnless(std::ranges::any_of(model.angleRanges, covers), kRotationNotLearned);
  }
}

// From the coarsest one that the search may use.
std::span<const GHTTemplateLevel> SearchedLevels(const Search& search) {
  const ImageTemplateModelGHTData& model = search.model;
  const uint32_t limit = model.subsamplingFactor > 0 ? model.subsamplingFactor
                                                     : model.startFactors[search.TableCount() - 1];
  return {
      std::ranges::find_if(model.pyramidLevels, [&](auto& level) { return level.factor <= limit; }),
      model.pyramidLevels.end()};
}

// Saves locating the points that no refinement or score will look at.
void DropPointsFarFrom(const Matches& candidates, const Search& search,
                       std::vector<ModelCurve>& curves) {
  constexpr int kTile = 16;
  constexpr double kGrowth = 1.3, kDrift = 40;
  const int columns = search.image->width / kTile + 1, rows = search.image->height / kTile + 1;
  std::vector<uint8_t> isNear(size_t(columns) * rows);
  const double radius = PointLength(search.model.size.ReferencePoint());
  for (const GeometricMatch& candidate : candidates) {
    const double reach =
        kGrowth * radius * candidate.scale + kDrift * std::max(candidate.scale, 1.f);
    const auto tile = [](double at, int count) { return IndexAt(float(at / kTile), count - 1); };
    const auto [x, y] = candidate.position;
    for (int row = tile(y - reach, rows); row <= tile(y + reach, rows); ++row) {
      uint8_t* tiles = &isNear[size_t(row) * columns];
      std::fill(tiles + tile(x - reach, columns), tiles + tile(x + reach, columns) + 1, true);
    }
  }
  for (ModelCurve& curve : curves)
    std::erase_if(curve.points, [&](PointDouble p) {
      return !isNear[size_t(p.y / kTile) * columns + int(p.x / kTile)];
    });
}

Matches FindMatches(const Search& search) {
  const GHTMatchOptions& options = search.setup.options;
  const auto levels = SearchedLevels(search);
  RequireSide(search.image, levels[0].factor);
  ThrowUnless(search.image->type == OVRA_IMAGE_U8, kTypeNotSupported);
  auto curves = ExtractEdgeCurves(search.image, options.curveOptions, {search.roi});
  const auto fullEdges = [&](bool subpixel) {
    return CollectSearchEdgePoints(search, search.image, curves, 1, subpixel);
  };

  // Votes end at the factor 2, unless they start at 1.
  Matches candidates;
  for (const GHTTemplateLevel& level : levels) {
    const bool first = &level == levels.data();
    if (!first && (candidates.empty() || level.factor == 1)) break;
    const EdgePointIndex edges(
        level.factor > 1 ? LevelEdgePoints(search, level.factor) : fullEdges(false),
        DivideRoundingUp(search.Extent().y, int(level.factor)));
    if (first) candidates = SearchGHTCandidates(search, level, edges);
    if (!first || level.factor <= 2) RefineGHTCandidatesOnLevel(search, level, edges, candidates);
  }
  if (candidates.empty()) return {};

  SuppressOverlappingMatches(candidates, options.duplicates, search.model.size,
                             search.setup.ScaleInvariant());
  if (const size_t kept = search.CandidateCount(options.resultFactorOverride);
      kept < candidates.size()) {
    const float least = candidates[kept - 1].score;
    std::erase_if(candidates, [&](const GeometricMatch& match) { return match.score < least; });
  }
  if (!SearchesCorrectedImage(search.view)) DropPointsFarFrom(candidates, search, curves);
  return RefineGHTMatches(search, fullEdges(true), std::move(candidates));
}

}  // namespace

GHTMatches MatchGHTTemplate(const GRImage_struct* image, const GRImage_struct* templateImage,
                            GHT_MatchSetupData setup, int32_t matchCount, float minimumScore,
                            const ROI_struct* roi) {
  if (setup.formatVersion >= setup.kWithAdvancedOptions)
    setup.Apply(PMParameters::GetTemplateAndAdvancedOptions(templateImage, setup.advancedOptions));
  CheckMatchLimits(matchCount, minimumScore);
  if (!setup.RotationInvariant()) setup.angleRanges = {{0, 0}};
  if (!setup.ScaleInvariant()) setup.scaleRange = {1, 1};
  if (setup.angleRanges.empty()) setup.angleRanges = {{0, 360}};

  const auto model = GetGHTTemplate(templateImage);
  CurveOptions& curveOptions = setup.options.curveOptions;
  TakeTemplateCurveOptions(curveOptions, setup.curveOptionsSetMask,
                           model->learnOptions.curveOptions);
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
  // The matches hold without it.
  if (setup.options.prepareScoreMap)
    (void)StatusOf([&] { PrepareGHTScoreMap(search, image, templateImage, matches.pixel); });
  for (GeometricMatch& match : matches.pixel) {
    ApplyTemplateOffsets(match, model->originOffset, model->angleOffset);
    MapMatchFromCorrectedPixels(match, search.view);
    matches.calibrated.push_back(ConvertMatchToRealWorld(match, search.view));
  }
  return matches;
}

}  // namespace GeometricMatching::GHT
