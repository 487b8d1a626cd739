// Every pixel type has a lossless form: grey of 8 or 16 bits (I16 plus 32768), or the bytes of a
// pixel as three or four channels of 8 or 16 bits. The chunk zrHD tells which type is meant.
#include <png.h>
#include <zlib.h>

#include <cstdlib>
#include <cstring>

#include "platform/services/files/codecs.h"

namespace ImageFiles {
namespace {

constexpr char kOwnHeaderName[] = "zrHD";
// Deflate can code a run of 258 bytes in two bits, so one byte of a file yields 1032 at the most.
constexpr uint64_t kBestDeflateRatio = 1032;

// Goes by size, not by colour: a type of 4 bytes that is no colour is stored as four channels of
// raw bytes.
bool HasChannels(uint32_t type) { return BytesPerPixel(type) >= 4; }
int SampleBits(uint32_t type) { return 8 * BytesPerPixel(type) / (HasChannels(type) ? 4 : 1); }

// Flips the top bit of each little-endian 16-bit sample, which adds 32768: -32768 becomes 0 and -1
// becomes 32767. Doing it twice restores the sample, so reading and writing share it, and `in` may
// be `out`.
void FlipSigns(const uint8_t* in, uint8_t* out, int bytes) {
  for (int i = 0; i < bytes; ++i) out[i] = in[i] ^ (i % 2 ? 0x80 : 0);
}

// The library's two records; it is silent and leaves through RunUntilJump.
class Session {
 public:
  enum Direction { kReading, kWriting };

  explicit Session(Direction direction) : direction_(direction) {
    const auto create = direction == kReading ? png_create_read_struct : png_create_write_struct;
    png_ = create(PNG_LIBPNG_VER_STRING, nullptr, nullptr, KeepQuiet);
    ThrowUnless(png_, kOutOfMemory);
    info_ = png_create_info_struct(png_);
    // The error callback jumps to exit_, which is set only while Run is active, so a call that can
    // fail belongs inside Run. The jump skips destructors, so nothing that needs one may be
    // created between Run and the failing call.
    png_set_error_fn(
        png_, this,
        [](png_structp png, const char*) {
          std::longjmp(static_cast<Session*>(png_get_error_ptr(png))->exit_, 1);
        },
        KeepQuiet);
    // Without a function for freeing, the library uses free(), which matches the malloc in
    // Allocate.
    png_set_mem_fn(png_, this, Allocate, nullptr);
    // Lifts the library's default limit of a million pixels a side. The decoder hands its own
    // limit to Picture::Begin.
    png_set_user_limits(png_, INT32_MAX, INT32_MAX);
  }
  ~Session() {
    if (direction_ == kReading) png_destroy_read_struct(&png_, &info_, nullptr);
    if (direction_ == kWriting) png_destroy_write_struct(&png_, &info_);
  }
  // The library holds `this` for its callbacks, and a copy would free both records a second time.
  Session(const Session&) = delete;

  operator png_structp() const { return png_; }
  png_infop info() const { return info_; }
  bool Run(FunctionRef<void()> calls) {
    // Tested here and not in the constructor, where a throw would skip the destructor and leak
    // png_.
    ThrowUnless(info_, kOutOfMemory);
    const bool finished = RunUntilJump(exit_, calls);
    // Tested even if the calls ran to their end, since they can do so after a block was refused.
    ThrowUnless(!outOfMemory_, kOutOfMemory);
    return finished;
  }

 private:
  static void KeepQuiet(png_structp, const char*) {}
  // Left to itself, the library passes over a chunk that it has no room for.
  static void* Allocate(png_structp png, png_alloc_size_t bytes) {
    void* block = std::malloc(bytes);
    static_cast<Session*>(png_get_mem_ptr(png))->outOfMemory_ |= !block;
    return block;
  }

  Direction direction_;
  png_structp png_;
  png_infop info_;
  std::jmp_buf exit_;
  bool outOfMemory_ = false;
};

// Decodes one file: header, choice of type, palette, rows. Chunks reach TakeChunk through a
// callback during both runs, those before the pixels in ReadHeader and those behind them at the
// end of ReadRows.
class Decoder {
 public:
  Decoder(Input& input, Picture& picture) : input_(input), picture_(picture) {}

  void Decode() {
    Run([&] { ReadHeader(); });
    const int bits = png_get_bit_depth(png_, png_.info());
    const int channels = png_get_channels(png_, png_.info());
    const uint32_t type = ImageType(bits, channels);
    // The last argument is the most pixels a file of this size can hold. 1000 bytes give at most
    // 1,032,000 pixels of 8-bit grey, or eight times as many of 1 bit.
    if (!picture_.Begin(type, png_get_image_width(png_, png_.info()),
                        png_get_image_height(png_, png_.info()),
                        PixelFormatOf(type, bits, channels),
                        input_.size() * kBestDeflateRatio * 8 / (bits * channels))) {
      return;
    }
    if (ColourType() == PNG_COLOR_TYPE_PALETTE) ReadPalette();
    const auto rows = WritableBytesOf(picture_.image);
    Run([&] { ReadRows(type, rows); });
    if (type != OVRA_IMAGE_I16) return;
    // Waits until all rows are complete, because each pass over an interlaced file adds only some
    // pixels to a row.
    for (int y = 0; y < rows.height; ++y) FlipSigns(rows.row(y), rows.row(y), rows.width);
  }

 private:
  void Run(FunctionRef<void()> calls) {
    const bool finished = png_.Run(calls);
    // Comes first, since a refused chunk also stops the run, and its own status, such as
    // kDataTooNew, would be lost in kBadFileFormat.
    ThrowIfError(chunkStatus_);
    ThrowUnless(finished, kBadFileFormat);
  }
  int ColourType() const { return png_get_color_type(png_, png_.info()); }

  void ReadHeader() {
    png_init_io(png_, input_.stream());
    // By default the library only warns of a bad checksum in a chunk it can do without, and drops
    // the chunk. Here that fails the read.
    png_set_crc_action(png_, PNG_CRC_ERROR_QUIT, PNG_CRC_ERROR_QUIT);
    // No honest chunk is larger than the file, and the library's default would refuse large learnt
    // objects. The 0 below lifts the limit on the number of chunks.
    png_set_chunk_malloc_max(png_, input_.size());
    png_set_chunk_cache_max(png_, 0);
    // Texts, profiles and gamma are passed over undecoded.
    png_set_keep_unknown_chunks(png_, PNG_HANDLE_CHUNK_NEVER, nullptr, -1);
    png_set_read_user_chunk_fn(png_, this, [](png_structp png, png_unknown_chunkp chunk) {
      auto& self = *static_cast<Decoder*>(png_get_user_chunk_ptr(png));
      // An exception must not pass through the C library, so it is kept as a status. The -1 then
      // makes the library fail, and Run throws the status.
      self.chunkStatus_ = StatusOf([&] { self.TakeChunk(*chunk); });
      return self.chunkStatus_ == kSuccess ? 1 : -1;
    });
    png_read_info(png_, png_.info());
  }

  void TakeChunk(const png_unknown_chunk& chunk) {
    const std::string_view name(reinterpret_cast<const char*>(chunk.name), 4);
    ThrowUnless(name[0] >= 'a', kBadFileFormat);  // a capital: needed to show the picture
    if (name == kOwnHeaderName) {
      // Behind the pixels it would come too late: the picture has a width by then.
      ThrowUnless(chunk.size >= sizeof(OwnHeader) && picture_.info.width == 0, kBadFileFormat);
      // Only the known part is copied, so a longer chunk passes if its format is not too new. A
      // second header replaces the first.
      std::memcpy(&picture_.ownHeader.emplace(), chunk.data, sizeof(OwnHeader));
      ThrowUnless(picture_.ownHeader->format <= OwnHeader::kFormat, kDataTooNew);
    } else if (picture_.wantChunks && name.starts_with("zr")) {
      // Copied, because the library's block is good only during the callback.
      picture_.chunks.push_back({std::string(name), Bytes(chunk.data, chunk.data + chunk.size)});
    }
  }

  uint32_t ImageType(int bits, int channels) const {
    const bool colour = channels >= 3;
    if (!picture_.ownHeader) {
      if (colour) return bits == 16 ? OVRA_IMAGE_RGBU64 : OVRA_IMAGE_RGB32;
      return bits == 16 ? OVRA_IMAGE_U16 : OVRA_IMAGE_U8;
    }
    const uint32_t type = picture_.ownHeader->type;
    // An own header must fit the layout that its type is written in. Types with channels may come
    // with three or four, as EncodeExactPng leaves out a fourth that is 0.
    ThrowUnless(SampleBits(type) == bits && (HasChannels(type) ? colour : channels == 1),
                kBadFileFormat);
    return type;
  }

  void ReadPalette() {
    png_colorp colours = nullptr;
    int count = 0;
    png_get_PLTE(png_, png_.info(), &colours, &count);
    for (const png_color& colour : std::span(colours, count)) {
      picture_.palette.push_back({colour.red, colour.green, colour.blue});
    }
  }

  void ReadRows(uint32_t type, Plane<uint8_t> rows) {
    // Greys of fewer bits are stretched, so 7 of 15 becomes 119. Indexes of a palette are only
    // unpacked to a byte each, and 7 stays 7.
    if (ColourType() == PNG_COLOR_TYPE_GRAY && type == OVRA_IMAGE_U8) {
      png_set_expand_gray_1_2_4_to_8(png_);
    }
    png_set_packing(png_);
    // PNG stores 16-bit samples with the high byte first.
    png_set_swap(png_);
    // With an own header the fourth channel is part of the pixel and must stay.
    if (!picture_.ownHeader) png_set_strip_alpha(png_);
    if (HasChannels(type)) {
      png_set_bgr(png_);
      // Adds a fourth channel of 0 where the file has only three.
      png_set_filler(png_, 0, PNG_FILLER_AFTER);
    }
    const int passes = png_set_interlace_handling(png_);
    png_read_update_info(png_, png_.info());
    // The library writes rows of its own size into the picture, so a difference would run past a
    // row or leave part of it unset.
    if (png_get_rowbytes(png_, png_.info()) != size_t(rows.width)) png_error(png_, "row size");
    for (int pass = 0; pass < passes; ++pass) {
      for (int y = 0; y < rows.height; ++y) png_read_row(png_, rows.row(y), nullptr);
    }
    // Needed for more than the check of the end: it brings the chunks behind the pixels, and the
    // attachments are among them.
    png_read_end(png_, png_.info());
  }

  Input& input_;
  Picture& picture_;
  Session png_{Session::kReading};
  Status chunkStatus_ = kSuccess;
};

// Runs of equal differences code camera images about as tightly as a full search, many times
// faster.
void SetEffort(png_structp png, uint32_t effort) {
  // The default of 750 still takes the fast way below. 751 to 999 use level 6, and 1000 the best
  // compression.
  if (effort > kDefaultFileQuality) {
    return png_set_compression_level(png, effort >= 1000 ? Z_BEST_COMPRESSION : 6);
  }
  png_set_filter(png, 0, effort == 0 ? PNG_FILTER_NONE : PNG_FILTER_SUB);
  png_set_compression_level(png, effort == 0 ? Z_NO_COMPRESSION : Z_BEST_SPEED);
  png_set_compression_strategy(png, Z_RLE);
}

// The palette, the header and the chunks are borrowed and must live until EncodePng returns.
struct Layout {
  uint32_t effort = kDefaultFileQuality;
  bool fourthChannel = false;
  FilePalette palette;
  const OwnHeader* header = nullptr;
  std::span<const Chunk> chunks = {};  // behind the pixels, out of the way of a look at the header
};

void WriteHeader(Session& png, const GRImage_struct* image, const Layout& layout) {
  int colourType = layout.palette.empty() ? PNG_COLOR_TYPE_GRAY : PNG_COLOR_TYPE_PALETTE;
  if (HasChannels(image->type)) {
    colourType = layout.fourthChannel ? PNG_COLOR_TYPE_RGBA : PNG_COLOR_TYPE_RGB;
  }
  png_set_IHDR(png, png.info(), image->width, image->height, SampleBits(image->type), colourType,
               PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
  if (!layout.palette.empty()) {
    // The cast relies on palette entries being three bytes in the order red, green, blue.
    png_set_PLTE(png, png.info(), reinterpret_cast<const png_color*>(layout.palette.data()),
                 int(layout.palette.size()));
  }
  png_write_info(png, png.info());
  // The transformations come after png_write_info because their setters look at the bit depth and
  // colour type that it has put in place.
  png_set_swap(png);
  if (HasChannels(image->type)) png_set_bgr(png);
  // When writing, the filler call drops the fourth byte of each pixel instead of adding one.
  if (colourType == PNG_COLOR_TYPE_RGB) png_set_filler(png, 0, PNG_FILLER_AFTER);
}

FileBytes EncodePng(const GRImage_struct* image, const Layout& layout) {
  const auto rows = BytesOf(image);
  // Only I16 needs a row of its own, as the image must not change. For other types it is empty,
  // FlipSigns does nothing, and rows go out straight from the image. It is made outside the run,
  // so that a jump cannot skip its destructor.
  Bytes unsignedRow(image->type == OVRA_IMAGE_I16 ? rows.width : 0);
  Output output;
  Session png(Session::kWriting);
  const auto writeChunk = [&](const char* name, const void* content, size_t size) {
    png_write_chunk(png, png_const_bytep(name), png_const_bytep(content), size);
  };
  return output.Take(png.Run([&] {
    // The empty flush function is needed: without one the library would take the Output for a FILE
    // and flush that.
    png_set_write_fn(
        png, &output,
        [](png_structp self, png_bytep bytes, size_t count) {
          static_cast<Output*>(png_get_io_ptr(self))->Write(bytes, count);
        },
        [](png_structp) {});
    SetEffort(png, layout.effort);
    WriteHeader(png, image, layout);
    // Goes out as the bytes of the struct, so the layout of OwnHeader is part of the file format.
    // It must come before the rows, as the decoder refuses it behind them.
    if (layout.header) writeChunk(kOwnHeaderName, layout.header, sizeof(OwnHeader));
    for (int y = 0; y < rows.height; ++y) {
      FlipSigns(rows.row(y), unsignedRow.data(), int(unsignedRow.size()));
      png_write_row(png, unsignedRow.empty() ? rows.row(y) : unsignedRow.data());
    }
    for (const auto& [name, content] : layout.chunks) {
      writeChunk(name.c_str(), content.data(), content.size());
    }
    png_write_end(png, nullptr);
  }));
}

template <class P>
bool UsesAlpha(const GRImage_struct* image) {
  const auto pixels = PixelsOf<P>(image);
  for (int y = 0; y < pixels.height; ++y) {
    if (std::ranges::any_of(pixels.line(y), [](auto pixel) { return pixel.alpha; })) return true;
  }
  return false;
}

}  // namespace

void DecodePng(Input& input, Picture& picture) { Decoder(input, picture).Decode(); }

FileBytes Encode(const GRImage_struct* image, const PngOptions& options, FilePalette palette) {
  RequireEncodable<PixelU8, PixelI16, PixelU16, PixelRGB32, PixelRGBU64>(image);
  const OwnHeader header{.type = image->type, .bitDepth = BitDepthOf(image)};
  // Without the header I16 would read back as U16, and a bit depth would be lost. Other images
  // become a PNG without private chunks.
  const bool needsHeader = image->type == OVRA_IMAGE_I16 || header.bitDepth != 0;
  return EncodePng(
      image,
      {.effort = options.effort, .palette = palette, .header = needsHeader ? &header : nullptr});
}

FileBytes EncodeExactPng(const GRImage_struct* image, FilePalette palette, const OwnHeader& header,
                         std::span<const Chunk> chunks) {
  for (const Chunk& chunk : chunks) {
    // PNG allows no chunk longer than 2^31 - 1 bytes.
    ThrowUnless(chunk.content.size() <= INT32_MAX, kSignedCountTooLarge);
  }
  // Viewers take a fourth channel of 0 for transparent, so colour images go without when they can.
  bool fourthChannel = true;
  // Types that are no colours keep all four channels, since there the fourth byte is part of the
  // value. For types of one or two bytes the flag has no effect.
  if (IsColour(image->type)) {
    ForPixelType<PixelRGB32, PixelHSL32, PixelRGBU64>(
        image->type, [&]<class P>(P) { fourthChannel = UsesAlpha<P>(image); });
  }
  return EncodePng(
      image,
      {.fourthChannel = fourthChannel, .palette = palette, .header = &header, .chunks = chunks});
}

}  // namespace ImageFiles
