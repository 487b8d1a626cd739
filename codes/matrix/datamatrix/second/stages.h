// The stages of the Data Matrix reader, from the last to the first. One that reads a symbol sets
// `state.found` and `state.result`; one that does not leaves only its `attempts`, and the aspect
// ratio of a region that is the symbol. Failures are thrown.
#pragma once

#include <atomic>
#include <optional>

#include "codes/code_search.h"
#include "codes/matrix/datamatrix/second/read_state.h"
#include "codes/matrix/sampling/module_counts.h"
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

// Edges are ranked from 1. A combination has none beyond `last`, and one beyond `tried`.
struct RankWindow {
  size_t tried, last;
};
// A straight edge that may be a side of a symbol.
struct FirstSide {
  LineFloat line;  // from its lower end upwards
  uint32_t strength;
  PointFloat inwards;  // the unit vector across the side
  int32_t polarity;
};
// Looks for the other three sides by edges of these ranks, and tries the quadrilaterals until
// `state.attempts` reaches `limit`, which another thread may lower. Returns false if there was an
// edge beyond `ranks.last`, which leaves a later window something to try.
bool LocateDataMatrixFromSide(DataMatrixReadState& state, const FirstSide& side, RankWindow ranks,
                              const std::atomic<uint32_t>& limit);

// Both try quadrilaterals, at most until one is read or the attempts are used up.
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
// Columns over rows of a rectangular symbol of unknown size.
inline constexpr float kLeastElongation = 2.16f, kGreatestElongation = 4;
inline float Elongation(const DataMatrixReadState& state, float unknown) {
  return state.IsSizeGiven() ? float(state.given.columns) / float(state.given.rows) : unknown;
}
// Whether a rectangle is known to stand on a short side.
inline bool IsStanding(const DataMatrixReadState& state) {
  return state.search.rotationMode == 2 || state.search.rotationMode == 4;
}
inline uint32_t WholeStrength(const EdgeRecord& edge) { return Saturate<uint32_t>(edge.strength); }
inline bool IsWithinImage(PointFloat p, const GRImage_struct* image) {
  return p.x > 0 && p.x < float(image->width) && p.y > 0 && p.y < float(image->height);
}
