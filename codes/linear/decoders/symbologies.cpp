/*
 * Binds each barcode type to its conversion, its decoder and their settings in one constant table,
 * so that callers treat the types alike. A caller finds the row, has NormalizeBarSpaceWidths turn
 * measured widths into whole units and passes these to DecodeUnits, which reads the text and adds
 * the confidence. UnitWidths carries the state from one step to the next, so both steps need the
 * same row.
 */
#include "codes/linear/decoders/symbologies.h"

#include <numeric>

namespace barcode {
namespace {

// The second of a pair is the closing guard read from the outer edge inwards: the stop of Code 93,
// 1111411, begins 114111 when read backwards.
constexpr GuardPattern kCodabarGuards[] = {
    {"112", "121"}, {"1112", "221"}, {"121", "211"}, {"1112", "122"}};
constexpr GuardPattern kCode39Guards[] = {{"121121211", "112121121"}};
constexpr GuardPattern kCode93Guards[] = {{"111141", "114111"}};
constexpr GuardPattern kCode128Guards[] = {{"211", "211"}};
constexpr GuardPattern kEanGuards[] = {{"111", "111"}};
constexpr GuardPattern kInterleavedGuards[] = {{"1111", "112"}};
constexpr GuardPattern kMsiGuards[] = {{"21", "12"}};

constexpr CharacterLayout kEanLayout{kEanSideGuard, 4, 0, kEanSideGuard, kEanCentreGuard};

// clang-format off
constexpr Symbology kSymbologies[] = {
    // type, bars, wrongBarCount,
    //     convert, decode, mismatchShare, guards, tryReversed, layout, quietZones, leastMargin
    {OVRA_BARCODE_CODABAR, {4, 4}, kBarcodeBadCodabar,
     ConvertToNarrowWide, DecodeCodabar, 10, kCodabarGuards, true, {8, 7, 1, 7}},
    {OVRA_BARCODE_CODE39, {5, 5}, kBarcodeBadCode39,
     ConvertToNarrowWide, DecodeCode39, 18, kCode39Guards, true, {10, 9, 1, 9}},
    {OVRA_BARCODE_CODE93, {1, 3}, kBarcodeBadCode93,
     ConvertCode93, DecodeCode93, 9, kCode93Guards, true, {6, 6, 0, 7}},
    {OVRA_BARCODE_CODE128, {1, 3}, kBarcodeBadCode128,
     ConvertCode128, DecodeCode128, 11, kCode128Guards, false, {6, 6, 0, 7}},
    {OVRA_BARCODE_EAN8, {22, 1, 22}, kBarcodeBadEan8,
     ConvertEanUpc, DecodeEan8OrUpcA, 7, kEanGuards, false, kEanLayout, {8, 6.2}},
    {OVRA_BARCODE_EAN13, {30, 1, 30}, kBarcodeBadEan13,
     ConvertEanUpc, DecodeEan13, 7, kEanGuards, false, kEanLayout, {10, 6.2}},
    {OVRA_BARCODE_INTERLEAVED_2_OF_5, {4, 5}, kBarcodeBadInterleaved2Of5,
     ConvertToNarrowWide, DecodeInterleaved2of5, 7, kInterleavedGuards, true, {4, 10, 0, 3}, {}, 4},
    {OVRA_BARCODE_MSI, {3, 4}, kBarcodeBadMsi,
     ConvertToNarrowWide, DecodeMsi, 12, kMsiGuards, true, {2, 8, 0, 3}, {}, 4},
    {OVRA_BARCODE_UPCA, {30, 1, 30}, kBarcodeBadUpcA,
     ConvertEanUpc, DecodeEan8OrUpcA, 7, kEanGuards, false, kEanLayout, {8, 6.2}},
    {OVRA_BARCODE_PHARMACODE, {2, 1, 16}, kBarcodeBadPharmacode,
     ConvertPharmacode, DecodePharmacode, 1, {}, false, {}, {}, 3},
    {OVRA_BARCODE_DATABAR_LIMITED, {22, 1}, kBarcodeBadDataBarLimited,
     ConvertDataBarLimited, DecodeDataBarLimited, 1, {}, true, {}, {0, 0}},
};
// clang-format on

double ComputeConfidence(std::span<const int> units, int mismatches, double share) {
  if (mismatches == 0) return kFullConfidence;
  const double total = std::accumulate(units.begin(), units.end(), 0.0);
  // Any mismatch costs one part in `share` besides its part of the units: 2 in 100 units with a
  // share of 9 leave 0.98 * 8 / 9 * 1000 = 871. A share of 1 leaves nothing.
  return std::max(0.0, (total - mismatches) / total * ((share - 1) / share) * kFullConfidence);
}

}  // namespace

const Symbology* FindSymbology(uint32_t type) {
  for (const Symbology& symbology : kSymbologies) {
    if (symbology.type == type) return &symbology;
  }
  return nullptr;
}

Status NormalizeBarSpaceWidths(const Symbology& symbology, Widths widths, UnitWidths& units) {
  if (!symbology.bars.Allows(BarCount(widths))) return symbology.wrongBarCount;
  // Conversions may append to the elements, so units used for an earlier scan must be emptied
  // first.
  units.elements.clear();
  units.reversed = false;
  units.skipped = 0;
  return symbology.convert(widths, units);
}

Status DecodeUnits(const Symbology& symbology, UnitWidths& units, bool validate, Reading& reading) {
  // Decoders append to the text and count up mismatches, so each call starts from a new one.
  Decoding decoding;
  const Status status = symbology.decode(units, validate, decoding);
  if (status == kSuccess)
    decoding.confidence =
        ComputeConfidence(units.elements, decoding.mismatches, symbology.mismatchShare);
  // Done on failure as well: the caller's old reading is replaced, and the confidence is then 0.
  reading = std::move(decoding);
  return status;
}

}  // namespace barcode
