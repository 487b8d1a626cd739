/*
 * Replaces pixels by the table entries they select, optionally under a mask. LookupImageCore and
 * LookupImpl accept a table of any length, which LookUp completes before ApplyTable runs. The two
 * kernel functions hand the caller's table straight to ApplyTable, so it must already have an
 * entry for every value a pixel can hold. ApplyTable looks up U8 pixels as bytes in parallel
 * bands, and 16-bit pixels by their bit pattern.
 */
#include "operators/lookup.h"

#include <numeric>
#include <vector>

#include "operators/masked_transform.h"
#include "platform/kernels/byte_lookup.h"

namespace {

template <class Entry>
void LookUpU8(const PixelOperationRecord& record, const Entry* table) {
  uint8_t bytes[256];
  // Reads 256 entries and keeps the low byte of each. LookUp has already saturated its entries,
  // but those of a kernel's caller arrive as they are.
  std::copy_n(table, 256, bytes);
  ParallelRows(record.height, size_t{2} * record.width, [&](int begin, int end) {
    const PixelOperationRecord band = record.Part(0, begin, record.width, end - begin);
    // A nonzero integerConstant says that the second plane is a mask; otherwise an empty plane
    // stands for none.
    const auto mask = record.integerConstant ? SecondOf<uint8_t>(band) : Plane<const uint8_t>{};
    LookUpBytes(FirstOf<uint8_t>(band), mask, DestinationOf<uint8_t>(band), bytes);
  });
}

template <class Entry>
void ApplyTable(const PixelOperationRecord& record, const Entry* table) {
  ThrowUnless(IsOneOf<PixelU8, PixelI16, PixelU16>(record.firstType), kTypeNotSupported);
  ThrowUnless(!record.integerConstant || record.secondType == OVRA_IMAGE_U8, kTypeNotSupported);
  if (record.firstType == OVRA_IMAGE_U8) return LookUpU8(record, table);
  // I16 pixels are read as unsigned too, so -1 selects entry 65535.
  MapUnderMask<uint16_t>(record, [=](uint16_t pixel) { return uint16_t(table[pixel]); });
}

// Works on a copy of the table, which also takes less of the cache than one of 32 bits.
template <class Entry>
void LookUp(const GRImage_struct* source, const GRImage_struct* mask, GRImage_struct* destination,
            std::span<const Entry> given) {
  std::vector<int16_t> table(LookupTableSize(source->type));
  // Entries beyond the size for the pixel type are ignored.
  given = given.first(std::min(given.size(), table.size()));
  if (source->type == OVRA_IMAGE_U8) {
    std::ranges::transform(given, table.begin(),
                           [](Entry entry) { return Saturate<uint8_t>(entry); });
  } else {
    // Not saturated: 40000 is stored as -25536, and ApplyTable reads the same bits back as 40000.
    std::ranges::copy(given, table.begin());
  }
  // Levels without a given entry map to themselves. Ten entries for a U8 image leave 10 to 255
  // unchanged, and an empty table changes nothing.
  std::iota(table.begin() + given.size(), table.end(), int(given.size()));
  TransformUnderMask(source, mask, destination,
                     [&](const PixelOperationRecord& record) { ApplyTable(record, table.data()); });
}

}  // namespace

Status LookupImageCore(const GRImage_struct* source, const GRImage_struct* mask,
                       GRImage_struct* destination, std::span<const int16_t> table) {
  if (!IsOneOf<PixelU8, PixelI16>(source->type)) return kTypeNotSupported;
  return StatusOf([&] { LookUp(source, mask, destination, table); });
}

Status LookupImpl(const GRImage_struct* source, const GRImage_struct* mask,
                  GRImage_struct* destination, std::span<const int32_t> table) {
  if (!IsOneOf<PixelU8, PixelI16, PixelU16>(source->type)) return kTypeNotSupported;
  if (destination->type != source->type) return kTypesDiffer;
  // A mask that misses the image is a success that writes nothing, but wrong types are reported
  // first.
  if (MissesImage(mask, source)) return kSuccess;
  return StatusOf([&] { LookUp(source, mask, destination, table); });
}

Status ApplyLookupTable16Kernel(const PixelOperationRecord& record, const int16_t* table) {
  return StatusOf([&] { ApplyTable(record, table); });
}

Status ApplyLookupTableKernel(const PixelOperationRecord& record, const int32_t* table) {
  return StatusOf([&] { ApplyTable(record, table); });
}
