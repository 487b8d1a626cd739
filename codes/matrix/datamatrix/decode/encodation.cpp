/*
 * Turns the data codewords of ECC 200 into text. Decode reads in ASCII, and a latch codeword hands
 * over to the method of another encodation, which reads on until its segment ends and returns to
 * ASCII. All share the position at_ and append to text_, so each must leave at_ on the first
 * codeword it has not used. Malformed data ends the decoding without any text.
 */
#include "codes/matrix/datamatrix/decode/encodation.h"

#include <string_view>
#include <utility>

namespace {

enum Codeword : uint8_t {
  kPad = 129,
  kFirstDigitPair = 130,
  kLatchC40 = 230,
  kLatchBase256 = 231,
  kFnc1 = 232,
  kStructuredAppend = 233,
  kUpperShift = 235,
  kMacro05 = 236,
  kMacro06 = 237,
  kLatchX12 = 238,
  kLatchText = 239,
  kLatchEdifact = 240,
  kEci = 241,
  kUnlatch = 254,
};

constexpr size_t kStructuredAppendArguments = 3;
constexpr std::string_view kX12Set = "\r*> 0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ";
constexpr std::string_view kShift2Set = "!\"#$%&'()*+,-./:;<=>?@[\\]^_";
constexpr int kShift2Fnc1 = 27, kShift2UpperShift = 30;

// The character of a C40 value in the basic set (0), which from the space on is that of X12, or in
// a shift set (1 to 3).
int C40Character(int set, int value) {
  constexpr int kUnassigned = 255;
  if (set == 0) return kX12Set[value];
  if (set == 2) return size_t(value) < kShift2Set.size() ? kShift2Set[value] : kUnassigned;
  if (value >= 32) return kUnassigned;
  return set == 1 ? value : value + '`';
}

// Text is C40 with the cases swapped. Upper and lower case letters differ in bit 32 alone.
int OtherCase(int character) {
  const int lower = character | 32;
  return lower >= 'a' && lower <= 'z' ? character ^ 32 : character;
}

// The functions that return bool give false for malformed data.
class TextDecoder {
 public:
  TextDecoder(std::span<const uint8_t> codewords, bool gs1Mode)
      : codewords_(codewords), gs1Mode_(gs1Mode) {}

  std::optional<std::string> Decode() && {
    const int first = codewords_.empty() ? 0 : codewords_[0];
    const bool macro = first == kMacro05 || first == kMacro06;
    // An octal escape ends after three digits, so the 05 and 06 behind it stay text.
    if (macro) text_ = first == kMacro05 ? "[)>\03605\035" : "[)>\03606\035";
    // With structured append the leading place is 4, behind its codeword and three arguments.
    leadingAt_ = first == kStructuredAppend ? 1 + kStructuredAppendArguments : 0;
    while (Left() > 0 && codewords_[at_] != kPad) {
      if (!DecodeAscii(Next())) return std::nullopt;
    }
    if (macro) text_ += "\036\004";
    return std::move(text_);
  }

 private:
  size_t Left() const { return codewords_.size() - at_; }
  int Next() { return codewords_[at_++]; }
  void Append(int byte) { text_.push_back(char(byte)); }

  bool Skip(size_t count) {
    if (count > Left()) return false;
    at_ += count;
    return true;
  }

  // Until a leading FNC1 has been seen in GS1 mode, the others add nothing; after it they become
  // group separators.
  void AppendFnc1(bool leading) {
    if (leading && gs1Mode_) {
      text_ += "]d2";
      separatesGroups_ = true;
    } else if (separatesGroups_) {
      Append('\035');
    }
  }

  bool DecodeAscii(int codeword) {
    switch (codeword) {
      case kLatchC40:
      case kLatchText:
        return DecodeC40(/*lowerCase=*/codeword == kLatchText);
      case kLatchX12:
        return ForEachPairValue([&](int value) { Append(kX12Set[value]); });
      case kLatchEdifact:
        DecodeEdifact();
        return true;
      case kLatchBase256:
        return DecodeBase256();
      case kFnc1:
        // Next has already moved at_ past the FNC1.
        AppendFnc1(at_ - 1 == leadingAt_);
        return true;
      case kStructuredAppend:
        return Skip(kStructuredAppendArguments);
      case kEci:
        return Left() > 0 && Skip(codewords_[at_] < 128 ? 1 : codewords_[at_] < 192 ? 2 : 3);
      case kUpperShift:
        if (Left() == 0) return false;
        Append(Next() + 127);
        return true;
    }
    // 142 gives the digits 12, and 66 below gives A. Codewords that fit neither range, such as the
    // unlatch that ended a C40 segment, add nothing and are no error.
    if (codeword >= kFirstDigitPair && codeword < kLatchC40) {
      Append('0' + (codeword - kFirstDigitPair) / 10);
      Append('0' + (codeword - kFirstDigitPair) % 10);
    } else if (codeword > 0 && codeword < kPad) {
      Append(codeword - 1);
    }
    return true;
  }

  // Up to the unlatch or a last single codeword, which are left to ASCII.
  bool ForEachPairValue(auto take) {
    while (Left() >= 2 && codewords_[at_] != kUnlatch) {
      // Separate declarators fix the order of the two reads, which a single expression would leave
      // open. The pair 0, 0 gives -1 and is refused; 250, 0 gives 63999, the largest, for 39, 39,
      // 39.
      const int high = Next(), values = 256 * high + Next() - 1;
      if (values < 0 || values >= 40 * 40 * 40) return false;
      for (const int value : {values / 1600, values / 40 % 40, values % 40}) take(value);
    }
    return true;
  }

  bool DecodeC40(bool lowerCase) {
    // Both outlive a pair, since a shift may end one and its character begin the next. The values
    // 1, 30, 14 select set 2, then the upper shift, then A, which gives 65 + 128 = 193.
    int nextSet = 0, upperShift = 0;
    return ForEachPairValue([&](int value) {
      const int set = std::exchange(nextSet, 0);
      if (set == 0 && value < 3) {
        nextSet = value + 1;
      } else if (set == 2 && value == kShift2UpperShift) {
        upperShift = 128;
      } else if (set == 2 && value == kShift2Fnc1) {
        AppendFnc1(/*leading=*/false);
      } else {
        const int character = C40Character(set, value);
        Append((lowerCase ? OtherCase(character) : character) + std::exchange(upperShift, 0));
      }
    });
  }

  void DecodeEdifact() {
    constexpr int kEdifactUnlatch = 31;
    // Three codewords hold four values of six bits. One or two codewords left at the end are
    // ASCII.
    for (; Left() >= 3; at_ += 3) {
      const int bits = codewords_[at_] << 16 | codewords_[at_ + 1] << 8 | codewords_[at_ + 2];
      for (int used = 6; used <= 24; used += 6) {
        const int value = bits >> (24 - used) & 63;
        if (value == kEdifactUnlatch) {
          // Moves past each codeword that the unlatch touches, dropping its remaining bits: an
          // unlatch as second value ends at bit 12, so 19 / 8 = 2 codewords are used.
          at_ += (used + 7) / 8;
          return;
        }
        Append(value < 32 ? value + 64 : value);
      }
    }
  }

  // Bytes are masked by their place, counted from 1.
  uint8_t NextUnrandomized() {
    const int codeword = Next();
    // Next has moved at_, so it is now the place counted from 1. At place 2 the mask is 298 % 255
    // + 1 = 44. The cast wraps negative differences into a byte.
    return uint8_t(codeword - (149 * at_ % 255 + 1));
  }

  bool DecodeBase256() {
    if (Left() == 0) return true;
    size_t length = NextUnrandomized();
    // Length 0 means all that is left. From 250 on a second codeword follows: 250 and 30 make 1 x
    // 250 + 30 = 280.
    if (length == 0) {
      length = Left();
    } else if (length >= 250 && Left() > 0) {
      length = (length - 249) * 250 + NextUnrandomized();
    }
    if (length > Left()) return false;
    while (length-- > 0) Append(NextUnrandomized());
    return true;
  }

  std::span<const uint8_t> codewords_;
  bool gs1Mode_;
  size_t at_ = 0;
  size_t leadingAt_ = 0;  // where FNC1 announces GS1 data
  bool separatesGroups_ = false;
  std::string text_;
};

}  // namespace

std::optional<std::string> DecodeDataMatrixText(std::span<const uint8_t> dataCodewords,
                                                bool gs1Mode) {
  return TextDecoder(dataCodewords, gs1Mode).Decode();
}
