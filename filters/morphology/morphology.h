// Binary and grey morphology; ovra/morphology.h describes the operations.
//
// The source needs a border of element.reach(), which is filled from its edge pixels. The
// destination has the source's type and takes its size and attributes; it may be the source, which
// a failure leaves as it was. `operation` is limited to the range of MorphologyOperation_enum.
// `count` repeats a dilation or an erosion; below 1 these copy the source.
#pragma once

#include "filters/morphology/structuring_element.h"
#include "platform/services/images/images.h"

// U8 images in which every pixel but 0 is object. The result holds 0 and 1, unless it is a copy.
Status MorphologyImpl(GRImage_struct* source, GRImage_struct* destination,
                      const StructuringElement& element, int operation, int count = 1);

// Grey images. The element has at least three positions; a blank one copies the source.
Status GrayMorphologyImpl(GRImage_struct* source, GRImage_struct* destination,
                          const StructuringElement& element, int operation, int count = 1);
