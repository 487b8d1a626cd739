// A file is decoded into a scratch image; the caller's image changes only when all has gone well.
#include "platform/services/attachments/attachments.h"
#include "platform/services/files/container.h"
#include "platform/services/images/convert.h"

using namespace ImageFiles;
using namespace std::string_view_literals;

namespace {

struct Format {
  std::string_view signature, typeName;
  void (*decode)(Input&, Picture&);
};
// A signature with a zero byte needs the sv suffix: taken as a plain C string, "MM\0*" would
// shrink to "MM" and claim files of other kinds.
constexpr Format kFormats[] = {
    {"\x89PNG\r\n\x1A\n", "PNG", DecodePng},
    {"BM", "BMP", DecodeBmp},
    {"\xFF\xD8\xFF", "JPEG", DecodeJpeg},
    {"II*\0"sv, "TIFF", DecodeTiff},
    {"MM\0*"sv, "TIFF", DecodeTiff},
    {"II+\0"sv, "TIFF", DecodeTiff},
    {"MM\0+"sv, "TIFF", DecodeTiff},
    {"\0\0\0\x0CjP  \r\n\x87\n"sv, "JPEG2000", DecodeJpeg2000},
    {"\xFF\x4F\xFF\x51", "JPEG2000", DecodeJpeg2000},
};

// Leaves the stream behind the bytes it has looked at, so Decode must rewind. The buffer has 12
// bytes because the longest signature does; a longer entry in the table could not match without a
// larger buffer. A file of five bytes gives a view of five, in which the shorter signatures are
// still found.
const Format& FormatOf(Input& input) {
  char first[12];
  const std::string_view start(first, input.ReadUpTo(first, sizeof first));
  for (const Format& format : kFormats) {
    if (start.starts_with(format.signature)) return format;
  }
  throw kBadFileFormat;
}

// A null image asks for the header only.
Picture Decode(Input&& input, GRImage_struct* image, bool wantChunks) {
  Picture picture;
  picture.image = image;
  picture.wantChunks = wantChunks;
  const Status status = RunCodec([&] {
    const Format& format = FormatOf(input);
    input.Seek(0);
    picture.info.typeName = format.typeName;
    format.decode(input, picture);
  });
  // A failed read looks to a decoder like a file that ends early, so the stream's error is
  // reported before the decoder's own status.
  ThrowUnless(!ferror(input.stream()), kCannotReadFile);
  ThrowIfError(status);
  if (picture.ownHeader) ApplyOwnHeader(picture);
  if (image) ThrowIfError(SetBitDepth(image, picture.bitDepth));
  return picture;
}

// Without this note the end of an extension's write lock would cost the image its templates, even
// if nothing was read.
void BeginRead(GRImage_struct* image) {
  ThrowUnless(image, kNotAnImage);
  AttachmentsOf(image).NoteInfoWritten();
}

// Turns the indexes of a decoded picture into grey values or colours.
void ResolveIndexes(const Picture& picture) {
  if (std::ranges::equal(picture.palette, GreyPalette())) return;
  const AutoGRImage colours(OVRA_IMAGE_U8);
  ApplyPalette(picture.image, picture.palette, colours);
  ThrowIfError(SwapImages(colours, picture.image));
}

// Returns the descriptor.
Bytes ReadWhole(Input&& input, GRImage_struct* image, std::vector<PaletteEntry_struct>* palette) {
  // BeginRead must have refused a null image before its border is read here. The border is taken
  // over because this image is swapped in as a whole at the end.
  const AutoGRImage decoded(OVRA_IMAGE_U8, 0, 0, image->border);
  Picture picture = Decode(std::move(input), decoded, /*wantChunks=*/true);
  Bytes descriptor;
  if (picture.ownHeader) {  // templates are rebuilt from the exact pixels, so indexes stay
    descriptor = RestoreAttributes(picture, decoded);
  } else if (!picture.palette.empty() && !palette) {
    const AutoGRImage values(OVRA_IMAGE_U8);
    ApplyPalette(decoded, picture.palette, values);
    ThrowIfError(CopyImagePixels(values, decoded));
  }
  ThrowIfError(SwapImages(decoded, image));
  AttachmentsOf(image).NoteInfoMatchesPixels();
  // Comes after the last step that may throw, so a failure leaves the caller's palette as it was.
  // A picture without a palette empties it.
  if (palette) *palette = std::move(picture.palette);
  return descriptor;
}

// A failure leaves the image its bit depth too.
void TakePixels(const Picture& picture, GRImage_struct* image) {
  const uint32_t oldDepth = BitDepthOf(image);
  ThrowIfError(SetBitDepth(image, BitDepthAfterConversion(picture.image, image->type)));
  // The status is held back until the old depth is restored; thrown at once, it would skip that.
  const Status status = CopyImagePixels(picture.image, image);
  if (status != kSuccess) (void)SetBitDepth(image, oldDepth);
  ThrowIfError(status);
}

}  // namespace

// Keeps the type of the caller's image and converts the pixels to it, whereas ReadWhole swaps in
// the decoded image itself.
Status ReadImage(GRImage_struct* image, const char* path,
                 std::vector<PaletteEntry_struct>* palette) {
  return StatusOf([&] {
    BeginRead(image);
    const AutoGRImage decoded(OVRA_IMAGE_U8);
    Picture picture = Decode(Input(path), decoded, /*wantChunks=*/false);
    // Indexes are handed over only together with their palette and to an 8-bit image. A caller
    // with a colour image and a palette vector gets resolved pixels, and the palette as well.
    const bool wantsIndexes = palette && image->type == OVRA_IMAGE_U8;
    if (!picture.palette.empty() && !wantsIndexes) ResolveIndexes(picture);
    TakePixels(picture, image);
    if (palette) *palette = std::move(picture.palette);
  });
}

Status ReadImageAndLumenoInfo(GRImage_struct* image, const char* path,
                              std::vector<PaletteEntry_struct>* palette) {
  return StatusOf([&] {
    BeginRead(image);
    ReadWhole(Input(path), image, palette);
  });
}

Status ReadImageAndDescriptorInfo(const char* path, GRImage_struct* image,
                                  std::vector<uint8_t>* descriptor) {
  return StatusOf([&] {
    BeginRead(image);
    *descriptor = ReadWhole(Input(path), image, nullptr);
  });
}

Status UnflattenImage(GRImage_struct* image, std::span<const uint8_t> bytes) {
  return StatusOf([&] {
    BeginRead(image);
    ReadWhole(Input(bytes), image, nullptr);
  });
}

// The assignment happens after Decode has returned, so a failure leaves `info` unchanged.
Status zrlumsvc_GetFileInfo(const char* path, ImageFileInfo* info) {
  return StatusOf([&] { *info = Decode(Input(path), nullptr, /*wantChunks=*/false).info; });
}
