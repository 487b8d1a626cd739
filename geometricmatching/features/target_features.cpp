/*
 * Answers which image features lie in a box, near an angle, or where a pose expects the nearest
 * point of a line. Each index is built per kind on its first request, so the features must be
 * complete by then and must stay where they are, as entries hold pointers to them. The queries by
 * angle exchange a line of the shared index for this search's own copy through OwnLine, which
 * needs both arrays to keep the same order.
 */
#include "geometricmatching/features/target_features.h"

namespace GeometricMatching {
namespace {

constexpr double kLineWindow = ToRadians(11), kParallelLinesWindow = ToRadians(22);

double WindowOf(FeatureKind kind) {
  return kind == FeatureKind::kLine ? kLineWindow : kParallelLinesWindow;
}

double DirectionOf(const Feature& feature) {
  return feature.kind == FeatureKind::kLine ? static_cast<const Line&>(feature).angle
                                            : static_cast<const LinearPair&>(feature).angle;
}

// 1 for those lines whose nearest point lies about as expected. `direction` has the length 1.
KERNEL void FlagFeet(const EndlessLine* lines, size_t count, PointDouble from,
                     PointDouble direction, double leastCosine, double nearest, double farthest,
                     uint8_t* flags) {
  // Pixels, far beyond what rounding changes. A line through `from` itself has no sure direction.
  constexpr double kSlack = 0.01;
  LANES for (size_t i = 0; i < count; ++i) {
    // The offset times the normal is the way from `from` to the foot, so `ahead` is the distance
    // times the cosine of the angle to `direction`. With a distance of 50 and a foot 10 degrees
    // off, it is about 49.2, which passes a tolerance of 15 degrees (48.3).
    const double offset = lines[i].DistanceFrom(from), distance = std::abs(offset);
    const double ahead = offset * Dot(lines[i].normal, direction);
    // `&` rather than `&&` keeps the loop free of branches, so it can run in lanes.
    flags[i] = (distance >= nearest - kSlack) & (distance <= farthest + kSlack) &
               (ahead >= leastCosine * distance - kSlack);
  }
}

}  // namespace

const PositionIndex<IndexedFeatures::LocatedFeature>& IndexedFeatures::ByPosition(
    FeatureKind kind) const {
  return byPosition_[size_t(kind)].Get([&](auto& index) {
    std::vector<LocatedFeature> entries;
    for (const Feature* feature : features.OfKind(kind))
      entries.push_back({feature->location, feature});
    index.emplace(entries, imageSize.height);
  });
}

const AngleIndex<Feature>& IndexedFeatures::ByAngle(FeatureKind kind) const {
  return byAngle_[size_t(kind)].Get([&](auto& index) {
    std::vector<AngleIndex<Feature>::Entry> entries;
    for (const Feature* feature : features.OfKind(kind))
      entries.push_back({UndirectedRadians(DirectionOf(*feature)), feature});
    // The queries below ask with this same window; a wider query needs a wider one here too.
    index.emplace(std::move(entries), WindowOf(kind));
  });
}

std::span<const EndlessLine> IndexedFeatures::EndlessLines() const {
  // Calls ByAngle while it holds its own lock. That index has another lock and never asks for
  // these lines, so the two can't block each other.
  return endlessLines_.Get([&](auto& lines) {
    lines.emplace();
    for (const auto& entry : ByAngle(FeatureKind::kLine).Padded())
      lines->emplace_back(EndsOf(*static_cast<const Line&>(*entry.item).segment));
  });
}

void TargetFeatures::CollectInBox(FeatureKind kind, const SearchBox& box,
                                  FeatureList& found) const {
  found_.ByPosition(kind).ForEachIn(
      box.lowerCorner, box.upperCorner,
      [&](const IndexedFeatures::LocatedFeature& entry) { found.push_back(entry.feature); });
}

void TargetFeatures::CollectByProjectedAngle(FeatureKind kind, const MatchRegion& region,
                                             double angle, FeatureList& found) const {
  const AngleIndex<Feature>& index = found_.ByAngle(kind);
  // Without a region angle the key goes unused. With 0.5 for the region and 0.2 for `angle`, the
  // key is 0.7, and parallel lines from about 0.32 to 1.08 are taken.
  const double window = WindowOf(kind), key = UndirectedRadians(region.angle.value_or(0) + angle);
  for (const auto& entry : region.angle ? index.Between(key - window, key + window) : index.Base())
    found.push_back(kind == FeatureKind::kLine ? OwnLine(entry.item) : entry.item);
}

void TargetFeatures::CollectLinesByFoot(double angle, const ExpectedFoot& foot,
                                        FeatureList& found) const {
  const AngleIndex<Feature>& index = found_.ByAngle(FeatureKind::kLine);
  const double key = UndirectedRadians(angle);
  const auto near = index.Between(key - kLineWindow, key + kLineWindow);
  std::vector<uint8_t> flags(near.size());
  FlagFeet(found_.EndlessLines().data() + (near.data() - index.Padded().data()), near.size(),
           foot.from, PolarPoint{1, foot.direction}.Vector(), std::cos(foot.angleTolerance),
           foot.distance - foot.distanceTolerance, foot.distance + foot.distanceTolerance,
           flags.data());
  for (size_t i = 0; i < near.size(); ++i)
    if (flags[i]) found.push_back(OwnLine(near[i].item));
}

// `line` must be an element of `lines`, not of the shared features, since its address gives its
// place.
void TargetFeatures::RefineLine(const Line& line) { RefineLineByFit(lines[&line - lines.data()]); }

}  // namespace GeometricMatching
