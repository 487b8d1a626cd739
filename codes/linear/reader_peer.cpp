/*
 * Measures how well and how fast labels are found. The first comparison draws turned labels of
 * each kind and counts right, wrong and untrusted readings and the error of the centre; the second
 * times the search in one large image against zbar and ZXing-C++, and then one symbology against
 * ten.
 */
#include <zbar.h>
// After it, since this one defines a macro with the name of one of its classes.
#include <ZXing/ReadBarcode.h>

#include "geometry/points.h"
#include "testing/barcode_labels.h"
#include "testing/peer.h"

COMPARISON(LinearLabels) {
  // The fixed seed makes runs comparable. All kinds draw from the one generator, so a kind
  // inserted among them changes the labels of those after it.
  std::mt19937 random(20);
  std::uniform_real_distribution<double> unit;
  std::vector<double> misses;
  int wrong = 0, guesses = 0, total = 0;
  for (const LabelKind& kind : kLabelKinds) {
    constexpr int kScenes = 144;
    int read = 0;
    for (int i = 0; i < kScenes; ++i, ++total) {
      const Label label = RandomLabel(kind, random());
      // A Pharmacode reads differently upside down, so it turns from -60 to 60 degrees only. The
      // others make six full turns in 144 steps of 15 degrees.
      const double degrees = kind.type == OVRA_BARCODE_PHARMACODE ? i % 9 * 15 - 60 : i * 15;
      const auto [image, corners] = DrawSymbol(
          ModulesOf(label.widths), {.moduleSize = 2.5 + unit(random),
                                    .degrees = degrees,
                                    .rowHeight = 35,
                                    .width = 800,
                                    .height = 700,
                                    .offset = {40 * unit(random) - 20, 40 * unit(random) - 20},
                                    .seed = uint32_t(i)});
      const auto list = FindLabels(image, {kind.type});
      // A label that was not found lowers the share of those read, but is neither wrong nor a
      // guess.
      if (list->count == 0) continue;
      const BarcodeResult2& result = list->results[0];
      // An untrusted reading is a guess even if its text is right, so wrong ones are those that
      // claimed to be sure.
      if (!IsTrusted(result)) {
        ++guesses;
      } else if (WholeText(result) != label.text) {
        ++wrong;
      } else {
        ++read;
        // Corners 0 and 2 lie opposite each other, so half their sum is the centre. If the two
        // sums are 3 pixels apart, the centres are 1.5 apart.
        misses.push_back(PointLength(ToDouble(result.bounds[0]) + ToDouble(result.bounds[2]) -
                                     ToDouble(corners[0]) - ToDouble(corners[2])) /
                         2);
      }
    }
    PrintFigure(std::string(kind.name) + ": read", 100.0 * read / kScenes, "%");
  }
  std::ranges::sort(misses);
  // Each right reading has left one miss, so their number is that of the labels read.
  PrintFigure("all labels: read", 100.0 * misses.size() / total, "%");
  PrintFigure("all labels: wrong", wrong, "reads");
  PrintFigure("all labels: guesses", guesses, "reads");
  PrintFigure("all labels: centre, median", misses.at(misses.size() / 2), "pixels");
}

COMPARISON(LinearSearch) {
  const TestImage image = DrawSymbol(ModulesOf(RandomLabel(KindOf(OVRA_BARCODE_CODE128), 1).widths),
                                     {.moduleSize = 4,
                                      .degrees = 5,
                                      .rowHeight = 50,
                                      .width = 2592,
                                      .height = 1944,
                                      .offset = {500, 300}})
                              .image;
  // Throws unless the label is found, so that a search that fails early cannot pass for a fast
  // one.
  const auto one = [&] {
    ThrowUnless(FindLabels(image, {OVRA_BARCODE_CODE128})->count == 1, kGeneralFailure);
  };
  const std::vector<uint8_t> pixels = AllPixels<PixelU8>(image);
  zbar::ImageScanner scanner;
  // Everything is switched off first and then one symbology on, so that zbar seeks no more than
  // the others do. The other order would leave nothing enabled.
  scanner.set_config(zbar::ZBAR_NONE, zbar::ZBAR_CFG_ENABLE, 0);
  scanner.set_config(zbar::ZBAR_CODE128, zbar::ZBAR_CFG_ENABLE, 1);
  CompareTimes("a label in 5 megapixels", one, "zbar", [&] {
    zbar::Image theirs(image->width, image->height, "Y800", pixels.data(), pixels.size());
    scanner.scan(theirs);
  });
  CompareTimes("a label in 5 megapixels", one, "ZXing-C++", [&] {
    ZXing::ReadBarcode({pixels.data(), image->width, image->height, ZXing::ImageFormat::Lum},
                       ZXing::DecodeHints().setFormats(ZXing::BarcodeFormat::Code128));
  });
  // Shows what nine further symbologies cost in the same image.
  CompareTimes(
      "ten symbologies", [&] { FindLabels(image, kAllButPharmacode); }, "one", one);
}
