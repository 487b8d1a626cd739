// Lets the library link until features/linear has its code, which overrides these; then it goes.
#include "geometricmatching/features/linear/linear_extraction.h"

namespace GeometricMatching {

using Table = ExtractionOptionsTable;
using Lists = FeatureContainers;
// A weak definition gives way to an ordinary one of the same signature at link time, without a
// clash. Until then a call throws. The macro takes a single argument: commas between a function's
// parentheses are fine, but one outside them, as in a return type of `std::pair<A, B>`, would
// split it.
#define TO_COME(declaration) \
  [[gnu::weak]] declaration { throw kNotImplemented; }
#pragma GCC diagnostic ignored "-Wmissing-declarations"

// Parameter types must match the declarations that callers see. With the warning off, a differing
// list compiles quietly as another overload, and calls to the declared function then find no
// definition here.
TO_COME(RectangleOptions Combine(const RectangleOptions&, const RectangleOptions&))
TO_COME(LegOptions Combine(const LegOptions&, const LegOptions&))
TO_COME(LineOptions Combine(const LineOptions&, const LineOptions&))
TO_COME(ParallelLinesOptions Combine(const ParallelLinesOptions&, const ParallelLinesOptions&))
TO_COME(PairOfParallelLinesOptions Combine(const PairOfParallelLinesOptions&,
                                           const PairOfParallelLinesOptions&))
TO_COME(void FillLinearLearnOptions(Table&, const LearnOptions&))
TO_COME(void FillLinearMatchOptions(Table&, const SizeRanges&, const MatchOptions&))
TO_COME(void ExtractLines(const ModelCurve&, Lists&, const Table&))
TO_COME(void RemoveLinesOnArcs(std::vector<Line>&, size_t, std::span<const Circle>,
                               std::span<const ConstCurve>))
TO_COME(void SuppressDuplicateLines(std::span<Line>))
TO_COME(bool IsSalientLine(const Line&))
TO_COME(void ExtractParallelLines(const ModelCurve&, Lists&, const Table&))
TO_COME(void ExtractParallelLinesAcrossCurves(Lists&, const Table&))
TO_COME(void ExtractParallelLinesByAngle(Lists&, const Table&))
TO_COME(void ExtractPairsOfParallelLines(Lists&, const Table&))
TO_COME(void ExtractRectangles(Lists&, size_t, const Table&))
TO_COME(void ExtractLegsAlongCurves(Lists&, size_t, const Table&))
TO_COME(void ExtractVirtualRectangles(Lists&, const Table&))
TO_COME(void RemoveDuplicateRectangles(std::vector<Rectangle>&))
TO_COME(void ExtractLegsByDirection(Lists&, const Table&))

}  // namespace GeometricMatching
