/*
 * Reads an ECC 200 symbol from its modules. Each interleaved Reed-Solomon block is gathered,
 * corrected and copied to its places in one data array, which is then decoded to text. Correction
 * first takes the modules as read and, if that fails, erases suspect codewords and tries again.
 * One block beyond repair fails the whole symbol, since the text runs across the blocks.
 */
#include <algorithm>
#include <array>

#include "codes/matrix/datamatrix/decode/decode.h"
#include "codes/matrix/datamatrix/decode/encodation.h"
#include "codes/matrix/support/binary_data.h"
#include "codes/matrix/support/reed_solomon.h"

namespace {

constexpr int kLongestBlock = 255;
constexpr int kMostDataCodewords = kDataMatrixSquares.back().totalDataCodewords;
// Check codewords that erasures must leave for telling a wrong read.
constexpr int kErasureReserve = 3;

// One of the interleaved Reed-Solomon blocks.
class Block {
 public:
  // Blocks may differ in length by one codeword: the 2178 codewords of 144 x 144 make blocks 0 to
  // 7 218 long and blocks 8 and 9 217.
  Block(const DataMatrixSymbolGeometry& size, int index, std::span<const uint8_t> modules)
      : size_(size),
        index_(index),
        length_((size.TotalCodewords() - index - 1) / size.blockCount + 1),
        placement_(CodewordModules(size)) {
    for (int k = 0; k < length_; ++k) codewords_[k] = Gather(modules, k);
  }

  std::optional<CodewordCorrections> Correct(std::span<const uint8_t> doubtful) {
    const int checks = size_.checkPerBlock;
    const auto code = bcrCReedSolomon::DataMatrix(checks);
    const auto word = std::span(codewords_).first(length_);
    auto corrections = code.Decode(word);
    if (!corrections) {
      std::array<uint8_t, kLongestBlock> flags{};
      EraseSuspects(doubtful, flags);
      if (erased_ > 0) corrections = code.Decode(word, std::span(flags).first(length_));
      if (!corrections) return std::nullopt;
    }
    const int erasures = corrections->erasures;
    // The more codewords are erased, the more easily a wrong word fits the rest, so many erasures
    // cost a larger reserve. Of 42 check codewords, 39 erasures leave 39 + 3 = 42, which passes;
    // one error on top makes 44 and is refused.
    const int reserve = erasures > checks / 2 ? kErasureReserve : size_.ReservedCodewords();
    // A word of zeros satisfies every Reed-Solomon check, so a white area would otherwise pass
    // without any correction.
    const bool blank = std::ranges::count(word, 0) >= length_ - erased_;  // valid, but no symbol
    if (blank || 2 * corrections->errors + erasures + reserve > checks) return std::nullopt;
    return corrections;
  }

  void CopyData(std::span<uint8_t> data) const {
    // Data codewords come before the check codewords, so stopping at data.size() leaves the latter
    // out.
    for (size_t k = 0, at = index_; at < data.size(); ++k, at += size_.blockCount) {
      data[at] = uint8_t(codewords_[k]);
    }
  }

  int erased() const { return erased_; }

 private:
  uint8_t Gather(std::span<const uint8_t> modules, int k) const {
    int codeword = 0;
    for (const int at : placement_.subspan(8 * (index_ + k * size_.blockCount), 8)) {
      codeword = 2 * codeword + (modules[at] != 0);
    }
    return uint8_t(codeword);
  }

  // Doubtful codewords, and those of one colour, as under a blot.
  void EraseSuspects(std::span<const uint8_t> doubtful, std::span<uint8_t> flags) {
    // Codewords are taken in order until the limit, 39 for 42 check codewords. Later suspects stay
    // as they were.
    for (int k = 0; k < length_ && erased_ < size_.checkPerBlock - kErasureReserve; ++k) {
      const bool plain = codewords_[k] == 0 || codewords_[k] == 255;
      if (!plain && (doubtful.empty() || Gather(doubtful, k) == 0)) continue;
      codewords_[k] = 0;
      flags[k] = 1;
      ++erased_;
    }
  }

  const DataMatrixSymbolGeometry& size_;
  int index_, length_, erased_ = 0;
  std::span<const uint16_t> placement_;
  std::array<uint16_t, kLongestBlock> codewords_;
};

}  // namespace

std::optional<DataMatrixContent> DecodeDataMatrixECC200(const DataMatrixSymbolGeometry& size,
                                                        std::span<const uint8_t> modules,
                                                        std::span<const uint8_t> doubtful,
                                                        bool gs1Mode) {
  DataMatrixContent content;
  std::array<uint8_t, kMostDataCodewords> storage;
  const auto data = std::span(storage).first(size.totalDataCodewords);
  for (int index = 0; index < size.blockCount; ++index) {
    Block block(size, index, modules);
    const auto corrections = block.Correct(doubtful);
    if (!corrections) return std::nullopt;
    block.CopyData(data);
    content.correctedBits += corrections->errorBits;
    content.correctedCodewords += corrections->errors;
    content.erasuresCorrected += corrections->erasures;
    content.erasedCodewords += block.erased();
  }
  auto text = DecodeDataMatrixText(data, gs1Mode);
  if (!text) return std::nullopt;
  content.text = std::move(*text);
  content.binaryData = IsBinaryData(content.text);
  return content;
}
