/* Pattern templates: learning them, asking what they hold, and the match options kept with them.
 *
 * What is learnt stays on the template image, a U8, I16 or U16 image, until its pixels change. It
 * goes with copies of the image, which can be learnt again without harm to each other, and into
 * the files that keep learnt objects. */
#pragma once

#include "ovra/match_records.h"

OVRA_BEGIN

/* What to learn, and which kind of template to ask about. The numbers from 1 on are those of the
 * match algorithms that need it. */
typedef enum PatternLearnMode_enum {
  OVRA_LEARN_ALL = 0,
  OVRA_LEARN_SAMPLES = 1,     /* the sampled core, as ovraLearnPattern3 learns it */
  OVRA_LEARN_GREY_VALUES = 2, /* fastest; bears even changes of brightness and contrast */
  OVRA_LEARN_GRADIENTS = 3    /* edge directions; bears shadows and uneven light */
} PatternLearnMode_enum;

/* Other ids are ignored; a value out of range fails with BadLearnSetup. */
typedef enum PatternLearnOption_enum {
  /* For the sampled core, 0 to 9 are the fields of LearnPatternRotationOptions, which also set the
   * shift options of the same names. These three are its own form of 102 to 104. */
  OVRA_LEARN_SAMPLES_OFFSET_X = 10,
  OVRA_LEARN_SAMPLES_OFFSET_Y = 11,
  OVRA_LEARN_SAMPLES_ANGLE_OFFSET = 12,

  /* The rest are for grey-value and gradient templates. */
  /* The pixels on which a match is refined: their number, or with 0 their share of the template,
   * 0 to 1. With both 0, the default, they are 60 to 840 by the template's size. */
  OVRA_LEARN_SAMPLE_COUNT = 100,
  OVRA_LEARN_SAMPLE_FRACTION = 101,
  /* Pixels from the template's centre to the position that is reported; they turn with the match.
   * The degrees are added to its angle. The last learning sets them for both kinds. */
  OVRA_LEARN_OFFSET_X = 102,
  OVRA_LEARN_OFFSET_Y = 103,
  OVRA_LEARN_ANGLE_OFFSET = 104,
  /* 0 to 10: the lowest pyramid level whose turned samples are stored, and at which a search with
   * rotation may start. Lower ones make larger files. The default, -1, takes 2 if it can. Take 1
   * for gradients where a side has only 12 or 13 pixels: that found 48 of 48 turned parts, and the
   * default 14. One above the start level must be below the highest level. */
  OVRA_LEARN_INITIAL_LEVEL = 105,
  /* A filter for template and search image. 0, the default: none. 1: the logarithm of Sobel edges.
   * 2: Sobel edges. 3: coarse levels are made by diffusion. The image that is learnt or searched
   * needs a border of 1 for the edges, and of 3 for the diffusion. Edges below 10 grey levels are
   * left out, which keeps noise from the logarithm in U8 images, but not in deeper ones. */
  OVRA_LEARN_FILTER_MODE = 106,
  /* Gradients: the share of the edge pixels that is kept, 5 to 100. Below 5 (default -1) it is 30,
   * and 40 on the levels 1 and 2. On a plain part much of that is noise: take 10 where a small
   * notch or hole alone tells how it is turned, and search with option 100 at 2, as little is then
   * left on coarse levels. */
  OVRA_LEARN_EDGE_PERCENTAGE = 107
} PatternLearnOption_enum;

/* Level n has 1 / 2^n of the size. The levels of a kind that is not learnt are left as they are,
 * and OVRA_LEARN_SAMPLES sets nothing. After a failure the contrast is 0 and all levels are -1. */
typedef struct LearnPattern4Results {
  int32_t contrast;                          /* the template's largest pixel minus its smallest */
  int32_t grayvalueMaxLevel, grayvalueLevel; /* the highest level, and where a search starts */
  int32_t gradientMaxLevel, gradientLevel;
} LearnPattern4Results;

/* Learns `image` as a template. Let it hold a few pixels of the ground around the part: grey values
 * then found all of 540 chips, plates and labels, and 512 when cut exactly along the outline.
 *
 * A kind that was learnt earlier and is not learnt now stays; stored match options are emptied,
 * except by OVRA_LEARN_SAMPLES. A learnMode above 3 does nothing.
 *
 * OVRA_LEARN_ALL fails as a whole if the sampled core cannot be learnt, as from a 16-bit image with
 * a contrast of 510. Learn the other two kinds one by one then.
 *
 * `mask` is NULL or a U8 image of the same size. Mind that its pixels of 0 COUNT and all others are
 * left out. Leave 8 pixels of ground around a part free: where the mask follows it more closely, a
 * search has only fine levels to go by, and without rotation can take 40 times as long.
 *
 * secondImage is NULL or any image, of which the template keeps a copy in place of an earlier one.
 * ovraCalculateDefectMap takes it for its weights, and then needs a float image of the template's
 * size.
 *
 * Every whole degree of angleRange is learnt: its ends lie from -360 to 360 and lose their
 * fractions, and a span of 360 or more is the whole circle. (0, 0) learns for searches without
 * rotation, and a range from 0 on, such as (0, 360), for both. A range with any other lower end,
 * such as (-20, 20), serves no search without rotation. The sampled core learns the whole circle,
 * and the unturned search too, for any range but (0, 0).
 *
 * Pixels that span more than the image's bit depth allows fail with PatternBadShiftData. A template
 * that is masked almost wholly fails with TemplateContrastTooLow, as does a large gradient template
 * without edges. It must measure less than 32,767 pixels across. Neither angleRange nor `results`
 * may be NULL. */
OVRA_API int ovraLearnPattern6(GRImage_struct* image, const GRImage_struct* secondImage,
                               const GRImage_struct* mask, uint32_t learnMode,
                               const RotationAngleRange* angleRange,
                               const AdvancedSetupDataOption_struct* options, int32_t numOptions,
                               LearnPattern4Results* results);
/* The same in older stored forms. Mask pixels should be 0 or 255 here: those below 127 are lost on
 * the coarse levels of a turned template. Files of the fourth form keep no second image. */
OVRA_API int ovraLearnPattern5(GRImage_struct* image, const GRImage_struct* secondImage,
                               const GRImage_struct* mask, uint32_t learnMode,
                               const RotationAngleRange* angleRange,
                               const AdvancedSetupDataOption_struct* options, int32_t numOptions,
                               LearnPattern4Results* results);
OVRA_API int ovraLearnPattern4(GRImage_struct* image, const GRImage_struct* mask,
                               uint32_t learnMode, const RotationAngleRange* angleRange,
                               const AdvancedSetupDataOption_struct* options, int32_t numOptions,
                               LearnPattern4Results* results);

/* For the whole process, and not while anything is learnt or matched: how filter mode 3 diffuses.
 * At first it is 0.142, 30 and 1. `enable` has no effect. */
OVRA_API void EnableNonLinearFilterForPyramid(int32_t enable, double rate, int32_t contrast,
                                              int32_t iterations);

/* All -1 for the sampled core, and for a kind that was not learnt. */
typedef struct TemplateLevels {
  int32_t maximum, start, initial;
} TemplateLevels;

typedef struct TemplateOffsets {
  double x, y, angle;
} TemplateOffsets;

typedef struct TemplateInformation3 {
  AdvancedSetupDataOption_struct* kindOptions; /* the stored match options; NULL when empty */
  int32_t kindOptionCount;
  AdvancedSetupDataOption_struct* commonOptions; /* the presets that they came from */
  int32_t commonOptionCount;
  TemplateLevels levels;
  TemplateOffsets offsets;
} TemplateInformation3;

/* Tells of the template of one kind, 1 to 3; any other kind reads nothing. The output images may
 * be NULL. `mask` becomes the learnt mask, or without one a black image like the template.
 * secondImage becomes the one that was kept. What is not there gives an empty image: the second
 * image, or the mask of kind 2 or 3 when only the other one was learnt. With neither of these
 * learnt, or without the sampled core for kind 1, the call fails with NoPatternTemplate. */
OVRA_API int ovraGetTemplateInformation(const GRImage_struct* image, GRImage_struct* mask,
                                        int32_t kind, TemplateLevels* levels,
                                        TemplateOffsets* offsets);
OVRA_API int ovraGetTemplateInformation2(const GRImage_struct* image, GRImage_struct* mask,
                                         GRImage_struct* secondImage, int32_t kind,
                                         TemplateLevels* levels, TemplateOffsets* offsets);
/* One ovraDispose frees the record with its lists. */
OVRA_API TemplateInformation3* ovraGetTemplateInformation3(const GRImage_struct* image,
                                                           GRImage_struct* mask,
                                                           GRImage_struct* secondImage,
                                                           int32_t kind);

/* Stores the options of the match algorithm 1, 2 or 3 with a learnt template, in place of its
 * earlier ones, which an empty list leaves, and of all that presets had set. Only the ids 0 to 8,
 * 100 to 115 and 200 are kept, and their values are not checked until a match. A match uses them
 * when it is given no options of its own from 0 to 8 and 100 to 115. */
OVRA_API int ovraSetAdvancedMatchPatternOptions(GRImage_struct* image, uint32_t algorithm,
                                                const AdvancedSetupDataOption_struct* options,
                                                int32_t numOptions);

typedef enum PresetOperation_enum {
  OVRA_PRESETS_RESET = 1, /* empties all stored options */
  OVRA_PRESETS_APPLY = 2  /* replaces them, for all algorithms; without presets nothing changes */
} PresetOperation_enum;

/* Presets add up in their order. As (id, value), and what they do to grey-value and gradient
 * matches; ovraGetTemplateInformation3 lists the options that were set.
 *   (0, 0) parts may overlap and be partly hidden      (1, 0) precise, with sub-pixel refinement
 *   (0, 1) option 102, which has no effect there       (1, 1) fast
 *   (0, 2) keeps up to 100 MiB of turned samples       (1, 2) fastest; see option 116 for gradients
 *   (0, 3) sets the options of (1, 2), and all other presets are ignored. Sample matches are then
 *          reported half a pixel further right and down, and GW_MatchPattern4 refuses gradients. */
OVRA_API int ovraSetPresetMatchOptions(GRImage_struct* image, uint32_t operation,
                                       const AdvancedSetupDataOption_struct* presets,
                                       int32_t numPresets);

OVRA_END
