// Scores of template levels on a part of a level image.
#pragma once

#include "patternmatching/pyramidal/search/score_kernel.h"
#include "patternmatching/pyramidal/search/search.h"

namespace PatternMatching {

// Turned levels of the template, or the unturned one, with their samples held.
class LevelPatterns {
 public:
  // The level that was learnt for a search without rotation, as the degree 0.
  explicit LevelPatterns(const SearchLevel& level);
  // The degrees were learnt.
  LevelPatterns(const SearchLevel& level, std::vector<int> degrees);

  size_t size() const { return patterns_.size(); }
  const LevelPattern& operator[](size_t i) const { return patterns_[i]; }
  const std::vector<int>& degrees() const { return degrees_; }
  const LevelBox& box() const { return box_; }  // around all

 private:
  void Add(SampleKind kind, const TemplateLevel& level, std::span<const int16_t> samples);

  std::vector<int> degrees_;
  std::vector<LevelPattern> patterns_;
  std::vector<SharedSamples> held_;
  LevelBox box_;
};

// For one thread. Grey values and gradients outside the search area's bounds count as 0, and where
// the context allows no partial matches, a template that leaves the bounds scores 0.
class LevelScorer {
 public:
  explicit LevelScorer(const SearchLevel& level);

  // Scores every pattern at every position of a small rectangle within the bounds.
  void Score(const LevelPatterns& patterns, const RectBounds& positions);

  // From the rectangle's top left position on, with PaddedColumns in each row.
  Plane<const double> scores(size_t pattern) const {
    const int width = positions_.right - positions_.left,
              height = positions_.bottom - positions_.top;
    const int step = PaddedColumns(width);
    return {&scores_[pattern * height * step], step, width, height};
  }
  double at(size_t pattern, Point_struct position) const {
    return scores(pattern)(position.x - positions_.left, position.y - positions_.top);
  }

 private:
  ScoreField LoadField(const LevelBox& box);
  void ZeroPartialMatches(const LevelBox& box, Plane<double> scores) const;

  const SearchLevel& level_;
  bool halved_;             // pixels of 16 bits, as in the template's samples
  RectBounds positions_{};  // of the last call
  std::vector<uint32_t> cells_, sums8_;
  std::vector<uint64_t> sums16_;
  std::vector<int16_t> row_;
  std::vector<double> scores_;
};

// The positions up to `reach` from `centre` that lie within the level's bounds; may be empty.
RectBounds PositionsAround(const SearchLevel& level, Point_struct centre, int reach);

// The up to three positions within the level's bounds that continue a step.
std::vector<Point_struct> PositionsAhead(const SearchLevel& level, Point_struct from,
                                         Point_struct to);

}  // namespace PatternMatching
