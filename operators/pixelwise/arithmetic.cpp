/*
 * Adds, subtracts, multiplies, divides and compares images with each other or with a constant.
 * DivideImpl hands a request to CombineImages, which calls RunArithmeticOperation; that picks the
 * row functions by pixel type. Constants on integer pixels have rules of their own, which avoid
 * wide numbers or divisions where they can. Other constants become the second operand through
 * Against and share ImageRows with real second images.
 */
#include "operators/pixelwise/arithmetic.h"

#include <array>
#include <utility>

#include "operators/pixelwise/arithmetic_rules.h"
#include "operators/pixelwise/pixel_rows.h"

namespace {

using enum PixelOperation;
using namespace rules;

bool IsArithmetic(PixelOperation operation) {
  // Relies on kAdd to kMulDiv being a run of arithmetic operations only. The absolute difference
  // is asked for separately, through ImageForm.
  return (operation >= kAdd && operation <= kMulDiv) || ImageForm(operation) == kAbsoluteDifference;
}

template <class T, class Real>
void MulDivRows(const RowWork& work, Real factor) {
  // Gives -1, 0 or 1, and 0 for a NaN. U8 then takes 1 even for a factor of 0, while U16 keeps the
  // 0 and only loses the minus.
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
  // Of the 16-bit types, RGBU64 works in double, and so does a grey image with a U8 second image,
  // which takes its factor from the integer constant. The rest use float.
  if constexpr (sizeof(T) == 2) {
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
        // Only integer images of equal type can round to nearest; other pairs fall through to the
        // truncated quotient.
        if (work.rounding == OVRA_ROUND_NEAREST && work.secondType == work.firstType)
          return MapRows<T>(work, [](T a, T b) { return Quotient</*kNearest=*/true>(a, b); });
      }
      return MapRows<T>(work, [](T a, T b) { return Quotient(a, b); });
    case kModulo:
      return MapRows<T>(work, [](T a, T b) { return Remainder(a, b); });
    case kMulDiv:
      return MulDivRows<T>(work);
    // Takes the absolute difference, and with it any operation not named above.
    default:
      return MapRows<T>(work, [](T a, T b) { return Distance(a, b); });
  }
}

bool Divides(PixelOperation operation) {
  return operation == kDivideConstant || operation == kModuloConstant;
}

// `offset` may exceed the range of T: the pixel is first limited to where the sum fits.
template <class T>
void OffsetRows(const RowWork& work, int32_t offset) {
  constexpr int32_t kSpan = kHighest<T> - kLowest<T>;
  // An offset of the full span already sends every pixel to one end, so a larger one changes
  // nothing. Clamping also keeps the subtractions below from overflowing.
  offset = std::clamp(offset, -kSpan, kSpan);
  // Adding 100 in U8 gives low 0 and high 155: a pixel of 200 is limited to 155 and becomes 255.
  const T low = Saturate<T>(kLowest<T> - offset), high = Saturate<T>(kHighest<T> - offset);
  // `step` may wrap in T, and the sum wraps back. In U8, -100 is stored as 156, and 120 + 156 =
  // 276 leaves 20.
  MapRows<T>(work, [low, high, step = T(offset)](T a) { return T(Limited(a, low, high) + step); });
}

// A positive whole factor needs no wider numbers: the pixels that overflow are known beforehand.
template <class T>
void ScaleRows(const RowWork& work, T factor) {
  // For U8 and factor 3, `high` is 85: 85 * 3 = 255 still fits, and anything above becomes 255.
  const T low = kLowest<T> / factor, high = kHighest<T> / factor;
  MapRows<T>(work, [low, high, factor](T a) {
    // Multiplied as unsigned, because 65535 * 65535 would overflow an int. The low bits are also
    // right for negative pixels.
    const T product = std::is_signed_v<T> && a < low ? kLowest<T> : T(uint32_t(a) * factor);
    return a > high ? kHighest<T> : product;
  });
}

template <class T>
void MultiplyRows(const RowWork& work, float factor) {
  factor = std::isnan(factor) ? 0 : std::clamp(factor, -kLargestFactor<T>, kLargestFactor<T>);
  // True for whole positive factors that T can hold: 3 qualifies, 2.5 and -3 do not.
  if (factor > 0 && Saturate<T>(factor) == factor) return ScaleRows(work, T(factor));
  MapRows<T>(work, [factor](T a) { return Scaled<T>(a * factor); });
}

// The truncated quotient of a byte and a fixed divisor of at least 2, by one multiplication.
auto ByteQuotientRule(int32_t divisor) {
  // For divisor 7 the reciprocal is 9363, and 255 * 9363 >> 16 = 36. Divisors from 256 up share
  // 257, which gives 0 for every byte, as 255 * 257 = 65535. Divisor 1 would need 65537, which
  // does not fit 16 bits.
  return [reciprocal = uint16_t(65536 / std::min(divisor, 256) + 1)](uint8_t a) {
    return uint8_t(uint32_t{a} * reciprocal >> 16);
  };
}

template <class T>
void TruncatedQuotientRows(const RowWork& work, float divisor) {
  // A NaN divisor gives zeros, as a NaN factor does in MultiplyRows.
  if (std::isnan(divisor)) return MultiplyRows<T>(work, 0);
  // Keeps a tiny divisor from acting as a factor above kLargestFactor, without losing its sign.
  divisor = std::copysign(std::max(std::abs(divisor), 1 / kLargestFactor<T>), divisor);
  if constexpr (sizeof(T) == 1) {
    if (divisor >= 2 && divisor == std::floor(divisor))
      return MapRows<T>(work, ByteQuotientRule(Saturate<int32_t>(divisor)));
  }
  MapRows<T>(work, [divisor](T a) { return Scaled<T>(a / divisor); });
}

template <class T>
void NearestQuotientRows(const RowWork& work, int32_t divisor) {
  // U8 ignores the sign. This must precede the limit below, which a negative divisor would pass
  // unchanged.
  if (sizeof(T) == 1) divisor = std::abs(divisor);
  // Larger divisors count as the highest value: 1000 in U8 acts as 255, so a pixel of 200 gives 1.
  if (std::is_unsigned_v<T>) divisor = std::min<int32_t>(divisor, kHighest<T>);
  MapRows<T>(work, [real = float(divisor)](T a) { return Scaled<T>(RoundHalfEven(a / real)); });
}

// `divisor` is positive: its sign makes no difference to a remainder.
template <class T>
void RemainderRows(const RowWork& work, int32_t divisor) {
  if constexpr (sizeof(T) == 1) {
    // ByteQuotientRule cannot take 1, and every remainder by 1 is 0.
    if (divisor == 1) return MultiplyRows<T>(work, 0);
    // `low` may lose bits only when the divisor exceeds 255, and then the quotient is 0 and the
    // pixel stays as it is.
    MapRows<T>(work, [quotient = ByteQuotientRule(divisor), low = T(divisor)](T a) {
      return T(a - quotient(a) * low);
    });
  } else {
    // The quotient is truncated toward zero, so the remainder has the pixel's sign: -7 by 3 gives
    // -7 + 6 = -1.
    MapRows<T>(work, [divisor](T a) { return T(a - int32_t(a / float(divisor)) * divisor); });
  }
}

// An operation with a constant on U8, I16 or U16 pixels.
template <class T>
void IntegerConstantRows(const RowWork& work) {
  const int32_t whole = GreyConstantOf(work);
  const float real = sizeof(T) == 1 ? std::abs(work.floatConstant) : work.floatConstant;
  switch (work.operation) {
    case kAddConstant:
      return OffsetRows<T>(work, whole);
    case kSubtractConstant:
      return OffsetRows<T>(work, -whole);
    case kMultiplyConstant:
      return MultiplyRows<T>(work, real);
    case kDivideConstant:
      if (work.rounding == OVRA_ROUND_NEAREST)
        return NearestQuotientRows<T>(work, OneForZero(whole));
      return TruncatedQuotientRows<T>(work, OneForZero(real));
    case kModuloConstant:
      return RemainderRows<T>(work, OneForZero(std::abs(whole)));
    default:
      if constexpr (sizeof(T) == 2) {
        // A constant that T cannot hold is no use as an operand, so the difference is formed in 32
        // bits: 10 against -5 in U16 is 15. U8 skips this and saturates the constant below.
        if (!std::in_range<T>(whole))
          return MapRows<T>(work, [whole](T a) { return Saturate<T>(std::abs(a - whole)); });
      }
      return ImageRows<T>(work.Against(Saturate<T>(whole)));
  }
}

template <class T>
void GreyRows(const RowWork& work) {
  if (OperationTakesTwoImages(work.operation)) return ImageRows<T>(work);
  if constexpr (std::is_integral_v<T>) {
    IntegerConstantRows<T>(work);
  } else {
    const float constant = work.floatConstant;
    // A zero divisor goes through OneForZero, as it does for integer pixels.
    ImageRows<T>(work.Against(Divides(work.operation) ? OneForZero(constant) : constant));
  }
}

// RGB pixels are rows of four times as many channels of type T.
template <class T>
void ColourImageRows(RowWork work) {
  const bool twoOfRGB32 = work.firstType == OVRA_IMAGE_RGB32 && work.secondType == work.firstType;
  // Adding, subtracting, multiplying and dividing two RGB32 images also works on the fourth
  // channel. The comparison relies on kDivide coming last of these four.
  work.keepsFourthChannel = !twoOfRGB32 || work.operation > kDivide;
  // Leaves rounding to nearest to pairs of RGB32. `work` is a copy, so the caller's record is
  // untouched.
  if (!twoOfRGB32) work.rounding = OVRA_ROUND_TRUNCATE;
  ImageRows<T>(work);
}

// The fourth channel of the constant leaves that of a pixel as it is, except that a whole factor
// clears it in RGB32.
template <class T>
void ColourConstantRows(RowWork work) {
  const PixelOperation operation = work.operation;
  std::array<T, 4> colour{};
  for (int k = 0; k < 3; ++k) {
    // The channels are packed from the low bits up, 8 or 16 bits apart. For RGB32, 0x030201 gives
    // 1, 2 and 3.
    const auto channel = T(work.integerConstant >> 8 * sizeof(T) * k);
    colour[k] = Divides(operation) ? OneForZero(channel) : channel;
  }
  const bool clears = sizeof(T) == 1 && work.floatConstant == std::floor(work.floatConstant);
  // 1 changes nothing in a product or quotient, and 0 nothing in a sum or difference.
  colour[3] = operation == kDivideConstant || (operation == kMultiplyConstant && !clears);
  work.rounding = OVRA_ROUND_TRUNCATE;
  ImageRows<T>(work.Against(colour));
}

}  // namespace

Status RunArithmeticOperation(const PixelOperationRecord& record) {
  // An operation of another kind is not an error here: it returns success with nothing written.
  if (!IsArithmetic(record.operation)) return kSuccess;
  return StatusOf([&] {
    const RowWork work(record);
    ForPixelType<PixelU8, PixelI16, PixelU16, PixelFloat32, PixelRGB32, PixelRGBU64>(
        work.firstType, [&]<class P>(P) {
          // Checked before any rows run, so images of types that do not go together are refused
          // with nothing written.
          ThrowUnless(HoldsValuesOf(work.firstType, work.secondType), kTypesDiffer);
          if constexpr (IsGrey(P::kType)) {
            GreyRows<ValueOf<P>>(work);
          } else if (OperationTakesTwoImages(work.operation)) {
            ColourImageRows<decltype(ValueOf<P>::blue)>(work);
          } else {
            ColourConstantRows<decltype(ValueOf<P>::blue)>(work);
          }
        });
  });
}

Status DivideImpl(const GRImage_struct* first, const GRImage_struct* second,
                  GRImage_struct* destination, double constant, PixelOperation operation,
                  bool allowPromotion, uint32_t rounding) {
  // Relies on truncation being the highest rounding mode.
  if (rounding > OVRA_ROUND_TRUNCATE) return kBadRoundingMode;
  PixelOperationRecord request{.operation = operation, .rounding = rounding};
  return CombineImages(first, second, destination, allowPromotion, request.SetConstant(constant),
                       RunArithmeticOperation);
}

Status ImageArithmeticImpl(const GRImage_struct* first, const GRImage_struct* second,
                           GRImage_struct* destination, double constant, PixelOperation operation,
                           bool allowPromotion) {
  // Rounding matters only to division, so every other operation can share DivideImpl.
  return DivideImpl(first, second, destination, constant, operation, allowPromotion,
                    OVRA_ROUND_TRUNCATE);
}
