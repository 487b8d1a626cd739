// Cuts a turned symbol out of an image as an upright picture.
#pragma once

#include "codes/matrix/support/grey_picture.h"
#include "ovra/types.h"

// The parallelogram on the three corners, sampled bilinearly a pixel apart; each row starts one
// pixel after the left side. Corners are first moved into the image, which is at least 2 x 2.
// The picture is empty if a side has no length.
GreyPicture SampleQuadrilateralStrip(GreyView image, Point_struct bottomLeft,
                                     Point_struct bottomRight, Point_struct topLeft);
