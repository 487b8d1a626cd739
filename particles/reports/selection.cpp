/*
 * Two ways to choose particles. SelectParticlesImpl shortens a list of reports by what they state,
 * while ParticleFilterImpl finds the particles of an image, measures them, and blanks the unwanted
 * ones in a copy. The first takes a criterion it cannot judge as met; the second fails on an
 * unknown measure.
 */
#include "particles/reports/selection.h"

#include <algorithm>
#include <optional>

#include "particles/encoding/paint.h"
#include "particles/range_criterion.h"
#include "particles/reports/particle_measures.h"

namespace {

// Selection knows only what a report states, and takes width, height and the holes' area in pixels.
// Criteria on anything else count as met.
std::optional<float> StatedValue(const GRImage_struct* image, const ComplexParticleReport& report,
                                 uint32_t code) {
  using enum ParticleMeasure;
  const auto measure = ParticleMeasure(code);
  const RectBounds& box = report.bounds;
  if (measure == kCalibratedHoleArea) return float(report.holeArea);
  if (measure == kCalibratedWidth) return float(int64_t{box.right} - box.left);
  if (measure == kCalibratedHeight) return float(int64_t{box.bottom} - box.top);
  // Returning here also keeps unknown codes, such as 99, from reaching the computation and failing
  // the call.
  if (measure > kHoleCount && (measure < kLeft || measure > kHorizontalSegmentCount)) return {};
  float value;
  ThrowIfError(ComputeParticleCoefficient(image, report, code, value));
  return value;
}

// Right and bottom lie one past the last pixel, so a box that ends in the last column has a right
// side equal to the width.
bool TouchesEdge(const RectBounds& box, const GRImage_struct* image) {
  return box.left == 0 || box.top == 0 || box.right == image->width || box.bottom == image->height;
}

}  // namespace

Status SelectParticlesImpl(const GRImage_struct* image,
                           TypedArray1D<ComplexParticleReport>& reports,
                           std::span<const ParticleCriterion> criteria, bool rejectBorder) {
  if (image->type != OVRA_IMAGE_U8) return kTypeNotSupported;
  const auto goes = [&](const ComplexParticleReport& report) {
    const auto met = [&](const ParticleCriterion& criterion) {
      const std::optional<float> value = StatedValue(image, report, criterion.measure);
      // Both bounds are inside the range. A bound that is NaN fails its comparison, so the report
      // goes.
      return !value || (*value >= criterion.lower && *value <= criterion.upper);
    };
    return !std::ranges::all_of(criteria, met) ||
           (rejectBorder && TouchesEdge(report.bounds, image));
  };
  return StatusOf([&] {
    // The reports that stay move to the front in their old order, and the rest are cut off.
    reports.Resize(std::remove_if(reports.begin(), reports.end(), goes) - reports.begin());
  });
}

Status ParticleFilterImpl(const GRImage_struct* source, GRImage_struct* destination,
                          bool eightConnected,
                          std::span<const ParticleRangeCriterion_struct> criteria,
                          bool rejectMatches) {
  if (source->type != OVRA_IMAGE_U8) return kTypeNotSupported;
  if (destination->type != OVRA_IMAGE_U8) return kTypesDiffer;
  // Without this, no particle would match and all would be erased.
  if (criteria.empty()) return CopyImagePixels(source, destination);
  return StatusOf([&] {
    TypedArray1D<ComplexParticleReport> reports;
    const ParticleRuns particles = ReportParticles(source, eightConnected, reports);
    // Bytes rather than bool, whose packed bits threads would share.
    std::vector<uint8_t> matches(particles.count());
    particles.InParallel(/*costOfRun=*/64 * criteria.size(), [&](int32_t begin, int32_t end) {
      for (int32_t i = begin; i < end; ++i) {
        for (const auto& criterion : criteria) {
          float value;
          ThrowIfError(ComputeParticleCoefficient(source, reports[i], criterion.measure, value));
          // No early end after a match, so that a later criterion with an unknown measure still
          // fails the call.
          matches[i] |= MeetsCriterion(value, criterion);
        }
      }
    });
    // Written only once all is measured: the destination may be the source, and an error above
    // must leave it alone.
    ThrowIfError(CopyImagePixels(source, destination));
    particles.InParallel(/*costOfRun=*/64, [&](int32_t begin, int32_t end) {
      for (int32_t i = begin; i < end; ++i) {
        // Without rejectMatches, those with 0 are erased; with it, those with 1.
        if (matches[i] == rejectMatches) PaintRuns(particles[i], destination, 0);
      }
    });
  });
}
