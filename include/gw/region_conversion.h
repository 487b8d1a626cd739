/* Making and converting regions; see ovra/region_conversion.h. A NULL region that is read is empty.
 */
#pragma once

#include "gw/regions.h"
#include "ovra/region_conversion.h"

OVRA_BEGIN

/* Both flags have the opposite sense of those in C: 1 tells of a loss. */
OVRA_API void GW_MaskToROI(const GW_GRImage_struct* mask, int32_t pointLimit, int32_t externalOnly,
                           GW_ROI* roi, uint32_t* tooManyPoints, GW_Error_struct* error);
OVRA_API void GW_ROIToMask(GW_GRImage_struct* mask, const GW_GRImage_struct* model,
                           const GW_ROI* roi, int32_t value, uint32_t* sticksOut,
                           GW_Error_struct* error);
OVRA_API void GW_ROIToMask2(GW_GRImage_struct* mask, const GW_GRImage_struct* model,
                            const GW_ROI* roi, int32_t value, int32_t outsideValue,
                            uint32_t* sticksOut, GW_Error_struct* error);

/* `rois` (GW_ROI) and `tooManyPoints` (uint32_t) must come with an element for each label. */
OVRA_API void GW_LabelToROI(const GW_GRImage_struct* image, GWHandle labels, int32_t pointLimit,
                            const uint8_t* externalOnly, GWHandle rois, GWHandle labelsOut,
                            GWHandle tooManyPoints, GW_Error_struct* error);

OVRA_API void GW_TransformROI(const GW_ROI* roi, const Point_struct* originStart, float angleStart,
                              const Point_struct* originFinal, float angleFinal, GW_ROI* result,
                              GW_Error_struct* error);
OVRA_API void GW_TransformROI_v2(const GW_ROI* roi, const CoordinateSystem* baseSystem,
                                 const CoordinateSystem* newSystem, GW_ROI* result,
                                 GW_Error_struct* error);

/* Appends the contours of an array of regions to those of `roi`. */
OVRA_API void GW_GroupROIs(GWHandle rois, GW_ROI* roi, GW_Error_struct* error);
/* Each element of the array gets one contour of `roi`, or none when they have run out. */
OVRA_API void GW_UngroupROIs(GWHandle rois, const GW_ROI* roi, GW_Error_struct* error);

/* Each of these appends one contour to what `roi` holds. */
OVRA_API void GW_ConvertPointToROI(GW_ROI* roi, const Point_struct* point, GW_Error_struct* error);
OVRA_API void GW_ConvertLineToROI(GW_ROI* roi, const Point_struct* start, const Point_struct* end,
                                  GW_Error_struct* error);
OVRA_API void GW_ConvertRectToROI(GW_ROI* roi, const GW_RotatedRect* rect, GW_Error_struct* error);
OVRA_API void GW_ConvertAnnulusToROI(GW_ROI* roi, const Annulus* annulus, GW_Error_struct* error);

typedef struct GW_ContourSegment {
  uint32_t pointCount, isOpen;
  double valueSum;
  GWHandle points; /* ContourPoint_struct */
} GW_ContourSegment;
OVRA_API void GW_GetPointsOnContour2(const GW_GRImage_struct* image, GWHandle segments,
                                     uint32_t* count, GW_Error_struct* error);

OVRA_END
