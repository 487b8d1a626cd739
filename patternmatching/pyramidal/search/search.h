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

#include "geometry/turns.h"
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

// On every level, candidates tell where the middle pixel (width / 2, height / 2) of their box lies,
// which is the template's bounding box at their angle. The corner of a box doubles from a level to
// the next finer one, but its middle pixel can come to lie one beside.
inline void MoveToFinerLevel(Candidate& candidate, const TemplateLevel& coarse,
                             const TemplateLevel& fine) {
  candidate.x = 2 * (candidate.x - coarse.width / 2) + fine.width / 2;
  candidate.y = 2 * (candidate.y - coarse.height / 2) + fine.height / 2;
}

// To the template's centre, on level 0. The template was turned about its pixel ((width - 1) / 2,
// (height - 1) / 2), which came to lie on that of the box. Along an even side that is half a pixel
// before the centre.
inline void MoveToCentre(Candidate& candidate, const LearntTemplate& learnt,
                         const TemplateLevel& box) {
  const auto isEven = [](int side) { return side % 2 == 0; };
  const PointDouble fromPivot = TurnedCounterClockwise(
      {isEven(learnt.width) / 2.0, isEven(learnt.height) / 2.0}, ToRadians(candidate.angle));
  candidate.x += float(fromPivot.x - isEven(box.width));
  candidate.y += float(fromPivot.y - isEven(box.height));
}

}  // namespace PatternMatching
