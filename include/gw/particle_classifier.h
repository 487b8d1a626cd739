/* The options of ovra/particle_classifier.h for the sessions of gw/classification.h.
 *
 * With `set` 0 a function fills its record. Otherwise it stores it, and a threshold's record also
 * selects that threshold; a refused record changes nothing. */
#pragma once

#include "gw/classification.h"
#include "ovra/particle_classifier.h"

OVRA_BEGIN

typedef struct ParticleLocalThresholdOptions_struct {
  uint32_t method, polarity;
  double deviationWeight;
  int32_t windowWidth, windowHeight;
} ParticleLocalThresholdOptions_struct;

typedef struct ParticleFilterOptions_struct {
  uint8_t filterFlag;
  int32_t erosionCount;
} ParticleFilterOptions_struct;

/* The older record, without a local threshold. */
typedef struct ParticleBinarizationOptions_struct {
  int32_t autoMethod; /* -1 for the manual threshold */
  uint32_t polarity;
  float manualMinimum, manualMaximum, autoMinimum, autoMaximum;
  uint8_t filterFlag;
  int32_t erosionCount;
} ParticleBinarizationOptions_struct;

OVRA_API void GW_ClassificationParticleBinarizationManualThresholdOptions(
    const ClassificationSessionNumber* session, ParticleManualThreshold_struct* record, uint8_t set,
    GW_Error_struct* error);
OVRA_API void GW_ClassificationParticleBinarizationAutoThresholdOptions(
    const ClassificationSessionNumber* session, ParticleAutoThresholdOptions_struct* record,
    uint8_t set, GW_Error_struct* error);
OVRA_API void GW_ClassificationParticleBinarizationLocalThresholdOptions(
    const ClassificationSessionNumber* session, ParticleLocalThresholdOptions_struct* record,
    uint8_t set, GW_Error_struct* error);
OVRA_API void GW_ClassificationParticleBinarizationOptions(
    const ClassificationSessionNumber* session, ParticleBinarizationOptions_struct* record,
    uint8_t set, GW_Error_struct* error);
OVRA_API void GW_ClassificationParticleMorphologyOptions(const ClassificationSessionNumber* session,
                                                         ParticleFilterOptions_struct* record,
                                                         uint8_t set, GW_Error_struct* error);
OVRA_API void GW_ClassificationParticleOptions(const ClassificationSessionNumber* session,
                                               ParticleFeatureWeights_struct* record, uint8_t set,
                                               GW_Error_struct* error);

/* Gives a ParticleThresholdType_enum. */
OVRA_API void GW_ClassificationParticleGetThresholdMethod(
    const ClassificationSessionNumber* session, uint32_t* thresholdType, GW_Error_struct* error);

OVRA_END
