// From the codewords of a PDF417 symbol to its data: correction and the three compactions.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "codes/matrix/pdf417/symbol_characters.h"

namespace pdf417 {

inline constexpr uint16_t kUnread = kCodewordValues;

struct Message {
  std::string data;
  bool binaryData = false;  // it has a byte segment and is not plain text
  int correctedErrors = 0, erasures = 0;
};

// `codewords` are all but the row indicators, row after row; any may be kUnread. Two of the check
// codewords are kept for telling a wrong read.
std::optional<Message> CorrectAndDecode(std::vector<uint16_t> codewords, int checkCount);

// The data codewords after the length descriptor. ECIs and a macro block are skipped. Nothing for a
// malformed segment.
std::optional<Message> DecodeCodewordStream(std::span<const uint16_t> codewords);

}  // namespace pdf417
