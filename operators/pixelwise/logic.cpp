/*
 * Runs the bitwise operators, and the two that write a constant depending on whether a pixel is
 * zero. LogicalOperationImpl checks the types and gives CombineImages the operation, the constant
 * and RunConcurrentLogic to call on the records. That picks a pixel type by size, and LogicRows
 * sends the work on to byte rows or compares whole pixels.
 */
#include "operators/pixelwise/logic.h"

#include "operators/pixelwise/pixel_rows.h"

namespace {

using enum PixelOperation;

bool HasBitPatterns(uint32_t type) { return IsInteger(type) || IsColour(type); }

// Bits know no pixels: all types go byte by byte.
void BitwiseRows(const RowWork& work) {
  using Byte = uint8_t;
  // The cases name the forms for two images; whatever else arrives is computed as a & ~b. Operands
  // are promoted to int, so an inverted result has high bits that storing it as a byte drops: 0x0F
  // and 0x3C give ~0x0C, stored as 0xF3.
  switch (work.operation) {
    case kAnd:
      return MapRows<Byte>(work, [](Byte a, Byte b) { return a & b; });
    case kNand:
      return MapRows<Byte>(work, [](Byte a, Byte b) { return ~(a & b); });
    case kOr:
      return MapRows<Byte>(work, [](Byte a, Byte b) { return a | b; });
    case kNor:
      return MapRows<Byte>(work, [](Byte a, Byte b) { return ~(a | b); });
    case kXor:
      return MapRows<Byte>(work, [](Byte a, Byte b) { return a ^ b; });
    case kXnor:
      return MapRows<Byte>(work, [](Byte a, Byte b) { return ~(a ^ b); });
    default:
      return MapRows<Byte>(work, [](Byte a, Byte b) { return a & ~b; });
  }
}

// T is a whole pixel.
template <class T>
void LogicRows(const RowWork& work) {
  const auto constant = T(work.integerConstant);
  if (work.operation >= kAnd && work.operation <= kLogicalDifferenceConstant) {
    BitwiseRows(OperationTakesTwoImages(work.operation) ? work : work.Against(constant));
  } else if (work.operation == kConstantWhereZero || work.operation == kConstantWhereNonZero) {
    // One of the two values is the constant and the other 0, so a single rule serves both
    // operations. With constant 9, kConstantWhereZero has 9 at zero and 9 - 9 = 0 elsewhere;
    // kConstantWhereNonZero has 0 and 9 - 0 = 9.
    const T atZero = work.operation == kConstantWhereZero ? constant : 0;
    MapRows<T>(work, [atZero, elsewhere = T(constant - atZero)](T a) {
      return a == 0 ? atZero : elsewhere;
    });
  }
}

}  // namespace

Status RunConcurrentLogic(const PixelOperationRecord& record) {
  if (record.firstType != record.secondType) return kTypesDiffer;
  if (!HasBitPatterns(record.firstType)) return kTypeNotSupported;
  return StatusOf([&] {
    ForPixelSize(record.firstType, [&]<class P>(P) { LogicRows<ValueOf<P>>(RowWork(record)); });
  });
}

Status LogicalOperationImpl(const GRImage_struct* source, const GRImage_struct* operand,
                            GRImage_struct* destination, int64_t constant,
                            PixelOperation operation) {
  // Both refusals come before CombineImages gets the destination, whose own type is not looked at
  // here.
  if (!HasBitPatterns(source->type)) return kTypeNotSupported;
  if (operand && operand->type != source->type) return kTypesDiffer;
  return CombineImages(source, operand, destination, /*allowPromotion=*/false,
                       {.operation = operation, .integerConstant = constant}, RunConcurrentLogic);
}
