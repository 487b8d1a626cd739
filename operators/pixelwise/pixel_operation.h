// What the pixel-wise operators share: one numbering of operations, one record that describes a
// piece of work, and the way from whole images to that record.
#pragma once

#include <cstdint>

#include "ovra/arithmetic.h"
#include "platform/services/images/images.h"

// An operation on two images is followed by its form with a constant, if it has one.
enum class PixelOperation : uint32_t {
  // clang-format off
  // comparison.h
  kAverage = 0,                  kAverageConstant,
  kMinimum = 2,                  kMinimumConstant,
  kMaximum = 4,                  kMaximumConstant,
  kZeroWhereLess = 6,            kZeroWhereLessConstant,
  kZeroWhereLessOrEqual = 8,     kZeroWhereLessOrEqualConstant,
  kZeroWhereEqual = 10,          kZeroWhereEqualConstant,
  kZeroWhereGreaterOrEqual = 12, kZeroWhereGreaterOrEqualConstant,
  kZeroWhereGreater = 14,        kZeroWhereGreaterConstant,

  // arithmetic.h
  kAdd = 16,                     kAddConstant,
  kSubtract = 18,                kSubtractConstant,
  kMultiply = 20,                kMultiplyConstant,
  kDivide = 22,                  kDivideConstant,
  kModulo = 24,                  kModuloConstant,
  kMulDiv = 26,                  // first x constant / second
  kAbsoluteDifference = 42,      kAbsoluteDifferenceConstant,

  // logic.h
  kAnd = 27,                     kAndConstant,
  kNand = 29,                    kNandConstant,
  kOr = 31,                      kOrConstant,
  kNor = 33,                     kNorConstant,
  kXor = 35,                     kXorConstant,
  kXnor = 37,                    kXnorConstant,
  kLogicalDifference = 39,       kLogicalDifferenceConstant,  // first & ~second
  kConstantWhereZero = 41,       // and 0 elsewhere
  kConstantWhereNonZero = 44,
  // clang-format on
};

constexpr bool OperationTakesTwoImages(PixelOperation operation) {
  const bool isEven = uint32_t(operation) % 2 == 0;
  if (operation <= PixelOperation::kMulDiv) return isEven;
  if (operation <= PixelOperation::kLogicalDifference) return !isEven;
  return operation == PixelOperation::kAbsoluteDifference;
}

// An operation that has only one form may become its neighbour.
constexpr PixelOperation ImageForm(PixelOperation operation) {
  return PixelOperation(uint32_t(operation) - !OperationTakesTwoImages(operation));
}
constexpr PixelOperation ConstantForm(PixelOperation operation) {
  return PixelOperation(uint32_t(operation) + OperationTakesTwoImages(operation));
}

// The operations on two images for which the exported functions allow promotion.
constexpr bool TakesEitherOrder(PixelOperation operation) {
  using enum PixelOperation;
  return operation == kAdd || operation == kMultiply || operation == kAbsoluteDifference ||
         operation == kAverage || operation == kMinimum || operation == kMaximum ||
         operation == kZeroWhereEqual;
}

// One operation over a rectangle. The destination may be an operand, but must not overlap one in
// any other way. Steps are in pixels of the operand's own type; 0 repeats one row.
struct PixelOperationRecord {
  PixelOperation operation{};
  uint32_t firstType = OVRA_IMAGE_U8;  // also the destination's
  uint32_t secondType = OVRA_IMAGE_U8;
  const void* first = nullptr;
  const void* second = nullptr;  // an operand, or with `isMasked` a U8 mask
  bool isMasked = false;
  void* destination = nullptr;
  int32_t firstStep = 0, secondStep = 0, destinationStep = 0;
  int32_t width = 0, height = 0;
  int64_t integerConstant = 0;  // colours are packed, blue in the lowest bits
  float floatConstant = 0;
  uint32_t rounding = OVRA_ROUND_TRUNCATE;  // of quotients

  // Sets both constants; the integer one is truncated toward zero.
  PixelOperationRecord& SetConstant(double constant);
  // The same work on a smaller rectangle.
  PixelOperationRecord Part(int left, int top, int partWidth, int partHeight) const;
  PixelOperationRecord Rows(int begin, int end) const { return Part(0, begin, width, end - begin); }
};

// The record for whole images of the size of `first`. The other two may be null.
PixelOperationRecord RecordOf(PixelOperation operation, const GRImage_struct* first,
                              const GRImage_struct* second, GRImage_struct* destination);

// The record for the part of `image` that `mask` covers at its offset, which may be empty; for all
// of it when `mask` is null. `destination` is null or has the image's size.
PixelOperationRecord RecordUnderMask(const GRImage_struct* image, const GRImage_struct* mask,
                                     GRImage_struct* destination = nullptr);

// Runs the operation and constants of `request` over whole images; `second` is null for a constant.
//
// The destination may be either operand. It has the type of the first and takes its attributes and
// size, though the bit depth may be the second's. With `allowPromotion`, a second operand of a
// richer type changes places with the first, but for the attributes. An operand of 0 x 0 pixels
// gives a copy of the other. Any other result of two images carries no calibration, overlays or
// custom data.
Status CombineImages(const GRImage_struct* first, const GRImage_struct* second,
                     GRImage_struct* destination, bool allowPromotion,
                     const PixelOperationRecord& request,
                     Status (*runRows)(const PixelOperationRecord&));

// A C caller's value for an image of this type: a grey level, or three packed colour channels.
double ConstantOf(const PixelValue& value, uint32_t type);
