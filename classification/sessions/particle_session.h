// Classifies the largest particle in a region.
#pragma once

#include "classification/sessions/particle_binarization.h"
#include "classification/sessions/session.h"

namespace Classification {

// Adds feature extraction and particle options to the general session. Both kinds of option affect
// how samples compare, so their setters discard the training.
class ParticleSession final : public SessionOfKind<ParticleSession, SessionType::kParticle> {
 public:
  // The members have their initial values by now, so this only builds the ranges that match zero
  // weights: shape alone.
  ParticleSession() { Set(weights_); }

  const ParticleFeatureWeights_struct& weights() const { return weights_; }
  const ParticleBinarizationOptions& binarization() const { return binarization_; }
  // These discard the training, unless the record is refused.
  void Set(const ParticleFeatureWeights_struct& weights);
  // Takes the record types that ParticleBinarizationOptions::Set accepts; weights prefer the
  // overload above. The change is made on a copy, so a record that throws leaves options and
  // training alone.
  void Set(const auto& binarizationRecord) {
    CheckNotCompacted();
    ParticleBinarizationOptions changed = binarization_;
    changed.Set(binarizationRecord);
    DiscardTraining();
    binarization_ = changed;
  }

  Binarization Binarize(const GRImage_struct* source, GRImage_struct* destination,
                        const ROI_struct* roi) const;

  void CopyOptionsFrom(const Session& other) override;
  size_t PrescribedFeatureCount() const override;
  std::vector<double> ExtractFeatures(const GRImage_struct* image,
                                      const ROI_struct* roi) const override;

 private:
  void ExchangeKind(PropertyExchange& exchange) override;
  int32_t VersionToWrite() const;

  ParticleFeatureWeights_struct weights_{};
  ParticleBinarizationOptions binarization_;
  bool methodSeesPolarity_ = true;  // not after loading an older automatic threshold, until saved
};

}  // namespace Classification
