/* Edges along a path: the places where the grey level rises or falls most steeply.
 *
 * The image is sampled about a pixel apart along `width` parallel lines, the lines are combined
 * into one profile, and each extremum of the profile's derivative that is strong enough is an edge.
 * A sharp step is as strong as it is high; a blurred one is weaker, unless the kernel spans it.
 * The two edges of a line or a gap below 4 pixels push each other apart: at a blur of 1 pixel, a
 * width of 3 reads as 3.3, 2 as 2.9 and 1 as 2.6.
 * Between two steps of one slope that are three pixels apart (levels 40, 80, 80, 95, 135), the dip
 * of the derivative is an edge of the other polarity, also where only that one is wanted: there the
 * sign of `profile` tells it from a real one. All types but complex are searched: RGB by the mean
 * of its colours, HSL by its lightness. What lies outside the image or within a kernel's reach of
 * its border is left out, and so are the very ends of a path. To find no edge is no failure. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* Along the direction of the search. */
typedef enum EdgePolarity_enum {
  OVRA_POLARITY_ALL = 0,
  OVRA_POLARITY_RISING = 1,
  OVRA_POLARITY_FALLING = 2
} EdgePolarity_enum;

typedef enum ColumnProcessing_enum {
  OVRA_COLUMNS_AVERAGE = 0,
  OVRA_COLUMNS_MEDIAN = 1
} ColumnProcessing_enum;

/* Which edges of a path are reported. */
typedef enum EdgeProcessType {
  OVRA_PROCESS_FIRST = 0,
  OVRA_PROCESS_FIRST_AND_LAST = 1, /* two records, also of a single edge; the noise of the second is
                                      that which follows it */
  OVRA_PROCESS_ALL = 2,
  OVRA_PROCESS_STRONGEST = 3 /* its noise is the strength of the next strongest, if there is one */
} EdgeProcessType;

/* The defaults, which NULL stands for, are {0, 3, 3, 10, 4, 1}. */
typedef struct EdgeOptions {
  uint32_t polarity;             /* EdgePolarity_enum */
  uint32_t kernelSize;           /* samples under the derivative kernel: odd, 3 or more */
  uint32_t width;                /* parallel lines, a pixel apart: odd */
  float minThreshold;            /* the least strength, in grey levels; half of the expected
                                    contrast is best, as noise of 4 levels exceeds 10 once in 100
                                    pixels. Neighbouring extrema merge when they differ by less than
                                    half of it, or by less than 3: scale float images to levels of
                                    that order */
  uint32_t interpolationType;    /* 0 nearest pixel; 1 and 4 bilinear */
  uint32_t columnProcessingMode; /* ColumnProcessing_enum: how the lines are combined */
} EdgeOptions;

/* Without a calibration the real-world fields repeat the pixel ones. */
typedef struct EdgeInfo {
  PointFloat point, realWorldPoint;
  double position, realWorldPosition; /* along the path, from its start */
  double strength;
  double noise; /* the strongest extremum below the threshold since the edge before */
  uint32_t rising;
} EdgeInfo;

typedef struct PathEdgeList {
  EdgeInfo* edges; /* in path order; NULL without any */
  uint32_t edgeCount;
  double* profile; /* the derivative, one value a sample; zeros stand for a start that was cut */
  uint32_t profileCount;
  uint32_t conversionOk; /* 0: the calibration does not hold for all of the search */
} PathEdgeList;

/* Searches along the first contour of the region, of any kind but a point. Rectangles run
 * clockwise from their top left corner, on the right and below along the first pixels outside;
 * ovals counter-clockwise from their right end. An annulus runs along its outer arc from the start
 * angle to the end angle, inwards, back along its inner arc and, unless both angles are equal,
 * outwards; with equal radii it is one arc. On ovals, closed paths and full rings, positions count
 * from a pixel before the start. An edge within a pixel of a corner is found where the path turns
 * by less than 60 degrees, so follow a curve by a polyline of any fineness; at sharper corners it
 * may be missed. `process` is an EdgeProcessType. Release the list with ovraDispose. */
OVRA_API PathEdgeList* ovraEdgeTool4(const GRImage_struct* image, const ROI_struct* roi,
                                     uint32_t process, const EdgeOptions* options, int32_t reverse);
/* The same, never in reverse. */
OVRA_API PathEdgeList* ovraEdgeTool3(const GRImage_struct* image, const ROI_struct* roi,
                                     uint32_t process, const EdgeOptions* options);

OVRA_END
