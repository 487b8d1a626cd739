/*
 * Gives the features of one kind as a list of base-class pointers, so that callers can treat the
 * separately typed containers alike.
 */
#include "geometricmatching/features/containers.h"

namespace GeometricMatching {
namespace {

FeatureList AddressesOf(const auto& features) {
  FeatureList list;
  list.reserve(features.size());
  // These are addresses into the container, not copies: a vector that grows afterwards may move
  // its elements and leave the list dangling.
  for (const Feature& feature : features) list.push_back(&feature);
  return list;
}

}  // namespace

FeatureList FeatureContainers::OfKind(FeatureKind kind) const {
  switch (kind) {
    case FeatureKind::kCorner:
      return AddressesOf(corners);
    case FeatureKind::kLine:
      return AddressesOf(lines);
    case FeatureKind::kCircle:
      return AddressesOf(circles);
    case FeatureKind::kArc:
      return AddressesOf(arcs);
    case FeatureKind::kParallelLines:
      return AddressesOf(parallelLines);
    case FeatureKind::kPairOfParallelLines:
      return AddressesOf(pairs);
    case FeatureKind::kRectangle:
      return AddressesOf(rectangles);
    case FeatureKind::kLeg:
      return AddressesOf(legs);
    case FeatureKind::kClosedCurve:
      return AddressesOf(closedCurves);
  }
  // A kind without a case gives an empty list.
  return {};
}

}  // namespace GeometricMatching
