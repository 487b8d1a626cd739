/* Cleaning, thinning, measuring and dividing the particles of a binary image.
 *
 * Unless a function says otherwise: both images are U8, every pixel but 0 is object, and the
 * destination takes the source's size and attributes and may be the source. The border of a source
 * that is not const is overwritten. With connectivity8, corners connect a particle's pixels. A
 * function returns 1, or 0 with the reason in ovraGetLastError. */
#pragma once

#include "ovra/morphology.h"

OVRA_BEGIN

/* 1 on the particles and on all background that has no way to the image's edge, also between
 * particles that touch in a ring; else 0. */
OVRA_API int ovraFillHoles(GRImage_struct* destination, const GRImage_struct* source,
                           int connectivity8);

/* Removes the particles that touch the image's edge; the others keep their values. */
OVRA_API int ovraRejectBorder(GRImage_struct* destination, GRImage_struct* source,
                              int connectivity8);

typedef enum SizeToKeep_enum { OVRA_KEEP_LARGE = 0, OVRA_KEEP_SMALL = 1 } SizeToKeep_enum;

/* A particle is large when something of it survives the erosions; those that are kept keep their
 * shapes and values. Element and border are as for ovraMorphology. Without erosions, or with an
 * element of fewer than three positions, the source is copied. */
OVRA_API int ovraSizeFilter(GRImage_struct* destination, GRImage_struct* source, int connectivity8,
                            int erosions, int sizeToKeep, const StructuringElement_struct* element);

typedef enum SkeletonMethod_enum {
  OVRA_SKELETON_CONNECTED = 0,    /* keeps the numbers of particles and holes */
  OVRA_SKELETON_LOOSE = 1,        /* has more branches, and may fall into pieces */
  OVRA_SKELETON_OF_BACKGROUND = 2 /* closed lines between the particles and around the image; open
                                     ones lose 24 pixels or more at each end */
} SkeletonMethod_enum;

/* Thins to lines of 1 on 0, until nothing changes; a small knot may stay where many lines meet.
 * The source needs a border. */
OVRA_API int ovraSkeleton(GRImage_struct* destination, const GRImage_struct* source, int method);

/* The Euclidean distance to the nearest pixel of 0, truncated and limited to the type; rarely it is
 * 1 too large. The image's edge is no background. The images have one type, U8, I16 or U16, and one
 * side is at least 3. Without any 0, all pixels get the type's highest value (65534 in U16). The
 * destination keeps its own attributes, except for a bit depth above 8. */
OVRA_API int ovraDanielssonDistance(GRImage_struct* destination, const GRImage_struct* source);

/* For each object pixel, 1 more than the erosions that it survives, at most 255: with 3 x 3 ones
 * the chessboard distance. Element and border are as for ovraMorphology, but the centre always
 * counts, and an element of fewer than three positions copies the source. The image's edge is
 * background only in an image that has no other. */
OVRA_API int ovraSimpleDistance(GRImage_struct* destination, const GRImage_struct* source,
                                const StructuringElement_struct* element);

/* Fills the convex hull of each positive label of a U8 or I16 image, from the lowest up, so the
 * higher one wins; particles of one value share one hull. In place, a pixel that a lower hull has
 * covered no longer counts for its own label. */
OVRA_API int ovraConvex(GRImage_struct* destination, const GRImage_struct* source);

/* Grows the labels of a U8 or I16 image ring by ring until no 0 is left; a pixel takes the label
 * that most of its eight neighbours have. The source needs a border. */
OVRA_API int ovraSegmentation(GRImage_struct* destination, const GRImage_struct* source);

/* Cuts particles where the erosions would part them: their eroded cores grow back within them, and
 * the seams, half as wide as the element, become 0. An element wider than 3 x 3 also trims
 * particles that lie closer to each other than that. The cores must survive: a particle without one
 * stays whole. For discs that touch, take erosions of half their radius. Element and border are as
 * for ovraGrayMorphology. After a cross as the element, label without corners: these still join the
 * parts. */
OVRA_API int ovraSeparation(GRImage_struct* destination, GRImage_struct* source, int erosions,
                            const StructuringElement_struct* element);

/* Floods a grey image from its *maxima* down, as suits a distance map. Each starts a zone, numbered
 * from 1 by falling height and limited to the destination's type; where zones meet lie lines of 0.
 * The images are U8, I16 or U16, of any two types and at least 3 x 3. The outermost pixels are not
 * read, and get the labels of their neighbours. The zones cover the background too: mask them with
 * the particles to cut these apart. On a ragged outline every bump starts a zone (102 of them for
 * 24 coins), so take a 5 x 5 median of the distance map first. zoneCount may be NULL. */
OVRA_API int ovraWatershedTransform(GRImage_struct* destination, const GRImage_struct* source,
                                    int connectivity8, int32_t* zoneCount);

/* The core of a circle is a peak of the distance map, often a single pixel. */
typedef struct DetectedCircle_struct {
  int32_t x, y;   /* the mean of the core, truncated */
  int32_t radius; /* its distance from the background, truncated */
  int32_t area;   /* the pixels of the core, not of the disc */
} DetectedCircle_struct;

/* Finds discs, also overlapping ones, whose radii lie in the range or on its ends; fill holes
 * first. Roundness is not checked. The source is at least 5 x 5. The destination shows the cores by
 * their numbers and the outlines as 255. Returns a list for ovraDispose, in the raster order of the
 * cores, or NULL on failure. `count` may be NULL. */
OVRA_API DetectedCircle_struct* ovraFindCircles(GRImage_struct* destination,
                                                const GRImage_struct* source, float minimumRadius,
                                                float maximumRadius, int32_t* count);

/* Also lists the circles outside the range, with their radii negated; they are not drawn. */
OVRA_API DetectedCircle_struct* ovraCircles(GRImage_struct* destination,
                                            const GRImage_struct* source, float minimumRadius,
                                            float maximumRadius, int32_t* count);

OVRA_END
