/*
 * Labels the source's particles, sums the moments of each and scores them by the distance between
 * their Hu invariants and the template's. Matches are numbered in label order, and the same
 * numbers link the reports to the painted pixels. Source and template are fully measured before
 * the destination is written, because it may be either of them.
 */
#include "operators/similarity/shape_match.h"

#include <cmath>
#include <optional>
#include <vector>

#include "frame/objects/image_holder.h"
#include "geometry/solvers/matrix.h"
#include "operators/labels/label.h"
#include "operators/similarity/shape_moments.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/rectangles.h"
#include "platform/services/runtime/large_lists.h"

namespace {

// Measures all set pixels as one shape. The labels are ignored, so separate parts count together
// and the choice of connectivity has no effect.
ShapeMoments MeasureTemplate(const GRImage_struct* image) {
  ThrowUnless(image->type == OVRA_IMAGE_U8, kTypeNotSupported);
  const LabelledRuns runs(image, /*eightConnected=*/false);
  const auto pixels = PixelsOf<PixelU8>(image);
  ShapeMoments shape;
  uint8_t usedBits = 0;
  for (int y = 0; y < runs.height(); ++y) {
    for (const LabelledRun& run : runs.row(y)) {
      for (int x = run.begin; x < run.end; ++x) usedBits |= pixels(x, y);
      shape.AddRun(run.begin, run.end, y);
    }
  }
  // The bits of all set pixels were joined with OR, so one other value is enough to fail: 1 and 2
  // give 3. A template without set pixels leaves 0, which passes here and is refused as empty by
  // the next check.
  ThrowUnless(usedBits <= 1, kShapeTemplateNotBinary);
  ThrowUnless(usedBits != 0, kShapeTemplateEmpty);
  return shape;
}

// Labels run from 1 to the count, so label - 1 is the index. One pass over the rows is enough, as
// runs of different particles may alternate within a row.
LargeVector<ShapeMoments> MeasureParticles(const LabelledRuns& particles) {
  LargeVector<ShapeMoments> shapes(particles.count());
  for (int y = 0; y < particles.height(); ++y) {
    for (const auto& [begin, end, label] : particles.row(y))
      shapes[label - 1].AddRun(begin, end, y);
  }
  return shapes;
}

double HuDistance(const HuInvariants& a, const HuInvariants& b) {
  return std::sqrt(SquaredDistance(a, b));
}

class ShapeScorer {
 public:
  // The distance to all zeros is the length of the template's invariants. An infinite tolerance is
  // not multiplied by it: a single pixel has invariants of 0, and infinity times 0 is NaN, which
  // would refuse every particle.
  ShapeScorer(const ShapeMoments& shape, const ShapeMatchOptions& options)
      : invariants_(shape.Invariants()),
        area_(shape.area()),
        anyArea_(options.scaleInvariant),
        limit_(std::isinf(options.tolerance) ? options.tolerance
                                             : options.tolerance * HuDistance(invariants_, {})) {}

  // 1 to 1000, or nothing for a particle that does not match.
  std::optional<double> Score(const ShapeMoments& particle) const {
    // Areas have to differ by less than a tenth.
    if (!anyArea_ && 10 * std::abs(particle.area() - area_) >= area_) return {};
    const double distance = HuDistance(invariants_, particle.Invariants());
    // Negated so that a NaN distance is refused too.
    if (!(distance <= limit_)) return {};
    // Both cases would make the formula below multiply 0 by infinity and return NaN.
    if (distance == 0 || std::isinf(limit_)) return 1000;
    // Falls in a straight line: with a limit of 4, a distance of 1 scores 3 x 999 / 4 + 1 = 750.25
    // and a distance of 4 scores 1. The minimum catches rounding above 1000.
    return std::min(1000.0, (limit_ - distance) * (999 / limit_) + 1);
  }

 private:
  HuInvariants invariants_;
  int64_t area_;
  bool anyArea_;
  double limit_;  // of the distance
};

// The casts let one body fill reports with whole or fractional coordinates; whole ones lose the
// fraction, so 3.5 becomes 3. The bounds are set afterwards because their type differs between the
// reports.
template <class Report>
Report ReportOf(const ShapeMoments& shape, double score) {
  using Coordinate = decltype(Report::centroid.x);
  const auto [x, y] = shape.Centroid();
  Report report{{}, {Coordinate(x), Coordinate(y)}, Saturate<int32_t>(shape.area()), score};
  if constexpr (std::is_same_v<Report, ShapeMatchReport2>) {
    report.bounds = shape.bounds();
  } else {
    report.bounds = RectOf(shape.bounds());
  }
  return report;
}

uint32_t LargestNumber(uint32_t type) {
  if (type == OVRA_IMAGE_U8) return UINT8_MAX;
  return type == OVRA_IMAGE_I16 ? INT16_MAX : UINT16_MAX;
}

template <class Report>
void MatchShapeCore(GRImage_struct* source, const GRImage_struct* templateImage,
                    GRImage_struct* destination, const ShapeMatchOptions& options,
                    TypedArray1D<Report>& reports) {
  ThrowUnless(source && templateImage && destination, kNotAnImage);
  // NaN fails this comparison and is refused like a negative number.
  ThrowUnless(options.tolerance >= 0, kBadShapeTolerance);
  const LabelledRuns particles = LabelParticlesCore(source, options.eightConnected);
  const ShapeScorer scorer(MeasureTemplate(templateImage), options);
  ThrowUnless(destination->type == source->type, kTypesDiffer);

  std::vector<Report> matches;
  std::vector<uint32_t> numbers;
  numbers.reserve(particles.count());
  for (const ShapeMoments& shape : MeasureParticles(particles)) {
    const std::optional<double> score = scorer.Score(shape);
    if (score) matches.push_back(ReportOf<Report>(shape, *score));
    // Holds an entry for every particle, 0 for those to be erased. If particles 1 and 3 of three
    // match, the entries are 1, 0, 2, and each number is one more than its report's index.
    numbers.push_back(score ? uint32_t(matches.size()) : 0);
  }

  // Stored before the destination changes, so that an exception here leaves that image as it was.
  reports.Assign(matches);
  if (matches.empty()) KeepOriginal(destination);  // the caller's empty list is allocated last
  PrepareDestination(source, destination);
  particles.Paint(destination, LargestNumber(destination->type), numbers);
  ForgetDeepGreys(destination);
}

}  // namespace

template <class Report>
Status MatchShapeImpl(GRImage_struct* source, const GRImage_struct* templateImage,
                      GRImage_struct* destination, const ShapeMatchOptions& options,
                      TypedArray1D<Report>& reports) {
  return StatusOf([&] { MatchShapeCore(source, templateImage, destination, options, reports); });
}
// The template's body is in this source file, so each report type that callers use has to be
// instantiated here.
template Status MatchShapeImpl(GRImage_struct*, const GRImage_struct*, GRImage_struct*,
                               const ShapeMatchOptions&, TypedArray1D<ShapeReport_struct>&);
template Status MatchShapeImpl(GRImage_struct*, const GRImage_struct*, GRImage_struct*,
                               const ShapeMatchOptions&, TypedArray1D<ShapeReport2_struct>&);
template Status MatchShapeImpl(GRImage_struct*, const GRImage_struct*, GRImage_struct*,
                               const ShapeMatchOptions&, TypedArray1D<ShapeMatchReport2>&);
