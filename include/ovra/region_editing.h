/* Reading and changing the contours of a region, and the records that describe shapes. */
#pragma once

#include "ovra/regions.h"

OVRA_BEGIN

/* -1 on failure. */
OVRA_API int ovraGetContourCount(const ROI_struct* roi);
/* Counts from 0 in the order of adding. */
OVRA_API ContourID ovraGetContour(const ROI_struct* roi, uint32_t index);
/* Appends a copy, in the contour's own colour. */
OVRA_API ContourID ovraCopyContour(ROI_struct* destination, const ROI_struct* source, ContourID id);
OVRA_API int ovraMoveContour(ROI_struct* roi, ContourID id, int32_t dx, int32_t dy);
#define OVRA_ALL_CONTOURS 0xFFFFFFFFu
/* One contour, or all. */
OVRA_API int ovraRemoveContour(ROI_struct* roi, ContourID id);

/* Colours serve windows and ovraOverlayROI; a new region is black. Setting the region's colours all
 * its contours, and those that are added later. */
OVRA_API int ovraGetContourColor(const ROI_struct* roi, ContourID id, RGB_struct* colour);
OVRA_API int ovraSetContourColor(ROI_struct* roi, ContourID id, const RGB_struct* colour);
OVRA_API int ovraGetROIColor(const ROI_struct* roi, RGB_struct* colour);
OVRA_API int ovraSetROIColor(ROI_struct* roi, const RGB_struct* colour);

OVRA_API int ovraGetROIBoundingBox(const ROI_struct* roi, Rect_struct* box);

/* These cannot fail. The _BC forms write into `result` and return it. */
OVRA_API Point_struct ovraMakePoint(int32_t x, int32_t y);
OVRA_API Point_struct* ovraMakePoint_BC(Point_struct* result, int32_t x, int32_t y);
OVRA_API PointFloat ovraMakePointFloat(float x, float y);
OVRA_API PointFloat* ovraMakePointFloat_BC(PointFloat* result, float x, float y);
OVRA_API Rect_struct ovraMakeRect(int32_t top, int32_t left, int32_t height, int32_t width);
OVRA_API RotatedRect ovraMakeRotatedRect(int32_t top, int32_t left, int32_t height, int32_t width,
                                         double angle);
OVRA_API RotatedRect ovraMakeRotatedRectFromRect(Rect_struct rect);
OVRA_API Annulus ovraMakeAnnulus(Point_struct centre, int32_t innerRadius, int32_t outerRadius,
                                 double startAngle, double endAngle);
/* The upright box around it. All four numbers are truncated, so it may be a pixel short. */
OVRA_API Rect_struct ovraMakeRectFromRotatedRect(RotatedRect rect);

OVRA_END
