/*
 * Turns an image into bytes in memory, either encoded as BMP, JPEG, PNG or TIFF or flattened, and
 * rebuilds an image from flattened bytes. The ovra writers fill a local byte array and then hand
 * its buffer and size over to the caller, while the GW writers put the bytes into a string handle
 * that the caller passes in. In both families the arguments are listed as checks for the call
 * wrapper, and the work sits in a callback that reports failure by a status or a throw.
 */
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/image_strings.h"
#include "io/file_options.h"
#include "platform/host/system.h"
#include "platform/services/images/image_list.h"

namespace {

// Compared only in ovraFlatten, where this one mode value is turned down.
constexpr uint32_t kRefusedFlattenMode = 2;

// The default for name is evaluated at the call site, so it holds the name of the export that
// called StringCall, not "StringCall". An export that went through another helper would report
// that helper's name instead.
ImageString_struct* StringCall(uint32_t id, const GRImage_struct* image,
                               FunctionRef<Status(Array1D*)> write,
                               const char* name = __builtin_FUNCTION()) {
  const auto engine = [&] {
    TypedArray1D<uint8_t> bytes;
    // A failed write throws here, before the result struct is allocated, so there is nothing
    // half-filled to give back.
    ThrowIfError(write(bytes.get()));
    auto result = NewResult<ImageString_struct, &ImageString_struct::bytes>();
    // DetachToCaller stores the byte count in the result while giving up the buffer, and release()
    // ends the local ownership. From here the buffer belongs to whoever receives the struct.
    result->bytes = bytes.DetachToCaller(&result->size).release();
    return result;
  };
  return CCallReturning(id, {Read(image)}, engine, name);
}

// Captures by value because the returned callback outlives this function's parameters; capturing
// options by reference would leave it dangling. The palette is looked up only when the callback
// runs.
auto Encoder(const GRImage_struct* image, FileOptions options, const RGB_struct* colourTable) {
  return [=](Array1D* bytes) {
    return WriteImageStringEx(image, bytes, options, PaletteOf(colourTable));
  };
}

// The temporary array wrapper around string lives until the end of the full expression, so it
// outlasts the write that fills it.
Status WriteHostString(const GRImage_struct* image, GWHandle string, GWHandle palette,
                       const FileOptions& options) {
  return WriteImageStringEx(image, CZRGWArray<uint8_t>(string)->get(), options,
                            HostElements<const PaletteEntry_struct>(palette));
}

// Stores the length as four big-endian bytes, so 258 becomes 00 00 01 02. Lengths above INT32_MAX
// are refused because the field is meant to be readable as a signed count. The memcpy matters: the
// target can sit at an unaligned offset behind a name of any length.
void PutLength(size_t length, char* to) {
  ThrowUnless(length <= INT32_MAX, kSignedCountTooLarge);
  const uint32_t bigEndian = GetBigEndianLong(uint32_t(length));
  std::memcpy(to, &bigEndian, sizeof bigEndian);
}

// gw/image_strings.h describes the record.
void FlattenForHost(const GRImage_struct* image, const std::string& name, std::string_view prefix,
                    GWHandle string) {
  constexpr size_t kLength = sizeof(uint32_t);
  // The prefix must have room for two separate length fields, its first four bytes and its last
  // four, hence at least eight bytes.
  ThrowUnless(prefix.size() >= 2 * kLength, kDataEndEarly);
  // The name goes in right behind the first length field. With an eight-byte prefix and the name
  // "abc", the header is 11 bytes: length at 0, name at 4, second length at 7. Whatever a longer
  // prefix holds between its two fields stays between the name and the second length.
  const std::string header = std::string(prefix).insert(kLength, name);
  const CZRGWArray<char> record(string);
  record->Assign(header);
  ThrowIfError(FlattenImageToArray1D(image, record->get()));
  // Both lengths are filled in last, since the second is known only after flattening, and data()
  // is fetched again because the array has grown. With an 11-byte header and a 111-byte record,
  // 100 is written at offset 7.
  PutLength(name.size(), record->data());
  PutLength(record->size() - header.size(), record->data() + header.size() - kLength);
}

}  // namespace

extern "C" ImageString_struct* ovraWriteBMPString(const GRImage_struct* image, uint32_t compress,
                                                  const RGB_struct* colourTable) {
  return StringCall(40606, image, Encoder(image, BmpOptions{compress != 0}, colourTable));
}

extern "C" ImageString_struct* ovraWriteJPEGString(const GRImage_struct* image, uint32_t quality,
                                                   const RGB_struct* colourTable) {
  return StringCall(40607, image, Encoder(image, JpegOptions{quality}, colourTable));
}

// The unnamed argument is ignored; only effort reaches the PNG options.
extern "C" ImageString_struct* ovraWritePNGString(const GRImage_struct* image, uint32_t effort,
                                                  uint32_t, const RGB_struct* colourTable) {
  return StringCall(40608, image, Encoder(image, PngOptions{effort}, colourTable));
}

extern "C" ImageString_struct* ovraWriteTIFFString(const GRImage_struct* image,
                                                   const TIFFWriteOptions_struct* options,
                                                   const RGB_struct* colourTable) {
  return StringCall(40609, image, Encoder(image, TiffOptionsOf(options), colourTable));
}

extern "C" ImageString_struct* ovraWriteImageAndLumenoInfoString(const GRImage_struct* image,
                                                                 const RGB_struct* colourTable) {
  return StringCall(40610, image, [&](Array1D* bytes) {
    return Common_WriteImageAndLumenoInfoString(image, bytes, PaletteOf(colourTable));
  });
}

// Apart from the refused value, mode does not affect the result: 0, 1 and 3 all flatten the same
// way. The two unnamed arguments are ignored.
extern "C" void* ovraFlatten(const GRImage_struct* image, uint32_t mode, uint32_t, uint32_t,
                             uint32_t* size) {
  return CCallReturning(40356, {Read(image), Require(mode != kRefusedFlattenMode, kBadFlattenMode)},
                        [&] {
                          TypedArray1D<uint8_t> bytes;
                          ThrowIfError(FlattenImageToArray1D(image, bytes.get()));
                          return bytes.DetachToCaller(size);
                        });
}

// Wraps bytes and size as a view without copying, so the buffer must stay valid until the call
// returns.
extern "C" int ovraUnflatten(GRImage_struct* image, const void* bytes, uint32_t size) {
  return CCall(40357, {Write(image), NotNull(bytes)}, [&] {
    return UnflattenImage(image, {static_cast<const uint8_t*>(bytes), size});
  });
}

// Only options[0] is read, and any nonzero value there turns compression on.
extern "C" void GW_WriteBMPString(const GW_GRImage_struct* image, GWHandle string, GWHandle palette,
                                  int32_t, const uint32_t* options, GW_Error_struct* error) {
  GWCall(40382, error, {Read(image), NotNull(options)}, [&](auto* source) {
    return WriteHostString(source, string, palette, BmpOptions{options[0] != 0});
  });
}

extern "C" void GW_WriteJPEGString(const GW_GRImage_struct* image, GWHandle string,
                                   GWHandle palette, int32_t, const uint32_t* options,
                                   GW_Error_struct* error) {
  GWCall(40385, error, {Read(image), NotNull(options)}, [&](auto* source) {
    return WriteHostString(source, string, palette, JpegOptions{options[0]});
  });
}

extern "C" void GW_WritePNGString(const GW_GRImage_struct* image, GWHandle string, GWHandle palette,
                                  int32_t, const uint32_t* options, GW_Error_struct* error) {
  GWCall(40384, error, {Read(image), NotNull(options)}, [&](auto* source) {
    return WriteHostString(source, string, palette, PngOptions{options[0]});
  });
}

// Unlike the other GW writers, this one has no null check on options and passes the pointer to
// TiffOptionsOf as it is.
extern "C" void GW_WriteTIFFString(const GW_GRImage_struct* image, GWHandle string,
                                   GWHandle palette, int32_t,
                                   const TIFFWriteOptions_struct* options, GW_Error_struct* error) {
  GWCall(40383, error, {Read(image)}, [&](auto* source) {
    return WriteHostString(source, string, palette, TiffOptionsOf(options));
  });
}

// A nonzero uniqueName stores the process-unique name in the record instead of the plain image
// name. The callback returns no status, because FlattenForHost reports failures by throwing.
extern "C" void GW_Flatten2(const GW_GRImage_struct* image, uint32_t, uint32_t, uint32_t,
                            uint32_t uniqueName, GWHandle prefix, GWHandle string,
                            GW_Error_struct* error) {
  GWCall(40355, error, {Read(image)}, [&](auto* source) {
    FlattenForHost(source, uniqueName ? GetProcessUniqueName(source) : GetImageName(source),
                   HostString(prefix), string);
  });
}

extern "C" void GW_Flatten(const GW_GRImage_struct* image, uint32_t, uint32_t, uint32_t,
                           GWHandle prefix, GWHandle string, GW_Error_struct* error) {
  GWCall(40355, error, {Read(image)}, [&](auto* source) {
    FlattenForHost(source, GetImageName(source), HostString(prefix), string);
  });
}
