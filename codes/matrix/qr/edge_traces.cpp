#include "codes/matrix/qr/edge_traces.h"

#include <cstring>
#include <utility>

#include "geometry/sampling/interpolators.h"

namespace qr {
namespace {

// Each step searches 4 pixels to the right, from 2 before the edge that was found last.
constexpr float kBefore = 2, kLength = 4;
constexpr int kPlaces = 5;  // where the edge can be
constexpr int kKernel = 5, kMargin = 2, kSamples = kPlaces + 2 * kMargin;

constexpr float kNoEdge = -1, kNotSearched = -2;

constexpr int kLanes = 16;
template <class T>
using Lanes = T[kLanes];

// The traces that go on, with room for whole vectors.
struct ActiveTraces {
  explicit ActiveTraces(size_t most)
      : traces(most),
        from(most + kLanes),
        sign(most + kLanes),
        found(most + kLanes),
        peak(most + kLanes) {}

  void Add(EdgeTrace* trace, float x) {
    traces[count] = trace;
    from[count] = x - kBefore;
    sign[count] = trace->rising ? 1 : -1;
    ++count;
  }

  size_t count = 0;
  std::vector<EdgeTrace*> traces;
  std::vector<float> from, sign;   // where the search starts, and -1 for a falling edge
  std::vector<float> found, peak;  // the first edge, or kNoEdge, and the derivative there
};

// All searches that start between `low` and `high`, side by side. The others, and the few whose
// samples are not exactly a pixel apart, give kNotSearched.
KERNEL void FindFirstEdges(const uint8_t* row, float low, float high, float threshold,
                           ActiveTraces& active) {
  for (size_t first = 0; first < active.count; first += kLanes) {
    const float *const from = &active.from[first], *const sign = &active.sign[first];
    float *const found = &active.found[first], *const peak = &active.peak[first];
    Lanes<float> x, part;
    Lanes<int32_t> columns;
    LANES_ROLLED for (int i = 0; i < kLanes; ++i) {
      x[i] = std::min(std::max(from[i], low), high);
      columns[i] = int(x[i]);
      part[i] = x[i] - float(columns[i]);
    }

    Lanes<uint32_t> pixels[3];  // four in a word
    for (int i = 0; i < kLanes; ++i) {
      for (int k = 0; k < 3; ++k) std::memcpy(&pixels[k][i], row + columns[i] - kMargin + 4 * k, 4);
    }
    Lanes<int32_t> profile[kSamples];
    for (int k = 0; k < kSamples; ++k) {
      LANES_ROLLED for (int i = 0; i < kLanes; ++i) {
        const int32_t left = pixels[k / 4][i] >> k % 4 * 8 & 255;
        const int32_t right = pixels[(k + 1) / 4][i] >> (k + 1) % 4 * 8 & 255;
        profile[k][i] = BilinearCell<int32_t, float>{left, right, left, right, part[i], 0}.Blend();
      }
    }

    // The derivative between two zeros, with the sign that makes every edge a maximum.
    Lanes<float> d[kPlaces + 2];
    LANES_ROLLED for (int i = 0; i < kLanes; ++i) d[0][i] = d[kPlaces + 1][i] = 0;
    for (int k = 0; k < kPlaces; ++k) {
      LANES_ROLLED for (int i = 0; i < kLanes; ++i) {
        int32_t sum = 0;
        for (int j = 0; j < kKernel; ++j) sum += KernelWeight(j, kKernel) * profile[k + j][i];
        d[k + 1][i] = sign[i] * float(sum);
      }
    }

    Lanes<float> place, before, at, after;  // of the first edge, and the derivative around it
    Lanes<int32_t> slope;                   // into it; a plateau at the start may be a maximum
    LANES_ROLLED for (int i = 0; i < kLanes; ++i) {
      place[i] = kNoEdge;
      before[i] = at[i] = after[i] = 0;
      slope[i] = 1;
    }
    for (int k = 1; k <= kPlaces; ++k) {
      LANES_ROLLED for (int i = 0; i < kLanes; ++i) {
        slope[i] = SlopeAfter(slope[i], d[k - 1][i], d[k][i]);
        const int isFirst = int(place[i] == kNoEdge) & int(slope[i] == 1) &
                            int(d[k + 1][i] < d[k][i]) & int(std::abs(d[k][i]) >= threshold);
        place[i] = isFirst ? float(k - 1) : place[i];
        before[i] = isFirst ? d[k - 1][i] : before[i];
        at[i] = isFirst ? d[k][i] : at[i];
        after[i] = isFirst ? d[k + 1][i] : after[i];
      }
    }
    LANES_ROLLED for (int i = 0; i < kLanes; ++i) {
      const float vertex = VertexOffset(before[i], at[i], after[i]);
      const float offset = (place[i] > 0) & (place[i] < kPlaces - 1) ? vertex : 0;
      const float edge = place[i] == kNoEdge ? kNoEdge : x[i] + (place[i] + offset);
      // Near a power of two, single precision cannot hold both ends of the samples.
      const bool isExact = (x[i] == from[i]) & ((x[i] + 6) - x[i] == 6);
      found[i] = isExact ? edge : kNotSearched;
      peak[i] = std::abs(at[i]);
    }
  }
}

// Sets what is found in the row `y`.
void SearchRow(BandSearch& search, float y, ActiveTraces& active) {
  const auto scale = float(search.kernelNormaliser());
  const auto [low, high] = search.UncutArea(kMargin + 3);  // the kernel reads whole words
  if (y >= low.y && y <= high.y && low.x <= high.x - kLength) {
    FindFirstEdges(search.image().pixels().row(int(y)), low.x, high.x - kLength,
                   search.minThreshold * scale, active);
  } else {
    std::fill_n(active.found.begin(), active.count, kNotSearched);
  }
  for (size_t i = 0; i < active.count; ++i) {
    if (active.found[i] != kNotSearched) continue;
    search.polarity = active.sign[i] > 0 ? OVRA_POLARITY_RISING : OVRA_POLARITY_FALLING;
    const auto edges = search.FindEdges({active.from[i], y}, {1, 0}, kLength);
    active.found[i] = edges.empty() ? kNoEdge : edges[0].point.x;
    active.peak[i] = edges.empty() ? 0 : float(edges[0].strength * scale);
  }
}

}  // namespace

void TraceEdges(BandSearch& search, std::span<EdgeTrace> traces) {
  ActiveTraces active(traces.size());
  for (const float down : {-2.f, 2.f}) {
    for (EdgeTrace& trace : traces) {
      if (!trace.isComplete && trace.steps > 0) active.Add(&trace, trace.start.x);
    }
    for (int step = 1; active.count > 0; ++step) {
      const float y = traces[0].start.y + float(step) * down;
      SearchRow(search, y, active);
      const size_t count = std::exchange(active.count, 0);
      for (size_t i = 0; i < count; ++i) {
        EdgeTrace* const trace = active.traces[i];
        const float x = active.found[i];
        if (x == kNoEdge) continue;
        if (step < trace->steps) {
          active.Add(trace, x);
        } else {
          trace->isComplete = true;
          trace->end = {x, y};
          trace->strength = active.peak[i] / double(search.kernelNormaliser());
        }
      }
    }
  }
}

}  // namespace qr
