// Parallel lines, and pairs of them: the grooves and bars of a part.

#include "frame/objects/atomic_vector.h"
#include "frame/parallel.h"
#include "geometricmatching/features/linear/common.h"
#include "geometricmatching/features/target_features.h"

namespace GeometricMatching {
namespace {

// Used for pairing, for widening the learnt directions and for accepting the poses of the members.
// A smaller value in only one of these places would make the others admit pairs in vain.
constexpr double kPairTolerance = ToRadians(5);  // between the two members of a pair

// Sets all but the strength, and returns how well the lines' length supports their distance.
double MeasurePair(LinearPair& pair, double separation, double supportedDistance) {
  // The pair's two lines must be set before, and the shorter must have a length, as the overlap is
  // divided by it.
  const LineSegment a = pair.FirstLine(), b = pair.SecondLine(), midline = MidlineOf(a, b);
  const double shorter = std::min(a.Length(), b.Length()), overlap = a.OverlapWith(b);
  // The angle is undirected, so a pair and its half turn look the same here; the callers add the
  // turns themselves.
  pair.location = midline.Middle(), pair.angle = UndirectedRadians(midline.Angle());
  pair.separation = separation;
  pair.overlapRatio = overlap / shorter, pair.overlaps = overlap > 0;
  // Ranges from 0.7 for lines very short against the distance up to 1, which is reached once the
  // shorter line is about 0.36 of the distance. A length of 30 over a distance of 150 gives 0.7 *
  // exp(0.2) = 0.85.
  return std::min(1.0, 0.7 * std::exp(shorter / supportedDistance));
}

bool LieSideBySide(const PolylineSegmentData& a, const PolylineSegmentData& b,
                   const ParallelLinesOptions& options) {
  // Lines that are not quite parallel have a different distance at each end, so this measures from
  // the end of `a`, just as MakeParallelLines does. The value checked is then the value stored.
  return EndsOf(a).IsFacing(EndsOf(b)) && options.separationCheck(EndsOf(b).DistanceTo(*a.end));
}

// 1 for those segments that face the other one.
KERNEL void FlagFacing(const LineSegment* segments, size_t count, LineSegment other,
                       uint8_t* flags) {
  LANES for (size_t i = 0; i < count; ++i) flags[i] = segments[i].IsFacing(other);
}

// Of two that lie side by side.
void MakeParallelLines(const PolylineSegmentData& a, const PolylineSegmentData& b,
                       const ParallelLinesOptions& options, std::deque<ParallelLines>& list) {
  const double separation = EndsOf(b).DistanceTo(*a.end);
  ParallelLines lines;
  // Segments more than a quarter turn apart run in opposite directions. The second is then
  // replaced by its reversed twin, so that both members point the same way and the midline joins
  // matching ends.
  lines.reversed = DirectedDifference(a.angle, b.angle) > kQuarterTurn;
  lines.first = &a, lines.second = lines.reversed ? &GetReversedSegment(b) : &b;
  // Can only be asked once both members are set, because the midline is made from them. The
  // members point into the curves' segments, which have to stay in place as long as the lines are
  // used.
  if (!options.directionCheck(lines.Midline().Angle())) return;
  lines.shortestLength = std::min(a.length, b.length);
  const double support = MeasurePair(lines, separation, separation);
  // The mean of overlap and support, so lines that barely overlap still get about half the
  // strength if they are long enough.
  lines.strength = (lines.overlapRatio + support) / 2;
  // Appending to a deque leaves the earlier elements where they are. Pairs of parallel lines rely
  // on that, as they keep pointers to their members.
  list.push_back(lines);
}

bool MayBePaired(const PolylineSegmentData& segment, const ParallelLinesOptions& options) {
  return !UsedMark(segment) && options.lengthCheck(segment.length);
}

// The entries that come before `entry`, one of the index's own, by at most `tolerance`.
template <class Item>
auto Predecessors(const AngleIndex<Item>& index, const typename AngleIndex<Item>::Entry& entry,
                  double tolerance) {
  // The span ends at the address of `entry`, so `entry` has to be a reference into the index and
  // not a copy. Looking only backwards meets each two entries once and never pairs an entry with
  // itself.
  return std::span(index.Between(entry.key - tolerance, HUGE_VAL).data(), &entry);
}

// Sorts the segments by angle, lets parallel blocks look for partners among the entries just
// before each one, and then makes the lines in a single thread. With `withinCurves` false,
// partners on the same curve are passed over.
void PairSegmentsByAngle(FeatureContainers& features, const ExtractionOptionsTable& table,
                         bool withinCurves) {
  if (!table.parallelLines) return;
  const ParallelLinesOptions& options = *table.parallelLines;
  const auto index = SegmentsByAngle(features.curves, options.pairingTolerance,
                                     [&](auto& segment) { return MayBePaired(segment, options); });
  // Has to keep the order of the padded entries, because the offset of an entry there is used to
  // find its ends here.
  std::vector<LineSegment> ends;  // of the index's entries, side by side in memory
  for (const auto& entry : index.Padded()) ends.push_back(EndsOf(*entry.item));
  // Most segments face none of the others. The few pairs are made in turn, as that writes to the
  // curves.
  OVRAAtomicVector<std::pair<const PolylineSegmentData*, const PolylineSegmentData*>> found;
  const auto findPairs = [&](int begin, int end) {
    decltype(found.Take()) pairs;
    // Large enough for any row, and reused for each segment of the block.
    std::vector<uint8_t> facing(ends.size());
    for (const auto& a : index.Base().subspan(begin, end - begin)) {
      // Base entries look back into the padded ones, so a segment near 0 also meets those just
      // below the half turn.
      const auto others = Predecessors(index, a, options.pairingTolerance);
      FlagFacing(ends.data() + (others.data() - index.Padded().data()), others.size(),
                 EndsOf(*a.item), facing.data());
      for (size_t i = 0; i < others.size(); ++i) {
        const PolylineSegmentData& b = *others[i].item;
        // The flag comes first, as it rules out most partners cheaply. The distance is taken from
        // the end of `b`, which goes in as the first of the two, so MakeParallelLines gets the
        // same value.
        if (facing[i] && (withinCurves || a.item->curve != b.curve) &&
            options.separationCheck(EndsOf(*a.item).DistanceTo(*b.end)))
          pairs.emplace_back(&b, a.item);
      }
    }
    // Each block fills a list of its own and hands it over once, so the threads do not meet at
    // every pair.
    found.Append(begin, std::move(pairs));
  };
  constexpr double kWorkOfATest = 80;
  const size_t count = index.Base().size();
  // Undirected angles fill half a turn, so with an even spread a segment meets this share of the
  // others: 900 segments and 10 degrees give 50 tests each.
  const double testsOfSegment = count * options.pairingTolerance / std::numbers::pi;
  ParallelRows(int(count), size_t(kWorkOfATest * testsOfSegment), findPairs, WorkClass::kMatching);
  for (const auto& [a, b] : found.Take())
    MakeParallelLines(*a, *b, options, features.parallelLines);
}

bool MayBeFirst(const ParallelLines& lines, const PairOfParallelLinesOptions& options) {
  return options.firstWidthCheck(lines.separation) && options.firstDirectionCheck(lines.angle);
}

bool MayBeSecond(const ParallelLines& lines, const PairOfParallelLinesOptions& options) {
  return options.secondWidthCheck(lines.separation) && options.secondDirectionCheck(lines.angle);
}

// Half of each width lies between the midlines: midlines 55 apart with widths of 10 and 20 leave
// 40. The result is negative if the two overlap.
double GapBetween(const ParallelLines& a, const ParallelLines& b, double midlineDistance) {
  return midlineDistance - (a.separation + b.separation) / 2;
}

// The caller passes the narrower lines first, so that the first and second checks refer to the
// same roles in template and target.
void MakePairOfParallelLines(const ParallelLines& narrow, const ParallelLines& wide,
                             const PairOfParallelLinesOptions& options,
                             LargeVector<PairOfParallelLines>& list) {
  const LineSegment first = narrow.Midline();
  LineSegment second = wide.Midline();
  if (!first.IsFacing(second)) return;
  const double separation = second.DistanceTo(narrow.location);
  const double gap = GapBetween(narrow, wide, separation);
  // The index takes lines that fit either role, so the role each one has now must be checked here.
  if (!options.gapCheck(gap) || !MayBeFirst(narrow, options) || !MayBeSecond(wide, options)) return;
  // Makes both midlines point the same way; otherwise the axis between them would join opposite
  // ends. `second` is a copy, so the lines themselves do not change.
  if (Dot(first.end - first.start, second.end - second.start) < 0)
    std::swap(second.start, second.end);
  if (!options.axisCheck(MidlineOf(first, second).Angle())) return;
  // Added only after the last check, so that no half-filled pair stays in the list.
  PairOfParallelLines& pair = list.emplace_back();
  pair.first = &narrow, pair.second = &wide, pair.firstMidline = first, pair.secondMidline = second;
  // The length has to support the gap, not the distance of the midlines, so wide bars close
  // together are not held to be far apart.
  pair.strength = MeasurePair(pair, separation, gap);
}

void WidenSizes(ParallelLinesStatistics& statistics, const ParallelLines& lines) {
  statistics.separationRange.Widen(lines.separation);
  statistics.lengthRange.Widen(lines.first->length);
  statistics.lengthRange.Widen(lines.second->length);
}

ParallelLinesReportData Described(const LinearPair& pair) {
  const LineSegment a = pair.FirstLine(), b = pair.SecondLine();
  return {ToFloat(a.start),
          ToFloat(a.end),
          ToFloat(b.start),
          ToFloat(b.end),
          ReportedRotation(pair.angle),
          pair.separation};
}

// At each of the half turns that the options admit.
void ProposePoses(const LinearPair& learnt, const LinearPair& other, const MatchOptions& options,
                  MatchCandidates& candidates) {
  MatchCandidate candidate = learnt.CandidateWith(other);
  // The separations alone give the scale: 60 against a learnt 40 is 1.5. The lengths are not used,
  // as lines may be broken.
  candidate.scale = other.separation / learnt.separation;
  if (ScaleAdmitted(options, candidate.scale))
    ProposeTurns(candidate, other.angle - learnt.angle, kHalfTurns, options, candidates);
}

// The pose of one member that agrees with the pose of the whole pair.
std::optional<MatchCandidate> FindSubPairMatch(const ParallelLines& learnt,
                                               const ParallelLines& other,
                                               const MatchOptions& options,
                                               const MatchResult& whole) {
  // The two scales may differ by a factor of up to 1.25 either way: 1.3 against 1 gives 0.77 and
  // is turned down.
  constexpr double kLeastScaleRatio = 0.8;
  MatchCandidates poses;
  ProposePoses(learnt, other, options, poses);
  // The first pose that fits is enough, since the poses are half a turn apart and only one can lie
  // within 5 degrees of the whole.
  for (const MatchCandidate& pose : poses) {
    const double ratio = pose.scale / whole.scale;
    if (DirectedDifference(pose.angle, whole.angle) < kPairTolerance &&
        std::min(ratio, 1 / ratio) > kLeastScaleRatio)
      return pose;
  }
  return {};
}

}  // namespace

void ExtractParallelLines(const ModelCurve& curve, FeatureContainers& features,
                          const ExtractionOptionsTable& table) {
  if (!table.parallelLines) return;
  const ParallelLinesOptions& options = *table.parallelLines;
  const auto& segments = curve.segments;
  for (size_t i = 0; i < segments.size(); ++i) {
    if (!MayBePaired(segments[i], options)) continue;
    // Starts two further on, because the next segment joins this one at a corner.
    for (size_t j = i + 2; j < segments.size(); ++j) {
      if (MayBePaired(segments[j], options) &&
          UndirectedDifference(segments[i].angle, segments[j].angle) < options.pairingTolerance &&
          LieSideBySide(segments[i], segments[j], options))
        MakeParallelLines(segments[i], segments[j], options, features.parallelLines);
    }
  }
}

void ExtractParallelLinesAcrossCurves(FeatureContainers& features,
                                      const ExtractionOptionsTable& table) {
  PairSegmentsByAngle(features, table, /*withinCurves=*/false);
}

// Also pairs segments of one curve, unlike the variant across curves. It appends without looking
// for lines that are already in the list.
void ExtractParallelLinesByAngle(FeatureContainers& features, const ExtractionOptionsTable& table) {
  PairSegmentsByAngle(features, table, /*withinCurves=*/true);
}

void ExtractPairsOfParallelLines(FeatureContainers& features, const ExtractionOptionsTable& table) {
  // Their number grows with the fourth power of that of the stripes. Any few will do for a
  // template, but a search that left some out could miss a part.
  constexpr size_t kEnoughToLearn = 1 << 17, kMostPairs = 1 << 19;
  constexpr double kLeastOverlap = 0.4;
  if (!table.pairs) return;
  const PairOfParallelLinesOptions& options = *table.pairs;
  // Lines that overlap by less than 0.4 of the shorter one, or fit neither role, are left out
  // before pairing, which keeps the number of combinations down.
  const auto index = ParallelLinesByAngle(features, 0, kPairTolerance, [&](auto& lines) {
    return lines.overlapRatio >= kLeastOverlap &&
           (MayBeFirst(lines, options) || MayBeSecond(lines, options));
  });
  for (const auto& a : index.Base()) {
    // Looked at once per row, so the list may exceed the limit by the pairs of one row.
    if (table.learning && features.pairs.size() >= kEnoughToLearn) return;
    ThrowUnless(table.learning || features.pairs.size() < kMostPairs, kOutOfMemory);
    for (const auto& b : Predecessors(index, a, kPairTolerance)) {
      // Puts the narrower lines first. At equal widths `a` counts as the narrower one.
      const bool aIsWider = a.item->separation > b.item->separation;
      MakePairOfParallelLines(*(aIsWider ? b : a).item, *(aIsWider ? a : b).item, options,
                              features.pairs);
    }
  }
}

// Used by features built from parallel lines: their sides may deviate from the learnt direction by
// `tolerance` and still have to be extracted from the target.
void UpdateParallelLinesSizeDataAround(ParallelLinesStatistics& statistics,
                                       const ParallelLines& lines, double tolerance) {
  WidenSizes(statistics, lines);
  AddAngleRangeBothDirections(statistics.directionMask, lines.angle - tolerance,
                              lines.angle + tolerance);
}

double LinearPair::Size() const { return FirstLine().Length() + SecondLine().Length(); }

// The point of the midline nearest to the other feature, not the middle of the pair, which shifts
// when a line is cut short.
PointDouble LinearPair::ReferencePoint(const Feature& other) const {
  return Midline().FootOf(other.location);
}

void LinearPair::CollectTargetsInRegion(const TargetFeatures& target, const MatchOptions&,
                                        const MatchRegion& region, FeatureList& found) const {
  target.CollectByProjectedAngle(kind, region, angle, found);
}

void ParallelLines::UpdateSizeRanges(SizeRanges& ranges) const {
  WidenSizes(ranges.parallelLines, *this);
  // Adds the plain angle without a margin, unlike the lines that belong to a rectangle or a pair.
  AddAngleBothDirections(ranges.parallelLines.directionMask, angle);
}

FeatureReport ParallelLines::Report() const { return {Described(*this)}; }

void ParallelLines::GenerateMatches(const TargetFeatures& target, const MatchOptions& options,
                                    MatchCandidates& candidates) const {
  for (const ParallelLines& other : target.features.parallelLines)
    ProposePoses(*this, other, options, candidates);
}

// Widens the ranges of plain parallel lines too, since a target's pairs are built from its
// parallel lines and none would be found without them.
void PairOfParallelLines::UpdateSizeRanges(SizeRanges& ranges) const {
  PairOfParallelLinesStatistics& statistics = ranges.pairs;
  statistics.gapRange.Widen(GapBetween(*first, *second, separation));
  AddAngleBothDirections(statistics.axisMask, angle);
  const auto add = [&](const ParallelLines& lines, SizeRange& widths, AngleMask& directions) {
    widths.Widen(lines.separation);
    AddAngleRangeBothDirections(directions, lines.angle - kPairTolerance,
                                lines.angle + kPairTolerance);
    UpdateParallelLinesSizeDataAround(ranges.parallelLines, lines, kPairTolerance);
  };
  add(*first, statistics.firstWidthRange, statistics.firstDirectionMask);
  add(*second, statistics.secondWidthRange, statistics.secondDirectionMask);
}

FeatureReport PairOfParallelLines::Report() const {
  return {PairOfParallelLinesReportData{Described(*first), Described(*second),
                                        ReportedRotation(angle), separation}};
}

void PairOfParallelLines::GenerateMatches(const TargetFeatures& target, const MatchOptions& options,
                                          MatchCandidates& candidates) const {
  for (const PairOfParallelLines& other : target.features.pairs) {
    // Scale and score fields are shared by all poses from this pair; `propose` sets the angle anew
    // each time.
    MatchCandidate whole = CandidateWith(other);
    whole.scale = other.separation / separation;
    if (!ScaleAdmitted(options, whole.scale)) continue;
    const auto propose = [&](double turn, const ParallelLines& a, const ParallelLines& b) {
      // The angle must be set before the members are matched, because their poses are compared
      // with it.
      whole.angle = SignedRadians(other.angle - angle + turn);
      if (!AngleAdmittedRadians(options, whole.angle)) return;
      const auto ofFirst = FindSubPairMatch(*first, a, options, whole);
      // The second member is tried only if the first one has a pose.
      const auto ofSecond = ofFirst ? FindSubPairMatch(*second, b, options, whole) : std::nullopt;
      if (!ofSecond) return;
      whole.additional =
          std::make_shared<AdditionalResults>(AdditionalResults{*ofFirst, *ofSecond});
      candidates.push_back(whole);
      // Whether the options admit the half turn is only asked when a hypothesis takes it in.
      whole.angle = SignedRadians(whole.angle + std::numbers::pi);
      // Both candidates share the same results of the members. With a difference of 30 degrees
      // they are at 30 and -150.
      candidates.push_back(whole);
    };
    propose(0, *other.first, *other.second);
    // Turned by half, the first member may lie on the other's second. That happens when the widths
    // are nearly equal and their order by width differs between template and target.
    propose(std::numbers::pi, *other.second, *other.first);
  }
}

}  // namespace GeometricMatching
