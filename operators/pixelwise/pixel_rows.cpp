/*
 * Cuts a piece of work into blocks that a simple kernel can handle, so that kernels need not know
 * about mixed colour types, constants or fourth channels. ForEachBlock shares the rows out in
 * bands, and RunBand goes through a band block by block. Where needed it first writes the second
 * operand to a strip in the type of the first, or lets the kernel write to a strip and merges that
 * into the destination. The strips are locals of RunBand, so bands share no scratch memory.
 */
#include "operators/pixelwise/pixel_rows.h"

#include "frame/parallel.h"

namespace {

constexpr int kStripBytes = 4096;  // only speed depends on it

// A grey level becomes all three colour channels; the fourth is 0.
template <class Pixel, class Grey>
void SpreadGrey(const PixelOperationRecord& block) {
  // The factor has a 1 at the foot of each colour channel: 0x12 * 0x010101 = 0x121212. A grey
  // level fits its channel, so nothing carries into the next.
  constexpr Pixel kChannels = sizeof(Pixel) == 4 ? 0x01'01'01 : Pixel(0x1'0001'0001);
  MapPixels(
      DestinationOf<Pixel>(block), [](Grey grey) { return grey * kChannels; },
      SecondOf<Grey>(block));
}

// Writes the block's second operand to its destination, in the colour type of the first.
void WidenSecond(const PixelOperationRecord& block) {
  // Relies on a pair that HoldsValuesOf accepts. RGB32 can then meet just U8, and what is left at
  // the end is RGB32 for a 16-bit colour image, whose channels are widened without scaling: 200
  // stays 200.
  if (block.firstType == OVRA_IMAGE_RGB32) return SpreadGrey<uint32_t, uint8_t>(block);
  if (block.secondType == OVRA_IMAGE_U8) return SpreadGrey<uint64_t, uint8_t>(block);
  if (block.secondType == OVRA_IMAGE_U16) return SpreadGrey<uint64_t, uint16_t>(block);
  MapPixels(
      DestinationOf<uint16_t>(block), [](uint8_t channel) { return channel; },
      SecondOf<uint8_t>(block));
}

// Writes the colour channels of the block's second operand and the fourth of its first.
template <class Pixel>
void MergeFourthChannel(const PixelOperationRecord& block) {
  // Shifts out one channel's worth of bits: 8 of 32 leave 0x00FFFFFF, and 16 of 64 leave the low
  // 48.
  constexpr Pixel kColours = Pixel(-1) >> 2 * sizeof(Pixel);
  MapPixels(
      DestinationOf<Pixel>(block),
      [](Pixel first, Pixel colours) { return (first & ~kColours) | (colours & kColours); },
      FirstOf<Pixel>(block), SecondOf<Pixel>(block));
}

// Memory for a few rows, or a part of one, in place of a block's operand or destination.
class Strip {
 public:
  // Doubles the pattern until it fills a word: one byte 0x05 becomes 0x0505, then four bytes, then
  // eight. Bits above the pixel's own size must be 0, or they would mix with the copies. The word
  // count is rounded up, so 3 single bytes still fill one word.
  void Fill(uint64_t pixel, int pixelBytes, int count) {
    for (int filled = pixelBytes; filled < 8; filled *= 2) pixel |= pixel << 8 * filled;
    std::fill_n(words_, (count * pixelBytes + 7) / 8, pixel);
  }
  // The rows are packed without gaps, so the block's width times its height must fit the strip.
  // RunBand chooses its blocks accordingly.
  PixelOperationRecord AsDestination(PixelOperationRecord block) {
    block.destination = words_;
    block.destinationStep = block.width;
    return block;
  }
  // The strip holds pixels of the first operand's type, so the type changes along with the
  // pointer. A step of 0 repeats one row, which is how a constant serves any height.
  PixelOperationRecord AsSecond(PixelOperationRecord block, int step) const {
    block.second = words_;
    block.secondType = block.firstType;
    block.secondStep = step;
    return block;
  }

 private:
  // Not initialised: a strip has to be filled, or written as a destination, before it is read.
  alignas(64) uint64_t words_[kStripBytes / 8];
};

// Rows without gaps are one long row, which spares a short one's start and end.
PixelOperationRecord JoinedRows(PixelOperationRecord block) {
  constexpr int64_t kLongestRow = 1 << 28;
  const int64_t pixels = int64_t{block.width} * block.height;
  // With all steps at 100, a block of 100 x 3 becomes one of 300 x 1. An operand that repeats a
  // row has step 0 and keeps the rows apart, as one long row would read past its end. The limit
  // also keeps the width within 32 bits.
  if (block.firstStep == block.width && block.destinationStep == block.width &&
      (!block.second || block.secondStep == block.width) && pixels <= kLongestRow) {
    block.width = int32_t(pixels);
    block.height = 1;
  }
  return block;
}

void RunBand(const RowWork& work, int begin, int end,
             FunctionRef<void(const PixelOperationRecord&)> kernel) {
  const bool widens = IsColour(work.firstType) && work.secondType != work.firstType;
  const bool writesStrips = widens || work.keepsFourthChannel;
  const int pixelBytes = BytesPerPixel(work.firstType), stripPixels = kStripBytes / pixelBytes;
  // At 4 bytes a pixel a strip holds 1024. Work 300 wide that writes strips goes in blocks of 300
  // x 3; work 1500 wide goes in single rows of 1024 and 476 pixels. A constant that fits in one
  // row needs no limit on the height, and without strips the band is one block.
  const int columns =
      writesStrips || work.constantPixel ? std::min(work.width, stripPixels) : work.width;
  const int rows = writesStrips || columns < work.width ? stripPixels / columns : end - begin;

  Strip operand, result;
  // Once per band is enough: a constant form has equal types by RowWork's constructor, so widening
  // does not overwrite this strip.
  if (work.constantPixel) operand.Fill(*work.constantPixel, pixelBytes, columns);
  for (int y = begin; y < end; y += std::min(rows, end - y)) {
    for (int x = 0; x < work.width; x += std::min(columns, work.width - x)) {
      auto block = work.Part(x, y, std::min(columns, work.width - x), std::min(rows, end - y));
      if (widens) WidenSecond(operand.AsDestination(block));
      if (widens || work.constantPixel) block = operand.AsSecond(block, widens ? block.width : 0);
      if (work.keepsFourthChannel) {
        // The destination may be the first operand. Writing to a strip leaves that operand's
        // fourth channel in place until the merge has read it.
        kernel(result.AsDestination(block));
        const auto merge = pixelBytes == 4 ? MergeFourthChannel<uint32_t>  //
                                           : MergeFourthChannel<uint64_t>;
        merge(result.AsSecond(block, block.width));
      } else {
        kernel(JoinedRows(block));
      }
    }
  }
}

}  // namespace

// Not symmetric: `first` is the type worked in, and `second` must fit it without loss. A float
// holds all 16-bit integers exactly, but I16 and U16 do not hold each other.
bool HoldsValuesOf(uint32_t first, uint32_t second) {
  return second == first || second == OVRA_IMAGE_U8 ||
         (first == OVRA_IMAGE_FLOAT && IsOneOf<PixelI16, PixelU16>(second)) ||
         (first == OVRA_IMAGE_RGBU64 && IsOneOf<PixelU16, PixelRGB32>(second));
}

// A constant form forgets any second image left in the record. With equal types RunBand sees
// nothing to widen.
RowWork::RowWork(const PixelOperationRecord& record) : PixelOperationRecord(record) {
  if (OperationTakesTwoImages(operation)) return;
  second = nullptr;
  secondType = firstType;
}

void ForEachBlock(const RowWork& work, FunctionRef<void(const PixelOperationRecord&)> kernel) {
  // A width of 0 would make RunBand divide by 0 columns, and a negative one would turn into a huge
  // unsigned size below.
  if (work.width <= 0) return;
  // Memory touched for a pixel: first operand, destination and, if present, the second. RGB32 with
  // a U8 image makes 2 * 4 + 1 = 9 bytes, so a row of 1500 pixels counts as 13500.
  const size_t bytesPerPixel =
      2 * BytesPerPixel(work.firstType) + (work.second ? BytesPerPixel(work.secondType) : 0);
  ParallelRows(work.height, work.width * bytesPerPixel,
               [&](int begin, int end) { RunBand(work, begin, end, kernel); });
}
