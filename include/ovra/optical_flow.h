/* Motion between two frames of one size: at every pixel, or at chosen points.
 *
 * The dense methods take U8, I16 or U16 frames of one type and suit motions of up to about a pixel.
 * They write two float images of the frames' size, which tell the way from the previous frame to
 * the current one. A failure of the method leaves both 0 x 0, unless memory ran out. A region is
 * optional; it must begin with a plain or rotated rectangle or a polygon, and only the box around
 * all of it counts. Nothing outside that box is read, and it may be of any size. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

typedef enum VelocityRepresentation_enum {
  OVRA_VELOCITY_COMPONENTS = 0, /* pixels to the right, and pixels down; also any value below */
  OVRA_VELOCITY_POLAR = 1 /* pixels, and atan2(down, right) in radians; also any value above */
} VelocityRepresentation_enum;

typedef enum OpticalFlowStopMode_enum {
  OVRA_FLOW_STOP_AFTER_ITERATIONS = 1,
  OVRA_FLOW_STOP_BELOW_THRESHOLD = 2, /* or after 100,000 iterations */
  OVRA_FLOW_STOP_AT_EITHER = 3
} OpticalFlowStopMode_enum;

/* A rule that can never hold is refused: no iterations, a threshold that is not above 0, or both
 * for the third mode. */
typedef struct OpticalFlowStopRule_struct {
  uint32_t mode; /* OpticalFlowStopMode_enum */
  uint32_t iterations;
  double threshold; /* in pixels: no component has changed this much in the last iteration */
} OpticalFlowStopRule_struct;

/* Horn and Schunck's method. `lambda`, above 0 and in grey levels, weighs the smoothness of the
 * field; 10 with 100 iterations is a good start for U8. On faint grain, 22 grey levels either way,
 * 0.8 pixels then read 0.59: take 1 to 3. A NULL rule runs only two iterations.
 *
 * With `usePrevious` it goes on from the field in the velocity images, and pixels outside the
 * region keep their values; otherwise those are 0. */
OVRA_API int ovraOpticalFlowHornSchunck(const GRImage_struct* previous,
                                        const GRImage_struct* current, const ROI_struct* roi,
                                        GRImage_struct* velocityX, GRImage_struct* velocityY,
                                        int usePrevious, float lambda,
                                        const OpticalFlowStopRule_struct* stopRule,
                                        int representation);

/* Both odd, from 3 to 15, and smaller than the frames. */
typedef struct OpticalFlowWindow_struct {
  int32_t columns, rows;
} OpticalFlowWindow_struct;

/* Lucas and Kanade's method, in a binomially weighted window; NULL is 15 x 15. At a straight
 * edge the motion across it is right, but what is reported along it is arbitrary: typically 0.3 to
 * 1 pixel with noise, and at times over 5 on drawn edges. Pixels outside the region are 0. A region
 * of several contours is ignored. */
OVRA_API int ovraOpticalFlowLucasKanade(const GRImage_struct* previous,
                                        const GRImage_struct* current, const ROI_struct* roi,
                                        GRImage_struct* velocityX, GRImage_struct* velocityY,
                                        const OpticalFlowWindow_struct* window, int representation);

/* NULL stands for {4, 5, 17, 0.01}. */
typedef struct PyramidFlowOptions_struct {
  /* Halvings of the frames, 0 or more; each doubles the reach. None is made that is smaller than
   * the window. */
  int32_t levels;
  int32_t iterations; /* the most steps on one level; more than 1000 count as 1000 */
  int32_t windowSize; /* side of the patch that is compared, 2 to 1024 */
  double threshold;   /* a shorter step, in pixels of its level, is the last there */
} PyramidFlowOptions_struct;

typedef struct PointFloatList_struct {
  PointFloat* elements;
  uint32_t count;
} PointFloatList_struct;

typedef struct DoubleList_struct {
  double* elements;
  uint32_t count;
} DoubleList_struct;

/* Follows points of the previous U8 frame into the current one, WHICH COMES FIRST here.
 *
 * `kernel` smooths before each halving: an odd number of at least 3 symmetric weights with a
 * positive sum, none but the middle one 0. NULL is 1, 4, 6, 4, 1.
 *
 * A point that starts or ends outside (0, 0) to (width, height) becomes NaN, as does the distance
 * that it moved. Nothing else marks a failure: a point without texture stays, and a hidden one
 * lands anywhere. Following the results back tells which to trust.
 *
 * Either output may be NULL. Give the elements of each to ovraDispose; after a failure they are
 * NULL. */
OVRA_API int ovraOpticalFlowPyramidLucasKanade(const GRImage_struct* current,
                                               const GRImage_struct* previous,
                                               const PyramidFlowOptions_struct* options,
                                               const float* kernel, int kernelSize,
                                               DoubleList_struct* displacements,
                                               const PointFloatList_struct* pointsIn,
                                               PointFloatList_struct* pointsOut);

/* Adds a line to the overlay of `image` for each vector longer than `threshold`, at every
 * `step`-th (1 or more) column and row of a field of the image's size. The line is `scale` times
 * the vector, and its arrowhead sits AT THE SAMPLED PIXEL, so it points against the motion.
 *
 * Only a representation of exactly 1 is polar. A scale of 0 checks and draws nothing. A NULL colour
 * is red; `group` may be NULL. */
OVRA_API int ovraOverlayMotionVectors(GRImage_struct* image, const GRImage_struct* velocityX,
                                      const GRImage_struct* velocityY, int representation,
                                      double threshold, double scale, int step,
                                      const RGB_struct* color, const char* group);

OVRA_END
