// Makes the linear features of segmented curves. Each extraction appends to the list of its kind,
// and does nothing when the table has no entry for that kind.
#pragma once

#include "geometricmatching/features/containers.h"
#include "geometricmatching/features/extraction_options.h"

namespace GeometricMatching {

void ExtractLines(const ModelCurve& curve, FeatureContainers& features,
                  const ExtractionOptionsTable& table);
// Of the lines from `firstLine` on.
void RemoveLinesOnArcs(std::vector<Line>& lines, size_t firstLine, std::span<const Circle> circles,
                       std::span<const ConstCurve> arcs);
// Sets strengths to 0. The lines before `firstNew` have been through this already.
void SuppressDuplicateLines(std::span<Line> lines, size_t firstNew = 0);
bool IsSalientLine(const Line& line);

// Within one curve, between different curves, and between any.
void ExtractParallelLines(const ModelCurve& curve, FeatureContainers& features,
                          const ExtractionOptionsTable& table);
void ExtractParallelLinesAcrossCurves(FeatureContainers& features,
                                      const ExtractionOptionsTable& table);
void ExtractParallelLinesByAngle(FeatureContainers& features, const ExtractionOptionsTable& table);
// A flood of them, as a grating makes, is cut short when learning and else throws kOutOfMemory.
void ExtractPairsOfParallelLines(FeatureContainers& features, const ExtractionOptionsTable& table);

// Both read the parallel lines from `firstParallelLines` on. A flood of rectangles throws
// kOutOfMemory.
void ExtractRectangles(FeatureContainers& features, size_t firstParallelLines,
                       const ExtractionOptionsTable& table);
void ExtractLegsAlongCurves(FeatureContainers& features, size_t firstParallelLines,
                            const ExtractionOptionsTable& table);

void ExtractVirtualRectangles(FeatureContainers& features, const ExtractionOptionsTable& table);
void RemoveDuplicateRectangles(std::vector<Rectangle>& rectangles);
// The base may belong to any curve. `features` has no legs yet.
void ExtractLegsByDirection(FeatureContainers& features, const ExtractionOptionsTable& table);

}  // namespace GeometricMatching
