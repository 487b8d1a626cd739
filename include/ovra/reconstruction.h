/* Morphological reconstruction: a marker spreads from pixel to pixel as far as the source lets it.
 *
 * The marker is either an image of the source's type and size, or a list of points inside the
 * source, whose fractions are dropped; points are the only high pixels of the marker, or for an
 * erosion the only low ones. The destination has the source's type and takes its size and
 * attributes; it may be the source, or a marker whose border is half the element's longer side.
 * Nothing spreads outside the region, which is closed and meets the image, and the marker's own
 * values stay there. NULL is the whole image.
 *
 * The functions return 1, or 0 with the reason in ovraGetLastError. */
#pragma once

#include "ovra/morphology.h"

OVRA_BEGIN

typedef enum ReconstructOperation_enum {
  OVRA_RECONSTRUCT_BY_DILATION = 0, /* high values spread, never above the source */
  OVRA_RECONSTRUCT_BY_EROSION = 1   /* low values spread, never below it */
} ReconstructOperation_enum;

/* For binary U8 images of at least 3 x 3; the result holds 0 and 1. By dilation, it is the
 * particles that the marker touches. Corners connect only when `connectivity` is exactly 1. */
OVRA_API int ovraMorphologyReconstruct(GRImage_struct* destination, const GRImage_struct* source,
                                       const GRImage_struct* marker, const PointFloat* points,
                                       int pointCount, uint32_t operation, uint32_t connectivity,
                                       const ROI_struct* roi);

/* For grey images. A pixel passes its value to those under the element laid on it, whatever its
 * centre holds. The element's sides are odd, at least 3 and at most the image's; its grid is always
 * square, and one of zeros copies the source. NaN in the source is no limit; in the marker it does
 * not spread. */
OVRA_API int ovraGrayMorphologyReconstruct(GRImage_struct* destination,
                                           const GRImage_struct* source,
                                           const GRImage_struct* marker, const PointFloat* points,
                                           int pointCount, uint32_t operation,
                                           const StructuringElement_struct* element,
                                           const ROI_struct* roi);

OVRA_END
