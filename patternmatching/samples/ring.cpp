/*
 * Chooses the ring of sample points that suits a template best: its grey values change much along
 * the ring, and still resemble themselves when the ring is shifted by up to `reach` pixels.
 * FindBestRing tries radii and centres through RingChoice, which finds the cheap variations strip
 * by strip and works out the costly stability just where a ring could still win. The winner is
 * then sampled, and RingTableOf lays out the values of such a ring for reading from different
 * starts.
 */
#include "patternmatching/samples/ring.h"

#include <algorithm>
#include <tuple>

#include "platform/kernels/numbers.h"
#include "platform/kernels/plane_pixels.h"
#include "platform/kernels/vector_sums.h"
#include "platform/services/regions/angles.h"

namespace PatternMatching {
namespace {

using RingGreys = std::array<uint16_t, kRingSize>;
using RingValues = std::array<int16_t, kRingSize>;

// A ring's score is its variation times this weight, plus its stability.
constexpr int64_t kVariationWeight = 1 << 18;
constexpr int32_t kHighestStability = (1 << 28) - 1;
constexpr int64_t kUnstableScore = -(1 << 28);
constexpr int kLargestSmoothedRadius = 20;  // larger rings vary by their plain grey values
constexpr int kStrip = 64;  // rings side by side whose variations are found together

RingGreys GreysAt(GreyPlane pixels, const RingPoints& points, Point_struct shift) {
  RingGreys greys;
  std::ranges::transform(points, greys.begin(), [&](Point_struct point) {
    const int x = point.x + shift.x, y = point.y + shift.y;
    return IsInside(pixels, x, y) ? pixels(x, y) : 0;
  });
  return greys;
}

RingValues Normalised(const RingGreys& greys, Generation generation) {
  RingValues values;
  NormalizeSamplesQ14(greys, values, generation);
  return values;
}

// Gives up, with a result below `needed`, once it is known to lie there.
int32_t Stability(GreyPlane pixels, const RingPoints& points, Point_struct shift, int reach,
                  int64_t needed, Generation generation) {
  const RingValues own = Normalised(GreysAt(pixels, points, shift), generation);
  int64_t least = kHighestStability;
  for (int y = shift.y - reach; y <= shift.y + reach; ++y) {
    // `least` can only fall, so once it is below `needed` no further shift matters, and the rows
    // that remain end at once. An equal value goes on, so that Try can settle ties exactly.
    for (int x = shift.x - reach; x <= shift.x + reach && least >= needed; ++x)
      least = std::min(
          least, DotProductI16To64(own, Normalised(GreysAt(pixels, points, {x, y}), generation)));
  }
  return int32_t(least);
}

KERNEL_INLINE uint8_t MedianOf5(uint8_t a, uint8_t b, uint8_t c, uint8_t d, uint8_t e) {
  // Drops the smallest and the greatest of the first four; the median of the two left and e is
  // that of all five. For 7, 1, 9, 3, 5 the two are 3 and 7, and the result is 5.
  const uint8_t low = std::max(std::min(a, b), std::min(c, d));
  const uint8_t high = std::min(std::max(a, b), std::max(c, d));
  return std::max(std::min(low, high), std::min(std::max(low, high), e));
}

// The sums of the steps along kStrip rings, the first of which lies around `centre`.
KERNEL void AddVariations(const uint8_t* centre, std::ptrdiff_t step, const RingPoints& points,
                          bool smoothed, uint16_t* variations) {
  const auto at = [&](int k) {
    const Point_struct point = points[k % kRingSize];
    return centre + point.y * step + point.x;
  };
  uint8_t greys[kRingSize][kStrip];
  for (int k = 0; k < kRingSize; ++k) {
    // The middle of the five is point k + 2, so greys[k] belongs two points further on. That
    // doesn't matter, as the sum below goes all the way round.
    const uint8_t *a = at(k), *b = at(k + 1), *c = at(k + 2), *d = at(k + 3), *e = at(k + 4);
    LANES_ROLLED for (int x = 0; x < kStrip; ++x) {
      const uint8_t median = MedianOf5(a[x], b[x], c[x], d[x], e[x]), plain = c[x];
      greys[k][x] = smoothed ? median : plain;
    }
  }
  for (int k = 0; k < kRingSize; ++k) {
    const uint8_t *here = greys[k], *next = greys[(k + 1) % kRingSize];
    LANES_ROLLED for (int x = 0; x < kStrip; ++x) {
      // 60 steps of at most 255 make 15300, which fits 16 bits. The caller must pass zeros, as
      // this adds.
      variations[x] += AbsoluteDifference(here[x], next[x]);
    }
  }
}

class RingChoice {
 public:
  RingChoice(GreyPlane pixels, GreyPlane mask, int reach, Generation generation)
      : pixels_(pixels),
        mask_(mask),
        reach_(reach),
        generation_(generation),
        first_(generation == Generation::kFirst),
        step_(pixels.width + kStrip),
        padded_(step_ * (pixels.height + 1)) {
    // The zeros after each row and the extra row below take the reads of strips that go over the
    // right edge and of rings that reach one line too far.
    for (int y = 0; y < pixels.height; ++y) std::ranges::copy(pixels.line(y), &padded_[y * step_]);
  }

  void TryRadius(int radius) {
    const RingPoints points = RingPointsOf(radius, {0, 0});
    const int margin = radius + reach_;
    // The first generation goes one position further: a width of 100 with a margin of 12 gives x
    // up to 88 instead of 87.
    const int right = pixels_.width + first_ - margin, bottom = pixels_.height + first_ - margin;
    for (int y = margin; y < bottom; ++y) {
      for (int x = margin; x < right; x += kStrip) {
        uint16_t variations[kStrip] = {};
        AddVariations(&padded_[y * step_ + x], step_, points, radius <= kLargestSmoothedRadius,
                      variations);
        for (int i = 0; i < std::min(kStrip, right - x); ++i)
          Try(points, {radius, x + i, y}, variations[i] * kVariationWeight);
      }
    }
  }

  std::optional<SampleRing> Best() const {
    // Radius 0 means that no ring was accepted, so a real ring needs a radius of at least 1.
    if (best_.radius == 0) return {};
    const Point_struct centre{best_.x, best_.y};
    SampleRing ring{best_.radius, centre, RingPointsOf(best_.radius, centre), 2 * reach_ + 1};
    // Must come before SampleRingValues, which normalises by it.
    ring.generation = generation_;
    SampleRingValues(ring, pixels_);
    return ring;
  }

 private:
  // The lowest wins among equal scores.
  struct Place {
    // Compared in the order of declaration: radius, then x, then y. Rings are tried in another
    // order, so ties need this rule.
    int radius, x, y;
    auto operator<=>(const Place&) const = default;
  };

  void Try(const RingPoints& points, Place place, int64_t variation) {
    // The stability that would equal the best score so far. If not even the highest possible one
    // does, the ring is dropped before its mask and its costly shifts are looked at.
    const int64_t needed = score_ - variation;
    if (needed > kHighestStability) return;
    const auto isMasked = [&](Point_struct p) { return mask_(place.x + p.x, place.y + p.y) != 0; };
    if (!mask_.empty() && std::ranges::any_of(points, isMasked)) return;
    const int32_t stability =
        Stability(pixels_, points, {place.x, place.y}, reach_, needed, generation_);
    const int64_t score = first_ && stability <= 0 ? kUnstableScore : variation + stability;
    if (score > score_ || (score == score_ && place < best_)) score_ = score, best_ = place;
  }

  GreyPlane pixels_, mask_;
  int reach_;
  Generation generation_;
  bool first_;
  std::ptrdiff_t step_;
  std::vector<uint8_t> padded_;
  // One below the unstable score, so that even an unstable ring beats none.
  int64_t score_ = kUnstableScore - 1;
  Place best_{};
};

}  // namespace

RingPoints RingPointsOf(int radius, Point_struct centre) {
  constexpr int kQuarter = kRingSize / 4, kHalf = kRingSize / 2;
  RingPoints points;
  for (int k = 0; k <= kQuarter; ++k) {
    const double radians = k * 6 * kDecimalRadiansPerDegree;
    const int dx = int(radius * (1 + std::cos(radians))) - radius;
    const int dy = int(radius * (1 + std::sin(radians))) - radius;
    // One quarter is mirrored into all four. With radius 10 and k = 6, at 36 degrees, dx = 8 and
    // dy = 5 go to points 36, 54, 24 and 6.
    points[kHalf + k] = {centre.x - dx, centre.y - dy};
    points[(kRingSize - k) % kRingSize] = {centre.x + dx, centre.y - dy};
    points[kHalf - k] = {centre.x - dx, centre.y + dy};
    points[k] = {centre.x + dx, centre.y + dy};
  }
  return points;
}

void SampleRingValues(SampleRing& ring, GreyPlane pixels) {
  const RingGreys greys = GreysAt(pixels, ring.points, {0, 0});
  ring.values = Normalised(greys, ring.generation);
  ring.sumOfSquares = int32_t(DotProductI16To64(ring.values, ring.values));
  ring.valueRange = int32_t(RangeOfU16(greys));
}

std::array<int16_t, 512> RingTableOf(const SampleRing& ring) {
  constexpr int kRows = 4, kRowLength = 128;
  std::array<int16_t, kRows * kRowLength> table{};
  for (int row = 0; row < kRows; ++row) {
    // The ring stands twice in each row, so a start within the first turn is followed by a full
    // one. Row r begins with value r: the ring turned by 7 starts at entry 4 of row 3. The last 8
    // entries stay 0.
    for (int i = 0; i < 2 * kRingSize; ++i)
      table[row * kRowLength + i] = ring.values[(i + row) % kRingSize];
  }
  return table;
}

int32_t RingStability(const SampleRing& ring, GreyPlane pixels, int reach) {
  // The points already hold the centre, so the shift is 0; the lowest limit keeps Stability from
  // giving up early.
  return Stability(pixels, ring.points, {0, 0}, reach, kLowest<int64_t>, ring.generation);
}

std::optional<SampleRing> FindBestRing(GreyPlane pixels, GreyPlane mask, int leastRadius,
                                       int greatestRadius, int reach, Generation generation) {
  RingChoice choice(pixels, mask, reach, generation);
  // The few large rings vary most, and so spare the stability of most of the others.
  for (int radius = greatestRadius; radius >= leastRadius; --radius) choice.TryRadius(radius);
  return choice.Best();
}

}  // namespace PatternMatching
