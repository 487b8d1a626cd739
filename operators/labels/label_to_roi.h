#pragma once

#include <span>

#include "frame/objects/typed_array.h"
#include "frame/regions/roi_masks.h"

// Traces the pixels of each label of a U8, I16 or U16 image as MaskToROIImpl would. A label above
// the range of the type stands for its largest value, unless it is a negative I16 value as 32 bits.
// `rois` and `tooManyPoints` have an element for each label; the regions are replaced, and the
// caller frees their contours.
Status LabelToROIImpl(const GRImage_struct* image, std::span<const uint32_t> labels,
                      const TracingOptions& options, std::span<ROI_struct> rois,
                      TypedArray1D<uint32_t>& labelsOut, std::span<uint32_t> tooManyPoints);
