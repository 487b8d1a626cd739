/*
 * Replaces integer pixels by the entries of a table. LookUp completes the table where needed,
 * TransformUnderMask supplies the record of the pixels to change, ApplyTable cuts the entries to
 * the pixel's width, and bands of rows are then looked up in parallel. ApplyLookupTable16Kernel
 * enters at ApplyTable, so its table is neither completed nor limited.
 */
#include "operators/levels/lookup.h"

#include <numeric>
#include <vector>

#include "operators/pixelwise/masked_transform.h"
#include "platform/kernels/lookup.h"

namespace {

// T is unsigned, also for I16 images: a pixel of -1 is read as 65535 and picks the last entry.
template <class T>
void LookUpOnAllCores(const PixelOperationRecord& record, const T* table) {
  ParallelRows(record.height, 2 * sizeof(T) * record.width, [&](int begin, int end) {
    const PixelOperationRecord band = record.Rows(begin, end);
    LookUpPixels(FirstOf<T>(band), MaskPlaneOf(band), DestinationOf<T>(band), table);
  });
}

// Entries are cut to the width of a pixel first, which also takes less of the cache.
template <class Entry>
void ApplyTable(const PixelOperationRecord& record, const Entry* table) {
  ThrowUnless(IsInteger(record.firstType), kTypeNotSupported);
  ThrowUnless(!record.isMasked || record.secondType == OVRA_IMAGE_U8, kTypeNotSupported);
  if (record.firstType == OVRA_IMAGE_U8) {
    uint8_t bytes[256];
    // Keeps the low byte, so 300 would become 44. Tables that come through LookUp have been
    // limited to 0..255 before.
    std::copy_n(table, 256, bytes);
    LookUpOnAllCores(record, bytes);
  } else if constexpr (sizeof(Entry) == 2) {
    // Entries of 16 bits already have the width of a pixel and are used without a copy.
    LookUpOnAllCores(record, reinterpret_cast<const uint16_t*>(table));
  } else {
    // Each entry keeps its low 16 bits, so 70000 becomes 4464. The temporary vector lives until
    // the call has returned.
    LookUpOnAllCores(record, std::vector<uint16_t>(table, table + 65536).data());
  }
}

template <class Entry>
void LookUp(const GRImage_struct* source, const GRImage_struct* mask, GRImage_struct* destination,
            std::span<const Entry> table) {
  const size_t size = LookupTableSize(source->type);
  std::vector<Entry> completed;  // the caller's table stays as it is
  // U8 images take a copy even of a whole table, because its entries get limited.
  if (table.size() < size || source->type == OVRA_IMAGE_U8) {
    completed.resize(size);
    // With 16-bit entries the count wraps from 32767 to -32768, which is still the identity for
    // the bits of a pixel.
    std::iota(completed.begin(), completed.end(), 0);
    std::copy_n(table.begin(), std::min(table.size(), size), completed.begin());
    if (source->type == OVRA_IMAGE_U8) {
      for (Entry& entry : completed) entry = Saturate<uint8_t>(entry);
    }
    // The span now points into `completed`, which therefore has to outlive the transform.
    table = completed;
  }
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
  if (!IsInteger(source->type)) return kTypeNotSupported;
  if (destination->type != source->type) return kTypesDiffer;
  // Returns before the destination is touched, unlike LookupImageCore, which goes on to
  // TransformUnderMask.
  if (MissesImage(mask, source)) return kSuccess;
  return StatusOf([&] { LookUp(source, mask, destination, table); });
}

Status ApplyLookupTable16Kernel(const PixelOperationRecord& record, const int16_t* table) {
  return StatusOf([&] { ApplyTable(record, table); });
}
