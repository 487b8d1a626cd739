// Feature-based templates on images and in files, and what callers may ask about features.
// Failures are thrown.
#pragma once

#include "geometricmatching/matching/template_data.h"
#include "patternmatching/store/template_parts.h"

namespace GeometricMatching {

using PatternMatching::SharedTemplateModel;

// Attaches it to the image, in place of an earlier one. `mask` may be null.
void LearnGeometricTemplate(GRImage_struct* image, const LearnOptions& options,
                            const GRImage_struct* mask, PointFloat originOffset);
// Never null: an image without one is an error.
SharedTemplateModel LearntTemplateModel(const GRImage_struct* image);

// A present byte and the form with curves, for a template that travels without its image.
void ExchangeTemplateModelWithCurves(PropertyExchange& exchange, SharedTemplateModel& model);

// `types` holds FeatureReportType_enum values; none stands for all. Circles and ellipses come
// together here, type by type.
FeatureReports WriteTargetFeatures(const FeatureContainers& features,
                                   std::span<const int32_t> types);
// By rank. Asking for ellipses also gives circles.
FeatureReports GetFeaturesFromCurves(std::vector<ModelCurve> curves,
                                     std::span<const int32_t> types);

}  // namespace GeometricMatching
