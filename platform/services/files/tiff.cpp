/*
 * Reads and writes TIFF with libtiff, which is given callbacks in place of a file. Session owns
 * the library's handle, passes its reads, writes and seeks to an Input or Output, and keeps flags
 * for troubles that the library only warns about. For reading, Decoder fetches the tags while it
 * is constructed; Decode then settles the pixel type, checks the sizes against the input, and
 * copies strips or tiles into the picture. For writing, Encode sets the tags, hands over the rows
 * from top to bottom, and flushes before it takes the bytes from the Output.
 */
#include <fcntl.h>
#include <tiffio.h>

#include <array>
#include <cerrno>

#include "platform/services/files/codecs.h"
#include "platform/services/images/pixel_buffer.h"

namespace ImageFiles {
namespace {

// The library knows more, but some of those decoders take minutes over a damaged strip, end the
// process when memory is short, or leave pixels out without a word.
constexpr int kReadableSchemes[] = {
    COMPRESSION_NONE,     COMPRESSION_PACKBITS,  COMPRESSION_LZW,      COMPRESSION_ADOBE_DEFLATE,
    COMPRESSION_DEFLATE,  COMPRESSION_ZSTD,      COMPRESSION_LZMA,     COMPRESSION_JPEG,
    COMPRESSION_CCITTRLE, COMPRESSION_CCITTFAX3, COMPRESSION_CCITTFAX4};

// An open file of the library, on an Input or an Output. It prints nothing.
class Session {
 public:
  // The "m" turns memory mapping off, so the library fetches its data through Read.
  explicit Session(Input& input) : input_(&input) { Open("rm"); }
  Session(Output& output, bool big) : output_(&output) { Open(big ? "w8" : "w"); }
  ~Session() {
    if (output_) TIFFSetMode(tiff_, O_RDONLY);  // or it would write what a failure has left
    TIFFCleanup(tiff_);
  }
  // The library holds the address of this object as its handle, so the object must stay where it
  // is.
  Session(const Session&) = delete;

  operator TIFF*() const { return tiff_; }
  template <class T>
  T Field(uint32_t tag, T fallback = 0) const {
    // The library writes through an untyped pointer, so T must have the width it uses for the tag:
    // 16 bits for TIFFTAG_BITSPERSAMPLE, 32 for TIFFTAG_IMAGEWIDTH. The fallback stays when the
    // file lacks the tag and the library has no default for it.
    TIFFGetFieldDefaulted(tiff_, tag, &fallback);
    return fallback;
  }

  // To be called after fields were read or set. Without memory the library leaves them out, or
  // marks them as set and crashes over them, and only errno tells.
  static void CheckMemory() { ThrowUnless(errno != ENOMEM, kOutOfMemory); }

  // The library mends what it can, with a warning at most: tags beyond the end are dropped, and
  // rows that cannot be decoded are filled.
  bool cutOff = false, warned = false;

 private:
  static Session& Of(void* handle) { return *static_cast<Session*>(handle); }

  static tmsize_t Read(thandle_t handle, void* to, tmsize_t count) {
    Session& self = Of(handle);
    const tmsize_t read = self.input_ ? self.input_->ReadUpTo(to, count) : 0;
    self.cutOff |= read < count;
    return read;
  }
  static tmsize_t Write(thandle_t handle, void* from, tmsize_t count) {
    return Of(handle).output_->Write(from, count) ? count : -1;
  }
  static toff_t Size(thandle_t handle) {
    return Of(handle).input_ ? Of(handle).input_->size() : Of(handle).output_->size();
  }
  static toff_t Seek(thandle_t handle, toff_t offset, int origin) {
    Session& self = Of(handle);
    // toff_t is unsigned: a negative offset arrives as a huge number, and the sum wraps round to
    // the right position.
    if (origin == SEEK_END) offset += Size(handle);
    if (origin == SEEK_CUR) {
      offset += self.input_ ? self.input_->position() : self.output_->position();
    }
    // An Output takes a position beyond its end and closes the gap at the next write. An Input
    // refuses one, which counts as cut off.
    if (self.output_) self.output_->Seek(offset);
    if (self.output_ || self.input_->TrySeek(offset)) return offset;
    self.cutOff = true;
    return toff_t(-1);
  }
  static int Complain(TIFF*, void* handle, const char* module, const char* text, va_list) {
    // Before it decodes a strip, the library remarks on harmless habits of other writers, and on a
    // JPEG picture that is too small to fill the strip.
    const bool harmless = module && std::string_view(module).ends_with("PreDecode") &&
                          !std::string_view(text).starts_with("Improper JPEG strip");
    Of(handle).warned |= !harmless;
    // Non-zero tells the library that the message is dealt with, so its global handlers do not
    // print it.
    return 1;
  }

  void Open(const char* mode) {
    TIFFOpenOptions* options = TIFFOpenOptionsAlloc();
    ThrowUnless(options, kOutOfMemory);
    TIFFOpenOptionsSetErrorHandlerExtR(options, Complain, this);
    TIFFOpenOptionsSetWarningHandlerExtR(options, Complain, this);
    if (input_) TIFFOpenOptionsSetMaxSingleMemAlloc(options, CompressedPixelLimit(*input_));
    const auto close = [](thandle_t) { return 0; };
    // An ENOMEM left by an earlier call would make CheckMemory throw without cause.
    errno = 0;
    tiff_ = TIFFClientOpenExt("", mode, this, Read, Write, Seek, close, Size, nullptr, nullptr,
                              options);
    TIFFOpenOptionsFree(options);
    ThrowUnless(tiff_, input_ ? kBadFileFormat : kOutOfMemory);
    CheckMemory();
  }

  Input* input_ = nullptr;
  Output* output_ = nullptr;
  TIFF* tiff_ = nullptr;
};

// Works for 16-bit samples too, as flipping both bytes turns v into 65535 - v: 0x0100 becomes
// 0xFEFF.
void Invert(std::span<uint8_t> bytes) {
  for (uint8_t& byte : bytes) byte = ~byte;
}

// Reads the first image of a file, in strips or tiles, with channels together or in planes.
class Decoder {
 public:
  explicit Decoder(Input& input) : input_(input), tiff_(input) {
    TIFFGetField(tiff_, TIFFTAG_PHOTOMETRIC, &photometric_);
    if (photometric_ == PHOTOMETRIC_YCBCR && compression_ == COMPRESSION_JPEG && !planar_) {
      // The library then converts to RGB itself and brings reduced colour channels up to full
      // size, so the later steps can treat the file as plain RGB.
      TIFFSetField(tiff_, TIFFTAG_JPEGCOLORMODE, JPEGCOLORMODE_RGB);
      photometric_ = PHOTOMETRIC_RGB;
    }
    ThrowUnless(!tiff_.cutOff, kBadFileFormat);
  }

  void Decode(Picture& picture) {
    const uint32_t type = ImageType();
    if (picture.image) CheckBlocks();
    // Bounds the size that a damaged header may claim. Uncompressed pixels cannot outnumber what
    // the file's bits can hold: 3000 bytes with 3 samples of 8 bits allow 3000 * 8 / 24 = 1000
    // pixels. ImageType has to run first, because it refuses a depth of zero, which would be a
    // divisor here.
    const uint64_t limit = compression_ == COMPRESSION_NONE
                               ? input_.size() * 8 / (bits_ * (planar_ ? 1 : samples_))
                               : CompressedPixelLimit(input_);
    if (!picture.Begin(type, width_, height_, PixelFormatOf(type, bits_, samples_), limit)) return;
    if (photometric_ == PHOTOMETRIC_PALETTE) picture.palette = Palette();

    const auto rows = WritableBytesOf(picture.image);
    ReadBlocks(rows, BytesPerPixel(type));
    for (int y = 0; y < rows.height; ++y) {
      if (bits_ < 8 && picture.palette.empty()) {
        // Spreads the greys over 0 to 255: the factor is 255 for 1 bit, 85 for 2 and 17 for 4, so
        // a 4-bit 15 becomes 255. Indexes into a palette must not be scaled.
        for (uint8_t& grey : rows.line(y)) grey *= 255 / ((1 << bits_) - 1);
      }
      // Has to follow the scaling, so that a 1-bit 0 ends as 255. Floats are left out, since
      // flipping their bits does not reverse the order of their values.
      if (photometric_ == PHOTOMETRIC_MINISWHITE && type != OVRA_IMAGE_FLOAT) Invert(rows.line(y));
    }
  }

 private:
  uint32_t ImageType() const {
    const auto format = tiff_.Field<uint16_t>(TIFFTAG_SAMPLEFORMAT);
    const bool natural = format == SAMPLEFORMAT_UINT || format == SAMPLEFORMAT_VOID;
    const bool grey = photometric_ <= PHOTOMETRIC_MINISBLACK;
    const bool byteOrLess =
        bits_ == 8 || (samples_ == 1 && (bits_ == 1 || bits_ == 2 || bits_ == 4));
    if (photometric_ == PHOTOMETRIC_RGB && natural && samples_ >= 3) {
      if (bits_ == 8) return OVRA_IMAGE_RGB32;
      if (bits_ == 16) return OVRA_IMAGE_RGBU64;
    }
    if ((grey || photometric_ == PHOTOMETRIC_PALETTE) && natural && byteOrLess) {
      return OVRA_IMAGE_U8;
    }
    if (grey && bits_ == 16 && natural) return OVRA_IMAGE_U16;
    if (grey && bits_ == 16 && format == SAMPLEFORMAT_INT) return OVRA_IMAGE_I16;
    if (grey && bits_ == 32 && format == SAMPLEFORMAT_IEEEFP) return OVRA_IMAGE_FLOAT;
    throw kBadFilePixelDepth;
  }

  std::vector<PaletteEntry_struct> Palette() const {
    uint16_t *red, *green, *blue;
    ThrowUnless(TIFFGetField(tiff_, TIFFTAG_COLORMAP, &red, &green, &blue), kBadFileFormat);
    std::vector<PaletteEntry_struct> palette(size_t{1} << bits_);
    for (size_t i = 0; i < palette.size(); ++i) {
      palette[i] = {uint8_t(red[i] >> 8), uint8_t(green[i] >> 8), uint8_t(blue[i] >> 8)};
    }
    return palette;
  }

  void CheckBlocks() const {
    ThrowUnless(std::ranges::count(kReadableSchemes, compression_) > 0, kBadFileFormat);
    // A damaged size asks for more strips or tiles than the file lists.
    const uint32_t count = tiled_ ? TIFFNumberOfTiles(tiff_) : TIFFNumberOfStrips(tiff_);
    for (uint32_t i = 0; i < count; ++i) {
      ThrowUnless(TIFFGetStrileByteCount(tiff_, i) > 0, kBadFileFormat);
    }
  }

  void ReadBlocks(Plane<uint8_t> rows, int pixelBytes) {
    const uint64_t blockWidth = tiled_ ? tiff_.Field<uint32_t>(TIFFTAG_TILEWIDTH) : width_;
    // Without the tag, rowsPerStrip_ is the largest 32-bit number, which means one strip for the
    // whole image; the image's height bounds it.
    const uint64_t blockHeight =
        tiled_ ? tiff_.Field<uint32_t>(TIFFTAG_TILELENGTH) : std::min(height_, rowsPerStrip_);
    // A product of zero wraps to the largest number and is refused too, which keeps the division
    // by blockHeight below valid. Two factors of 32 bits cannot overflow 64.
    ThrowUnless(blockWidth * blockHeight - 1 < CompressedPixelLimit(input_), kBadFileFormat);
    // Rows end on whole bytes: 10 pixels with one 1-bit sample take (10 + 7) / 8 = 2 bytes.
    const size_t rowBytes = (blockWidth * (planar_ ? 1 : samples_) * bits_ + 7) / 8;
    ThrowUnless(rowBytes <= CompressedPixelLimit(input_) * 8 / blockHeight, kBadFileFormat);
    // A damaged strip may leave pixels out: they must not show old memory. Fresh memory stays
    // untouched, so that a false size costs none.
    const PixelBuffer buffer(rowBytes * blockHeight);
    std::fill_n(buffer.data(), buffer.usedBytes(), std::byte{});
    auto* const block = reinterpret_cast<uint8_t*>(buffer.data());
    const auto read = tiled_ ? TIFFReadEncodedTile : TIFFReadEncodedStrip;

    // Warnings up to here were about tags. From now on one may mean that pixels were made up, so
    // it fails the read below.
    tiff_.warned = false;
    for (int plane = 0; plane < (planar_ ? Channels() : 1); ++plane) {
      for (uint64_t top = 0; top < height_; top += blockHeight) {
        const size_t height = std::min(blockHeight, height_ - top);
        if (!tiled_ && height < rowsPerStrip_) AllowForPadding();
        // A tile is stored in full even where it hangs over the edge, while the last strip is read
        // for just the rows that are left: of 100 rows in strips of 64, the second strip has 36.
        const tmsize_t size = rowBytes * (tiled_ ? blockHeight : height);
        for (uint64_t left = 0; left < width_; left += blockWidth) {
          const uint32_t index = tiled_ ? TIFFComputeTile(tiff_, left, top, 0, plane)
                                        : TIFFComputeStrip(tiff_, top, plane);
          ThrowUnless(read(tiff_, index, block, size) == size && !tiff_.warned, kBadFileFormat);
          for (size_t y = 0; y < height; ++y) {
            Place(&block[y * rowBytes], plane, std::min(blockWidth, width_ - left),
                  rows.row(int(top + y)) + left * pixelBytes);
          }
        }
      }
    }
  }

  // Some writers pad the last strip to the full height. The library's faster inflater then stops
  // short of the last pixels and reports success.
  void AllowForPadding() {
    if (compression_ != COMPRESSION_ADOBE_DEFLATE && compression_ != COMPRESSION_DEFLATE) return;
    TIFFSetField(tiff_, TIFFTAG_DEFLATE_SUBCODEC, DEFLATE_SUBCODEC_ZLIB);
  }

  int Channels() const { return photometric_ == PHOTOMETRIC_RGB ? 3 : 1; }

  void Place(const uint8_t* in, int plane, size_t count, uint8_t* out) const {
    if (bits_ < 8) return UnpackBits(in, bits_, {out, count});
    if (bits_ == 8) return PlaceSamples<uint8_t>(in, plane, count, out);
    if (bits_ == 16) return PlaceSamples<uint16_t>(in, plane, count, out);
    PlaceSamples<uint32_t>(in, plane, count, out);
  }

  // Samples beyond grey, or beyond red, green and blue, are dropped.
  template <class Sample>
  void PlaceSamples(const uint8_t* bytes, int plane, size_t count, uint8_t* pixels) const {
    const auto* in = reinterpret_cast<const Sample*>(bytes);
    auto* out = reinterpret_cast<Sample*>(pixels);
    const size_t step = planar_ ? 1 : samples_;
    if (Channels() == 1 && step == 1) {
      std::copy_n(in, count, out);
    } else if (Channels() == 1) {
      for (size_t x = 0; x < count; ++x) out[x] = in[x * step];
    } else if (planar_) {
      // A pixel in memory holds blue, green, red and a fourth sample, so plane 0, red, goes to
      // offset 2 and plane 2, blue, to offset 0.
      for (size_t x = 0; x < count; ++x) out[4 * x + 2 - plane] = in[x];
    } else {
      // Turns 10, 20, 30 from the file into 30, 20, 10 and leaves the fourth sample of the pixel
      // alone.
      for (; count > 0; --count, in += step, out += 4) std::reverse_copy(in, in + 3, out);
    }
  }

  Input& input_;
  Session tiff_;
  // Members are initialised in the order of their declaration, so those read from tags must stay
  // below tiff_, and photometric_ below samples_.
  const uint32_t width_ = tiff_.Field<uint32_t>(TIFFTAG_IMAGEWIDTH);
  const uint32_t height_ = tiff_.Field<uint32_t>(TIFFTAG_IMAGELENGTH);
  const uint32_t rowsPerStrip_ = tiff_.Field<uint32_t>(TIFFTAG_ROWSPERSTRIP);
  const int bits_ = tiff_.Field<uint16_t>(TIFFTAG_BITSPERSAMPLE);
  const int samples_ = tiff_.Field<uint16_t>(TIFFTAG_SAMPLESPERPIXEL, 1);
  const int compression_ = tiff_.Field<uint16_t>(TIFFTAG_COMPRESSION);
  const bool planar_ = tiff_.Field<uint16_t>(TIFFTAG_PLANARCONFIG) == PLANARCONFIG_SEPARATE;
  const bool tiled_ = TIFFIsTiled(tiff_);
  uint16_t photometric_ = samples_ >= 3 ? PHOTOMETRIC_RGB : PHOTOMETRIC_MINISBLACK;
};

int PhotometricOf(uint32_t type, const TiffOptions& options, FilePalette palette) {
  if (IsColour(type)) return PHOTOMETRIC_RGB;
  if (!palette.empty()) return PHOTOMETRIC_PALETTE;
  // The wish for inverted grey is ignored for signed and float images. Encode inverts its rows by
  // the value returned here, so the tag and the pixels agree.
  const bool inverted =
      options.photometric == OVRA_TIFF_WHITE_IS_ZERO && IsOneOf<PixelU8, PixelU16>(type);
  return inverted ? PHOTOMETRIC_MINISWHITE : PHOTOMETRIC_MINISBLACK;
}

void SetSampleFields(TIFF* tiff, uint32_t type, uint32_t compression) {
  constexpr int kSchemes[] = {COMPRESSION_NONE, COMPRESSION_PACKBITS, COMPRESSION_LZW,
                              COMPRESSION_ADOBE_DEFLATE};
  // A colour has four channels, of which the last is left out.
  TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, IsColour(type) ? 3 : 1);
  // Bits of one channel, not of the pixel: a colour of 4 bytes gives 4 * 2 = 8, one of 8 bytes
  // gives 16, and a grey of 2 bytes gives 2 * 8 = 16.
  TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, BytesPerPixel(type) * (IsColour(type) ? 2 : 8));
  int format = SAMPLEFORMAT_UINT;
  if (type == OVRA_IMAGE_FLOAT) format = SAMPLEFORMAT_IEEEFP;
  if (type == OVRA_IMAGE_I16) format = SAMPLEFORMAT_INT;
  TIFFSetField(tiff, TIFFTAG_SAMPLEFORMAT, format);
  TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
  // Option values above 3 end at the last scheme. The compression must be set before the
  // predictor, a field that the library knows only once a codec that supports it is chosen.
  ThrowUnless(TIFFSetField(tiff, TIFFTAG_COMPRESSION, kSchemes[std::min<uint32_t>(compression, 3)]),
              kOutOfMemory);
  if (compression >= OVRA_TIFF_LZW && type != OVRA_IMAGE_FLOAT) {
    TIFFSetField(tiff, TIFFTAG_PREDICTOR, PREDICTOR_HORIZONTAL);
  }
}

void SetColourMap(TIFF* tiff, FilePalette palette) {
  std::array<uint16_t, 256> red, green, blue;
  for (size_t i = 0; i < palette.size(); ++i) {
    // The factor maps 255 to 65535, the top of the 16-bit range, and Palette gets the byte back
    // from the upper half: 200 * 257 = 51400, and 51400 >> 8 = 200.
    red[i] = palette[i].red * 257;
    green[i] = palette[i].green * 257;
    blue[i] = palette[i].blue * 257;
  }
  TIFFSetField(tiff, TIFFTAG_COLORMAP, red.data(), green.data(), blue.data());
}

template <class P>
void PackColours(const GRImage_struct* image, int y, uint8_t* bytes) {
  auto* out = reinterpret_cast<decltype(ValueOf<P>::red)*>(bytes);
  for (const auto pixel : PixelsOf<P>(image).line(y)) {
    *out++ = pixel.red;
    *out++ = pixel.green;
    *out++ = pixel.blue;
  }
}

}  // namespace

void DecodeTiff(Input& input, Picture& picture) { Decoder(input).Decode(picture); }

FileBytes Encode(const GRImage_struct* image, const TiffOptions& options, FilePalette palette) {
  RequireEncodable<PixelU8, PixelI16, PixelU16, PixelFloat32, PixelRGB32, PixelRGBU64>(image);
  const auto rows = BytesOf(image);
  const size_t pixelBytes = size_t(rows.width) * rows.height;
  Output output;
  if (options.compression == OVRA_TIFF_UNCOMPRESSED) {
    // There are no more strips than rows, and a strip takes at most 8 bytes in the table of
    // offsets and 8 in the table of sizes.
    output.Reserve(pixelBytes + size_t{16} * rows.height + 4096);
  }
  // Offsets of 32 bits leave room for pixels that grow by half under compression.
  const Session tiff(output, /*big=*/pixelBytes > INT32_MAX);
  const int photometric = PhotometricOf(image->type, options, palette);
  // By default a strip covers up to 64 KiB of pixels as they lie in memory: rows of 3000 bytes
  // give 65536 / 3000 = 21 rows. A row longer than 64 KiB gets a strip of its own.
  const uint32_t rowsPerStrip =
      options.rowsPerStrip ? options.rowsPerStrip : std::max(1, (1 << 16) / rows.width);
  TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, image->width);
  TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, image->height);
  TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, std::min<uint32_t>(rowsPerStrip, rows.height));
  TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, photometric);
  SetSampleFields(tiff, image->type, options.compression);
  if (!palette.empty()) SetColourMap(tiff, palette);
  tiff.CheckMemory();

  Bytes row(rows.width);  // the library changes the rows that it is given
  bool written = true;
  for (int y = 0; y < rows.height && written; ++y) {
    if (image->type == OVRA_IMAGE_RGB32) PackColours<PixelRGB32>(image, y, row.data());
    if (image->type == OVRA_IMAGE_RGBU64) PackColours<PixelRGBU64>(image, y, row.data());
    if (!IsColour(image->type)) std::ranges::copy(rows.line(y), row.begin());
    if (photometric == PHOTOMETRIC_MINISWHITE) Invert(row);
    written = TIFFWriteScanline(tiff, row.data(), y) > 0;
  }
  // The flush writes the last strip and the directory, so it has to come before the bytes are
  // taken. After a failed row it is skipped, and Take throws: kOutOfMemory if the Output ran
  // short, otherwise kCannotWriteFile.
  return output.Take(written && TIFFFlush(tiff));
}

}  // namespace ImageFiles
