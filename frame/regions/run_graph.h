// The boundaries of a particle. One is walked from run to run, down the left ends and up the right
// ends, so the work grows with its length and not with the area. On the screen the outline runs
// counter-clockwise and the boundary of a hole clockwise.
//
//   L0##R0  L1##R1    Three runs with their ends. The outline goes
//   L2##########R2    L0 L2 R2 R1 L1 R0, and crosses the gap from L1 to R0.
#pragma once

#include "frame/regions/pixel_run.h"
#include "platform/services/runtime/large_lists.h"

// A place on a boundary: the left or the right end of a run, which is named by its index.
class RunEnd {
 public:
  RunEnd() = default;
  static constexpr RunEnd Left(uint32_t run) { return RunEnd(2 * run); }
  static constexpr RunEnd Right(uint32_t run) { return RunEnd(2 * run + 1); }

  uint32_t run() const { return index_ / 2; }
  bool left() const { return index_ % 2 == 0; }
  uint32_t index() const { return index_; }
  bool operator==(const RunEnd&) const = default;

 private:
  explicit constexpr RunEnd(uint32_t index) : index_(index) {}
  uint32_t index_;
};

// Keeps its storage from one particle to the next.
class RunGraph {
 public:
  static constexpr RunEnd kStartOfOutline = RunEnd::Left(0);

  // The runs are those of one particle.
  void Link(PixelRuns particle, bool eightConnected);

  uint32_t holeCount() const { return holeCount_; }
  // Where the walk around each hole starts: beside its highest pixels. Valid until the next call.
  std::span<const RunEnd> FindHoles();

  // Calls visit(place, next) once around a boundary. From a place it goes onwards in the same
  // direction, across a gap to the neighbouring run, or around the run's own tip.
  void Walk(RunEnd start, auto visit) const {
    RunEnd place = start;
    do {
      const RunEnd next = Next(place);
      visit(place, next);
      place = next;
    } while (place != start);
  }

  // A chain is a stack of runs without a fork or a junction.
  bool ContinuesChain(uint32_t run) const {
    const RunEnd above = Next(RunEnd::Right(run));
    return !above.left() && Next(RunEnd::Left(above.run())) == RunEnd::Left(run);
  }
  // Of a run that continues a chain.
  uint32_t RunAbove(uint32_t run) const { return Next(RunEnd::Right(run)).run(); }
  uint32_t TopOfChain(uint32_t run) const {
    while (ContinuesChain(run)) run = RunAbove(run);
    return run;
  }

 private:
  RunEnd Next(RunEnd place) const { return next_[place.index()]; }
  RunEnd TopOfHole(RunEnd start) const;

  PixelRuns runs_;
  LargeVector<RunEnd> next_;  // by place
  uint32_t holeCount_ = 0;
  LargeVector<RunEnd> holes_;
  LargeVector<uint8_t> walked_;  // by place
};
