// Follows one edge both ways from a pixel.
#pragma once

#include "geometricmatching/curves/gradient_field.h"
#include "geometricmatching/curves/trace_map.h"
#include "platform/function_ref.h"

namespace GeometricMatching {

// From the forward end through the start to the backward end. An end that ran into the chain
// itself has a loop: it is a second copy of the pixel that it met.
struct EdgeChain {
  std::vector<Point_struct> pixels;
  bool closed = false;  // then it has no loops
  bool forwardLoop = false, backwardLoop = false;
};

// What is known of the band of strong gradient: in each row and column, the pixels around the last
// seed that lie in it. So the many seeds of a wide band do not all look at the same ones.
struct KnownBand {
  struct Stretch {
    int first = 0, end = 0;

    bool Has(int i) const { return i >= first && i < end; }
    void Add(int neighbour) { neighbour < first ? --first : ++end; }
  };

  KnownBand(int width, int height) : rows(height), columns(width) {}

  std::vector<Stretch> rows, columns;
};

// Thresholds are squared magnitudes, as those of the field.
struct EdgeTracer {
  GradientField& field;
  int32_t threshold;
  int32_t maximumEndGap;

  // From a seed that is not blocked: up to the ridge, or just out of the band of strong gradient.
  Point_struct MoveToRidge(const TraceMap& map, Point_struct seed) const;
  Point_struct MoveOutOfBand(const TraceMap& map, Point_struct seed, KnownBand& known) const;

  // These replace `chain` and leave it marked in the map, by halves. The start must be free.
  void TraceRidge(TraceMap& map, Point_struct start, EdgeChain& chain) const;
  void TraceBandBoundary(TraceMap& map, Point_struct start, EdgeChain& chain) const;

  // Replaces `chain`, which is not marked, by the ridge within 2 pixels of it, down to half the
  // threshold. That may cross finished chains. The map ends as it was.
  void RetraceInCorridor(TraceMap& map, EdgeChain& chain) const;
};

// Hands on the loops of a chain and the open piece beside or between them, or else the whole chain,
// as far as they have about `minimumLength` pixels. None is empty.
void SplitChainAtJunctions(const EdgeChain& chain, int32_t minimumLength,
                           FunctionRef<void(std::span<const Point_struct>, bool closed)> emit);

}  // namespace GeometricMatching
