/*
 * Compares each descriptor of the first set with all of the second by the number of differing
 * bits. FindCandidates keeps the pairs that are close and clearly better than the next distance,
 * as three lists that share one index. MatchFeatureSets then has VerifyPairs choose the indices
 * that fit one projection, unless there are too few pairs to tell.
 */
#include "keypoints/description/matching.h"

#include <bit>
#include <cstring>
#include <numeric>

#include "frame/parallel.h"
#include "geometry/points.h"
#include "keypoints/description/verification.h"

namespace Description {
namespace {

struct alignas(64) DescriptorWords {
  uint64_t words[sizeof(BinaryDescriptor) / 8];
};

std::vector<DescriptorWords> WordsOf(const FeatureSetView& set) {
  std::vector<DescriptorWords> block(set.descriptors.size());
  for (size_t i = 0; i < block.size(); ++i) {
    // Has to come before the copy, which reads a whole descriptor through the pointer.
    ThrowUnless(set.descriptors[i], kFeatureNoDescriptors);
    std::memcpy(&block[i], set.descriptors[i], sizeof block[i]);
  }
  return block;
}

struct Nearest {
  size_t index = 0;  // the first at this distance
  // The second is the least distance above the first, not the second best: equal distances leave
  // it alone. It stays INT32_MAX if there is none.
  int distance = INT32_MAX, nextLarger = INT32_MAX;
};

KERNEL Nearest FindNearest(const DescriptorWords& wanted, std::span<const DescriptorWords> others) {
  Nearest nearest;
  for (size_t i = 0; i < others.size(); ++i) {
    int distance = 0;
#pragma GCC unroll 8
    for (size_t word = 0; word < std::size(wanted.words); ++word)
      distance += std::popcount(wanted.words[word] ^ others[i].words[word]);
    if (distance >= nearest.nextLarger) [[likely]]
      continue;
    // The old best becomes the next larger. Distances 10, 9, 30 give (10, none), then (9, 10), and
    // 30 is skipped above.
    if (distance < nearest.distance) nearest = {i, distance, nearest.distance};
    if (distance > nearest.distance) nearest.nextLarger = distance;
  }
  return nearest;
}

struct Candidates {
  std::vector<PointDouble> first, second;
  std::vector<double> distances;
};

// Halves go up: 10.49 becomes 10 and 10.5 becomes 11.
PointDouble WholePixel(PointFloat p) { return {std::trunc(p.x + 0.5), std::trunc(p.y + 0.5)}; }

Candidates FindCandidates(const FeatureSetView& set1, const FeatureSetView& set2,
                          double distanceLimit) {
  constexpr double kMostOfNextLarger = 0.9;
  const auto wanted = WordsOf(set1), others = WordsOf(set2);
  // Checked after WordsOf, so a missing descriptor is reported before differing counts.
  ThrowUnless(wanted.size() == set1.keypoints.size() && others.size() == set2.keypoints.size(),
              kFeatureCountsDiffer);
  std::vector<Nearest> nearest(wanted.size());
  ParallelRows(int(wanted.size()), std::span(others).size_bytes(), [&](int begin, int end) {
    // Each index writes its own element, so the division into ranges cannot change the result.
    for (int i = begin; i < end; ++i) nearest[i] = FindNearest(wanted[i], others);
  });
  Candidates candidates;
  for (size_t i = 0; i < nearest.size(); ++i) {
    const auto [partner, distance, nextLarger] = nearest[i];
    // 9 against a next larger 10 passes, as the limit is 9; 19 against 20 fails, as it is 18. A
    // lone distance passes this test.
    if (distance > distanceLimit || distance > kMostOfNextLarger * nextLarger) continue;
    if (!IsFinitePoint(set1.keypoints[i]) || !IsFinitePoint(set2.keypoints[partner])) continue;
    candidates.first.push_back(WholePixel(set1.keypoints[i]));
    candidates.second.push_back(WholePixel(set2.keypoints[partner]));
    candidates.distances.push_back(distance);
  }
  return candidates;
}

Verification TakenOnTrust(size_t count) {
  Verification all{std::vector<int>(count), kIdentityTransform};
  std::iota(all.agreeing.begin(), all.agreeing.end(), 0);
  return all;
}

}  // namespace

FeatureMatches MatchFeatureSets(const FeatureSetView& set1, const FeatureSetView& set2,
                                double distanceLimit, double tolerance) {
  constexpr size_t kMostUnverified = 5;
  ThrowUnless(distanceLimit > 0, kFeatureBadDistanceLimit);
  // NaN has already failed the comparison above.
  ThrowUnless(!set1.keypoints.empty() && !set2.keypoints.empty(), kNoKeypoints);
  ThrowUnless(!set1.descriptors.empty() && !set2.descriptors.empty(), kFeatureNoDescriptors);
  const auto [first, second, distances] = FindCandidates(set1, set2, distanceLimit);
  ThrowUnless(!first.empty(), kFeatureNoCandidates);

  const auto [agreeing, transform] = first.size() <= kMostUnverified
                                         ? TakenOnTrust(first.size())
                                         : VerifyPairs(first, second, tolerance);
  FeatureMatches result{{}, {}, transform};
  // May be empty: the result then has no matches, but still a transform.
  for (const int i : agreeing) {
    result.matches.push_back({ToFloat(first[i]), ToFloat(second[i])});
    result.distances.push_back(distances[i]);
  }
  return result;
}

}  // namespace Description
