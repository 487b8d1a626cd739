// What lies behind an image's header. Only the services include this file; its functions throw.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "platform/services/attachments/attachments.h"
#include "platform/services/images/pixel_buffer.h"
#include "platform/services/images/pixel_types.h"

// Whether a new shape needs its pixels set to 0, or the caller is about to write every one.
enum class NewPixels { kZero, kOverwritten };

struct ImageObject : GRImage_struct {
  // On its own, the object is scratch that no registry knows.
  ImageObject(uint32_t pixelType, int columns, int rows, int borderWidth = 0);
  ImageObject(const ImageObject&) = delete;

  // Keeps the buffer when it is large enough and not needed for the original, and the pixels when
  // their places stay the same. A failure changes nothing.
  void Reshape(uint32_t newType, int newWidth, int newHeight, int newBorder, NewPixels newPixels);
  // Takes over the other's type, size, border and pixels, but no attributes. The other is not
  // needed any more.
  void TakePixels(ImageObject& other);

  // The outermost write lock of a call begins and ends. If the call ran out of memory, the image is
  // again what it was. Only pixels that were overwritten and had no template are lost, so an
  // operator allocates all that it needs before it writes the first, or asks to keep the original.
  void BeginWriteLock();
  void EndWriteLock(Status outcome);
  // All that writes into the present pixels calls it first, on any thread.
  void BeginPixelWrite() {
    if (original.pixels.load(std::memory_order_acquire) == Original::kInPlace) CopyOriginalPixels();
    attachments.NotePixelsWritten();
  }
  void KeepOriginal();
  void GiveUpOriginal();
  // After a swap with an image that nobody needs any more: what that got is kept.
  void KeepOriginalFrom(ImageObject& swapped);

  // Callers may write the header's type, so only `layout` tells what the buffer holds.
  PixelLayout layout;
  PixelBuffer buffer;
  uint32_t bitDepth = 0;
  ImageAttachments attachments{this};

  uint64_t serial = 0;  // in the list of images; 0 for scratch
  std::string name;

  struct {
    std::atomic<Original> pixels = Original::kGone;
    bool isWanted;  // or else a template decides whether the pixels are worth a copy
    ImageInfo header;
    uint32_t bitDepth;
    PixelLayout layout;
    PixelBuffer buffer;  // set while the pixels are kept
  } original{};

 private:
  bool IsWorthACopy() const;
  bool IsOriginalPlace(const PixelBuffer& place) const;
  void CopyOriginalPixels();
  void KeepOriginalBuffer(PixelBuffer& replaced);
  void Restore();
};

inline ImageObject& ObjectOf(GRImage_struct* image) {
  ThrowUnless(image, kNotAnImage);
  return static_cast<ImageObject&>(*image);
}
inline const ImageObject& ObjectOf(const GRImage_struct* image) {
  return ObjectOf(const_cast<GRImage_struct*>(image));
}

constexpr bool HasBitDepth(uint32_t type) {
  return IsOneOf<PixelI16, PixelU16, PixelFloat32, PixelRGBU64>(type);
}

// Gives the image a type and size for a caller that then writes every pixel. The border keeps its
// width.
inline void ShapeForWriting(GRImage_struct* image, uint32_t type, int width, int height) {
  ImageObject& object = ObjectOf(image);
  object.Reshape(type, width, height, object.border, NewPixels::kOverwritten);
}

// Calls write(target) on an image of this type and size, which ends as the destination's pixels.
// `write` sets every pixel, and can read `source` to the end even if that is the destination.
template <class Write>
void Produce(const GRImage_struct* source, GRImage_struct* destination, uint32_t type, int width,
             int height, const Write& write) {
  if (source != destination) {
    ShapeForWriting(destination, type, width, height);
    if (HasPixels(destination)) write(destination);
    return;
  }
  ImageObject target(type, width, height, destination->border);
  if (HasPixels(&target)) write(&target);
  ObjectOf(destination).TakePixels(target);
  AttachmentsOf(destination).NotePixelsWritten();
}
