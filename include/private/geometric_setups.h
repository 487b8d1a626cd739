/* The setups of geometric matching as records, for the tools that show and edit them. GHT is the
 * edge-point matcher, GPM the feature-based one. */
#pragma once

#include "gw/geometric_match.h"

/* Describes the learning and matching setups of two matchers as plain records and declares the
   functions that fill these from a setup handle. Each setup record joins one matcher's own options
   to a part that both matchers share: flags for learning, ranges for matching. The curve options
   come first in each options record, and the options first in each setup, so they lie at the very
   start of a setup record. Callers and library must agree on the order and types of the members. */
typedef struct GHTLearnOptions {
  CurveOptions curveOptions;
  double minimumScale, maximumScale, minimumAngle, maximumAngle;
  uint32_t subsamplingFactor, useAllEdgePoints;
} GHTLearnOptions;

typedef struct GPMLearnOptions {
  CurveOptions curveOptions;
  uint32_t option9;
  double option10;
  uint32_t option11, option12;
  double minFeatureStrength;
  uint32_t polylineTolerance, maxFeatureCount, polylineMinLength;
  int32_t fixed[12];
} GPMLearnOptions;

/* Both matchers' match options embed this record by value, so a new member here moves what follows
   it in both. */
typedef struct DuplicateLimits {
  double distance, angle, scale, overlap;
} DuplicateLimits;

typedef struct GHTMatchOptions {
  CurveOptions curveOptions;
  uint8_t computeCorrelationScore, option10;
  uint32_t refinementIterations;
  double refinementConvergence;
  uint32_t candidateListSize;
  /* The doubles after this byte need alignment: with the usual 8 bytes, a double, a uint32_t and
     this byte end at 13, and three bytes of padding follow. */
  uint8_t computeEdgeProximityScore;
  DuplicateLimits duplicates;
  uint8_t skipPoseRefinement, useCalibration;
  uint32_t contrastMode, searchMode, candidateFactorOverride, resultFactorOverride;
  uint32_t contourIterations, scoreMode, angleStepOverride, prepareScoreMap;
} GHTMatchOptions;

typedef struct GPMMatchOptions {
  CurveOptions curveOptions;
  uint32_t searchFeatureCount, requiredFeatureCount;
  uint8_t correlationScoreEnabled, option12;
  uint32_t refinementIterations;
  double refinementConvergence;
  uint32_t hypothesisListSize;
  uint8_t edgeProximityScoreEnabled;
  DuplicateLimits duplicates;
  uint8_t refinementDisabled, smoothCurves, useCalibration;
  int32_t fixed1, fixed2, fixed3;
  double fixed4;
  int32_t fixed5, fixed6, fixed7;
  double fixed8;
  /* Starts right after a double, so its 13 bytes are normally followed by three of padding before
     fixed10. */
  uint8_t fixed9[13];
  int32_t fixed10;
  float fixed11, fixed12;
  double fixed13, fixed14;
} GPMMatchOptions;

typedef struct GW_GeometricLearnFlags {
  uint32_t flags[4], value;
} GW_GeometricLearnFlags;

typedef struct GW_GeometricMatchRanges {
  uint32_t mode, subpixel, curveOptionsSetMask;
  /* Angles can have several ranges and are reached through a handle, while scale and occlusion
     have one each, stored in place. Copying the record therefore copies the handle and not the
     angle ranges behind it. */
  GWHandle angles;         /* GW_FloatRange, clockwise */
  GW_FloatRange scale;     /* factors */
  GW_FloatRange occlusion; /* percent */
} GW_GeometricMatchRanges;

typedef struct GW_GHTLearnSetup {
  GHTLearnOptions options;
  GW_GeometricLearnFlags rest;
} GW_GHTLearnSetup;
typedef struct GW_GPMLearnSetup {
  GPMLearnOptions options;
  GW_GeometricLearnFlags rest;
} GW_GPMLearnSetup;
typedef struct GW_GHTMatchSetup {
  GHTMatchOptions options;
  GW_GeometricMatchRanges rest;
} GW_GHTMatchSetup;
typedef struct GW_GPMMatchSetup {
  GPMMatchOptions options;
  GW_GeometricMatchRanges rest;
} GW_GPMMatchSetup;

OVRA_BEGIN

/* Each has a short name too, and returns the code in the cluster. */
OVRA_API int Priv_GetGHTLearnSetupDataFromString(GWHandle setup, GW_GHTLearnSetup* record,
                                                 GW_Error_struct* error);
OVRA_API int Priv_GGHTLSDFS(GWHandle setup, GW_GHTLearnSetup* record, GW_Error_struct* error);
OVRA_API int Priv_GetGHTMatchSetupDataFromString(GWHandle setup, GW_GHTMatchSetup* record,
                                                 GW_Error_struct* error);
/* The short names for one matcher differ only in their fifth letter, L for learning and M for
   matching, and each needs its own record type. */
OVRA_API int Priv_GGHTMSDFS(GWHandle setup, GW_GHTMatchSetup* record, GW_Error_struct* error);
OVRA_API int Priv_GetGPMLearnSetupDataFromString(GWHandle setup, GW_GPMLearnSetup* record,
                                                 GW_Error_struct* error);
OVRA_API int Priv_GGPMLSDFS(GWHandle setup, GW_GPMLearnSetup* record, GW_Error_struct* error);
OVRA_API int Priv_GetGPMMatchSetupDataFromString(GWHandle setup, GW_GPMMatchSetup* record,
                                                 GW_Error_struct* error);
OVRA_API int Priv_GGPMMSDFS(GWHandle setup, GW_GPMMatchSetup* record, GW_Error_struct* error);

OVRA_END
