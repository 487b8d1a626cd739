/*
 * Splits a grey image into a grid of blocks and fills one report for each. The entry point checks
 * type and block size, sizes the report array and picks the pixel type once. Threads then share
 * the rows of blocks; each sums a row into its own list of moments and converts that list into
 * reports.
 */
#include "operators/statistics/block_statistics.h"

#include <vector>

#include "frame/parallel.h"
#include "operators/statistics/moments.h"
#include "platform/services/images/pixel_types.h"

namespace {

template <class T>
void MeasureBlocks(Plane<const T> pixels, BlockSize size, bool findExtremes,
                   Plane<BlockStatisticReport_struct> reports) {
  const auto measureRows = [&](int begin, int end) {
    std::vector<Moments> blocks;
    for (int row = begin; row < end; ++row) {
      const int top = row * size.height, height = std::min(size.height, pixels.height - top);
      // AddBlockMoments adds to what the elements hold, so the list must start afresh for each
      // row.
      blocks.assign(reports.width, {});
      AddBlockMoments(pixels.rows(top, top + height), size.width, blocks);
      std::ranges::transform(blocks, reports.row(row), [&](const Moments& block) {
        return BlockStatisticReport_struct{block.Mean(), block.Deviation(),
                                           findExtremes ? block.minimum : 0,
                                           findExtremes ? block.maximum : 0};
      });
    }
  };
  ParallelRows(reports.height, size_t{4} * pixels.width * size.height, measureRows);
}

}  // namespace

Status BlockStatisticsImpl(const GRImage_struct* image, BlockSize size, bool findExtremes,
                           TypedArray1D<BlockStatisticReport_struct>& reports, int32_t* columns,
                           int32_t* rows) {
  if (!IsGrey(image->type)) return kTypeNotSupported;
  if (size.width <= 0 || size.height <= 0) return kBadBlockSize;
  return StatusOf([&] {
    const int across = DivideRoundingUp(image->width, size.width);
    const int down = DivideRoundingUp(image->height, size.height);
    // The product is formed in 64 bits, because `across * down` below is an int multiplication
    // that could overflow.
    ThrowUnless(int64_t{across} * down <= INT32_MAX, kSignedCountTooLarge);
    SetIfGiven(columns, across);
    SetIfGiven(rows, down);
    reports.Resize(across * down);
    ForGreyType(image->type, [&]<class P>(P) {
      MeasureBlocks(PixelsOf<P>(image), size, findExtremes, {reports.data(), across, across, down});
    });
  });
}
