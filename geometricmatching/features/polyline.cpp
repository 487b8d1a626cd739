#include "geometricmatching/features/polyline.h"

namespace GeometricMatching {
namespace {

using Segment = PolylineSegmentData;

bool JunctionNearChord(const Segment& first, const Segment& second) {
  constexpr double kNear = 3;
  const PointDouble chord = *second.end - *first.start;
  return std::abs(Cross(chord, *first.end - *first.start)) / PointLength(chord) < kNear;
}

// Splits the curve at the points farthest from its chords, and joins the pieces again wherever they
// make no corner. So there is always a corner between two segments.
class PolylineExtractor {
 public:
  PolylineExtractor(ModelCurve& curve, const PolylineExtractionOptions& options)
      : curve_(curve),
        segments_(curve.segments),
        options_(options),
        current_(curve.points.data()) {}

  void Extract() {
    const PointDouble *first = curve_.points.data(), *end = first + curve_.points.size();
    const PointDouble* middle = first + curve_.points.size() / 2;
    const bool lastStandsAlone = curve_.closed
                                     ? Split({{middle, first, end}, {first, middle, middle + 1}})
                                     : Split({{first, end - 1, end}});
    // The last piece still has no segment. A short one lengthens the segment before it.
    if (!lastStandsAlone && !segments_.empty()) PopSegment();
    AddSegment(curve_.closed ? first : end - 1);
    if (curve_.closed && segments_.size() > 1) JoinEnds();
  }

 private:
  struct Piece {
    const PointDouble *start, *chordEnd, *end;  // `end` is one past its points
  };

  // Takes the pieces from the back, and adds a segment for each when the next one begins. One that
  // is too short goes to the next; returns whether the last was long enough.
  bool Split(std::vector<Piece> pieces) {
    const double minLength = options_.minLength, tolerance = options_.tolerance;
    bool segmentEndsHere = false;
    while (!pieces.empty()) {
      const auto [start, chordEnd, end] = pieces.back();
      pieces.pop_back();
      if (segmentEndsHere) AddSegment(start);
      const PointDouble chord = *chordEnd - *start;
      if (SquaredLength(chord) < minLength * minLength) {
        segmentEndsHere = false;
        continue;
      }
      const PointDouble* farthest = start;
      double largest = 0;
      for (const PointDouble* p = start + 1; p < end; ++p) {
        const double offset = std::abs(Cross(*p - *start, chord));
        if (offset > largest) largest = offset, farthest = p;
      }
      segmentEndsHere = !(largest * largest > SquaredLength(chord) * (tolerance * tolerance));
      if (!segmentEndsHere)
        pieces.insert(pieces.end(), {{farthest, chordEnd, end}, {start, farthest, farthest + 1}});
    }
    return segmentEndsHere;
  }

  bool IsCorner(const Segment& first, const Segment& second) const {
    const CornerType type = LookupCornerType(OpeningAngle(first, second));
    const bool flatOrSpike = type == CornerType::kSpike || type == CornerType::kFlat;
    return type != CornerType::kNone &&
           !(options_.mergeNearStraight && flatOrSpike && JunctionNearChord(first, second));
  }

  // Swallows segments from the back, but not the first `kept`, up to a corner. Returns false if it
  // ends up too short.
  bool MergeWithPrevious(Segment& segment, size_t kept) {
    bool tooShort = false;
    while (segments_.size() > kept && (tooShort || !IsCorner(segments_.back(), segment))) {
      segment = {curve_, *segments_.back().start, *segment.end};
      PopSegment();
      tooShort = segment.length < options_.minLength;
    }
    return !tooShort;
  }

  void AddSegment(const PointDouble* to) {
    Segment segment(curve_, *current_, *to);
    if (!MergeWithPrevious(segment, 0)) return;
    segments_.push_back(segment);
    current_ = to;
  }

  void PopSegment() {
    current_ = segments_.back().start;
    segments_.pop_back();
  }

  // Moves leading segments into the last one until a corner lies between them.
  void JoinEnds() {
    size_t moved = 0;
    for (; moved < segments_.size(); ++moved) {
      Segment segment = segments_[moved];
      const PointDouble* start = segment.start;
      if (!MergeWithPrevious(segment, moved) || segment.start == start) break;
      segments_.push_back(segment);
    }
    segments_.erase(segments_.begin(), segments_.begin() + moved);
  }

  ModelCurve& curve_;
  std::vector<Segment>& segments_;
  PolylineExtractionOptions options_;
  const PointDouble* current_;  // where the next segment starts
};

}  // namespace

void ExtractPolylineSegments(ModelCurve& curve, const PolylineExtractionOptions& options,
                             std::vector<Corner>& corners) {
  if (curve.points.size() < 2) return;
  PolylineExtractor(curve, options).Extract();
  const std::vector<Segment>& segments = curve.segments;
  for (size_t i = 1; i < segments.size(); ++i) corners.emplace_back(segments[i - 1], segments[i]);
  if (curve.closed && segments.size() > 1) corners.emplace_back(segments.back(), segments.front());
}

std::vector<PointDouble> PointsBetween(const ModelCurve& curve, const PointDouble* from,
                                       const PointDouble* to) {
  if (from < to) return {from, to + 1};
  std::vector<PointDouble> points(from, &curve.points.back() + 1);
  points.insert(points.end(), curve.points.data(), to + 1);
  return points;
}

}  // namespace GeometricMatching
