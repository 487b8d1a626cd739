/*
 * Measures this library's QR and PDF417 readers on drawn symbols and times them against ZXing-C++.
 * Compare draws 240 random scenes, reads them with ReadQR or ReadPDF417 and prints the share read,
 * the wrong texts and the median corner error. It then lets both libraries read the scenes that
 * are dark on light. The two comparisons at the end choose the symbols.
 */
#include <ZXing/ReadBarcode.h>

#include <optional>
#include <random>

#include "ovra/pdf417.h"
#include "ovra/qr.h"
#include "testing/owned.h"
#include "testing/peer.h"
#include "testing/symbols.h"

namespace {

struct Found {
  std::string text;
  double cornerMiss;
};

// Has the same signature as ReadPDF417, so that Compare can pick either one as a function pointer.
std::optional<Found> ReadQR(const SymbolPicture& picture) {
  const auto report = Owned(ovraReadQRCode(picture.image, nullptr, 0, nullptr, nullptr, nullptr));
  if (!report->found) return {};
  return Found{{report->text, report->textLength},
               WorstCornerDistance(picture.corners, report->corners)};
}

std::optional<Found> ReadPDF417(const SymbolPicture& picture) {
  uint32_t count;
  const auto report =
      Owned(ovraReadPDF417Barcode(picture.image, nullptr, OVRA_CODE2D_SEARCH_FIRST, &count));
  // The report may be looked at only after this, since with a count of 0 there is no first
  // barcode.
  if (count == 0) return {};
  return Found{{report->data, report->dataLength},
               WorstCornerDistance(picture.corners, report->corners)};
}

// contentOf(i) is the symbol of scene i. Only pictures that are dark on light are timed.
void Compare(const std::string& name, SymbolScene scene, ZXing::BarcodeFormat format,
             FunctionRef<SymbolContent(int)> contentOf) {
  constexpr int kScenes = 240;
  const bool isQR = format != ZXing::BarcodeFormat::PDF417;
  const auto read = isQR ? ReadQR : ReadPDF417;
  // A fixed seed, so that every run draws the same scenes.
  std::mt19937 random(21);
  std::uniform_real_distribution<double> unit;
  std::vector<SymbolPicture> timed;
  std::vector<double> misses;
  int wrong = 0;
  for (int i = 0; i < kScenes; ++i) {
    scene.degrees = 360 * unit(random);
    scene.offset = {20 * unit(random) - 10, 20 * unit(random) - 10};
    scene.mirrored = isQR && random() % 2;
    scene.seed = i;
    // The swap carries over to the next scene, so a draw toggles the polarity and doesn't set it.
    // Either one is still equally likely, and the test below goes by the colours themselves.
    if (isQR && random() % 2) std::swap(scene.ink, scene.paper);
    const SymbolContent content = contentOf(i);
    SymbolPicture picture = DrawSymbol(EncodeSymbol(content), scene);
    if (const auto found = read(picture)) {
      wrong += found->text != content.data;
      // Wrong texts are included here, and so they count as read in the first figure below.
      misses.push_back(found->cornerMiss);
    }
    if (scene.ink < scene.paper) timed.push_back(std::move(picture));
  }
  std::ranges::sort(misses);
  PrintFigure(name + ": read", 100.0 * misses.size() / kScenes, "%");
  PrintFigure(name + ": wrong", wrong, "reads");
  // at() throws if not one scene was read.
  PrintFigure(name + ": worst corner, median", misses.at(misses.size() / 2), "pixels");

  const auto theirs = [&] {
    for (const auto& [image, corners] : timed) {
      ZXing::ReadBarcode({static_cast<const uint8_t*>(image->pixels), image->width, image->height,
                          ZXing::ImageFormat::Lum, image->pixelsPerLine},
                         ZXing::DecodeHints().setFormats(format));
    }
  };
  CompareTimes(
      name, [&] { std::ranges::for_each(timed, read); }, "ZXing-C++", theirs);
}

}  // namespace

COMPARISON(QRCodes) {
  Compare("QR 1 to 40", {.moduleSize = 4}, ZXing::BarcodeFormat::QRCode, [](int i) {
    // 240 scenes go through the 40 versions six times. The level changes after each round, so
    // levels 1 and 2 come up twice. The amount of text asked for rises from 5 for version 1 to
    // 1000 for version 40.
    const int version = i % 40 + 1;
    return SymbolContent{BARCODE_QRCODE, MixedText(version * (version + 10) / 2, i), i / 40 % 4 + 1,
                         version};
  });
  Compare("Micro QR", {.moduleSize = 7}, ZXing::BarcodeFormat::MicroQRCode, [](int i) {
    const int version = i % 4 + 1;
    // Version 1 takes digits only, five at most. The largest number here has four, 37 * 237 =
    // 8769.
    const std::string text = version < 3 ? std::to_string(37 * i) : MixedText(2 * version, i);
    return SymbolContent{BARCODE_MICROQR, text, 1, version};
  });
}

COMPARISON(PDF417) {
  Compare("PDF417 levels 1 to 6", {.moduleSize = 3, .rowHeight = 3}, ZXing::BarcodeFormat::PDF417,
          [](int i) {
            return SymbolContent{BARCODE_PDF417, MixedText(20 + i % 100, i), i % 6 + 1};
          });
}
