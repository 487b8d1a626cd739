// One grey-value or gradient search. shift_search.cpp and rotation_search.cpp lead through it:
//
//   start_level   every position of a coarse level, and for turned searches every few degrees
//   rules         which candidates go on to the next finer level
//   angle_search  positions and degrees around each turned candidate, on every level down to 0
//   overlaps      of two candidates for one part, the better stays
//   refinement    Newton steps to a fraction of a pixel and a degree
//   final_scores  the scores that are reported
//
// Failures are thrown.
#pragma once

#include "patternmatching/candidates/candidate.h"
#include "patternmatching/candidates/search_area.h"
#include "patternmatching/pyramidal/search/match_context.h"

namespace PatternMatching {

// All that it borrows outlives it, and all its threads may read it.
struct Search {
  const GRImage_struct *image, *templateImage;  // of one type
  const LearntTemplatePair& pair;
  const LearntTemplate& learnt;
  const ROI_struct* roi;  // may be null
  MatchContext4 context;
  int startLevel;
  int requested;       // at least 1
  float minimumScore;  // 0 to 1000

  bool usesGradients() const { return learnt.kind == SampleKind::kGradient; }
  // Whether a candidate that has moved on this level looks one step further.
  bool LooksAhead(int level) const { return level > 0 && learnt.maximumLevel - level < 5; }
};

// One level of its pyramid.
struct SearchLevel {
  SearchLevel(const Search& whole, const GRImage_struct* levelImage, int levelIndex)
      : search(whole), image(levelImage), index(levelIndex), area(image, search.roi, index) {}

  const Search& search;
  const GRImage_struct* image;
  int index;
  SearchArea area;
};

// At least so many candidates beyond the requested ones get the second pass of the refinement.
inline constexpr size_t kSpareMatches = 25;

// Both give the matches to report, at the position of the template's centre.
Candidates MatchShiftOnly(const Search& search);
Candidates MatchRotated(const Search& search);

// Level 0 has found where pixel (width / 2, height / 2) of `level` lies; this is its centre.
inline void MoveToCentre(Candidate& candidate, const TemplateLevel& level) {
  if (level.width % 2 == 0) candidate.x -= 0.5f;
  if (level.height % 2 == 0) candidate.y -= 0.5f;
}

}  // namespace PatternMatching
