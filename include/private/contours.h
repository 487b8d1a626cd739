/* Contours outside any region, for the window library and private tools. These functions are known
 * by number alone. `colour` holds the bytes of an RGB_struct; with `included` 0 the contour is a
 * hole. Angles are degrees, kept in thousandths; negative ones are rounded up, so that -30 reads
 * back as -29.999. A constructor returns NULL when memory is short; Ord_36 frees what it made.
 * Accessors check nothing: the contour must be of their kind. */
#pragma once

#include "ovra/regions.h"

struct Array1D;

OVRA_BEGIN

/* A contour without kind or data. */
OVRA_API ROIContour_struct* Ord_79(void);
/* Frees a contour. */
OVRA_API void Ord_36(ROIContour_struct* contour);
/* The kind: a ContourKind_enum. */
OVRA_API uint32_t Ord_38(const ROIContour_struct* contour);
/* The number of points, without the closing point of a polygon or closed path. Of the other kinds
 * every two words (ContourKind_enum) count as a point. */
OVRA_API uint32_t Ord_37(const ROIContour_struct* contour);
/* Copy the x (41) or y (42) of the first `count` points, or of all if there are fewer, and return
 * how many. Here a closing point counts. The second value of a rectangle or oval is its last column
 * or row. */
OVRA_API int32_t Ord_41(const ROIContour_struct* contour, int32_t* xs, int32_t count);
OVRA_API int32_t Ord_42(const ROIContour_struct* contour, int32_t* ys, int32_t count);
/* Replaces kind and points; a polygon or closed path gets its closing point. Returns 1 or 0. */
OVRA_API int Ord_151(ROIContour_struct* contour, uint32_t kind, const Point_struct* points,
                     int32_t count);

/* A point. */
OVRA_API ROIContour_struct* Ord_113(uint32_t colour, int32_t included, int32_t x, int32_t y);
OVRA_API int32_t Ord_115(const ROIContour_struct* contour); /* x */
OVRA_API int32_t Ord_117(const ROIContour_struct* contour); /* y */

/* A line. */
OVRA_API ROIContour_struct* Ord_95(uint32_t colour, int32_t included, int32_t x1, int32_t y1,
                                   int32_t x2, int32_t y2);
OVRA_API int32_t Ord_97(const ROIContour_struct* contour);  /* x1 */
OVRA_API int32_t Ord_99(const ROIContour_struct* contour);  /* y1 */
OVRA_API int32_t Ord_101(const ROIContour_struct* contour); /* x2 */
OVRA_API int32_t Ord_103(const ROIContour_struct* contour); /* y2 */

/* A rectangle. */
OVRA_API ROIContour_struct* Ord_118(uint32_t colour, int32_t included, int32_t left, int32_t top,
                                    int32_t width, int32_t height);
OVRA_API int32_t Ord_120(const ROIContour_struct* contour); /* left */
OVRA_API int32_t Ord_122(const ROIContour_struct* contour); /* top */
OVRA_API int32_t Ord_124(const ROIContour_struct* contour); /* width */
OVRA_API int32_t Ord_126(const ROIContour_struct* contour); /* height */

/* An oval in a box. */
OVRA_API ROIContour_struct* Ord_104(uint32_t colour, int32_t included, int32_t left, int32_t top,
                                    int32_t width, int32_t height);
OVRA_API int32_t Ord_106(const ROIContour_struct* contour); /* left */
OVRA_API int32_t Ord_108(const ROIContour_struct* contour); /* top */
OVRA_API int32_t Ord_110(const ROIContour_struct* contour); /* width */
OVRA_API int32_t Ord_112(const ROIContour_struct* contour); /* height */

/* A rectangle turned about its centre. */
OVRA_API ROIContour_struct* Ord_127(uint32_t colour, int32_t included, int32_t left, int32_t top,
                                    int32_t width, int32_t height, double angle);
OVRA_API int32_t Ord_133(const ROIContour_struct* contour); /* width */
OVRA_API int32_t Ord_135(const ROIContour_struct* contour); /* height */
OVRA_API double Ord_137(const ROIContour_struct* contour);  /* angle */
OVRA_API float Ord_139(const ROIContour_struct* contour);   /* centre x */
OVRA_API float Ord_141(const ROIContour_struct* contour);   /* centre y */

/* An annulus. */
OVRA_API ROIContour_struct* Ord_82(uint32_t colour, int32_t included, int32_t centreX,
                                   int32_t centreY, int32_t innerRadius, int32_t outerRadius,
                                   double startAngle, double endAngle);
OVRA_API int32_t Ord_84(const ROIContour_struct* contour); /* centre x */
OVRA_API int32_t Ord_86(const ROIContour_struct* contour); /* centre y */
OVRA_API int32_t Ord_88(const ROIContour_struct* contour); /* inner radius */
OVRA_API int32_t Ord_90(const ROIContour_struct* contour); /* outer radius */
OVRA_API double Ord_92(const ROIContour_struct* contour);  /* start angle */
OVRA_API double Ord_94(const ROIContour_struct* contour);  /* end angle */

/* Lists of points, empty until Ord_151 fills them. */
OVRA_API ROIContour_struct* Ord_142(uint32_t colour, int32_t included); /* polyline */
OVRA_API ROIContour_struct* Ord_143(uint32_t colour, int32_t included); /* polygon */
OVRA_API ROIContour_struct* Ord_144(uint32_t colour, int32_t included); /* open path */
OVRA_API ROIContour_struct* Ord_145(uint32_t colour, int32_t included); /* closed path */

/* The upright box (left, top, width, height) around a rotated rectangle (centre x, centre y, width,
 * height, angle). Returns 0 or an error code, as do the next two. */
OVRA_API int32_t Ord_196(const float rectangle[5], float box[4]);
/* Prepares (159) and empties (156) a 32-byte array record of the caller's. */
OVRA_API int32_t Ord_159(struct Array1D* array);
OVRA_API int32_t Ord_156(struct Array1D* array);

OVRA_END
