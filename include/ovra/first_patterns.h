/* The first generation of pattern matching, which compares a few hundred pixels of U8 images.
 * ovraMatchPattern4 is more exact and finds more. */
#pragma once

#include "ovra/match_records.h"

OVRA_BEGIN

/* Attaches a template to the image, in place of all other pattern templates; those are lost after
 * a failure too, unless memory ran out. The image is at least 8 x 8, with two grey levels of more
 * than 10 pixels each. `learnMode` is 1 for shifted matches, 2 for turned ones, and 0 or 3 for
 * both; a mode with neither bit is 1. */
OVRA_API int ovraLearnPattern(GRImage_struct* image, uint32_t learnMode);

/* Returns the matches, the best first, and their number in `matchCount`, which may be null. Free
 * them with ovraDispose; null is a failure. Any number of threads may match one template at a time.
 *
 * `rectangle` is where the template may lie; null, or one that misses the image, is all of it. A
 * shifted template must fit into it. Of a turned one, a learnt circle must, and seven eighths of
 * the samples.
 *
 * The position is that of the template's pixel (width / 2, height / 2). Of two matches nearer than
 * 20 pixels only the better is reported. Scores move in steps of a few per cent, and those near
 * 1000 say little about which match is best. A turned copy with fine texture can score 400. So ask
 * for 600, with a `matchFactor` of 1000000: of 1,500 turned cuts of photographs that finds 1,440,
 * and the defaults find 1,390. For one match, factors below 30000 change nothing. The sub-pixel
 * option brings positions from 0.4 to 0.1 pixel, and those of turned matches from 0.7 to 0.5; their
 * angles, whole degrees without it, stay half a degree off. A turned match now and then settles 2
 * or 3 pixels beside its part, and scores lower there. Round parts with a small mark mostly come at
 * a wrong angle.
 *
 * Angle ranges lose their fractions and span at most 360; write one through 0 as (-10, 10) or
 * (350, 370), as (350, 10) finds nothing. One of a single angle allows those up to 6 degrees away.
 * Matches outside them are dropped last, so fewer than asked for may be left.
 *
 * A line UseLumeno50PMShift=1 in /etc/zrlumeno/settings makes shifted searches follow only two
 * candidates for each match asked for, and at least 20: they get faster and miss more. */
OVRA_API PatternMatchRecord* ovraMatchPattern(const GRImage_struct* image,
                                              const GRImage_struct* templateImage,
                                              const MatchPatternOptions_struct* options,
                                              const Rect_struct* rectangle, int32_t* matchCount);

/* Files that hold an image and what ovraLearnPattern learnt of it. ovraWriteLumenoFile does that
 * for templates of every kind. */
OVRA_API int ovraSavePattern(const GRImage_struct* image, const char* fileName);
OVRA_API int ovraLoadPattern(GRImage_struct* image, const char* fileName);

OVRA_END
