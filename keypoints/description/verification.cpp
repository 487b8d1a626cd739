#include "keypoints/description/verification.h"

#include <cfloat>

#include "geometry/points.h"
#include "geometry/solvers/wichmann_hill.h"
#include "platform/kernels/numbers.h"

namespace Description {
namespace {

using Indices = std::vector<int>;

constexpr size_t kSampleSize = 4;
constexpr int kFewestSamples = 100, kMostSamples = 4000, kMostRefits = 10;
constexpr double kDefaultTolerance = 3;

// 1 or -1; 0 where the corners could be points of one line that were rounded to pixels.
int SenseOfTriangle(PointDouble a, PointDouble b, PointDouble c) {
  constexpr double kLeastHeight = 1.5;
  const double twiceTheArea = Cross(b - a, c - a);
  const double base = std::max({PointLength(b - a), PointLength(c - a), PointLength(c - b)});
  return std::abs(twiceTheArea) <= kLeastHeight * base ? 0 : twiceTheArea > 0 ? 1 : -1;
}

// Enough to have drawn, with 99.9 % certainty, one sample of right pairs alone, or kMostSamples.
int SamplesNeeded(double rightShare) {
  const double samples = std::log(0.001) / std::log1p(-std::pow(rightShare, kSampleSize));
  return int(Limited<double>(samples, kFewestSamples, kMostSamples));
}

struct Consensus {
  PerspectiveMapping mapping;
  Indices agreeing;
  double score;  // an agreeing pair adds 1 if it fits exactly, and less the further it is off
};

struct Pairs {
  std::span<const PointDouble> first, second;
  double tolerance;

  int size() const { return int(first.size()); }

  Indices Draw(WichmannHillState& random) const {
    Indices sample;
    while (sample.size() < kSampleSize) {
      const int index = int(size() * WichmannHillRandom(random));
      if (std::ranges::count(sample, index) == 0) sample.push_back(index);
    }
    return sample;
  }

  // Two views of a plane show all its triangles in the same sense, or all mirrored.
  bool CouldSpanAPlane(const Indices& sample) const {
    int senses = 0;
    for (size_t i = 0; i < kSampleSize; ++i) {
      const int a = sample[i], b = sample[(i + 1) % kSampleSize], c = sample[(i + 2) % kSampleSize];
      senses += SenseOfTriangle(first[a], first[b], first[c]) *
                SenseOfTriangle(second[a], second[b], second[c]);
    }
    return std::abs(senses) == kSampleSize;
  }

  bool Fit(const Indices& chosen, PerspectiveMapping& mapping) const {
    std::vector<PointDouble> from, to;
    for (const int index : chosen) {
      from.push_back(first[index]);
      to.push_back(second[index]);
    }
    const Status status = EstimateProjectionFromPointPairs(from, to, mapping);
    ThrowUnless(status != kOutOfMemory, status);
    return status == kSuccess;
  }

  Consensus Judge(const PerspectiveMapping& mapping) const {
    Consensus consensus{mapping, {}, 0};
    consensus.agreeing.reserve(size());
    for (int i = 0; i < size(); ++i) {
      const PointDouble miss = (Project(mapping.H, second[i]) - first[i]) / tolerance;
      const bool agrees = std::abs(miss.x) < 1 && std::abs(miss.y) < 1;
      if (agrees) consensus.agreeing.push_back(i);
      consensus.score += agrees ? 1 - SquaredLength(miss) / 2 : 0;
    }
    return consensus;
  }
};

Consensus Refitted(const Pairs& pairs, Consensus consensus) {
  PerspectiveMapping mapping;
  for (int round = 0; round < kMostRefits && pairs.Fit(consensus.agreeing, mapping); ++round) {
    const Consensus before = std::exchange(consensus, pairs.Judge(mapping));
    if (consensus.agreeing == before.agreeing) break;
  }
  return consensus;
}

// A sample that explains other pairs than the best may win once it is refitted: the best can be a
// mapping that straddles two planes.
bool IsWorthRefitting(const Consensus& sample, const Consensus& best) {
  if (sample.score > best.score) return true;
  if (sample.score < best.score / 2 || sample.agreeing.size() <= kSampleSize) return false;
  const size_t others = std::ranges::count_if(sample.agreeing, [&](int index) {
    return !std::ranges::binary_search(best.agreeing, index);
  });
  return others > best.agreeing.size() / 20;
}

Consensus BestConsensus(const Pairs& pairs) {
  WichmannHillState random = SeedWichmannHill(kFitSeed);
  Consensus best{};
  for (int drawn = 0, needed = kMostSamples; drawn < needed; ++drawn) {
    const Indices sample = pairs.Draw(random);
    PerspectiveMapping mapping;
    if (!pairs.CouldSpanAPlane(sample) || !pairs.Fit(sample, mapping)) continue;
    Consensus consensus = pairs.Judge(mapping);
    if (!IsWorthRefitting(consensus, best)) continue;
    consensus = Refitted(pairs, std::move(consensus));
    if (consensus.score > best.score) best = std::move(consensus);
    needed = SamplesNeeded(double(best.agreeing.size()) / pairs.size());
  }
  return best;
}

}  // namespace

Verification VerifyPairs(std::span<const PointDouble> first, std::span<const PointDouble> second,
                         double tolerance) {
  const Pairs pairs{first, second, tolerance < DBL_EPSILON ? kDefaultTolerance : tolerance};
  Consensus best = BestConsensus(pairs);
  // Any four pairs agree, and among a few dozen wrong ones some four find a fifth by chance.
  if (best.agreeing.size() >= kSampleSize + first.size() / 5)
    return {std::move(best.agreeing), best.mapping.G};
  PerspectiveMapping ofAll{kIdentityTransform, kIdentityTransform};
  const Status status = EstimateProjectionFromPointPairs(first, second, ofAll);
  ThrowUnless(status != kOutOfMemory, status);
  return {{}, ofAll.G};
}

}  // namespace Description
