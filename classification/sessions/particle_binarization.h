// How a particle session finds particles; ovra/particle_classifier.h has the rules.
// Failures are thrown.
#pragma once

#include "frame/objects/property_exchange.h"
#include "gw/particle_classifier.h"
#include "platform/services/images/images.h"

namespace Classification {

struct ParticleBinarizationOptions {
  using Manual = ParticleManualThreshold_struct;
  using Automatic = ParticleAutoThresholdOptions_struct;
  using Local = ParticleLocalThresholdOptions_struct;
  using Morphology = ParticleFilterOptions_struct;
  using Flat = ParticleBinarizationOptions_struct;

  static constexpr Manual kDefaultRange{1, 255};
  static constexpr int32_t kNoAutoMethod = -1;

  // Each checks or limits its record, stores it and, if it is a threshold's, selects that.
  void Set(const Manual& range);
  void Set(const Automatic& options);
  void Set(const Local& options);
  void Set(const Morphology& options);
  void Set(const Flat& options);  // both thresholds; does not limit the morphology
  Flat Flattened() const;

  // The stored forms, with and without a local threshold; a load checks the thresholds.
  void Exchange(PropertyExchange& exchange);
  void ExchangeFlat(PropertyExchange& exchange);

  uint32_t thresholdMethod = OVRA_PARTICLE_THRESHOLD_MANUAL;
  Manual manual = kDefaultRange;
  Automatic automatic{.method = 0, .polarity = 0, .minimum = 0, .maximum = 255};
  Local local{
      .method = 0, .polarity = 0, .deviationWeight = 0.2, .windowWidth = 32, .windowHeight = 32};
  Morphology morphology{};
};

struct Binarization {
  GW_FloatRange range;  // -1 twice for a local threshold
  int64_t regionArea;
};

// Particles become non-zero. Without `methodSeesPolarity` the automatic threshold is worked out as
// for bright particles. `destination` may be the source. If `roi` is one upright rectangle, it
// becomes an image of that part alone.
Binarization Binarize(const ParticleBinarizationOptions& options, bool methodSeesPolarity,
                      const GRImage_struct* source, GRImage_struct* destination,
                      const ROI_struct* roi);

}  // namespace Classification
