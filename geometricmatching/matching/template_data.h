// What a feature-based template is made of, and its learning. Failures are thrown.
#pragma once

#include "frame/objects/image_holder.h"
#include "geometricmatching/features/feature_extraction.h"
#include "geometricmatching/scoring/pose_scores.h"

namespace GeometricMatching {

struct SortedFeature {
  SortedFeature(const Feature& of, int32_t indexInKind, PointDouble templateSize);

  const Feature* feature;
  int32_t kindIndex;  // its place in the list of its kind
  // From its location to (0, 0), (w, 0), (w, h) and (0, h), with angles in [-pi, pi).
  CornerVectors cornerVectors;
};

// Also for curves without an image, which have no size.
struct TemplateModelData {
  FeatureContainers features;
  LearnOptions learnOptions;
  PointDouble templateSize{};
  std::vector<SortedFeature> sortedFeatures;  // a search starts with the first
  SizeRanges sizeRanges;
};

// Ranks all features. The list stays empty when none is fit to lead it.
void BuildSortedFeatureList(TemplateModelData& model);

// The signature has every fourth point of the curves, and more of small parts: on a hexagon of 20
// pixels each fourth one is a corner or the middle of a side, whichever way the hexagon lies.
size_t SignatureStep(std::span<const ModelCurve> curves);

struct ImageTemplateModelData : TemplateModelData {
  AutoGRImage mask{OVRA_IMAGE_U8};  // the edit image of curve extraction; 0 x 0 for none
  PointFloat originOffset{};
  std::optional<TemplateSamples> samples;     // an old set's templates have none
  std::vector<CoverageCurve> finalScoreData;  // the curves that used features rest on
  std::vector<PolarPoint> curveSignature;     // edge points at SignatureStep, from the middle

  // Of the leading sorted features: those that matching uses, and those that can start a search.
  size_t usedFeatureCount = 0, usableFeatureCount = 0;
  uint32_t salientLineLength = 0;
  uint32_t distinctiveFeatureCount = 0;  // usable circles, rectangles, legs and closed curves

  bool HasSeveralDistinctiveFeatures() const { return distinctiveFeatureCount > 1; }

  // Extracts curves and features from a U8 image; call it once.
  void Build(const GRImage_struct* image);
  // The part of that which follows the curves and the size.
  void RebuildFeatures();
};

// `mask` may be null.
std::unique_ptr<ImageTemplateModelData> CreateImageTemplate(const GRImage_struct* image,
                                                            const LearnOptions& options,
                                                            const GRImage_struct* mask,
                                                            PointFloat originOffset);

}  // namespace GeometricMatching
