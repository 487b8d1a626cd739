/*
 * Links the ends of a particle's runs into closed loops, one for the outline and one for each
 * hole, and finds where the holes start. Link must come first, as it fills the table that every
 * walk follows and counts the holes. FindHoles walks the outline, so that any left end still
 * unmarked belongs to a hole.
 */
#include "frame/regions/run_graph.h"

#include <algorithm>

void RunGraph::Link(PixelRuns particle, bool eightConnected) {
  const auto left = RunEnd::Left, right = RunEnd::Right;
  const auto lead = [&](RunEnd from, RunEnd to) { next_[from.index()] = to; };
  runs_ = particle;
  if (next_.size() < 2 * particle.size()) next_.resize(2 * particle.size());
  for (uint32_t run = 0; run < particle.size(); ++run) {
    // A run without contacts has a tip above and below, so each end leads to the other. Contacts
    // overwrite these links.
    lead(left(run), right(run));
    lead(right(run), left(run));
  }

  uint32_t contacts = 0, previousAbove = UINT32_MAX;
  ForEachContact(particle, eightConnected, [&](uint32_t run, uint32_t first, uint32_t last) {
    // If the run above was also the last contact of the previous run, the two hang from it side by
    // side and the gap between them is crossed. This replaces the upward link that the previous
    // run had set, so contacts must come in order.
    lead(first == previousAbove ? right(run - 1) : left(first), left(run));
    for (uint32_t above = first; above < last; ++above) lead(left(above + 1), right(above));
    lead(right(run), right(last));
    previousAbove = last;
    contacts += last - first + 1;
  });
  // A ring of four runs has 4 contacts and needs 3 to hold together, which leaves 1 hole. This
  // relies on the particle being connected.
  holeCount_ = contacts - uint32_t(particle.size() - 1);  // those that a tree does not need
}

// Holes are ordered by the chain to the right of their last pixel.
std::span<const RunEnd> RunGraph::FindHoles() {
  holes_.clear();
  if (holeCount_ == 0) return {};
  walked_.assign(2 * runs_.size(), false);
  const auto mark = [&](RunEnd place, RunEnd) { walked_[place.index()] = true; };
  Walk(kStartOfOutline, mark);
  // The known count ends the search, so the index need not be tested against zero.
  for (uint32_t run = uint32_t(runs_.size() - 1); holes_.size() < holeCount_; --run) {
    if (walked_[RunEnd::Left(run).index()]) continue;
    Walk(RunEnd::Left(run), mark);
    holes_.push_back(RunEnd::Left(TopOfChain(run)));
  }
  // Sorting must come before the next step, which replaces these ends by the starting places.
  std::ranges::sort(holes_, {}, [](RunEnd hole) { return hole.index(); });
  for (RunEnd& hole : holes_) hole = TopOfHole(hole);
  return holes_;
}

// Of several tops in one row, the first that is met.
RunEnd RunGraph::TopOfHole(RunEnd start) const {
  RunEnd top = start;
  int topRow = INT32_MAX;
  Walk(start, [&](RunEnd place, RunEnd next) {
    // A step from a right end to the left end of the following run passes below the run that joins
    // them, where the hole has a local top.
    const bool crossesGap = !place.left() && next == RunEnd::Left(place.run() + 1);
    if (!crossesGap || runs_[next.run()].y >= topRow) return;
    top = next;
    topRow = runs_[next.run()].y;
  });
  return top;
}
