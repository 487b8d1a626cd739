/*
 * Exports averages, minima, maxima and comparisons to C callers. The ovra functions have one entry
 * for two images and one for a constant, while GW_Compare covers both forms and selects the
 * operation by number. They all end in Compare, which chooses the form by whether a second image
 * is present. Numbers from callers become operations through After, so they must be checked or
 * clamped before that.
 */
#include "gw/comparison.h"
#include "ovra/comparison.h"

#include <algorithm>

#include "frame/calls/export.h"
#include "operators/pixelwise/comparison.h"

namespace {

using enum PixelOperation;

// The operation on two images `count` places after `start`.
PixelOperation After(PixelOperation start, uint32_t count) {
  // Steps by two because the form for a constant sits between one operation on two images and the
  // next. A count of 3 therefore moves six places; inserting a single enumerator would shift every
  // later choice.
  return PixelOperation(uint32_t(start) + 2 * count);
}

Step KnownRule(uint32_t rule) {
  // The rule is unsigned, so a negative number from a C caller arrives as a huge one and fails the
  // same test.
  return Require(rule <= OVRA_ZERO_WHERE_GREATER, kBadComparisonOperator);
}

// `operation` is in its form for two images; without `second`, the constant counts.
Status Compare(PixelOperation operation, const GRImage_struct* first, const GRImage_struct* second,
               GRImage_struct* destination, float constant = 0) {
  // Without a second image the constant form is used; with one, the default constant of 0 is not
  // looked at. Promotion is allowed only where swapping the images would not change the result.
  return CompareOperatorImpl(first, second, destination, constant,
                             second ? operation : ConstantForm(operation),
                             TakesEitherOrder(operation));
}

}  // namespace

extern "C" int ovraAverage(GRImage_struct* destination, const GRImage_struct* first,
                           const GRImage_struct* second) {
  return CCall(40106, {Read(first), Read(second), Write(destination)},
               [&] { return Compare(kAverage, first, second, destination); });
}

extern "C" int ovraAverageConstant(GRImage_struct* destination, const GRImage_struct* source,
                                   PixelValue value) {
  return CCall(319, {Read(source), Write(destination)},
               [&] { return Compare(kAverage, source, nullptr, destination, value.grey); });
}

extern "C" int ovraMin(GRImage_struct* destination, const GRImage_struct* first,
                       const GRImage_struct* second) {
  return CCall(40104, {Read(first), Read(second), Write(destination)},
               [&] { return Compare(kMinimum, first, second, destination); });
}

extern "C" int ovraMinConstant(GRImage_struct* destination, const GRImage_struct* source,
                               PixelValue value) {
  return CCall(322, {Read(source), Write(destination)},
               [&] { return Compare(kMinimum, source, nullptr, destination, value.grey); });
}

extern "C" int ovraMax(GRImage_struct* destination, const GRImage_struct* first,
                       const GRImage_struct* second) {
  return CCall(40105, {Read(first), Read(second), Write(destination)},
               [&] { return Compare(kMaximum, first, second, destination); });
}

extern "C" int ovraMaxConstant(GRImage_struct* destination, const GRImage_struct* source,
                               PixelValue value) {
  return CCall(321, {Read(source), Write(destination)},
               [&] { return Compare(kMaximum, source, nullptr, destination, value.grey); });
}

extern "C" int ovraCompare(GRImage_struct* destination, const GRImage_struct* first,
                           const GRImage_struct* second, uint32_t rule) {
  // After is called inside the closure and KnownRule stands among the steps, so an unknown rule is
  // meant to end the call before it is turned into an operation.
  return CCall(284, {Read(first), Read(second), Write(destination), KnownRule(rule)},
               [&] { return Compare(After(kZeroWhereLess, rule), first, second, destination); });
}

extern "C" int ovraCompareConstant(GRImage_struct* destination, const GRImage_struct* source,
                                   PixelValue value, uint32_t rule) {
  return CCall(338, {Read(source), Write(destination), KnownRule(rule)}, [&] {
    return Compare(After(kZeroWhereLess, rule), source, nullptr, destination, value.grey);
  });
}

extern "C" void GW_Compare(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                           GW_GRImage_struct* destination, int32_t operation, float constant,
                           GW_Error_struct* error) {
  // Unlike ovraCompare, this clamps a number outside 0 to 7 instead of refusing it: -1 selects
  // kAverage, and 9 the same operation as 7. Counting starts at kAverage, so the numbers are not
  // those of ovraCompare.
  const PixelOperation chosen = After(kAverage, std::clamp(operation, 0, 7));
  GWCall(80, error, {Read(first), ReadIfGiven(second), WriteOrInPlace(destination)},
         [&](auto* a, auto* b, auto* to) { return Compare(chosen, a, b, to, constant); });
}
