// The convolutional codes of ECC 050 to 140. Streams hold one bit in each byte.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

struct bcrCCoderECC050140 {
  int level;
  uint32_t header;            // the 19 bits that announce the level, the first one lowest
  int inputBits, outputBits;  // of one step
  // An agreeing bit adds 1 to the metric of a path, another one takes the penalty. That is about
  // Fano's metric, for ECC 050 a harsher one, at the rate of errors that the level bears: 2.8, 5.5,
  // 12.6 and 25 %.
  int mismatchPenalty, thresholdStep;
  std::array<uint32_t, 4> taps;  // the bits of the history whose parity is each output bit

  // The history holds the inputs of the latest steps, the newest lowest. It starts at 0.
  uint32_t Advance(uint32_t history, uint32_t input) const { return history << inputBits | input; }
  // What the newest step of the history sends, the first bit lowest.
  uint32_t Output(uint32_t history) const;
};

// ECC 050, 080, 100 and 140.
extern const std::array<bcrCCoderECC050140, 4> kConvolutionalCoders;

struct FanoResult {
  std::vector<uint8_t> bits;
  int bitErrors;  // received bits that disagree with them
};

// Sequential decoding; gives up on a stream with too many errors. An incomplete last step is
// ignored.
std::optional<FanoResult> FanoDecode(const bcrCCoderECC050140& coder,
                                     std::span<const uint8_t> received);
