// From the derivative of a profile to edges.
#include <algorithm>
#include <cmath>
#include <utility>

#include "gauging/edgesearch/edge_search.h"

// Works in the units of the derivative as it was filtered. Nearly all extrema are noise, so they
// are listed without a branch, and only edges get a record.
class EdgeSearch::Detector {
 public:
  // Thresholds and earlier noise are multiplied by the scale, so that extrema can be compared as
  // they come. A kernel of 5 over three summed lines has the scale (5 - 2) * 3 = 9, and a
  // threshold of 10 becomes 90; for a median of the lines they are 3 and 30. The count is
  // unsigned, so the derivative must hold more than its two framing zeros, which DetectEdges
  // ensures.
  explicit Detector(EdgeSearch& search)
      : search_(search),
        d_(search.derivative.data()),
        count_(uint32_t(search.derivative.size() - 2)),
        scale_(double(search.kernelNormaliser()) *
               (search.lineCombination == OVRA_COLUMNS_MEDIAN ? 1 : search.lineCount)),
        threshold_(search.minThreshold * float(scale_)),
        hysteresis_(search.hysteresis > 0 ? search.hysteresis * float(scale_) : 0),
        noise_(float(search.earlierNoise * scale_)) {}

  void Run(bool measureNoise, bool mustConfirm) {
    FindExtrema(/*withLast=*/hysteresis_ == 0 && !mustConfirm);
    if (search_.searchMode != kStopAtFirstEdge && hysteresis_ > 0) {
      // The floor comes from the mean of the unmerged extrema, so merging first would change it.
      // The other branch applies it to recorded edges.
      DropRelativelyWeakExtrema();
      while (MergeExtrema()) continue;
      RecordMerged(measureNoise);
    } else {
      if (search_.searchMode == kStopAtFirstEdge) {
        RecordFirst(mustConfirm);
      } else {
        RecordEach();
      }
      DropRelativelyWeakEdges();
    }
    Normalise();
  }

 private:
  void FindExtrema(bool withLast) {
    // Every sample visited is written, and `size` grows just where the slope changes, so the next
    // write replaces one that was no extremum. The list thus needs room for the samples, not for
    // the extrema.
    if (search_.extrema_.size() <= count_) search_.extrema_.resize(count_ + 1);
    Extremum* const list = search_.extrema_.data();
    const float* const d = d_;
    // With hysteresis the walk starts at 2 and leaves the opening zero out; without it, sample 1
    // is compared with that zero and can be an edge.
    const uint32_t first = hysteresis_ > 0 ? 2 : 1, end = count_ + withLast;
    size_t size = 0;
    int slope = SlopeBetween(d[first - 1], d[first]);
    for (uint32_t k = first; k < end; ++k) {
      const int next = SlopeAfter(slope, d[k], d[k + 1]);
      list[size] = {d[k], k};
      size += next != slope;
      slope = next;
    }
    extrema_ = {list, size};
  }

  bool IsMaximum(Extremum e) const { return d_[e.index + 1] < e.value; }
  bool IsStrong(Extremum e) const { return std::abs(e.value) >= threshold_; }
  bool HasPolarity(Extremum e) const {
    return search_.polarity == OVRA_POLARITY_ALL ||
           IsMaximum(e) == (search_.polarity == OVRA_POLARITY_RISING);
  }

  // The margin before the first derivative is a whole number of pixels, but not of steps.
  float PositionOf(float sample) const {
    // With a kernel of 5 and a step of 1.05, sample 3 lies 3 * 1.05 + 2 * 0.05 = 3.25 after the
    // start offset.
    const auto margin = float(search_.kernelSize / 2);
    return sample * search_.step + margin * (search_.step - 1) + search_.startOffset;
  }

  void Record(Extremum e) {
    const uint32_t k = e.index, sample = k - 1;
    // The vertex needs a sample on both sides; at 1 and at count_ one neighbour is a framing zero,
    // which would distort the offset.
    const bool refine = search_.subPixel && k > 1 && k < count_;
    const float offset = refine ? VertexOffset(d_[k - 1], d_[k], d_[k + 1]) : 0;
    search_.edges.push_back({
        .point = {},
        .position = PositionOf(float(sample) + offset),
        .strength = std::abs(e.value),
        .noise = noise_,
        .rising = IsMaximum(e),
        .signedStrength = e.value,
        .profileIndex = sample + search_.kernelSize / 2,
        .subPixelOffset = offset,
    });
    noise_ = 0;
  }

  void Test(Extremum e) {
    // Polarity is tested first, so an extremum of the other polarity neither becomes an edge nor
    // adds to the noise.
    if (!HasPolarity(e)) return;
    if (IsStrong(e)) return Record(e);
    noise_ = std::max(noise_, std::abs(e.value));
  }

  void RecordEach() {
    for (const Extremum e : extrema_) Test(e);
  }

  // Until the derivative has left an edge by the hysteresis, a stronger one takes its place.
  // Between two extrema it is farthest away just before the second.
  void RecordFirst(bool mustConfirm) {
    std::vector<EdgeRecord>& edges = search_.edges;
    const auto isConfirmedAt = [&](uint32_t k) {
      return !edges.empty() && !(std::abs(float(edges[0].signedStrength) - d_[k]) < hysteresis_);
    };
    for (const Extremum e : extrema_) {
      if (isConfirmedAt(e.index - 1)) return;
      Test(e);
      // Without hysteresis an edge is confirmed as soon as it is recorded, since no distance is
      // below 0.
      if (isConfirmedAt(e.index)) return;
      // The weaker of two goes, and of equals the earlier. With a hysteresis of 5, an edge of 50
      // gives way to a later 52, and distances then count from 52.
      if (edges.size() == 2) edges.erase(edges.begin() + (edges[0].strength > edges[1].strength));
    }
    if (mustConfirm && !isConfirmedAt(count_ - 1)) edges.clear();
  }

  // One pass: next to an edge, the weaker of two extrema that hardly differ goes.
  bool MergeExtrema() {
    constexpr float kFarAway = 2147483647.0f;
    const size_t size = extrema_.size();
    Extremum* const list = extrema_.data();
    const auto isNear = [&](float a, float b) { return std::abs(a - b) < hysteresis_; };
    const float threshold = threshold_;
    size_t kept = 0;
    float before = kFarAway, beforeStrength = 0;
    for (size_t i = 0; i < size; ++i) {
      const Extremum e = list[i];
      const bool isLast = i + 1 == size;
      const float after = isLast ? kFarAway : list[i + 1].value;
      const float strength = std::abs(e.value), afterStrength = isLast ? 0 : std::abs(after);
      list[kept++] = e;
      if (std::max(strength, std::max(beforeStrength, afterStrength)) >= threshold) [[unlikely]] {
        // Both neighbours are those of the list before this pass, even if dropped. The tests
        // differ on equality, so a pair never loses both: of equals the later stays. With a
        // threshold of 10 and a hysteresis of 5, the values 20, 17, 30 lose 17 in the first pass;
        // 20 and 30 are too far apart for the second.
        kept -= (isNear(e.value, before) && beforeStrength > strength) ||
                (isNear(e.value, after) && afterStrength >= strength);
      }
      before = e.value;
      beforeStrength = strength;
    }
    extrema_ = extrema_.first(kept);
    return kept < size;
  }

  // An edge of the other polarity ends a stretch of noise too.
  void RecordMerged(bool measureNoise) {
    float noise = noise_;
    for (const Extremum e : extrema_) {
      if (IsStrong(e)) [[unlikely]] {
        // The noise gathered so far is taken and restarted at every strong extremum, but reaches a
        // record only if the polarity fits.
        noise_ = std::exchange(noise, 0);
        if (HasPolarity(e)) Record(e);
      } else if (measureNoise) {
        noise = std::max(noise, std::abs(e.value) * float(HasPolarity(e)));
      }
    }
    noise_ = noise;
  }

  // The least strength that the relative threshold leaves.
  float RelativeFloor(const auto& list, auto strengthOf) const {
    if (!(search_.relativeThreshold > 0) || list.empty()) return 0;
    float low = INFINITY, high = 0, sum = 0;
    for (const auto& element : list) {
      const float strength = strengthOf(element);
      low = std::min(low, strength);
      high = std::max(high, strength);
      sum += strength;
    }
    if (!(high - low > search_.minStrengthSpread)) return 0;
    // Strengths 10, 20 and 60 have the mean 30, so a relative threshold of 50 gives a floor of 15
    // and 10 is dropped.
    return sum / float(list.size()) * search_.relativeThreshold * 0.01f;
  }

  void DropRelativelyWeakExtrema() {
    const float least = RelativeFloor(extrema_, [](Extremum e) { return std::abs(e.value); });
    if (least == 0) return;
    const auto isWeak = [&](Extremum e) { return std::abs(e.value) < least; };
    extrema_ = {extrema_.begin(), std::ranges::remove_if(extrema_, isWeak).begin()};
  }

  void DropRelativelyWeakEdges() {
    const float least =
        RelativeFloor(search_.edges, [](const EdgeRecord& edge) { return float(edge.strength); });
    std::erase_if(search_.edges, [&](const EdgeRecord& edge) { return edge.strength < least; });
  }

  void Normalise() {
    search_.noise = noise_ / scale_;
    if (scale_ == 1) return;
    for (EdgeRecord& edge : search_.edges) {
      edge.strength /= scale_;
      edge.noise /= scale_;
      edge.signedStrength /= scale_;
    }
    // Without a profile the derivative stays in filtered units, which saves a pass over it.
    if (search_.noProfile) return;
    const double factor = 1 / scale_;
    for (float& value : search_.derivative) value = float(value * factor);
  }

  EdgeSearch& search_;
  const float* const d_;  // values at 1 to count_
  const uint32_t count_;
  // Declared before the thresholds and the noise, because their initialisers read it.
  const double scale_;
  const float threshold_, hysteresis_;
  std::span<Extremum> extrema_;
  float noise_;
};

void EdgeSearch::DetectEdges(bool measureNoise, bool mustConfirm) {
  if (derivative.size() > 2) Detector(*this).Run(measureNoise, mustConfirm);
}
