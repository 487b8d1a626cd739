/*
 * Damages codewords at known places and checks that decoding restores them. RandomCodeword builds
 * each word from the table's field and first root, while the decoder comes from the `make`
 * function of the same entry. The first two tests walk that table, for repair up to the capacity
 * and for the handling of pure noise; the third needs no table and feeds in words that must be
 * refused. Fixed seeds make a failure repeatable.
 */
#include "codes/matrix/support/reed_solomon.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <vector>

namespace {

using Word = std::vector<uint16_t>;

// `field` and `firstRoot` must match what `make` uses, or the generated words are no codewords for
// the decoder.
struct Code {
  const bcrCGaloisField& field;
  bcrCReedSolomon (*make)(int);
  int firstRoot, length, checks;
};

const Code kCodes[] = {
    {bcrCGaloisField::DataMatrix(), bcrCReedSolomon::DataMatrix, 1, 8, 5},
    {bcrCGaloisField::DataMatrix(), bcrCReedSolomon::DataMatrix, 1, 243, 68},
    {bcrCGaloisField::QR(), bcrCReedSolomon::QR, 0, 5, 2},
    {bcrCGaloisField::QR(), bcrCReedSolomon::QR, 0, 26, 10},
    {bcrCGaloisField::PDF417(), bcrCReedSolomon::PDF417, 1, 12, 2},
    {bcrCGaloisField::PDF417(), bcrCReedSolomon::PDF417, 1, 928, 64},
};

// Random data times the generator polynomial.
Word RandomCodeword(const Code& code, std::mt19937& random) {
  Word word(code.length - code.checks);
  for (uint16_t& symbol : word) symbol = uint16_t(random() % code.field.size());
  // Each pass multiplies by (x - root): the appended 0 raises the powers by one, then each symbol
  // loses its left neighbour times the root. It runs from the end so that the neighbour is still
  // the old value: {a} becomes {a, -a x root}.
  for (int k = 0; k < code.checks; ++k) {
    word.push_back(0);
    for (size_t i = word.size() - 1; i > 0; --i) {
      const int term = code.field.Multiply(word[i - 1], code.field.Power(code.firstRoot + k));
      word[i] = uint16_t(code.field.Subtract(word[i], term));
    }
  }
  return word;
}

TEST(ReedSolomon, CorrectsErrorsAndErasuresUpToItsCapacity) {
  std::mt19937 random(1);
  for (const Code& code : kCodes) {
    for (int erasures = 0; erasures <= code.checks; erasures += 1 + code.checks / 8) {
      // The largest number that still fits: 68 checks with 9 erasures leave 29 errors, and 2 x 29
      // + 9 = 67.
      for (const int errors : {0, (code.checks - erasures) / 2}) {
        const Word sent = RandomCodeword(code, random);
        Word word = sent;
        std::vector<int> places(code.length);
        std::iota(places.begin(), places.end(), 0);
        // Shuffled places are distinct, so no symbol is hit twice.
        std::ranges::shuffle(places, random);
        std::vector<uint8_t> erased(code.length);
        for (int i = 0; i < erasures + errors; ++i) {
          // Never 0, so each hit symbol really changes. A flagged symbol that kept its value would
          // not be counted as an erasure.
          const int error = int(1 + random() % (code.field.size() - 1));
          word[places[i]] = uint16_t(code.field.Add(word[places[i]], error));
          erased[places[i]] = i < erasures;
        }
        const auto corrections = code.make(code.checks).Decode(word, erased);
        ASSERT_TRUE(corrections) << code.length << " " << erasures << " " << errors;
        EXPECT_EQ(word, sent);
        EXPECT_EQ(corrections->errors, errors);
        EXPECT_EQ(corrections->erasures, erasures);
      }
    }
  }
}

// Short words with two check symbols mostly point at a single error outside the word.
TEST(ReedSolomon, ReportsSuccessOnlyForACodeword) {
  std::mt19937 random(2);
  for (const Code& code : kCodes) {
    const bcrCReedSolomon codec = code.make(code.checks);
    for (int trial = 0; trial < 5000 / code.length; ++trial) {
      Word noise(code.length);
      for (uint16_t& symbol : noise) symbol = uint16_t(random() % code.field.size());
      Word word = noise;
      if (codec.Decode(word)) {
        // The first call has already corrected `word`, so a second one must find nothing left to
        // do.
        EXPECT_EQ(codec.Decode(word).value().errors, 0);
      } else {
        EXPECT_EQ(word, noise);
      }
    }
  }
}

TEST(ReedSolomon, RefusesWordsThatAreNoneOfTheCode) {
  // In turn: no room for data beside 4 checks, one symbol more than the 255 that fit, and a value
  // outside the field. All else is zero, which would decode.
  for (Word word : {Word(4), Word(256), Word{0, 0, 256, 0, 0}}) {
    EXPECT_FALSE(bcrCReedSolomon::QR(4).Decode(word));
  }
}

}  // namespace
