/*
 * Reads and writes BMP images. DecodeBmp reads and checks the headers, loads a palette or bit
 * fields, and lets the Picture size the image; only then are pixels unpacked into it, row by row
 * or run by run. Encode goes the other way: it leaves room for the headers, appends the palette
 * and the rows from the bottom up, and fills the headers in last, when the sizes are known. Both
 * see the image as rows of bytes, and unsupported or inconsistent input leaves through
 * ThrowUnless.
 */
#include <cstring>

#include "platform/kernels/mirror.h"
#include "platform/services/files/codecs.h"
#include "platform/services/images/bitmaps.h"

namespace ImageFiles {
namespace {

using InfoHeader = BitmapInfoHeader;
using enum InfoHeader::Coding;

// What follows a run length of 0; any other value counts literal pixels.
enum Escape : uint8_t { kEndOfRow = 0, kEndOfImage = 1, kMove = 2 };

#pragma pack(push, 2)
// The packing puts fileSize at offset 2 and makes the record 14 bytes long. Natural alignment
// would make it 16 and shift whatever is located by sizeof(FileHeader).
struct FileHeader {
  char magic[2] = {'B', 'M'};
  uint32_t fileSize, reserved = 0, pixelOffset;
};
struct CoreHeader {
  uint32_t size;
  uint16_t width, height, planes, bits;
};
#pragma pack(pop)

template <class Record>
Record ReadRecord(Input& input, uint64_t offset) {
  Record record;
  input.Seek(offset);
  input.Read(&record, sizeof record);
  return record;
}

// Both forms of the header begin with their size, so reading the 12-byte form first is enough to
// tell them apart. Of a longer header only the leading InfoHeader is kept; ReadPalette steps over
// the rest by means of the size field.
InfoHeader ReadInfoHeader(Input& input) {
  const auto core = ReadRecord<CoreHeader>(input, sizeof(FileHeader));
  if (core.size == sizeof core) return {core.size, core.width, core.height, core.planes, core.bits};
  ThrowUnless(core.size >= sizeof(InfoHeader), kBadFileFormat);
  return ReadRecord<InfoHeader>(input, sizeof(FileHeader));
}

// A count of 0 stands for the full palette, 16 entries at 4 bits. The caller must already have
// limited the depth to 8 bits.
std::vector<PaletteEntry_struct> ReadPalette(Input& input, const InfoHeader& header) {
  ThrowUnless(header.colours <= 256, kBadFileFormat);
  std::vector<PaletteEntry_struct> palette(header.colours ? header.colours : 1 << header.bits);
  input.Seek(sizeof(FileHeader) + header.size);
  for (auto& entry : palette) {
    RGB_struct colour;
    input.Read(&colour, header.size == sizeof(CoreHeader) ? 3 : 4);
    entry = PaletteEntryOf(colour);
  }
  return palette;
}

// One channel of a pixel of 16 or 32 bits, stretched to 0..255.
struct BitField {
  uint8_t operator()(uint32_t pixel) const {
    // An empty mask would lead to a shift by 32 and a division by 0.
    if (mask == 0) return 0;
    const int shift = std::countr_zero(mask);
    const uint64_t value = (pixel & mask) >> shift, largest = mask >> shift;
    // Rounds to the nearest: under the mask 0x7E0 the largest value is 63, and 32 becomes (32 *
    // 255 + 31) / 63 = 130. The 64 bits keep the product from overflowing under a wide mask.
    return uint8_t(largest == 255 ? value : (value * 255 + largest / 2) / largest);
  }
  uint32_t mask;
};
struct BitFields {
  BitField red, green, blue;
};

BitFields ReadBitFields(Input& input, const InfoHeader& header) {
  if (header.coding == kBitFields) {
    return ReadRecord<BitFields>(input, sizeof(FileHeader) + sizeof(InfoHeader));
  }
  return header.bits == 16 ? BitFields{{0x7C00}, {0x3E0}, {0x1F}}
                           : BitFields{{0xFF0000}, {0xFF00}, {0xFF}};
}

void UnpackColours(const uint8_t* in, int bits, BitFields fields, std::span<RGB_struct> out) {
  for (RGB_struct& colour : out) {
    if (bits == 24) {
      colour = {in[0], in[1], in[2], 0};
    } else {
      uint32_t pixel = in[0] | in[1] << 8;
      if (bits == 32) std::memcpy(&pixel, in, 4);
      colour = {fields.blue(pixel), fields.green(pixel), fields.red(pixel), 0};
    }
    in += bits / 8;
  }
}

// Pixels that the runs pass over keep index 0.
void ReadRuns(Input& input, int bits, Plane<uint8_t> rows) {
  const auto next = [&] {
    const int byte = getc(input.stream());
    ThrowUnless(byte != EOF, kBadFileFormat);
    return uint8_t(byte);
  };
  // Some writers code the padding of a row too.
  const int64_t paddedWidth = PaddedRowBytes(rows.width, bits) * 8 / bits;
  // Ends at the code for the end of the image or by a throw, for instance when the bytes run out.
  // Moves may lead anywhere; the position is checked only when pixels are about to be drawn.
  for (int64_t x = 0, y = 0;;) {
    uint8_t packed[256];
    int count = next();
    const uint8_t value = next();
    if (count > 0) {
      // At 4 bits the value holds two pixels that alternate: 3 and 0x12 give 1, 2, 1.
      std::memset(packed, value, count);
    } else if (value == kEndOfImage) {
      return;
    } else if (value == kEndOfRow) {
      x = 0;
      ++y;
      continue;
    } else if (value == kMove) {
      x += next();
      y += next();
      continue;
    } else {
      count = value;
      // Literal pixels are padded to 16-bit words: 3 pixels of 4 bits take 2 bytes, and 255 of 8
      // bits take 256, which just fills the buffer.
      input.Read(packed, (count * bits + 15) / 16 * 2);
    }
    ThrowUnless(y < rows.height && x + count <= paddedWidth, kBadFileFormat);
    if (x < rows.width) {
      UnpackBits(packed, bits,
                 rows.line(int(y)).subspan(x, std::min<int64_t>(count, rows.width - x)));
    }
    x += count;
  }
}

size_t RunLength(ByteView pixels) {
  size_t length = 1;
  while (length < std::min<size_t>(pixels.size(), 255) && pixels[length] == pixels[0]) ++length;
  return length;
}

// The row 7 7 7 7 1 2 3 becomes the run 4 7, the literal stretch 0 3 1 2 3 with a padding 0, and
// the end of row 0 0.
void AppendRuns(ByteView row, FileBytes& file) {
  // A literal count of 1 or 2 would be read back as kEndOfImage or kMove.
  constexpr size_t kShortest = 3;   // of a literal stretch, and of a run worth ending one
  constexpr size_t kLongest = 254;  // of a literal stretch: 255 pixels would need padding
  while (!row.empty()) {
    size_t count = 0;
    while (count < std::min(row.size(), kLongest) && RunLength(row.subspan(count)) < kShortest) {
      ++count;
    }
    if (count >= kShortest) {
      file.insert(file.end(), {0, uint8_t(count)});
      file.insert(file.end(), row.begin(), row.begin() + count);
      if (count % 2) file.push_back(0);
    } else {
      // Also reached with one or two pixels before a longer run or the row's end; they go out as
      // runs of length 1 or 2.
      count = RunLength(row);
      file.insert(file.end(), {uint8_t(count), row[0]});
    }
    row = row.subspan(count);
  }
  file.insert(file.end(), {0, kEndOfRow});
}

void AppendRow(ByteView row, int bits, FileBytes& file) {
  const size_t start = file.size(), width = bits == 8 ? row.size() : row.size() / 4;
  // Growing fills the padding with zeros. It may also move the buffer, so the pointer is taken
  // afterwards.
  file.resize(start + PaddedRowBytes(width, bits));
  uint8_t* out = &file[start];
  if (bits == 8) return void(std::ranges::copy(row, out));
  for (size_t x = 0; x < width; ++x) std::memcpy(out + 3 * x, &row[4 * x], 3);
}

}  // namespace

void DecodeBmp(Input& input, Picture& picture) {
  const auto file = ReadRecord<FileHeader>(input, 0);
  const InfoHeader header = ReadInfoHeader(input);
  const int bits = header.bits;
  const bool indexed = bits <= 8;
  const bool runs =
      (header.coding == kRuns8 && bits == 8) || (header.coding == kRuns4 && bits == 4);
  ThrowUnless(header.planes == 1, kBadFileFormat);
  // From here on the depth is 1, 2, 4, 8, 16, 24 or 32, which the palette size and the unpacking
  // rely on.
  ThrowUnless(bits == 24 || (bits <= 32 && std::has_single_bit(header.bits)), kBadFilePixelDepth);
  ThrowUnless(header.coding == kPlain || runs || (header.coding == kBitFields && bits % 16 == 0),
              kBadFileFormat);
  if (indexed) picture.palette = ReadPalette(input, header);
  const BitFields fields = ReadBitFields(input, header);
  ThrowUnless(file.pixelOffset >= sizeof file + header.size, kBadFileFormat);

  // Two bytes hold a run of 255 pixels; only a small picture may pass over more than that.
  const uint64_t pixelLimit =
      runs ? std::max(uint64_t{1} << 22, input.size() * 128) : input.size() * 8 / bits;
  const uint32_t type = indexed ? OVRA_IMAGE_U8 : OVRA_IMAGE_RGB32;
  // The height is widened before its sign is dropped, because INT32_MIN has no positive
  // counterpart in 32 bits.
  if (!picture.Begin(type, header.width, std::abs(int64_t{header.height}),
                     bits == 16 ? OVRA_FILE_RGB16 : PixelFormatOf(type, bits, bits / 8),
                     pixelLimit)) {
    return;
  }
  Plane<uint8_t> rows = WritableBytesOf(picture.image);
  // A positive height means that the bottom row is stored first. Turning the view over lets both
  // ways of reading count rows in file order.
  if (header.height > 0) rows = UpsideDown(rows);
  input.Seek(file.pixelOffset);
  if (runs) return ReadRuns(input, bits, rows);

  Bytes packed(PaddedRowBytes(header.width, bits));
  for (int y = 0; y < rows.height; ++y) {
    input.Read(packed.data(), packed.size());
    if (indexed) {
      UnpackBits(packed.data(), bits, rows.line(y));
    } else {
      // The width of `rows` counts bytes, four to a pixel here, so the span takes its length from
      // the header.
      UnpackColours(packed.data(), bits, fields,
                    {reinterpret_cast<RGB_struct*>(rows.row(y)), size_t(header.width)});
    }
  }
}

FileBytes Encode(const GRImage_struct* image, const BmpOptions& options, FilePalette palette) {
  RequireEncodable<PixelU8, PixelRGB32>(image);
  InfoHeader header{.width = image->width, .height = image->height, .bits = 24};
  if (image->type == OVRA_IMAGE_U8) {
    header.bits = 8;
    header.colours = 256;
    header.coding = options.runLengths ? kRuns8 : kPlain;
  }
  FileBytes file(sizeof(FileHeader) + sizeof header);
  for (uint32_t i = 0; i < header.colours; ++i) {
    const uint8_t grey = uint8_t(i);
    const auto entry = palette.empty() ? PaletteEntry_struct{grey, grey, grey} : palette[i];
    file.insert(file.end(), {entry.blue, entry.green, entry.red, 0});
  }
  const uint32_t pixelOffset = uint32_t(file.size());
  file.reserve(pixelOffset + PaddedRowBytes(image->width, header.bits) * image->height);

  const auto rows = BytesOf(image);
  for (int y = rows.height - 1; y >= 0; --y) {
    if (header.coding == kRuns8) {
      AppendRuns(rows.line(y), file);
    } else {
      AppendRow(rows.line(y), header.bits, file);
    }
  }
  // The last row ended with 0 and kEndOfRow; changing that final byte closes the image instead.
  // There is such a row, since RequireEncodable refuses an image without pixels.
  if (header.coding == kRuns8) file.back() = kEndOfImage;

  // Must come before the sizes are narrowed to the 32 bits of the header fields.
  ThrowUnless(file.size() <= UINT32_MAX, kCountTooLarge);
  const FileHeader front{.fileSize = uint32_t(file.size()), .pixelOffset = pixelOffset};
  header.pixelBytes = front.fileSize - pixelOffset;
  std::memcpy(file.data(), &front, sizeof front);
  std::memcpy(file.data() + sizeof front, &header, sizeof header);
  return file;
}

}  // namespace ImageFiles
