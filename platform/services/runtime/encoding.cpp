#include "platform/services/runtime/encoding.h"

#include <algorithm>
#include <iterator>

namespace {

thread_local StringEncoding threadEncoding = StringEncoding::kSingleByte;

// The characters of the bytes 0x80 to 0x9F; every other byte is its own code point. The five
// unassigned bytes stand for themselves, so that any text survives the way there and back.
constexpr char16_t kBytesFrom80[32] = {
    0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
    0x2039, 0x0152, 0x008D, 0x017D, 0x008F, 0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
    0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178};

std::string ToUtf8(std::string_view text) {
  std::string result;
  for (const uint8_t byte : text) {
    const char16_t c = byte >= 0x80 && byte < 0xA0 ? kBytesFrom80[byte - 0x80] : char16_t(byte);
    if (c < 0x80) {
      result += char(c);
    } else if (c < 0x800) {
      result += {char(0xC0 | c >> 6), char(0x80 | (c & 0x3F))};
    } else {
      result += {char(0xE0 | c >> 12), char(0x80 | (c >> 6 & 0x3F)), char(0x80 | (c & 0x3F))};
    }
  }
  return result;
}

// By the first byte: 0xxxxxxx, 110xxxxx or 1110xxxx. 0 for any other; four bytes too are refused,
// as none of those characters has a single-byte form.
size_t LengthOfUtf8(uint8_t lead) {
  if (lead < 0x80) return 1;
  if (lead >> 5 == 0b110) return 2;
  return lead >> 4 == 0b1110 ? 3 : 0;
}

char16_t TakeUtf8Character(std::string_view& text) {
  const uint8_t lead = text[0];
  const size_t length = LengthOfUtf8(lead);
  ThrowUnless(length > 0 && length <= text.size(), kInternalError);
  char16_t c = length == 1 ? lead : lead & 0x7F >> length;
  for (const uint8_t next : text.substr(1, length - 1)) {
    ThrowUnless(next >> 6 == 0b10, kInternalError);
    c = c << 6 | (next & 0x3F);
  }
  constexpr char16_t kLeastOfLength[] = {0, 0, 0x80, 0x800};
  ThrowUnless(c >= kLeastOfLength[length], kInternalError);
  text.remove_prefix(length);
  return c;
}

char SingleByteOf(char16_t c) {
  if (c < 0x80 || (c >= 0xA0 && c <= 0xFF)) return char(c);
  const char16_t* found = std::ranges::find(kBytesFrom80, c);
  ThrowUnless(found != std::end(kBytesFrom80), kInternalError);
  return char(0x80 + (found - kBytesFrom80));
}

std::string FromUtf8(std::string_view text) {
  std::string result;
  while (!text.empty()) result += SingleByteOf(TakeUtf8Character(text));
  return result;
}

bool IsKnown(StringEncoding encoding) {
  return encoding == StringEncoding::kSingleByte || encoding == StringEncoding::kUtf8;
}

}  // namespace

void SetEncoding(StringEncoding encoding) { threadEncoding = encoding; }
StringEncoding GetEncoding() { return threadEncoding; }

std::string ConvertEncoding(std::string_view text, StringEncoding from, StringEncoding to) {
  ThrowUnless(IsKnown(from) && IsKnown(to), kInternalError);
  if (from == to) return std::string(text);
  return to == StringEncoding::kUtf8 ? ToUtf8(text) : FromUtf8(text);
}

Status StringEncodingConvert(const char* bytes, uint32_t length, Array1D* out, StringEncoding from,
                             StringEncoding to) {
  return StatusOf([&] {
    ThrowUnless(bytes || length == 0, kNullPointer);
    const std::string text = ConvertEncoding({bytes, length}, from, to);
    std::ranges::copy(text, ResizedElements<char>(out, text.size()));
  });
}
