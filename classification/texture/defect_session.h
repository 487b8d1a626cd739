// Learns good and flawed texture from the windows of training images, which it keeps.
#pragma once

#include "classification/sessions/session.h"
#include "classification/texture/texture_features.h"

namespace Classification {

class TextureDefectSession final
    : public SessionOfKind<TextureDefectSession, SessionType::kTextureDefect> {
 public:
  const TextureOptions& options() const { return options_; }
  // Discards the training, unless the bands are refused. The rest is checked when an image is cut.
  void SetOptions(const TextureOptions& options);

  void CopyOptionsFrom(const Session& other) override;
  size_t PrescribedFeatureCount() const override { return options_.FeatureCount(); }
  void AddSample(const GRImage_struct* image, const ROI_struct* roi,
                 std::string_view className) override;
  // Samples without a training image are lost when the images are cut anew.
  void RefreshSamples() override;
  void PrepareTraining(DistanceMetric) override;
  void AddSamplesOf(const Session& other) override;

 private:
  void ExchangeKind(PropertyExchange& exchange) override;
  void AddWindows(Features features, const TextureOptions& cutWith, const StoredImage& image,
                  std::string_view className);

  TextureOptions options_;
  bool stale_ = false;  // some samples may have been cut with other options
};

}  // namespace Classification
