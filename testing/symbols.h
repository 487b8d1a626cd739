// Pictures of barcodes and matrix codes, with known truth.
//
//   const SymbolModules modules = EncodeSymbol({BARCODE_QRCODE, "text"});
//   const SymbolPicture picture = DrawSymbol(modules, {.moduleSize = 4, .degrees = 30});
#pragma once

#include <zint.h>

#include <array>
#include <string>
#include <vector>

#include "testing/images.h"

// The options are libzint's: 1 is mostly the level of correction, 2 the size, counted from 1.
struct SymbolContent {
  int symbology;  // BARCODE_...
  std::string data;
  int option1 = -1, option2 = 0, option3 = 0;
  int inputMode = DATA_MODE;
  int eci = 0;
  zint_structapp structuredAppend{};
};

struct SymbolModules {
  int rows = 0, columns = 0;  // a linear code has one row
  std::vector<uint8_t> ink;   // row after row: 1 or 0

  uint8_t& at(int row, int column) { return ink[row * columns + column]; }
  uint8_t at(int row, int column) const { return ink[row * columns + column]; }
};

// No rows when the data do not fit or do not suit the symbology.
SymbolModules EncodeSymbol(const SymbolContent& content);

// Runs of digits, letters, printable characters and, if `withBytes`, any bytes.
std::string MixedText(int length, uint32_t seed, bool withBytes = true);

struct SymbolScene {
  double moduleSize = 6;  // pixels
  double degrees = 0;     // counter-clockwise on the screen
  double blur = 0.7;      // the deviation of a Gaussian, pixels
  double noise = 3;       // a deviation in grey levels
  double rowHeight = 1;   // in module sizes: about 3 for PDF417, 30 or more for a linear code
  int ink = 40, paper = 215;
  bool mirrored = false;
  int width = 0, height = 0;  // 0: what the turned symbol needs, and `margin` on both sides
  double margin = 40;
  PointDouble offset{};  // of the symbol's centre from the picture's
  uint32_t seed = 1;
};

// The outer corners at the top left, top right, bottom right and bottom left of the modules.
// Pixel centres have whole coordinates.
using DrawnCorners = std::array<PointFloat, 4>;

struct SymbolPicture {
  TestImage image;  // U8
  DrawnCorners corners;
};
SymbolPicture DrawSymbol(const SymbolModules& modules, const SymbolScene& scene = {});

// The two steps of DrawSymbol, for several symbols on one U8 picture.
DrawnCorners PaintSymbol(const TestImage& image, const SymbolModules& modules,
                         const SymbolScene& scene);
void BlurAndAddNoise(const TestImage& image, const SymbolScene& scene);

// How far the true corner that was missed most lies from the nearest of the four found.
double WorstCornerDistance(const DrawnCorners& truth, const PointFloat* found);
