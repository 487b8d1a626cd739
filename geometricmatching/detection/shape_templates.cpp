/*
 * Builds the ideal shapes that detection compares with an image. The circle is entered directly as
 * a feature, while the line and the rectangle are drawn as curves of points and sent through
 * feature extraction, with the learning options first narrowed to the wanted kinds. `shape` points
 * into the same object's `features`, so a memberwise copy would still point into the original.
 */
#include "geometricmatching/detection/shape_templates.h"

#include "platform/kernels/numbers.h"

namespace GeometricMatching {
namespace {

// As from a curve of an image, however few its points.
void ExtractFeaturesOf(ModelCurve curve, FeatureKind kind, ShapeTemplate& model) {
  // Tested after conversion to float, so a coordinate must be finite in that narrower type too.
  const auto isFinite = [](PointDouble p) { return IsFinitePoint(ToFloat(p)); };
  ThrowUnless(std::ranges::all_of(curve.points, isFinite), kInternalError);
  model.features.curves.push_back(std::move(curve));
  ExtractCurveFeatures(model.features, LearnExtractionOptions(model.learnOptions),
                       /*leastPoints=*/0, /*leastSegmentedPoints=*/0);
  const FeatureList found = model.features.OfKind(kind);
  ThrowUnless(!found.empty(), kInternalError);
  model.shape = found[0];
}

}  // namespace

ShapeTemplate CreateEllipseTemplate(double semiMajor, double semiMinor) {
  ShapeTemplate model;
  Circle& circle = model.features.circles.emplace_back(PointDouble{}, semiMajor, semiMinor, 1.0);
  circle.isEllipse = false;  // so that it proposes itself for ellipses of any shape
  model.shape = &circle;
  return model;
}

ShapeTemplate CreateLineTemplate(const LineLengthLimits& limits) {
  constexpr int kSteps = 10;
  ShapeTemplate model;
  model.learnOptions.block.option12 = Saturate<int32_t>(limits.minimumLength);  // LeastLineLength
  model.learnOptions.kinds = KindSwitches::None();
  model.learnOptions.kinds.lines = true;
  ModelCurve curve;
  // Ten even steps: a least length of 50 gives 0, 5, up to 45, and the end point 50 follows
  // separately.
  for (int k = 0; k < kSteps; ++k) curve.points.push_back({k * limits.minimumLength / kSteps, 0});
  curve.points.push_back({limits.minimumLength, 0});
  ExtractFeaturesOf(std::move(curve), FeatureKind::kLine, model);
  return model;
}

ShapeTemplate CreateRectangleTemplate(const RectangleSizeLimits& limits) {
  const double width = limits.minimumWidth, height = limits.minimumHeight;
  ShapeTemplate model;
  LearnOptions& options = model.learnOptions;
  options.block.polylineTolerance = 1;
  options.block.option9 = Saturate<int32_t>(height);            // LeastSide
  options.block.option12 = options.block.option9;               // LeastLineLength
  // Half the smallest ratio within the limits: height 10 and greatest width 100 give 10 / 200 =
  // 0.05, not 0.1.
  options.block.option10 = height / (2 * limits.maximumWidth);  // LeastAspectRatio
  options.minimumSeparation = height;
  options.kinds = KindSwitches::None();
  options.kinds.parallelLines = options.kinds.rectangles = true;
  // The first corner is repeated at the end, so that the points include the fourth side.
  ExtractFeaturesOf({{{width, 0}, {0, 0}, {0, -height}, {width, -height}, {width, 0}}, true},
                    FeatureKind::kRectangle, model);
  return model;
}

}  // namespace GeometricMatching
