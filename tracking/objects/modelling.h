// Learning an object from a region of a frame, and again where it was last found. Failures are
// thrown.
#pragma once

#include "platform/services/regions/roi.h"
#include "tracking/objects/histograms.h"

namespace Tracking {

// Label and picture are left to the caller.
TrackedObjectRecord ModelTrackedObject(const GRImage_struct* frame,
                                       const ROIContour_struct* outline, int bins);
ExtendedTrackedObjectRecord ModelObjectExtendedMeanShift(const GRImage_struct* frame,
                                                         const ROIContour_struct* outline,
                                                         int bins);
// The first contour, straightened: a plain or rotated rectangle, or a polygon of four corners.
OwnedArray2D ObjectImage(const GRImage_struct* frame, const ROI_struct* roi);

// Whether at least three quarters of the object's window, rounded to a pixel, are visible.
bool IsMostlyVisible(const RectBounds& visible, const TrackedObjectRecord& object);

// Of the visible part of a rectangle that reaches so far from its centre, along and across its
// angle. kBadRegion or kTrackingNoWeightedPixels when that is next to nothing.
HistogramModel RectangleHistograms(const SearchArea& area, Point_struct centre, Point_struct reach,
                                   double angle, int bins);

// The same object with other bins, and for the other tracker.
TrackedObjectRecord WithNewBins(const GRImage_struct* frame, TrackedObjectRecord object, int bins);
ExtendedTrackedObjectRecord WithNewBins(const GRImage_struct* frame,
                                        ExtendedTrackedObjectRecord object, int bins);
ExtendedTrackedObjectRecord HandOverToExtendedMeanShift(const GRImage_struct* frame,
                                                        const TrackedObjectRecord& object, int bins,
                                                        const RectangleLimits& limits);
TrackedObjectRecord ConvertObjectToMeanShift(const GRImage_struct* frame,
                                             const ExtendedTrackedObjectRecord& object, int bins);

// How strongly the pixels in and around a region speak for it, in a U8 image of up to three times
// its width and height.
void ComputeBackprojectedImage(const GRImage_struct* source, GRImage_struct* destination,
                               const ROI_struct* roi, int bins);

}  // namespace Tracking
