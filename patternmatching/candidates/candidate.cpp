#include "patternmatching/candidates/candidate.h"

#include <algorithm>
#include <cmath>
#include <tuple>

namespace PatternMatching {

void SortByScore(Candidates& candidates) {
  std::ranges::stable_sort(candidates, std::greater{}, &Candidate::score);
}

Candidates CandidatesOf(std::span<const PatternMatchRecord> matches) {
  Candidates candidates;
  for (const PatternMatchRecord& match : matches) {
    const float score = std::isnan(match.score) ? 0 : match.score / 1000;
    candidates.push_back({match.position.x, match.position.y, score, match.rotation, match.scale});
  }
  SortByScore(candidates);
  return candidates;
}

void BestCandidates::Insert(const Candidate& candidate) {
  if (candidate.score < cut_ || (candidate.score == cut_ && ties_ == TieOrder::kArrival)) return;
  held_.push_back(candidate);
  if (held_.size() / 2 >= capacity_) Prune();
}

void BestCandidates::Insert(const Candidates& candidates) {
  for (const Candidate& candidate : candidates) Insert(candidate);
}

Candidates BestCandidates::Take() && {
  Prune();
  return std::move(held_);
}

void BestCandidates::Prune() {
  if (ties_ == TieOrder::kArrival) {
    SortByScore(held_);
  } else {
    std::ranges::sort(held_, {}, [](const Candidate& c) { return std::tuple(-c.score, c.x, c.y); });
  }
  if (held_.size() <= capacity_) return;
  held_.resize(capacity_);
  cut_ = held_.empty() ? kTop<double> : held_.back().score;
}

}  // namespace PatternMatching
