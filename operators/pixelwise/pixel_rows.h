// The road of arithmetic, comparisons and logic over the rows of a PixelOperationRecord. A rule
// sees one value, or two of one type. A second operand that is constant, or has to become a colour
// first, reaches it through a strip that stays in the cache.
#pragma once

#include <cstring>
#include <optional>

#include "operators/pixelwise/pixel_operation.h"
#include "platform/function_ref.h"
#include "platform/services/images/pixel_types.h"

// Whether an image of type `second` can be the second operand of one of type `first`.
bool HoldsValuesOf(uint32_t first, uint32_t second);

struct RowWork : PixelOperationRecord {
  // The second operand of an operation with a constant is dropped.
  explicit RowWork(const PixelOperationRecord& record);

  // The same pixels under an operation on two images, of which the second is `pixel` everywhere.
  template <class T>
  RowWork Against(T pixel, PixelOperation imageOperation) const {
    RowWork work = *this;
    work.operation = imageOperation;
    std::memcpy(&work.constantPixel.emplace(), &pixel, sizeof pixel);
    return work;
  }
  template <class T>
  RowWork Against(T pixel) const {
    return Against(pixel, ImageForm(operation));
  }

  std::optional<uint64_t> constantPixel;
  bool keepsFourthChannel = false;  // of the first operand, whatever the rule gives
};

// Calls `kernel`, on all cores, for blocks that cover the work. Their operands have one type,
// unless both are grey.
void ForEachBlock(const RowWork& work, FunctionRef<void(const PixelOperationRecord&)> kernel);

// Views of a record's operands. A pixel larger than T counts as several.
template <class T>
Plane<T> OperandPlane(const PixelOperationRecord& record, const void* origin, uint32_t type,
                      int step) {
  const int channels = BytesPerPixel(type) / sizeof(T);
  return {static_cast<T*>(const_cast<void*>(origin)), std::ptrdiff_t{step} * channels,
          record.width * channels, record.height};
}
template <class T>
Plane<const T> FirstOf(const PixelOperationRecord& record) {
  return OperandPlane<const T>(record, record.first, record.firstType, record.firstStep);
}
template <class T>
Plane<const T> SecondOf(const PixelOperationRecord& record) {
  return OperandPlane<const T>(record, record.second, record.secondType, record.secondStep);
}
template <class T>
Plane<T> DestinationOf(const PixelOperationRecord& record) {
  return OperandPlane<T>(record, record.destination, record.firstType, record.destinationStep);
}

// Of a record from RecordUnderMask; empty when it has no mask.
inline Plane<const uint8_t> MaskPlaneOf(const PixelOperationRecord& record) {
  return record.isMasked ? SecondOf<uint8_t>(record) : Plane<const uint8_t>{};
}

// Calls `body` with the view of a block's second operand, whose values fit in T.
template <class T, class Body>
void ForSecondOf(const PixelOperationRecord& block, Body body) {
  if (block.secondType == block.firstType) return body(SecondOf<T>(block));
  if constexpr (std::is_floating_point_v<T>) {
    if (block.secondType == OVRA_IMAGE_I16) return body(SecondOf<int16_t>(block));
    if (block.secondType == OVRA_IMAGE_U16) return body(SecondOf<uint16_t>(block));
  }
  body(SecondOf<uint8_t>(block));
}

// destination = rule(first, second), or rule(first), for every channel T of every pixel.
template <class T, class Rule>
void MapRows(const RowWork& work, Rule rule) {
  ForEachBlock(work, [&](const PixelOperationRecord& block) {
    if constexpr (std::is_invocable_v<Rule, T>) {
      MapPixels(DestinationOf<T>(block), rule, FirstOf<T>(block));
    } else {
      ForSecondOf<T>(block, [&](auto second) {
        MapPixels(DestinationOf<T>(block), rule, FirstOf<T>(block), second);
      });
    }
  });
}

// The integer constant, limited to where a further increase changes no result in 16 bits.
inline int32_t GreyConstantOf(const PixelOperationRecord& record) {
  return int32_t(std::clamp<int64_t>(record.integerConstant, -(1 << 17), 1 << 17));
}
