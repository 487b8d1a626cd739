// Takes complex images apart into planes and arrays, and puts them together again.
// `plane` is a ComplexPlaneCode; only the real and the imaginary plane can be replaced.
#pragma once

#include <cstdint>

#include "frame/objects/typed_array.h"
#include "ovra/frequency.h"

// The destination is U8 (clamped, phase without its sign), I16 (the low 16 bits), float, or complex
// (the other part becomes 0). Integers lose their fraction.
Status ExtractComplexPlaneImpl(const GRImage_struct* source, GRImage_struct* destination,
                               uint32_t plane);

// `values` is a U8, I16 or float image, or a complex one that gives its own plane. The destination
// takes its size and attributes.
Status ReplaceComplexPlaneImpl(const GRImage_struct* values, GRImage_struct* destination,
                               uint32_t plane);

// The image takes the size of the array.
Status ArrayToComplexImageImpl(GRImage_struct* image, Plane<const Complex_struct> array);
Status ArrayToComplexPlaneImpl(GRImage_struct* image, Plane<const float> array, uint32_t plane);

// The corners may come in any order. Bounds that miss the image give 0 rows of 0 columns.
Status ComplexImageToArrayImpl(const GRImage_struct* image, const RectBounds& bounds,
                               TypedArray2D<Complex_struct>& array);
Status ComplexPlaneToArrayImpl(const GRImage_struct* image, const RectBounds& bounds,
                               uint32_t plane, TypedArray2D<float>& array);
