// Morphological reconstruction; ovra/reconstruction.h has the rules.
// Exactly one of `marker` and `points` is given; `roi` may be null.
#pragma once

#include <span>

#include "ovra/reconstruction.h"
#include "platform/kernels/kernel.h"
#include "platform/services/images/images.h"

Status MorphologyReconstructImpl(const GRImage_struct* source, GRImage_struct* destination,
                                 const GRImage_struct* marker, std::span<const PointFloat> points,
                                 const ROI_struct* roi, uint32_t connectivity, uint32_t operation);

Status GrayMorphologyReconstructImpl(const GRImage_struct* source, GRImage_struct* destination,
                                     const GRImage_struct* marker,
                                     std::span<const PointFloat> points, const ROI_struct* roi,
                                     Plane<const int32_t> element, uint32_t operation);
