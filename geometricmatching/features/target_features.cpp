#include "geometricmatching/features/target_features.h"

namespace GeometricMatching {
namespace {

constexpr double kLineWindow = ToRadians(11), kParallelLinesWindow = ToRadians(22);

double DirectionOf(const Feature& feature) {
  return feature.kind == FeatureKind::kLine ? static_cast<const Line&>(feature).angle
                                            : static_cast<const LinearPair&>(feature).angle;
}

}  // namespace

void TargetFeatures::CollectInBox(FeatureKind kind, const SearchBox& box,
                                  FeatureList& found) const {
  auto& index = byPosition_[size_t(kind)];
  if (!index) {
    std::vector<LocatedFeature> entries;
    for (const Feature* feature : features.OfKind(kind))
      entries.push_back({feature->location, feature});
    index.emplace(entries, imageSize.height);
  }
  index->ForEachIn(box.lowerCorner, box.upperCorner,
                   [&](const LocatedFeature& entry) { found.push_back(entry.feature); });
}

void TargetFeatures::CollectByProjectedAngle(FeatureKind kind, const MatchRegion& region,
                                             double angle, FeatureList& found) const {
  const double window = kind == FeatureKind::kLine ? kLineWindow : kParallelLinesWindow;
  auto& index = byAngle_[size_t(kind)];
  if (!index) {
    std::vector<AngleIndex<Feature>::Entry> entries;
    for (const Feature* feature : features.OfKind(kind))
      entries.push_back({UndirectedRadians(DirectionOf(*feature)), feature});
    index.emplace(std::move(entries), window);
  }
  const double key = UndirectedRadians(region.angle.value_or(0) + angle);
  for (const auto& entry :
       region.angle ? index->Between(key - window, key + window) : index->Base())
    found.push_back(entry.item);
}

void TargetFeatures::RefineLine(const Line& line) {
  if (line.IsRefined()) return;
  const size_t place = &line - features.lines.data();
  const auto [fit, isNew] = lineFits_.try_emplace(place, line);
  if (isNew) RefineLineByFit(fit->second);
  features.lines[place] = fit->second;
}

void TargetFeatures::UndoLineFits() {
  for (const auto& [place, fit] : lineFits_) features.lines[place] = Line(*fit.segment);
}

}  // namespace GeometricMatching
