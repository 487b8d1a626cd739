// Contour templates: an edge-point template of the band round a contour, by which that contour is
// laid over a part wherever it lies. Failures are thrown.
#pragma once

#include "geometricmatching/contours/analysis/distances.h"
#include "geometricmatching/setup/setups.h"

namespace GeometricMatching {

// With the curve parameters of the image's contour.
GHTLearnSetup SetupContourLearn(const GRImage_struct* image, OptionSpan options);
GHT_MatchSetupData SetupContourMatch(const ContourMatchMode& mode, bool subpixel,
                                     const CurveParameters& parameters,
                                     bool useLearnCurveParameters,
                                     std::span<const MatchRangeEntry> ranges);

// Callers hold a write lock. Returns the setup that was used: for no bytes, SetupContourLearn's.
GHTLearnSetup LearnContourTemplate(GRImage_struct* image, SetupSpan setup,
                                   const GRImage_struct* mask);

// ComputeContourDistances, but a master with a contour template is first laid over the target.
ContourDistances ComputeAlignedContourDistances(const GRImage_struct* target,
                                                const GRImage_struct* templateImage,
                                                SetupSpan matchSetup, uint32_t smoothingKernel);

}  // namespace GeometricMatching
