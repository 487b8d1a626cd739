/*
 * Judges how well a calibration fits the points it was learnt from. PerspectiveErrors treats a
 * perspective as a regression and gives a prediction interval at any pixel; microplanes bring the
 * fit of each plane along. From these come an error map with one value per pixel, a quality from 0
 * to 1000, statistics over the map and a distortion percentage. ErrorsOfLearning gives quality and
 * an optional map for one set of pairs, while ErrorsOfModel fills in the map and its statistics
 * from the stored views.
 */
#include "calibration/errors.h"

#include "calibration/data/map_points.h"
#include "calibration/lens/perspective.h"
#include "calibration/numeric/regression.h"
#include "frame/parallel.h"

namespace Calibration {
namespace {

using ErrorMap = std::vector<float>;

// Half widths are not negative, so ComputeErrorMapStatistics can tell these pixels by their sign.
constexpr float kOutsideRegion = -1;

// The map holds row after row: pixel (x, y) is at y * width + x.
std::shared_ptr<ErrorMap> NewMap(const CalibrationData& data, float value) {
  return std::make_shared<ErrorMap>(size_t(data.grid.width) * size_t(data.grid.height), value);
}

// Computes x' C x, with C by rows: k / N is the row and k % N the column. For N = 5 that makes 25
// terms.
template <size_t N>
KERNEL_INLINE double QuadraticForm(const std::array<double, N * N>& c,
                                   const std::array<double, N>& x) {
  double sum = 0;
#pragma GCC unroll 25
  for (size_t k = 0; k < N * N; ++k) sum += x[k / N] * x[k % N] * c[k];
  return sum;
}

// A perspective G from undistorted pixels to the plane, as a regression on its eight elements.
class PerspectiveErrors {
 public:
  // Each pair gives two equations, one for x and one for y, hence twice as many rows as pairs. The
  // pixels are undistorted first because G starts behind the lens.
  PerspectiveErrors(const Lens& lens, const ProjectiveMatrix& g, const PointPairList& pairs)
      : g_(g), rows_(2.0 * double(pairs.size())) {
    const Points pixels = Undistorted(lens, pairs.pixels);
    DenseMatrix design(int(rows_), 8);
    double misses = 0, sum = 0, squares = 0;
    for (int i = 0; i < int(pixels.size()); ++i) {
      const PointDouble q = pairs.real[i];
      misses += SquaredLength(Project(g, pixels[i]) - q);
      sum += q.x + q.y;
      squares += SquaredLength(q);
      for (int k = 0; k < kUsed; ++k) {
        design(2 * i, kColumns[0][k]) = Row(pixels[i], q.x)[k];
        design(2 * i + 1, kColumns[1][k]) = Row(pixels[i], q.y)[k];
      }
    }
    // The share of the scatter that G explains, with x and y pooled around one common mean. Misses
    // of 0.5 against a scatter of 100 give 995.
    quality_ = Limited(1000 * (1 - misses / (squares - sum * sum / rows_)), 0.0, 1000.0);
    const Status status = StatusOf([&] { KeepInverse(InvertNormalMatrix(design)); });
    ThrowIfError(status == kNoSolution ? kCalibrationNoSolution : status);
    constexpr int kFitted = 9;     // the eight elements, and a mean, which the half widths add
    // Four pairs make 8 rows and leave variance_ and t_ at 0. Five make 10 rows, which leaves one
    // degree of freedom.
    if (rows_ <= kFitted) return;  // the fit is exact
    // The scale of G counts here: it is the inverse of an H with H[8] = 1.
    variance_ = g[8] * g[8] * misses / (rows_ - kFitted);
    t_ = PredictionFactor(uint64_t(rows_ - kFitted));
  }

  double quality() const { return quality_; }

  // The half widths in x and y at an undistorted pixel.
  KERNEL_INLINE PointDouble At(PointDouble pixel) const {
    // Away from the learnt points there is no measured result, so the row is built with the one
    // that G predicts.
    const PointDouble q = Project(g_, pixel);
    const double x = QuadraticForm(inverse_[0], Row(pixel, q.x));
    const double y = QuadraticForm(inverse_[1], Row(pixel, q.y));
    return {PredictionIntervalHalfWidth(x, t_, variance_, rows_),
            PredictionIntervalHalfWidth(y, t_, variance_, rows_)};
  }

 private:
  // The equation of either coordinate has five of the eight elements.
  static constexpr int kUsed = 5, kColumns[2][kUsed] = {{0, 1, 2, 6, 7}, {3, 4, 5, 6, 7}};
  // One coordinate u = (ax + by + c) / (gx + hy + 1), multiplied out to ax + by + c - ugx - uhy =
  // u. That is linear in the five elements, and these are their factors, in the order of kColumns.
  static KERNEL_INLINE std::array<double, kUsed> Row(PointDouble p, double result) {
    return {p.x, p.y, 1, -result * p.x, -result * p.y};
  }
  // Picks from the 8 x 8 inverse the 5 x 5 part that a coordinate uses; the other elements have
  // the factor 0 in its equation. For axis 1, k = 3 takes element (3, 6).
  void KeepInverse(const DenseMatrix& inverse) {
    for (int axis = 0; axis < 2; ++axis) {
      for (int k = 0; k < kUsed * kUsed; ++k)
        inverse_[axis][k] = inverse(kColumns[axis][k / kUsed], kColumns[axis][k % kUsed]);
    }
  }

  ProjectiveMatrix g_;
  std::array<double, kUsed * kUsed> inverse_[2];
  double rows_, quality_, variance_ = 0, t_ = 0;
};

// The mean over the views.
std::shared_ptr<ErrorMap> MapOfPerspectives(const CalibrationData& data,
                                            std::span<const PerspectiveErrors> views) {
  // Steps behind a lens multiply the target's units, in which the views count.
  const bool hasSteps = data.mapping.HasLearntPlane() && data.mapping.HasLens();
  const PointDouble scale = hasSteps ? data.mapping.transform.scale : PointDouble{1, 1};
  const auto map = NewMap(data, 0);
  constexpr size_t kCostOfPixel = 64;
  const size_t width = data.grid.width;
  ParallelRows(data.grid.height, width * kCostOfPixel, [&](int begin, int end) {
    // Declared in here so that each band of rows has its own buffers.
    Points pixels(width), errors;
    for (int y = begin; y < end; ++y) {
      MakePoints(pixels, [y](int x) { return PixelCentre({x, y}); });
      data.mapping.lens.Undistort(pixels);
      const std::span<float> row = std::span(*map).subspan(y * width, width);
      for (const PerspectiveErrors& view : views) {
        // The assignment restores the undistorted pixels, which the view before has overwritten
        // with its errors.
        MapPoints(errors = pixels, [view](PointDouble p) { return view.At(p); });
        for (size_t x = 0; x < width; ++x)
          row[x] += float(PointLength({errors[x].x * scale.x, errors[x].y * scale.y}));
      }
      // There must be at least one view. ErrorsOfLearning passes one, and ErrorsOfModel returns
      // early when it has none.
      for (float& value : row) value /= float(views.size());
    }
  });
  return map;
}

// A plane counts with the mean goodness of its two coordinates: 0.99 and 0.97 give 0.98, or 980 if
// all planes are alike.
double QualityOfMicroplanes(const MicroplaneMapping& mapping) {
  double sum = 0;
  for (const LocalPlaneFit& fit : mapping.fits) sum += (fit.goodness.x + fit.goodness.y) / 2;
  return Limited(1000 * (sum / double(mapping.forward.points.size())), 0.0, 1000.0);
}

std::shared_ptr<ErrorMap> MapOfMicroplanes(const CalibrationData& data) {
  const auto map = NewMap(data, kOutsideRegion);
  if (!data.calibrationRegion) return map;
  const MicroplaneMapping& mapping = *data.mapping.microplane;
  constexpr size_t kCostOfPixel = 256;
  const size_t width = data.grid.width;
  ParallelRows(data.grid.height, width * kCostOfPixel, [&](int begin, int end) {
    for (int y = begin; y < end; ++y) {
      for (int x = 0; x < data.grid.width; ++x) {
        const PointDouble p = PixelCentre({x, y});
        if (!data.calibrationRegion->Contains(p)) continue;
        // The fit must be that of the plane which would map this pixel, so it is chosen by the
        // same search as in MapByNearestPlane. This needs fits in the order of the forward points.
        const LocalPlaneFit& fit = mapping.fits[mapping.forward.FindNearestPoint(p)];
        // The row (x, y, 1) belongs to the a, b and c of a plane. The variances of x and y are
        // added below, so one value covers both directions.
        const double leverage = QuadraticForm<3>(fit.normalInverse, {p.x, p.y, 1});
        (*map)[y * width + x] = float(PredictionIntervalHalfWidth(
            leverage, fit.t, fit.variance.x + fit.variance.y, fit.rows));
      }
    }
  });
  return map;
}

ErrorStatistics ComputeErrorMapStatistics(const ErrorMap& map) {
  double count = 0, sum = 0, maximum = 0, squares = 0;
  for (const float value : map) {
    // Written this way round, the test skips NaN as well as kOutsideRegion.
    if (!(value >= 0)) continue;
    ++count;
    sum += value;
    maximum = std::max<double>(maximum, value);
  }
  // With a single value the sum is already the mean, and a deviation would divide by 0.
  if (count < 2) return {sum, maximum, 0, 0};
  const double mean = sum / count;
  for (const float value : map) squares += value >= 0 ? (value - mean) * (value - mean) : 0;
  // A map of -1, 2 and 4 has two values that count: mean 3, maximum 4, deviation sqrt(2 / 1),
  // about 1.41. The last 0 is the distortion, which ErrorsOfModel sets.
  return {mean, maximum, std::sqrt(squares / (count - 1)), 0};
}

Points PredictLearnPoints(const Mapping& mapping, const ImageSampleRecord& view) {
  Points points = view.pairs->real;
  if (mapping.microplane) {
    for (PointDouble& p : points) p = mapping.microplane->InvertByNearestPlane(p);
    return points;
  }
  // A lens without a learnt plane has no common perspective, so each view is projected with its
  // own.
  points = Projected(mapping.perspective.value_or(view.mapping).H, points);
  mapping.lens.Distort(points);
  return points;
}

double ComputeDistortionPercentage(const CalibrationData& data,
                                   std::span<const ImageSampleRecord> views) {
  double sum = 0, count = 0;
  for (const ImageSampleRecord& view : views) {
    const Points predicted = PredictLearnPoints(data.mapping, view);
    for (size_t i = 0; i < predicted.size(); ++i) {
      const PointDouble measured = view.pairs->pixels[i];
      const double radius = PointLength(measured - data.ImageCentre());
      // A point in the very centre has no radius to relate its miss to. Elsewhere, a miss of 2
      // pixels at a radius of 400 counts as 0.5 percent.
      if (radius == 0) continue;
      sum += PointLength(measured - predicted[i]) / radius;
      ++count;
    }
  }
  return count > 0 ? sum / count * 100 : 0;
}

// The view of the plane or, for a lens without one, all that it was computed from.
std::vector<ImageSampleRecord> ViewsToJudge(const CalibrationData& data) {
  if (const ImageSampleRecord* view = data.PlaneView()) return {*view};
  if (data.mapping.HasLearntPlane() || !data.mapping.HasLens()) return {};
  // A copy, since the views that have no perspective are removed from it and the calibration must
  // keep them.
  std::vector<ImageSampleRecord> views = data.views;
  std::erase_if(views, [](const auto& view) { return view.mapping.G == ProjectiveMatrix{}; });
  return views;
}

}  // namespace

ErrorReport ErrorsOfLearning(const CalibrationData& data, const PointPairList& pairs) {
  const bool wanted = data.options.learnErrorMap;
  if (const auto& microplane = data.mapping.microplane)
    return {wanted ? MapOfMicroplanes(data) : nullptr, QualityOfMicroplanes(*microplane)};
  // Without microplanes there must be a perspective here; it is read unchecked.
  const PerspectiveErrors errors(data.mapping.lens, data.mapping.perspective->G, pairs);
  return {wanted ? MapOfPerspectives(data, {&errors, 1}) : nullptr, errors.quality()};
}

ErrorReport ErrorsOfModel(const CalibrationData& data) {
  return data.errors->Completed([&](ErrorReport& report) {
    const std::vector<ImageSampleRecord> views = ViewsToJudge(data);
    if (views.empty()) return;
    // Computed as double, so that a large grid cannot overflow, and compared before the map is
    // allocated. A grid of 4000 x 3000 needs 48,000,000 bytes.
    const double bytes = double(data.grid.width) * data.grid.height * sizeof(float);
    ThrowUnless(bytes <= data.mostBytes, kOutOfMemory);
    const Mapping& mapping = data.mapping;
    std::vector<PerspectiveErrors> fits;
    for (const ImageSampleRecord& view : views) {
      // Microplanes carry their own fits, so no perspective is fitted for them.
      if (mapping.microplane) break;
      fits.emplace_back(mapping.lens, mapping.perspective.value_or(view.mapping).G, *view.pairs);
    }
    const auto map = mapping.microplane ? MapOfMicroplanes(data) : MapOfPerspectives(data, fits);
    report.statistics = ComputeErrorMapStatistics(*map);
    // Has to follow the line above, which replaces all the statistics and sets this one to 0.
    report.statistics.distortionPercentage = ComputeDistortionPercentage(data, views);
    report.map = map;
  });
}

}  // namespace Calibration
