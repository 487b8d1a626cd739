// What the two dense methods share. Failures are thrown.
#pragma once

#include "platform/function_ref.h"
#include "platform/services/regions/rectangles.h"
#include "tracking/flow/flow.h"

namespace Tracking {

// Runs a method, and empties the velocity images if it fails, unless they are frames. After a lack
// of memory they are as before, so a method allocates all, bands of rows aside, before it writes
// the first velocity.
void RunDenseMethod(const DenseFlowImages& images, FunctionRef<void()> method);

void RequireFrameTypes(const DenseFlowImages& images);
void RequireVelocityTypes(const GRImage_struct* x, const GRImage_struct* y);

// The box around a region within the frame, which may be empty; all of it without contours.
RectBounds ProcessingRectangle(const GRImage_struct* frame, const ROI_struct* roi);

struct VelocityField {
  Plane<float> x, y;
};
// Gives the velocity images the frames' size.
void SizeVelocities(const DenseFlowImages& images);
void ClearVelocitiesAround(const RectBounds& rectangle, const DenseFlowImages& images);
VelocityField VelocitiesIn(const DenseFlowImages& images, const RectBounds& rectangle);
void VelocityToPolar(VelocityField field);
void VelocityFromPolar(VelocityField field);

// Sobel's sums over the previous frame, 8 times its slopes, and the change to the current one.
// All are exact.
struct DerivativeRow {
  float *x, *y, *time;
};
// Of row `y` of the rectangle, whose edges are repeated beyond it.
void ComputeDerivatives(const DenseFlowImages& images, const RectBounds& rectangle, int y,
                        DerivativeRow out);

}  // namespace Tracking
