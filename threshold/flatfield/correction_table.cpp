/*
 * Works out the factors that even out a flat field: a common level divided by the response of each
 * pixel or column, less the dark image if there is one. The level is the mean of the column
 * responses by row, and a median of distinct values per pixel. FlatFieldCorrectionInfoData keeps
 * such a table together with its offsets, and both building and loading one end in DeriveOffsets.
 */
#include "threshold/flatfield/correction_table.h"

#include <cfloat>
#include <numeric>

#include "frame/parallel.h"
#include "operators/pixelwise/arithmetic.h"
#include "platform/services/regions/rectangles.h"
#include "threshold/value_counts.h"

namespace {

// Summed in single precision, from the top.
std::vector<float> ColumnMeans(const GRImage_struct* image) {
  ThrowUnless(IsInteger(image->type), kTypesDiffer);
  std::vector<float> means(image->width);
  // A step of 0 lays all rows of the plane over the one row of sums, so each image row is added to
  // it. The rows must therefore be taken one after another, not in parallel.
  const Plane<float> sums{means.data(), 0, image->width, image->height};
  ForIntegerType(image->type, [&]<class P>(P) {
    MapPixels(
        sums, [](float sum, ValueOf<P> pixel) { return sum + pixel; }, sums, PixelsOf<P>(image));
  });
  for (float& mean : means) mean /= float(image->height);
  return means;
}

// A scale of 0 or less leaves the level alone: 120 stays 120, while a scale of 0.5 makes it 60.
float Scaled(float level, float scale) { return scale > FLT_EPSILON ? level * scale : level; }

// 1 where there is no response; NaN if the level is 0 too.
KERNEL_INLINE float Factor(float level, float response) {
  // At level 120, a response of 80 gets the factor 1.5 and one of 240 gets 0.5.
  return level / (response == 0 ? level : response);
}

void ComputeRowOfFactors(const GRImage_struct* flatField, const GRImage_struct* dark, float scale,
                         GRImage_struct* table) {
  std::vector<float> responses = ColumnMeans(flatField);
  if (dark) {
    // The widths must agree but the heights need not, since each image is averaged by itself.
    ThrowUnless(dark->width == flatField->width, kSizesDiffer);
    std::ranges::transform(responses, ColumnMeans(dark), responses.begin(), std::minus{});
  }
  const double sum = std::accumulate(responses.begin(), responses.end(), 0.0);
  const float level = Scaled(float(sum / flatField->width), scale);
  ThrowIfError(ResizeImage(table, flatField->width, 1));
  std::ranges::transform(responses, WritablePixelsOf<PixelFloat32>(table).first,
                         [=](float response) { return Factor(level, response); });
}

void ComputeFactors(const GRImage_struct* responses, float scale, const RectBounds& needed,
                    GRImage_struct* table) {
  // The median is taken over the whole image, so a factor does not depend on the region.
  const float level = Scaled(float(ComputeRegionMedian(responses)), scale);
  ThrowIfError(ResizeImage(table, responses->width, responses->height));
  // `needed` may come from a source of another size, which Correct refuses only after this.
  const RectBounds bounds = Intersection(needed, BoundsOf(table));
  ForIntegerType(responses->type, [&]<class P>(P) {
    ParallelMapPixels(
        PartOf(WritablePixelsOf<PixelFloat32>(table), bounds),
        [=](ValueOf<P> response) { return Factor(level, response); },
        PartOf(PixelsOf<P>(responses), bounds));
  });
}

}  // namespace

int32_t ComputeRegionMedian(const GRImage_struct* image) {
  ValueCounts counts(image);
  const std::span<const int32_t> bins = counts.bins();
  const auto distinct = std::ssize(bins) - std::ranges::count(bins, 0);
  // Counts values, not pixels. For 10, 10, 10, 20, 30 and 40 there are four distinct ones, so two
  // are passed and 30 is returned. With one or two, none is passed and the lowest wins.
  auto toPass = distinct > 2 ? distinct / 2 : 0;
  for (int i = 0; i < std::ssize(bins); ++i) {
    if (bins[i] != 0 && toPass-- == 0) return counts.lowest + i;
  }
  return 0;
}

const GRImage_struct* AverageRowsIntoRow(const GRImage_struct* image,
                                         std::optional<AutoGRImage>& spare) {
  if (image->height == 1) return image;
  const std::vector<float> means = ColumnMeans(image);
  GRImage_struct* row = spare.emplace(image->type, image->width, 1);
  ForIntegerType(image->type, [&]<class P>(P) {
    std::ranges::transform(means, WritablePixelsOf<P>(row).first,
                           [](double mean) { return Saturate<ValueOf<P>>(mean + 0.5); });
  });
  return row;
}

void ComputeFlatFieldTable(const GRImage_struct* flatField, const GRImage_struct* dark, float scale,
                           bool byRow, const RectBounds& needed, GRImage_struct* table) {
  ThrowUnless(IsInteger(flatField->type), kTypeNotSupported);
  if (byRow) return ComputeRowOfFactors(flatField, dark, scale, table);
  if (!dark) return ComputeFactors(flatField, scale, needed, table);
  // The difference gets an image of its own, as the flat field is only read here.
  const AutoGRImage responses(flatField->type);
  ThrowIfError(ImageArithmeticImpl(flatField, dark, responses, 0, PixelOperation::kSubtract));
  ComputeFactors(responses, scale, needed, table);
}

FlatFieldCorrectionInfoData::FlatFieldCorrectionInfoData(const GRImage_struct* flatField,
                                                         const GRImage_struct* dark, float scale,
                                                         bool byRow)
    : scale_(scale), byRow_(byRow) {
  ComputeFlatFieldTable(flatField, dark, scale, byRow, BoundsOf(flatField), table_);
  // A copy, because the stored table outlives the call and the caller's dark image may not.
  if (dark) ThrowIfError(CopyImagePixels(dark, dark_.emplace(dark->type, 0, 0, kStoredBorder)));
  DeriveOffsets();
}

void FlatFieldCorrectionInfoData::Exchange(PropertyExchange& exchange) {
  ThrowIfError(DoImagePropertyExchange(table_, exchange));
  uint32_t hasDark = dark_.has_value();
  // Saving and loading share this order. The flag precedes the dark image, so that loading knows
  // whether one follows.
  exchange(hasDark);
  if (hasDark && exchange.IsLoading()) dark_.emplace(OVRA_IMAGE_U8);
  if (hasDark) ThrowIfError(DoImagePropertyExchange(*dark_, exchange));
  exchange(scale_, reserved_, byRow_);
  if (!exchange.IsLoading()) return;
  // Must come before DeriveOffsets, which averages the dark image's rows and relies on an integer
  // type and at least one row.
  CheckLoaded();
  DeriveOffsets();
}

void FlatFieldCorrectionInfoData::CheckLoaded() const {
  ThrowUnless(table_->type == OVRA_IMAGE_FLOAT && HasPixels(table_), kBadFileFormat);
  ThrowUnless(!byRow() || table_->height == 1, kBadFileFormat);
  if (!dark_) return;
  const GRImage_struct* dark = *dark_;
  ThrowUnless(IsInteger(dark->type) && HasPixels(dark), kBadFileFormat);
  ThrowUnless(byRow() ? dark->width == table_->width : SameSize(dark, table_), kBadFileFormat);
}

void FlatFieldCorrectionInfoData::DeriveOffsets() {
  // `offsets_` points into `dark_` or `darkRow_`, so it has to be derived again whenever `dark_`
  // is filled anew.
  if (dark_) offsets_ = byRow() ? AverageRowsIntoRow(*dark_, darkRow_) : dark_->get();
}
