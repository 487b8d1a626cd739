/* Finding flaws in a textured surface with a session of the type OVRA_CLASSIFIER_TEXTURE_DEFECT.
 *
 * ovraAddClassifierSample cuts an image, or a rectangle of it, into windows, and each becomes a
 * sample with the features of ovra/texture.h. The class name begins with "texture" or "defect", in
 * either case. What helps most:
 * - Level every image where the light may change (ovra/flat_field.h), with the `scale` that gives
 *   all the same mean grey: two flaws in cloth then came with one false spot, and with 217 at a
 *   scale of 1.
 * - Make the windows as wide as the texture's grain, and let them overlap (`stepSize`,
 *   `coarseStep`): in gravel with stones of 25 pixels, the defaults found 14 of 24 flaws, and
 *   windows of 25, 8 apart, 22.
 * - Take 128 `levels` in place of 16, which hardly see faint grain, and 256 for images of 10 bits:
 *   of 540 flaws in gravel, brick and grass, at full, half and a quarter of their contrast, a
 *   support-vector machine then missed 9 with 457 false spots, and 81 with 557 at 16.
 * - Train a support-vector machine with a `gamma` of 0.3 (ovra/classifier_training.h), and known
 *   kinds of defects as a second class: of 1224 flaws in cloth, metal, wood and gravel it missed
 *   70, with 197 false spots; a `gamma` of 3 missed 292, with 433. Good texture alone is enough
 *   for a one-class machine: at a `minimumScore` of 900 it missed 95 of 765, with 68 false spots,
 *   but with 4172 at a `gamma` of 3.
 * - Teach a defect by a rectangle of its own size, as each window in it counts as a defect: by 23
 *   pixels for flaws of 25, 1 of 240 pictures of metal, leather and knitwear had false spots, and
 *   by 39 pixels 150.
 * Stains that only darken the grain are found by their brightness: average the levelled image over
 * the grain (ovraConvolve) and take what is below 0.7 of its mean grey. */
#pragma once

#include "ovra/classification.h"
#include "ovra/texture.h"

OVRA_BEGIN

/* With `set` 0 this fills the three records, writes as many bands as `*bandCount` makes room for at
 * `*bands`, and then sets `*bandCount` to the number that the session has. Otherwise it stores the
 * options, and the training images are cut anew when they are next needed; only the bands are
 * checked before that. Each may be named once. Without any, the first training image chooses among
 * the six with a high pass. `bands` and `bandCount` may be NULL. */
OVRA_API int ovraClassificationTextureDefectOptions(ClassificationSessionHandle* session,
                                                    WindowOptions_struct* windowOptions,
                                                    WaveletOptions_struct* waveletOptions,
                                                    int32_t** bands, int32_t* bandCount,
                                                    CooccurrenceOptions_struct* cooccurrenceOptions,
                                                    uint8_t set);

/* Makes a U8 map of the source's size: `defectValue` (0 means 1) for defects, and else 0. The
 * destination is U8, I16 or U16 and may be the source. The region is NULL or one closed contour.
 *
 * A window is a defect when its class begins with "d" or "u" ("Unknown"), in either case, and its
 * identification score exceeds `minimumScore`, 0 to 1000. For a one-class machine 900 is a good
 * start: of four good textures it marks 0.1 % or less, and 0 marks 20 to 50 %. Go as low as your
 * good surfaces stay free: of 216 flaws, 900 missed 59 % and 600 missed 35 %, with 0.08 % of the
 * good surface marked. With two classes take 0. Windows lie `coarseStep` apart, at most their size;
 * 0 lays them side by side. A smaller `fineStep` other than 0 looks again in and around the
 * defects, at that step. The wavelets wrap around, so a few pixels at the edges of the image see
 * the opposite edge. */
OVRA_API int ovraDetectTextureDefect(ClassificationSessionHandle* session,
                                     GRImage_struct* destination, const GRImage_struct* source,
                                     const ROI_struct* roi, int32_t coarseStep, int32_t fineStep,
                                     uint8_t defectValue, double minimumScore);

OVRA_END
