/*
 * Chooses the particles of a source image by measured criteria and shows the remaining ones in a
 * destination. ParticleFilter4Impl encodes the source, lets ChooseParticles judge all particles in
 * parallel, and only then touches the destination. The remaining encoding is attached to the
 * destination first and painted from there, or the pixels are merely copied if nothing was asked
 * for.
 */
#include "particles/filter.h"

#include <algorithm>

#include "frame/objects/image_holder.h"
#include "particles/encoding/cache.h"
#include "particles/encoding/paint.h"
#include "particles/measurement/context.h"
#include "particles/range_criterion.h"
#include "platform/services/images/pixel_types.h"

namespace {

using Criteria = std::span<const ParticleFilterCriterion>;

// Measures one selected particle at a time, in pixels and in calibrated units. Selecting changes
// the contexts, so threads cannot share a judge.
class ParticleJudge {
 public:
  ParticleJudge(const ParticleEncoding& encoding, const ImageCalibrationView& view)
      : pixels_(NewMeasurementContext(encoding)),
        calibrated_(NewMeasurementContext(encoding, view)) {}

  // Refuses an unknown one even where an earlier criterion decides for every particle.
  void CheckMeasurements(Criteria criteria) {
    // Needs at least one particle; ChooseParticles returns early when there are none.
    pixels_->Select(0);
    for (const auto& criterion : criteria) ComputeMeasurement(*pixels_, criterion.measurement);
  }

  bool Stays(int32_t particle, Criteria criteria, bool rejectMatches) {
    pixels_->Select(particle);
    calibrated_->Select(particle);
    const bool matches = std::ranges::any_of(criteria, [&](const auto& criterion) {
      auto& context = criterion.calibrated ? *calibrated_ : *pixels_;
      return MeetsCriterion(ComputeMeasurement(context, criterion.measurement), criterion);
    });
    // A match stays when rejectMatches is false, and a non-match when it is true. Validity is
    // asked after the measuring and overrides both.
    return matches != rejectMatches && calibrated_->calibrationValid();
  }

 private:
  std::unique_ptr<ParticleMeasurementContext> pixels_, calibrated_;
};

std::vector<uint8_t> ChooseParticles(const GRImage_struct* source, const ParticleEncoding& encoding,
                                     Criteria criteria, bool rejectMatches) {
  // Bytes rather than std::vector<bool>, whose packed bits could not be written by several threads
  // at once.
  std::vector<uint8_t> stays(encoding.count(), true);
  if (criteria.empty() || stays.empty()) return stays;
  const bool calibrated = std::ranges::any_of(criteria, &ParticleFilterCriterion::calibrated);
  const ImageCalibrationView view(calibrated ? source : nullptr);
  encoding.particles().InParallel(/*costOfRun=*/128, [&](int32_t begin, int32_t end) {
    ParticleJudge judge(encoding, view);
    // Only one range begins at 0, so the measurements are checked once.
    if (begin == 0) judge.CheckMeasurements(criteria);
    for (int32_t i = begin; i < end; ++i) stays[i] = judge.Stays(i, criteria, rejectMatches);
  });
  return stays;
}

}  // namespace

Status ParticleFilter4Impl(GRImage_struct* source, GRImage_struct* destination,
                           const ParticleEncodingOptions& options, Criteria criteria,
                           bool rejectMatches, int32_t& count) {
  count = 0;
  return StatusOf([&] {
    ThrowUnless(IsGrey(destination->type), kTypeNotSupported);
    ParticleEncoding encoding(source, options);
    encoding.KeepOnly(ChooseParticles(source, encoding, criteria, rejectMatches));

    // Source and destination may be the same image, so everything that reads the source's
    // particles has to be done by now.
    PrepareDestination(source, destination);
    const bool paints =
        !criteria.empty() || options.rejectBorder || options.fillHoles || options.HasRegion();
    if (!paints) {
      ThrowIfError(CopyImagePixels(source, destination));
      // Converting may have made pixels 0.
      if (source->type != destination->type) encoding = ParticleEncoding(destination, options);
    }
    // Read before the encoding is moved away; `count` itself is set at the very end, so that it
    // stays 0 after a failure.
    const int32_t remaining = encoding.count();
    TransferParticles(source, destination, std::move(encoding));
    if (paints) {  // last, as it cannot fail: the source may be painted over
      const ParticleRuns& particles = KeptParticleEncoding(destination).particles();
      ThrowIfError(ClearImage(destination));
      particles.InParallel(/*costOfRun=*/64, [&](int32_t begin, int32_t end) {
        for (int32_t i = begin; i < end; ++i) PaintRuns(particles[i], destination, 1);
      });
    }
    count = remaining;
  });
}
