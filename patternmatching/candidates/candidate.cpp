/*
 * Orders candidates by score and keeps a bounded number of the best. BestCandidates collects more
 * than it needs, sorts and cuts now and then, and remembers the last one kept as the mark that
 * newcomers must beat.
 */
#include "patternmatching/candidates/candidate.h"

#include <algorithm>
#include <cmath>

namespace PatternMatching {

void SortByScore(Candidates& candidates) {
  std::ranges::stable_sort(candidates, std::greater{}, &Candidate::score);
}

Candidates CandidatesOf(std::span<const PatternMatchRecord> matches) {
  Candidates candidates;
  for (const PatternMatchRecord& match : matches) {
    // Matches are scored up to 1000, so 800 becomes 0.8. A NaN would break the ordering that the
    // sort relies on.
    const float score = std::isnan(match.score) ? 0 : match.score / 1000;
    candidates.push_back({match.position.x, match.position.y, score, match.rotation, match.scale});
  }
  SortByScore(candidates);
  return candidates;
}

void BestCandidates::Insert(const Candidate& candidate) {
  if (!Precedes(candidate, last_)) return;
  held_.push_back(candidate);
  // Sorting only at twice the capacity spreads its cost: with 7, it happens at 14. Halving the
  // size avoids overflow for a huge capacity.
  if (held_.size() / 2 >= capacity_) Prune();
}

void BestCandidates::Insert(const Candidates& candidates) {
  for (const Candidate& candidate : candidates) Insert(candidate);
}

Candidates BestCandidates::Take() && {
  Prune();
  return std::move(held_);
}

bool BestCandidates::Precedes(const Candidate& a, const Candidate& b) const {
  if (a.score != b.score || ties_ == TieOrder::kArrival) return a.score > b.score;
  return a.x != b.x ? a.x < b.x : a.y < b.y;
}

void BestCandidates::Prune() {
  // Earlier arrivals stand ahead of later ones in the list, so a stable sort keeps them ahead
  // among equals.
  std::ranges::stable_sort(held_, [&](const auto& a, const auto& b) { return Precedes(a, b); });
  if (held_.size() <= capacity_) return;
  held_.resize(capacity_);
  // With a capacity of 0 nothing is held, and the highest score as the mark turns later candidates
  // away.
  last_ = held_.empty() ? Candidate{.score = kTop<double>} : held_.back();
}

}  // namespace PatternMatching
