/*
 * Offers the file services as two families of C functions: the ovra ones return an int and pass
 * colours as 256-entry tables, the GW ones report through an error struct and pass palettes as
 * host handles. Each exported function hands an id, its argument checks and a lambda with the work
 * to CCall or GWCall, directly or through WriteAs or ReadWith. ReadForHost and DescribeForHost
 * serve the GW family, and DescribeFile serves both. Readers set their outputs after the file has
 * been read, so a file that cannot be read leaves them alone.
 */
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/files.h"
#include "io/file_options.h"
#include "ovra/files.h"
#include "platform/services/attachments/custom_data.h"
#include "platform/services/runtime/encoding.h"

namespace {

using Palette = std::vector<PaletteEntry_struct>;
using Reader = Status (*)(GRImage_struct*, const char*, Palette*);

// Common path of the ovra writers whose format is fixed by the type of their options. The default
// argument __builtin_FUNCTION() is evaluated where WriteAs is called, so name is that of the
// exported function; a wrapper in between would pass its own name instead.
int WriteAs(uint32_t id, const GRImage_struct* image, const char* fileName,
            const FileOptions& options, const RGB_struct* colourTable,
            const char* name = __builtin_FUNCTION()) {
  return CCall(
      id, {Read(image), NotNull(fileName)},
      [&] { return WriteImageEx(image, fileName, options, PaletteOf(colourTable)); }, name);
}

FilePalette HostPalette(GWHandle palette) {
  return HostElements<const PaletteEntry_struct>(palette);
}

int ReadWith(Reader reader, uint32_t id, GRImage_struct* image, const char* fileName,
             RGB_struct* colourTable, int32_t* colourCount,
             const char* name = __builtin_FUNCTION()) {
  Palette palette;
  // The reader gets null when the caller has no table, so it is not asked for a palette.
  const auto read = [&] { return reader(image, fileName, colourTable ? &palette : nullptr); };
  if (!CCall(id, {Write(image), NotNull(fileName)}, read, name)) return 0;
  // The count goes with the table: without a table it keeps its old value, and with one it is 0
  // for a file that has no palette.
  if (colourTable) SetIfGiven(colourCount, StoreColourTable(palette, colourTable));
  return 1;
}

// If the single-byte encoding cannot hold a group name, all names stay as they were stored.
Status ReadWithSingleByteTexts(GRImage_struct* image, const char* fileName, Palette* palette) {
  SetEncoding(StringEncoding::kSingleByte);
  ThrowIfError(ReadImageAndLumenoInfo(image, fileName, palette));
  const Status converted =
      CheckAndApplyStringDataConversion(image, ModifyOverlayGroupNameStringEncoding, image);
  // Running out of memory is the one conversion failure that is passed on; after any other the
  // image counts as read.
  return converted == kOutOfMemory ? converted : kSuccess;
}

void ReadForHost(GRImage_struct* image, const char* path, uint32_t* reservedOutput,
                 bool wantPalette, GWHandle hostPalette) {
  Palette palette;
  ThrowIfError(ReadImage(image, path, wantPalette ? &palette : nullptr));
  SetIfGiven(reservedOutput, 0);
  // An empty palette is assigned as well, which clears entries left over from an earlier read.
  if (wantPalette) CZRGWArray<PaletteEntry_struct>(hostPalette)->Assign(palette);
}

// Hands out the type and the size.
ImageFileInfo DescribeFile(const char* path, uint32_t* imageType, int32_t* width, int32_t* height) {
  ImageFileInfo info;
  // Throws before the first output is written. The outputs are optional, and callers pass null for
  // one that they do not offer.
  ThrowIfError(zrlumsvc_GetFileInfo(path, &info));
  SetIfGiven(imageType, info.type);
  SetIfGiven(width, info.width);
  SetIfGiven(height, info.height);
  return info;
}

void DescribeForHost(const ImageFileInfo& info, GWHandle typeName, uint32_t* pixelFormat,
                     GW_FileScale* scale) {
  CZRGWArray<char>(typeName)->Assign(info.typeName);
  SetIfGiven(pixelFormat, info.pixelFormat);
  SetIfGiven(scale, info.scale);
}

}  // namespace

extern "C" int ovraWriteFile(const GRImage_struct* image, const char* fileName,
                             const RGB_struct* colourTable) {
  std::string_view typeName;
  // FileTypeOfName throws, and here it runs outside CCall, so StatusOf turns the exception into a
  // status that the checks can report.
  const Status named = StatusOf([&] { typeName = FileTypeOfName(fileName); });
  // The name is judged before the image: a null name gives kNullPointer and "a.gif" gives
  // kFileTypeNotSupported even if the image is null too.
  return CCall(405, {Require(named == kSuccess, named), Read(image)},
               [&] { return WriteImage(image, fileName, typeName, PaletteOf(colourTable)); });
}

extern "C" int ovraWriteBMPFile(const GRImage_struct* image, const char* fileName,
                                uint32_t compress, const RGB_struct* colourTable) {
  return WriteAs(407, image, fileName, BmpOptions{compress != 0}, colourTable);
}

extern "C" int ovraWriteJPEGFile(const GRImage_struct* image, const char* fileName,
                                 uint32_t quality, const RGB_struct* colourTable) {
  return WriteAs(411, image, fileName, JpegOptions{quality}, colourTable);
}

extern "C" int ovraWritePNGFile(const GRImage_struct* image, const char* fileName, uint32_t effort,
                                const RGB_struct* colourTable) {
  return WriteAs(409, image, fileName, PngOptions{effort}, colourTable);
}

// The last parameter is ignored; apart from the id and the name passed on, this equals
// ovraWritePNGFile.
extern "C" int ovraWritePNGFile2(const GRImage_struct* image, const char* fileName, uint32_t effort,
                                 const RGB_struct* colourTable, uint32_t) {
  return WriteAs(602, image, fileName, PngOptions{effort}, colourTable);
}

extern "C" int ovraWriteTIFFFile(const GRImage_struct* image, const char* fileName,
                                 const TIFFWriteOptions_struct* options,
                                 const RGB_struct* colourTable) {
  // Null options are not refused, since they stand for the defaults.
  return WriteAs(413, image, fileName, TiffOptionsOf(options), colourTable);
}

extern "C" int ovraWriteJPEG2000File(const GRImage_struct* image, const char* fileName,
                                     int32_t lossless, float ratio,
                                     const JPEG2000WriteOptions_struct* options,
                                     const RGB_struct* colourTable) {
  Jpeg2000Options coding{lossless != 0, ratio};
  // Without the struct, colour transform and levels keep the defaults of Jpeg2000Options; lossless
  // and ratio come from the arguments either way.
  if (options) coding = {lossless != 0, ratio, options->colourTransform != 0, options->levels};
  return WriteAs(40367, image, fileName, coding, colourTable);
}

extern "C" int ovraWriteLumenoFile(const GRImage_struct* image, const char* fileName,
                                   const RGB_struct* colourTable) {
  // Does not go through WriteAs, as this service takes no format options.
  return CCall(35, {Read(image), NotNull(fileName)}, [&] {
    return Common_WriteImageAndLumenoInfo(image, fileName, PaletteOf(colourTable));
  });
}

extern "C" int ovraReadFile(GRImage_struct* image, const char* fileName, RGB_struct* colourTable,
                            int32_t* colourCount) {
  return ReadWith(ReadImage, 399, image, fileName, colourTable, colourCount);
}

// The unnamed uint32_t is ignored, so this differs from ovraReadFile just in its id and name.
extern "C" int ovraReadFile2(GRImage_struct* image, const char* fileName, uint32_t,
                             RGB_struct* colourTable, int32_t* colourCount) {
  return ReadWith(ReadImage, 40634, image, fileName, colourTable, colourCount);
}

extern "C" int ovraReadLumenoFile(GRImage_struct* image, const char* fileName,
                                  RGB_struct* colourTable, int32_t* colourCount) {
  return ReadWith(ReadWithSingleByteTexts, 40168, image, fileName, colourTable, colourCount);
}

extern "C" int ovraReadLumenoFile2(GRImage_struct* image, const char* fileName, uint32_t,
                                   RGB_struct* colourTable, int32_t* colourCount) {
  return ReadWith(ReadWithSingleByteTexts, 40636, image, fileName, colourTable, colourCount);
}

extern "C" int ovraGetFileInfo(const char* fileName, uint32_t* unit, float* xStep, float* yStep,
                               int32_t* width, int32_t* height, uint32_t* imageType) {
  // The list of checks is empty: a null file name is reported by the service that DescribeFile
  // calls, and null outputs are skipped.
  return CCall(404, {}, [&] {
    const GW_FileScale scale = DescribeFile(fileName, imageType, width, height).scale;
    SetIfGiven(unit, scale.unit);
    SetIfGiven(xStep, scale.xStep);
    SetIfGiven(yStep, scale.yStep);
  });
}

extern "C" void GW_WriteBMPFile(const GW_GRImage_struct* image, const char* path, GWHandle palette,
                                int32_t, const uint32_t* options, GW_Error_struct* error) {
  // The first element of options is the compression switch, and the unnamed int32_t is not read.
  // NotNull has to refuse a null array before the lambda evaluates options[0].
  GWCall(273, error, {Read(image), NotNull(options)}, [&](auto* source) {
    return WriteImageEx(source, path, BmpOptions{options[0] != 0}, HostPalette(palette));
  });
}

extern "C" void GW_WriteJPEGFile(const GW_GRImage_struct* image, const char* path, GWHandle palette,
                                 int32_t, const uint32_t* options, GW_Error_struct* error) {
  GWCall(276, error, {Read(image), NotNull(options)}, [&](auto* source) {
    return WriteImageEx(source, path, JpegOptions{options[0]}, HostPalette(palette));
  });
}

extern "C" void GW_WritePNGFile(const GW_GRImage_struct* image, const char* path, GWHandle palette,
                                int32_t, const uint32_t* options, GW_Error_struct* error) {
  GWCall(275, error, {Read(image), NotNull(options)}, [&](auto* source) {
    return WriteImageEx(source, path, PngOptions{options[0]}, HostPalette(palette));
  });
}

extern "C" void GW_WriteTIFFFile(const GW_GRImage_struct* image, const char* path, GWHandle palette,
                                 int32_t, const TIFFWriteOptions_struct* options,
                                 GW_Error_struct* error) {
  // Unlike the other GW writers this has no NotNull for options, because TiffOptionsOf turns null
  // into the defaults.
  GWCall(274, error, {Read(image)}, [&](auto* source) {
    return WriteImageEx(source, path, TiffOptionsOf(options), HostPalette(palette));
  });
}

extern "C" void GW_WriteJPEG2000File(const GW_GRImage_struct* image, const char* path,
                                     GWHandle palette, int32_t, const GW_JPEG2000Options* options,
                                     GW_Error_struct* error) {
  GWCall(40366, error, {Read(image), NotNull(options)}, [&](auto* source) {
    // The struct also holds lossless and ratio, which ovraWriteJPEG2000File takes as arguments, so
    // here it may not be null.
    const Jpeg2000Options coding{options->lossless != 0, options->ratio,
                                 options->colourTransform != 0, options->levels};
    return WriteImageEx(source, path, coding, HostPalette(palette));
  });
}

extern "C" void GW_ReadFile(GW_GRImage_struct* image, const char* path, uint32_t* reservedOutput,
                            uint32_t wantPalette, GWHandle, uint32_t, GWHandle palette,
                            GW_Error_struct* error) {
  // wantPalette becomes a bool, so any non-zero value asks for the palette, and the palette handle
  // is used in that case alone.
  GWCall(173, error, {Write(image)},
         [&](auto* to) { ReadForHost(to, path, reservedOutput, wantPalette, palette); });
}

extern "C" void GW_ReadFile2(GW_GRImage_struct* image, const char* path, uint32_t* reservedOutput,
                             uint32_t wantPalette, uint32_t, GWHandle, uint32_t, GWHandle palette,
                             GW_Error_struct* error) {
  GWCall(40633, error, {Write(image)},
         [&](auto* to) { ReadForHost(to, path, reservedOutput, wantPalette, palette); });
}

extern "C" void GW_GetFileInfo(const char* path, GWHandle typeName, uint32_t* pixelFormat,
                               int32_t* width, int32_t* height, GW_FileScale* scale,
                               GW_Error_struct* error) {
  GWCall(225, error, {}, [&] {
    // This variant has no output for the image type, so it passes null.
    DescribeForHost(DescribeFile(path, nullptr, width, height), typeName, pixelFormat, scale);
  });
}

extern "C" void GW_GetFileInfo_v2(const char* path, GWHandle typeName, uint32_t* pixelFormat,
                                  uint32_t* imageType, int32_t* width, int32_t* height,
                                  GW_FileScale* scale, GW_Error_struct* error) {
  // Uses the same id, 225, as GW_GetFileInfo.
  GWCall(225, error, {}, [&] {
    DescribeForHost(DescribeFile(path, imageType, width, height), typeName, pixelFormat, scale);
  });
}
