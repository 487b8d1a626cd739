/*
 * Applies arithmetic to the pixels of two images, or of one image and a constant.
 * RunArithmeticOperation turns a record into a RowWork and chooses by the first image's type
 * between GreyRows and ColourRows. Both end in MapRows, which gets a small function for one pixel
 * or channel. Where possible a constant becomes the second operand through Against, so that
 * ImageRows serves both forms. DivideImpl, which ImageArithmeticImpl also calls, fills the record
 * and passes RunArithmeticOperation to CombineImages as the step to run.
 */
#include "operators/arithmetic.h"

#include <array>
#include <utility>

#include "operators/arithmetic_rules.h"
#include "operators/pixel_rows.h"

namespace {

using enum PixelOperation;
using namespace rules;

// The range test rests on the order of the enumerators: one added between kAdd and kMulDiv counts
// as arithmetic at once.
bool IsArithmetic(PixelOperation operation) {
  return (operation >= kAdd && operation <= kMulDiv) || ImageForm(operation) == kAbsoluteDifference;
}

template <class T, class Real>
void MulDivRows(const RowWork& work, Real factor) {
  // The sign is -1, 0 or 1. A factor of -2.5 gives -1 for I16 but 1 for U8 and U16; a factor of 0
  // gives 0, except for U8, where it stays 1.
  Real sign = (factor > 0) - (factor < 0);
  if (work.firstType == OVRA_IMAGE_U8) sign = 1;
  if (work.firstType == OVRA_IMAGE_U16) sign = std::abs(sign);
  MapRows<T>(work, [=](T a, T b) { return MulDiv(a, b, factor, sign); });
}

// The pair of types decides on the factor and on the precision.
template <class T>
void MulDivRows(const RowWork& work) {
  const bool ignoresSign =
      work.firstType == OVRA_IMAGE_U8 || (IsColour(work.firstType) && IsGrey(work.secondType));
  const float factor = ignoresSign ? std::abs(work.floatConstant) : work.floatConstant;
  if constexpr (sizeof(T) == 2) {
    // This test comes first, so RGBU64 keeps the float constant whatever the second type is. Other
    // 16-bit pixels with a U8 second image take the integer constant instead.
    if (work.firstType == OVRA_IMAGE_RGBU64) return MulDivRows<T, double>(work, factor);
    if (work.secondType == OVRA_IMAGE_U8)
      return MulDivRows<T, double>(work, Saturate<int32_t>(work.integerConstant));
  }
  MulDivRows<T, float>(work, factor);
}

// An operation on two images whose pixels, or channels, are of type T.
template <class T>
void ImageRows(const RowWork& work) {
  switch (work.operation) {
    case kAdd:
      return MapRows<T>(work, [](T a, T b) { return Sum(a, b); });
    case kSubtract:
      return MapRows<T>(work, [](T a, T b) { return Difference(a, b); });
    case kMultiply:
      return MapRows<T>(work, [](T a, T b) { return Product(a, b); });
    case kDivide:
      if constexpr (std::is_integral_v<T>) {
        // Rounding to nearest needs whole-number pixels and two images of one type; other pairs go
        // on to Quotient.
        if (work.rounding == OVRA_ROUND_NEAREST && work.secondType == work.firstType)
          return MapRows<T>(work, [](T a, T b) { return NearestQuotient(a, b); });
      }
      return MapRows<T>(work, [](T a, T b) { return Quotient(a, b); });
    case kModulo:
      return MapRows<T>(work, [](T a, T b) { return Remainder(a, b); });
    case kMulDiv:
      return MulDivRows<T>(work);
    // RunArithmeticOperation lets nothing else through but the absolute difference. A constant
    // form that arrived here unconverted would also be computed as one.
    default:
      return MapRows<T>(work, [](T a, T b) { return Distance(a, b); });
  }
}

bool Divides(PixelOperation operation) {
  return operation == kDivideConstant || operation == kModuloConstant;
}

// A constant divisor of 0 acts as 1.
template <class T>
T OneForZero(T divisor) {
  return divisor == 0 ? 1 : divisor;
}

// `offset` may exceed the range of T: the pixel is first limited to where the sum fits.
template <class T>
void OffsetRows(const RowWork& work, int32_t offset) {
  constexpr int32_t kSpan = kHighest<T> - kLowest<T>;
  // For U8, an offset of -300 becomes -255. The limits are then both 255, the step wraps to 1, and
  // 255 + 1 wraps to 0, the right result.
  offset = std::clamp(offset, -kSpan, kSpan);
  const T low = Saturate<T>(kLowest<T> - offset), high = Saturate<T>(kHighest<T> - offset);
  MapRows<T>(work, [low, high, step = T(offset)](T a) { return T(Limit(a, low, high) + step); });
}

// A positive whole factor needs no wider numbers: the pixels that overflow are known beforehand.
template <class T>
void ScaleRows(const RowWork& work, T factor) {
  // The factor must not be 0. For I16 and 3 the limits are -10922 and 10922, since one step
  // further, 32769, no longer fits.
  const T low = kLowest<T> / factor, high = kHighest<T> / factor;
  MapRows<T>(work, [low, high, factor](T a) {
    // Unsigned multiplication may wrap for a negative pixel, but its low bits, which T keeps, are
    // still right.
    const T product = std::is_signed_v<T> && a < low ? kLowest<T> : T(uint32_t(a) * factor);
    return a > high ? kHighest<T> : product;
  });
}

// An operation with a constant on U8, I16 or U16 pixels.
template <class T>
void IntegerConstantRows(const RowWork& work) {
  constexpr bool kIsByte = sizeof(T) == 1;
  const int32_t whole = GreyConstantOf(work);
  const float real = kIsByte ? std::abs(work.floatConstant) : work.floatConstant;
  switch (work.operation) {
    case kAddConstant:
      return OffsetRows<T>(work, whole);
    case kSubtractConstant:
      return OffsetRows<T>(work, -whole);
    case kMultiplyConstant:
      // The comparison holds just for whole factors within T: for U8, 2 passes, while 2.5 and 300
      // take the float path below.
      if (real > 0 && Saturate<T>(real) == real) return ScaleRows(work, T(real));
      return MapRows<T>(work, [real](T a) { return Saturate<T>(a * real); });
    case kDivideConstant:
      if (work.rounding == OVRA_ROUND_NEAREST) {
        // Nearest division uses the whole constant and truncating division the real one, so a
        // fraction counts in the second alone. For U8, -300 becomes 300 and then 255.
        const int32_t limited = std::min<int32_t>(kIsByte ? std::abs(whole) : whole, kHighest<T>);
        const float divisor = OneForZero(std::is_signed_v<T> ? whole : limited);
        return MapRows<T>(work, [divisor](T a) { return NearestQuotient(a, divisor); });
      }
      return MapRows<T>(work, [divisor = OneForZero(real)](T a) { return Quotient(a, divisor); });
    case kModuloConstant:
      return MapRows<T>(work, [divisor = OneForZero(whole)](T a) { return Remainder(a, divisor); });
    default:
      // A 16-bit constant outside T must not be limited first: for a U16 pixel of 10 and a
      // constant of -5 the distance is 15, not 10.
      if (kIsByte || std::in_range<T>(whole)) return ImageRows<T>(work.Against(Saturate<T>(whole)));
      if constexpr (!kIsByte)
        MapRows<T>(work, [whole](T a) { return Saturate<T>(std::abs(a - whole)); });
  }
}

template <class T>
void GreyRows(const RowWork& work) {
  if (OperationTakesTwoImages(work.operation)) return ImageRows<T>(work);
  if constexpr (std::is_integral_v<T>) {
    IntegerConstantRows<T>(work);
  } else {
    const float constant = work.floatConstant;
    ImageRows<T>(work.Against(Divides(work.operation) ? OneForZero(constant) : constant));
  }
}

// RGB pixels are rows of four times as many channels of type T.
template <class T>
void ColourRows(RowWork work) {
  // The work is taken by value because the fourth-channel flag and the rounding are changed here
  // for colour.
  const PixelOperation operation = work.operation;
  const bool twoImages = OperationTakesTwoImages(operation);
  const bool twoOfRGB32 = twoImages && sizeof(T) == 1 && work.secondType == work.firstType;
  const bool clearsFourth = sizeof(T) == 1 && operation == kMultiplyConstant &&
                            work.floatConstant == std::floor(work.floatConstant);
  // The fourth constant stays 0, so adding or subtracting it leaves that channel as it is and
  // nothing has to be kept apart.
  const bool addsZero = operation == kAddConstant || operation == kSubtractConstant;
  work.keepsFourthChannel = !((twoOfRGB32 && operation <= kDivide) || clearsFourth || addsZero);
  if (!twoOfRGB32) work.rounding = OVRA_ROUND_TRUNCATE;
  if (twoImages) return ImageRows<T>(work);

  std::array<T, 4> colour{};
  for (int k = 0; k < 3; ++k) {
    // For RGB32, 0x030201 gives the channels 1, 2 and 3; RGBU64 takes 16 bits for each.
    const auto channel = T(work.integerConstant >> 8 * sizeof(T) * k);
    colour[k] = Divides(operation) ? OneForZero(channel) : channel;
  }
  ImageRows<T>(work.Against(colour));
}

}  // namespace

Status RunArithmeticOperation(const PixelOperationRecord& record) {
  // Any other operation is left alone and counts as success.
  if (!IsArithmetic(record.operation)) return kSuccess;
  return StatusOf([&] {
    const RowWork work(record);
    ForPixelType<PixelU8, PixelI16, PixelU16, PixelFloat32, PixelRGB32, PixelRGBU64>(
        work.firstType, [&]<class P>(P) {
          ThrowUnless(HoldsValuesOf(work.firstType, work.secondType), kTypesDiffer);
          if constexpr (IsGrey(P::kType)) {
            GreyRows<ValueOf<P>>(work);
          } else {
            ColourRows<decltype(ValueOf<P>::blue)>(work);
          }
        });
  });
}

Status DivideImpl(const GRImage_struct* first, const GRImage_struct* second,
                  GRImage_struct* destination, double constant, PixelOperation operation,
                  bool allowPromotion, uint32_t rounding) {
  // A bad mode is refused before CombineImages sees the images.
  if (rounding > OVRA_ROUND_TRUNCATE) return kBadRoundingMode;
  PixelOperationRecord request{.operation = operation, .rounding = rounding};
  return CombineImages(first, second, destination, allowPromotion, request.SetConstant(constant),
                       RunArithmeticOperation);
}

Status ImageArithmeticImpl(const GRImage_struct* first, const GRImage_struct* second,
                           GRImage_struct* destination, double constant, PixelOperation operation,
                           bool allowPromotion) {
  return DivideImpl(first, second, destination, constant, operation, allowPromotion,
                    OVRA_ROUND_TRUNCATE);
}
