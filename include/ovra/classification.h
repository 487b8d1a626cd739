/* Classifiers: sessions, their samples, classifying, and classifier files.
 *
 * Create a session, set its options, add samples, train it (ovra/classifier_training.h) and
 * classify. Whatever changes samples or options discards the training; a call that is refused
 * changes nothing. Any number of threads may classify with one session at once.
 *
 * Classes are listed in the order of their names, compared as signed bytes. A class that has lost
 * its last sample keeps its row in training and accuracy reports until the session is read from a
 * file. Sessions and reports go to ovraDispose. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

typedef struct ClassificationSessionHandle ClassificationSessionHandle;

typedef enum ClassificationSessionType_enum {
  OVRA_CLASSIFIER_CUSTOM = 0,   /* the caller's own feature vectors */
  OVRA_CLASSIFIER_PARTICLE = 1, /* the shape of the largest particle; set its threshold first */
  OVRA_CLASSIFIER_COLOR = 2,
  OVRA_CLASSIFIER_TEXTURE_DEFECT = 3
} ClassificationSessionType_enum;

typedef enum ClassificationEngineType_enum {
  OVRA_ENGINE_NONE = 0,
  OVRA_ENGINE_NEAREST_NEIGHBOR = 1,
  OVRA_ENGINE_SUPPORT_VECTOR_MACHINE = 2
} ClassificationEngineType_enum;

/* `type` is a ClassificationSessionType_enum. */
OVRA_API ClassificationSessionHandle* ovraCreateClassifier(uint32_t type);

/* A custom session takes a vector, finite and as long as its first one; an image is optional there
 * and only kept as a thumbnail. The other kinds take a size of 0 and an image. The region is
 * closed, or NULL for the whole image. The class name is not empty. */
OVRA_API int ovraAddClassifierSample(const GRImage_struct* image,
                                     ClassificationSessionHandle* session, const ROI_struct* roi,
                                     const char* className, const double* featureVector,
                                     uint32_t vectorSize);

/* Samples are numbered from 0 in the order of their arrival, and move up when one is deleted. In a
 * texture-defect session an index stands for a whole training image. -1 deletes all samples, even
 * those of a classify-only session, which is then of no more use. */
OVRA_API int ovraDeleteClassifierSample(ClassificationSessionHandle* session, int32_t index);
OVRA_API int ovraRelabelClassifierSample(ClassificationSessionHandle* session, int32_t index,
                                         const char* className);

typedef struct ClassificationSampleInfo_struct {
  char* className;
  double* featureVector; /* of custom and colour sessions */
  uint32_t featureVectorSize;
  /* At most 64 pixels a side, but a texture's training image whole. May be NULL. It goes with the
   * record. */
  GRImage_struct* sampleImage;
} ClassificationSampleInfo_struct;

/* The index -1 only counts, and gives an empty record. `sampleCount` may be NULL. */
OVRA_API ClassificationSampleInfo_struct* ovraGetClassifierSampleInfo(
    const ClassificationSessionHandle* session, int32_t index, int32_t* sampleCount);

typedef struct ClassScoreEntry_struct {
  char* className;
  /* A distance: the smaller, the better. Nearest neighbour: to the class's nearest sample or its
   * mean, for colours scaled to about 1000. Support-vector machine: 0 to 1000, by how clearly the
   * class wins its pairs; for one class, 0 inside it and else the distance to its boundary. */
  float score;
} ClassScoreEntry_struct;

typedef struct ClassificationReport_struct {
  /* "Unknown" for what a one-class machine rejects. Empty, with scores of 0, when a particle
   * session finds no particle. */
  char* className;
  /* The classification score, 0 to 1000: the lead over the runner-up in distance. From a machine it
   * is 1000 (won - lost) / won, of the pairs that the class forms with the others. */
  float firstScore;
  /* The identification score, 0 to 1000: the likeness to the class. Nearest neighbours name a class
   * for anything, so refuse unknown parts by this. Of three kinds of parts the known had 940 or
   * more, and others mostly less than 900. The more kinds there are, the nearer an unknown part
   * comes to one: of 20 shapes, 970 refused three in four unknown and one in 750 known ones. It is
   * 0 from the largest distance between two class means on, or with one class from 1 on. For
   * "Unknown" it grows with the distance from the class. */
  float secondScore;
  ClassScoreEntry_struct* classScores; /* of the classes that have samples */
  uint32_t classScoreCount;
} ClassificationReport_struct;

/* Takes a vector and no image for a custom session, and an image and a size of 0 for a particle or
 * colour session. Of samples that are equally near, the earlier one counts. */
OVRA_API ClassificationReport_struct* ovraClassify(const GRImage_struct* image,
                                                   const ClassificationSessionHandle* session,
                                                   const ROI_struct* roi,
                                                   const double* featureVector,
                                                   uint32_t vectorSize);

typedef struct AdvancedScoreEntry_struct {
  char* className;
  float value;    /* the distance */
  uint32_t index; /* of the sample; with class means, of the class */
} AdvancedScoreEntry_struct;

typedef struct AdvancedClassificationReport_struct {
  char* className;
  float firstScore, secondScore;
  ClassScoreEntry_struct* classScores;
  uint32_t classScoreCount;
  /* Nearest first: the 10 nearest samples, or the k that vote, and the nearest one of every other
   * class. A support-vector machine lists none. */
  AdvancedScoreEntry_struct* entries;
  uint32_t entryCount;
} AdvancedClassificationReport_struct;

/* The same with the nearest samples, for custom and colour sessions. */
OVRA_API AdvancedClassificationReport_struct* ovraAdvanceClassify(
    const GRImage_struct* image, const ClassificationSessionHandle* session, const ROI_struct* roi,
    const double* featureVector, uint32_t vectorSize);

typedef enum WriteClassifierFileMode_enum {
  OVRA_CLASSIFIER_WRITE_ALL = 0,
  /* Only what a trained session needs to classify. The session itself is reduced to that too: it
   * then refuses to be changed, trained, written or asked for its samples. */
  OVRA_CLASSIFIER_WRITE_CLASSIFY_ONLY = 1
} WriteClassifierFileMode_enum;

/* The description has at most 255 bytes and may be NULL. Texts are in code page 1252. */
OVRA_API int ovraWriteClassifierFile(ClassificationSessionHandle* session, const char* path,
                                     uint32_t mode, const char* description);

typedef enum ReadClassifierFileMode_enum {
  OVRA_CLASSIFIER_READ_ALL = 0, /* replaces the session, whatever its kind */
  /* These two need a file of the session's kind that is not classify-only, and discard the
   * training. Samples are added as they were measured, whatever the session's options; only the
   * training images of a texture are cut anew. */
  OVRA_CLASSIFIER_READ_SAMPLES = 1,
  OVRA_CLASSIFIER_READ_OPTIONS = 2
} ReadClassifierFileMode_enum;

/* Returns the session, or with a NULL session a new one. The outputs may be NULL; `description`
 * has room for 256 bytes. */
OVRA_API ClassificationSessionHandle* ovraReadClassifierFile(ClassificationSessionHandle* session,
                                                             const char* path, uint32_t mode,
                                                             uint32_t* sessionType,
                                                             uint32_t* engineType,
                                                             char* description);

OVRA_END
