// The stages of the Data Matrix reader, from the last to the first. One that reads a symbol sets
// `state.found` and `state.result`; one that does not leaves only its `attempts`, and the aspect
// ratio of a region that is the symbol. Failures are thrown.
#pragma once

#include <optional>

#include "codes/matrix/datamatrix/second/read_state.h"
#include "codes/matrix/sampling/module_counts.h"
#include "gauging/edgesearch/code_search.h"
#include "geometricmatching/detection/shape_detection.h"

// The best match with the finder pattern of a symbol of this size at the attempt's corners.
FinderScore SampleSymbolOfKnownSize(DataMatrixReadState& state, const DataMatrixAttempt& attempt,
                                    ModuleCounts size, int moduleSize);
// Settles the size and turns the corners upright; false when no size matches well enough.
bool SampleSymbolWithSizeSearch(DataMatrixReadState& state, DataMatrixAttempt& attempt,
                                int moduleSize);

// One attempt. The corners run clockwise from any of them; `edgeStrength` is that of the outline,
// as far as it is known.
void SampleAndDecodeDataMatrix(DataMatrixReadState& state, const SymbolCorners& corners,
                               int32_t polarity, uint32_t edgeStrength);

// Measures each side again near its two ends. Nothing unless the result has right angles.
std::optional<SymbolCorners> RefineSymbolCorners(const DataMatrixReadState& state,
                                                 const SymbolCorners& corners, int32_t polarity,
                                                 uint32_t minThreshold);

// Both try quadrilaterals until one is read or the attempts are used up.
void LocateByScanLines(DataMatrixReadState& state);
void LocateByFinderLines(DataMatrixReadState& state);

// The second half of LocateByFinderLines. The first `firstGroup` lines are paired only among
// themselves, and so are the others.
void LocateAtLinePairs(DataMatrixReadState& state, std::span<const DetectedLine> lines,
                       size_t firstGroup);

// The whole read, with the preparation for grading.
void ReadDataMatrix2Impl(DataMatrixReadState& state, const DataMatrixRequest& request);

// The polarity of the edges that a search meets where it leaves a symbol.
inline uint32_t LeavingEdgePolarity(int32_t symbolPolarity) {
  return symbolPolarity == OVRA_CODE_LIGHT_ON_DARK ? OVRA_POLARITY_FALLING : OVRA_POLARITY_RISING;
}
inline uint32_t WholeStrength(const EdgeRecord& edge) { return Saturate<uint32_t>(edge.strength); }
inline bool IsWellInside(PointFloat p, const GRImage_struct* image) {
  return p.x > 0 && p.x < float(image->width) && p.y > 0 && p.y < float(image->height);
}
