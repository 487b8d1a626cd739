/*
 * Passes the points and scale of a sample set, and a block of float vectors that is only checked
 * on loading. Saving writes zeros for both the vectors and their scalar products, which agree with
 * each other; the loaded vectors are compared with their products and then dropped. The set's
 * derivatives therefore have to be filled in by the caller afterwards.
 */
#include "patternmatching/store/stored_sample_set.h"

#include "platform/kernels/vector_sums.h"

namespace PatternMatching {
namespace {

using Products = std::array<double, 6>;  // gx gx, gx gy, gy gy, r gx, r gy, r r

std::vector<float> LoadVector(PropertyExchange& exchange, size_t count) {
  std::vector<float> vector;
  ExchangeElements(exchange, vector, count);
  return vector;
}

// Passes the vectors, and tells whether they have these products.
bool VerifyTemplateScalarProducts(PropertyExchange& exchange, size_t count, bool withRotation,
                                  const Products& stored) {
  constexpr double kTolerance = 1e-6;
  const size_t bytes = count * sizeof(float);
  // The block is one skipped vector, gx, gy and three skipped ones, then with rotation r and three
  // more: 6 or 10 in all, the numbers used for saving.
  exchange.Advance(bytes);
  const std::vector<float> gx = LoadVector(exchange, count), gy = LoadVector(exchange, count);
  exchange.Advance(3 * bytes);
  const std::vector<float> r = LoadVector(exchange, withRotation ? count : 0);
  exchange.Advance(withRotation ? 3 * bytes : 0);
  const Products found{DotProductF32(gx, gx), DotProductF32(gx, gy), DotProductF32(gy, gy),
                       DotProductF32(r, gx),  DotProductF32(r, gy),  DotProductF32(r, r)};
  // The tolerance is relative to the stored product: 2000 allows a difference of 0.002, and 0
  // allows none.
  return std::ranges::equal(stored, found, [](double a, double b) {
    return std::abs(a - b) <= std::abs(a * kTolerance);
  });
}

}  // namespace

bool ExchangeTemplateSampleSet(PropertyExchange& exchange, TemplateSampleSet& set, int width,
                               int height) {
  int32_t count = int32_t(set.points.size()), columns = count, rows = 1, hasPoints = 1;
  int32_t hasVectors[6] = {1, 1, 1, 1, 1, 1}, hasRotation = set.hasRotation(), flags[3] = {};
  int32_t isFilled = 1, padding = 0;
  Products products{};
  exchange(count, columns, rows, hasPoints, set.scale, hasVectors, hasRotation, flags, products,
           isFilled, padding);
  const Status damaged = hasRotation ? kPatternBadRotationRefinement : kPatternBadShiftRefinement;
  // Multiplies in 64 bits, so a large width and height cannot overflow.
  ThrowUnless(count > 0 && count <= int64_t{width} * height && count == columns && rows == 1 &&
                  set.scale > 0,
              damaged);

  exchange.Require(count, sizeof(Point_struct));
  if (exchange.IsLoading()) set.points.resize(count);
  for (Point_struct& point : set.points) {
    exchange(point);
    ThrowUnless(point.x >= 0 && point.x < width && point.y >= 0 && point.y < height,
                kNoPatternTemplate);
  }
  if (exchange.IsLoading()) {
    ThrowUnless(VerifyTemplateScalarProducts(exchange, count, hasRotation, products), damaged);
  } else {
    ExchangeZeros(exchange, (hasRotation ? 10 : 6) * sizeof(float) * count);
  }
  // Lets the caller refuse a set of the wrong sort.
  return hasRotation;
}

}  // namespace PatternMatching
