// Measures the particles of an encoding one after the other:
//
//   const auto context = NewMeasurementContext(encoding);
//   context->Select(particle);
//   const double area = ComputeMeasurement(*context, OVRA_PARTICLE_AREA);
//
// Quantities come in groups, each worked out when it is first needed for the selected particle.
// A context serves one thread and must not outlive the encoding. Failures are thrown.
#pragma once

#include <memory>
#include <optional>

#include "calibration/view/view.h"
#include "operators/similarity/shape_moments.h"
#include "ovra/particle_measurements.h"
#include "particles/encoding/encoding.h"
#include "particles/measurement/contour.h"
#include "particles/measurement/hull.h"

class ParticleMeasurementContext {
 public:
  struct Extent {
    double area, sumX, sumY, left, top, right, bottom;
  };
  struct Moments {
    SpatialMoments raw, central, normalised;
    HuInvariants invariants;
  };
  struct Hull {
    double area, perimeter;
  };

  virtual ~ParticleMeasurementContext() = default;
  void Select(int32_t particle);

  // In the units of the context.
  const Extent& extent() {
    return Once(extent_, [&] { return ComputeExtent(); });
  }
  const Moments& moments() {
    return Once(moments_, [&] { return ComputeMoments(); });
  }
  const Hull& hull() {
    return Once(hull_, [&] { return ComputeHull(); });
  }
  const FeretDiameter& feret() {
    return Once(feret_, [&] { return ComputeFeret(); });
  }
  double perimeter() {
    return Once(perimeter_, [&] { return ComputePerimeter(); });
  }
  double holesArea() {
    return Once(holesArea_, [&] { return ComputeHolesArea(); });
  }
  double holesPerimeter() {
    return Once(holesPerimeter_, [&] { return ComputeHolesPerimeter(); });
  }
  double imageArea() {
    return Once(imageArea_, [&] { return ComputeImageArea(); });
  }
  virtual PointDouble FirstPixel() const { return PixelCentre({runs_[0].begin, runs_[0].y}); }
  // Of all runs along the rows, and of all down the columns.
  virtual PointDouble SummedRunLengths() {
    const double pixels = extent().area;
    return {pixels, pixels};
  }
  // False once a corner of the particle's boundaries was met where the calibration does not hold.
  bool calibrationValid() const { return calibrationValid_; }

  // In pixels.
  PixelRuns runs() const { return runs_; }
  uint32_t holeCount() { return HasOneRunPerRow(runs_) ? 0 : graph().holeCount(); }
  int64_t verticalSegments() {
    return Once(verticalSegments_, [&] { return CountVerticalSegments(runs_); });
  }
  const PixelRun& longestRun() {
    return Once(longestRun_, [&] { return FindLongestRun(); });
  }

 protected:
  explicit ParticleMeasurementContext(const ParticleEncoding& encoding) : encoding_(encoding) {}

  virtual Extent ComputeExtent() = 0;
  virtual Moments ComputeMoments() = 0;
  virtual Hull ComputeHull() = 0;
  virtual FeretDiameter ComputeFeret() = 0;
  virtual double ComputePerimeter() = 0;
  virtual double ComputeHolesArea() = 0;
  virtual double ComputeHolesPerimeter() = 0;
  virtual double ComputeImageArea() = 0;
  // Another particle has been selected.
  virtual void Forget() {}

  template <class T>
  static const T& Once(std::optional<T>& group, auto compute) {
    if (!group) group = compute();
    return *group;
  }
  static Moments AllMoments(const SpatialMoments& aboutOrigin, PointDouble origin);

  const RunGraph& graph();
  std::span<const RunEnd> holes();
  // Valid until the next call.
  std::span<const Point_struct> Corners(RunEnd start) {
    return tracer_.Trace(runs_, graph(), start);
  }
  // The same for a shape that is no particle of the encoding.
  std::span<const Point_struct> OutlineOf(PixelRuns shape);

  const ParticleEncoding& encoding_;
  bool calibrationValid_ = true;

 private:
  PixelRun FindLongestRun();

  PixelRuns runs_;
  bool filled_ = false, linked_ = false;
  std::optional<Extent> extent_;
  std::optional<Moments> moments_;
  std::optional<Hull> hull_;
  std::optional<FeretDiameter> feret_;
  std::optional<double> perimeter_, holesArea_, holesPerimeter_, imageArea_;
  std::optional<int64_t> verticalSegments_;
  std::optional<PixelRun> longestRun_;
  std::optional<std::span<const RunEnd>> holes_;

  RunGraph graph_, otherGraph_;
  CornerTracer tracer_;
  std::vector<uint32_t> chainTops_;
};

// Measures in real-world units if the view is calibrated, and else in pixels.
std::unique_ptr<ParticleMeasurementContext> NewMeasurementContext(
    const ParticleEncoding& encoding, const ImageCalibrationView& view = {});

// `id` is a ParticleMeasurement_enum; any other fails with kBadParticleMeasurement.
double ComputeMeasurement(ParticleMeasurementContext& particle, uint32_t id);
