/*
 * Turns an image into an edge-point template and attaches it. LearnGHTTemplate gathers the inputs
 * in a fresh model and brings the image to U8; Learn then picks the coarsest level, builds the
 * pyramid and makes the point lists for refining and scoring. The steps share the model and depend
 * on their order: the choice of the factor fills in the edge points that the later lists are made
 * from. The image is touched once everything has succeeded.
 */
#include "geometricmatching/edgepoints/learning/learning.h"

#include "geometricmatching/curves/curve_extraction.h"
#include "geometricmatching/edgepoints/learning/levels.h"
#include "patternmatching/store/parameters.h"
#include "platform/services/images/pixel_types.h"

namespace GeometricMatching::GHT {
namespace {

constexpr int kSmallestSide = 9;

// The points for refining a pose, and those for scoring it.
void BuildEdgeModels(GreyPlane pixels, ImageTemplateModelGHTData& model) {
  const PointDouble reference = model.size.ReferencePoint();
  const PointDouble centroid = Centroid(model.learnEdgePoints);
  // A reference into the vector, so no other model may be added while it is in use.
  CoverageCurve& curve = model.edgeModels.emplace_back();
  curve.centroid = PolarPoint::Of(centroid - reference);
  // Unless all points are wanted, one in four is taken: 100 points give 25. The centroid above
  // still comes from the full list.
  const size_t step = model.learnOptions.useAllEdgePoints ? 1 : 4;
  for (size_t i = 0; i < model.learnEdgePoints.size(); i += step) {
    const auto [x, y] = model.learnEdgePoints[i];
    const PointDouble at = LocateEdgeAlongGradient(pixels, {int(x), int(y)}, /*checkBorder=*/true);
    const auto direction = SobelGradientAtPoint(pixels, at + PointDouble{0.5, 0.5});
    // Skipped before either list grows, so that polarEdgePoints and edgeDirections keep matching
    // indices.
    if (!direction) continue;
    model.polarEdgePoints.push_back(PolarPoint::Of(at - reference));
    model.edgeDirections.push_back(*direction);
    if (at.x == 0.5 || at.y == 0.5) continue;  // has a direction, but lies too far out to score
    curve.points.push_back(PolarPoint::Of(at - centroid));
    curve.directions.push_back(*direction);
  }
  curve.FindWays();
  model.aboutMiddle = PointsAboutMiddle::Of(model.polarEdgePoints);
}

void Learn(const GRImage_struct* image, const CurveOptions& options,
           ImageTemplateModelGHTData& model) {
  // A side of 8 pixels or fewer is reported as an image without features.
  ThrowUnless(std::min(image->width, image->height) >= kSmallestSide, kGeometricNoFeatures);
  model.size = {image->width, image->height};
  // Called even if the caller fixed a factor, because it also sets the start factors and the edge
  // points, for which it needs `model.size`.
  uint32_t factor = ChooseSubsamplingFactor(image, options, model);
  model.subsamplingFactor = int32_t(model.learnOptions.subsamplingFactor);
  if (model.subsamplingFactor >= 1) {
    // A given factor replaces the chosen one after rounding on the logarithmic scale: 3 becomes 4,
    // and 5 becomes 4 too. Below 1 the chosen factor stands.
    factor = NearestPowerOfTwo(model.subsamplingFactor);
    // The largest int32 rounds up to 2^31, which no longer fits the signed member.
    ThrowUnless(factor <= INT32_MAX, kBadSubsampling);
    model.subsamplingFactor = int32_t(factor);
  }
  BuildGHTPyramidLevels(image, options, factor, model);
  BuildEdgeModels(PixelsOf<PixelU8>(image), model);
  model.correlation =
      SampleTemplatePoints(PixelsOf<PixelU8>(image), PixelsOf<PixelU8>(model.maskImage));
}

}  // namespace

void LearnGHTTemplate(GRImage_struct* image, const GHTLearnOptions& options,
                      const LearnInputs& inputs) {
  ThrowUnless(!IsOneOf<PixelI16, PixelU16>(image->type) || BitDepthOf(image), kPatternNoBitDepth);
  const auto model = std::make_shared<ImageTemplateModelGHTData>();
  model->learnOptions = options;
  if (inputs.mask) ThrowIfError(DuplicateImage(inputs.mask, model->maskImage));
  if (inputs.weightImage) ThrowIfError(DuplicateImage(inputs.weightImage, model->weightImage));
  model->originOffset = inputs.originOffset;
  model->angleOffset = inputs.angleOffset;
  model->formatVersion = inputs.formatVersion;

  // A copy, so that the changes below stay out of the options kept in the model.
  CurveOptions curveOptions = options.curveOptions;
  const AutoImage spare(OVRA_IMAGE_U8);
  const GRImage_struct* narrow = NarrowForCurves(image, spare, curveOptions);
  curveOptions.subpixel = false;  // poses are refined from the pixels of the curves
  Learn(narrow, curveOptions, *model);
  // Attached to the caller's image, not to the narrowed one, and last: a throw during learning
  // leaves any earlier template in place.
  GHTExtraInfo::Attach(image, model);
  PMParameters::ResetPMParameters(image);
}

}  // namespace GeometricMatching::GHT
