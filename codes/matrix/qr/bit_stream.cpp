/*
 * Turns the corrected codewords of a QR symbol into a message of typed segments. DecodeBitStream
 * runs a QRTextDecoder once: its loop takes a mode indicator, lets ReadSegment read the count and
 * characters that belong to it, and ends at a terminator or when too few bits are left. All
 * reading goes through Read, which moves one shared bit position, so the order of the reads is the
 * format itself. Damage is thrown from wherever it shows and becomes a status at the end.
 */
#include "codes/matrix/qr/bit_stream.h"

#include <algorithm>
#include <string_view>

namespace qr {
namespace {

// The values are the four-bit indicators of the larger symbols. Micro symbols number the four
// kinds of data 0 to 3, which NextMicroMode shifts to 1, 2, 4 and 8.
enum Mode : uint32_t {
  kTerminator = 0,
  kNumeric = 1,
  kAlphanumeric = 2,
  kStructuredAppend = 3,
  kBytes = 4,
  kFnc1First = 5,
  kEci = 7,
  kKanji = 8,
  kFnc1Second = 9
};

constexpr std::string_view kDigits = "0123456789";
constexpr std::string_view kAlphanumerics = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ $%*+-./:";
constexpr char kGroupSeparator = 29;

// A single % becomes a separator and a double one a plain %: "A%B%%C" gives A, separator, "B%C".
// Pairs are taken from the left.
std::string WithGroupSeparators(std::string_view text) {
  std::string translated;
  for (size_t i = 0; i < text.size(); ++i) {
    const bool doubled = text.substr(i).starts_with("%%");
    translated += text[i] == '%' && !doubled ? kGroupSeparator : text[i];
    i += doubled;
  }
  return translated;
}

class QRTextDecoder {
 public:
  QRTextDecoder(std::span<const uint8_t> codewords, QRModel_enum model, int version)
      : codewords_(codewords), model_(model), version_(version), end_(8 * codewords.size()) {
    // The first codeword of Model 1 has only its low half, the last of M1 and M3 its high half.
    if (model == OVRA_QR_MODEL_1) Read(4);
    // The minimum keeps the unsigned end from wrapping when there are no codewords.
    if (model == OVRA_QR_MICRO && version % 2 == 1) end_ -= std::min<size_t>(end_, 4);
  }

  Message Decode() {
    // A symbol that belongs to no series is part 1 of 1.
    message_.appendPosition = message_.appendTotal = 1;
    while (const Mode mode = model_ == OVRA_QR_MICRO ? NextMicroMode() : NextMode()) {
      QRSegment segment = ReadSegment(mode);
      // The first segment sets the type, but a later FNC1 or ECI overrides it.
      if (message_.segments.empty() || mode == kFnc1First || mode == kFnc1Second || mode == kEci)
        message_.dataType = segment.type;
      message_.segments.push_back(std::move(segment));
    }
    ThrowUnless(!message_.segments.empty(), kQrBadDataMode);
    // Gives the message away, so a decoder is good for one call.
    return std::move(message_);
  }

 private:
  size_t BitsLeft() const { return end_ - position_; }

  // Bits count from the highest of each codeword. Asking for more than are left throws before the
  // position has moved.
  uint32_t Peek(size_t bits) const {
    ThrowUnless(bits <= BitsLeft(), kQrDataDamaged);
    uint32_t value = 0;
    for (size_t i = position_; i < position_ + bits; ++i)
      value = value << 1 | (codewords_[i / 8] >> (7 - i % 8) & 1);
    return value;
  }

  uint32_t Read(size_t bits) {
    const uint32_t value = Peek(bits);
    position_ += bits;
    return value;
  }

  Mode NextMicroMode() {
    // M1 to M4 end with 3, 5, 7 and 9 zeros. That is as long as a numeric indicator with its
    // count, so the zeros must be ruled out before a mode is read.
    const size_t terminator = 2 * version_ + 1;
    if (BitsLeft() < terminator || Peek(terminator) == 0) return kTerminator;
    // M1 has no indicator: reading 0 bits gives 0, which is numeric. M4 reads three bits, of which
    // 4 to 7 mean nothing.
    const uint32_t indicator = Read(version_ - 1);
    ThrowUnless(indicator < 4, kQrBadDataMode);
    return Mode(1 << indicator);
  }

  Mode NextMode() {
    const auto mode = Mode(BitsLeft() < 4 ? 0 : Read(4));
    if (model_ == OVRA_QR_MODEL_1) {
      // Modes with a single bit set, and the terminator, may come anywhere in Model 1; the others
      // only before all segments.
      const bool isData = (mode & (mode - 1)) == 0;
      ThrowUnless(isData || message_.segments.empty(), kQrBadDataMode);
      ThrowUnless(mode != kEci, kQrModel1ModeNotSupported);
    }
    return mode;
  }

  // The widths of the count: for versions up to 9, 26 and 40, and for M4, which is one bit more
  // than M3 and so on.
  uint32_t ReadCount(int small, int medium, int large, int micro) {
    // Numeric counts, given as 6, take 6 bits in M4 and 3 in M1.
    if (model_ == OVRA_QR_MICRO) return Read(micro - (4 - version_));
    return Read(version_ <= 9 ? small : version_ <= 26 ? medium : large);
  }

  // Characters come in groups as the digits of one number; `groupBits` by the group's length.
  std::string ReadGroups(uint32_t count, std::string_view alphabet,
                         std::initializer_list<int> groupBits) {
    // The text is filled from the last character of each group to the first, so it has its full
    // length from the start. "12345" is read as 123 in 10 bits and 45 in 7.
    std::string text(count, 0);
    for (size_t first = 0; first < count; first += groupBits.size()) {
      const size_t length = std::min<size_t>(count - first, groupBits.size());
      uint32_t value = Read(groupBits.begin()[length - 1]);
      for (size_t i = length; i-- > 0; value /= alphabet.size())
        text[first + i] = alphabet[value % alphabet.size()];
      // A group can hold more than its characters: 1023 in 10 bits leaves 1 after three digits,
      // which no encoder writes.
      ThrowUnless(value == 0, kQrDataDamaged);
    }
    return text;
  }

  std::string ReadBytes(uint32_t count) {
    std::string text;
    while (count-- > 0) text += char(Read(8));
    return text;
  }

  std::string ReadKanji(uint32_t count) {
    std::string text;
    while (count-- > 0) {
      // Undoes the packing of Shift JIS: 0xD9F is 18 x 0xC0 + 0x1F, so the offset is 0x121F and
      // the code 0x935F. Each character adds two bytes to the text.
      const uint32_t packed = Read(13), offset = packed / 0xC0 * 0x100 + packed % 0xC0;
      const uint32_t code = offset + (offset < 0x1F00 ? 0x8140 : 0xC140);
      text += {char(code >> 8), char(code)};
    }
    return text;
  }

  // The segment being read is not in the list yet, so this speaks of earlier ones.
  bool HasMet(QRSegmentType_enum type) const {
    return std::ranges::count(message_.segments, type, &QRSegment::type) > 0;
  }

  QRSegment ReadSegment(Mode mode) {
    uint32_t value;
    switch (mode) {
      case kNumeric:
        value = ReadCount(10, 12, 14, 6);
        return {OVRA_QR_NUMERIC, value, ReadGroups(value, kDigits, {4, 7, 10})};
      case kAlphanumeric: {
        value = ReadCount(9, 11, 13, 5);
        const std::string text = ReadGroups(value, kAlphanumerics, {6, 11});
        // The count is that of the encoded characters; the text gets shorter where a double %
        // becomes one.
        return {OVRA_QR_ALPHANUMERIC, value,
                HasMet(OVRA_QR_FNC1_FIRST) ? WithGroupSeparators(text) : text};
      }
      case kBytes:
        value = ReadCount(8, 16, 16, 5);
        return {OVRA_QR_BYTES, value, ReadBytes(value)};
      case kKanji:
        value = ReadCount(8, 10, 12, 4);
        return {OVRA_QR_KANJI, value, ReadKanji(value)};
      case kStructuredAppend:
        // Both numbers are stored less one: 0 and 2 mean part 1 of 3.
        message_.appendPosition = Read(4) + 1;
        message_.appendTotal = Read(4) + 1;
        message_.appendParity = Read(8);
        return {OVRA_QR_BYTES};
      case kFnc1First:
        return {OVRA_QR_FNC1_FIRST};
      case kFnc1Second:
        value = Read(8);
        if (!HasMet(OVRA_QR_FNC1_SECOND)) message_.applicationIndicator = value;
        return {OVRA_QR_FNC1_SECOND, value};
      case kEci:
        // The leading bits tell the length: 0 for one byte, 10 for two, anything else for three.
        // They are peeked at, not consumed. The message keeps the first designator, the segments
        // keep each.
        value = Read(Peek(1) == 0 ? 8 : Peek(2) == 0b10 ? 16 : 24);
        if (!HasMet(OVRA_QR_ECI)) message_.eciDesignator = value;
        return {OVRA_QR_ECI, value};
      default:
        throw kQrBadDataMode;
    }
  }

  std::span<const uint8_t> codewords_;
  QRModel_enum model_;
  int version_;
  size_t position_ = 0, end_;  // bits
  Message message_;
};

}  // namespace

std::string Message::Text() const {
  std::string text;
  for (const QRSegment& segment : segments) text += segment.text;
  return text;
}

Status DecodeBitStream(std::span<const uint8_t> codewords, QRModel_enum model, int version,
                       Message& message) {
  // The message is assigned after decoding has succeeded, so a failure leaves the caller's as it
  // was.
  return StatusOf([&] { message = QRTextDecoder(codewords, model, version).Decode(); });
}

}  // namespace qr
