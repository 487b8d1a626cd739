/*
 * Stretches grey levels along one of seven curves. MathTransformImpl settles the method and both
 * ranges and packs them into a Stretch. Float pixels then go through the curve one by one, while
 * integer types get a table with the curve worked out once per level, which the lookup kernel
 * applies. WithCurve supplies the curve to both, as an argument of a generic lambda, so the choice
 * of method is made once and not per pixel.
 */
#include "operators/levels/math_transform.h"

#include <cmath>
#include <vector>

#include "operators/levels/lookup.h"
#include "operators/pixelwise/masked_transform.h"

namespace {

using Method = MathTransformMethod_enum;

// Calls body(curve). curve(u) is `height` at u = `end`, and 0 at u = 0 or, for the methods that
// StartsAtOne, at u = 1. Squares are formed in the precision of Real.
template <class Real, class Body>
void WithCurve(Method method, double end, double height, double power, Body body) {
  // Divides by the shape's own value at `end`, so a shape needs only the right zero, not the right
  // height. That value is worked out once, when the curve is built.
  const auto scaled = [&](auto shape) {
    body([=, atEnd = shape(end)](double u) { return shape(u) * height / atEnd; });
  };
  switch (method) {
    case OVRA_TRANSFORM_LINEAR:
      return scaled([](double u) { return u; });
    case OVRA_TRANSFORM_LOG:
      return scaled([](double u) { return std::log(u); });
    case OVRA_TRANSFORM_EXP: {
      // 10^(u / 100), relative to its value at the end: a 16-bit range would overflow it.
      const auto growth = [=](double u) { return std::exp((u - end) * 0.02302585092994046); };
      return scaled([=, atOne = growth(1)](double u) { return growth(u) - atOne; });
    }
    case OVRA_TRANSFORM_SQUARE:
      return body([=](double u) {
        const Real linear = Real(u * height / end);
        return linear * linear / height;
      });
    case OVRA_TRANSFORM_SQRT:
      return scaled([](double u) { return std::sqrt(u); });
    case OVRA_TRANSFORM_POWER:
    case OVRA_TRANSFORM_ROOT:
      // A root is the power 1 / power. With power 2 and end 256, u = 64 gives (8 - 1) * 255 / (16
      // - 1) = 119.
      if (method == OVRA_TRANSFORM_ROOT) power = 1 / power;
      return scaled([=](double u) { return std::exp(power * std::log(u)) - 1; });
  }
}

// Must agree with the shapes in WithCurve: the logarithm, the exponential and both powers are 0 at
// u = 1. The last comparison relies on the power and the root being the highest enumerators.
bool StartsAtOne(Method method) {
  return method == OVRA_TRANSFORM_LOG || method == OVRA_TRANSFORM_EXP ||
         method >= OVRA_TRANSFORM_POWER;
}

struct Stretch {
  Method method;
  float power;
  float low, high;    // the input range
  float bottom, top;  // the output range
};

void TransformFloats(const PixelOperationRecord& record, const Stretch& s) {
  // Here u is the plain distance from `low`, without the shift by one that the table uses. The
  // logarithm is therefore negative for u below 1, and Limited lifts the level to `bottom`.
  WithCurve<float>(s.method, double{s.high} - s.low, s.top - s.bottom, s.power, [&](auto curve) {
    MapUnderMask<float>(record, [=](float pixel) {
      const float level = float(curve(double{pixel} - s.low)) + s.bottom;
      // Choices that become selects, as in equalisation: branches would be slower.
      const float inside = Limited(level, s.bottom, s.top);
      // A NaN fails both comparisons below as well, so it comes out unchanged.
      const float insideOrNaN = pixel == pixel ? inside : pixel;
      const float notBelow = pixel >= s.high ? s.top : insideOrNaN;
      // Tested last, so `bottom` wins when a pixel is both at or below `low` and at or above
      // `high`.
      return pixel <= s.low ? s.bottom : notBelow;
    });
  });
}

template <class T>
void TransformIntegers(const PixelOperationRecord& record, const Stretch& s) {
  std::vector<int16_t> table(LookupTableSize(record.firstType));
  // First a plain step at `high`, for the levels that the curve does not overwrite. It is also the
  // whole result when the range is empty or reversed. Negative levels wrap to the upper half of
  // the table, -1 to entry 65535.
  for (int value = int(s.bottom); value <= int(s.top); ++value)
    table[uint16_t(value)] = int16_t(int(value < int(s.high) ? s.bottom : s.top));

  const int count = int((1 - s.low) + s.high), first = StartsAtOne(s.method);
  // The square root, too, reaches the top at `count`, which is a step beyond its last level.
  const int end = first || s.method == OVRA_TRANSFORM_SQRT ? count : count - 1;
  // The conversion to T drops the fraction, so 0.5 makes it round. The linear curve is truncated
  // instead: 75 in 50..100 gives 25 * 255 / 50 = 127.5, stored as 127.
  const double offset = s.bottom + (s.method == OVRA_TRANSFORM_LINEAR ? 0 : 0.5);
  if (count > 1) {
    WithCurve<double>(s.method, end, s.top - s.bottom, s.power, [&](auto curve) {
      for (int k = 0; k < count; ++k) {
        // fmax also turns a NaN from the curve into 0, which leaves the level at the bottom.
        const double level = offset + std::fmax(curve(k + first), 0);
        table[uint16_t(Saturate<T>(float(k) + s.low))] = int16_t(Saturate<T>(level));
      }
    });
  }
  ThrowIfError(ApplyLookupTable16Kernel(record, table.data()));
}

}  // namespace

Status MathTransformImpl(const GRImage_struct* source, const GRImage_struct* mask,
                         GRImage_struct* destination, int32_t method, PixelValueRange range,
                         float power) {
  if (!IsGrey(source->type)) return kTypeNotSupported;
  const auto known = Method(std::clamp<int32_t>(method, 0, OVRA_TRANSFORM_ROOT));
  return StatusOf([&] {
    TransformUnderMask(source, mask, destination, [&](const PixelOperationRecord& record) {
      const PixelValueRange output = OutputRangeOf(record);
      const PixelValueRange input = range.minimum == 0 && range.maximum == 0 ? output : range;
      // Limiting the input keeps table indices within the type. In U8 a range of (300, -20)
      // becomes 255..0, which is reversed and so ends as the plain step.
      const auto limited = [&](float value) {
        return Limited(value, output.minimum, output.maximum);
      };
      const Stretch stretch{
          known,          power,         limited(input.minimum), limited(input.maximum),
          output.minimum, output.maximum};
      if (source->type == OVRA_IMAGE_FLOAT) return TransformFloats(record, stretch);
      ForIntegerType(source->type,
                     [&]<class P>(P) { TransformIntegers<ValueOf<P>>(record, stretch); });
    });
  });
}
