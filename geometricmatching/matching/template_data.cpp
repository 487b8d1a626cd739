/*
 * Learns a template from an image. Build extracts the curves, and RebuildFeatures derives features
 * from them, ranks them, picks those that matching uses and prepares the curves they rest on for
 * the final score. Build then samples the longer curves as the signature and takes the template's
 * samples if there are none yet. The sorted list points into the model's own features, so these
 * must stay in place while it is in use. Counts and lists are added to and not reset, so the steps
 * expect a fresh model.
 */
#include "geometricmatching/matching/template_data.h"

#include "geometricmatching/curves/curve_extraction.h"
#include "geometricmatching/features/linear/linear_extraction.h"
#include "geometry/scatter.h"
#include "platform/services/images/pixel_types.h"

namespace GeometricMatching {
namespace {

using enum FeatureKind;

constexpr size_t kSampleStep = 4;  // every fourth point of a curve stands for it

bool Qualifies(const Feature& feature, double leastStrength) {
  return feature.strength >= leastStrength && feature.IsDistinctive();
}

// A kind offers its best that qualifies, or else its first. Returns the first offer that is strong,
// or null.
const Feature* FindSeed(const FeatureContainers& features, double leastStrength) {
  for (const FeatureKind kind : {kRectangle, kCircle, kLeg, kClosedCurve, kArc, kCorner}) {
    const FeatureList list = features.OfKind(kind);
    // Features that do not qualify count as 0, and among equals the first is taken, so a kind in
    // which none qualifies offers its first. That one can still lead if it is strong enough. Lines
    // are not among the kinds, so a template of lines alone has no seed.
    const auto best = std::ranges::max_element(list, {}, [&](const Feature* feature) {
      return Qualifies(*feature, leastStrength) ? feature->strength : 0;
    });
    if (best != list.end() && (*best)->strength >= leastStrength) return *best;
  }
  return nullptr;
}

// Groups come in this order, and within each the strongest feature first.
enum class RankGroup { kSeed, kQualified, kQualifiedCorner, kStrong, kRest };

// Corners rank behind other qualified features even when stronger: with a threshold of 50, a
// qualified leg of 60 comes before a qualified corner of 90. A feature that is not distinctive
// must exceed the threshold to count as strong; at exactly 50 it falls to the rest.
RankGroup GroupOf(const Feature& feature, double leastStrength) {
  const bool corner = feature.kind == kCorner;
  if (Qualifies(feature, leastStrength))
    return corner ? RankGroup::kQualifiedCorner : RankGroup::kQualified;
  return !corner && feature.strength > leastStrength ? RankGroup::kStrong : RankGroup::kRest;
}

bool IsSalient(const SortedFeature& entry) {
  return entry.feature->kind == kLine && IsSalientLine(static_cast<const Line&>(*entry.feature));
}

// Brings the salient lines up behind the first `limit` other features, and sends what was in their
// way to the end. With a limit of 2, L for a salient line and l for another one:
//
//   A B C l D L E L F   becomes   A B L L F C l D E
void PromoteSalientLines(std::vector<SortedFeature>& list, size_t limit) {
  const auto firstLine = std::ranges::find_if(list, IsSalient);
  // One past the last salient line. Without any such line this is the start of the list, so the
  // next test returns before the empty range is used.
  const auto endOfLines = std::find_if(list.rbegin(), list.rend(), IsSalient).base();
  if (size_t(endOfLines - list.begin()) <= limit) return;
  // In the example five entries precede the first L, but the limit keeps two of them, A and B. C,
  // l and D start off the passed ones.
  size_t others = std::min<size_t>(firstLine - list.begin(), limit);
  const auto endOfHead = list.begin() + others;
  std::vector<SortedFeature> promoted(list.begin(), endOfHead), passed(endOfHead, firstLine);
  for (const SortedFeature& entry : std::span(firstLine, endOfLines)) {
    const bool isLine = entry.feature->kind == kLine;
    // Decided before the count goes up, so exactly `limit` others can stay. A line that is not
    // salient is passed over here and takes up no place.
    const bool stays = isLine ? IsSalient(entry) : others < limit;
    if (!isLine) ++others;
    (stays ? promoted : passed).push_back(entry);
  }
  // The tail goes ahead of the passed entries, which is why F precedes C in the example.
  promoted.insert(promoted.end(), endOfLines, list.end());
  promoted.insert(promoted.end(), passed.begin(), passed.end());
  list = std::move(promoted);
}

void SelectUsedFeatures(ImageTemplateModelData& model) {
  std::vector<SortedFeature>& list = model.sortedFeatures;
  const GPMLearnOptions& options = model.learnOptions.block;
  size_t limit = options.maxFeatureCount;
  if (list.size() > limit) {
    PromoteSalientLines(list, limit);
    for (const SortedFeature& entry : list) {
      if (!IsSalient(entry)) continue;
      // Salient lines come on top of the permitted number. In the example above, a limit of 2
      // grows to 4, and A, B and both L are used.
      ++limit;
      model.salientLineLength += Saturate<uint32_t>(entry.feature->Size());
    }
  }
  model.usedFeatureCount = std::min(list.size(), limit);
  for (const SortedFeature& entry : std::span(list).first(model.usedFeatureCount)) {
    // Stops at the first that does not qualify, so the usable features are an unbroken run at the
    // head of the list, as a count of leading entries requires.
    if (!Qualifies(*entry.feature, options.minFeatureStrength)) break;
    ++model.usableFeatureCount;
    model.distinctiveFeatureCount += entry.feature->kind != kCorner && entry.feature->kind != kArc;
  }
  ThrowUnless(model.usableFeatureCount > 0, kGeometricFeaturesTooWeak);
}

CoverageCurve FinalScoreDataOf(const ModelCurve& curve, PointDouble centre) {
  const std::vector<PointDouble> points = EquidistantPoints(curve.points, curve.points.size());
  const PointDouble centroid = CentroidOf(points);
  CoverageCurve data;
  // Two steps of reference: the centroid is kept from the template's centre, and the points from
  // the centroid.
  data.centroid = PolarPoint::Of(centroid - centre);
  // A remainder shorter than a step is dropped: ten points give those at 0 and 4.
  for (size_t i = 0; i + kSampleStep <= points.size(); i += kSampleStep)
    data.points.push_back(PolarPoint::Of(points[i] - centroid));
  data.FindWays();
  return data;
}

void SampleCurveSignature(const ModelCurve& curve, GreyPlane pixels, PointDouble centre,
                          size_t step, std::vector<PolarPoint>& signature) {
  for (size_t i = 0; i + step <= curve.points.size(); i += step)
    signature.push_back(PolarPoint::Of(LocateEdgeNear(pixels, curve.points[i]) - centre));
}

}  // namespace

size_t SignatureStep(std::span<const ModelCurve> curves) {
  constexpr size_t kLeastPoints = 50;
  size_t points = 0;
  for (const ModelCurve& curve : curves)
    if (curve.points.size() >= kLeastTemplateCurvePoints) points += curve.points.size();
  // Aims at about 50 points or more. A total of 120 gives a step of 2, and 300 gives 4, the upper
  // bound. The lower bound matters too: 40 points would give 0, and the loops that advance by this
  // step would never end.
  return std::clamp<size_t>(points / kLeastPoints, 1, kSampleStep);
}

SortedFeature::SortedFeature(const Feature& of, int32_t indexInKind, PointDouble templateSize)
    : feature(&of), kindIndex(indexInKind) {
  const PointDouble corners[] = {{0, 0}, {templateSize.x, 0}, templateSize, {0, templateSize.y}};
  std::ranges::transform(corners, cornerVectors.begin(), [&](PointDouble corner) {
    return PolarPoint{PointLength(corner - of.location), FeatureAngle(corner - of.location)};
  });
}

void BuildSortedFeatureList(TemplateModelData& model) {
  const double leastStrength = model.learnOptions.block.minFeatureStrength;
  const Feature* seed = FindSeed(model.features, leastStrength);
  if (!seed) return;
  // Walks the kinds by number, so it relies on their values being consecutive from kCorner to
  // kClosedCurve. The index starts anew for each kind.
  for (int32_t kind = int32_t(kCorner); kind <= int32_t(kClosedCurve); ++kind) {
    for (int32_t index = 0; const Feature* feature : model.features.OfKind(FeatureKind(kind)))
      model.sortedFeatures.emplace_back(*feature, index++, model.templateSize);
  }
  // Ordered by group and then by falling strength, hence the minus sign. Equal entries keep the
  // order in which they were added, which makes the ranking repeatable.
  std::ranges::stable_sort(model.sortedFeatures, {}, [&](const SortedFeature& entry) {
    const Feature& feature = *entry.feature;
    const auto group = &feature == seed ? RankGroup::kSeed : GroupOf(feature, leastStrength);
    return std::pair(group, -feature.strength);
  });
}

void ImageTemplateModelData::RebuildFeatures() {
  BuildTemplateFeatures(features, learnOptions);
  BuildSortedFeatureList(*this);
  ThrowUnless(!sortedFeatures.empty(), kGeometricNoFeatures);
  SelectUsedFeatures(*this);
  // One flag per curve, so that a curve shared by several used features is scored once.
  std::vector<bool> scored(features.curves.size());
  for (const SortedFeature& entry : std::span(sortedFeatures).first(usedFeatureCount)) {
    entry.feature->UpdateSizeRanges(sizeRanges);
    if (const ModelCurve* curve = entry.feature->ScoredCurve())
      scored[features.IndexOf(curve)] = true;
  }
  for (size_t i = 0; i < scored.size(); ++i)
    if (scored[i]) finalScoreData.push_back(FinalScoreDataOf(features.curves[i], templateSize / 2));
}

void ImageTemplateModelData::Build(const GRImage_struct* image) {
  features.curves =
      ExtractEdgeCurves(image, learnOptions.block.curveOptions, {.pad = true, .editImage = mask});
  // Must precede RebuildFeatures, which needs the size for the corner vectors and for the centre
  // of the score data.
  templateSize = PixelCentre({image->width, image->height});
  RebuildFeatures();
  const GreyPlane pixels = PixelsOf<PixelU8>(image);
  const size_t step = SignatureStep(features.curves);
  for (const ModelCurve& curve : features.curves) {
    if (curve.points.size() >= kLeastTemplateCurvePoints)
      SampleCurveSignature(curve, pixels, templateSize / 2, step, curveSignature);
  }
  if (!samples) samples = SampleTemplatePoints(pixels, PixelsOf<PixelU8>(mask));
}

std::unique_ptr<ImageTemplateModelData> CreateImageTemplate(const GRImage_struct* image,
                                                            const LearnOptions& options,
                                                            const GRImage_struct* mask,
                                                            PointFloat originOffset) {
  auto model = std::make_unique<ImageTemplateModelData>();
  model->learnOptions = options;
  model->originOffset = originOffset;
  // The model keeps its own copy of the mask, and needs it before Build, which hands it to the
  // curve extraction.
  if (mask) ThrowIfError(DuplicateImage(mask, model->mask));
  model->Build(image);
  return model;
}

}  // namespace GeometricMatching
