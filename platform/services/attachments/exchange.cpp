/*
 * Passes an image's header and then its pixel rows through one exchange, so that a single function
 * measures, saves and loads. The header starts out with the image's own values; a load overwrites
 * them with the stored ones, reshapes the image to match and only then fills its rows.
 */
#include "platform/services/attachments/exchange.h"

#include "platform/services/images/pixel_types.h"

namespace {

using Lumeno::PropertyExchange;

// The rows follow it, without border or padding.
struct StoredImageHeader {
  static constexpr uint32_t kVersion = 1;

  static StoredImageHeader Of(const GRImage_struct* image) {
    StoredImageHeader header{image->type,       image->width,   image->height, image->border,
                             BitDepthOf(image), image->xOffset, image->yOffset};
    // Keeps a saved header within the limit that Exchange enforces. A 100 x 50 image with a border
    // of 300 is stored with max(256, 50) = 256.
    header.border = std::min(header.border, header.WidestBorder());
    return header;
  }

  // No stored bytes stand for the border, so a damaged width could ask for any amount of memory.
  int32_t WidestBorder() const { return std::max(256, std::min(width, height)); }

  void Exchange(PropertyExchange& exchange) {
    uint32_t version = kVersion;
    exchange(version);
    ThrowUnless(version <= kVersion, kDataTooNew);
    exchange(type, width, height, border, bitDepth, xOffset, yOffset);
    ThrowUnless(BytesPerPixel(type) > 0, kTypeNotSupported);
    ThrowUnless(width >= 0 && height >= 0 && border >= 0 && border <= WidestBorder(), kSizesDiffer);
  }

  void ApplyTo(GRImage_struct* image) const {
    ThrowIfError(ReconstructImage(image, type, width, height, border));
    ThrowIfError(SetBitDepth(image, bitDepth));
    ThrowIfError(SetOffset(image, xOffset, yOffset));
  }

  uint32_t type;
  int32_t width, height, border;
  uint32_t bitDepth;
  int32_t xOffset, yOffset;
};

}  // namespace

Status DoImagePropertyExchange(GRImage_struct* image, PropertyExchange& exchange) {
  return StatusOf([&] {
    ThrowUnless(image, kNotAnImage);
    StoredImageHeader header = StoredImageHeader::Of(image);
    exchange(header);
    const size_t pixelBytes = BytesPerPixel(header.type), rowBytes = header.width * pixelBytes;
    // Must come before ApplyTo, so that a damaged height or width fails here and not after memory
    // was claimed for it.
    exchange.Require(header.height, rowBytes);
    if (exchange.IsLoading()) header.ApplyTo(image);
    if (!HasPixels(image)) return;
    auto* first = static_cast<std::byte*>(image->pixels);
    for (int y = 0; y < image->height; ++y) {
      // Rows start pixelsPerLine pixels apart in memory, but only width pixels of each are passed.
      exchange.ExchangeBlock(first + y * pixelBytes * image->pixelsPerLine, rowBytes);
    }
  });
}
