/*
 * Computes averages, minima, maxima and comparisons that set pixels to zero, on grey images.
 * CompareOperatorImpl packs the request into a record and CombineImages gets
 * CopyCompareOperatorArgs to run it. That function picks the pixel type, after which a constant is
 * turned into a constant pixel so that both forms share the loops in ImageRows.
 */
#include "operators/pixelwise/comparison.h"

#include <concepts>
#include <functional>
#include <utility>

#include "operators/pixelwise/pixel_rows.h"

namespace {

using enum PixelOperation;

KERNEL_INLINE float Mean(float a, float b) { return (a + b) * 0.5f; }

// Rounded down, without leaving the width of T.
template <class T>
KERNEL_INLINE T Mean(T a, T b) {
  // Adds the bits both share to half of those that differ, so no carry is lost: for 5 and 8 that
  // is 0 + (13 >> 1) = 6.
  return (a & b) + (T(a ^ b) >> 1);
}

template <std::unsigned_integral T>
KERNEL_INLINE T MeanRoundedUp(T a, T b) {
  // The sum is formed in int, so 255 and 254 give 510 >> 1 = 255 without wrapping.
  return (a + b + 1) >> 1;
}

template <class T>
void AverageRows(const RowWork& work) {
  if constexpr (std::is_unsigned_v<T>) {
    // Bytes round up in both forms, uint16_t only against a constant; what remains rounds down.
    if (sizeof(T) == 1 || work.constantPixel)
      return MapRows<T>(work, [](T a, T b) { return MeanRoundedUp(a, b); });
  }
  MapRows<T>(work, [](T a, T b) { return Mean(a, b); });
}

template <class T, class Relation>
void ZeroWhere(const RowWork& work, Relation holds) {
  MapRows<T>(work, [holds](T a, T b) { return holds(a, b) ? T(0) : a; });
}

template <class T>
void ImageRows(const RowWork& work) {
  switch (work.operation) {
    case kAverage:
      return AverageRows<T>(work);
    case kMinimum:
      // With a NaN on either side the comparison is false and a stays; the maximum behaves alike.
      return MapRows<T>(work, [](T a, T b) { return b < a ? b : a; });
    case kMaximum:
      return MapRows<T>(work, [](T a, T b) { return b > a ? b : a; });
    case kZeroWhereLess:
      return ZeroWhere<T>(work, std::less{});
    case kZeroWhereLessOrEqual:
      return ZeroWhere<T>(work, std::less_equal{});
    case kZeroWhereEqual:
      return ZeroWhere<T>(work, std::equal_to{});
    case kZeroWhereGreaterOrEqual:
      return ZeroWhere<T>(work, std::greater_equal{});
    default:
      return ZeroWhere<T>(work, std::greater{});
  }
}

template <class T>
void IntegerConstantRows(const RowWork& work) {
  const int32_t constant = GreyConstantOf(work);
  const PixelOperation operation = ImageForm(work.operation);
  // Limiting the constant does not change a minimum or maximum: no byte exceeds 255, so 300 acts
  // the same.
  if (std::in_range<T>(constant) || operation == kMinimum || operation == kMaximum)
    return ImageRows<T>(work.Against(Saturate<T>(constant)));
  // Averaged in 32 bits and limited afterwards: a byte of 100 with 300 gives 200, where limiting
  // first would give 178.
  if (operation == kAverage)
    return MapRows<T>(work, [constant](T a) { return Saturate<T>(Mean<int32_t>(a, constant)); });

  // Beyond the range of T a relation holds for every pixel or for none.
  const bool holds = constant > 0 ? operation < kZeroWhereEqual : operation > kZeroWhereEqual;
  // No pixel exceeds the maximum of T, so "less or equal" clears all of them and "greater" none.
  // Bytes compared as less than 300 all become 0.
  ImageRows<T>(work.Against(std::numeric_limits<T>::max(),
                            holds ? kZeroWhereLessOrEqual : kZeroWhereGreater));
}

template <class T>
void GreyRows(const RowWork& work) {
  if (OperationTakesTwoImages(work.operation)) return ImageRows<T>(work);
  if constexpr (std::is_integral_v<T>) {
    IntegerConstantRows<T>(work);
  } else {
    ImageRows<T>(work.Against(work.floatConstant));
  }
}

}  // namespace

Status CopyCompareOperatorArgs(const PixelOperationRecord& record) {
  if (record.operation > kZeroWhereGreaterConstant) return kSuccess;
  return StatusOf([&] {
    const RowWork work(record);
    ForGreyType(work.firstType, [&]<class P>(P) {
      // The exception does not leave this function; StatusOf turns it into the returned status.
      ThrowUnless(HoldsValuesOf(work.firstType, work.secondType), kTypesDiffer);
      GreyRows<ValueOf<P>>(work);
    });
  });
}

Status CompareOperatorImpl(const GRImage_struct* source, const GRImage_struct* operand,
                           GRImage_struct* destination, float constant, PixelOperation operation,
                           bool allowPromotion) {
  PixelOperationRecord request{.operation = operation};
  return CombineImages(source, operand, destination, allowPromotion, request.SetConstant(constant),
                       CopyCompareOperatorArgs);
}
