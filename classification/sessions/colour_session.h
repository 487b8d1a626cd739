// Classifies the colours of a region by the histograms of colour_features.h.
#pragma once

#include "classification/engines/colour_features.h"
#include "classification/sessions/session.h"
#include "ovra/colour_classifier.h"

namespace Classification {

class ColorSession final : public SessionOfKind<ColorSession, SessionType::kColor> {
 public:
  static constexpr uint32_t kHSLMode = 1;

  const ColorClassifierOptions_struct& options() const { return options_; }
  // Discards the training. The resolution is checked by the next training.
  void SetOptions(const ColorClassifierOptions_struct& options);

  void CopyOptionsFrom(const Session& other) override;
  size_t PrescribedFeatureCount() const override { return kColourFeatureCount; }
  std::vector<double> ExtractFeatures(const GRImage_struct* image,
                                      const ROI_struct* roi) const override;
  // Chooses the bins that are compared.
  void PrepareTraining(DistanceMetric metric) override;

 private:
  void ExchangeKind(PropertyExchange& exchange) override;

  ColorClassifierOptions_struct options_{OVRA_COLOR_RESOLUTION_HIGH, /*useLuminance=*/0, kHSLMode};
};

}  // namespace Classification
