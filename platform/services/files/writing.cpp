// An image is encoded in memory first, so nothing that an encoder refuses ever touches a file.
#include "platform/services/files/container.h"

using namespace ImageFiles;

namespace {

// What the encoders take: nothing, or 256 entries for a U8 image.
std::vector<PaletteEntry_struct> PaddedPalette(const GRImage_struct* image, FilePalette palette) {
  // This runs before RunCodec is entered, and the next line reads the image's type, so a null
  // image has to be refused here.
  ThrowUnless(image, kNotAnImage);
  if (image->type != OVRA_IMAGE_U8 || palette.empty()) return {};
  std::vector<PaletteEntry_struct> full(palette.begin(), palette.end());
  // A short palette gets value-initialised entries up to 256 and a longer one loses its tail: 3
  // colours are followed by 253 such entries.
  full.resize(256);
  return full;
}

FileBytes EncodeAs(const GRImage_struct* image, const FileOptions& options, FilePalette palette) {
  const auto full = PaddedPalette(image, palette);
  FileBytes bytes;
  // The visit calls Encode with whichever option type the variant holds, and the result leaves
  // through the captured bytes. RunCodec hands back a status, which has to be thrown on, or a
  // refused image would be returned as if encoded.
  const auto encode = [&](const auto& format) { bytes = Encode(image, format, full); };
  ThrowIfError(RunCodec([&] { std::visit(encode, options); }));
  return bytes;
}

FileBytes EncodeWhole(const GRImage_struct* image, FilePalette palette, uint32_t flags = 0,
                      ByteView descriptor = {}) {
  return EncodeContainer(image, PaddedPalette(image, palette), flags, descriptor);
}

// The array keeps its first `kept` bytes, and ends with these.
void PutBytes(ByteView bytes, Array1D* array, uint32_t kept = 0) {
  std::ranges::copy(bytes, ResizedElements<uint8_t>(array, kept + bytes.size()) + kept);
}

// Names must match exactly, case included. TQMX is absent because WriteImage takes it before
// asking here.
FileOptions DefaultOptions(std::string_view typeName) {
  if (typeName == "BMP") return BmpOptions{};
  if (typeName == "TIFF") return TiffOptions{};
  if (typeName == "JPEG") return JpegOptions{};
  if (typeName == "PNG") return PngOptions{};
  if (typeName == "JPEG2000") return Jpeg2000Options{};
  throw kFileTypeNotSupported;
}

}  // namespace

Status WriteImage(const GRImage_struct* image, const char* path, std::string_view typeName,
                  FilePalette palette) {
  return StatusOf([&] {
    StoreFile(path, typeName == "TQMX" ? EncodeWhole(image, palette, OwnHeader::kTqmx)
                                       : EncodeAs(image, DefaultOptions(typeName), palette));
  });
}

Status WriteImageEx(const GRImage_struct* image, const char* path, const FileOptions& options,
                    FilePalette palette) {
  return StatusOf([&] { StoreFile(path, EncodeAs(image, options, palette)); });
}

Status WriteImageStringEx(const GRImage_struct* image, Array1D* bytes, const FileOptions& options,
                          FilePalette palette) {
  // Encoding finishes before PutBytes is entered, so an encoder's failure leaves the array's size
  // and contents as they were.
  return StatusOf([&] { PutBytes(EncodeAs(image, options, palette), bytes); });
}

Status Common_WriteImageAndLumenoInfo(const GRImage_struct* image, const char* path,
                                      FilePalette palette) {
  return StatusOf([&] { StoreFile(path, EncodeWhole(image, palette)); });
}

Status Common_WriteImageAndLumenoInfoString(const GRImage_struct* image, Array1D* bytes,
                                            FilePalette palette) {
  return StatusOf([&] { PutBytes(EncodeWhole(image, palette), bytes); });
}

Status WriteImageAndDescriptorInfo(const char* path, const GRImage_struct* image,
                                   std::span<const uint8_t> descriptor) {
  return StatusOf([&] { StoreFile(path, EncodeWhole(image, {}, /*flags=*/0, descriptor)); });
}

Status FlattenImageToArray1D(const GRImage_struct* image, Array1D* bytes) {
  return StatusOf([&] {
    uint32_t kept;
    // The old size is read before PutBytes resizes the array, so the image is appended: 50 encoded
    // bytes behind 100 existing ones give 150, written from offset 100.
    ThrowIfError(GetArray1DSize(bytes, &kept));
    PutBytes(EncodeWhole(image, {}), bytes, kept);
  });
}
