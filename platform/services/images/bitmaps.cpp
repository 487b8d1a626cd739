/*
 * Converts between images and bitmaps held in memory as a header, an optional colour table and
 * padded rows. ImageToDIB brings the image to U8 or RGB32, sizes the buffer once and fills it from
 * the header on. DIBToImage goes the other way through BitmapView, whose constructor settles where
 * the rows start and that they fit, so the row reads need no checks of their own. The pixels go
 * into a temporary image first and are then converted to the type the caller's image has.
 */
#include "platform/services/images/bitmaps.h"

#include <algorithm>
#include <cstring>

#include "platform/services/images/convert.h"
#include "platform/services/images/image_object.h"

namespace {

using Header = BitmapInfoHeader;
constexpr size_t kTableBytes = 256 * sizeof(RGB_struct);

// Where the parts of a bitmap lie, each checked against its length.
class BitmapView {
 public:
  explicit BitmapView(std::span<const uint8_t> bytes) : bytes_(bytes), header_(Read<Header>(0)) {
    const int bits = header_.bits;
    // INT32_MIN has no positive counterpart in an int, so height() could not return its magnitude.
    ThrowUnless(header_.size >= sizeof(Header) && header_.width >= 0 && header_.height != INT32_MIN,
                kBadFileFormat);
    ThrowUnless(bits == 8 || bits == 24 || bits == 32, kTypeNotSupported);
    const bool hasMasks = header_.coding == Header::kBitFields;
    // The depth is tested first, so masks are read only for 32 bits. They must name the byte order
    // that ReadColours assumes.
    ThrowUnless(hasMasks ? bits == 32 && HasPlainMasks() : header_.coding == Header::kPlain,
                kTypeNotSupported);

    rowBytes_ = PaddedRowBytes(width(), bits);
    // Dividing avoids a product of unchecked sizes, and bounds pixelBytes by the bitmap's length.
    // A width of 0 gives rows of 0 bytes, which must not become the divisor.
    ThrowUnless(rowBytes_ == 0 || size_t(height()) <= bytes.size() / rowBytes_, kDataEndEarly);
    const size_t pixelBytes = rowBytes_ * height();
    // Masks follow a 40-byte header, so rows start at 52 at the earliest, whereas a larger header
    // of 108 bytes already covers them.
    firstRow_ = std::max<size_t>(header_.size, sizeof(Header) + (hasMasks ? sizeof(Masks) : 0));
    if (bits == 8) {
      // Some writers count the colours in use and still store all 256.
      const bool fullTable = firstRow_ + kTableBytes + pixelBytes <= bytes.size();
      // With a 40-byte header and 16 stated colours, the rows start at 1064 if the length allows a
      // full table, else at 40 + 16 * 4 = 104.
      firstRow_ += fullTable ? kTableBytes : Colours() * sizeof(RGB_struct);
    } else {
      // A table may precede true colours too. Some writers state one and leave it out.
      const size_t tableBytes = header_.colours * sizeof(RGB_struct);
      if (firstRow_ + tableBytes + pixelBytes <= bytes.size()) firstRow_ += tableBytes;
    }
    ThrowUnless(firstRow_ + pixelBytes <= bytes.size(), kDataEndEarly);
  }

  int bits() const { return header_.bits; }
  int width() const { return header_.width; }
  int height() const { return std::abs(header_.height); }
  const uint8_t* row(int y) const {
    // Rows stored bottom up are counted from the end: of 3 rows, y = 0 is the last one stored. The
    // caller must keep y within the height.
    return bytes_.data() + firstRow_ + (header_.height < 0 ? y : height() - 1 - y) * rowBytes_;
  }

  FullPalette ColourTable() const {
    if (bits() != 8) return GreyPalette();
    // Entries beyond the stated colours stay zero, so any byte value of a pixel can index the
    // table.
    FullPalette table{};
    for (size_t i = 0; i < Colours(); ++i) {
      table[i] = PaletteEntryOf(Read<RGB_struct>(header_.size + i * sizeof(RGB_struct)));
    }
    return table;
  }

 private:
  using Masks = std::array<uint32_t, 3>;

  template <class Record>
  Record Read(size_t offset) const {
    ThrowUnless(offset + sizeof(Record) <= bytes_.size(), kDataEndEarly);
    Record record;
    // Copied rather than cast, since the offset need not suit the record's alignment.
    std::memcpy(&record, &bytes_[offset], sizeof record);
    return record;
  }
  bool HasPlainMasks() const {
    return Read<Masks>(sizeof(Header)) == Masks{0xFF0000, 0xFF00, 0xFF};
  }
  // A count of 0 stands for all 256, and a larger one is cut to what 8 bits can index.
  size_t Colours() const { return header_.colours ? std::min(header_.colours, 256u) : 256; }

  // Must stay declared before header_, whose initialiser reads through it.
  std::span<const uint8_t> bytes_;
  Header header_;
  size_t rowBytes_, firstRow_;
};

void ReadColours(const BitmapView& bitmap, const FullPalette& table, Plane<RGB_struct> out) {
  const int pixelBytes = bitmap.bits() / 8;
  for (int y = 0; y < out.height; ++y) {
    // Fetched anew for each row, because the padding means that one row's last pixel need not
    // adjoin the next row.
    const uint8_t* in = bitmap.row(y);
    for (RGB_struct& pixel : out.line(y)) {
      pixel = pixelBytes == 1
                  ? ColourOf(table[*in])
                  : RGB_struct{in[0], in[1], in[2], pixelBytes == 4 ? in[3] : uint8_t{0}};
      in += pixelBytes;
    }
  }
}

void WriteColourTable(std::span<const PaletteEntry_struct> palette, uint8_t* out) {
  for (size_t i = 0; i < std::min<size_t>(palette.size(), 256); ++i) {
    const RGB_struct colour = ColourOf(palette[i]);
    std::memcpy(out + i * sizeof colour, &colour, sizeof colour);
  }
}

}  // namespace

Status ImageToDIB(const GRImage_struct* image, std::span<const PaletteEntry_struct> palette,
                  std::vector<uint8_t>& bitmap) {
  return StatusOf([&] {
    ThrowUnless(image, kNotAnImage);
    const bool grey = IsGrey(image->type);
    ThrowUnless(grey || IsColour(image->type), kTypeNotSupported);
    ImageObject converted(grey ? OVRA_IMAGE_U8 : OVRA_IMAGE_RGB32, 0, 0);
    if (image->type != converted.type) {
      ThrowIfError(ConvertPixels(image, &converted));
      image = &converted;
    }

    Header header{.width = image->width, .height = image->height, .bits = uint16_t(grey ? 8 : 32)};
    const size_t rowBytes = PaddedRowBytes(header.width, header.bits);
    // The header holds this size in 32 bits, so a larger one would be cut off there.
    ThrowUnless(rowBytes * header.height <= UINT32_MAX, kCountTooLarge);
    header.pixelBytes = uint32_t(rowBytes * header.height);
    header.colours = grey ? 256 : 0;
    // The zeros serve as row padding and as the table entries that a short palette leaves
    // unwritten.
    bitmap.assign(sizeof header + (grey ? kTableBytes : 0) + header.pixelBytes, 0);
    std::memcpy(bitmap.data(), &header, sizeof header);
    if (grey) {
      const FullPalette ramp = GreyPalette();
      WriteColourTable(palette.empty() ? ramp : palette, &bitmap[sizeof header]);
    }
    if (!HasPixels(image)) return;
    ForPixelType<PixelU8, PixelRGB32>(image->type, [&]<class P>(P) {
      for (int y = 0; y < image->height; ++y) {
        const auto row = PixelsOf<P>(image).line(y);
        // The top row goes last: for a U8 image of 5 by 3, rows take 8 bytes, so row 0 lands at
        // 1080 and row 2 at 1064. Only the 5 pixel bytes are copied.
        std::memcpy(&bitmap[bitmap.size() - (y + 1) * rowBytes], row.data(), row.size_bytes());
      }
    });
  });
}

Status DIBToImage(std::span<const uint8_t> bitmap, GRImage_struct* image, FullPalette* palette) {
  return StatusOf([&] {
    ThrowUnless(image, kNotAnImage);
    ThrowUnless(IsOneOf<PixelU8, PixelRGB32>(image->type), kTypeNotSupported);
    const BitmapView view(bitmap);
    const FullPalette table = view.ColourTable();
    // In the other cases the colours are looked up first, so that the conversion below works on
    // colours and not on indexes.
    const bool keepsIndexes = palette && view.bits() == 8 && image->type == OVRA_IMAGE_U8;
    ImageObject read(keepsIndexes ? OVRA_IMAGE_U8 : OVRA_IMAGE_RGB32, view.width(), view.height());
    if (HasPixels(&read) && keepsIndexes) {
      const auto out = WritablePixelsOf<PixelU8>(&read);
      for (int y = 0; y < out.height; ++y) std::copy_n(view.row(y), out.width, out.row(y));
    } else if (HasPixels(&read)) {
      ReadColours(view, table, WritablePixelsOf<PixelRGB32>(&read));
    }
    ThrowIfError(ConvertPixels(&read, image));
    // Written last, so a failed conversion leaves the caller's palette as it was.
    if (palette) *palette = table;
  });
}
