/*
 * Runs a search with learnt samples from the checks to the reported matches.
 * RunMatchPattern2Search fetches the record, cuts the search area out of the image in 8 bits, lets
 * the shift or the rotation search find candidates there and moves them back to image coordinates.
 * If asked, it then keeps the pixels for a score map. RefineMatchesImpl shares the checks and the
 * report but only refines given positions in the whole image.
 */
#include "patternmatching/samples/second/search/match_samples.h"

#include "operators/statistics/pixel_range.h"
#include "patternmatching/candidates/match_report.h"
#include "patternmatching/candidates/score_map_inputs.h"
#include "patternmatching/candidates/search_area.h"
#include "patternmatching/samples/search_window.h"
#include "patternmatching/samples/second/search/sampled_search.h"
#include "patternmatching/samples/second/store/sample_tables.h"
#include "patternmatching/store/parameters.h"
#include "patternmatching/store/template_parts.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/rectangles.h"
#include "platform/services/regions/roi_shapes.h"

namespace PatternMatching {
namespace {

Descriptors PartsFor(const GRImage_struct* templateImage, const MatchSetup2& setup) {
  Descriptors parts = GetPatternTemplateDescriptors(templateImage);
  const PatternTemplate2* learnt = parts.learntRecord.get();
  // The record describes points of a template of a certain size, so an image of another size
  // counts as having no template.
  ThrowUnless(learnt && IsInteger(templateImage->type) && learnt->width == templateImage->width &&
                  learnt->height == templateImage->height,
              kNoPatternTemplate);
  const auto& rotation = learnt->rotation;
  // A record without a rotation passes 0 for both angle steps.
  setup.Validate(learnt->width, learnt->height, rotation ? rotation->level1.angleStep() : 0,
                 rotation ? rotation->angles.angleStep() : 0);
  return parts;
}

// False for a mode with further bits, which finds nothing.
bool HasSearch(const PatternTemplate2& learnt, uint32_t mode) {
  if (mode != kShiftBit && mode != kRotationBit) return false;
  // A single mode that was not learnt is an error with its own status, unlike a mode that finds
  // nothing.
  ThrowUnless(Learns(learnt.learnMode, mode),
              mode == kShiftBit ? kShiftNotLearned : kRotationNotLearned);
  return true;
}

int GridStep(const PatternTemplate2& learnt, const MatchSetup2& setup) {
  // A stored window of 0 means that the grid takes every pixel, hence a step of 1.
  if (setup.mode == kShiftBit) return std::max(learnt.shift->windowSize, 1);
  ThrowUnless(setup.searchLevel <= learnt.rotation->highestLevel(), kPatternLevelNotLearned);
  if (setup.searchLevel == 3) return learnt.rotation->level3->ring.gridStep;
  return setup.searchLevel == 1 ? kLevel1Step : kLevel2Step;
}

// So the samples fall on the same pixels wherever the rectangle starts.
void AlignSearchRectToSampleStep(RectBounds& bounds, int step) {
  // Only the left and top edges move, each to the nearest multiple: with a step of 5, 12 becomes
  // 10 and 13 becomes 15. The edges must not be negative, which ClampRectToImage has seen to, or
  // the remainder would be negative too.
  for (int32_t* edge : {&bounds.left, &bounds.top}) {
    const int rest = *edge % step;
    *edge += rest > step / 2 ? step - rest : -rest;
  }
}

// The U8 image itself, or a copy of that part in `copy`.
const GRImage_struct* WindowOf(const GRImage_struct* image, const RectBounds& bounds,
                               std::optional<AutoGRImage>& copy) {
  // The result may point into `copy`, so the caller has to keep that as long as it uses the
  // window.
  if (Covers(bounds, BoundsOf(image))) return image;
  const GreyPlane part = PartOf(PixelsOf<PixelU8>(image), bounds);
  const auto out = WritablePixelsOf<PixelU8>(copy.emplace(OVRA_IMAGE_U8, part.width, part.height));
  for (int y = 0; y < part.height; ++y) std::ranges::copy(part.line(y), out.row(y));
  return *copy;
}

// From the grey levels of 8 bits back to those of the template.
float SamplingScale(const GRImage_struct* templateImage) {
  if (templateImage->type == OVRA_IMAGE_U8) return 1;
  const auto [least, greatest] = PixelValueRangeOf(templateImage);
  // Values that already fit 8 bits need no factor, whatever the type of the image.
  if (greatest < 256 && greatest - least < 256) return 1;
  const int whole = templateImage->type == OVRA_IMAGE_I16 ? 15 : 16;
  const auto depth = int(BitDepthOf(templateImage));
  // A depth of 12 bits gives 2^4 = 16. Where none is stored, an I16 image counts as 15 bits and
  // gives 128, and other types count as 16 bits and give 256.
  return std::ldexp(1.f, std::max((depth != 0 ? depth : whole) - 8, 0));
}

// `pixels` is the image in 8 bits, and `scale` the template's SamplingScale. That the template's
// ground reaches beyond the window or the image is no defect.
void KeepMatchedPixels(const GRImage_struct* image, const GRImage_struct* pixels,
                       const Candidates& matches, const SampledSearch& search,
                       const Descriptors& parts, float scale) {
  const PatternTemplate2& learnt = search.learnt;
  const PointDouble centre = learnt.centre();
  SamplePoints grid;
  // Row by row, so the sample of pixel (x, y) stands at y * width + x.
  for (int y = 0; y < learnt.height; ++y) {
    for (int x = 0; x < learnt.width; ++x) grid.push_back({x, y});
  }
  // `samples` must have room for one value for each point of the grid.
  const auto sample = [&](const GRImage_struct* from, Pose pose, float* samples) {
    PoseSampler{from, centre, /*bilinear=*/true, PoseSampler::kEverywhere}.SampleAtPoints(
        pose, grid, samples);
    for (float& value : std::span(samples, grid.size())) value *= scale;
  };
  const auto sampleMatch = [&](const Candidate& match, float* samples) {
    // Candidates carry degrees, while the sampler's pose is given in radians.
    sample(pixels, {match.x, match.y, match.angle * kDecimalRadiansPerDegree}, samples);
  };
  ScoreMapTemplate model{{learnt.width, learnt.height},
                         parts.recordCompanion,
                         parts.recordMask,
                         std::vector<float>(grid.size())};
  // The template is sampled about its own centre without a turn, in the same way as the matches,
  // so that both go through the same interpolation and scale.
  sample(search.templateImage, {centre.x, centre.y}, model.samples.data());
  KeepScoreMapInputs(image, std::move(model), matches, sampleMatch);
}

std::vector<PatternMatchRecord> ReportSampledMatches(const Candidates& candidates,
                                                     const GRImage_struct* templateImage,
                                                     const PatternTemplate2& learnt) {
  const bool inHalfPixels = PMParameters::HasExclusivePreset(templateImage);
  // With the preset, 10.3 is first rounded to 10.5 and then becomes 11.
  const auto place = [=](float at) { return inHalfPixels ? std::round(2 * at) / 2 + 0.5f : at; };
  PointFloat offset = learnt.reference;
  // A reference counted from the corner is made relative to the centre: 30 in a width of 40
  // becomes 10.
  if (!learnt.referenceIsFromCentre)
    offset = {offset.x - float(learnt.width) / 2, offset.y - float(learnt.height) / 2};
  std::vector<PatternMatchRecord> matches;
  // Each candidate is copied, so rounding its position doesn't change the caller's list.
  for (Candidate candidate : candidates) {
    candidate.x = place(candidate.x);
    candidate.y = place(candidate.y);
    matches.push_back(ReportMatch(candidate, learnt.width, learnt.height));
    ApplyMatchOffset(matches.back(), offset, /*degrees=*/0);
  }
  return matches;
}

}  // namespace

SampledArea SampledAreaOf(const ROI_struct* roi) {
  SampledArea area;
  const ROIContour_struct* contour = SearchContourOf(roi);
  if (!contour) return area;
  ThrowIfError(CalcROIContourExtents(contour, &area.corners));
  if (GetROIType(contour) != OVRA_CONTOUR_ROTATED_RECT) return area;
  const RotatedRect rect = RectFromTopmostCorner(contour);
  // The angle is made whole first, so 90.2 degrees counts as upright. Such an area is searched by
  // its corners alone, which is exact but for that fraction.
  if (Saturate<int32_t>(rect.angle) % 90 != 0) area.rotated = rect;
  return area;
}

std::vector<PatternMatchRecord> RunMatchPattern2Search(const GRImage_struct* image,
                                                       const GRImage_struct* templateImage,
                                                       const SampledArea& area,
                                                       const MatchSetup2& setup, int32_t requested,
                                                       float minimumScore) {
  const Descriptors parts = PartsFor(templateImage, setup);
  // `parts` shares ownership of the record and must stay alive as long as this reference is used.
  const PatternTemplate2& learnt = *parts.learntRecord;
  const EightBitView pixels(image), templatePixels(templateImage);
  if (!HasSearch(learnt, setup.mode)) return {};
  RectBounds bounds = ClampRectToImage(area.corners, image);
  const int step = GridStep(learnt, setup);
  // A rotated area keeps its bounds as they are; `region` describes its shape to the search.
  if (!area.rotated) AlignSearchRectToSampleStep(bounds, step);
  // Aligning can leave nothing of a narrow area: with a step of 5, a left edge of 13 moves to 15
  // and passes a right edge of 14.
  if (IsEmpty(bounds)) return {};

  const Rect_struct rect = RectOf(bounds);
  const RotatedRectangularRegion region(area.rotated.value_or(RotatedRect{}), &rect);
  // Declared before `search`, whose window may point into it.
  std::optional<AutoGRImage> copy;
  const SampledSearch search{.window = WindowOf(pixels, bounds, copy),
                             .templateImage = templatePixels,
                             .learnt = learnt,
                             .setup = setup,
                             .requested = size_t(std::max(requested, 1)),
                             .region = area.rotated ? &region : nullptr};
  // Callers give scores from 0 to 1000, the search takes them from 0 to 1: 800 becomes 0.8.
  const float leastScore = Limited(minimumScore, 0.f, 1000.f) / 1000;
  Candidates found = search.turns() ? MatchRotationInvariant2(search, leastScore)
                                    : MatchShiftInvariant2(search, leastScore);
  // The smaller number is taken because resizing to more than were found would add empty matches.
  found.resize(std::min(found.size(), search.requested));
  // Positions were relative to the window. They must be moved before the pixels are kept, since
  // KeepMatchedPixels samples the whole image.
  for (Candidate& match : found) match.x += float(rect.left), match.y += float(rect.top);

  if (setup.keepsScoreMap && !found.empty())
    KeepMatchedPixels(image, pixels, found, search, parts, SamplingScale(templateImage));
  return ReportSampledMatches(found, templateImage, learnt);
}

std::vector<PatternMatchRecord> RefineMatchesImpl(const GRImage_struct* image,
                                                  const GRImage_struct* templateImage,
                                                  const MatchSetup2& setup, Candidates matches) {
  // The copied pointer keeps the record alive after the other parts are gone.
  const auto learnt = PartsFor(templateImage, setup).learntRecord;
  const EightBitView pixels(image);
  if (!HasSearch(*learnt, setup.mode)) return {};
  // The window is the whole image, so the positions need no shift. There is no template image
  // here, so nothing that reads it may be called on this search.
  const SampledSearch search{pixels, nullptr, *learnt, setup};
  // The pass works on the matches in place, which is why they are taken by value.
  RunNewtonPass(matches, search.Refinement(/*scores=*/true), search.SubpixelSteps());
  return ReportSampledMatches(matches, templateImage, *learnt);
}

}  // namespace PatternMatching
