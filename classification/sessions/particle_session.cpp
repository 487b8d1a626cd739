/*
 * Turns the largest particle of a thresholded region into eleven numbers that the shared session
 * code stores and compares. The weights decide which of those numbers take part in a comparison
 * and how strongly, by way of the feature ranges that Set builds. The binarization options decide
 * which pixels count as particle, so a change to either kind of option makes earlier training
 * useless and discards it. ExchangeKind both loads and saves, and picks the layout of the options
 * by the version of the data.
 */
#include "classification/sessions/particle_session.h"

#include <numbers>

#include "particles/measurement/context.h"
#include "platform/services/images/scratch_image.h"

namespace Classification {
namespace {

using std::numbers::pi;

// The measures of shape come first. The last feature is never compared.
constexpr uint32_t kSizeFeature = 8, kHandednessFeature = 9, kFeatureCount = 11;
// Data from this version on goes through Exchange, older data through ExchangeFlat.
constexpr int32_t kLocalThresholdVersion = 0x80010;

// Set and ExchangeKind share this check. Keeping the sum within kFullScore keeps the share left
// for shape from going negative.
void CheckWeights(const ParticleFeatureWeights_struct& weights) {
  ThrowUnless(weights.areaWeight >= 0 && weights.angleWeight >= 0 &&
                  weights.areaWeight + weights.angleWeight <= kFullScore,
              kClassifierBadWeights);
}

// The order of the result is fixed: the feature constants above and stored samples index into it.
// The caller must have selected a particle with an area above zero, since the area and lengths are
// divisors.
std::vector<double> Describe(ParticleMeasurementContext& particle) {
  constexpr double kLargestAsymmetry = 0.001;
  const double area = particle.extent().area, perimeter = particle.perimeter();
  const double diameter = particle.feret().length;
  const auto& hull = particle.hull();
  const auto& [raw, central, normalised, invariants] = particle.moments();
  // A mirror image turns the other way, which is what tells it apart. A negative difference gains
  // half a turn, so 10 - 170 gives 20 and not -160.
  const double turn = ComputeMeasurement(particle, OVRA_PARTICLE_ORIENTATION) -
                      ComputeMeasurement(particle, OVRA_PARTICLE_FERET_ORIENTATION);
  // The first eight are ratios without a unit, so they hardly change with scale. For a particle
  // without holes the two hole ratios are 1.
  return {2 * std::sqrt(pi * area) / perimeter,
          4 * hull.area / (pi * (diameter * diameter)),
          hull.perimeter / perimeter,
          area / hull.area,
          perimeter / (perimeter + particle.holesPerimeter()),
          area / (area + particle.holesArea()),
          (central.xx + central.yy) / (area * area),
          std::sqrt(invariants[1]),
          area,
          turn < 0 ? turn + 180 : turn,
          double(std::sqrt(std::sqrt(std::abs(invariants[6]))) < kLargestAsymmetry)};
}

}  // namespace

// Everything that can be refused is checked, and the new ranges are complete, before the training
// goes, so a refused call changes nothing.
void ParticleSession::Set(const ParticleFeatureWeights_struct& weights) {
  CheckNotCompacted();
  CheckWeights(weights);
  const auto [size, handedness] = weights;
  // Shape gets what the other two leave: weights of 100 and 100 leave it kFullScore - 200.
  std::vector<FeatureRange> compared{{0, kSizeFeature, float(kFullScore) - (size + handedness)}};
  const auto compare = [&](uint32_t feature, float weight) {
    // A feature of zero weight gets no range at all, so it is left out of the comparison.
    if (weight > 0) compared.push_back({feature, feature + 1, weight, DistanceMetric::kL1Relative});
  };
  compare(kSizeFeature, size);
  compare(kHandednessFeature, handedness);
  DiscardTraining();
  weights_ = weights;
  ranges = std::move(compared);
}

// Set comes first because it can throw on a compacted session, and because its discarding of the
// training also covers the new binarization.
void ParticleSession::CopyOptionsFrom(const Session& other) {
  const auto& model = As<ParticleSession>(other);
  Set(model.weights_);
  binarization_ = model.binarization_;
}

// CheckFeatures uses this for the first sample, when there is no stored length to compare with.
size_t ParticleSession::PrescribedFeatureCount() const { return kFeatureCount; }

Binarization ParticleSession::Binarize(const GRImage_struct* source, GRImage_struct* destination,
                                       const ROI_struct* roi) const {
  return Classification::Binarize(binarization_, methodSeesPolarity_, source, destination, roi);
}

// An empty result means that no usable particle was found; Session::AddSample turns it into
// kClassifierNoParticle.
std::vector<double> ParticleSession::ExtractFeatures(const GRImage_struct* image,
                                                     const ROI_struct* roi) const {
  const AutoGRImage binary(image->type, 0, 0, /*border=*/1);
  const int64_t regionArea = Binarize(image, binary, roi).regionArea;
  const ParticleEncoding encoding(binary, {});
  const auto particle = NewMeasurementContext(encoding);
  double covered = 0, largestArea = 0;
  int32_t largest = 0;
  for (int32_t i = 0; i < encoding.count(); ++i) {
    particle->Select(i);
    const double area = particle->extent().area;
    covered += area;
    // The strict comparison keeps the first of several equally large particles.
    if (area > largestArea) {
      largestArea = area;
      largest = i;
    }
  }
  // A region that is all particle shows no shape either.
  if (covered == 0 || covered >= double(regionArea)) return {};
  // The loop leaves the context on the last particle, so the largest must be selected again.
  particle->Select(largest);
  return Describe(*particle);
}

// The oldest version that holds the session's threshold.
int32_t ParticleSession::VersionToWrite() const {
  switch (binarization_.thresholdMethod) {
    case OVRA_PARTICLE_THRESHOLD_AUTOMATIC:
      return kDarkObjectsVersion;
    case OVRA_PARTICLE_THRESHOLD_LOCAL:
      return kLocalThresholdVersion;
    default:
      return kFirstVersion;
  }
}

void ParticleSession::ExchangeKind(PropertyExchange& exchange) {
  // Loading accepts data up to the newest version known here, while saving claims the oldest one
  // that will do, so that older readers can still take it.
  const int32_t newest = exchange.IsLoading() ? kDarkObjectsVersion : VersionToWrite();
  const PropertyExchangeVersionScope scope(exchange, newest, kClassifierDataTooNew);
  ExchangeBase(exchange);
  exchange(weights_.areaWeight, weights_.angleWeight);
  CheckWeights(weights_);
  // Loading into a used session must not keep any of its former options.
  if (exchange.IsLoading()) binarization_ = {};
  if (exchange.IsVersionAtLeast(kLocalThresholdVersion)) {
    binarization_.Exchange(exchange);
  } else {
    binarization_.ExchangeFlat(exchange);
  }
  // Runs after the options are read, as it needs their method. It is false only for an automatic
  // threshold from before kDarkObjectsVersion. Saving such a session writes that version, which
  // makes it true.
  methodSeesPolarity_ = exchange.IsVersionAtLeast(kDarkObjectsVersion) ||
                        binarization_.thresholdMethod != OVRA_PARTICLE_THRESHOLD_AUTOMATIC;
}

}  // namespace Classification
