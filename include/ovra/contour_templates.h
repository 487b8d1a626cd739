/* A contour template lets ovraContourComputeDistances find the master wherever it lies in the
 * target, with a score of 800 or more. ovra/geometric_match.h describes the matcher.
 *
 * Under perspective, a lens or oblong pixels, correct both images first
 * (ovraCorrectCalibratedImage). Otherwise a good part that lies turned is another shape in pixels,
 * and up to 4.6 units off where its true defect is 1.2; on corrected images only the defect is
 * reported. */
#pragma once

#include "ovra/contour_analysis.h"
#include "ovra/match_records.h"

typedef struct ContourMatchMode {
  uint32_t rotation, scale, occlusion; /* flags */
} ContourMatchMode;

typedef enum MatchRangeKind_enum {
  OVRA_RANGE_ANGLE = 0,    /* degrees; any number of them */
  OVRA_RANGE_SCALE = 1,    /* percent; at most one */
  OVRA_RANGE_OCCLUSION = 2 /* percent; at most one; default 0 to 25 */
} MatchRangeKind_enum;

typedef struct MatchRangeEntry {
  uint32_t kind;
  double low, high;
} MatchRangeEntry;

OVRA_BEGIN

/* From the curve parameters of the image's contour. `options` is never NULL. Its ids 0 to 8 are
 * the fields of CurveOptions, 9 to 13 those of GHTAdvancedLearnOptions_struct, and 14 set to 1
 * uses all edge points. */
OVRA_API SetupData_struct* ovraContourSetupLearnPattern(
    const GRImage_struct* templateImage, const AdvancedSetupDataOption_struct* options,
    uint32_t optionCount);
/* Learns the edges within 2 pixels of the image's contour. An empty setup is the default one.
 * `mask` may be NULL; within that band, its value 1 removes edge points and 2 adds one. */
OVRA_API int ovraContourLearn(GRImage_struct* templateImage, const SetupData_struct* learnSetup,
                              const GRImage_struct* mask);

/* A NULL mode is rotation alone, and NULL parameters are the defaults. */
OVRA_API SetupData_struct* ovraContourSetupMatchPattern(
    const ContourMatchMode* mode, uint32_t subpixel, const CurveParameters* parameters,
    uint32_t useLearnCurveParameters, const MatchRangeEntry* ranges, uint32_t rangeCount);
/* Applies match options. To find the master in every part, set the five of ovra/geometric_match.h
 * and learn with id 13 at 1: without, 5 of 86 parts are judged wrong. Leave id 25 at 0: above it
 * the master is fitted to the defects too, and a burr of 5.4 pixels reads half a pixel less. Learn
 * templates from older files anew: good parts then lie half as far from their master. The record is
 * one of ovraContourSetupMatchPattern, or zeros: its `data` is then the caller's to release. */
OVRA_API int ovraContourAdvancedSetupMatchPattern(SetupData_struct* matchSetup,
                                                  const AdvancedSetupDataOption_struct* options,
                                                  uint32_t optionCount);

OVRA_END
