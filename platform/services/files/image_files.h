// Image files and their in-memory forms: BMP, TIFF, JPEG, PNG, JPEG 2000, and the container, a PNG
// whose private chunks hold the exact pixel type and what is attached to an image.
//
// Callers hold the locks. A failed read leaves the image as it was, and a failed write the file,
// unless the disk fails. Readers go by content, never by the name: kCannotReadFile, kBadFileFormat
// for what is no image or is damaged, kBadFilePixelDepth. Writers: kTypeNotSupported, kNoPixels,
// kCannotWriteFile.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <variant>
#include <vector>

#include "gw/files.h"
#include "platform/services/images/images.h"
#include "platform/services/images/palettes.h"
#include "platform/services/runtime/arrays.h"

// Applies to U8 images only; empty is none, and missing entries are black.
using FilePalette = std::span<const PaletteEntry_struct>;

// Qualities and efforts run from 0 to 1000.
inline constexpr uint32_t kDefaultFileQuality = 750;

struct BmpOptions {  // U8, RGB32
  bool runLengths = false;
};
struct TiffOptions {  // U8, I16, U16, float, RGB32, RGB-U64
  uint32_t rowsPerStrip = 0;
  uint32_t photometric = OVRA_TIFF_BLACK_IS_ZERO;
  uint32_t compression = OVRA_TIFF_UNCOMPRESSED;
};
struct JpegOptions {  // U8, RGB32
  uint32_t quality = kDefaultFileQuality;
};
struct PngOptions {  // U8, I16, U16, RGB32, RGB-U64
  uint32_t effort = kDefaultFileQuality;
};
struct Jpeg2000Options {  // as PNG
  bool lossless = true;
  float ratio = 0;  // 1 or less is lossless too
  bool colourTransform = true;
  uint32_t levels = 5;
};
using FileOptions = std::variant<BmpOptions, TiffOptions, JpegOptions, PngOptions, Jpeg2000Options>;

// "BMP", "TIFF", "JPEG", "PNG" or "JPEG2000" with default options, or "TQMX", the container.
Status WriteImage(const GRImage_struct* image, const char* path, std::string_view typeName,
                  FilePalette palette = {});
Status WriteImageEx(const GRImage_struct* image, const char* path, const FileOptions& options,
                    FilePalette palette = {});
Status WriteImageStringEx(const GRImage_struct* image, Array1D* bytes, const FileOptions& options,
                          FilePalette palette = {});

// Converts to the image's type and keeps its attributes but the bit depth. `palette` receives the
// colours of an indexed file, or nothing; a U8 image then gets the indexes instead of grey values.
Status ReadImage(GRImage_struct* image, const char* path,
                 std::vector<PaletteEntry_struct>* palette = nullptr);

// The container takes images of every type, empty ones too, without loss.
Status Common_WriteImageAndLumenoInfo(const GRImage_struct* image, const char* path,
                                      FilePalette palette = {});
Status Common_WriteImageAndLumenoInfoString(const GRImage_struct* image, Array1D* bytes,
                                            FilePalette palette = {});
Status WriteImageAndDescriptorInfo(const char* path, const GRImage_struct* image,
                                   std::span<const uint8_t> descriptor);

// These give the image the file's type and attributes and keep only its border. They take ordinary
// image files too, which bring no attributes but perhaps a bit depth.
Status ReadImageAndLumenoInfo(GRImage_struct* image, const char* path,
                              std::vector<PaletteEntry_struct>* palette = nullptr);
Status ReadImageAndDescriptorInfo(const char* path, GRImage_struct* image,
                                  std::vector<uint8_t>* descriptor);

// The flat form is the container in memory. It is appended to `bytes`.
Status FlattenImageToArray1D(const GRImage_struct* image, Array1D* bytes);
Status UnflattenImage(GRImage_struct* image, std::span<const uint8_t> bytes);

struct ImageFileInfo {
  std::string_view typeName;  // as WriteImage takes it; static
  FilePixelFormat_enum pixelFormat;
  uint32_t type;  // that holds the colours without loss; U8 for indexed files
  int32_t width, height;
  GW_FileScale scale = {1, 1, 0};
};

// Reads the header only.
Status zrlumsvc_GetFileInfo(const char* path, ImageFileInfo* info);
