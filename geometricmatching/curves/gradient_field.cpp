/*
 * Computes squared gradient magnitudes of an 8-bit image straight from its pixels, with a filter
 * chosen at run time. At() answers for one pixel and FlagStrong() compares a row with a threshold,
 * while MoveWindow() fills the small cache that Around() reads. All of them end in Magnitude(),
 * compiled once per filter so that the choice is made outside the pixel loops. The window is the
 * only state that changes, so calls of Around() on one object must not overlap.
 */
#include "geometricmatching/curves/gradient_field.h"

#include <algorithm>
#include <cstring>

namespace GeometricMatching {
namespace {

using enum GradientFilter;
constexpr int kSide = GradientField::kWindowSide, kStep = GradientField::kWindowStep;

// The slope along one line of the filter.
template <GradientFilter kFilter>
KERNEL_INLINE int16_t Slope(const uint8_t* p, ptrdiff_t along) {
  if constexpr (kFilter == kFine) return p[along] - p[-along];
  if constexpr (kFilter == kNormal) return p[2 * along] - p[-2 * along];
  return 2 * (p[2 * along] - p[-2 * along]) + p[along] - p[-along];
}

template <GradientFilter kFilter>
KERNEL_INLINE int16_t Gradient(const uint8_t* p, ptrdiff_t along, ptrdiff_t across) {
  const auto line = [=](int k) { return Slope<kFilter>(p + k * across, along); };
  if constexpr (kFilter == kBand) return line(-2) + line(-1) + line(0) + line(1) + line(2);
  return line(-1) + 2 * line(0) + line(1);
}

// Stays squared, so thresholds must be squared too. The largest sum is that of kBand, 5 * 3 * 255
// = 3825, which fits int16_t; two squares of it make about 29 million, which fits int32_t.
template <GradientFilter kFilter>
KERNEL_INLINE int32_t Magnitude(const uint8_t* p, ptrdiff_t step) {
  const int16_t gx = Gradient<kFilter>(p, 1, step), gy = Gradient<kFilter>(p, step, 1);
  return gx * gx + gy * gy;
}

constexpr int RadiusOf(GradientFilter filter) { return filter == kFine ? 1 : 2; }

// The rows are too short for wide vectors, so they are put end to end and filtered as one.
template <GradientFilter kFilter>
KERNEL void FillWindow(const uint8_t* corner, ptrdiff_t step, int32_t* window) {
  constexpr int kRadius = RadiusOf(kFilter), kPatchSide = kSide + 2 * kRadius;
  // The loop below runs on past the last row's pixels, so the filter reads up to index 403 at
  // radius 2, beyond the 400 bytes of 20 rows. The extra row keeps that inside the array.
  alignas(64) uint8_t patch[(kPatchSide + 1) * kStep] = {};
  for (int y = 0; y < kPatchSide; ++y)
    std::memcpy(patch + y * kStep, corner + (y - kRadius) * step - kRadius, kPatchSide);
  const uint8_t* first = patch + kRadius * kStep + kRadius;
  // Columns 16 to 19 of each window row are computed as well, but mix in padding or the next row
  // and are no magnitudes of the image. Around() keeps its reach within columns 0 to 15.
  LANES_ROLLED for (int i = 0; i < kSide * kStep; ++i) window[i] =
      Magnitude<kFilter>(first + i, kStep);
}

template <GradientFilter kFilter>
KERNEL void FlagStrongOf(const uint8_t* pixels, ptrdiff_t step, int count, int32_t threshold,
                         uint8_t* flags) {
  // Flags are only ever set, so a caller can gather several rows in one list, and must clear it
  // first.
  LANES for (int x = 0; x < count; ++x) flags[x] |=
      Magnitude<kFilter>(pixels + x, step) >= threshold;
}

template <class Body>
auto ForFilter(GradientFilter filter, Body body) {
  if (filter == kNormal) return body.template operator()<kNormal>();
  if (filter == kFine) return body.template operator()<kFine>();
  if (filter == kContour) return body.template operator()<kContour>();
  return body.template operator()<kBand>();
}

}  // namespace

GradientField::GradientField(GreyPlane pixels, int border, GradientFilter filter)
    : pixels_(pixels), filter_(filter), margin_(border - RadiusOf(filter)) {}

int32_t GradientField::At(Point_struct at) const {
  return ForFilter(filter_, [&]<GradientFilter kFilter>() {
    return Magnitude<kFilter>(&pixels_(at.x, at.y), pixels_.step);
  });
}

void GradientField::FlagStrong(Point_struct first, int count, int32_t threshold,
                               uint8_t* flags) const {
  ForFilter(filter_, [&]<GradientFilter kFilter>() {
    FlagStrongOf<kFilter>(&pixels_(first.x, first.y), pixels_.step, count, threshold, flags);
  });
}

void GradientField::MoveWindow(Point_struct at, Heading heading) {
  // This is 5, the longest lead that keeps the pixel usable: with the centre 5 to its left it lies
  // in column 13, the last that Around() accepts.
  constexpr int kLead = kSide / 2 - kReach - 1;
  const Point_struct centre = heading == kNoHeading ? at : Stepped(at, heading, kLead);
  // At the rim the window stops where the filter still fits. The smallest side of 20 leaves at
  // least 16 pixels between the limits, as clamp needs.
  corner_ = {std::clamp(centre.x - kSide / 2, -margin_, pixels_.width + margin_ - kSide),
             std::clamp(centre.y - kSide / 2, -margin_, pixels_.height + margin_ - kSide)};
  ForFilter(filter_, [&]<GradientFilter kFilter>() {
    FillWindow<kFilter>(&pixels_(corner_.x, corner_.y), pixels_.step, window_);
  });
}

}  // namespace GeometricMatching
