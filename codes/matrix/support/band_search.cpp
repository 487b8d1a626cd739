#include "codes/matrix/support/band_search.h"

#include <cstring>

#include "frame/parallel.h"
#include "gauging/edgesearch/segments.h"
#include "geometry/sampling/interpolators.h"

namespace {

constexpr int kLanes = 16, kBlock = 4 * kLanes;
constexpr size_t kMostLines = 4096;  // EdgeSearch adds up the samples of more without rounding

KERNEL void PairRows(const uint8_t* upper, const uint8_t* lower, int width, uint16_t* pairs) {
  LANES for (int x = 0; x < width; ++x) pairs[x] = uint16_t(upper[x] | lower[x] << 8);
}

// A stretch of one line of a band, sampled between pixels in three steps.
struct Stretch {
  int32_t places[kBlock];             // of the upper left one of the four pixels around a sample
  float right[kBlock], down[kBlock];  // from there to the sample
  uint32_t pixels[kBlock];            // the four: upper left, lower left, upper right, lower right

  // `step` leads from one sample to the next.
  KERNEL_INLINE void Locate(PointFloat start, PointDouble step, int first, int count, int stride) {
    for (int k = 0; k < count; k += kLanes) {
      LANES_ROLLED for (int i = k; i < k + kLanes; ++i) {
        const float x = float(start.x + (first + i) * step.x);
        const float y = float(start.y + (first + i) * step.y);
        const int column = int(x), row = int(y);
        right[i] = x - float(column);
        down[i] = y - float(row);
        places[i] = row * stride + column;
      }
    }
  }

  KERNEL_INLINE void Fetch(const uint16_t* pairs, int count) {
    for (int i = 0; i < count; ++i) std::memcpy(&pixels[i], pairs + places[i], sizeof(uint32_t));
  }

  KERNEL_INLINE void AddTo(int32_t* sums, int count) const {
    for (int k = 0; k < count; k += kLanes) {
      LANES_ROLLED for (int i = k; i < k + kLanes; ++i) {
        const auto level = [&](int pixel) { return int32_t(pixels[i] >> 8 * pixel & 255); };
        const BilinearCell<int32_t, float> cell{level(0), level(2), level(1),
                                                level(3), right[i], down[i]};
        sums[i] += cell.Blend();
      }
    }
  }
};

// Adds up the lines from side 0-1 to side 3-2 of a band. `sums` has room for whole vectors. Single
// and double precision take turns as in ResampleQuadrilateralProfile: that decides the last bit.
KERNEL void AddLines(Plane<const uint16_t> pairs, const PointFloat* corners, int lines, int samples,
                     int32_t* sums) {
  constexpr int kTogether = 4;  // so that no read has to wait for the write just before it
  Stretch stretches[kTogether];
  const auto [a, b, c, d] = std::array{corners[0], corners[1], corners[2], corners[3]};
  const float gaps = float(std::max(lines - 1, 1));
  const PointDouble downA{(d.x - a.x) / gaps, (d.y - a.y) / gaps};
  const PointDouble downB{(c.x - b.x) / gaps, (c.y - b.y) / gaps};
  const double perSample = 1.0 / (samples - 1);
  for (int first = 0; first < samples; first += kBlock) {
    const int count = std::min(samples - first, kBlock);
    for (int line = 0; line < lines; line += kTogether) {
      const int together = std::min(lines - line, kTogether);
      for (int i = 0; i < together; ++i) {
        const PointFloat start = ToFloat(ToDouble(a) + (line + i) * downA);
        const PointFloat end = ToFloat(ToDouble(b) + (line + i) * downB);
        const PointDouble step = perSample * PointDouble{end.x - start.x, end.y - start.y};
        stretches[i].Locate(start, step, first, count, int(pairs.step));
      }
      for (int i = 0; i < together; ++i) stretches[i].Fetch(pairs.first, count);
      for (int i = 0; i < together; ++i) stretches[i].AddTo(sums + first, count);
    }
  }
}

KERNEL void AddRows(Plane<const uint8_t> rows, int32_t* sums) {
  for (int y = 0; y < rows.height; ++y) {
    const uint8_t* const row = rows.row(y);
    LANES for (int x = 0; x < rows.width; ++x) sums[x] += row[x];
  }
}

// d[1] to d[places] become the derivative of the profile, between two zeros. Lists its strong
// extrema, and returns how many. A plateau is judged by its last two samples alone, so of these
// some are none: see IsStepOfSlope.
template <uint32_t kKernel>
KERNEL int ListExtrema(const int32_t* profile, int places, float threshold, float* d,
                       int32_t* extrema) {
  d[0] = d[places + 1] = 0;
  LANES_ROLLED for (int k = 0; k < places; ++k) {
    int32_t sum = 0;
    for (uint32_t i = 0; i < kKernel; ++i) sum += KernelWeight(i, kKernel) * profile[k + int(i)];
    d[k + 1] = float(sum);
  }
  int found = 0;
  for (int first = 1; first <= places; first += kBlock) {
    const int count = std::min(places + 1 - first, kBlock);
    int32_t isExtremum[kBlock];
    LANES_ROLLED for (int i = 0; i < count; ++i) {
      const float before = d[first + i - 1], at = d[first + i], after = d[first + i + 1];
      isExtremum[i] = (std::abs(at) >= threshold) &
                      (((after < at) & (before <= at)) | ((after > at) & (before >= at)));
    }
    for (int i = 0; i < count; ++i) {  // without a branch, as most are none
      extrema[found] = first + i;
      found += isExtremum[i];
    }
  }
  return found;
}

// Whether the slope goes on behind the plateau that ends at `k` as it came.
bool IsStepOfSlope(const float* d, int k) {
  int before = k - 1;
  while (before > 0 && d[before] == d[k]) --before;
  return SlopeBetween(d[before], d[k]) == SlopeBetween(d[k], d[k + 1]);
}

bool IsWhole(float value) { return value == std::trunc(value); }

bool Contains(const ClipRectangle& box, PointFloat p) {
  return p.x >= box.low.x && p.x <= box.high.x && p.y >= box.low.y && p.y <= box.high.y;
}

ClipRectangle UncutRegion(const ROI_struct* roi) {
  if (GetROIContourCount(roi) == 0) return {{-INFINITY, -INFINITY}, {INFINITY, INFINITY}};
  if (roi->first->kind != OVRA_CONTOUR_RECT) return {{0, 0}, {-1, -1}};
  const int32_t* const words = roi->first->words;
  return {{float(words[0]), float(words[1])}, {float(words[2]), float(words[3])}};
}

}  // namespace

BandImage::BandImage(const GRImage_struct* image) : image_(image) {
  const auto [first, step, width, height] = pixels();
  const size_t size = size_t(width) * size_t(height);
  if (size > INT32_MAX) return;
  pairs_ = NewLargeArray<uint16_t>(size);
  ParallelRows(height - 1, width * sizeof(uint16_t), [&](int begin, int end) {
    for (int y = begin; y < end; ++y)
      PairRows(first + y * step, first + (y + 1) * step, width, &pairs_[size_t(y) * width]);
  });
}

Plane<const uint16_t> BandImage::pairs() const {
  if (!pairs_) return {};
  return {pairs_.get(), pixels().width, pixels().width, pixels().height};
}

BandSearch::BandSearch(const BandImage& image, const ROI_struct* roi,
                       const EdgeSearchSettings& settings)
    : EdgeSearchSettings(settings),
      image_(image),
      roi_(roi),
      region_(UncutRegion(roi)),
      general_(settings) {}

ClipRectangle BandSearch::UncutArea(float reach) const {
  const Plane<const uint16_t> pairs = image_.pairs();
  return {{std::max(region_.low.x, reach), std::max(region_.low.y, reach)},
          {std::min(region_.high.x, float(pairs.width - 1) - reach),
           std::min(region_.high.y, float(pairs.height - 1) - reach)}};
}

void BandSearch::SumLines(PointFloat start, PointFloat end, PointFloat along) {
  const auto margin = float(kernelSize / 2), side = float(width / 2);
  const PointFloat left{along.y, -along.x};
  const auto corner = [&](PointFloat from, float toTheLeft, float onwards) {
    return MovedAlong(MovedAlong(from, left, toTheLeft), along, onwards);
  };
  const PointFloat corners[] = {corner(start, side, -margin), corner(end, side, margin),
                                corner(end, -side, margin), corner(start, -side, -margin)};
  AddLines(image_.pairs(), corners, int(width), int(sums_.size()) - kLanes, sums_.data());
}

void BandSearch::ListEdges(PointFloat start, PointFloat along, int places) {
  const double scale = double(kernelNormaliser()) * double(width);
  extrema_.resize(places + 1);
  derivative_.resize(places + 2);
  float* const d = derivative_.data();
  const auto list = kernelSize == 3 ? ListExtrema<3> : ListExtrema<5>;
  const int found = list(sums_.data(), places, minThreshold * float(scale), d, extrema_.data());
  for (const int k : std::span(extrema_).first(found)) {
    const bool rising = d[k + 1] < d[k];
    if (polarity != OVRA_POLARITY_ALL && rising != (polarity == OVRA_POLARITY_RISING)) continue;
    if (d[k - 1] == d[k] && IsStepOfSlope(d, k)) continue;
    const bool isInner = k > 1 && k < places;
    const double position = float(k - 1) + (isInner ? VertexOffset(d[k - 1], d[k], d[k + 1]) : 0.f);
    edges_.push_back({ToFloat(ToDouble(start) + position * ToDouble(along)), position,
                      std::abs(d[k]) / scale, rising});
  }
}

std::span<const BandEdge> BandSearch::FindEdges(PointFloat start, PointFloat along,
                                                float distance) {
  edges_.clear();
  const PointFloat end = MovedAlong(start, along, distance);
  const uint64_t margin = kernelSize / 2, side = width / 2;
  const ClipRectangle area = UncutArea(float(margin + side + 2));
  // Of a level line through pixel centres, both interpolations give the pixels themselves.
  const bool isOnPixels = along == PointFloat{1, 0} && IsWhole(start.x) && IsWhole(start.y);
  if (!(distance >= 1 && IsWhole(distance) && Contains(area, start) && Contains(area, end)) ||
      !(isOnPixels || interpolation == kBilinear) || width > kMostLines) {
    SearchGenerally(start, along, distance);
    return edges_;
  }

  const int places = int(distance) + 1, samples = places + int(2 * margin);
  sums_.clear();
  sums_.resize(samples + kLanes);
  const PointFloat rounded{(end.x - start.x) / distance, (end.y - start.y) / distance};
  if (isOnPixels) {
    AddRows(image_.pixels().part(int(start.x) - int(margin), int(start.y) - int(side), samples,
                                 int(width)),
            sums_.data());
  } else {
    SumLines(start, end, rounded);
  }
  ListEdges(start, rounded, places);
  return edges_;
}

void BandSearch::SearchGenerally(PointFloat start, PointFloat along, float distance) {
  static_cast<EdgeSearchSettings&>(general_) = *this;
  for (const EdgeRecord& edge :
       FindEdgesAlong(general_, image_.image(), start, along, distance, roi_))
    edges_.push_back({edge.point, edge.position, edge.strength, edge.rising != 0});
}
