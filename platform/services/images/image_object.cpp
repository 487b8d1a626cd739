/*
 * Ties an image's pixels, shape and header together, and lets a write lock be undone when its call
 * runs out of memory. BeginWriteLock notes the header and layout and marks the pixels as still in
 * place, which copies none of them. The first step that would lose the old pixels either saves
 * them in `original` or gives them up. EndWriteLock puts the image back if need be, then frees
 * what was saved. The public header is derived from `layout` and `buffer`, so both must be set
 * before UpdateHeader runs.
 */
#include "platform/services/images/image_object.h"

#include <cstring>
#include <mutex>
#include <utility>

#include "platform/services/images/rows.h"

namespace {

// From 3 x 3 to 3 x 2 the pixels stay; back to 3 x 3 they do not count as kept, though the buffer
// still has room.
bool KeepsPixelsInPlace(const PixelLayout& from, const PixelLayout& to) {
  return to.pixelBytes == from.pixelBytes && to.width == from.width && to.border == from.border &&
         to.height <= from.height;
}

void ClearBytes(std::byte* first, size_t bytes) {
  constexpr size_t kBlock = size_t{1} << 16;
  SpreadRows(int(DivideRoundingUp(bytes, kBlock)), kBlock, [&](int begin, int end) {
    // The last block may be short: of 100000 bytes, block 1 clears min(100000, 131072) - 65536 =
    // 34464.
    std::memset(first + begin * kBlock, 0, std::min(bytes, end * kBlock) - begin * kBlock);
  });
}

// The pixels themselves are left to the caller. With origin 128, lines of 64 bytes and two rows of
// 10 one-byte pixels, this clears bytes 0 to 127, 138 to 191 and 202 to the end.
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
  const bool keepsPixels = KeepsPixelsInPlace(layout, next);
  const bool needsBuffer = next.bytes == 0 || next.bytes > buffer.capacity();
  // Pixels that are to be cleared would be lost, so a second buffer saves them without a copy. A
  // caller that overwrites them gets one only if they are worth it.
  const bool keepsOriginal =
      original.pixels == Original::kInPlace && (newPixels == NewPixels::kZero || IsWorthACopy());
  const bool getsBuffer = needsBuffer || (!keepsPixels && keepsOriginal);
  if (getsBuffer) {
    // The allocation comes before any change, so a lack of memory leaves the image whole.
    PixelBuffer replaced = std::exchange(buffer, PixelBuffer(next.bytes));
    KeepOriginalBuffer(replaced);
  } else if (!keepsPixels && original.pixels == Original::kInPlace) {
    original.pixels = Original::kGone;
  }
  if ((getsBuffer || !keepsPixels) && buffer.usedBytes() > 0) {
    if (newPixels == NewPixels::kZero) {
      // Bytes past usedBytes() are taken to be 0 already. NoteUse follows only later, so this goes
      // by the use before the new shape.
      ClearBytes(buffer.data(), std::min(buffer.usedBytes(), next.bytes));
    } else if (newBorder > 0) {
      ClearAroundPixels(buffer.data(), next);
    }
  }
  buffer.NoteUse(next.bytes);
  layout = next;
  UpdateHeader(*this, newType);
  attachments.NotePixelsWritten();
}

// After the swap the old buffer lies in the other image, from where it may be kept as the
// original.
void ImageObject::TakePixels(ImageObject& other) {
  std::swap(buffer, other.buffer);
  layout = other.layout;
  UpdateHeader(*this, other.type);
  KeepOriginalBuffer(other.buffer);
}

void ImageObject::BeginWriteLock() {
  attachments.BeginWriteLock();
  original.header = *this;
  original.bitDepth = bitDepth;
  original.layout = layout;
  original.isWanted = false;
  original.pixels = Original::kInPlace;
}

void ImageObject::EndWriteLock(Status outcome) {
  // Other failures leave the image as the call made it. This comes first because it needs the
  // saved buffer, which is freed below.
  if (outcome == kOutOfMemory) Restore();
  attachments.EndWriteLock();
  original.buffer = {};
  original.pixels = Original::kGone;
}

// A template is worth a copy of its pixels, and is gone after the call. Other images are results
// most of the time: to copy them would make the fastest functions half as fast.
bool ImageObject::IsWorthACopy() const { return original.isWanted || attachments.HadTemplates(); }

// Callers may hold the address of the pixels, so these return to where they were.
bool ImageObject::IsOriginalPlace(const PixelBuffer& place) const {
  return original.header.pixels && place.data() + original.layout.origin == original.header.pixels;
}

// The first buffer given up under a lock is kept by moving it. Later ones are dropped, except the
// one at the original address: it gets the saved pixels back and takes the place of their copy.
void ImageObject::KeepOriginalBuffer(PixelBuffer& replaced) {
  if (original.pixels == Original::kGone) return;
  if (original.pixels == Original::kKept) {
    if (!IsOriginalPlace(replaced)) return;  // or else a copy is kept, which returns to its place
    std::memcpy(replaced.data(), original.buffer.data(), original.layout.bytes);
  }
  original.buffer = std::move(replaced);
  original.pixels = Original::kKept;
}

void ImageObject::CopyOriginalPixels() {
  if (!IsWorthACopy()) {
    original.pixels = Original::kGone;
    return;
  }
  static std::mutex oneAtATime;  // others of the call's threads must not write before it is done
  const std::lock_guard lock(oneAtATime);
  // Several threads may have seen kInPlace; those that waited for the lock find the copy made.
  if (original.pixels != Original::kInPlace) return;
  PixelBuffer copy(original.layout.bytes);
  if (copy.capacity() > 0) std::memcpy(copy.data(), buffer.data(), copy.capacity());
  copy.NoteUse(copy.capacity());
  KeepOriginalBuffer(copy);
}

void ImageObject::KeepOriginalFrom(ImageObject& swapped) {
  KeepOriginalBuffer(swapped.buffer);
  attachments.KeepOriginalFrom(swapped.attachments);
  // Comes last, since it drops the other's buffer. It also leaves that image a header without
  // pixels, as its buffer may have been moved away.
  swapped.Reshape(swapped.type, 0, 0, swapped.border, NewPixels::kOverwritten);
}

void ImageObject::KeepOriginal() {
  original.isWanted = true;
  attachments.KeepOriginal();
}

// Makes the present state the one that Restore returns to, and stops further saving of pixels.
void ImageObject::GiveUpOriginal() {
  original.header = *this;
  original.bitDepth = bitDepth;
  original.layout = layout;
  original.pixels = Original::kGone;
  attachments.GiveUpOriginal();
}

void ImageObject::Restore() {
  attachments.Restore(/*hasPixels=*/original.pixels != Original::kGone);
  const ImageInfo& header = original.header;
  // The old pixels are gone and the buffer cannot hold their shape, so type, size and border stay
  // as they are.
  if (buffer.capacity() < original.layout.bytes && original.pixels != Original::kKept) {
    // What tells of pixels stays that of the present ones.
    unit = header.unit;
    xStep = header.xStep;
    yStep = header.yStep;
    xOffset = header.xOffset;
    yOffset = header.yOffset;
    if (type == header.type) bitDepth = original.bitDepth;
    return;
  }
  // Pixels still in place need only their shape: 3 x 3 cut to 3 x 2 gets its third row back.
  layout = original.layout;
  if (original.pixels == Original::kKept) {
    if (IsOriginalPlace(buffer)) {
      std::memcpy(buffer.data(), original.buffer.data(), layout.bytes);
    } else {
      buffer = std::move(original.buffer);
    }
  }
  static_cast<ImageInfo&>(*this) = header;
  // Takes the address from the present buffer. The bit depth is set after it, as this may reset it
  // to 0.
  UpdateHeader(*this, header.type);
  bitDepth = original.bitDepth;
}

ImageAttachments& AttachmentsOf(const GRImage_struct* image) {
  return ObjectOf(const_cast<GRImage_struct*>(image)).attachments;
}
