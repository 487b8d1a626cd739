/* The classifiers of ovra/classification.h and ovra/classifier_training.h. A region may be NULL,
 * but no record of options. */
#pragma once

#include "gw/regions.h"
#include "ovra/classifier_training.h"

OVRA_BEGIN

/* 1 to 256, so no more sessions exist at a time; 0 names none. */
typedef uint32_t ClassificationSessionNumber;

OVRA_API void GW_ClassificationCreateCustomSession(ClassificationSessionNumber* session,
                                                   GW_Error_struct* error);
OVRA_API void GW_ClassificationCreateParticleSession(ClassificationSessionNumber* session,
                                                     GW_Error_struct* error);
OVRA_API void GW_ClassificationCreateColorSession(ClassificationSessionNumber* session,
                                                  GW_Error_struct* error);
OVRA_API void GW_ClassificationCreateTextureDefectSession(ClassificationSessionNumber* session,
                                                          GW_Error_struct* error);
/* Sets the number to 0. Runs even when an error comes in. */
OVRA_API void GW_ClassificationDisposeSession(ClassificationSessionNumber* session,
                                              GW_Error_struct* error);

OVRA_API void GW_ClassificationAddSample(const ClassificationSessionNumber* session,
                                         const GW_GRImage_struct* image, const GW_ROI* roi,
                                         GWHandle className, GW_Error_struct* error);
/* `features` are doubles, and the image is optional. A session of another kind takes them too, if
 * they are as many as its own. */
OVRA_API void GW_ClassificationAddCustomSample(const ClassificationSessionNumber* session,
                                               const GW_GRImage_struct* image, const GW_ROI* roi,
                                               GWHandle features, GWHandle className,
                                               GW_Error_struct* error);
OVRA_API void GW_ClassificationDeleteSample(const ClassificationSessionNumber* session,
                                            int32_t index, uint8_t deleteAll,
                                            GW_Error_struct* error);
OVRA_API void GW_ClassificationRelabelSample(const ClassificationSessionNumber* session,
                                             int32_t index, GWHandle className,
                                             GW_Error_struct* error);
/* The index -1 only counts. The image, which is optional, takes the sample's type and pixels. */
OVRA_API void GW_ClassificationSampleInfo(const ClassificationSessionNumber* session,
                                          GW_GRImage_struct* image, int32_t index,
                                          GWHandle features, GWHandle className,
                                          int32_t* sampleCount, GW_Error_struct* error);

typedef struct GW_ClassScore {
  GWHandle className;
  float score;
} GW_ClassScore;

typedef struct GW_SampleScore {
  GWHandle className;
  float value;
  uint32_t index;
} GW_SampleScore;

/* `classScores` are GW_ClassScore and `sampleScores` GW_SampleScore. */
OVRA_API void GW_ClassificationClassify(const ClassificationSessionNumber* session,
                                        const GW_GRImage_struct* image, const GW_ROI* roi,
                                        GWHandle className, float* firstScore, float* secondScore,
                                        GWHandle classScores, GW_Error_struct* error);
OVRA_API void GW_ClassificationAdvanceColorClassify(const ClassificationSessionNumber* session,
                                                    const GW_GRImage_struct* image,
                                                    const GW_ROI* roi, GWHandle className,
                                                    float* firstScore, float* secondScore,
                                                    GWHandle classScores, GWHandle sampleScores,
                                                    GW_Error_struct* error);
OVRA_API void GW_ClassificationClassifyCustom(const ClassificationSessionNumber* session,
                                              GWHandle features, GWHandle className,
                                              float* firstScore, float* secondScore,
                                              GWHandle classScores, GW_Error_struct* error);
OVRA_API void GW_ClassificationClassifyCustom_V2(const ClassificationSessionNumber* session,
                                                 GWHandle features, GWHandle className,
                                                 float* firstScore, float* secondScore,
                                                 GWHandle classScores, GWHandle sampleScores,
                                                 GW_Error_struct* error);

typedef struct GW_NearestNeighborClassInfo {
  GWHandle className;
  float largestDeviation;
  uint32_t sampleCount;
} GW_NearestNeighborClassInfo;

/* `classDistances` is a table of floats, and `classes` are GW_NearestNeighborClassInfo. */
OVRA_API void GW_ClassificationTrainKNN(const ClassificationSessionNumber* session,
                                        const NearestNeighborOptions_struct* options,
                                        GWHandle classDistances, GWHandle classes,
                                        GW_Error_struct* error);
OVRA_API void GW_ClassificationGetKNNOptions(const ClassificationSessionNumber* session,
                                             NearestNeighborOptions_struct* options,
                                             GW_Error_struct* error);

typedef struct GW_LabelWeight {
  GWHandle className;
  double weight;
} GW_LabelWeight;

typedef struct GW_SVMModelOptions {
  uint32_t modelType;
  double tolerance;
  uint32_t iterationSetting;
  double nu;
  uint32_t solverFlag;
  double cost;
  GWHandle classWeights; /* of GW_LabelWeight */
} GW_SVMModelOptions;

typedef struct GW_SVMClassInfo {
  GWHandle className;
  float largestDeviation;
  uint32_t sampleCount, supportVectorCount;
} GW_SVMClassInfo;

/* `classPairValues` is a table of floats, which a one-class machine leaves alone, and `classes`
 * are GW_SVMClassInfo. */
OVRA_API void GW_ClassificationTrainSVM(const ClassificationSessionNumber* session,
                                        const GW_SVMModelOptions* modelOptions,
                                        const SVMKernelOptions_struct* kernelOptions,
                                        GWHandle classPairValues, GWHandle classes,
                                        GW_Error_struct* error);
OVRA_API void GW_ClassificationGetSVMOptions(const ClassificationSessionNumber* session,
                                             GW_SVMModelOptions* modelOptions,
                                             SVMKernelOptions_struct* kernelOptions,
                                             GW_Error_struct* error);

/* A list of strings, a table of uint32_t and two lists of doubles; all empty after a failure. */
OVRA_API void GW_ClassificationAccuracy(const ClassificationSessionNumber* session, float* accuracy,
                                        GWHandle classNames, GWHandle confusionMatrix,
                                        GWHandle predictiveValues, GWHandle classRates,
                                        GW_Error_struct* error);

/* Deals the samples of each class into `foldCount` folds, at least 2, and classifies each fold
 * after a training on the others, with the options of the session's last training. The accuracy is
 * 0 to 1000; no folds give NaN. The deal is random, and another one at each call of a thread. */
OVRA_API void GW_ClassificationCrossValidationAccuracy(const ClassificationSessionNumber* session,
                                                       int32_t foldCount, double* accuracy,
                                                       GW_Error_struct* error);

/* Class names and descriptions are in code page 1252, and in the NG forms in UTF-8; a file of the
 * other encoding is converted. A number that names no session gets a new one. */
OVRA_API void GW_ClassificationWriteClassifierFile(const ClassificationSessionNumber* session,
                                                   GWHandle path, uint32_t mode,
                                                   GWHandle description, GW_Error_struct* error);
OVRA_API void GW_ClassificationWriteClassifierFileNG(const ClassificationSessionNumber* session,
                                                     GWHandle path, uint32_t mode,
                                                     GWHandle description, GW_Error_struct* error);
OVRA_API void GW_ClassificationReadClassifierFile(ClassificationSessionNumber* session,
                                                  GWHandle path, uint32_t mode,
                                                  GWHandle description, uint32_t* sessionType,
                                                  uint32_t* engineType, GW_Error_struct* error);
OVRA_API void GW_ClassificationReadClassifierFileNG(ClassificationSessionNumber* session,
                                                    GWHandle path, uint32_t mode,
                                                    GWHandle description, uint32_t* sessionType,
                                                    uint32_t* engineType, GW_Error_struct* error);

OVRA_END
