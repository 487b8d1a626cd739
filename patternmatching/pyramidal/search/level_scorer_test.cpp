/*
 * Checks LevelScorer against a slow reference that gathers the samples of one position point by
 * point. The test learns a random template for each image type, then scores a block of positions
 * with both its grey values and its gradients. PlainScore recomputes each of these positions from
 * the same SearchLevel and LevelPattern, and the two results have to be equal to the last bit. The
 * search area starts at column 3 and row 2, so at some positions the template reaches past its
 * bounds and zeros stand in there.
 */
#include "patternmatching/pyramidal/search/level_scorer.h"

#include "patternmatching/store/template_parts.h"
#include "platform/services/regions/rectangles.h"
#include "testing/checks.h"
#include "testing/patterns.h"
#include "testing/regions.h"

namespace PatternMatching {
namespace {

// Gathers the samples of one position, 0 outside the bounds, as learning does for the template.
double PlainScore(const SearchLevel& level, const LevelPattern& pattern, Point_struct at) {
  const TemplateLevel& points = *pattern.level;
  const bool gradients = level.search.usesGradients();
  std::optional<AutoGRImage> halved;
  const GRImage_struct* image =
      Convert16BitDepthImage(GetEffectiveBitDepth(level.image), level.image, halved);
  // The patch is as large as the template's box. The runs count from the middle of the box, so the
  // origin moves their negative coordinates into the patch.
  const TestImage patch(image->type, points.width, points.height);
  const Point_struct origin{points.width / 2, points.height / 2};
  std::vector<int16_t> samples;
  ForIntegerType(image->type, [&]<class P>(P) {
    for (const LevelRun& run : points.runs) {
      for (int x = run.x; x < run.x + run.length; ++x) {
        const Point_struct p{at.x + x, at.y + run.y};
        const bool inside = Contains(level.area.bounds(), p);
        GradientPair pair{};
        // Gradients come from the level's own image, not from the converted one. Outside the
        // bounds the pair keeps its zeros.
        if (inside && gradients) ComputeGradientPairs(level.image, p, {&pair, 1, 1, 1});
        samples.insert(samples.end(), {pair.y, pair.x});
        patch.at<P>(origin.x + x, origin.y + run.y) = inside ? PixelsOf<P>(image)(p.x, p.y) : 0;
      }
    }
  });
  // Gradients need only the pairs gathered above; for grey values those are all zero, and the
  // patch carries the data instead.
  if (gradients) return GradientScore({pattern.samples, samples.size()}, samples);
  const float factor = float(GatherCentredGreyValues(patch, origin, points, samples));
  return GrayvalueScore({pattern.samples, samples.size()}, points.normFactor, samples, factor);
}

// The large template takes several turns to add up.
TEST(LevelScorer, AgreesWithGatheredSamples) {
  for (const uint32_t type : {OVRA_IMAGE_U8, OVRA_IMAGE_I16, OVRA_IMAGE_U16}) {
    // Side 21 covers 19 by 9 positions, side 190 just two, since the right and bottom ends are
    // exclusive.
    for (const auto& [side, positions] :
         {std::pair{21, RectBounds{3, 2, 22, 11}}, {190, {95, 95, 97, 96}}}) {
      const TestImage image = RandomImage(type, side + 10, side + 8),
                      pattern = RandomImage(type, side, side - 1, 2);
      LearnPattern(pattern, {30, 30});
      const auto pair = GetLearntTemplatePair(pattern);
      const AutoROI roi = RegionOf({{OVRA_CONTOUR_RECT, {3, 2, side + 5, side + 6}}});
      for (const auto& learnt : {pair->greyValues, pair->gradients}) {
        const Search search{image, pattern, *pair, *learnt, roi, {}, 0, 1, 0};
        const SearchLevel level(search, image, 0);
        const LevelPatterns patterns(level, {30});
        LevelScorer scorer(level);
        // Score fills the results that at() reads below. There is no tolerance in the comparison,
        // so even another rounding in the scorer fails the test.
        scorer.Score(patterns, positions);
        for (int y = positions.top; y < positions.bottom; ++y) {
          for (int x = positions.left; x < positions.right; ++x)
            ASSERT_EQ(scorer.at(0, {x, y}), PlainScore(level, patterns[0], {x, y}))
                << type << " " << side << " " << x << " " << y;
        }
      }
    }
  }
}

}  // namespace
}  // namespace PatternMatching
