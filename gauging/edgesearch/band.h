// The band of parallel lines that an edge search samples, and the profile that it makes of them.
#pragma once

#include <cmath>
#include <cstdint>
#include <span>
#include <vector>

#include "gauging/edgesearch/clipping.h"
#include "platform/kernels/kernel.h"
#include "platform/services/images/images.h"

struct BandShape {
  uint64_t lineCount;
  double spacing;  // of the lines
  float margin;    // by which they pass the ends of the segment
};

struct Band {
  // Side A from its start to its end, then side B backwards. A lies to the left of the direction,
  // as seen on the screen.
  PointFloat corners[4];
  uint32_t lineCount;
  bool boundsTest;  // for the samplers
};

// Lays the band along the segment, which lies in the image. Where it would leave the image, the
// segment is shortened or the band loses lines; only rounding and a single line can still do so.
Band FitBandIntoImage(LineFloat& segment, PointFloat direction, float length, BandShape shape,
                      const ImageInfo& image);

// Moves the ends of both sides outwards.
void ExtendBand(Band& band, PointFloat direction, float margin);

// The sums of the nearest pixels of the lines, which lie `across` apart. Sum is float for a float
// image, otherwise int32_t.
template <class Sum>
void SampleBandDirect(const GRImage_struct* image, const Band& band, PointFloat across,
                      std::vector<Sum>& sums, uint32_t samples);

// These replace rows of levels by one. Of an even number, the median is the upper middle one.
void SumProfileColumns(std::vector<float>& levels, uint32_t rows);
void MedianOfProfileColumns(std::vector<float>& levels, uint32_t rows);

// The weight of tap `i` of a derivative kernel.
constexpr int KernelWeight(uint32_t i, uint32_t kernelSize) {
  const int64_t fromCentre = int64_t{i} - kernelSize / 2;
  return fromCentre < -2 ? -2 : fromCentre > 2 ? 2 : int(fromCentre);
}

// A derivative has an extremum wherever its slope, 1 rising or -1 falling, changes. Where it is
// level the slope stays what it was, so a plateau counts at its last sample, and a mere step on the
// way up or down does not. `slope` is that before `from`.
KERNEL_INLINE int SlopeBetween(float from, float to) { return (to > from) - (to < from); }
KERNEL_INLINE int SlopeAfter(int slope, float from, float to) {
  const int next = SlopeBetween(from, to);
  return next | (slope & -int(next == 0));
}

// Of the vertex of the parabola through three values, from the middle one; 0 on a straight line.
KERNEL_INLINE float VertexOffset(float before, float at, float after) {
  const float curvature = after + before - (at + at);
  const float offset = -((after - before) * 0.5f / curvature);
  return (curvature * 0.5f == 0) | std::isnan(offset) ? 0 : offset;
}

// `derivative` gets a value for each place of the kernel in the profile, between two zeros. Sample
// is float or int32_t, whose sums wrap. With `maskInvalidSamples` the value is 0 where the kernel
// meets a -1, with which path_profile.h marks a point outside the image.
template <class Sample>
void FilterProfile(std::span<const Sample> profile, uint32_t kernelSize, bool maskInvalidSamples,
                   std::vector<float>& derivative);
