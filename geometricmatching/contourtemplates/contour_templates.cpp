/*
 * Learns an edge-point template from the band of pixels round an image's contour, and later finds
 * it in another image so that the contour can be laid over the part there. Learning turns the
 * contour into a mask for the edge-point learner. Measuring takes a single match, places the
 * master's points by it and refines that pose against the measured contour before distances are
 * taken. The template stays with its image, so learning has to come first; a master without one
 * goes to the plain distance computation instead.
 */
#include "geometricmatching/contourtemplates/contour_templates.h"

#include <cfloat>

#include "frame/iterations.h"
#include "geometricmatching/contours/analysis/correspondence.h"
#include "geometricmatching/contours/extraction/contour_extraction.h"
#include "geometricmatching/curves/edit_masks.h"
#include "geometricmatching/edgepoints/learning/learning.h"
#include "geometricmatching/edgepoints/search/search.h"
#include "geometricmatching/scoring/pose_correction.h"
#include "platform/services/images/pixel_types.h"

namespace GeometricMatching {
namespace {

// Counted from the pixel of a contour point to each side, so a band is 2 + 1 + 2 = 5 pixels wide
// along a level contour.
constexpr int kBandReach = 2;
constexpr float kMinimumScore = 800;

// The whole plane is closed first, then a square round each point is opened or takes the mask's
// edit there. Squares of neighbouring points overlap but write the same values, so the order of
// the points has no effect.
void DrawBand(std::span<const PointDouble> points, const GRImage_struct* mask,
              Plane<uint8_t> band) {
  for (int y = 0; y < band.height; ++y) std::ranges::fill(band.line(y), kEditRemoves);
  // Of the mask's values only these two count here, each alone.
  const auto edit = [&](int x, int y) {
    const uint8_t value = mask ? PixelsOf<PixelU8>(mask)(x, y) : 0;
    return value == kEditRemoves || value == kEditAdds ? value : 0;
  };
  for (const PointDouble point : points) {
    // Written as a negated test so that a coordinate that is not a number is skipped too. Values
    // between -1 and 0 pass, as the conversion to int cuts them to 0.
    if (!(point.x > -1 && point.y > -1 && point.x < band.width && point.y < band.height)) continue;
    const int column = int(point.x), row = int(point.y);
    for (int y = std::max(row - kBandReach, 0); y <= std::min(row + kBandReach, band.height - 1);
         ++y) {
      for (int x = std::max(column - kBandReach, 0);
           x <= std::min(column + kBandReach, band.width - 1); ++x)
        band(x, y) = edit(x, y);
    }
  }
}

// Returns the master's points in pixels of the target. Each round places the original points anew
// from position, angle and scale, so rounding errors do not pile up in the points.
std::vector<PointDouble> AlignTemplateContour(const GRImage_struct* target, const Contour& measured,
                                              const GRImage_struct* templateImage,
                                              const Contour& master,
                                              const GHT_MatchSetupData& setup) {
  const Matches matches =
      GHT::MatchGHTTemplate(target, templateImage, setup, /*matchCount=*/1, kMinimumScore,
                            measured.region ? measured.region->roi.get() : nullptr)
          .pixel;
  ThrowUnless(!matches.empty(), kContourTemplateNotFound);
  // The match reports the offsets of a template that was learnt with some.
  const auto model = GHT::GetGHTTemplate(templateImage);
  const PointDouble origin = model->size.ReferencePoint() + ToDouble(model->originOffset);
  PointDouble position = ToDouble(matches[0].position);
  // The match gives its scale in percent, so 95 becomes 0.95.
  double angle = matches[0].angle - model->angleOffset, scale = matches[0].scale / 100.0;
  std::vector<PointDouble> aligned(master.pixel.points.size());
  const auto align = [&] {
    const Placement place(position, angle, scale);
    std::ranges::transform(master.pixel.points, aligned.begin(),
                           [&](PointDouble p) { return place(p - origin); });
  };
  align();

  constexpr double kLongestShift = 2, kLeastScale = 0.8, kMostScale = 1.2, kSettled = 0.001;
  const std::vector<PointDouble>& points = measured.pixel.points;
  if (points.empty() || aligned.empty()) return aligned;
  for (uint32_t i = 0; i < std::min<uint32_t>(setup.options.contourIterations, kMostIterations);
       ++i) {
    // The directions belong to the current placement and are therefore worked out again in each
    // round.
    const auto across = WaysAcross(aligned.size(), [&](size_t k) { return aligned[k]; });
    PoseCorrection correction;
    for (const PointCorrespondence& pair : MatchContourPoints(points, aligned, /*ratio=*/0.5)) {
      const PointDouble at = aligned[pair.reference];
      // Arms are measured from `position`, the point that the placement turns and scales about;
      // the last argument is the gap still to be closed.
      correction.Add(at - position, across[pair.reference], points[pair.measured] - at);
    }
    if (!correction.count()) break;
    correction.Solve(/*keepsScale=*/!correction.TellsGrowth());
    const double shift = PointLength(correction.Shift());
    // A fit that is refused would only come again.
    if (shift >= kLongestShift || scale < kLeastScale || scale > kMostScale) break;
    // The limits above test the scale before it grows: 1.19 with a growth of 1.02 is still used as
    // 1.2138, and ends the next round if there is one.
    position = position + correction.Shift();
    scale *= correction.Growth();
    angle += ToDegrees(correction.Turn());
    align();
    // Both have to be small: a turn of 0.001 radians still moves a point 100 pixels away by 0.1
    // pixel.
    if (shift < kSettled && std::abs(correction.Turn()) < kSettled) break;
  }
  return aligned;
}

}  // namespace

GHTLearnSetup SetupContourLearn(const GRImage_struct* image, OptionSpan options) {
  const CurveOptions curveOptions = CurveOptionsOf(GetContour(image)->curveParameters);
  return WithOptions(GHTLearnSetup(&curveOptions), options);
}

GHT_MatchSetupData SetupContourMatch(const ContourMatchMode& mode, bool subpixel,
                                     const CurveParameters& parameters,
                                     bool useLearnCurveParameters,
                                     std::span<const MatchRangeEntry> ranges) {
  const CurveOptions curveOptions = CurveOptionsOf(parameters);
  return GHT_MatchSetupData(
      {.flags = {mode.rotation != 0, mode.scale != 0, mode.occlusion != 0, {}, 0},
       .subpixel = subpixel,
       .curveOptions = &curveOptions,
       .useLearnCurveOptions = useLearnCurveParameters,
       .ranges = ranges});
}

GHTLearnSetup LearnContourTemplate(GRImage_struct* image, SetupSpan setup,
                                   const GRImage_struct* mask) {
  const auto contour = GetContour(image);
  // DrawBand reads the mask as 8-bit pixels at the image's own coordinates, so size and type must
  // be settled before it runs.
  ThrowUnless(!mask || SameSize(mask, image), kSizesDiffer);
  ThrowUnless(!mask || mask->type == OVRA_IMAGE_U8, kTypeNotSupported);
  const AutoImage band(OVRA_IMAGE_U8, image->width, image->height);
  DrawBand(contour->pixel.points, mask, WritablePixelsOf<PixelU8>(band));
  const GHTLearnSetup used =
      setup.empty() ? SetupContourLearn(image, {}) : LoadSetup<GHTLearnSetup>(setup);
  GHT::LearnGHTTemplate(image, used.options, {.mask = band});
  return used;
}

ContourDistances ComputeAlignedContourDistances(const GRImage_struct* target,
                                                const GRImage_struct* templateImage,
                                                SetupSpan matchSetup, uint32_t smoothingKernel) {
  // Nothing is laid over when there is no master, when it has no template, or when an image is
  // compared with itself and its contour holds a fit.
  if (!templateImage || !GHT::GHTExtraInfo::PayloadOf(templateImage) ||
      (templateImage == target && GetContour(target)->pixel.fit))
    return ComputeContourDistances(target, templateImage, matchSetup, smoothingKernel);
  const auto master = GetContour(templateImage), measured = GetContour(target);
  std::vector<LineSegment> records =
      MeasureContourDistances(AlignTemplateContour(target, *measured, templateImage, *master,
                                                   LoadSetup<GHT_MatchSetupData>(matchSetup)),
                              measured->pixel.points, smoothingKernel);
  if (!measured->HasRealWorld()) return {std::move(records), {}};
  return FromPixelDistances(std::move(records), *measured, target);
}

}  // namespace GeometricMatching
