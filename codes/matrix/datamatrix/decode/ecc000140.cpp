// The modules of a symbol, put in order and unscrambled, are a stream of bits:
//
//   ECC 000          header 7 | data
//   ECC 050 to 140   header 19 | data in a convolutional code
//
//   data             format 5 | check sum 16 | number of characters 9 | characters
#include "codes/matrix/datamatrix/decode/ecc000140.h"

#include <algorithm>
#include <bit>
#include <vector>

#include "codes/matrix/datamatrix/decode/convolutional.h"
#include "codes/matrix/datamatrix/decode/decode.h"
#include "codes/matrix/support/binary_data.h"

namespace {

// MasterRandomBit takes these bytes highest bit first. A stream may have no more than eight bits
// for each byte here, since the index is not checked.
constexpr uint8_t kMasterRandomStream[] = {
    0x05, 0xFF, 0xC7, 0x31, 0x88, 0xA8, 0x83, 0x9C, 0x64, 0x87, 0x9F, 0x64, 0xB3, 0xE0, 0x4D, 0x9C,
    0x80, 0x29, 0x3A, 0x90, 0xB3, 0x8B, 0x9E, 0x90, 0x45, 0xBF, 0xF5, 0x68, 0x4B, 0x08, 0xCF, 0x44,
    0xB8, 0xD4, 0x4C, 0x5B, 0xA0, 0xAB, 0x72, 0x52, 0x1C, 0xE4, 0xD2, 0x74, 0xA4, 0xDA, 0x8A, 0x08,
    0xFA, 0xA7, 0xC7, 0xDD, 0x00, 0x30, 0xA9, 0xE6, 0x64, 0xAB, 0xD5, 0x8B, 0xED, 0x9C, 0x79, 0xF8,
    0x08, 0xD1, 0x8B, 0xC6, 0x22, 0x64, 0x0B, 0x33, 0x43, 0xD0, 0x80, 0xD4, 0x44, 0x95, 0x2E, 0x6F,
    0x5E, 0x13, 0x8D, 0x47, 0x62, 0x06, 0xEB, 0x80, 0x82, 0xC9, 0x41, 0xD5, 0x73, 0x8A, 0x30, 0x23,
    0x24, 0xE3, 0x7F, 0xB2, 0xA8, 0x0B, 0xED, 0x38, 0x42, 0x4C, 0xD7, 0xB0, 0xCE, 0x98, 0xBD, 0xE1,
    0xD5, 0xE4, 0xC3, 0x1D, 0x15, 0x4A, 0xCF, 0xD1, 0x1F, 0x39, 0x26, 0x18, 0x93, 0xFC, 0x19, 0xB2,
    0x2D, 0xAB, 0xF2, 0x6E, 0xA1, 0x9F, 0xAF, 0xD0, 0x8A, 0x2B, 0xA0, 0x56, 0xB0, 0x41, 0x6D, 0x43,
    0xA4, 0x63, 0xF3, 0xAA, 0x7D, 0xAF, 0x35, 0x57, 0xC2, 0x94, 0x4A, 0x65, 0x0B, 0x41, 0xDE, 0xB8,
    0xE2, 0x30, 0x12, 0x27, 0x9B, 0x66, 0x2B, 0x34, 0x5B, 0xB8, 0x99, 0xE8, 0x28, 0x71, 0xD0, 0x95,
    0x6B, 0x07, 0x4D, 0x3C, 0x7A, 0xB3, 0xE5, 0x29, 0xB3, 0xBA, 0x8C, 0xCC, 0x2D, 0xE0, 0xC9, 0xC0,
    0x22, 0xEC, 0x4C, 0xDE, 0xF8, 0x58, 0x07, 0xFC, 0x19, 0xF2, 0x64, 0xE2, 0xC3, 0xE2, 0xD8, 0xB9,
    0xFD, 0x67, 0xA0, 0xBC, 0xF5, 0x2E, 0xC9, 0x49, 0x75, 0x62, 0x82, 0x27, 0x10, 0xF4, 0x19, 0x6F,
    0x49, 0xF7, 0xB3, 0x84, 0x14, 0xEA, 0xEB, 0xE1, 0x2A, 0x31, 0xAB, 0x47, 0x7D, 0x08, 0x29, 0xAC,
    0xBB, 0x72, 0xFA, 0xFA, 0x62, 0xB8, 0xC8, 0xD3, 0x86, 0x89, 0x95, 0xFD, 0xDF, 0xCC, 0x9C, 0xAD,
    0xF1, 0xD4, 0x6C, 0x64, 0x23, 0x24, 0x2A, 0x56, 0x1F, 0x36, 0xEB, 0xB7, 0xD6, 0xFF, 0xDA, 0x57,
    0xF4, 0x50, 0x79, 0x08, 0x00};

// One bit in each byte. Beyond its end it gives zeros and remembers that.
class BitStream {
 public:
  explicit BitStream(std::span<const uint8_t> bits) : bits_(bits) {}

  // The bits 1, 0, 1, 1 give 13 here and 11 in HighestFirst. The fields of a symbol use both
  // orders.
  uint32_t LowestFirst(int count) {
    uint32_t value = 0;
    for (int i = 0; i < count; ++i) value |= Next() << i;
    return value;
  }
  uint32_t HighestFirst(int count) {
    uint32_t value = 0;
    while (count-- > 0) value = 2 * value + Next();
    return value;
  }
  // Reading exactly to the end is no overrun, because `at_` passes the size only when a bit was
  // missing.
  bool Overrun() const { return at_ > bits_.size(); }

 private:
  uint32_t Next() { return at_++ < bits_.size() ? bits_[at_ - 1] : 0; }

  std::span<const uint8_t> bits_;
  size_t at_ = 0;
};

// A group of characters is one number in `base`, the first character its lowest digit.
struct Format {
  uint32_t base;
  int groupLength;
  // Enough bits for every value of the group: six characters in base 11 have 1,771,561 values,
  // which fit into 21 bits.
  int bitsOfGroup[7];         // by its number of characters
  std::string_view alphabet;  // empty: digits are bytes
};

constexpr std::string_view kAlphanumerics = " ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789.,-/";
// The format field of the data is the index. The bases 27 and 37 use only the beginning of the
// shared alphabet: the space and the letters, then also the digits.
constexpr Format kFormats[] = {
    {11, 6, {0, 4, 7, 11, 14, 18, 21}, " 0123456789"},
    {27, 5, {0, 5, 10, 15, 20, 24}, kAlphanumerics},
    {41, 4, {0, 6, 11, 17, 22}, kAlphanumerics},
    {37, 4, {0, 6, 11, 16, 21}, kAlphanumerics},
    {128, 1, {0, 7}, {}},
    {256, 1, {0, 8}, {}},
};

std::optional<std::string> ReadCharacters(BitStream& stream, const Format& format, int count) {
  std::string text;
  // The last group may be shorter and then has its own number of bits; `count` drops to 0 or below
  // after it and ends the loop.
  for (; count > 0; count -= format.groupLength) {
    const int length = std::min(count, format.groupLength);
    uint32_t value = stream.LowestFirst(format.bitsOfGroup[length]);
    // Takes the digits off from the lowest. In base 11 the value 13 gives digit 2, then 1, which
    // are the characters "10".
    for (int i = 0; i < length; ++i, value /= format.base) {
      const uint32_t digit = value % format.base;
      text.push_back(format.alphabet.empty() ? char(digit) : format.alphabet[digit]);
    }
    // A full group with something left over held a number too large for its base, so the bits are
    // wrong. Testing for an overrun after each group stops a false count from filling the text
    // with zeros.
    if (stream.Overrun() || (length == format.groupLength && value != 0)) return std::nullopt;
  }
  return text;
}

std::optional<DataMatrixContent> ReadData(std::span<const uint8_t> bits, int level, int bitErrors) {
  BitStream stream(bits);
  // The fields must be read in this order, as each call moves the stream on. Format and check sum
  // come highest bit first, the count lowest first.
  const uint32_t format = stream.HighestFirst(5), crc = stream.HighestFirst(16);
  const int count = int(stream.LowestFirst(9));
  // Only the values 0 to 5 have an entry in kFormats, so this comes before the lookup.
  if (stream.Overrun() || format >= std::size(kFormats)) return std::nullopt;
  const auto text = ReadCharacters(stream, kFormats[format], count);
  // Search errors and a wrongly detected level end here too: a decoded stream counts only if its
  // check sum agrees.
  if (!text || ECC000140Crc(int(format), *text) != crc) return std::nullopt;
  return DataMatrixContent{.text = *text,
                           .binaryData = IsBinaryData(*text),
                           .ecc = level,
                           .correctedBits = bitErrors,
                           .correctedCodewords = bitErrors};
}

// The level with the nearest header. All begin with 0111; then ECC 000 has 111, and the others have
// 000 and twelve bits of their own.
int DetectLevel(uint32_t header) {
  // Bits 4 to 6 of the header, which are all set for ECC 000. The distance to that level is the
  // number of them that are missing, 0 to 3.
  constexpr uint32_t kUnprotectedBits = 0x70;
  int level = 0, least = std::popcount(~header & kUnprotectedBits);
  for (const bcrCCoderECC050140& coder : kConvolutionalCoders) {
    // The shift drops the seven bits that the protected levels share and compares the twelve that
    // tell them apart.
    const int distance = std::popcount((header ^ coder.header) >> kECC000HeaderBits);
    // A tie keeps the earlier level. If one of the three bits of ECC 000 is missing, another level
    // wins only with all twelve of its bits right.
    if (distance < least) level = coder.level, least = distance;
  }
  return level;
}

}  // namespace

// Index 10 is bit 5 of the second byte, counted from its lowest.
bool MasterRandomBit(int index) { return kMasterRandomStream[index / 8] >> (7 - index % 8) & 1; }

uint16_t ECC000140Crc(int format, std::string_view text) {
  constexpr int kPolynomial = 0x1021;
  uint16_t crc = 0;
  const auto feed = [&](uint8_t byte) {
    for (int bit = 0; bit < 8; ++bit) {
      // Bytes enter lowest bit first while the register shifts left. The cast drops the bit that
      // leaves the 16-bit register.
      crc = uint16_t(crc << 1 ^ ((crc >> 15 ^ byte >> bit) & 1 ? kPolynomial : 0));
    }
  };
  // The format counts from 1 in the check sum, though its field and kFormats count from 0.
  feed(uint8_t(format + 1));  // two bytes before the text
  feed(0);
  std::ranges::for_each(text, feed);
  return crc;
}

std::optional<DataMatrixContent> DecodeDataMatrixECC000140(int side,
                                                           std::span<const uint8_t> modules,
                                                           int requestedLevel) {
  // Gives for each position in the stream the index of its module.
  const auto placement = ECC000140StreamModules(side);
  std::vector<uint8_t> stream(placement.size());
  for (int i = 0; i < std::ssize(stream); ++i) {
    // An exclusive or with the random bit undoes the scrambling. Modules may hold any value but 0
    // for dark, so they are reduced to true or false first.
    stream[i] = (modules[placement[i]] != 0) != MasterRandomBit(i);
  }
  // Any request above 140 asks for detection. The temporary BitStream leaves `stream` as it is, so
  // the header is still there to be skipped below.
  const int level = requestedLevel > kConvolutionalCoders.back().level
                        ? DetectLevel(BitStream(stream).LowestFirst(kProtectedHeaderBits))
                        : requestedLevel;
  if (level == 0) return ReadData(std::span(stream).subspan(kECC000HeaderBits), level, 0);

  const auto coder = std::ranges::find(kConvolutionalCoders, level, &bcrCCoderECC050140::level);
  // A requested level that has no coder, such as 60, gives nothing.
  if (coder == kConvolutionalCoders.end()) return std::nullopt;
  // The header is not part of the convolutional code, and the search has to start at the first
  // step after it.
  const auto decoded = FanoDecode(*coder, std::span(stream).subspan(kProtectedHeaderBits));
  return decoded ? ReadData(decoded->bits, level, decoded->bitErrors) : std::nullopt;
}
