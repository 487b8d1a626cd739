/*
 * Gives the particle measurements a C interface, for programs and for a host that passes its
 * arrays as handles. An entry point names the locks and non-null arguments that it needs to CCall,
 * CCallReturning or GWCall, and does its work in the lambda. Tables are made from the particles
 * that an earlier count left with the image, so ovraCountParticles has to come before
 * ovraMeasureParticles. The analyses and the two list functions take a connectivity instead and
 * need no such call first. Tables and reports are built in owning holders, and reach the caller
 * once they are complete.
 */
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/particles.h"
#include "particles/encoding/cache.h"
#include "particles/measurement/context.h"
#include "particles/measurement/measure.h"
#include "private/particles.h"

namespace {

// The pointers to the rows, and behind them the cells.
CallerResult<double*> MeasureIntoRows(const ParticleEncoding& encoding,
                                      const ImageCalibrationView& view,
                                      std::span<const uint32_t> ids) {
  const size_t count = encoding.count();
  // Without particles there is no block at all, and the division below is not reached with a zero
  // count.
  if (count == 0) return nullptr;
  void* block;
  // Being strictly less leaves room for one more cell per particle, which covers the row pointers,
  // so the product in the next line cannot wrap round.
  ThrowUnless(ids.size() < SIZE_MAX / sizeof(double) / count, kOutOfMemory);
  ThrowIfError(AllocateMemory(&block, count * (sizeof(double*) + ids.size() * sizeof(double))));
  // The block has its owner before anything is measured, so that it is released if
  // MeasureParticles throws.
  CallerResult<double*> rows(static_cast<double**>(block));
  double* const cells = reinterpret_cast<double*>(rows.get() + count);
  // With 2 particles and 3 ids the block holds 2 pointers and then 6 cells, and row 1 begins at
  // cell 3. One release of the block thus frees rows and cells together.
  for (size_t i = 0; i < count; ++i) rows.get()[i] = cells + i * ids.size();
  MeasureParticles(encoding, view, ids, cells);
  return rows;
}

// Failures up to the `try` leave the kept particles in place: a missing calibration can be
// answered by asking again for pixels, without a new count.
CallerResult<ParticleMeasurementTable_struct> MeasureKeptParticles(GRImage_struct* image,
                                                                   uint32_t units,
                                                                   std::span<const uint32_t> ids) {
  using Table = ParticleMeasurementTable_struct;
  const ParticleEncoding& encoding = KeptParticleEncoding(image);
  const ImageCalibrationView view(image);
  ThrowUnless(units == OVRA_PARTICLE_UNITS_PIXELS || view.IsCalibrated(), kNotCalibrated);
  auto table = NewResult<Table, &Table::pixelRows, &Table::calibratedRows>();
  // An empty list of ids gives a table with both counts zero, even if the image has particles.
  if (ids.empty()) return table;
  table->particleCount = encoding.count();
  table->measurementCount = Lumeno::CheckedCount(ids.size());
  try {
    // The two tests exclude one unit each, so that OVRA_PARTICLE_UNITS_BOTH passes both and fills
    // two separate blocks. The empty view makes the first one come out in pixels even if the image
    // is calibrated.
    if (units != OVRA_PARTICLE_UNITS_CALIBRATED)
      table->pixelRows = MeasureIntoRows(encoding, {}, ids).release();
    if (units != OVRA_PARTICLE_UNITS_PIXELS)
      table->calibratedRows = MeasureIntoRows(encoding, view, ids).release();
  } catch (...) {
    // After a failure here, such as an unknown id, the particles have to be counted again before
    // the next table.
    InvalidateParticleEncoding(image);
    throw;
  }
  return table;
}

// Counts the particles and gives the list an element for each, from describe(context).
template <class T>
void ListParticles(GRImage_struct* image, bool eightConnected, bool calibrated, Array1D* list,
                   auto describe) {
  const ParticleEncoding& encoding = GetParticleEncoding(image, eightConnected);
  ThrowIfError(ResizeArray1D_v2(list, sizeof(T), /*blockSize=*/kHostDataOffset<T> + sizeof(T),
                                encoding.count()));
  // An image without particles gives an empty list before the calibration is looked at.
  if (encoding.count() == 0) return;
  void* elements;
  // The address is taken after resizing, as that may move the elements.
  ThrowIfError(GetArray1DPtr(list, &elements));
  // A view of null stands for pixels, so describe() needs no case of its own for them.
  const ImageCalibrationView view(calibrated ? image : nullptr);
  ThrowUnless(!calibrated || view.IsCalibrated(), kNotCalibrated);
  // Select() changes the context, so each range of particles makes its own. Threads share the
  // encoding and the view for reading, and write to separate elements, which needs no lock.
  encoding.particles().InParallel(/*costOfRun=*/64, [&](int32_t begin, int32_t end) {
    const auto context = NewMeasurementContext(encoding, view);
    for (int32_t particle = begin; particle < end; ++particle) {
      context->Select(particle);
      static_cast<T*>(elements)[particle] = describe(*context);
    }
  });
}

// The order of the values is that of the fields of ParticleListRecord. Measurements are computed
// as double and narrowed to float here.
ParticleListRecord ListRecordOf(ParticleMeasurementContext& particle) {
  const auto measure = [&](uint32_t id) { return float(ComputeMeasurement(particle, id)); };
  return {measure(OVRA_PARTICLE_AREA),       int32_t(particle.holeCount()),
          measure(OVRA_PARTICLE_LEFT),       measure(OVRA_PARTICLE_TOP),
          measure(OVRA_PARTICLE_WIDTH),      measure(OVRA_PARTICLE_HEIGHT),
          measure(OVRA_PARTICLE_CENTRE_X),   measure(OVRA_PARTICLE_CENTRE_Y),
          measure(OVRA_PARTICLE_ORIENTATION)};
}

}  // namespace

extern "C" int ovraCountParticles(GRImage_struct* image, int connectivity8, int32_t* count) {
  return CCall(40275, {Write(image)},
               [&] { return CountParticlesImpl(image, connectivity8 != 0, count); });
}

extern "C" int ovraMeasureParticle(GRImage_struct* image, int32_t particle, int calibrated,
                                   uint32_t measurement, double* value) {
  return CCall(40276, {Write(image), NotNull(value)}, [&] {
    return MeasureParticleImpl(image, particle, calibrated != 0, measurement, *value);
  });
}

extern "C" ParticleMeasurementTable_struct* ovraMeasureParticles(GRImage_struct* image,
                                                                 uint32_t units,
                                                                 const uint32_t* measurements,
                                                                 size_t measurementCount) {
  // `units` is unsigned, so one comparison also refuses what a caller passed as a negative number.
  const Step knownUnits = Require(units <= OVRA_PARTICLE_UNITS_BOTH, kParticleBadCalibrationMode);
  return CCallReturning(40423, {Write(image), NotNull(measurements), knownUnits}, [&] {
    return MeasureKeptParticles(image, units, {measurements, measurementCount});
  });
}

extern "C" ParticleSummaryReport_struct* ovraHighLevelParticleAnalysis(GRImage_struct* image,
                                                                       int connectivity8) {
  return CCallReturning(40571, {Write(image)}, [&] {
    using Report = ParticleSummaryReport_struct;
    auto report = NewResult<Report, &Report::inPixels, &Report::calibrated, &Report::valid>();
    // The arrays stay local until the analysis has succeeded. If it throws, they free themselves
    // and the report goes with its pointers unset.
    TypedArray1D<ParticleSummary_struct> inPixels, calibrated;
    TypedArray1D<uint16_t> valid;
    ThrowIfError(HighLevelParticleAnalysisImpl(image, connectivity8 != 0, report->particleCount,
                                               inPixels, calibrated, valid));
    // From here the report owns the arrays, and the caller frees them with it.
    report->inPixels = inPixels.DetachToCaller().release();
    report->calibrated = calibrated.DetachToCaller().release();
    report->valid = valid.DetachToCaller().release();
    return report;
  });
}

extern "C" void GW_ParticleAnalysis(GW_GRImage_struct* image, int32_t connectivity8, int32_t* count,
                                    GWHandle pixelMeasurements, GWHandle calibratedMeasurements,
                                    GWHandle pixelResults, GWHandle calibratedResults,
                                    GWHandle valid, GW_Error_struct* error) {
  // The results are written straight into the host's arrays. A null handle for a list of ids
  // counts as an empty list, which leaves the matching results as they were.
  GWCall(40265, error, {Write(image), NotNull(count)}, [&](auto* source) {
    return MeasureParticlesImpl(
        source, connectivity8 != 0, *count, HostElements<const uint32_t>(pixelMeasurements),
        HostElements<const uint32_t>(calibratedMeasurements), *CZRGWArray2D<double>(pixelResults),
        *CZRGWArray2D<double>(calibratedResults), *CZRGWArray<uint16_t>(valid));
  });
}

extern "C" void GW_HighLevelParticleAnalysis(GW_GRImage_struct* image, int32_t connectivity8,
                                             uint32_t* count, GWHandle inPixels,
                                             GWHandle calibrated, GWHandle valid,
                                             GW_Error_struct* error) {
  GWCall(40236, error, {Write(image), NotNull(count)}, [&](auto* source) {
    using Summaries = CZRGWArray<ParticleSummary_struct>;
    return HighLevelParticleAnalysisImpl(source, connectivity8 != 0, *count, *Summaries(inPixels),
                                         *Summaries(calibrated), *CZRGWArray<uint16_t>(valid));
  });
}

extern "C" int Ord_298(GRImage_struct* image, int connectivity8, int calibrated, Array1D* records) {
  return CCall(40181, {Write(image), NotNull(records)}, [&] {
    ListParticles<ParticleListRecord>(image, connectivity8, calibrated, records, ListRecordOf);
  });
}

// One measurement for all particles, as a plain list of doubles. The id is checked when the first
// particle is measured, so an unknown one goes unnoticed if there are none.
extern "C" int Ord_299(GRImage_struct* image, uint32_t measurement, int connectivity8,
                       int calibrated, Array1D* values) {
  return CCall(40181, {Write(image), NotNull(values)}, [&] {
    ListParticles<double>(image, connectivity8, calibrated, values, [&](auto& particle) {
      return ComputeMeasurement(particle, measurement);
    });
  });
}
