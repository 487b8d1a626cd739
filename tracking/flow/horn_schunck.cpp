// An iteration over the whole field would wait for memory. So a pass takes a narrow strip through
// several iterations at once, each a row behind the one before, within the first cache. Every
// iteration spoils one more column or row at a cut, so strips and bands overlap.
#include <atomic>
#include <bit>
#include <memory>

#include "frame/parallel.h"
#include "tracking/flow/dense.h"

namespace Tracking {
namespace {

// Limit for when the threshold alone is to stop the iterations, so that a field that keeps
// changing ends too.
constexpr uint32_t kMostIterationsToThreshold = 100'000;
// Relax takes columns in groups of this size. kStripWidth has to be a multiple of it, or the last
// group would run past the row.
constexpr int kLanes = 16;
constexpr int kDepth = 8;  // iterations of a pass
constexpr int kStripWidth = 128, kStripStep = kStripWidth - 2 * kDepth;

// One row of a strip.
struct alignas(64) Coefficients {
  float x[kStripWidth], y[kStripWidth], time[kStripWidth], inverse[kStripWidth];
};
struct alignas(64) Velocities {
  // A group of 16 floats, 64 bytes, precedes both u and v, so index -1 exists and both stay
  // aligned.
  float* u() { return values + kLanes; }
  float* v() { return u() + kStripWidth + kLanes; }

  float values[2 * (kLanes + kStripWidth) + kLanes];  // with room for the neighbours of the ends
};

// The columns worked on together. Those within kDepth of a cut may be spoiled by the end of a
// pass, so the valid range leaves them out. A field 245 wide gives strips at 0, 112 and 224, which
// keep columns 0 to 119, 120 to 231 and 232 to 244.
struct Strip {
  Strip(int index, int fieldWidth)
      : left(index * kStripStep),
        width(std::min(kStripWidth, fieldWidth - left)),
        isLast(left + width == fieldWidth),
        validBegin(index == 0 ? 0 : kDepth),
        validEnd(isLast ? width : width - kDepth) {}
  static int CountFor(int fieldWidth) {
    return 1 + DivideRoundingUp(std::max(fieldWidth - kStripWidth, 0), kStripStep);
  }

  // The constructor computes later members from earlier ones, so this order matters.
  int left, width;
  bool isLast;
  int validBegin, validEnd;
};

KERNEL void SetCoefficients(DerivativeRow from, Strip strip, float lambdaSquared,
                            Coefficients& out) {
  // Relax also computes the columns from the width up to the next multiple of 16; the zeros give
  // those defined coefficients.
  if (strip.width < kStripWidth) out = {};
  LANES for (std::ptrdiff_t i = 0; i < strip.width; ++i) {
    const float x = out.x[i] = from.x[strip.left + i] * 0.125f;
    const float y = out.y[i] = from.y[strip.left + i] * 0.125f;
    out.time[i] = from.time[strip.left + i];
    out.inverse[i] = 1 / (lambdaSquared + x * x + y * y);
  }
}

KERNEL_INLINE void RepeatEdges(Velocities& row, const Strip& strip) {
  for (float* values : {row.u(), row.v()}) {
    if (strip.left == 0) values[-1] = values[0];
    if (strip.isLast) values[strip.width] = values[strip.width - 1];
  }
}

// One step for a row, from iteration k of three rows to iteration k + 1. For a width of 17 it
// writes 32 columns, among them the place of the right neighbour, so RepeatEdges has to follow.
KERNEL_INLINE void Relax(Velocities& above, Velocities& row, Velocities& below,
                         const Coefficients& c, int width, Velocities& out) {
  for (std::ptrdiff_t first = 0; first < width; first += kLanes) {
    LANES_ROLLED for (int lane = 0; lane < kLanes; ++lane) {
      const std::ptrdiff_t i = first + lane;
      const float u = (row.u()[i + 1] + row.u()[i - 1] + above.u()[i] + below.u()[i]) * 0.25f;
      const float v = (row.v()[i + 1] + row.v()[i - 1] + above.v()[i] + below.v()[i]) * 0.25f;
      const float x = c.x[i], y = c.y[i], xy = x * y;
      out.u()[i] = u - (u * (x * x) + v * xy + x * c.time[i]) * c.inverse[i];
      out.v()[i] = v - (u * xy + v * (y * y) + y * c.time[i]) * c.inverse[i];
    }
  }
}

// Looks at the valid columns, as spoiled ones could report changes that aren't real.
KERNEL_INLINE bool Changes(Velocities& from, Velocities& to, const Strip& strip, double threshold) {
  int changes = 0;
  for (std::ptrdiff_t i = strip.validBegin; i < strip.validEnd; ++i) {
    changes |= std::abs(from.u()[i] - to.u()[i]) >= threshold;
    changes |= std::abs(from.v()[i] - to.v()[i]) >= threshold;
  }
  return changes;
}

struct Pass {
  VelocityField from, to;
  int iterations;
  double threshold;
};

// Bit k of `changing` is set once iteration k + 1 has changed a value by the threshold.
KERNEL void RunStrip(const Pass& pass, Strip strip, const Coefficients* coefficients, int begin,
                     int end, uint32_t& changing) {
  // Level k holds rows after k iterations, row y in slot y % 3. Three slots are enough, since a
  // step needs rows y - 1 to y + 1.
  Velocities rings[kDepth + 1][3] = {};
  const int depth = pass.iterations, lastRow = pass.from.x.height - 1;
  // `front` is the row being read, and iteration k + 1 works k + 1 rows behind it. The loop runs
  // on past the band until the last iteration has finished row end - 1.
  for (int front = std::max(begin - depth, 0); front < end + depth; ++front) {
    if (front <= lastRow) {
      Velocities& read = rings[0][front % 3];
      std::copy_n(&pass.from.x(strip.left, front), strip.width, read.u());
      std::copy_n(&pass.from.y(strip.left, front), strip.width, read.v());
      RepeatEdges(read, strip);
    }
    for (int k = 0; k < depth; ++k) {
      const int y = front - 1 - k;
      // Skips rows that don't exist or can't affect the band. With begin 100 and 8 iterations,
      // reading starts at row 92, the first iteration at 93 and the eighth at 100.
      if (y < std::max(begin - (depth - 1 - k), 0) || y > lastRow) continue;
      Velocities &row = rings[k][y % 3], &out = rings[k + 1][y % 3];
      Relax(rings[k][std::max(y - 1, 0) % 3], row, rings[k][std::min(y + 1, lastRow) % 3],
            coefficients[y], strip.width, out);
      RepeatEdges(out, strip);
      if (!(changing >> k & 1)) changing |= Changes(row, out, strip, pass.threshold) << k;
    }
    if (const int y = front - depth; y >= begin) {
      Velocities& done = rings[depth][y % 3];
      // The bands and the strips' valid columns don't overlap, so no two threads write the same
      // pixel.
      const int first = strip.validBegin, count = strip.validEnd - first;
      std::copy_n(done.u() + first, count, &pass.to.x(strip.left + first, y));
      std::copy_n(done.v() + first, count, &pass.to.y(strip.left + first, y));
    }
  }
}

struct StopRule {
  explicit StopRule(const OpticalFlowStopRule_struct& rule) {
    // A criterion counts if its bit is set and its value is above 0, which NaN is not. One that
    // counts is enough.
    const bool counts = rule.mode & OVRA_FLOW_STOP_AFTER_ITERATIONS && rule.iterations > 0;
    const bool compares = rule.mode & OVRA_FLOW_STOP_BELOW_THRESHOLD && rule.threshold > 0;
    ThrowUnless(rule.mode <= OVRA_FLOW_STOP_AT_EITHER && (counts || compares),
                kFlowBadStopCriterion);
    iterations = counts ? rule.iterations : kMostIterationsToThreshold;
    threshold = compares ? rule.threshold : 0;
  }

  uint32_t iterations;
  double threshold;  // 0: none
};

class Solver {
 public:
  Solver(const DenseFlowImages& images, const RectBounds& rectangle, float lambda)
      : width_(rectangle.right - rectangle.left),
        height_(rectangle.bottom - rectangle.top),
        strips_(Strip::CountFor(width_)),
        coefficients_(new Coefficients[size_t(strips_) * height_]),
        spare_(std::make_unique_for_overwrite<float[]>(size_t{2} * width_ * height_)) {
    ParallelRows(height_, strips_ * sizeof(Coefficients), [&](int begin, int end) {
      std::vector<float> values(size_t{3} * width_);
      const DerivativeRow row{&values[0], &values[width_], &values[size_t{2} * width_]};
      for (int y = begin; y < end; ++y) {
        ComputeDerivatives(images, rectangle, y, row);
        // Columns shared by two strips are stored twice, so that the rows of a strip lie one after
        // another in memory.
        for (int i = 0; i < strips_; ++i)
          SetCoefficients(row, {i, width_}, lambda * lambda, CoefficientsOf(i)[y]);
      }
    });
  }

  void Iterate(VelocityField field, const StopRule& rule) const {
    const size_t pixels = size_t(width_) * height_;
    Pass pass{
        .from = field,
        .to = {{&spare_[0], width_, width_, height_}, {&spare_[pixels], width_, width_, height_}},
        .iterations = 0,
        .threshold = rule.threshold};
    // The swap also runs after `continue`, so `from` has the newest result at the start of each
    // round and after the loop.
    for (uint32_t left = rule.iterations; left > 0; std::swap(pass.from, pass.to)) {
      pass.iterations = int(std::min<uint32_t>(left, kDepth));
      left -= pass.iterations;
      // Trailing ones are iterations that still changed something: 0b0111 gives 4, the first quiet
      // one, and later bits are ignored. Eight ones in a pass of 8 give 9, and the loop goes on.
      const int settledAt = std::countr_one(Run(pass)) + 1;
      if (settledAt > pass.iterations) continue;
      left = 0;
      // If the pass went beyond the settled iteration, it is run again up to that one. This works
      // because a pass leaves `from` unchanged.
      if (std::exchange(pass.iterations, settledAt) != settledAt) Run(pass);
    }
    // After an odd number of passes the result lies in spare_ and has to be copied back.
    if (pass.from.x.first == field.x.first) return;
    const auto same = [](float value) { return value; };
    ParallelMapPixels(field.x, same, pass.from.x);
    ParallelMapPixels(field.y, same, pass.from.y);
  }

 private:
  Coefficients* CoefficientsOf(int strip) const { return &coefficients_[size_t(strip) * height_]; }

  // Returns a bit for each iteration after which the next is due.
  uint32_t Run(const Pass& pass) const {
    // Without a threshold the bits are all set, which skips the comparisons and puts settledAt at
    // 33, beyond any pass.
    std::atomic<uint32_t> changing = pass.threshold > 0 ? 0 : UINT32_MAX;
    ParallelRows(height_, strips_ * sizeof(Coefficients) * pass.iterations,
                 [&](int begin, int end) {
                   // Bits found by other bands save comparisons. Bits are added and not removed,
                   // so the outcome doesn't depend on timing.
                   uint32_t seen = changing;
                   for (int i = 0; i < strips_; ++i)
                     RunStrip(pass, {i, width_}, CoefficientsOf(i), begin, end, seen);
                   changing |= seen;
                 });
    return changing;
  }

  int width_, height_, strips_;
  std::unique_ptr<Coefficients[]> coefficients_;
  std::unique_ptr<float[]> spare_;  // a second velocity field
};

}  // namespace

void OpticalFlowHornSchunckImpl(const DenseFlowImages& images, bool usePrevious, float lambda,
                                const OpticalFlowStopRule_struct& stopRule) {
  RunDenseMethod(images, [&] {
    const GRImage_struct* frame = images.previous;
    RequireFrameTypes(images);
    RequireVelocityTypes(images.velocityX, images.velocityY);
    ThrowUnless(HasPixels(frame) && SameSize(frame, images.current), kSizesDiffer);
    ThrowUnless(
        !usePrevious || (SameSize(frame, images.velocityX) && SameSize(frame, images.velocityY)),
        kSizesDiffer);
    const StopRule rule(stopRule);
    ThrowUnless(lambda > 0, kFlowBadSmoothness);
    const RectBounds rectangle = ProcessingRectangle(frame, images.roi);
    // Built before the velocity images are resized or written, so a lack of memory here leaves
    // them as they were.
    const Solver solver(images, rectangle, lambda);
    if (!usePrevious) {
      SizeVelocities(images);
      // The empty rectangle clears the images entirely, so the iterations start from 0 and pixels
      // outside the region stay 0. With usePrevious those outside keep their values.
      ClearVelocitiesAround({}, images);
    }
    if (IsEmpty(rectangle)) return;

    const VelocityField field = VelocitiesIn(images, rectangle);
    // The iterations average neighbouring components, which needs Cartesian values.
    if (images.polar && usePrevious) VelocityFromPolar(field);
    solver.Iterate(field, rule);
    if (images.polar) VelocityToPolar(field);
  });
}

}  // namespace Tracking
