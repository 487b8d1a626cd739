// One search of the second generation, within its window. Failures are thrown.
#pragma once

#include "frame/regions/roi_regions.h"
#include "patternmatching/candidates/newton_steps.h"
#include "patternmatching/samples/grid_scan.h"
#include "patternmatching/samples/second/search/match_setup.h"
#include "patternmatching/samples/second/store/learnt_record.h"
#include "platform/kernels/numbers.h"

namespace PatternMatching {

// The grids of the search levels 1 and 2.
inline constexpr int kLevel1Step = 3, kLevel2Step = 5;

// Positions count from the window's corner. In the first stages they are those of the template's
// top left pixel.
struct SampledSearch {
  const GRImage_struct *window, *templateImage;  // U8
  const PatternTemplate2& learnt;
  const MatchSetup2& setup;  // valid for the template
  size_t requested = 1;
  const RotatedRectangularRegion* region = nullptr;

  bool turns() const { return setup.mode == kRotationBit; }
  GreyPlane pixels() const;
  // The candidates that the grid may give, and how many of them go on in any case.
  size_t Capacity() const;
  size_t FewestCarried() const { return std::min<size_t>(Capacity(), 20); }
  // The setup's, or one that suits the window and samples of that contrast.
  int LeastContrast(int learntContrast) const;

  bool Admits(double x, double y) const;
  // The part of a line that lies in the region, or up to `margin` beside it.
  GridLine InRegion(GridLine line, int margin) const;
  // Over the positions at which the template lies in the window, in the region or a step beside it.
  std::vector<GridLine> Grid(int step) const;
  // The positions in the window up to `reach` from the candidate and `step` apart, row by row.
  SamplePoints Around(const Candidate& candidate, int reach, int step = 1) const;

  NewtonRules Refinement(bool scores) const;
  NewtonPass SubpixelSteps() const;
};

// Both give the matches, the best first, at the position of the template's centre.
Candidates MatchShiftInvariant2(const SampledSearch& search, double leastScore);
Candidates MatchRotationInvariant2(const SampledSearch& search, double leastScore);

// The window's grey values at a list of points, centred. For one thread.
class SampleProbe {
 public:
  explicit SampleProbe(GreyPlane pixels) : pixels_(pixels) {}

  // All points lie in the window.
  void Gather(const SamplePoints& points, Point_struct position);
  // As GatherOffsetPixelsU8; after false there is nothing to score.
  bool GatherNearEdge(const SamplePoints& points, Point_struct position);

  double inverseNorm() const { return inverseNorm_; }
  int64_t Dot(const SampleRow& row) const;
  // From 0 to 1.
  double Score(const SampleRow& row) const;

 private:
  void Centre();

  GreyPlane pixels_;
  std::vector<uint16_t> greys_;
  std::vector<int16_t> centred_;
  double inverseNorm_ = 1;
};

}  // namespace PatternMatching
