/*
 * Packs an image with its attributes and attachments into one PNG, and puts them back on an image
 * later. EncodeContainer gathers the attachments as named chunks, copies the attributes into an
 * own header and leaves the pixels to the PNG encoder. On the way back ApplyOwnHeader corrects
 * what the picture says of itself, and RestoreAttributes moves the chunks onto an image. Both
 * dereference picture.ownHeader, so it must be set before either is called.
 */
#include "platform/services/files/container.h"

#include "platform/services/attachments/stored_attachments.h"

namespace ImageFiles {
namespace {

constexpr char kObjectChunk[] = "zrXI", kOverlayChunk[] = "zrOV";
constexpr char kCustomChunk[] = "zrCD", kDescriptorChunk[] = "zrDB";

}  // namespace

FileBytes EncodeContainer(const GRImage_struct* image, FilePalette palette, uint32_t flags,
                          ByteView descriptor) {
  StoredAttachments stored;
  ThrowIfError(SaveAttachments(image, &stored));
  std::vector<Chunk> chunks;
  const auto add = [&](const char* name, Bytes content) {
    // An empty overlay or descriptor leaves no chunk; it reads back as empty because
    // RestoreAttributes starts from empty values.
    if (!content.empty()) chunks.push_back({name, std::move(content)});
  };
  for (Bytes& object : stored.objects) add(kObjectChunk, std::move(object));
  add(kOverlayChunk, std::move(stored.overlay));
  for (Bytes& entry : stored.customEntries) add(kCustomChunk, std::move(entry));
  add(kDescriptorChunk, {descriptor.begin(), descriptor.end()});

  OwnHeader header{.type = image->type,
                   .flags = flags,
                   .bitDepth = BitDepthOf(image),
                   .xOffset = image->xOffset,
                   .yOffset = image->yOffset,
                   .unit = image->unit,
                   .xStep = image->xStep,
                   .yStep = image->yStep,
                   .stringEncoding = stored.stringEncoding};
  if (HasPixels(image)) return EncodeExactPng(image, palette, header, chunks);

  // A PNG cannot be 0 pixels wide or high, so one pixel of the same type takes the place, and the
  // flag makes ApplyOwnHeader set the size back to 0 x 0.
  header.flags |= OwnHeader::kEmpty;
  const AutoGRImage onePixel(image->type, 1, 1);
  return EncodeExactPng(onePixel, palette, header, chunks);
}

void ApplyOwnHeader(Picture& picture) {
  const OwnHeader& header = *picture.ownHeader;
  picture.bitDepth = header.bitDepth;
  picture.info.scale = {header.xStep, header.yStep, header.unit};
  if (header.flags & OwnHeader::kTqmx) picture.info.typeName = "TQMX";
  if (header.flags & OwnHeader::kEmpty) {
    picture.info.width = picture.info.height = 0;
    if (picture.image) ThrowIfError(ResizeImage(picture.image, 0, 0));
  }
}

Bytes RestoreAttributes(Picture& picture, GRImage_struct* image) {
  const OwnHeader& header = *picture.ownHeader;
  image->unit = header.unit;
  image->xStep = header.xStep;
  image->yStep = header.yStep;
  ThrowIfError(SetOffset(image, header.xOffset, header.yOffset));

  StoredAttachments stored;
  stored.stringEncoding = header.stringEncoding;
  Bytes descriptor;
  // Objects and custom entries keep their order in the file. Of several overlays or descriptors
  // the last one wins.
  for (auto& [name, content] : picture.chunks) {
    if (name == kObjectChunk) stored.objects.push_back(std::move(content));
    if (name == kOverlayChunk) stored.overlay = std::move(content);
    if (name == kCustomChunk) stored.customEntries.push_back(std::move(content));
    if (name == kDescriptorChunk) descriptor = std::move(content);
  }
  ThrowIfError(LoadAttachments(image, stored));
  return descriptor;
}

}  // namespace ImageFiles
