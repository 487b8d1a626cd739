// The pyramid of a template: how coarse it may be, and the pose tables of its levels.
#pragma once

#include "geometricmatching/edgepoints/template.h"

namespace GeometricMatching::GHT {

// `image` is U8, and `options` suit it. `model` has its size, mask and learn options.

// Also sets the start factors and the edge points.
uint32_t ChooseSubsamplingFactor(const GRImage_struct* image, const CurveOptions& options,
                                 ImageTemplateModelGHTData& model);

// Sets the angle ranges and the levels from that factor down.
void BuildGHTPyramidLevels(const GRImage_struct* image, const CurveOptions& options,
                           uint32_t coarsest, ImageTemplateModelGHTData& model);

// The power of two whose logarithm is nearest.
inline uint32_t NearestPowerOfTwo(double value) { return 1u << int(std::log2(value) + 0.5); }

PointDouble Centroid(std::span<const PointDouble> points);

}  // namespace GeometricMatching::GHT
