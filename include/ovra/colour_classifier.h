/* Sessions of the type OVRA_CLASSIFIER_COLOR, and segmenting an image with one.
 *
 * A region of an RGB32 or HSL32 image is described by 520 features: 256 bins of hue and 256 of
 * saturation, each set summing to about 65535, and 8 of luminance that sum to an eighth of that. A
 * bin that holds more than 65,537 pixels wraps around to a small value: keep regions of even colour
 * below 256 x 256 pixels. Keep grey background out of them, as its hue is noise.
 *
 * The bins are compared one by one, so take samples in all the light that will occur: where red and
 * blue drifted by up to 9 %, nearest neighbours told 86 % of 13 plain colours right from samples in
 * one light, and 96 % from 20 in many. The mean L*a*b* (ovraColorHistogram2, mode 4) told all. */
#pragma once

#include "ovra/classification.h"

OVRA_BEGIN

typedef enum ColorResolution_enum {
  /* The 64 or 128 bins in which the class means differ most, and the fullest bins of each class
   * that these hardly cover. */
  OVRA_COLOR_RESOLUTION_LOW = 0,
  OVRA_COLOR_RESOLUTION_MEDIUM = 1,
  OVRA_COLOR_RESOLUTION_HIGH = 2 /* all 512 */
} ColorResolution_enum;

/* A new session has {OVRA_COLOR_RESOLUTION_HIGH, 0, 1}. */
typedef struct ColorClassifierOptions_struct {
  uint32_t colorResolution; /* ColorResolution_enum */
  uint32_t useLuminance;    /* only 1 compares the luminance too */
  uint32_t colorMode;       /* 1, which is HSL */
} ColorClassifierOptions_struct;

OVRA_API int ovraSetColorClassifierOptions(ClassificationSessionHandle* session,
                                           const ColorClassifierOptions_struct* options);
OVRA_API int ovraGetColorClassifierOptions(const ClassificationSessionHandle* session,
                                           ColorClassifierOptions_struct* options);

/* NULL stands for {32, 32, 4, 0, 0xFFFFFFFF, 0}. */
typedef struct ColorSegmentationOptions_struct {
  /* At least 2, and with the step added at most the image's. Best about the size of the samples. */
  uint32_t windowWidth, windowHeight;
  uint32_t windowStep; /* at least 1: the side of the blocks of pixels that share a window */
  /* An 8-connected region of one class with fewer or more pixels becomes unknown. */
  uint32_t minRegionArea, maxRegionArea;
  /* Other than 0: along the boundaries every pixel gets a window of its own. The label image then
   * needs a border. */
  uint16_t refineEdges;
} ColorSegmentationOptions_struct;

typedef struct ColorSegmentationLabel_struct {
  char* className; /* empty for pixels of no listed class */
  uint32_t label;  /* a pixel takes its low 8 or 16 bits */
} ColorSegmentationLabel_struct;

typedef struct ColorSegmentationReport_struct {
  /* Those that were found, in the order of the list or of the classes. After a one-class machine
   * has rejected a window, one more entry follows, without a name and with the label 0. */
  ColorSegmentationLabel_struct* labels;
  uint64_t labelCount;
} ColorSegmentationReport_struct;

/* Gives each pixel the label of the class of the window around it; the image is mirrored at its
 * edges. The label image is U8, I16 or U16 and takes the source's size. An RGB32 or HSL32 one,
 * which may be the source, becomes U8, or U16 for more than 255 labels.
 *
 * Without a list the classes count from 1 and unknown pixels are 0. With one, unknown pixels and
 * the classes that it leaves out get the label of its entry without a name, or 0; what a one-class
 * machine rejects is always 0. The region is closed, or NULL. Pixels beyond its bounds are 0, and
 * those between its outline and its bounds are 0 or, when there are unknown pixels, like those.
 *
 * Both settings run from 0 to 1000. A window that differs by less than `maxDistance` from a
 * neighbour takes its class unseen. That keeps the work on one core and pays only on even surfaces
 * with many samples, and such a class can creep across a boundary that is soft or slants; 0
 * classifies all windows, on all cores. One whose identification score is below `minimumScore` is
 * unknown, and so is one of a class named "Unknown". The report goes to ovraDispose. */
OVRA_API ColorSegmentationReport_struct* ovraSupervisedColorSegmentation(
    const ClassificationSessionHandle* session, GRImage_struct* labelImage,
    const GRImage_struct* source, const ROI_struct* roi,
    const ColorSegmentationLabel_struct* labels, uint32_t labelCount, uint32_t maxDistance,
    uint32_t minimumScore, const ColorSegmentationOptions_struct* options);

typedef enum SegmentationDistanceMode_enum {
  OVRA_SEGMENTATION_DISTANCE_MINIMUM = 0, /* the cautious one */
  OVRA_SEGMENTATION_DISTANCE_MEAN = 1
} SegmentationDistanceMode_enum;

/* Proposes a `maxDistance` for a trained session, from how near the samples of each two classes
 * come and how much neighbouring windows overlap. With fewer than two classes it is 0. TAKE A
 * QUARTER OF IT: as it is, classes creep across all boundaries but level and upright ones. Of three
 * plain colours a fifth of the picture then came out wrong, and 1 % with the quarter. */
OVRA_API int ovraGetColorSegmentationMaxDistance(const ClassificationSessionHandle* session,
                                                 const ColorSegmentationOptions_struct* options,
                                                 uint32_t mode, int32_t* maxDistance);

OVRA_END
