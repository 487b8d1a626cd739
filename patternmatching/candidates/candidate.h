// The poses that a search carries from stage to stage.
#pragma once

#include <span>
#include <vector>

#include "ovra/match_records.h"
#include "platform/kernels/numbers.h"

namespace PatternMatching {

struct Candidate {
  float x = 0, y = 0;  // pixels of the current level
  double score = 0;    // 0 to 1, but not in all stages
  double angle = 0;    // degrees
  double scale = 1;

  bool operator==(const Candidate&) const = default;
};

using Candidates = std::vector<Candidate>;

// The best first; equal scores keep their order. No score is NaN.
void SortByScore(Candidates& candidates);

// The candidates of a caller's matches. A score that is NaN counts as 0.
Candidates CandidatesOf(std::span<const PatternMatchRecord> matches);

// Among equal scores: the first that arrived, or those of the lowest x and then y.
enum class TieOrder { kArrival, kColumns };

// Keeps the best of what it is given. Its memory follows what it holds, not its capacity.
class BestCandidates {
 public:
  explicit BestCandidates(size_t capacity, TieOrder ties = TieOrder::kArrival)
      : capacity_(capacity), ties_(ties) {}

  // A lower score would be dropped, and by arrival an equal one too. It never falls.
  double cut() const { return last_.score; }

  void Insert(const Candidate& candidate);
  void Insert(const Candidates& candidates);
  Candidates Take() &&;

 private:
  bool Precedes(const Candidate& a, const Candidate& b) const;
  void Prune();

  size_t capacity_;
  TieOrder ties_;
  Candidate last_{.score = kBottom<double>};  // only what precedes it is kept
  Candidates held_;
};

}  // namespace PatternMatching
