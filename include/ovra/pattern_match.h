/* Finding a learnt pattern, shifted and turned, by its grey values or its gradients. */
#pragma once

#include "ovra/match_records.h"
#include "ovra/regions.h"

OVRA_BEGIN

/* A match in pixels and in the real world; the fields are those of PatternMatchRecord. Without a
 * calibration both are the same. With one, `calibratedRotation` lies above 0 and up to 360: an
 * unturned match has 360. Both rotations count counter-clockwise on the screen, whichever way the y
 * axis runs. */
typedef struct PatternMatchRecord4 {
  PointFloat position, calibratedPosition;
  float rotation, calibratedRotation;
  float scale, calibratedScale;
  float score, calibratedScore;
  PointFloat corner[4], calibratedCorner[4];
} PatternMatchRecord4;

/* Returns the best `requested` (at least 1) matches that reach `minimumScore` (0 to 1000), the best
 * first, and their number in `matchCount`. Free them with ovraDispose; null is a failure. Any
 * number of threads may match one template at a time. By grey values 800 is a good start, as the
 * shadow of a missing part can reach 700. A busy ground can resemble the part as much: of 750
 * photographs without it 331 had a place at 700 and 172 at 800 (by gradients 115 and 66). The bare
 * pads of a missing component even reach 900: mask the pads when it is learnt.
 *
 * The images are both U8, I16 or U16, and of one bit depth. `algorithm` is 1 for sample points, 2
 * for grey values, or 3 for gradient directions, which bear uneven light, though it costs them
 * precision. Where a small notch alone tells the turn of a ring, of 288 rings 27 came at a wrong
 * angle by grey values and 100 by gradients, but none by gradients that were learnt with option 107
 * at 10 and sought with 100 at 2. The template must have been learnt for the algorithm. 0 is an
 * error, and one above 3 finds nothing.
 *
 * `ranges` is never null. Its first 60 entries count, within -360 to 360 and in whole degrees.
 * Without any, or with (0, 0) alone, the template is only shifted; that needs one whose learnt
 * range starts at 0. Otherwise it is sought at the angles that are both asked for and learnt.
 *
 * `roi` is null or starts with a plain or rotated rectangle. The template's centre is sought
 * within it, and pixels outside its bounding box count as 0, so leave room for the whole template,
 * ground and all: when turned, for its diagonal. With option 100 at 2, 16 of 30 gears were reported
 * some teeth off in regions of the template's own size, and 1 with that room. A plain rectangle
 * that misses the image stands for the whole image. With algorithm 1, a rotated one must also hold
 * the point half a template to the left of and above the centre, and so misses one part in nine
 * whose centre lies inside.
 *
 * Options that are stored with the template apply unless one of 0 to 8 and 100 to 115 is given;
 * of the others only 200 then counts. Algorithm 1 is ovraMatchPattern3, whose rules for ranges and
 * regions hold. It takes 200, and as 0 to 8 the rotation options of GW_AdvancedSetupMatchPattern2:
 * 1 asks for sub-pixel precision. Those of algorithms 2 and 3, with their defaults:
 *
 *   100   -1  The pyramid level to start at, 0 to 10; -1 is the learnt one, or a lower one where a
 *             mask or a narrow shape leaves too little there. A turned search cannot start below
 *             the learnt initial level. 2 takes twice as long, but finds what the coarse levels
 *             hide: a pattern under a hard shadow, the detail that tells how a round part is
 *             turned, or a part on a busy ground (741 of 750 cuts of photographs, instead of 724).
 *   103    0  1 refines further, and IS WHAT GIVES SUB-PIXEL PRECISION: about 0.05 pixel and degree
 *             instead of 0.2. Only the best `requested` + 25 candidates go on.
 *   104    0  Its steps, of which at most 1000 are taken; 0 is 20, or 150 with a tolerance. Give
 *             100: they take no longer and leave no match more than 0.06 pixel off, where 20 leave
 *             one in a thousand 0.7 pixel and 1 degree off.
 *   105    0  Its tolerance, in tenths of a pixel and a degree. A match whose steps do not get this
 *             small, from the 17th on, is dropped.
 *   106    0  The candidates kept on the start level, at most 65536; 0 is 200, or 300 when turned.
 *             A turned search adds up to 100 further places, and 3 for each match after the first.
 *             Raise it for many matches, or give -1, with which a turned search derives it but
 *             keeps at least those 300.
 *   107    0  Divides the number of candidates that go on to each finer level.
 *   108    6  The degrees between the angles tried on the start level, 3 to 360.
 *   109    1  0 searches only where the template's bounding box lies within the region's. For a
 *             template that fills much of the image, that can be ten times as fast; but a part
 *             whose box just leaves it is reported where it fits, perhaps a degree off.
 *   111   20  Of two matches nearer than this many pixels, and
 *   112   10  than this many degrees, the weaker is dropped. Mind that -1 means ANY distance or
 *             angle, as 360 does: with 111 alone at -1, only one of all parts that lie alike is
 *             left. With both at -1 the rule is off.
 *   113   20  The percentage of the template by which two matches may overlap. 111 to 113 are
 *             applied before the refinement, so lax values can report one part twice.
 *   114   25  The MiB of turned samples that the template keeps between calls; -1 is 100. A
 *             search that must make them first takes ten times as long or more, if they are large.
 *   115    0  1 frees them after the call.
 *   116    1  0 keeps the scores of the search instead of scoring at the final pose. By gradients
 *             a good part that is turned can then score 190, and 550 on average.
 *   117    1  That score interpolates; any other value takes the nearest pixel.
 *   118    0  1 leaves up to 30 % of the template out of it, where a part is covered.
 *   200    0  1 keeps on `image` what ovraCalculateDefectMap needs.
 *   1001   0  If not 0, the start level is at most the highest learnt one plus this.
 *
 * With option 106 at -1, candidates are kept in clusters. For grey values (and gradients), 1002
 * (1006) is the further clusters for each match, 1003 (1007) their size, 1004 (1008) a number of
 * extra ones, and 1005 (1009) their radius in sides of the template; the defaults are 1.3, 13, 15
 * and 0.7 (2, 25, 50 and 0.7). Option 102 must be 0 to 255 but has no effect; other ids are
 * ignored. */
OVRA_API PatternMatchRecord4* ovraMatchPattern4(
    const GRImage_struct* image, const GRImage_struct* templateImage, uint32_t algorithm,
    int32_t requested, float minimumScore, const RotationAngleRange* ranges, int32_t rangeCount,
    const ROI_struct* roi, const AdvancedSetupDataOption_struct* options, int32_t optionCount,
    int32_t* matchCount);

OVRA_END
