// Draws the points of a sample set from a fixed sequence, most of them where the template has most
// to tell.
#pragma once

#include "patternmatching/levels/sample_set.h"

namespace PatternMatching {

// The size of a sample set for a template of this area, unless the caller asks for another.
int DefaultFeatureCount(int64_t area, bool withRotation);

// A weight for each pixel, row after row.
std::vector<double> GradientSampleWeights(const TemplateGradientData& data);
std::vector<double> RotationSampleWeights(const TemplateGradientData& data);

// `count` pixels at which the U8 mask, of the weights' size, is 0, row by row. They differ as long
// as that is easy. With a centre they lie in the largest disc around it, or less than a pixel
// outside. Throws kPatternNoSamplePoints for no count, and kTemplateContrastTooLow if too much is
// masked.
std::vector<Point_struct> SelectWeightedSamplePoints(int count, const std::vector<double>& weights,
                                                     const GRImage_struct* mask,
                                                     std::optional<PointFloat> centre = {});

// A whole set for refining shifts, or shifts and rotations. `image` is the image of `data`.
TemplateSampleSet LearnStageSelectFeatures(const TemplateGradientData& data,
                                           const GRImage_struct* image, const GRImage_struct* mask,
                                           int count, bool withRotation);

}  // namespace PatternMatching
