/*
 * Corrects the codewords of a symbol and turns them into bytes. CorrectAndDecode marks unread
 * codewords as erasures, corrects, checks the length descriptor and hands the data after it to
 * DecodeCodewordStream. That function collects codewords into segments between latches and decodes
 * each one when the next latch or the end arrives, so a segment is always read in the mode that
 * was set before it. The text, byte and numeric decoders append to the same string.
 */
#include "codes/matrix/pdf417/codewords.h"

#include <utility>

#include "codes/matrix/support/binary_data.h"
#include "codes/matrix/support/reed_solomon.h"

namespace pdf417 {
namespace {

using Codewords = std::span<const uint16_t>;

constexpr int kBase = 900;
// The order matters: 900 to 902 are tested as a range of latches, and 925 to 927 as the range of
// ECIs.
enum : uint16_t {
  kTextLatch = 900,
  kByteLatch = 901,
  kNumericLatch = 902,
  kByteShift = 913,
  kReaderInitialisation = 921,
  kWholeGroupsByteLatch = 924,
  kUserEci = 925,
  kGeneralEci = 926,
  kCharacterSetEci = 927,
  kMacroBlock = 928
};

bool IsEci(uint16_t codeword) { return codeword >= kUserEci && codeword <= kCharacterSetEci; }

// A codeword is two values, codeword / 30 and codeword % 30. `latched_` is the lasting sub-mode
// and `current_` that of the next value alone.
class TextDecoder {
 public:
  explicit TextDecoder(std::string& data) : data_(data) {}

  void Decode(Codewords codewords) {
    for (size_t i = 0; i < codewords.size(); ++i) {
      const uint16_t codeword = codewords[i];
      if (codeword == kByteShift || IsEci(codeword)) {
        current_ = latched_;  // a shift before these only fills its codeword
        if (codeword == kByteShift && ++i < codewords.size()) data_ += char(codewords[i]);
      } else {
        Take(codeword / 30);
        Take(codeword % 30);
      }
    }
  }

 private:
  enum SubMode { kAlpha, kLower, kMixed, kPunctuation };

  void Take(int value) {
    // A zero, written or left at the end of a row, marks a value that switches. Codewords have to
    // be below 930, as 930 / 30 = 31 is past the end of a row.
    constexpr char kCharacters[4][31] = {
        "ABCDEFGHIJKLMNOPQRSTUVWXYZ ", "abcdefghijklmnopqrstuvwxyz ",
        "0123456789&\r\t,:#-.$/+%*=^\0 ", ";<>@[\\]_`~!\r\t,:\n-.$/\"|*()?{}'"};
    const SubMode mode = std::exchange(current_, latched_);
    // 30 is half of a codeword that is reserved, and gives a zero byte.
    if (kCharacters[mode][value] != 0 || value == 30) {
      data_ += kCharacters[mode][value];
    } else if (mode == latched_) {
      // A switching value that was itself read under a shift is ignored.
      Switch(value);
    }
  }

  void Switch(int value) {
    if (value == 29 && latched_ != kPunctuation) {
      current_ = kPunctuation;
    } else if (value == 27 && latched_ == kLower) {
      current_ = kAlpha;
    } else {
      latched_ = LatchedBy(value);
      current_ = latched_;
    }
  }

  // What is left is 28, or 29 in punctuation. So 865, which is 28 and 25, goes from capitals to
  // mixed and on to punctuation, and the 29 in 870 leads back to capitals.
  SubMode LatchedBy(int value) const {
    if (value == 25) return kPunctuation;
    if (value == 27) return kLower;
    return latched_ <= kLower ? kMixed : kAlpha;
  }

  std::string& data_;
  SubMode latched_ = kAlpha, current_ = kAlpha;
};

// Five codewords hold six bytes. Without `wholeGroups` the last one to five are a tail, and hold
// one each.
bool DecodeBytes(Codewords codewords, bool wholeGroups, std::string& data) {
  if (wholeGroups && codewords.size() % 5 != 0) return false;
  // Without `wholeGroups` a group needs a sixth codeword behind it, so ten codewords are one group
  // and a tail of five: 11 bytes.
  for (; codewords.size() >= (wholeGroups ? 5 : 6); codewords = codewords.subspan(5)) {
    uint64_t number = 0;
    // 900 to the fifth is about twice 2 to the 48th. It fits the 64 bits, and what lies above six
    // bytes is dropped.
    for (const uint16_t codeword : codewords.first(5)) number = number * kBase + codeword;
    for (int shift = 40; shift >= 0; shift -= 8) data += char(number >> shift);
  }
  data.append(codewords.begin(), codewords.end());
  return true;
}

// Each group is one number, whose first digit is not data.
bool DecodeNumeric(Codewords codewords, std::string& data) {
  constexpr size_t kGroup = 15;
  for (size_t first = 0; first < codewords.size(); first += kGroup) {
    std::string digits;  // the lowest first
    // Multiplies the number so far by 900 and adds the codeword, digit by digit, as 15 codewords
    // exceed any built-in integer.
    for (int carry : codewords.subspan(first, std::min(kGroup, codewords.size() - first))) {
      for (char& digit : digits) {
        carry += (digit - '0') * kBase;
        digit = char('0' + carry % 10);
        carry /= 10;
      }
      for (; carry > 0; carry /= 10) digits += char('0' + carry % 10);
    }
    // Only zeros give no digits, so there is no first digit to take off.
    if (digits.empty()) return false;
    data.append(digits.rbegin() + 1, digits.rend());
  }
  return true;
}

bool DecodeSegment(uint16_t latch, Codewords codewords, Message& message) {
  if (latch == kTextLatch) return TextDecoder(message.data).Decode(codewords), true;
  if (latch == kNumericLatch) return DecodeNumeric(codewords, message.data);
  message.binaryData |= !codewords.empty();
  return DecodeBytes(codewords, latch == kWholeGroupsByteLatch, message.data);
}

}  // namespace

std::optional<Message> DecodeCodewordStream(Codewords codewords) {
  Message message;
  uint16_t latch = kTextLatch;
  std::vector<uint16_t> segment;
  size_t i = !codewords.empty() && codewords[0] == kReaderInitialisation;
  for (; i < codewords.size() && codewords[i] != kMacroBlock; ++i) {
    const uint16_t codeword = codewords[i];
    if ((codeword >= kTextLatch && codeword <= kNumericLatch) ||
        codeword == kWholeGroupsByteLatch) {
      // The finished segment belongs to the latch before this one. An empty segment is valid in
      // each mode.
      if (!DecodeSegment(std::exchange(latch, codeword), segment, message)) return {};
      segment.clear();
      continue;
    }
    // Skips the parameters of the ECI. This may pass the end, which the loop condition catches.
    if (IsEci(codeword)) i += codeword == kGeneralEci ? 2 : 1;
    // The ECI itself stays in a text segment, where it cancels a pending shift.
    if (!IsEci(codeword) || latch == kTextLatch) segment.push_back(codeword);
  }
  if (!DecodeSegment(latch, segment, message)) return {};
  message.binaryData &= IsBinaryData(message.data);
  return message;
}

std::optional<Message> CorrectAndDecode(std::vector<uint16_t> codewords, int checkCount) {
  constexpr int kReserve = 2;
  const int dataCount = int(codewords.size()) - checkCount;
  if (dataCount < 2 || checkCount < kReserve) return {};
  // Counted before the marks are replaced by 0, which is a codeword like others.
  const auto erasures = int(std::ranges::count(codewords, kUnread));
  std::vector<uint8_t> erased(codewords.size());
  for (size_t i = 0; i < codewords.size(); ++i) {
    if (codewords[i] == kUnread) erased[i] = 1, codewords[i] = 0;
  }
  const auto corrections = bcrCReedSolomon::PDF417(checkCount).Decode(codewords, erased);
  // An error costs two check codewords and an erasure one. With four, one error or two erasures
  // pass (2 + 2 = 4), and three erasures do not (3 + 2 = 5).
  if (!corrections || erasures + 2 * corrections->errors + kReserve > checkCount) return {};
  const int length = codewords[0];  // counts itself
  if (length < 1 || length > dataCount) return {};
  auto message = DecodeCodewordStream(std::span(codewords).subspan(1, length - 1));
  if (message) {
    message->correctedErrors = corrections->errors;
    message->erasures = erasures;
  }
  return message;
}

}  // namespace pdf417
