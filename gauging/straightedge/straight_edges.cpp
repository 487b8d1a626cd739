/*
 * Takes one search for straight edges from its options to finished results. Unless scores are
 * wanted in grey levels, the score window is first converted to them from the scale of 1000. Then
 * either a rake with a fit or a vote, or a projection, finds the lines, and each line gets its
 * calibrated ends, its angle and its final score. Options are checked before the lists are
 * touched, and a failure after that empties all three. The used edges keep the index of their
 * line, on which the move into the caller's records relies.
 */
#include "gauging/straightedge/straight_edges.h"

#include <cfloat>
#include <cstddef>

#include "gauging/rakes/rake_frame.h"
#include "gauging/straightedge/methods.h"
#include "platform/services/regions/angles.h"

static_assert(sizeof(StraightEdgeOptions) == 80 && sizeof(StraightEdge) == 80);
// MoveStraightEdgesToCaller copies a StraightEdge over the head of a StraightEdge_QBX, so the
// added fields must start right behind it.
static_assert(offsetof(StraightEdge_QBX, usedEdges) == sizeof(StraightEdge));

namespace {

constexpr double kFullScore = 1000;

double PixelRangeOf(const GRImage_struct* image) {
  if (IsOneOf<PixelU8, PixelRGB32, PixelHSL32>(image->type)) return 255;
  const uint32_t depth = BitDepthOf(image);
  if (depth == 0) {
    return image->type == OVRA_IMAGE_FLOAT ? FLT_MAX
           : image->type == OVRA_IMAGE_I16 ? 32767
                                           : 65535;
  }
  // Depths under 8 count as 8 except for RGBU64: 4 bits give 255, 12 bits give 4095.
  return std::exp2(image->type == OVRA_IMAGE_RGBU64 ? depth : std::max(depth, 8u)) - 1;
}

FoundLines RunMethod(const GRImage_struct* image, const ROI_struct* roi,
                     const StraightEdgeSearch& search, TypedArray1D<SearchLineReport>& lines) {
  const uint32_t mode = search.options.mode;
  // Thrown inside the StatusOf of StraightEdgeImpl, after the option checks, so a bad mode also
  // empties the lists.
  ThrowUnless(mode <= OVRA_PROJECT_STRONGEST, kStraightEdgeBadSearchMode);
  if (mode >= OVRA_PROJECT_FIRST) return FindStraightEdgesByProjection(image, roi, search, lines);
  ThrowIfError(
      ParallelRake(image, roi,
                   {search.edgeOptions, OVRA_PROCESS_ALL, search.direction, search.noProfile,
                    double(int32_t(search.options.stepSize)), search.measureNoise},
                   lines));
  return mode == OVRA_VOTE ? FindStraightEdgesByVoting(image, roi, search, lines)
                           : FitLineThroughRakeEdges(image, roi, search, lines);
}

// `searchLine` runs in the direction of the search.
StraightEdge Completed(StraightEdge line, const ImageCalibrationView& view,
                       const SearchLine& searchLine, uint32_t direction) {
  // These values stand as they are for an image without calibration.
  line.realStart = line.start, line.realEnd = line.end, line.angle = line.realAngle;
  if (!view.IsCalibrated()) return line;
  PointConverter convert{view};
  line.realStart = convert.ToRealWorld(line.start);
  line.realEnd = convert.ToRealWorld(line.end);
  line.conversionOk &= convert.allValid;
  // Where points are converted one by one, the angle in the image can differ from the one in the
  // plane, so it is measured anew from the pixel ends. Otherwise the two stay equal.
  if (ConvertsEachPoint(view))
    line.angle = RelativeEdgeAngle(SegmentAngle({line.start, line.end}), searchLine, direction);
  return line;
}

// The search lines of a projection are turned with their edges, so they cannot serve.
SearchLine FirstSearchLineOf(const ROI_struct* roi, uint32_t direction) {
  return SearchLineOf(ComputeRakeFrame(roi, direction, 1).Line(0));
}

}  // namespace

double SegmentAngle(const LineFloat& segment) {
  const float dx = segment.end.x - segment.start.x, dy = segment.end.y - segment.start.y;
  // A vertical segment gives 90 whether it runs up or down.
  return std::abs(dx) > DBL_EPSILON ? ToDegrees(std::atan2(dy, dx)) : 90;
}

// Measures a line against the perpendicular of the search line, in [-90, 90] and positive
// counterclockwise on the screen. A search line to the right has the angle 0 and its perpendicular
// 90, so an edge at 80 gives 10. For one running down, the perpendicular is 180, and an edge at 10
// gives 170, folded to -10. A turn by 180 leaves a line the same, so the steps before the fold
// decide only between 90 and -90.
double RelativeEdgeAngle(double lineAngle, const SearchLine& searchLine, uint32_t direction) {
  double across = SegmentAngle(searchLine) + 90;
  if (across < 0) across += 180;
  if (direction % 2 == 1) across -= 180;
  const double angle = std::fmod(across - lineAngle, 180);
  return angle < -90 ? angle + 180 : angle > 90 ? angle - 180 : angle;
}

Status StraightEdgeImpl(const GRImage_struct* image, const ROI_struct* roi,
                        const StraightEdgeSearch& search, TypedArray1D<StraightEdge>& straightEdges,
                        UsedEdges& usedEdges, TypedArray1D<SearchLineReport>& searchLines) {
  if (int32_t(search.options.lineCount) <= 0) return kSuccess;
  // A NaN passes these checks, as each comparison with it is false.
  if (search.options.angleTolerance < 0.001) return kStraightEdgeBadAngleTolerance;
  if (search.options.minCoverage <= 0) return kStraightEdgeBadCoverage;
  if (search.options.angleRange < 0) return kStraightEdgeBadAngleRange;
  if (!IsGrey(image->type) && !IsColour(image->type)) return kTypeNotSupported;

  const Status status = StatusOf([&] {
    const double range = PixelRangeOf(image);
    StraightEdgeSearch scaled = search;
    // In 12 bits a minimum of 10 becomes 10 * 4095 / 1000 = 40.95 grey levels.
    if (search.scoreScale) {
      // Divided last: otherwise the full score is a hair above the range of some depths.
      scaled.options.minScore = search.options.minScore * range / kFullScore;
      scaled.options.maxScore = search.options.maxScore * range / kFullScore;
      // Edges beyond the range are reported with the full score, too.
      if (search.options.maxScore >= kFullScore) scaled.options.maxScore = INFINITY;
    }
    // Projections take a direction outside the known ones as the nearest of them; the other modes
    // hand it to the rake unchanged.
    if (search.options.mode >= OVRA_PROJECT_FIRST)
      scaled.direction = std::clamp<int32_t>(search.direction, 0, OVRA_BOTTOM_TO_TOP);
    const FoundLines found = RunMethod(image, roi, scaled, searchLines);

    const ImageCalibrationView view(image);
    const SearchLine searchLine = FirstSearchLineOf(roi, scaled.direction);
    straightEdges.Resize(found.size());
    usedEdges.Resize(found.size());
    for (size_t i = 0; i < found.size(); ++i) {
      StraightEdge& line = straightEdges[i];
      line = Completed(found[i].line, view, searchLine, scaled.direction);
      // Undoes the scaling above: 819 grey levels in 12 bits give 200.
      if (search.scoreScale) line.score = std::min(line.score * kFullScore / range, kFullScore);
      usedEdges[i].Assign(found[i].usedEdges);
    }
  });
  // The lists are emptied under a StatusOf of their own, so a failure there cannot replace the
  // first status.
  if (status != kSuccess)
    (void)StatusOf([&] { straightEdges.Reset(), usedEdges.Reset(), searchLines.Reset(); });
  return status;
}

Status RequireBitDepth(const GRImage_struct* image) {
  return StatusOf([&] {
    ThrowUnless(!IsOneOf<PixelI16, PixelU16, PixelFloat32>(image->type) || BitDepthOf(image) != 0,
                kStraightEdgeNoBitDepth);
  });
}

// Takes the edges out of `usedEdges`, which must hold an entry for each line.
CallerResult<StraightEdge_QBX> MoveStraightEdgesToCaller(
    std::span<const StraightEdge> straightEdges, UsedEdges& usedEdges, uint32_t& count) {
  count = uint32_t(straightEdges.size());
  auto records = NewResult<StraightEdge_QBX, &StraightEdge_QBX::usedEdges>(count);
  for (uint32_t i = 0; i < count; ++i) {
    StraightEdge_QBX& record = records.get()[i];
    std::memcpy(&record, &straightEdges[i], sizeof(StraightEdge));
    record.usedEdges = usedEdges[i].DetachToCaller(&record.numUsedEdges).release();
  }
  return records;
}
