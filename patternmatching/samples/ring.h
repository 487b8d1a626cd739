// A circle of 60 template pixels, 6 degrees apart and clockwise on the screen. Turning the template
// only shifts their values.
#pragma once

#include <array>
#include <optional>

#include "patternmatching/samples/sample_kernels.h"
#include "patternmatching/samples/samples.h"

namespace PatternMatching {

using RingPoints = std::array<Point_struct, kRingSize>;

struct SampleRing {
  int32_t radius = 0;
  Point_struct centre{};
  RingPoints points{};   // in the template, at most the radius from the centre along either axis
  int32_t gridStep = 1;  // odd: the positions of a square of this side see much the same values
  std::array<int16_t, kRingSize> values{};  // centred, with a norm of about 16384
  int32_t sumOfSquares = 0;                 // of these
  int32_t valueRange = 0;                   // of the grey values
  Generation generation = Generation::kSecond;
};

RingPoints RingPointsOf(int radius, Point_struct centre);

// Fills in the values, the sum of their squares and the range. Here and below, pixels outside the
// template count as 0.
void SampleRingValues(SampleRing& ring, GreyPlane pixels);

// As it is stored: four rows of 128, in which row j has the values from j on, twice around.
std::array<int16_t, 512> RingTableOf(const SampleRing& ring);

// The least dot product of its values with those of the ring moved by up to `reach` pixels; at most
// 2^28 - 1.
int32_t RingStability(const SampleRing& ring, GreyPlane pixels, int reach);

// The ring whose values vary most along it, and least within `reach` (0 or 1) pixels; its grid step
// is 2 * reach + 1. Nothing if no ring fits between the masked pixels.
//
// The first generation's rings may touch the column and row after the last, and all whose stability
// is not positive rank alike and last.
std::optional<SampleRing> FindBestRing(GreyPlane pixels, GreyPlane mask, int leastRadius,
                                       int greatestRadius, int reach, Generation generation);

}  // namespace PatternMatching
