/* The setups of ovra/sample_matching.h as records, and its searches on services arrays. */
#pragma once

#include "gw/types.h"
#include "ovra/sample_matching.h"

OVRA_BEGIN

struct Array1D;

typedef struct ShiftLearnOptions2 {
  LearnPatternShiftOptions given;
  uint32_t roundsCounts;
  double reserved[8];
} ShiftLearnOptions2;

typedef struct RotationLearnOptions2 {
  LearnPatternRotationOptions given;
  uint32_t roundsCounts;
  double reserved[8];
} RotationLearnOptions2;

typedef struct LearnSetup2 {
  uint32_t learnMode;
  ShiftLearnOptions2 shift;
  RotationLearnOptions2 rotation;
} LearnSetup2;

typedef struct GW_MatchSetup2 {
  int32_t searchLevel, window, candidateCount, reductionFactor, subpixelSteps;
  double subpixelTolerance;
  int32_t angleStep;
  double rotationValue, reserved[8];
  uint32_t mode;
  int32_t minimumContrast;
  uint32_t subpixel, hasRanges;
  uint16_t sectors[60]; /* 1 where a range reaches into these 6 degrees */
  int32_t rangeCount;
  RotationAngleRange ranges[60]; /* within one turn; one that passes 0 has lower above upper */
  uint8_t degrees[360];          /* 1 for the allowed ones */
} GW_MatchSetup2;

/* From the bytes of a setup. They return the code in `error`; each has a short name too. */
OVRA_API int Priv_GetPM2LearnSetupDataFromString(GWHandle setup, LearnSetup2* record,
                                                 GW_Error_struct* error);
OVRA_API int Priv_GPMLSDFS(GWHandle setup, LearnSetup2* record, GW_Error_struct* error);
OVRA_API int Priv_GetPM2MatchSetupDataFromString(GWHandle setup, GW_MatchSetup2* record,
                                                 GW_Error_struct* error);
OVRA_API int Priv_GPMMSDFS(GWHandle setup, GW_MatchSetup2* record, GW_Error_struct* error);

/* ovraMatchPattern2 and ovraRefineMatches. The arrays hold the clusters of GW_MatchPattern4, with
 * a services array of five corners in each. */
OVRA_API int Ord_303(const GRImage_struct* image, const GRImage_struct* templateImage,
                     const MatchPatternOptions_struct* options, const Rect_struct* rectangle,
                     struct Array1D* matches);
OVRA_API int Ord_304(const GRImage_struct* image, const GRImage_struct* templateImage,
                     const struct Array1D* matches, const MatchPatternOptions_struct* options,
                     struct Array1D* refined);

OVRA_END
