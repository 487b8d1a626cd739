#include "platform/services/images/image_object.h"

#include <cstring>
#include <utility>

#include "platform/services/images/rows.h"

namespace {

bool KeepsPixelsInPlace(const PixelLayout& from, const PixelLayout& to) {
  return to.pixelBytes == from.pixelBytes && to.width == from.width && to.border == from.border &&
         to.height <= from.height;
}

void ClearBytes(std::byte* first, size_t bytes) {
  constexpr size_t kBlock = size_t{1} << 16;
  SpreadRows(int(DivideRoundingUp(bytes, kBlock)), kBlock, [&](int begin, int end) {
    std::memset(first + begin * kBlock, 0, std::min(bytes, end * kBlock) - begin * kBlock);
  });
}

void ClearAroundPixels(std::byte* buffer, const PixelLayout& layout) {
  size_t gap = 0;
  for (int y = 0; y < layout.height; ++y) {
    const size_t row = layout.origin + y * layout.lineBytes;
    std::memset(buffer + gap, 0, row - gap);
    gap = row + size_t(layout.width) * layout.pixelBytes;
  }
  std::memset(buffer + gap, 0, layout.bytes - gap);
}

void UpdateHeader(ImageObject& image, uint32_t type) {
  const PixelLayout& layout = image.layout;
  image.type = type;
  image.width = layout.width;
  image.height = layout.height;
  image.border = layout.border;
  image.pixelsPerLine = int32_t(layout.lineBytes / layout.pixelBytes);
  image.pixels = layout.bytes > 0 ? image.buffer.data() + layout.origin : nullptr;
  if (!HasBitDepth(type)) image.bitDepth = 0;
}

}  // namespace

ImageObject::ImageObject(uint32_t pixelType, int columns, int rows, int borderWidth)
    : GRImage_struct{} {
  xStep = yStep = 1;
  Reshape(pixelType, columns, rows, borderWidth, NewPixels::kZero);
}

void ImageObject::Reshape(uint32_t newType, int newWidth, int newHeight, int newBorder,
                          NewPixels newPixels) {
  ThrowUnless(BytesPerPixel(newType) > 0, kTypeNotSupported);
  const auto next = PixelLayout::Of(BytesPerPixel(newType), newWidth, newHeight, newBorder);
  if (next.bytes == 0 || next.bytes > buffer.capacity()) {
    buffer = PixelBuffer(next.bytes);
    usedBytes = 0;
  } else if (!KeepsPixelsInPlace(layout, next)) {
    if (newPixels == NewPixels::kZero) {
      ClearBytes(buffer.data(), std::min(usedBytes, next.bytes));
    } else if (newBorder > 0) {
      ClearAroundPixels(buffer.data(), next);
    }
  }
  usedBytes = std::max(usedBytes, next.bytes);
  layout = next;
  UpdateHeader(*this, newType);
  attachments.NotePixelsWritten();
}

void ImageObject::SwapPixels(ImageObject& other) {
  std::swap(layout, other.layout);
  std::swap(buffer, other.buffer);
  std::swap(usedBytes, other.usedBytes);
  const uint32_t ownType = type;
  UpdateHeader(*this, other.type);
  UpdateHeader(other, ownType);
}

ImageAttachments& AttachmentsOf(const GRImage_struct* image) {
  return ObjectOf(const_cast<GRImage_struct*>(image)).attachments;
}
