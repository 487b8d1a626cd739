// The size of a particle as its outer contour gives it.
#pragma once

#include "platform/services/images/images.h"

struct DiameterAndHull {
  float diameter;  // pixels, between the outer corners of the two farthest
  float hullArea;  // of the convex hull of the pixel centres; 1 for a single pixel
};

// Follows the non-zero pixels of a U8 image within the particle's bounding box. Both figures are 0
// for a box that is empty or leaves the image.
DiameterAndHull MaxDiameterAndHullArea(const GRImage_struct* image, const RectBounds& bounds,
                                       bool connectivity8);
