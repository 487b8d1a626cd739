/* Regions from masks and labels, masks from regions, and regions that follow a part. */
#pragma once

#include "ovra/regions.h"

OVRA_BEGIN

/* A polygon around each 8-connected particle of a U8 mask, at the mask's offset. Holes are not
 * traced, so the region covers them. `complete`, which may be NULL, is 1 unless there were more
 * than 2^31 - 1 points. Release the region with ovraDispose. */
OVRA_API ROI_struct* ovraMaskToROI(const GRImage_struct* mask, int32_t* complete);

/* Writes the whole U8 mask: `value` on the region, and 0 or `outsideValue` elsewhere. The mask
 * takes the model's size; without a model, the region's size and offset. Give no model for a small
 * part of a large image, as statistics read only what a mask lies over: of 90 x 90 pixels in 12
 * million, a histogram of colours then takes 0.03 ms, and 10 ms under a mask of the image's size.
 * `fits`, which may be NULL, is 0 if pixels of the region lie beyond the mask. */
OVRA_API int ovraROIToMask(GRImage_struct* mask, const ROI_struct* roi, int32_t value,
                           const GRImage_struct* model, int32_t* fits);
OVRA_API int ovraROIToMask2(GRImage_struct* mask, const ROI_struct* roi, int32_t value,
                            int32_t outsideValue, const GRImage_struct* model, int32_t* fits);

/* The three lists are equally long. The regions belong to the report. */
typedef struct LabelToROIReport_struct {
  ROI_struct** rois;
  uint32_t roiCount;
  int32_t* labels;
  uint32_t labelCount;
  uint32_t* tooManyPoints; /* 1 where the limit cut a region short */
  uint32_t flagCount;
} LabelToROIReport_struct;

/* A region of at most `pointLimit` points for each label of a U8, I16 or U16 image. Without labels,
 * every value that occurs is one, 0 too, in ascending order. Unless `externalOnly` is set, holes
 * become excluded contours. Release the report with ovraDispose. */
OVRA_API LabelToROIReport_struct* ovraLabelToROI(const GRImage_struct* image, const int32_t* labels,
                                                 uint32_t labelCount, int32_t pointLimit,
                                                 int32_t externalOnly);

/* Gives the region the place in the second system that it has in the first. Rectangles become
 * rotated rectangles, and ovals other than circles polygons, unless the turn is a multiple of 90
 * degrees: a plain rectangle then stays plain, and an edge search in it does not turn with the
 * part. ovraFindEdge2 moves the region itself, so that it does. A failure changes nothing. */
OVRA_API int ovraTransformROI(ROI_struct* roi, Point_struct originStart, float angleStart,
                              Point_struct originFinal, float angleFinal);
OVRA_API int ovraTransformROI2(ROI_struct* roi, const CoordinateSystem* baseSystem,
                               const CoordinateSystem* newSystem);

typedef struct ContourPoint_struct {
  double x, y;
  double curvature;                    /* 1 / pixels; positive where the walk turns clockwise */
  double xDisplacement, yDisplacement; /* towards the smoothed curve */
} ContourPoint_struct;

typedef struct ContourPointsSegment_struct {
  uint32_t pointCount;
  uint32_t isOpen;
  double valueSum; /* of the image's pixels along the segment */
  ContourPoint_struct* points;
} ContourPointsSegment_struct;

/* Follows the thin curves of a U8 image, such as an edge filter leaves: first those with an end,
 * then the loops. One ovraDispose releases the segments with their points. */
OVRA_API ContourPointsSegment_struct* ovraGetPointsOnContour(const GRImage_struct* image,
                                                             int32_t* segmentCount);

OVRA_END
