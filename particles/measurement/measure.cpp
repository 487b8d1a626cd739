/*
 * Runs measurements over an image's particles and turns thrown failures into a status. The
 * encoding of the image is fetched or built first, then results are sized by its count and filled
 * in parallel, one row of cells per particle. Measuring many particles uses a context for each
 * parallel range, while measuring a single one relies on an encoding kept by an earlier call. On
 * failure the calls that return arrays leave them empty.
 */
#include "particles/measurement/measure.h"

#include "frame/parallel.h"
#include "particles/encoding/cache.h"
#include "particles/measurement/context.h"

namespace {

// In the order of ParticleSummary_struct.
constexpr uint32_t kSummaryIds[] = {
    OVRA_PARTICLE_AREA,     OVRA_PARTICLE_HOLE_COUNT, OVRA_PARTICLE_LEFT,
    OVRA_PARTICLE_TOP,      OVRA_PARTICLE_RIGHT,      OVRA_PARTICLE_BOTTOM,
    OVRA_PARTICLE_CENTRE_X, OVRA_PARTICLE_CENTRE_Y,   OVRA_PARTICLE_ORIENTATION,
    OVRA_PARTICLE_WIDTH,    OVRA_PARTICLE_HEIGHT};
// The summaries are written as plain doubles, so a field added to the struct without an id here
// must not compile.
static_assert(sizeof(ParticleSummary_struct) == std::size(kSummaryIds) * sizeof(double));

double* CellsOf(TypedArray1D<ParticleSummary_struct>& reports) {
  return reinterpret_cast<double*>(reports.data());
}

// Passes success through. Otherwise it clears the count, which may have been set before the
// failure, along with the arrays and the kept encoding. The clean-up has its own StatusOf, so that
// a failure in it can't replace the first status.
Status EmptyAfterFailure(Status status, GRImage_struct* image, auto& count, auto&... outputs) {
  if (status == kSuccess) return status;
  count = 0;
  (void)StatusOf([&] {
    (outputs.Reset(), ...);
    InvalidateParticleEncoding(image);
  });
  return status;
}

}  // namespace

void MeasureParticles(const ParticleEncoding& encoding, const ImageCalibrationView& view,
                      std::span<const uint32_t> ids, double* cells, uint16_t* valid) {
  constexpr size_t kCostOfRun = 64;  // for each measurement
  // Each range has its own context, because a context keeps the state of one particle and serves
  // one thread. Ranges write to separate cells and need no lock.
  encoding.particles().InParallel(kCostOfRun * ids.size(), [&](int32_t begin, int32_t end) {
    const auto context = NewMeasurementContext(encoding, view);
    // With 11 ids, a range that begins at particle 4 starts at cell 44.
    double* cell = cells + begin * ids.size();
    for (int32_t particle = begin; particle < end; ++particle) {
      context->Select(particle);
      for (const uint32_t id : ids) *cell++ = ComputeMeasurement(*context, id);
      // Read after the measurements, as the flag only drops while corners are being converted, and
      // before the next Select sets it again. It therefore depends on which ids were asked for.
      if (valid) valid[particle] = context->calibrationValid();
    }
  });
}

Status CountParticlesImpl(GRImage_struct* image, bool eightConnected, int32_t* count) {
  return StatusOf([&] {
    InvalidateParticleEncoding(image);  // so that its memory serves again
    LabelledParticles labelled{image->width, image->height, eightConnected,
                               LabelledRuns(image, eightConnected)};
    // Taken before the runs are moved away.
    const int32_t found = labelled.runs.count();
    KeepParticles(image, std::move(labelled));
    SetIfGiven(count, found);
  });
}

Status MeasureParticleImpl(GRImage_struct* image, int32_t particle, bool calibrated, uint32_t id,
                           double& value) {
  return StatusOf([&] {
    const ParticleEncoding& encoding = KeptParticleEncoding(image);
    // Particles are numbered from 0.
    ThrowUnless(particle >= 0 && particle < encoding.count(), kBadParticleNumber);
    const ImageCalibrationView view(calibrated ? image : nullptr);
    // Without this check an uncalibrated image would silently be measured in pixels.
    ThrowUnless(!calibrated || view.IsCalibrated(), kNotCalibrated);
    const auto context = NewMeasurementContext(encoding, view);
    context->Select(particle);
    value = ComputeMeasurement(*context, id);
  });
}

Status MeasureParticlesImpl(GRImage_struct* image, bool eightConnected, int32_t& count,
                            std::span<const uint32_t> pixelIds,
                            std::span<const uint32_t> calibratedIds,
                            TypedArray2D<double>& pixelResults,
                            TypedArray2D<double>& calibratedResults,
                            TypedArray1D<uint16_t>& valid) {
  const Status status = StatusOf([&] {
    const ParticleEncoding& encoding = GetParticleEncoding(image, eightConnected);
    count = encoding.count();
    // With no ids the array is not resized and nothing is measured.
    if (!pixelIds.empty()) {
      pixelResults.Resize(count, pixelIds.size());
      MeasureParticles(encoding, {}, pixelIds, pixelResults.data());
    }
    if (!calibratedIds.empty()) {
      calibratedResults.Resize(count, calibratedIds.size());
      valid.Resize(count);
      MeasureParticles(encoding, ImageCalibrationView(image), calibratedIds,
                       calibratedResults.data(), valid.data());
    }
  });
  return EmptyAfterFailure(status, image, count, pixelResults, calibratedResults, valid);
}

Status HighLevelParticleAnalysisImpl(GRImage_struct* image, bool eightConnected, uint32_t& count,
                                     TypedArray1D<ParticleSummary_struct>& pixelReports,
                                     TypedArray1D<ParticleSummary_struct>& calibratedReports,
                                     TypedArray1D<uint16_t>& valid) {
  const Status status = StatusOf([&] {
    const ParticleEncoding& encoding = GetParticleEncoding(image, eightConnected);
    count = encoding.count();
    pixelReports.Resize(count);
    calibratedReports.Resize(count);
    valid.Resize(count);
    // Fills `valid` for uncalibrated images too; the calibrated pass below overwrites it.
    MeasureParticles(encoding, {}, kSummaryIds, CellsOf(pixelReports), valid.data());
    if (const ImageCalibrationView view(image); view.IsCalibrated()) {
      MeasureParticles(encoding, view, kSummaryIds, CellsOf(calibratedReports), valid.data());
    } else {
      // Without a calibration both reports are the same, so the pixel results are copied instead
      // of measured again. The cost counts the bytes read and written per particle.
      ParallelRows(int(count), 2 * sizeof(ParticleSummary_struct), [&](int begin, int end) {
        std::copy_n(&pixelReports[begin], end - begin, &calibratedReports[begin]);
      });
    }
  });
  return EmptyAfterFailure(status, image, count, pixelReports, calibratedReports, valid);
}
