/* Training the sessions of ovra/classification.h, and how well they have learnt.
 *
 * A training replaces the session's engine; a refused one changes nothing. Reports list the classes
 * in the order of their names and go to ovraDispose. */
#pragma once

#include "ovra/classification.h"

OVRA_BEGIN

typedef enum NearestNeighborMethod_enum {
  OVRA_NEAREST_SAMPLE = 0,
  OVRA_K_NEAREST_SAMPLES = 1, /* they vote; in a tie the class of the nearest voter wins */
  OVRA_NEAREST_CLASS_MEAN = 2
} NearestNeighborMethod_enum;

typedef enum NearestNeighborMetric_enum {
  OVRA_METRIC_MAXIMUM = 0, /* of the features' absolute differences */
  OVRA_METRIC_SUM = 1,
  OVRA_METRIC_EUCLIDEAN = 2
} NearestNeighborMetric_enum;

typedef struct NearestNeighborOptions_struct {
  uint32_t method, metric;
  /* For the vote: at least 3, and no more than any class has samples, an emptied class included. */
  int32_t k;
} NearestNeighborOptions_struct;

typedef struct NearestNeighborClassInfo_struct {
  char* className;
  float largestDeviation; /* the largest standard deviation of a feature that is compared */
  uint32_t sampleCount;
} NearestNeighborClassInfo_struct;

typedef struct NearestNeighborTrainingReport_struct {
  float** classDistances; /* [i][j]: between two class means; 0 for a class without samples */
  NearestNeighborClassInfo_struct* classes;
  uint32_t classCount;
} NearestNeighborTrainingReport_struct;

/* NULL options stand for {OVRA_NEAREST_SAMPLE, OVRA_METRIC_SUM, 3}. */
OVRA_API NearestNeighborTrainingReport_struct* ovraTrainNearestNeighborClassifier(
    ClassificationSessionHandle* session, const NearestNeighborOptions_struct* options);

/* Those of the last training, which was such a one. */
OVRA_API int ovraGetNearestNeighborOptions(const ClassificationSessionHandle* session,
                                           NearestNeighborOptions_struct* options);

typedef enum SVMModelType_enum {
  OVRA_SVM_C = 0,        /* two classes or more; errors are penalised by `cost` */
  OVRA_SVM_NU = 1,       /* the same, governed by `nu` */
  OVRA_SVM_ONE_CLASS = 2 /* exactly one class; tells it from everything else */
} SVMModelType_enum;

typedef struct LabelWeight {
  const char* className; /* of the session */
  double weight;
} LabelWeight;

/* {type, 0.001, 100000, 0.1, 1, 1, NULL, 0} is a good start. */
typedef struct SVMModelOptions_struct {
  uint32_t modelType; /* SVMModelType_enum */
  double tolerance;   /* of the solver */
  /* Training fails when a pair of classes needs this many steps; 1 to 2^31 - 1. */
  uint32_t iterationSetting;
  /* Above 0 and at most 1, for one class below 1: about the share of the samples that may lie
   * within or beyond the margin. For a pair of classes, keep it below twice the smaller one's
   * share; a larger one need not be refused, but gives a poor model. So does one that is too small:
   * where more than a tenth of two classes overlap in one or two features, 0.1 guesses (50 % right,
   * where OVRA_SVM_C has 84 %). About three times the share that overlaps is good. */
  double nu;
  uint32_t solverFlag; /* 1: settled samples are set aside for a while, which is faster; or 0 */
  double cost;
  const LabelWeight* classWeights; /* factors of `cost` for single classes */
  int32_t classWeightCount;
} SVMModelOptions_struct;

typedef enum SVMKernelType_enum {
  OVRA_KERNEL_LINEAR = 0,      /* x . z */
  OVRA_KERNEL_POLYNOMIAL = 1,  /* (gamma x . z + coefficient) ^ degree */
  OVRA_KERNEL_GAUSSIAN = 2,    /* exp(-|x - z|^2 / (2 sigma^2)) */
  OVRA_KERNEL_RADIAL_BASIS = 3 /* exp(-gamma |x - z|^2) */
} SVMKernelType_enum;

/* Colour and texture features are brought to about 0 to 1 first. Others are taken as they are, so
 * scale your own alike. The area of particles, in pixels at any weight but 0, drowns their shape:
 * to tell sizes apart, take nearest neighbours. {OVRA_KERNEL_RADIAL_BASIS, 1, 3, 0, 1, 10} is a
 * good start, but textures and long vectors of your own need a smaller `gamma`: by 144 gradient
 * features, 52 % of handwritten digits are told right at 3, and 95 % at 0.3. */
typedef struct SVMKernelOptions_struct {
  uint32_t kernelType; /* SVMKernelType_enum */
  int32_t degree;      /* at least 1 */
  double gamma;        /* above 0 */
  double coefficient;
  double sigma;     /* above 0 */
  double cacheSize; /* megabytes of kernel values for each core at work; below 4095 */
} SVMKernelOptions_struct;

typedef struct SVMClassInfo_struct {
  char* className;
  float largestDeviation;
  uint32_t sampleCount, supportVectorCount;
} SVMClassInfo_struct;

typedef struct SVMClassPairValues_struct {
  /* Row by row: 500 times the width of the margin between two classes, but from OVRA_SVM_C always
   * 1000. 0 on the diagonal and for a class without samples. */
  float* values;
  uint32_t width, height;
} SVMClassPairValues_struct;

typedef struct SVMTrainingReport_struct {
  SVMClassInfo_struct* classes;
  uint32_t classCount;
  SVMClassPairValues_struct* classPairValues; /* NULL from a one-class machine */
} SVMTrainingReport_struct;

/* Several classes are told apart by the votes of all their pairs. The model does not depend on the
 * number of cores or on the size of the cache. */
OVRA_API SVMTrainingReport_struct* ovraClassificationTrainSVM(
    ClassificationSessionHandle* session, const SVMModelOptions_struct* modelOptions,
    const SVMKernelOptions_struct* kernelOptions);

typedef struct ClassifierAccuracyReport_struct {
  uint32_t classCount;
  float accuracy; /* 0 to 1, or NaN without samples */
  char** classNames;
  /* For each class the share of right answers: among those that name it, and among those for its
   * samples. NaN where there are none. */
  double* predictiveValues;
  double* classRates;
  uint32_t** confusionMatrix; /* [true class][answer]: the number of samples */
} ClassifierAccuracyReport_struct;

/* Classifies the session's own samples, which flatters: the nearest sample is right unless classes
 * share one, and a one-class machine always is, as its "Unknown" counts as its class. */
OVRA_API ClassifierAccuracyReport_struct* ovraGetClassifierAccuracy(
    const ClassificationSessionHandle* session);

OVRA_END
