// Labels of every linear symbology, for tests and comparisons.
#pragma once

#include <random>

#include "ovra/barcodes.h"
#include "testing/owned.h"
#include "testing/symbols.h"

// FindLabels falls back on these. The random Pharmacodes of RandomLabel are drawn so that none has
// fewer bars than `minimumBarCount`.
inline constexpr BarcodeReadOptions kUsualBarcodeOptions{
    .cellSizeLimit = 9, .edgeThreshold = 30, .minimumBarCount = 8, .useRoiAsRegion = 0};

// One symbology at one ratio of wide to narrow. A symbology with two widths has an entry for each
// ratio, so `type` alone doesn't identify an entry.
struct LabelKind {
  const char* name;
  uint32_t type;
  int zintType;
  int wide = 0;  // modules, where the symbology has two widths
};
inline constexpr LabelKind kLabelKinds[] = {
    {"Codabar 2:1", OVRA_BARCODE_CODABAR, BARCODE_CODABAR, 2},
    {"Codabar 3:1", OVRA_BARCODE_CODABAR, BARCODE_CODABAR, 3},
    {"Code 39 2:1", OVRA_BARCODE_CODE39, BARCODE_CODE39, 2},
    {"Code 39 3:1", OVRA_BARCODE_CODE39, BARCODE_CODE39, 3},
    {"Code 93", OVRA_BARCODE_CODE93, BARCODE_CODE93},
    {"Code 128", OVRA_BARCODE_CODE128, BARCODE_CODE128},
    {"EAN-8", OVRA_BARCODE_EAN8, BARCODE_EANX},
    {"EAN-13", OVRA_BARCODE_EAN13, BARCODE_EANX},
    {"2 of 5 2:1", OVRA_BARCODE_INTERLEAVED_2_OF_5, BARCODE_C25INTER, 2},
    {"2 of 5 3:1", OVRA_BARCODE_INTERLEAVED_2_OF_5, BARCODE_C25INTER, 3},
    {"MSI 2:1", OVRA_BARCODE_MSI, BARCODE_MSI_PLESSEY, 2},
    {"MSI 3:1", OVRA_BARCODE_MSI, BARCODE_MSI_PLESSEY, 3},
    {"UPC-A", OVRA_BARCODE_UPCA, BARCODE_UPCA},
    {"Pharmacode", OVRA_BARCODE_PHARMACODE, BARCODE_PHARMA},
    {"DataBar Limited", OVRA_BARCODE_DATABAR_LIMITED, BARCODE_DBAR_LTD}};

// The first entry of that type, so 2:1 where there are two ratios. The type must be in the table:
// for another value, or several flags in one, the search ends past the array and there is nothing
// to refer to.
inline const LabelKind& KindOf(uint32_t type) {
  return *std::ranges::find(kLabelKinds, type, &LabelKind::type);
}

// Bar, space, ..., bar, in modules.
inline std::vector<double> ElementsOf(const SymbolModules& modules) {
  // An odd count means that the last element is a bar, so ink that differs from the count's parity
  // opens a new element. Light modules before the first bar match the count of 0 and are skipped.
  // Ink 0 0 1 1 0 1 gives 2, 1, 1.
  std::vector<double> widths;
  for (const uint8_t ink : modules.ink) {
    if (ink != widths.size() % 2) widths.push_back(0);
    if (!widths.empty()) ++widths.back();
  }
  // An even count ends on a space, which is the margin after the last bar.
  if (widths.size() % 2 == 0 && !widths.empty()) widths.pop_back();
  return widths;
}

// The inverse of ElementsOf for whole widths that end on a bar. Fractions are cut off: a width of
// 2.5 gives 2 modules.
inline SymbolModules ModulesOf(const std::vector<double>& widths) {
  std::vector<uint8_t> ink;
  for (size_t i = 0; i < widths.size(); ++i) ink.insert(ink.end(), size_t(widths[i]), i % 2 == 0);
  return {1, int(ink.size()), ink};
}

struct Label {
  std::string text;  // as WholeText gives it
  std::vector<double> widths;
};

// `withCheck` adds the check character where it is optional.
inline Label LabelOf(const LabelKind& kind, const std::string& text, bool withCheck = false) {
  // MSI gets the check character whatever `withCheck` says.
  const int checks = kind.type == OVRA_BARCODE_MSI || withCheck;
  Label label{text, ElementsOf(EncodeSymbol({kind.zintType, text, -1, checks}))};
  // Replaces the encoder's own wide width: at 3:1 the widths 1, 2, 1 become 1, 3, 1. Kinds with
  // `wide` 0 keep theirs, since they have more than two widths to tell apart.
  for (double& width : label.widths) width = kind.wide && width > 1 ? kind.wide : width;
  return label;
}

inline Label RandomLabel(const LabelKind& kind, uint32_t seed, bool withCheck = false) {
  std::mt19937 random(seed);
  // Calls share one generator, so each continues the sequence where the last one stopped.
  const auto some = [&](int count, std::string_view alphabet = "0123456789") {
    std::string text;
    while (count-- > 0) text += alphabet[random() % alphabet.size()];
    return text;
  };
  const auto text = [&]() -> std::string {
    switch (kind.type) {
      case OVRA_BARCODE_CODABAR:
        // The start and stop characters belong to the text here; a result holds them apart, and
        // WholeText puts them back.
        return some(1, "ABCD") + some(7, "0123456789-$:/.+") + some(1, "ABCD");
      case OVRA_BARCODE_CODE39:
        return some(6, "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ-. $/+%");
      case OVRA_BARCODE_CODE93:
      case OVRA_BARCODE_CODE128:
        return MixedText(7, seed, /*withBytes=*/false);
      case OVRA_BARCODE_EAN8:
        // Both EAN kinds use the same zint type, which goes by the number of digits: 7 make an
        // EAN-8 and 12 an EAN-13. The encoder appends the check digit.
        return some(7);
      case OVRA_BARCODE_EAN13:
        return some(12);
      case OVRA_BARCODE_INTERLEAVED_2_OF_5:
        // Digits are coded in pairs, so their number must be even: 10, or 9 and the check digit.
        return some(10 - withCheck);
      case OVRA_BARCODE_MSI:
        return some(6);
      case OVRA_BARCODE_UPCA:
        return some(11);
      case OVRA_BARCODE_PHARMACODE:
        // From 255, the smallest value with eight bars, to 131070, the largest that the symbology
        // has.
        return std::to_string(255 + random() % 130816);
      default:
        // DataBar Limited, the one kind without a case above. Its 13 digits must start with 0 or
        // 1, hence the limit of 2000000 for the upper seven.
        return std::to_string(random() % 2000000 * 1000000 + random() % 1000000);
    }
  };
  return LabelOf(kind, text(), withCheck);
}

// What the encoder was given.
inline std::string WholeText(uint32_t type, const std::string& text, char first, char second) {
  if (type == OVRA_BARCODE_CODABAR) return first + text + second;
  if (type == OVRA_BARCODE_UPCA) return second + text;
  // The parentheses matter: `first + second` alone would add two characters as integers.
  if (type == OVRA_BARCODE_EAN8 || type == OVRA_BARCODE_EAN13) return first + (second + text);
  return text;
}
// The text is taken by its length, so a zero byte in it doesn't end it.
inline std::string WholeText(const auto& result) {
  return WholeText(result.type, {result.text, result.length}, result.firstCharacter,
                   result.secondCharacter);
}

inline bool IsTrusted(const BarcodeResult2& result) { return result.confidence == 1000; }

inline CallerResult<BarcodeResultList> FindLabels(
    const GRImage_struct* image, const std::vector<uint32_t>& types, int maxCount = 1,
    const ROI_struct* roi = nullptr, const BarcodeReadOptions& options = kUsualBarcodeOptions) {
  return Owned(
      ovraReadBarcode2(image, &options, types.data(), uint32_t(types.size()), maxCount, roi, 0));
}

inline const std::vector<uint32_t> kAllButPharmacode{1, 2, 4, 8, 16, 32, 64, 128, 256, 1024};
