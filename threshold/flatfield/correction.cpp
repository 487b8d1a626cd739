/*
 * Corrects uneven brightness: each pixel loses its dark offset and is multiplied by a factor from
 * the flat field. Without a flat field, the dark image or its row of column means is simply
 * subtracted. Otherwise the factors come from a table stored on the flat field or from a temporary
 * one, and both ways end in Correct, which checks sizes, prepares the destination, updates the
 * stored table and then writes the pixels.
 */
#include "threshold/flatfield/correction.h"

#include "frame/parallel.h"
#include "operators/pixelwise/arithmetic.h"
#include "platform/services/regions/rectangles.h"
#include "threshold/flatfield/correction_table.h"
#include "threshold/flatfield/region.h"

namespace {

constexpr auto kDarkRowDoesNotFit = Status(-1);  // callers know it by this number

void CheckImages(const GRImage_struct* source, const GRImage_struct* destination,
                 const GRImage_struct* flatField, const GRImage_struct* dark) {
  ThrowUnless(source && HasPixels(source), kNoPixels);
  ThrowUnless(destination->type == source->type, kTypesDiffer);
  ThrowUnless(flatField || dark, kNoFlatFieldImage);
  for (const GRImage_struct* image : {flatField, dark})
    ThrowUnless(!image || image->type == source->type, kTypesDiffer);
  // A second loop, so that a wrong type of either image is reported before missing pixels of
  // either.
  for (const GRImage_struct* image : {flatField, dark})
    ThrowUnless(!image || HasPixels(image), kNoPixels);
}

Status SubtractDarkRow(const GRImage_struct* source, const GRImage_struct* dark,
                       GRImage_struct* destination) {
  std::optional<AutoGRImage> means, copy;
  // A dark image of one row comes back as itself and may be the destination, so it has to be kept
  // apart before the destination is prepared.
  const GRImage_struct* row = ApartFrom(destination, AverageRowsIntoRow(dark, means), copy);
  ThrowUnless(row->width == source->width, kDarkRowDoesNotFit);
  PrepareDestination(source, destination);
  PixelOperationRecord record = RecordOf(PixelOperation::kSubtract, source, row, destination);
  record.secondStep = 0;  // the one row for every row
  return RunArithmeticOperation(record);
}

// An image of one row serves every row.
template <class P>
const_image_matrix<P> RowsWithin(const GRImage_struct* image, const RectBounds& bounds) {
  const_image_matrix<P> pixels = PixelsOf<P>(image);
  // With a step of 0 every row index leads to the same row, also after the shift to the bounds.
  if (image->height == 1) pixels.step = 0;
  return PartOf(pixels, bounds);
}

template <class P>
void CorrectPixels(const GRImage_struct* source, const GRImage_struct* offsets,
                   const GRImage_struct* table, const FlatFieldRegion& region,
                   GRImage_struct* destination) {
  using T = ValueOf<P>;
  const RectBounds& bounds = region.bounds();
  const auto out = PartOf(WritablePixelsOf<P>(destination), bounds);
  const auto in = RowsWithin<P>(source, bounds), dark = RowsWithin<P>(offsets, bounds);
  const auto factors = RowsWithin<PixelFloat32>(table, bounds);
  const auto correct = [](T pixel, T offset, float factor) {
    // The difference is clipped to the pixel type before it is scaled. In U8, 100 - 120 becomes 0,
    // and (200 - 20) * 1.5 = 270 becomes 255.
    return Saturate<T>(float(Saturate<T>(pixel - offset)) * factor);
  };
  if (!region.shape()) return ParallelMapPixels(out, correct, in, dark, factors);
  const auto correctInside = [=](T pixel, T offset, float factor, uint8_t inside) {
    const T corrected = correct(pixel, offset, factor);
    return inside ? corrected : pixel;
  };
  ParallelMapPixels(out, correctInside, in, dark, factors,
                    RowsWithin<PixelU8>(region.shape(), bounds));
}

// `offsets` is null or has the table's size. `updateStored`, which stores or drops a table, is
// called when nothing else can fail any more, before the first pixel is written.
void Correct(const GRImage_struct* source, const GRImage_struct* offsets,
             const GRImage_struct* table, bool byRow, const FlatFieldRegion& region,
             GRImage_struct* destination, FunctionRef<void()> updateStored) {
  ThrowUnless(byRow ? table->width == source->width : SameSize(table, source), kSizesDiffer);
  ThrowUnless(!offsets || offsets->type == source->type, kTypesDiffer);
  std::optional<AutoGRImage> spare;
  // By row, one row of offsets is read for all rows of output, so it must not lie in the
  // destination. Without offsets, a new row of the source's type takes their place, which spares
  // CorrectPixels a second version.
  offsets = offsets ? ApartFrom(destination, offsets, spare)
                    : spare.emplace(source->type, source->width, 1).get();
  PrepareDestination(source, destination);
  BeginPixelWrite(destination);  // which needs memory for a destination that has a template
  updateStored();
  // CorrectPixels writes within the bounds alone; the rest has to come from the source.
  if (!region.IsWholeImage()) ThrowIfError(CopyImagePixels(source, destination));
  ForIntegerType(source->type, [&]<class P>(P) {
    CorrectPixels<P>(source, offsets, table, region, destination);
  });
}

}  // namespace

Status FlatFieldCorrectionImpl(const GRImage_struct* source, GRImage_struct* destination,
                               const GRImage_struct* flatField, const GRImage_struct* dark,
                               const ROI_struct* roi, const FlatFieldCorrectionOptions& options) {
  return StatusOf([&] {
    CheckImages(source, destination, flatField, dark);
    const bool byRow = options.byRow != 0;
    if (!flatField) {
      return ThrowIfError(
          byRow ? SubtractDarkRow(source, dark, destination)
                : ImageArithmeticImpl(source, dark, destination, 0, PixelOperation::kSubtract));
    }

    // A stored table is only ever replaced or detached, never emptied: other threads may read it.
    const FlatFieldRegion region(roi, source);
    if (options.storeTable) {
      auto stored = FlatFieldCorrectionExtraInfo::PayloadOf(flatField);
      // Only the mode has to agree. The stored table then brings its own offsets, and the dark
      // image and scale of this call are not used.
      const bool fits = stored && stored->byRow() == byRow;
      if (!fits)
        stored =
            std::make_shared<FlatFieldCorrectionInfoData>(flatField, dark, options.scale, byRow);
      return Correct(source, stored->offsets(), stored->table(), byRow, region, destination, [&] {
        if (!fits) FlatFieldCorrectionExtraInfo::Attach(flatField, stored);
      });
    }
    const AutoGRImage table(OVRA_IMAGE_FLOAT);
    // This table is not kept, so per pixel the factors within the region's bounds are enough; a
    // stored one covers the whole flat field, as later calls may have other regions.
    ComputeFlatFieldTable(flatField, dark, options.scale, byRow, region.bounds(), table);
    std::optional<AutoGRImage> darkRow;
    const GRImage_struct* offsets = dark && byRow ? AverageRowsIntoRow(dark, darkRow) : dark;
    Correct(source, offsets, table, byRow, region, destination, [&] {
      if (FlatFieldCorrectionExtraInfo::Of(flatField))
        ThrowIfError(SetExtraInfo(flatField, kFlatFieldClass.id, nullptr));
    });
  });
}
