/*
 * Works out which kinds of features extraction keeps and at what sizes. When learning, the bounds
 * come from the learn options. When matching, they come from the sizes of a template's features,
 * widened by the scales allowed, while strength and polyline settings stay those the template was
 * learnt with. A kind with nothing to match gets no entry. Merge joins two matching tables so that
 * one extraction can serve both.
 */
#include "geometricmatching/features/extraction_options.h"

namespace GeometricMatching {
namespace {

PolylineExtractionOptions PolylineOptions(const GPMLearnOptions& block, bool mergeNearStraight) {
  return {int32_t(block.polylineMinLength), int32_t(block.polylineTolerance), mergeNearStraight};
}

template <class Options>
void MergeEntry(std::optional<Options>& entry, const std::optional<Options>& other) {
  // An entry that only one table has is taken over as it is; if both lack it, it stays absent.
  if (other) entry = entry ? Combine(*entry, *other) : *other;
}

}  // namespace

void ExtractionOptionsTable::Merge(const ExtractionOptionsTable& other) {
  corners |= other.corners;
  // The smaller value admits more: least lengths of 10 and 6 merge to 6.
  polylines.minLength = std::min(polylines.minLength, other.polylines.minLength);
  polylines.tolerance = std::min(polylines.tolerance, other.polylines.tolerance);
  MergeEntry(circles, other.circles);
  MergeEntry(arcs, other.arcs);
  MergeEntry(closedCurves, other.closedCurves);
  MergeEntry(rectangles, other.rectangles);
  MergeEntry(legs, other.legs);
  MergeEntry(lines, other.lines);
  MergeEntry(parallelLines, other.parallelLines);
  MergeEntry(pairs, other.pairs);
}

ExtractionOptionsTable LearnExtractionOptions(const LearnOptions& options) {
  const GPMLearnOptions& block = options.block;
  const double radius = options.LeastRadius(), strength = block.minFeatureStrength;
  ExtractionOptionsTable table;
  table.learning = true;
  table.polylines = PolylineOptions(block, /*mergeNearStraight=*/false);
  // With a least radius of 10, circles start at a size of 14.14 and arcs at 20.
  if (options.kinds.circles)
    table.circles = {ValueCheck::AtLeast(std::sqrt(2 * radius * radius)), strength};
  if (options.kinds.arcs) table.arcs = {ValueCheck::AtLeast(2 * radius), strength};
  if (options.kinds.closedCurves) {
    table.closedCurves = {ValueCheck(), strength};
    table.symmetry = {.correlationThreshold = block.fixed[7],
                      .sampleCount = block.fixed[9],
                      .minOrder = block.fixed[10],
                      .maxOrder = block.fixed[11]};
  }
  FillLinearLearnOptions(table, options);
  return table;
}

ExtractionOptionsTable MatchExtractionOptions(const SizeRanges& ranges,
                                              const MatchOptions& options) {
  const GPMLearnOptions& block = options.learnOptions.block;
  const auto around =
      [&](SizeRange sizes) -> std::optional<ExtractionOptionsWithMinFeatureStrength> {
    if (sizes.IsEmpty()) return std::nullopt;
    return {{ValueCheck::Scaled(sizes, options), block.minFeatureStrength}};
  };
  SizeRange diameters = ranges.circleDiameters;
  // A learnt arc may turn up as a whole circle, so circles admit both ranges. The reverse, a
  // learnt circle of which just an arc shows, is admitted only under occlusion.
  diameters.Widen(ranges.arcDiameters);

  ExtractionOptionsTable table;
  table.polylines = PolylineOptions(block, options.curveProcessingFlag);
  table.circles = around(diameters);
  table.arcs = around(options.OcclusionInvariant() ? diameters : ranges.arcDiameters);
  table.closedCurves = around(ranges.closedCurveLengths);
  FillLinearMatchOptions(table, ranges, options);
  return table;
}

}  // namespace GeometricMatching
