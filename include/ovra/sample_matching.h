/* The second generation of pattern matching, which compares a template with the image at a few
 * hundred sample points. It is also algorithm 1 of ovraMatchPattern4.
 *
 * Templates and searched images are U8, I16 or U16, in any mixture; another type is TypesDiffer.
 * 16-bit pixels are brought to 8 bits by the image's bit depth, so set it; signed ones keep only
 * half of their contrast. But if no value exceeds 255 and they span no more than that, pixels are
 * taken as they are, and NEGATIVE ONES AS 0: add a constant first, or use algorithm 2 or 3 of
 * ovraMatchPattern4. */
#pragma once

#include "ovra/match_records.h"
#include "ovra/regions.h"

OVRA_BEGIN

/* Each number of samples is its count, or with 0 its fraction (0 to 1), or with both 0 the default
 * in brackets. They are rounded to multiples of 12, from 240 on of 60. A window is odd and smaller
 * than the template, or 0 for the default. */
typedef struct LearnPatternShiftOptions {
  /* [7] The first samples lie in uniform squares of this side, or of smaller ones if those are too
   * rare. The side that served is the step of the search's grid. */
  int32_t window;
  int32_t firstCount; /* [60] the samples of that grid; a fraction of the template's pixels */
  double firstFraction;
  int32_t edgeCount; /* [36 to 180] further ones that fix the position; of the edge pixels */
  double edgeFraction;
  int32_t subpixelCount; /* [60 to 600] for the refinement; of the template's pixels */
  double subpixelFraction;
} LearnPatternShiftOptions;

typedef struct LearnPatternRotationOptions {
  int32_t searchLevel; /* [2] 1 to 3: the highest that can be asked for later; never 0 */
  int32_t window;      /* [5] stored, but without effect */
  /* [60] Take 240 for round parts whose turn shows in a small mark: of 432 that left 15 at a wrong
   * angle instead of 101, and took a third longer. */
  int32_t firstCount;
  double firstFraction;
  int32_t coarseAngleStep; /* [6] degrees, a divisor of 360 below it */
  int32_t edgeCount;       /* [60] */
  double edgeFraction;
  int32_t fineAngleStep; /* [1] the same, and not above coarseAngleStep even if that is 0 */
  int32_t subpixelCount; /* [60 to 840] */
  double subpixelFraction;
} LearnPatternRotationOptions;

/* Either may be NULL. Rotation options, even with OVRA_MATCH_SHIFTED, learn the rotation; so do
 * shift options with any other mode. Both searches are then possible. */
typedef struct LearnPatternAdvancedOptions {
  const LearnPatternShiftOptions* shift;
  const LearnPatternRotationOptions* rotation;
} LearnPatternAdvancedOptions;

/* Learns `image`, of at least 8 x 8 pixels, for the match modes in `learnMode`: OVRA_MATCH_SHIFTED,
 * OVRA_MATCH_TURNED, or their sum or 0 for both. It replaces what ovraLearnPattern has learnt;
 * grey-value and gradient templates stay. `options` may be NULL.
 *
 * `mask` is NULL or a U8 image of the same size, whose pixels of 0 COUNT. Turned searches look
 * mostly at the largest disc about the template's centre, and their first stages see masked pixels
 * of it at other angles.
 *
 * TemplateContrastTooLow means that no two grey levels are found on more than 10 pixels each, or
 * that too little of the template or its disc is left. Search level 3 needs a circle that misses
 * the mask, or fails with PatternNoDistinctiveRing. */
OVRA_API int ovraLearnPattern3(GRImage_struct* image, uint32_t learnMode,
                               const LearnPatternAdvancedOptions* options,
                               const GRImage_struct* mask);
OVRA_API int ovraLearnPattern2(GRImage_struct* image, uint32_t learnMode,
                               const LearnPatternAdvancedOptions* options);

/* 0 gives the default in brackets, except for the search level. */
typedef struct MatchPatternAdvancedOptions_struct {
  int32_t subpixelSteps; /* [20, or 150 with a tolerance] at most 1000 are taken */
  /* [none] In tenths of a pixel and a degree. A match whose steps do not get this small, from the
   * 17th on, is dropped. */
  double subpixelTolerance;
  /* [200, turned 300, or twice the matches] The candidates that the first stage keeps. */
  int32_t candidateCount;
  int32_t reductionFactor; /* [3] by which each pass of the levels 1 and 2 thins them */
  int32_t window;          /* 0 or odd, and smaller than the template; without effect */
  /* Turned searches only; 2 without these options. 1 scans every third pixel and 2 every fifth.
   * 3 scans with a ring of samples, which need not lie about the template's centre. */
  int32_t searchLevel;
  int32_t angleStep; /* [2 fine steps] of their second pass, from the fine to the coarse step */
} MatchPatternAdvancedOptions_struct;

/* Returns the best matches, the best first, and their number in `matchCount`, which may be NULL.
 * Free them with ovraDispose; NULL is a failure. Both option records may be NULL. Any number of
 * threads may match one template at a time.
 *
 * The unturned template must fit into the rectangle, ALSO WHERE THE PART IS TURNED: a long one that
 * stands right at the left or right side of the image is missed, or something else is reported.
 * Algorithm 2 of ovraMatchPattern4 finds it. NULL, or a rectangle that misses the image, stands for
 * all of the image. Its top left corner moves onto the search's grid, by up to half a step,
 * which is 3 pixels by default.
 *
 * Of two matches nearer than 20 pixels only the better is reported, whatever the template's size.
 * Each strong match takes up several candidates. When parts are missed, raise candidateCount (of 25
 * like motifs, slightly turned, the default finds 10 to 15, and 1000 all), or for shifted searches
 * and level 3 the number of matches. Positions have fractions even without the sub-pixel flag,
 * which brings their errors from about 0.2 to 0.03 pixel and degree. But turned parts that are as
 * wide all along, such as bottles and screws, can slide along themselves: of 60 screws 19 came up
 * to 16 pixels off. Springs come a pitch off. Algorithm 2 of ovraMatchPattern4 places them right.
 *
 * An angle range that passes 0 is written (-10, 10) or (350, 370); (350, 10) finds nothing. One of
 * 360 degrees or more allows all angles, and one of a single angle those up to 6 degrees away. */
OVRA_API PatternMatchRecord* ovraMatchPattern2(const GRImage_struct* image,
                                               const GRImage_struct* templateImage,
                                               const MatchPatternOptions_struct* options,
                                               const MatchPatternAdvancedOptions_struct* advanced,
                                               const Rect_struct* rectangle, int32_t* matchCount);

/* The same within the first contour of `roi` (or NULL), a plain or rotated rectangle. A rotated one
 * must hold the match's centre AND the point half a template to the left of and above it. */
OVRA_API PatternMatchRecord* ovraMatchPattern3(const GRImage_struct* image,
                                               const GRImage_struct* templateImage,
                                               const MatchPatternOptions_struct* options,
                                               const MatchPatternAdvancedOptions_struct* advanced,
                                               const ROI_struct* roi, int32_t* matchCount);

/* Takes the sub-pixel steps from matches that are within a few pixels and degrees, and scores them
 * anew. They come back in the order of their former scores, but for those that miss the tolerance
 * or the angle ranges. The minimum score and the number of matches do not count. In the shifted
 * mode their angles are kept but taken as 0. */
OVRA_API PatternMatchRecord* ovraRefineMatches(const GRImage_struct* image,
                                               const GRImage_struct* templateImage,
                                               const PatternMatchRecord* matches, int32_t count,
                                               const MatchPatternOptions_struct* options,
                                               const MatchPatternAdvancedOptions_struct* advanced,
                                               int32_t* refinedCount);

OVRA_END
