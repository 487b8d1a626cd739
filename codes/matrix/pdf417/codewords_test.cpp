/*
 * Tests the character patterns and the way from codewords to data. The patterns go through
 * synthetic edges and both decoders; the codeword tests use short streams worked out by hand, one
 * valid word with damage added step by step, and random streams from a fixed seed, so that a
 * failure can be repeated.
 */
#include "codes/matrix/pdf417/codewords.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <random>

#include "codes/matrix/pdf417/patterns.h"

namespace pdf417 {
namespace {

// Modules of 3 pixels; each bar is `spread` / 256 pixels too wide.
std::vector<int32_t> EdgesOf(uint32_t widths, int spread) {
  // Nine edges in 1/256 pixel. The widths are eight hexadecimal digits, the first bar in the
  // highest. A bar gains the spread and the space after it loses it, so the sum of the two stays
  // the same.
  std::vector<int32_t> edges{1000};
  for (int i = 0; i < 8; ++i)
    edges.push_back(edges.back() + 768 * (widths >> (28 - 4 * i) & 15) +
                    (i % 2 ? -spread : spread));
  return edges;
}

TEST(PDF417Patterns, EveryCharacterIsFoundAlsoWhenTheInkSpreads) {
  std::stringstream digits;
  for (int cluster = 0; cluster < kClusters; ++cluster) {
    for (int value = 0; value < kCodewordValues; ++value) {
      const uint32_t widths = kSymbolCharacters[cluster][value];
      // Collects the widths for the checksum below, which holds the table to its exact contents
      // and order. Finding each character again would not show an entry that is wrong but still
      // unique.
      digits << std::hex << widths;
      for (const auto& found :
           {DecodeCodewordWidths(EdgesOf(widths, 0)), DecodeCodewordPairs(EdgesOf(widths, 500))}) {
        ASSERT_TRUE(found);
        ASSERT_EQ(std::tuple(found->cluster, found->value, found->quality),
                  std::tuple(cluster, value, 65536));
      }
    }
  }
  const std::string all = digits.str();
  EXPECT_EQ(crc32(0, reinterpret_cast<const Bytef*>(all.data()), all.size()), 0x2178F131u);
}

TEST(PDF417Codewords, CompactionsAndFraming) {
  // In the first case 453 is 15 and 3, "PD"; 178 is 5 and 28, "F" and a latch to mixed; 121 is
  // "41"; 239 is "7" and a shift that only fills. The last two cases are malformed: two codewords
  // are no whole byte group, and a number of 0 has no digits.
  const std::pair<std::vector<uint16_t>, std::optional<std::string>> cases[] = {
      {{453, 178, 121, 239}, "PDF417"},
      {{810, 811, 2}, "aBac"},  // a shift to capitals lasts for one value
      {{865, 0, 870}, ";;A"},   // latches to punctuation and back
      {{810, 29, 913, 200, 32},
       "aa\xC8"
       "bc"},  // the shift before a byte only fills
      {{902, 1, 624, 434, 632, 282, 200}, "000213298174000"},
      {{924, 163, 238, 432, 766, 244}, "alcool"},
      {{901, 163, 238, 432, 766, 244, 105, 113, 117, 101, 115}, "alcooliques"},
      {{921, 1, 900}, "AB"},
      {{927, 26, 810, 29, 926, 1, 2, 32, 901, 65, 925, 3, 66}, "aabcAB"},
      {{1, 928, 111, 100, 17, 53, 923, 1, 111, 104, 922}, "AB"},
      {{1, 927}, "AB"},
      {{924, 1, 2}, {}},
      {{902, 0}, {}}};
  for (const auto& [codewords, data] : cases) {
    const auto message = DecodeCodewordStream(codewords);
    EXPECT_EQ(message ? std::optional(message->data) : std::nullopt, data) << codewords[0];
  }
}

TEST(PDF417Codewords, CorrectionKeepsItsReserveAndChecksTheLength) {
  std::vector<uint16_t> codewords{5, 453, 178, 121, 239, 452, 327, 657, 619};
  codewords[2] = 0;
  EXPECT_EQ(CorrectAndDecode(codewords, 4).value().correctedErrors, 1);
  // The error becomes an erasure and a check codeword is lost as well: two erasures and the
  // reserve of two use up all four.
  codewords[2] = codewords[7] = kUnread;
  EXPECT_EQ(CorrectAndDecode(codewords, 4).value().data, "PDF417");
  codewords[8] = kUnread;
  EXPECT_FALSE(CorrectAndDecode(codewords, 4));

  // An erasure counts even where the codeword was 0.
  EXPECT_EQ(CorrectAndDecode({3, kUnread, 1, 795, 187, 615, 609}, 4).value().erasures, 1);

  // Multiples of a valid word are valid, but their descriptors are 0 and 10.
  for (const int factor : {0, 2}) {
    // Restored on each turn, as the multiplication changes it. A length of 0 is too small, and 10
    // exceeds the five data codewords.
    codewords = {5, 453, 178, 121, 239, 452, 327, 657, 619};
    for (uint16_t& codeword : codewords) codeword = codeword * factor % kCodewordValues;
    EXPECT_FALSE(CorrectAndDecode(codewords, 4));
  }
}

TEST(PDF417Codewords, SurvivesRandomStreams) {
  std::mt19937 random(1);
  for (int round = 0; round < 5000; ++round) {
    std::vector<uint16_t> codewords(random() % 50);
    for (uint16_t& codeword : codewords)
      codeword = random() % 4 ? random() % 900 : 900 + random() % 29;
    if (const auto message = DecodeCodewordStream(codewords)) {
      // Numeric segments come nearest to this bound: 15 codewords make up to 45 digits, of which
      // the first is not data.
      EXPECT_LE(message->data.size(), 3 * codewords.size());
    }
    // The check counts are 4, 8, 16 and 32 in turn, also for streams shorter than that.
    EXPECT_FALSE(CorrectAndDecode(codewords, 4 << round % 4));
  }
}

}  // namespace
}  // namespace pdf417
