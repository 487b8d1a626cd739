/* Keypoints: finding a flat, textured object in another picture, at any rotation.
 *
 *   found = ovraFastDetection(image, NULL, 30, 1);
 *   set = ovraFeatureDescription(image, found->keypoints, found->numKeypoints,
 *                                OVRA_DESCRIPTOR_FREAK);
 *   pairs = ovraFeatureMatching(setOfTheObject, set, 100, 3);
 *
 * Images are U8, I16 or U16. Descriptors have no scale: the object must appear at about the same
 * size in both pictures (a box was found at 0.8 to 1.4 times its size), so describe it at several
 * sizes if you do not know its own. Each report goes to ovraDispose, with all that it points to. */
#pragma once

#include "ovra/regions.h"

OVRA_BEGIN

/* Without keypoints, all pointers are NULL. */
typedef struct KeypointReport_struct {
  PointFloat* keypoints;
  int32_t numKeypoints;
  double* strengths;
  PointFloat* realWorldKeypoints; /* the pixel positions again if the image is not calibrated */
  int32_t* realWorldValid;        /* 1 where the calibration holds; NULL without one */
} KeypointReport_struct;

/* The pixels that have, on the circle of radius 3 around them, 9 of 16 pixels in a row that are all
 * brighter or all darker by at least `threshold`; 20 to 30 suits 8 bits, and with 0 or less every
 * pixel is one. The strength is the largest threshold that the pixel would pass, but less than the
 * highest value of the bit depth if `threshold` is. With `nonMaxSuppression`, only those stay that
 * are stronger than all eight neighbours. At most the first 65536 come back, row by row.
 *
 * `roi` is NULL or empty for the whole image. Its first contour is a rectangle, and the bounds of
 * all contours are searched; or its only contour is a rotated rectangle. A region never includes
 * the image's last column and row, and no keypoint lies within 3 pixels of the bounds. */
OVRA_API KeypointReport_struct* ovraFastDetection(const GRImage_struct* image,
                                                  const ROI_struct* roi, int32_t threshold,
                                                  int32_t nonMaxSuppression);

/* Measures of the structure tensor, the smoothed products of the gradients. */
typedef enum CornerResponse_enum {
  OVRA_CORNER_HARRIS = 0,        /* determinant - 0.04 trace^2 */
  OVRA_CORNER_DET_OVER_TRACE = 1 /* determinant / trace */
} CornerResponse_enum;

typedef struct CornerDetectionOptions_struct {
  int32_t response;   /* CornerResponse_enum; any other value finds nothing */
  int32_t windowSize; /* of the smoothing: 3, 5 or 7 */
  /* Strengths must exceed it. They are at least 1 and grow in step with the contrast, so 16 bits
   * need a higher threshold; 20 suits 8 bits. */
  double threshold;
} CornerDetectionOptions_struct;

/* The local maxima of a measure, between pixels and in any number. That of a right angle lies 0.7
 * to 1.8 pixels inside it, and those of a chessboard some 0.8 beside its corners, now on one side
 * and now on another. Neighbours of equal measure are all reported, so a corner in a drawn image
 * can come several times.
 *
 * They are found, and get their strength, on the image halved `pyramidLevels` times, and are then
 * followed down to full size. The image's shorter side is not halved below 16 pixels; a negative
 * count goes that far. `roi` is as above, but its first column and row are left out, and keypoints
 * may lie nearer to its bounds. */
OVRA_API KeypointReport_struct* ovraCornerDetection(const GRImage_struct* image,
                                                    const ROI_struct* roi,
                                                    const CornerDetectionOptions_struct* options,
                                                    int32_t pyramidLevels);

typedef enum FeatureDescriptorType_enum {
  OVRA_DESCRIPTOR_FREAK = 0, /* 512 bits; keypoints lie more than 25 pixels inside the image */
  OVRA_DESCRIPTOR_BRISK = 1  /* 387 bits, 16 pixels; so is any other value */
} FeatureDescriptorType_enum;

typedef struct FeatureDescriptor_struct {
  uint8_t* descriptor; /* always 64 bytes, the lowest bit first */
  int32_t length;      /* 64; never read */
} FeatureDescriptor_struct;

typedef struct FeatureDescriptionReport_struct {
  PointFloat* keypoints;
  int32_t numKeypoints;
  FeatureDescriptor_struct* descriptors;
} FeatureDescriptionReport_struct;

/* Describes, in their order, the keypoints that lie far enough inside. It fails if none does. */
OVRA_API FeatureDescriptionReport_struct* ovraFeatureDescription(const GRImage_struct* image,
                                                                 const PointFloat* keypoints,
                                                                 int32_t numKeypoints,
                                                                 int32_t descriptorType);

/* Keypoints of the first and the second set, rounded to whole pixels. */
typedef struct FeatureMatch_struct {
  PointFloat point1, point2;
} FeatureMatch_struct;

typedef struct FeatureMatchReport_struct {
  FeatureMatch_struct* matches; /* in the order of the first set */
  int32_t numMatches;
  double* distances; /* how many bits of the descriptors differ */
  /* 3 x 3, row after row, from the first set to the second: (x, y) goes to
   * (t[0] x + t[1] y + t[2], t[3] x + t[4] y + t[5]) / (t[6] x + t[7] y + t[8]). */
  double* transform;
} FeatureMatchReport_struct;

/* Each keypoint of `set1` and the nearest descriptor of `set2` are a candidate if they differ in at
 * most `distanceLimit` bits (above 0; 100 suits FREAK, 90 BRISK), and in at most 0.9 of the next
 * larger distance. The call fails if there is no candidate.
 *
 * Five candidates or fewer come back unverified, with the identity. Of more, those come back that
 * one perspective mapping explains: both coordinates differ by less than `tolerance`, in pixels of
 * the first set. 3 works, and 0 or less stands for it. The same input gives the same result.
 *
 * Unless 4 + candidates / 5 of them agree, and not all on one line, there is no match: the result
 * is NULL, and ovraGetLastError gives 0. Unrelated pictures can still give a handful of matches, so
 * ask for a dozen or more before taking the object as found. */
OVRA_API FeatureMatchReport_struct* ovraFeatureMatching(const FeatureDescriptionReport_struct* set1,
                                                        const FeatureDescriptionReport_struct* set2,
                                                        double distanceLimit, double tolerance);

typedef enum FeatureExtractionMethod_enum {
  /* Directions of the gradient, 0 to 180 degrees in 2 to 180 bins, weighted with |gx| + |gy|. A
   * histogram sums to 1, or is all 0. The cells come row by row. Pixels outside the region play no
   * part. Gradients are limited to 16 bits, which bends steps of more than 10922 grey values. */
  OVRA_FEATURES_HOG = 0,
  /* Which of a pixel's neighbours are brighter, a code from 0 to 255, in 2 to 256 bins, as shares
   * of the cell. Code 255 counts in bin 8, if there is one. The cells come column by column. The
   * image's outermost pixels are only neighbours. */
  OVRA_FEATURES_LBP = 1
} FeatureExtractionMethod_enum;

typedef struct FeatureVectorReport_struct {
  float* features;
  int32_t numFeatures;
} FeatureVectorReport_struct;

/* One histogram for each cell of a grid. `roi` is NULL or empty for the whole image; otherwise its
 * first contour is a rectangle, and its bounds count as far as they lie in the image.
 *
 * A cell's size is rounded down and as many cells are taken as fit, which can be more than were
 * asked for: 4 cells across 10 pixels become 5. An unknown method gives NULL and no error. */
OVRA_API FeatureVectorReport_struct* ovraFeatureExtraction(const GRImage_struct* image,
                                                           const ROI_struct* roi, int32_t bins,
                                                           int32_t cellsX, int32_t cellsY,
                                                           int32_t method);

OVRA_END
