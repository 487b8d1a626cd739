/* Geometric matching and contour templates for the graphical environment; ovra/geometric_match.h
 * and ovra/contour_templates.h describe them. A setup is an array of bytes: an empty one stands for
 * the defaults, and a setup function that fails leaves it empty. Options are arrays of
 * AdvancedSetupDataOption_struct, ranges of MatchRangeEntry. Of the setup functions for geometric
 * patterns, those with _v2 serve edge-point templates, the others feature-based ones. */
#pragma once

#include "gw/regions.h"
#include "ovra/contour_templates.h"
#include "ovra/geometric_match.h"

/* `fourthMode` is kept in the setup, but changes no match. */
typedef struct SearchStrategyFlags {
  uint8_t rotation, scale, occlusion, unused[2], fourthMode;
} SearchStrategyFlags;

typedef struct GW_GeometricMatch {
  PointFloat position;
  float angle, scale, score;
  GWHandle corners; /* PointFloat: four, and the first again */
  uint32_t contrastReversed;
  float occlusion, edgeFitScore, edgeProximityScore, correlationScore;
} GW_GeometricMatch;

typedef struct GeometricTemplateOffsets {
  double x, y, angle;
} GeometricTemplateOffsets;

OVRA_BEGIN

OVRA_API void GW_SetupLearnGeometricPattern(const CurveOptions* curveOptions, GWHandle setup,
                                            GW_Error_struct* error);
OVRA_API void GW_SetupLearnGeometricPattern_v2(const CurveOptions* curveOptions, GWHandle setup,
                                               GW_Error_struct* error);
OVRA_API void GW_SetupMatchGeometricPattern(const SearchStrategyFlags* flags, uint32_t subpixel,
                                            const CurveOptions* curveOptions,
                                            uint32_t useLearnCurveOptions, GWHandle setup,
                                            GWHandle ranges, GW_Error_struct* error);
OVRA_API void GW_SetupMatchGeometricPattern_v2(const SearchStrategyFlags* flags, uint32_t subpixel,
                                               const CurveOptions* curveOptions,
                                               uint32_t useLearnCurveOptions, GWHandle setup,
                                               GWHandle ranges, GW_Error_struct* error);
OVRA_API void GW_AdvancedSetupLearnGeometricPattern(GWHandle setup, GWHandle options,
                                                    GW_Error_struct* error);
/* Also takes id 16. */
OVRA_API void GW_AdvancedSetupLearnGeometricPattern_Private(GWHandle setup, GWHandle options,
                                                            GW_Error_struct* error);
OVRA_API void GW_AdvancedSetupLearnGeometricPattern_v2(GWHandle setup, GWHandle options,
                                                       GW_Error_struct* error);
OVRA_API void GW_AdvancedSetupMatchGeometricPattern(GWHandle setup, GWHandle options,
                                                    GW_Error_struct* error);
/* Any of the ids 10 to 13 and 15 to 27 switches the template's stored options off. */
OVRA_API void GW_AdvancedSetupMatchGeometricPattern_v2(GWHandle setup, GWHandle options,
                                                       GW_Error_struct* error);

/* `mask` may name no image, but is not NULL. */
OVRA_API void GW_LearnGeometricPattern_v2(GW_GRImage_struct* image, GWHandle setup,
                                          GW_GRImage_struct* mask, const PointFloat* originOffset,
                                          double angleOffset, GW_Error_struct* error);
OVRA_API void GW_LearnGeometricPattern_v3(GW_GRImage_struct* image, GWHandle setup,
                                          GW_GRImage_struct* mask, GW_GRImage_struct* weights,
                                          const PointFloat* originOffset, double angleOffset,
                                          GW_Error_struct* error);
/* Into two arrays of GW_GeometricMatch. */
OVRA_API void GW_MatchGeometricPattern_v3(GW_GRImage_struct* image,
                                          GW_GRImage_struct* templateImage, GWHandle setup,
                                          int32_t matchCount, float minimumScore, const GW_ROI* roi,
                                          uint32_t* count, GWHandle matches,
                                          GWHandle calibratedMatches, GW_Error_struct* error);

OVRA_API void GW_GetGPMTemplateInformation(GW_GRImage_struct* templateImage,
                                           GW_GRImage_struct* mask, GW_GRImage_struct* weights,
                                           GeometricTemplateOffsets* offsets,
                                           CurveOptions* curveOptions, GWHandle matchOptions,
                                           GWHandle presets, GW_Error_struct* error);
/* The least and the greatest angle, without their fractions. */
OVRA_API void GW_PrivGetGPMTemplateLearnAngles(GW_GRImage_struct* templateImage, int32_t angles[2],
                                               GW_Error_struct* error);

OVRA_API void GW_ContourSetupLearnPattern(GW_GRImage_struct* templateImage, GWHandle setup,
                                          GWHandle options, GW_Error_struct* error);
/* An empty setup comes back as the one that was used. */
OVRA_API void GW_ContourLearn(GW_GRImage_struct* templateImage, GWHandle setup,
                              GW_GRImage_struct* mask, GW_Error_struct* error);
OVRA_API void GW_ContourSetupMatchPattern(const ContourMatchMode* mode, uint32_t subpixel,
                                          const CurveParameters* parameters,
                                          uint32_t useLearnCurveParameters, GWHandle setup,
                                          GWHandle ranges, GW_Error_struct* error);
OVRA_API void GW_ContourAdvancedSetupMatchPattern(GWHandle setup, GWHandle options,
                                                  GW_Error_struct* error);

OVRA_END
