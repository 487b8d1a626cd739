/*
 * Computes the basic quantities of one particle in pixel units, from its runs, its corner outlines
 * and its hull. The base class holds the encoding and gives access to the runs, holes and graph of
 * the particle; the overrides here compute from these. Runs come in raster order with `end`
 * outside, on which the bounds rely.
 */
#include "particles/measurement/context_kinds.h"

namespace {

class PixelContext final : public ParticleMeasurementContext {
 public:
  explicit PixelContext(const ParticleEncoding& encoding) : ParticleMeasurementContext(encoding) {}

 private:
  Extent ComputeExtent() override {
    int64_t area = 0;
    double twiceSumX = 0, sumY = 0;
    int left = INT32_MAX, right = 0;
    for (const auto [begin, end, y] : runs()) {
      const int64_t length = end - begin;
      area += length;
      // The sum of x over a run, doubled to stay whole: for columns 2 to 4 it is 3 * (2 + 5 - 1) =
      // 18, half of which is 2 + 3 + 4.
      twiceSumX += double(length * (int64_t{begin} + end - 1));
      sumY += double(length * y);
      left = std::min(left, begin);
      right = std::max(right, end);
    }
    const double top = runs().front().y, bottom = runs().back().y + 1;
    return {double(area), twiceSumX / 2, sumY, double(left), top, double(right), bottom};
  }

  Moments ComputeMoments() override {
    ShapeMoments shape;
    for (const auto [begin, end, y] : runs()) shape.AddRun(begin, end, y);
    return AllMoments(shape.aboutFirstPixel(), FirstPixel());
  }

  Hull ComputeHull() override {
    const PixelRuns rows = hulls_.HullParticle(runs());
    int64_t area = 0;
    for (const PixelRun& row : rows) area += row.length();
    return {double(area), ComputeSampledPerimeter(OutlineOf(rows))};
  }

  FeretDiameter ComputeFeret() override { return FindMaxFeretPair(hulls_.CornerHull(runs())); }

  double ComputePerimeter() override {
    return ComputeSampledPerimeter(Corners(RunGraph::kStartOfOutline));
  }

  // Each left end on a hole's boundary has a gap of that hole before it.
  double ComputeHolesArea() override {
    // For a hole at column 1 between runs that end at 1 and begin at 2, the walk adds 2 and takes
    // off 1, which leaves 1 pixel. Particles inside the hole are not on its boundary, so their
    // pixels count as part of it.
    int64_t area = 0;
    for (const RunEnd start : holes()) {
      graph().Walk(start, [&](RunEnd place, RunEnd) {
        const PixelRun& run = runs()[place.run()];
        area += place.left() ? run.begin : -run.end;
      });
    }
    return double(area);
  }

  double ComputeHolesPerimeter() override {
    double sum = 0;
    for (const RunEnd start : holes()) sum += ComputeSampledPerimeter(Corners(start));
    return sum;
  }

  // Widened before multiplying, so that the product cannot overflow an int.
  double ComputeImageArea() override { return double(encoding_.width()) * encoding_.height(); }

  HullFinder hulls_;
};

}  // namespace

std::unique_ptr<ParticleMeasurementContext> NewPixelContext(const ParticleEncoding& encoding) {
  return std::make_unique<PixelContext>(encoding);
}
