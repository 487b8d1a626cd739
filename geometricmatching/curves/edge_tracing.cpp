/*
 * Turns a field of squared gradient magnitudes into chains of pixels. A seed is first moved to a
 * ridge or to the rim of a strong band; from there TraceEdgeChain walks one half, reverses it and
 * walks the other. A guide picks the headings, while the trace map says which pixels may be
 * entered and records both halves, which is how a chain notices that it has run into itself.
 * RetraceInCorridor follows a chain again at a lower threshold, and SplitChainAtJunctions cuts the
 * loops off.
 */
#include "geometricmatching/curves/edge_tracing.h"

#include <array>

#include "platform/services/regions/raster.h"

namespace GeometricMatching {
namespace {

// Worked out at compile time, so a neighbour in the window of magnitudes is one addition away, and
// a pixel of the ring at distance 2 is two.
constexpr auto kWindowSteps = [] {
  std::array<int, kHeadings> steps;
  for (Heading h = 0; h < kHeadings; ++h) steps[h] = GradientField::Offset(kCompass[h]);
  return steps;
}();

// A guide tells a trace where to go: First and Next give a heading or kNoHeading, and the trace
// enters the pixels marked kOpen.

// Along the greatest magnitudes. Within a corridor it shuns what is outside and stops before what
// is blocked; without one it does not look at the marks.
template <bool kInCorridor>
class RidgeGuide {
 public:
  static constexpr Mark kOpen = kInCorridor ? Mark::kCorridor : Mark::kFree;

  RidgeGuide(GradientField& field, const TraceMap& map, int32_t threshold)
      : field_(field),
        map_(map),
        threshold_(threshold),
        strict_(field.filter() == GradientFilter::kContour) {}

  // Towards the strongest three neighbouring pixels of the ring at distance 2.
  Heading First(Point_struct at) {
    const int32_t* centre = field_.Around(at, kNoHeading);
    Heading best = kNoHeading;
    int32_t bestSum = 0;
    for (Heading h = 0; h < kHeadings; ++h) {
      if (kInCorridor && map_[Stepped(at, h)] != kOpen) continue;
      int32_t sum = 0;
      // Pixels below the threshold count as 0. With a threshold of 300, the magnitudes 500, 400
      // and 100 add up to 900, and their mean of 300 is just enough. Between equal sums the lower
      // heading wins.
      for (const int turn : {-1, 0, 1})
        sum += AtLeast(centre[kWindowSteps[h] + kWindowSteps[Turned(h, turn)]]);
      if (sum > bestSum) bestSum = sum, best = h;
    }
    return bestSum / 3 >= threshold_ ? best : kNoHeading;
  }

  KERNEL_INLINE Heading Next(Point_struct at, Heading heading, Heading previous) {
    if (kInCorridor && IsBlockedAhead(at, heading)) return kNoHeading;
    const int32_t* centre = field_.Around(at, heading);
    // Starts with the turn of -1, then weighs straight on and +1 against it. Scores are whole
    // numbers, so adding 1 for winsTies turns "greater" into "at least": 40 against 40 wins as 41.
    // The order and this rule decide between equal scores, so changing either changes the paths.
    Heading best = Turned(heading, -1);
    int32_t bestScore = Score(centre, at, best);
    const auto consider = [&](int turn, bool winsTies) {
      const int32_t score = Score(centre, at, Turned(heading, turn));
      best = score + winsTies > bestScore ? Turned(heading, turn) : best;
      bestScore = std::max(bestScore, score);
    };
    consider(0, strict_ && !kInCorridor);
    consider(1, false);
    if (bestScore >= threshold_) [[likely]]
      return best;
    // Right angles are looked at only if none of the three headings ahead reaches the threshold,
    // and then only where MayTurn allows them.
    for (const int turn : {2, -2}) {
      if (MayTurn(heading, previous, turn)) consider(turn, false);
    }
    return bestScore >= threshold_ ? best : kNoHeading;
  }

  // A ridge has no side to keep to, so the way back needs no change here.
  void TurnRound() {}

 private:
  // The comparison becomes a mask without a branch: -1 has all bits set and keeps the magnitude, 0
  // clears it.
  int32_t AtLeast(int32_t magnitude) const { return magnitude & -(magnitude >= threshold_); }
  int32_t Above(int32_t magnitude) const { return magnitude & -(magnitude > threshold_); }

  bool IsBlockedAhead(Point_struct at, Heading heading) const {
    const auto blocked = [&](int turn) {
      return map_[Stepped(at, Turned(heading, turn))] == Mark::kBlocked;
    };
    return blocked(-1) || blocked(0) || blocked(1);
  }

  // The weighted mean of that neighbour and the three pixels beyond it.
  KERNEL_INLINE int32_t Score(const int32_t* centre, Point_struct at, Heading h) const {
    // This rests on the order of the values of Mark: whatever sorts below kCorridor is shut out.
    // As an open pixel scores at least 0, -1 loses against it.
    if (kInCorridor && map_[Stepped(at, h)] < kOpen) return -1;
    const int32_t* next = centre + kWindowSteps[h];
    const int32_t own = Above(*next);
    // Strong pixels further on do not make up for a weak neighbour here; without this the trace
    // could step across gaps.
    if (strict_ && own == 0) return 0;
    // The neighbour weighs double. With a threshold of 100, 200 next to the pixel and 150, 100 and
    // 90 beyond it give 400 + 150 + 0 + 0, and a score of 110. A magnitude equal to the threshold
    // counts only straight beyond.
    const uint32_t sum = 2 * own + AtLeast(next[kWindowSteps[h]]) +
                         Above(next[kWindowSteps[Turned(h, -1)]]) +
                         Above(next[kWindowSteps[Turned(h, 1)]]);
    return sum / 5;
  }

  GradientField& field_;
  const TraceMap& map_;
  int32_t threshold_;
  bool strict_;  // avoids weak pixels
};

// Along the rim of the band of magnitudes above the threshold, with the outside on one side.
class BandGuide {
 public:
  static constexpr Mark kOpen = Mark::kFree;

  BandGuide(GradientField& field, int32_t threshold) : field_(field), threshold_(threshold) {}

  // Also finds the side: `outside_` keeps the value that fitted. This must run before Next,
  // because with 0 IsOnRim would ask one pixel to be both above the threshold and not.
  Heading First(Point_struct at) {
    const int32_t* centre = field_.Around(at, kNoHeading);
    for (Heading h = 0; h < kHeadings; ++h) {
      for (const int side : {-1, 1}) {
        outside_ = side;
        if (IsOnRim(centre, h)) return h;
      }
    }
    return kNoHeading;
  }

  Heading Next(Point_struct at, Heading heading, Heading) {
    const int32_t* centre = field_.Around(at, heading);
    // Straight on if possible, otherwise by the least turn. Turning right back is not among the
    // choices.
    for (const int turn : {0, 1, -1, 2, -2, 3, -3}) {
      if (IsOnRim(centre, Turned(heading, turn))) return Turned(heading, turn);
    }
    return kNoHeading;
  }

  // Seen from the other direction, the outside lies on the other hand.
  void TurnRound() { outside_ = -outside_; }

 private:
  bool IsOnRim(const int32_t* centre, Heading h) const {
    return centre[kWindowSteps[h]] > threshold_ &&
           centre[kWindowSteps[Turned(h, outside_)]] <= threshold_;
  }

  GradientField& field_;
  int32_t threshold_;
  int outside_ = 0;  // the turn that leaves the band
};

// Where a half ended: the pixel that it could not enter, which is not part of the chain yet, or
// its own last pixel if the guide gave up.
struct Stop {
  Point_struct at;
  Mark met;  // kFree too where the edge faded out at the last pixel

  bool IsLoop() const { return met == Mark::kForward || met == Mark::kBackward; }
};

// Takes as many steps as the guide and the map allow.
template <class Guide>
Stop TraceHalf(Guide guide, TraceMap& map, Point_struct at, Heading heading, Heading previous,
               Mark half, std::vector<Point_struct>& pixels) {
  while (heading != kNoHeading) {
    at = Stepped(at, heading);
    Mark& mark = map[at];
    if (mark != Guide::kOpen) return {at, mark};
    // Marked at once, so that a later step onto it is seen as a loop.
    mark = half;
    pixels.push_back({at.x, at.y});
    const Heading next = guide.Next(at, heading, previous);
    previous = heading;
    heading = next;
  }
  return {at, Mark::kFree};
}

template <class Guide>
void TraceEdgeChain(Guide guide, TraceMap& map, Point_struct start, int32_t maximumEndGap,
                    EdgeChain& chain) {
  // Clears the flags but hands the vector on, so that its memory serves the next trace.
  chain = {std::move(chain.pixels)};
  std::vector<Point_struct>& pixels = chain.pixels;
  pixels.assign(1, start);
  map[start] = Mark::kForward;
  const Heading first = guide.First(start);
  if (first == kNoHeading) return;

  // The guide is passed by value: each half works on a copy, and TurnRound below changes the one
  // kept here, after First has set its side.
  const Stop front = TraceHalf(guide, map, start, first, first, Mark::kForward, pixels);
  if (front.IsLoop()) pixels.push_back(front.at);
  std::ranges::reverse(pixels);
  // A ring that returns to its start holds that pixel at both ends, and there is no second half to
  // trace.
  chain.closed = front.IsLoop() && SamePixel(front.at, start);
  if (chain.closed) return;
  chain.forwardLoop = front.IsLoop();

  guide.TurnRound();
  const Heading back = Turned(first, 4);
  const Stop rear =
      TraceHalf(guide, map, start, guide.Next(start, back, back), back, Mark::kBackward, pixels);
  if (rear.IsLoop()) {
    pixels.push_back(rear.at);
    chain.backwardLoop = true;
  } else {
    // With no loop at either end, two ends that come close enough make a closed chain.
    chain.closed = !front.IsLoop() && AreWithin(pixels.front(), rear.at, maximumEndGap);
  }
}

// A pixel on the way to the ridge.
struct Climber {
  Point_struct at;
  int32_t magnitude;
  int steps = 0;
};

// Uphill along one axis, to the side of the greater neighbour.
Climber Climb(const GradientField& field, const TraceMap& map, const Climber& from, Heading axis) {
  const auto magnitude = [&](Point_struct p) {
    // A blocked pixel counts as lower than any other, so the climb stops in front of it.
    return map[p] == Mark::kBlocked ? -1 : field.At(p);
  };
  const int32_t ahead = magnitude(Stepped(from.at, axis));
  const int32_t behind = magnitude(Stepped(from.at, axis, -1));
  const int sign = ahead > behind ? 1 : -1;
  Climber top{from.at, from.magnitude};
  // Each step must gain, so the climb ends on level ground: from 5 past 8, 9 and 9 it takes two
  // steps and stays on the first 9.
  for (int32_t next = std::max(ahead, behind); next > top.magnitude;) {
    top = {Stepped(top.at, axis, sign), next, top.steps + 1};
    next = magnitude(Stepped(top.at, axis, sign));
  }
  return top;
}

Point_struct StrongestPixelNear(const GradientField& field, const TraceMap& map,
                                Point_struct centre) {
  // Starting from -1 lets even a pixel without gradient win. The centre comes back unchanged if
  // all 25 pixels are blocked.
  Climber best{centre, -1};
  for (int y = centre.y - 2; y <= centre.y + 2; ++y) {
    for (int x = centre.x - 2; x <= centre.x + 2; ++x) {
      if (map[{x, y}] == Mark::kBlocked) continue;
      const int32_t magnitude = field.At({x, y});
      if (magnitude > best.magnitude) best = {{x, y}, magnitude};
    }
  }
  return best.at;
}

}  // namespace

Point_struct EdgeTracer::MoveToRidge(const TraceMap& map, Point_struct seed) const {
  const Climber start{seed, field.At(seed)};
  // Both axes are tried from the seed, and the shorter climb is taken as the way to the nearest
  // ridge, then continued along the other axis. An axis without any gain is passed over: 0 steps
  // across and 3 down returns the pixel reached downwards.
  const Climber across = Climb(field, map, start, kEast), down = Climb(field, map, start, kSouth);
  if (across.steps < down.steps)
    return (across.steps == 0 ? down : Climb(field, map, across, kSouth)).at;
  return (down.steps == 0 ? across : Climb(field, map, down, kEast)).at;
}

Point_struct EdgeTracer::MoveOutOfBand(const TraceMap& map, Point_struct seed,
                                       KnownBand& known) const {
  if (field.At(seed) <= threshold) return seed;
  KnownBand::Stretch &column = known.columns[seed.x], &row = known.rows[seed.y];
  if (!column.Has(seed.y)) column = {seed.y, seed.y + 1};
  if (!row.Has(seed.x)) row = {seed.x, seed.x + 1};
  // Pixels nearer than this are known to lie in the band on all four sides. With rows 3 to 9 known
  // in the column and columns 10 to 20 in the row, a seed at x = 14, y = 5 starts at 2, the least
  // of 2, 4, 4 and 6.
  int distance = std::min(
      {seed.y - column.first, column.end - 1 - seed.y, seed.x - row.first, row.end - 1 - seed.x});
  for (;; ++distance) {
    for (const Heading axis : {kSouth, kEast}) {
      for (const int steps : {distance, -distance}) {
        const Point_struct p = Stepped(seed, axis, steps);
        KnownBand::Stretch& line = axis == kSouth ? column : row;
        const int place = axis == kSouth ? p.y : p.x;
        if (line.Has(place)) continue;
        // The pixel returned may be a blocked one, so its mark has to be looked at before a trace
        // starts there.
        if (map[p] == Mark::kBlocked || field.At(p) <= threshold) return p;
        // The distance grows by one from within the known stretch, so this pixel adjoins it, as
        // Add requires.
        line.Add(place);
      }
    }
  }
}

void EdgeTracer::TraceRidge(TraceMap& map, Point_struct start, EdgeChain& chain) const {
  TraceEdgeChain(RidgeGuide<false>(field, map, threshold), map, start, maximumEndGap, chain);
}

void EdgeTracer::TraceBandBoundary(TraceMap& map, Point_struct start, EdgeChain& chain) const {
  TraceEdgeChain(BandGuide(field, threshold), map, start, maximumEndGap, chain);
}

void EdgeTracer::RetraceInCorridor(TraceMap& map, EdgeChain& chain) const {
  // Must come before the trace, which replaces the chain. The chain needs at least one pixel.
  const Point_struct start = StrongestPixelNear(field, map, chain.pixels.front());
  map.OpenCorridor(chain.pixels);
  // Half of a squared magnitude is about 0.7 of the gradient itself.
  TraceEdgeChain(RidgeGuide<true>(field, map, threshold / 2), map, start, maximumEndGap, chain);
  map.CloseCorridor();
}

// In the last case below, the span handed to `emit` points into a local vector, so whoever wants
// to keep the pixels must copy them.
void SplitChainAtJunctions(const EdgeChain& chain, int32_t minimumLength,
                           FunctionRef<void(std::span<const Point_struct>, bool closed)> emit) {
  const auto begin = chain.pixels.begin(), end = chain.pixels.end();
  const auto find = [&](auto from, Point_struct pixel) {
    return std::find_if(from, end, [&](Point_struct p) { return SamePixel(p, pixel); });
  };
  const auto emitRange = [&](auto from, auto to, bool closed) {
    // The lower bound of 1 drops empty ranges even if the minimum length is 0.
    if (to - from >= std::max(minimumLength, 1)) emit({from, to}, closed);
  };
  // The first pixel is the copy, so the search for the one it met begins after it. A B C A D E is
  // cut into the loop A B C A and the open piece D E; the junction stays with the loop.
  const auto openBegin = chain.forwardLoop ? find(begin + 1, *begin) + 1 : begin;
  const auto openEnd = chain.backwardLoop ? find(begin, end[-1]) : end;
  emitRange(begin, openBegin, /*closed=*/true);
  if (openEnd >= openBegin) {
    emitRange(openBegin, openEnd, chain.closed);
    emitRange(openEnd, end, /*closed=*/true);
    return;
  }

  // The backward end met the forward loop: the second loop takes the shorter way along the first.
  const auto junction = openBegin - 1;
  // In A B C D E A F G H C the second loop leaves at A and returns to C. Back through B takes
  // fewer steps than on through D and E, so F G H C is completed with B and A.
  const bool onward = junction - openEnd < openEnd - begin;
  std::vector<Point_struct> loop(onward ? junction : openBegin, end);
  if (onward) {
    loop.insert(loop.end(), openEnd + 1, junction);
  } else {
    loop.insert(loop.end(), std::make_reverse_iterator(openEnd), chain.pixels.rend());
  }
  // Either way, the loop counts as one pixel longer than it is.
  if (std::ssize(loop) + 1 >= minimumLength) emit(loop, /*closed=*/true);
}

}  // namespace GeometricMatching
