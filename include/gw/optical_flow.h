/* Optical flow for the graphical environment; ovra/optical_flow.h has the rules. The velocity
 * images must exist, and no record may be NULL. */
#pragma once

#include "gw/regions.h"
#include "gw/types.h"
#include "ovra/optical_flow.h"

OVRA_BEGIN

OVRA_API void GW_OpticalFlow_HornSchunck(const GW_GRImage_struct* previous,
                                         const GW_GRImage_struct* current, const GW_ROI* roi,
                                         GW_GRImage_struct* velocityX, GW_GRImage_struct* velocityY,
                                         uint32_t usePrevious, float lambda, uint32_t stopMode,
                                         uint32_t iterations, double threshold,
                                         uint32_t representation, GW_Error_struct* error);

OVRA_API void GW_OpticalFlow_LucasKanade(const GW_GRImage_struct* previous,
                                         const GW_GRImage_struct* current, const GW_ROI* roi,
                                         GW_GRImage_struct* velocityX, GW_GRImage_struct* velocityY,
                                         const OpticalFlowWindow_struct* window,
                                         uint32_t representation, GW_Error_struct* error);

typedef struct PyramidFlowParameters {
  int32_t levels, iterations, windowSize;
  int32_t kernelSize; /* so many of the kernel's weights are used; it must have them */
  double threshold;
} PyramidFlowParameters;

/* The current frame comes first. The arrays hold float, double, PointFloat and PointFloat. Points
 * outside the frame become (width + 100, height + 100) in `pointsIn` itself. Without points the
 * outputs stay as they are. */
OVRA_API void GW_OpticalFlow_PyramidLucasKanade(const GW_GRImage_struct* current,
                                                const GW_GRImage_struct* previous,
                                                const PyramidFlowParameters* options,
                                                GWHandle kernel, GWHandle displacements,
                                                GWHandle pointsIn, GWHandle pointsOut,
                                                GW_Error_struct* error);

/* The colour is 0x00RRGGBB, the group a string. */
OVRA_API void GW_OverlayMotionVectors(GW_GRImage_struct* image, const GW_GRImage_struct* velocityX,
                                      const GW_GRImage_struct* velocityY, uint32_t representation,
                                      double threshold, double scale, int32_t step,
                                      const uint32_t* color, GWHandle group,
                                      GW_Error_struct* error);

OVRA_END
