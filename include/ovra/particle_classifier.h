/* The options of a particle session of ovra/classification.h.
 *
 * Such a session thresholds the region of a grey image and describes its largest particle by eight
 * measures of shape that do not depend on place, angle, size or mirroring. A region that shows no
 * particle, or nothing else, has no features. Any region but one upright rectangle takes the time
 * of the whole image, 12 ms for 12 megapixels: copy the part out of a large one first. Setting any
 * option discards the training; samples keep the features that they came with. No threshold reaches
 * above 255 but the local one, so bring deeper images to 8 bits first. */
#pragma once

#include "ovra/classification.h"

OVRA_BEGIN

typedef enum ParticleThresholdType_enum {
  OVRA_PARTICLE_THRESHOLD_MANUAL = 0,
  OVRA_PARTICLE_THRESHOLD_AUTOMATIC = 1,
  OVRA_PARTICLE_THRESHOLD_LOCAL = 2
} ParticleThresholdType_enum;

/* 0 <= minimum <= maximum <= 255, whatever the image's type. At first {1, 255}, and in use. */
typedef struct ParticleManualThreshold_struct {
  float minimum, maximum;
} ParticleManualThreshold_struct;

/* The threshold is that of the pixels in the region, but of the whole image when the region is one
 * upright rectangle. At first {0, 0, 0, 255}. A session that is read from a file of an older
 * version with this threshold works it out as for bright particles, until it is written. Train one
 * of an earlier release anew if it uses method 3: that named all of 120 parts instead of 72. */
typedef struct ParticleAutoThresholdOptions_struct {
  uint32_t method; /* AutoThresholdMethod_enum */
  /* 0: particles reach from the threshold, at least `minimum`, to 255.
   * 1: from 0 to the threshold, at most `maximum`. */
  uint32_t polarity;
  /* As in the manual range. Give a limit between ground and parts: without one, an empty place
   * holds a particle of noise, and gets a class. */
  float minimum, maximum;
} ParticleAutoThresholdOptions_struct;

/* As in ovraLocalThreshold. At first {0, 0, 32, 32, 0.2}. In uneven light take method 1 and a
 * window as large as the largest part. */
typedef struct ParticleLocalThreshold_struct {
  /* 0, 1 or, for bright particles, 3; 2 is stored, but then fails on every image. */
  uint32_t method;
  uint32_t polarity;                 /* 0: bright particles, 1: dark ones */
  int32_t windowWidth, windowHeight; /* from 3 to the image's size */
  double deviationWeight;            /* 0 to 1 */
} ParticleLocalThreshold_struct;

typedef struct ParticleBinarizationRecord2_struct {
  uint32_t thresholdType; /* ParticleThresholdType_enum; only that one of the three is set */
  ParticleManualThreshold_struct manual;
  ParticleAutoThresholdOptions_struct automatic;
  ParticleLocalThreshold_struct local;
  uint32_t filterFlag; /* 1: particles that touch the edge of the region go */
  /* Particles go of which so many erosions by 3 x 3 leave nothing. Only U8 images take any. */
  int32_t erosionCount;
} ParticleBinarizationRecord2_struct;

/* In thousandths, at least 0 and together at most 1000; the shape has the rest. At first 0. */
typedef struct ParticleFeatureWeights_struct {
  float areaWeight; /* tells sizes apart; 100 is a good start */
  /* Tells mirror images apart, by the angle between the main axis and the longest diagonal; 100 is
   * a good start. That does for an L, a key or a plate with a cut corner. It is left to chance
   * where they coincide or two diagonals are alike, as in a flag, a plate with a hole in one corner
   * or a symmetric shape, and at 400 it outweighs the shape. */
  float angleWeight;
} ParticleFeatureWeights_struct;

/* One of the two records may be NULL. When the weights are refused, the other record stays set. */
OVRA_API int ovraSetParticleClassifierOptions2(
    ClassificationSessionHandle* session, const ParticleBinarizationRecord2_struct* binarization,
    const ParticleFeatureWeights_struct* weights);
OVRA_API int ovraGetParticleClassifierOptions2(const ClassificationSessionHandle* session,
                                               ParticleBinarizationRecord2_struct* binarization,
                                               ParticleFeatureWeights_struct* weights);

typedef struct ParticleBinarizationRecord_struct {
  uint32_t manualThreshold;           /* non-zero: manual, or else automatic */
  float manualMinimum, manualMaximum; /* with the automatic threshold always 1 and 255 */
  int32_t autoMethod;                 /* reported as -1 with the manual threshold */
  float autoMinimum, autoMaximum;
  uint32_t polarity, filterFlag;
  int32_t erosionCount;
} ParticleBinarizationRecord_struct;

/* The older pair, which knows no local threshold and cannot report a session that uses one. */
OVRA_API int ovraSetParticleClassifierOptions(ClassificationSessionHandle* session,
                                              const ParticleBinarizationRecord_struct* binarization,
                                              const ParticleFeatureWeights_struct* weights);
OVRA_API int ovraGetParticleClassifierOptions(const ClassificationSessionHandle* session,
                                              ParticleBinarizationRecord_struct* binarization,
                                              ParticleFeatureWeights_struct* weights);

OVRA_END
