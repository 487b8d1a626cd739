/*
 * Reads and writes JPEG 2000 through OpenJPEG, which works on one plane of 32-bit samples for each
 * component. Before the library sees a file, the decoder finds the codestream itself and holds its
 * tile and component counts against the file size; then it rewinds and lets the library read the
 * header. Decoding goes on only if the picture's Begin agrees, and Merge then turns planes into
 * pixels. Encoding runs the other way, from Split to a JP2 file in memory. The streams keep a bare
 * pointer to the Input or Output, which must outlive them.
 */
#include <openjpeg.h>

#include <array>
#include <set>

#include "platform/services/files/codecs.h"
#include "platform/services/runtime/threads.h"

namespace ImageFiles {
namespace {

// Owns an object of the C library and frees it with the matching call. A null from the library
// throws in the constructor, so later code need not test for it, and the conversion lets the owner
// be passed straight to library calls.
template <class T, void (*kDestroy)(T*)>
struct Owned : std::unique_ptr<T, decltype([](T* object) { kDestroy(object); })> {
  explicit Owned(T* object) {
    ThrowUnless(object, kOutOfMemory);
    this->reset(object);
  }
  operator T*() const { return this->get(); }
};
using Codec = Owned<opj_codec_t, opj_destroy_codec>;
using Stream = Owned<opj_stream_t, opj_stream_destroy>;
using Planes = Owned<opj_image_t, opj_image_destroy>;

constexpr size_t kStreamBuffer = 1 << 16;

// The library starts threads of its own for each file, which a small one does not repay.
void UseCores(opj_codec_t* codec, uint64_t size) {
  const uint32_t cores = GetNumCores();
  // With 0 the library works on the calling thread. `size` is in bytes when decoding and in pixels
  // when encoding, and 65536 is the least that gets threads. A look at the header passes 0.
  opj_codec_set_threads(codec, cores > 1 && size >= 1 << 16 ? cores : 0);
}

void Connect(opj_stream_t* stream, Input& input) {
  // The callbacks are C function pointers and cannot capture, so each gets the Input back through
  // the user data. The nullptr means that the stream does not free it.
  opj_stream_set_user_data(stream, &input, nullptr);
  // The library reckons from this length how many bytes are left.
  opj_stream_set_user_data_length(stream, input.size());
  opj_stream_set_read_function(stream, [](void* to, size_t count, void* self) {
    const size_t read = static_cast<Input*>(self)->ReadUpTo(to, count);
    // The library takes -1, not 0, for the end of the data.
    return read ? read : size_t(-1);
  });
  opj_stream_set_seek_function(stream, [](OPJ_OFF_T offset, void* self) -> OPJ_BOOL {
    return static_cast<Input*>(self)->TrySeek(offset);
  });
  opj_stream_set_skip_function(stream, [](OPJ_OFF_T count, void* self) {
    auto& from = *static_cast<Input*>(self);
    return from.TrySeek(from.position() + count) ? count : -1;
  });
}

void Connect(opj_stream_t* stream, Output& output) {
  opj_stream_set_user_data(stream, &output, nullptr);
  opj_stream_set_write_function(stream, [](void* from, size_t count, void* self) {
    return static_cast<Output*>(self)->Write(from, count) ? count : size_t(-1);
  });
  // A JP2 file needs seeking even when written: the length of the codestream box is filled in once
  // the data behind it is out.
  opj_stream_set_seek_function(stream, [](OPJ_OFF_T offset, void* self) -> OPJ_BOOL {
    return static_cast<Output*>(self)->Seek(offset), true;
  });
  opj_stream_set_skip_function(stream, [](OPJ_OFF_T count, void* self) {
    auto& to = *static_cast<Output*>(self);
    return to.Seek(to.position() + count), count;
  });
}

// Takes at most 8 bytes, the size of the buffer, and moves the input on by as many. The bytes FF
// 90 give 0xFF90.
uint64_t ReadBigEndian(Input& input, int bytes) {
  uint8_t digits[8];
  input.Read(digits, bytes);
  uint64_t value = 0;
  for (const uint8_t digit : std::span(digits, bytes)) value = value << 8 | digit;
  return value;
}

// Passes over the boxes of a JP2 file that come before its codestream.
void SeekCodestream(Input& input) {
  constexpr uint64_t kCodestreamBox = 0x6A703263;  // "jp2c"
  // A box starts with four bytes of length and four of type; a length of 1 means that the real one
  // follows in eight bytes. The length counts from the start of the box, so a box of 12 bytes at 0
  // leads on to 12. On return the input stands on the first byte of the codestream.
  for (;;) {
    const uint64_t start = input.position();
    uint64_t length = ReadBigEndian(input, 4);
    const uint64_t type = ReadBigEndian(input, 4);
    if (length == 1) length = ReadBigEndian(input, 8);
    if (type == kCodestreamBox) return;
    // At least 8 keeps the loop moving forward, and the upper bound keeps start + length from
    // wrapping around. A length of 0, a box that runs to the end of the file, is refused because
    // no codestream could follow it.
    ThrowUnless(length >= 8 && length <= input.size(), kBadFileFormat);
    input.Seek(start + length);
  }
}

// While it reads the header, the library sets a kilobyte aside for each component of each tile,
// so these numbers are checked first.
size_t CheckedTileCount(Input& input, uint64_t firstSegment) {
  constexpr uint64_t kMostComponents = 16, kShortestTileBytes = 14;
  input.Seek(firstSegment + 6);  // marker, length, capabilities
  std::array<uint64_t, 8> fields;
  for (uint64_t& field : fields) field = ReadBigEndian(input, 4);
  const auto [right, bottom, left, top, tileWidth, tileHeight, tileLeft, tileTop] = fields;
  // Rules out a division by zero and differences below zero, which would wrap around in unsigned
  // numbers.
  ThrowUnless(tileWidth > 0 && tileHeight > 0 && tileLeft < right && tileTop < bottom,
              kBadFileFormat);
  // Rounds up, since a tile cut by the edge counts too: a right edge of 1000 with tiles of 256
  // from 0 gives 1255 / 256 = 4 columns. The fields have 32 bits, so neither the sums nor the
  // product of columns and rows can overflow 64.
  const uint64_t columns = (right - tileLeft + tileWidth - 1) / tileWidth;
  const uint64_t rows = (bottom - tileTop + tileHeight - 1) / tileHeight;
  ThrowUnless(columns * rows <= input.size() / kShortestTileBytes, kBadFileFormat);
  ThrowUnless(ReadBigEndian(input, 2) <= kMostComponents, kBadFilePixelDepth);
  return columns * rows;
}

// The library would leave missing tiles black.
void CheckTilesExist(Input& input, uint64_t firstSegment, size_t count) {
  constexpr uint64_t kStartOfTilePart = 0xFF90;
  std::set<uint64_t> found;
  // Steps from segment to segment, beginning in the main header. A tile may be split into several
  // parts, so the set counts different tile numbers, not parts. Every step goes forward by at
  // least a byte, and the loop itself ends only when `count` tiles have turned up.
  for (uint64_t segment = firstSegment; found.size() < count;) {
    input.Seek(segment);
    const uint64_t marker = ReadBigEndian(input, 2);
    // The stored length covers itself but not the marker, hence the 2. For a tile part it is
    // replaced by the part's own length, which counts from the marker and covers the coded data as
    // well.
    uint64_t length = 2 + ReadBigEndian(input, 2);
    if (marker == kStartOfTilePart) {
      found.insert(ReadBigEndian(input, 2));
      length = ReadBigEndian(input, 4);
    }
    segment += length ? length : input.size();  // 0: the part runs to the end
  }
}

// Grey or red, green and blue at full resolution; further components are dropped.
uint32_t ImageTypeOf(const opj_image_t& planes) {
  // Two components count as grey, with the second dropped. Signed greys become I16 whatever their
  // precision.
  const opj_image_comp_t& first = planes.comps[0];
  const bool colour = planes.numcomps >= 3;
  ThrowUnless(first.prec >= 1 && first.prec <= 16, kBadFilePixelDepth);
  if (!colour && first.sgnd) return OVRA_IMAGE_I16;
  if (!colour) return first.prec > 8 ? OVRA_IMAGE_U16 : OVRA_IMAGE_U8;
  // The library's enumeration puts unknown, unspecified, sRGB and grey up to this value, and the
  // YCC and CMYK spaces, which Merge does not convert, above it.
  ThrowUnless(planes.color_space <= OPJ_CLRSPC_GRAY, kBadFilePixelDepth);
  for (const opj_image_comp_t& other : std::span(planes.comps, 3)) {
    ThrowUnless(other.w == first.w && other.h == first.h && other.prec == first.prec && !other.sgnd,
                kBadFilePixelDepth);
  }
  return first.prec > 8 ? OVRA_IMAGE_RGBU64 : OVRA_IMAGE_RGB32;
}

bool Begin(Picture& picture, const opj_image_t& planes, uint64_t pixelLimit) {
  const uint32_t type = ImageTypeOf(planes);
  const opj_image_comp_t& first = planes.comps[0];
  // Only 9 to 15 bits need telling: 12 gives 12, while 16 fills its type and gives 0. Unsigned
  // samples of fewer than 8 bits are stretched later, so they give 0 too.
  picture.bitDepth = first.prec > 8 && first.prec < 16 ? first.prec : 0;
  return picture.Begin(type, first.w, first.h, PixelFormatOf(type, first.prec, planes.numcomps),
                       pixelLimit);
}

Plane<int32_t> PlaneOf(const opj_image_t& planes, int index) {
  const opj_image_comp_t& component = planes.comps[index];
  ThrowUnless(component.data, kBadFileFormat);
  return {component.data, component.w, int(component.w), int(component.h)};
}

template <class Body>
void ForCodedType(uint32_t type, Body body) {
  ForPixelType<PixelU8, PixelI16, PixelU16, PixelRGB32, PixelRGBU64>(type, body);
}

template <class P>
void Merge(const opj_image_t& planes, image_matrix<P> pixels) {
  using Pixel = ValueOf<P>;
  if constexpr (IsColour(P::kType)) {
    using Channel = decltype(Pixel::red);
    // Pixels lie in memory as blue, green, red and a fourth channel, which is set to 0.
    // ImageTypeOf has limited the precision to that of the channel, so the casts lose nothing.
    const auto rule = [](int32_t red, int32_t green, int32_t blue) {
      return Pixel{Channel(blue), Channel(green), Channel(red), 0};
    };
    MapPixels(pixels, rule, PlaneOf(planes, 0), PlaneOf(planes, 1), PlaneOf(planes, 2));
  } else {
    const auto rule = [](int32_t grey) { return Pixel(grey); };
    MapPixels(pixels, rule, PlaneOf(planes, 0));
  }
}

template <class P>
void Split(const_image_matrix<P> pixels, const opj_image_t& planes) {
  // The planes are the target here. Their samples are reached through a pointer, so the const
  // reference does not protect them.
  const auto fill = [&](int index, auto rule) { MapPixels(PlaneOf(planes, index), rule, pixels); };
  if constexpr (IsColour(P::kType)) {
    fill(0, [](auto pixel) { return pixel.red; });
    fill(1, [](auto pixel) { return pixel.green; });
    fill(2, [](auto pixel) { return pixel.blue; });
  } else {
    fill(0, [](auto grey) { return grey; });
  }
}

void StretchTo8Bits(GRImage_struct* image, uint32_t bits) {
  const auto rows = WritableBytesOf(image);
  for (int y = 0; y < rows.height; ++y) {
    // Maps the highest sample to 255: with 4 bits, 7 becomes 7 * 255 / 15 = 119. The fourth byte
    // of a colour is 0 and stays so.
    for (uint8_t& sample : rows.line(y)) sample = sample * 255 / ((1 << bits) - 1);
  }
}

opj_image_t* NewPlanes(const GRImage_struct* image) {
  const bool colour = IsColour(image->type);
  opj_image_cmptparm_t component{};
  component.dx = component.dy = 1;
  component.w = image->width;
  component.h = image->height;
  // RGB32 has 4 bytes and gives 8 bits, RGB-U64 has 8 and gives 16; greys count 8 bits for each
  // byte.
  component.prec = BytesPerPixel(image->type) * (colour ? 2 : 8);  // a colour has four channels
  component.sgnd = image->type == OVRA_IMAGE_I16;
  opj_image_cmptparm_t components[] = {component, component, component};
  return opj_image_create(colour ? 3 : 1, components, colour ? OPJ_CLRSPC_SRGB : OPJ_CLRSPC_GRAY);
}

opj_cparameters_t ParametersOf(const GRImage_struct* image, const Jpeg2000Options& options) {
  const bool lossy = !options.lossless && options.ratio > 1;
  const uint32_t shorterSide = std::min(image->width, image->height);
  opj_cparameters_t parameters;
  opj_set_default_encoder_parameters(&parameters);
  parameters.tcp_numlayers = 1;
  parameters.cp_disto_alloc = 1;
  // A rate of 0 asks the library for no loss.
  parameters.tcp_rates[0] = lossy ? std::min(options.ratio, 1e6f) : 0;
  parameters.irreversible = lossy;
  parameters.tcp_mct = IsColour(image->type) && options.colourTransform;
  // Each level halves the picture, and the count of resolutions includes the full one. A shorter
  // side of 100 allows 6 halvings, so the default of 5 levels gives 6 resolutions; a side of 1
  // allows none and gives 1.
  parameters.numresolution =
      1 + std::min<uint32_t>(options.levels, std::bit_width(shorterSide) - 1);
  return parameters;
}

}  // namespace

void DecodeJpeg2000(Input& input, Picture& picture) {
  // A bare codestream starts with the marker byte FF, a JP2 file with the length of its first box.
  // The byte is put back, so the position is still 0.
  const bool bareCodestream = ungetc(getc(input.stream()), input.stream()) == 0xFF;
  if (!bareCodestream) SeekCodestream(input);
  const uint64_t firstSegment = input.position() + 2;  // behind the start marker
  const size_t tiles = CheckedTileCount(input, firstSegment);
  if (picture.image) CheckTilesExist(input, firstSegment, tiles);
  input.Seek(0);

  const Codec codec(opj_create_decompress(bareCodestream ? OPJ_CODEC_J2K : OPJ_CODEC_JP2));
  const Stream stream(opj_stream_create(kStreamBuffer, /*p_is_input=*/true));
  Connect(stream, input);
  opj_dparameters_t parameters;
  opj_set_default_decoder_parameters(&parameters);
  ThrowUnless(opj_setup_decoder(codec, &parameters), kOutOfMemory);
  UseCores(codec, picture.image ? input.size() : 0);

  opj_image_t* header = nullptr;
  if (!opj_read_header(stream, codec, &header)) {
    // The library may have set up part of the image before it failed; destroying a null one does
    // nothing.
    opj_image_destroy(header);
    throw kBadFileFormat;
  }
  const Planes planes(header);
  ThrowUnless(planes->comps, kOutOfMemory);  // the library keeps quiet about it
  const uint64_t limit = CompressedPixelLimit(input);
  if (!Begin(picture, *planes, limit)) return;
  // Begin has checked the size of the first component only, and others may differ. Up to four may
  // each hold `limit` samples; 16 may hold a quarter of it each, so the total stays within four
  // times `limit`. This comes before opj_decode sets the memory aside.
  for (const opj_image_comp_t& component : std::span(planes->comps, planes->numcomps)) {
    ThrowUnless(uint64_t{component.w} * component.h <= limit * 4 / std::max(4u, planes->numcomps),
                kBadFileFormat);
  }
  ThrowUnless(opj_decode(codec, stream, planes) && opj_end_decompress(codec, stream),
              kBadFileFormat);
  // A palette or a colour space in the file shows only now.
  Begin(picture, *planes, limit);
  // The type is taken from the image again, since the second Begin may have changed it.
  ForCodedType(picture.image->type,
               [&]<class P>(P) { Merge<P>(*planes, WritablePixelsOf<P>(picture.image)); });
  const opj_image_comp_t& first = planes->comps[0];
  if (first.prec < 8 && !first.sgnd) StretchTo8Bits(picture.image, first.prec);
}

FileBytes Encode(const GRImage_struct* image, const Jpeg2000Options& options, FilePalette palette) {
  RequireEncodable<PixelU8, PixelI16, PixelU16, PixelRGB32, PixelRGBU64>(image);
  if (!palette.empty()) {
    // The colours are applied first, so the file holds them and not the indexes. The inner call
    // gets no palette, which ends the recursion.
    const AutoGRImage coloured(OVRA_IMAGE_U8);
    ApplyPalette(image, palette, coloured);
    return Encode(coloured, options, {});
  }
  const Planes planes(NewPlanes(image));
  // opj_image_create fills in the components but not the area of the whole image, which the
  // encoder needs.
  planes->x1 = image->width;
  planes->y1 = image->height;
  ForCodedType(image->type, [&]<class P>(P) { Split<P>(PixelsOf<P>(image), *planes); });

  Output output;
  opj_cparameters_t parameters = ParametersOf(image, options);
  const Codec codec(opj_create_compress(OPJ_CODEC_JP2));
  const Stream stream(opj_stream_create(kStreamBuffer, /*p_is_input=*/false));
  Connect(stream, output);
  UseCores(codec, uint64_t(image->width) * image->height);
  // The order is the library's, and the first step that fails keeps the later ones from running
  // and makes the argument false.
  return output.Take(opj_setup_encoder(codec, &parameters, planes) &&
                     opj_start_compress(codec, planes, stream) && opj_encode(codec, stream) &&
                     opj_end_compress(codec, stream));
}

}  // namespace ImageFiles
