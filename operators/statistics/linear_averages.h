// The mean grey levels of the columns, rows and diagonals of a rectangle.
#pragma once

#include "frame/objects/typed_array.h"
#include "ovra/profiles.h"
#include "platform/services/images/images.h"

// `mode` is a set of LinearAveragesMode_enum; a family that it lacks is emptied, as all are after a
// failure. The bounds are clipped to the image; if nothing is left, the lists stay as they are.
// Sums are formed in single precision, in the order of reading.
Status LinearAveragesImpl(const GRImage_struct* image, const RectBounds& bounds, int32_t mode,
                          TypedArray1D<float>& columns, TypedArray1D<float>& rows,
                          TypedArray1D<float>& rising, TypedArray1D<float>& falling);
