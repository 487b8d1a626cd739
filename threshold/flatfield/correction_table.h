// The factors of a flat-field correction, and how they stay on the flat field. Failures are thrown.
#pragma once

#include <optional>

#include "COMSupport/px_extra_info.h"
#include "frame/objects/image_holder.h"

// The middle one of the distinct values of a U8, I16 or U16 image; the lower of two, else the upper
// of two middle ones.
int32_t ComputeRegionMedian(const GRImage_struct* image);

// `image` if it has one row, or else its column means, in `spare`: rounded, but negative ones come
// out about 1 too high.
const GRImage_struct* AverageRowsIntoRow(const GRImage_struct* image,
                                         std::optional<AutoGRImage>& spare);

// Gives the float `table` the flat field's size, or by row its width and one row. `dark` may be
// null. Per pixel, only the factors within `needed` are worked out.
void ComputeFlatFieldTable(const GRImage_struct* flatField, const GRImage_struct* dark, float scale,
                           bool byRow, const RectBounds& needed, GRImage_struct* table);

// Never changed once it is on an image, so copies of the image and threads may share it.
class FlatFieldCorrectionInfoData {
 public:
  FlatFieldCorrectionInfoData() = default;  // to be loaded
  FlatFieldCorrectionInfoData(const GRImage_struct* flatField, const GRImage_struct* dark,
                              float scale, bool byRow);

  const GRImage_struct* table() const { return table_; }
  // What to subtract: null, the dark image, or by row its column means.
  const GRImage_struct* offsets() const { return offsets_; }
  bool byRow() const { return byRow_ != 0; }

  void Exchange(PropertyExchange& exchange);

 private:
  static constexpr int kStoredBorder = 3;

  void CheckLoaded() const;
  void DeriveOffsets();

  AutoGRImage table_{OVRA_IMAGE_FLOAT, 0, 0, kStoredBorder};
  std::optional<AutoGRImage> dark_, darkRow_;
  const GRImage_struct* offsets_ = nullptr;
  float scale_ = -1, reserved_ = -1;  // only stored
  uint32_t byRow_ = 0;
};

inline constexpr ExtraInfoClass kFlatFieldClass{
    .id = MakeGuid("9CA7C8B8-8476-479D-8CFF-547EA0EC5947"),
    .version = 0x111000,
    .tooNew = kGradingOrFlatFieldTooNew,
    .learntFromPixels = true,
    .kind = kInfoFlatField};
using FlatFieldCorrectionExtraInfo =
    PXExtraInfo<kFlatFieldClass, std::shared_ptr<FlatFieldCorrectionInfoData>>;
