/*
 * Attaches learnt templates to images, fetches them again, and turns features into reports for
 * callers. Both reporting functions narrow their output by a bit set with one bit for a feature
 * type. One reads the containers of a finished template and groups its reports by type; the other
 * builds a short-lived model from bare curves, runs feature building and ranking on it, and
 * filters the ranked list.
 */
#include "geometricmatching/models/templates.h"

#include "geometricmatching/matching/template_model.h"

namespace GeometricMatching {
namespace {

using TypeSelection = std::bitset<OVRA_FEATURE_CLOSED_CURVE + 1>;

// Other numbers select nothing.
TypeSelection SelectionOf(std::span<const int32_t> types) {
  TypeSelection selection;
  // Loops over the valid types and looks them up in the list, so a negative or too large number is
  // never used as an index and a repeated one changes nothing.
  for (size_t type = OVRA_FEATURE_CIRCLE; type < selection.size(); ++type)
    selection[type] = types.empty() || std::ranges::count(types, int32_t(type));
  return selection;
}

// With the kinds that these are made of, or may turn out to be.
KindSwitches KindsFor(TypeSelection wanted) {
  const bool circles = wanted[OVRA_FEATURE_CIRCLE] || wanted[OVRA_FEATURE_ELLIPSE];
  const bool legs = wanted[OVRA_FEATURE_LEG], rectangles = wanted[OVRA_FEATURE_RECTANGLE];
  const bool pairs = wanted[OVRA_FEATURE_PAIR_OF_PARALLEL_LINES];
  return {.circles = circles,
          .arcs = circles || wanted[OVRA_FEATURE_ARC],
          .closedCurves = wanted[OVRA_FEATURE_CLOSED_CURVE],
          .legs = legs,
          .lines = wanted[OVRA_FEATURE_LINE],
          .pairsOfParallelLines = pairs,
          .parallelLines = rectangles || legs || pairs || wanted[OVRA_FEATURE_PARALLEL_LINES],
          .rectangles = rectangles};
}

}  // namespace

void LearnGeometricTemplate(GRImage_struct* image, const LearnOptions& options,
                            const GRImage_struct* mask, PointFloat originOffset) {
  auto data = CreateImageTemplate(image, options, mask, originOffset);
  PatternMatching::AttachTemplateModel(image,
                                       std::make_shared<const TemplateModel>(std::move(data)));
}

SharedTemplateModel LearntTemplateModel(const GRImage_struct* image) {
  SharedTemplateModel model = PatternMatching::GetTemplateModel(image);
  ThrowUnless(model != nullptr, kNoEdgePointTemplate);
  return model;
}

FeatureReports WriteTargetFeatures(const FeatureContainers& features,
                                   std::span<const int32_t> types) {
  using enum FeatureKind;
  // By type, from OVRA_FEATURE_ELLIPSE on. Circles are of its kind.
  constexpr FeatureKind kKindOfType[] = {kCircle,     kArc,           kRectangle,           kLeg,
                                         kCorner,     kParallelLines, kPairOfParallelLines, kLine,
                                         kClosedCurve};
  TypeSelection wanted = SelectionOf(types);
  // The table starts at the ellipse type, so the loop below never reads the circle bit; a request
  // for circles alone has to be carried over to the ellipse bit.
  if (wanted[OVRA_FEATURE_CIRCLE]) wanted.set(OVRA_FEATURE_ELLIPSE);
  FeatureReports reports;
  for (size_t type = OVRA_FEATURE_ELLIPSE; const FeatureKind kind : kKindOfType) {
    if (!wanted[type++]) continue;
    for (const Feature* feature : features.OfKind(kind)) reports.push_back(feature->Report());
  }
  return reports;
}

FeatureReports GetFeaturesFromCurves(std::vector<ModelCurve> curves,
                                     std::span<const int32_t> types) {
  for (const int32_t type : types)
    ThrowUnless(type >= 0 && type <= OVRA_FEATURE_CLOSED_CURVE, kGeometricBadFeatureKind);
  TypeSelection wanted = SelectionOf(types);
  // The widening goes one way: a list with only circles yields circles, one with only ellipses
  // yields both. In WriteTargetFeatures either brings both.
  if (wanted[OVRA_FEATURE_ELLIPSE]) wanted.set(OVRA_FEATURE_CIRCLE);
  EraseWildCurves(curves);
  TemplateModelData model;
  model.features.curves = std::move(curves);
  model.learnOptions.kinds = KindsFor(wanted);
  BuildTemplateFeatures(model.features, model.learnOptions);
  BuildSortedFeatureList(model);
  FeatureReports reports;
  for (const SortedFeature& entry : model.sortedFeatures) {
    // KindsFor may have switched on more than was asked for: legs alone also need parallel lines,
    // and those are dropped here.
    if (FeatureReport report = entry.feature->Report(); wanted[report.Type()])
      reports.push_back(std::move(report));
  }
  return reports;
}

}  // namespace GeometricMatching
