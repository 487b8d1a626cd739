/* Feature-based templates and their sets for the graphical environment; ovra/feature_match.h
 * describes them, and gw/geometric_match.h their setups. Matches are arrays of GW_GeometricMatch,
 * features arrays of GW_GeometricFeature, labels arrays of strings. */
#pragma once

#include "gw/geometric_match.h"
#include "ovra/feature_match.h"

/* `values` holds doubles: the fields of the type's record in their order, a point as x and y. But
 * an ellipse has its major axis before its minor, an arc has its radius last, and a closed curve is
 * followed by its points. */
typedef struct GW_GeometricFeature {
  int32_t type; /* FeatureReportType_enum */
  GWHandle values;
} GW_GeometricFeature;

typedef struct TemplateMatchOptionsEntry {
  GWHandle setup;
  int32_t matchCount;
  float minimumScore;
} TemplateMatchOptionsEntry;

OVRA_BEGIN

/* `mask` may name no image, but is not NULL. */
OVRA_API void GW_LearnGeometricPattern(GW_GRImage_struct* image, GWHandle setup,
                                       GW_GRImage_struct* mask, const PointFloat* originOffset,
                                       GW_Error_struct* error);

/* Does not use calibration. Here an empty setup admits 70 to 130 percent of scale and 35 percent of
 * occlusion. */
OVRA_API void GW_MatchGeometricPattern(GW_GRImage_struct* image, GW_GRImage_struct* templateImage,
                                       GWHandle setup, int32_t matchCount, float minimumScore,
                                       const GW_ROI* roi, uint32_t* count, GWHandle matches,
                                       GW_Error_struct* error);
OVRA_API void GW_MatchGeometricPattern_v2(GW_GRImage_struct* image,
                                          GW_GRImage_struct* templateImage, GWHandle setup,
                                          int32_t matchCount, float minimumScore, const GW_ROI* roi,
                                          uint32_t* count, GWHandle matches,
                                          GWHandle calibratedMatches, GW_Error_struct* error);
/* `features` gets an array of features for each match. */
OVRA_API void GW_AdvancedMatchGeometricPattern(GW_GRImage_struct* image,
                                               GW_GRImage_struct* templateImage, GWHandle setup,
                                               int32_t matchCount, float minimumScore,
                                               const GW_ROI* roi, uint32_t* count, GWHandle matches,
                                               GWHandle calibratedMatches, GWHandle features,
                                               GW_Error_struct* error);

OVRA_API void GW_GetGeometricTemplateFeatures(GW_GRImage_struct* templateImage, GWHandle features,
                                              GW_Error_struct* error);
/* From arrays of GW_ExtractedCurve and of int32_t. */
OVRA_API void GW_GetGeometricFeaturesFromCurves(GWHandle curves, GWHandle types, GWHandle features,
                                                GW_Error_struct* error);

/* `options` holds TemplateMatchOptionsEntry: none for the defaults, one for all templates, or one
 * for each. */
OVRA_API void GW_LearnMultipleGeometricPatterns(GWHandle templateImages, GWHandle labels,
                                                GWHandle options, uint32_t* set,
                                                GW_Error_struct* error);
/* Always searches for every template. `names` says which of them get `options` for this call: one
 * entry for each name, or one for all names; without names, one entry is for all templates. */
OVRA_API void GW_MatchMultipleGeometricPatterns(GW_GRImage_struct* image, uint32_t set,
                                                GWHandle options, GWHandle names, const GW_ROI* roi,
                                                GWHandle matches, GWHandle calibratedMatches,
                                                GWHandle labels, GW_Error_struct* error);
OVRA_API void GW_ReadMultipleGeometricTemplate(uint32_t* set, const char* path,
                                               GWHandle description, GW_Error_struct* error);
OVRA_API void GW_WriteMultipleGeometricTemplate(uint32_t set, const char* path,
                                                const char* description, GW_Error_struct* error);
/* Runs after an error too. */
OVRA_API void GW_DisposeMultipleGeometricTemplate(uint32_t set, GW_Error_struct* error);
/* The host calls it for a refnum that it drops itself. Returns a code. */
OVRA_API int GW_GMMultipleTemplateClose(void* session);

OVRA_END
