/*
 * Makes test pictures of barcodes: libzint encodes the content into a grid of modules, which is
 * painted at a chosen size and turn, then blurred and made noisy. DrawSymbol sizes a blank picture
 * and runs PaintSymbol and BlurAndAddNoise in that order; a test with several symbols paints them
 * all before one blur. ModuleSteps serves both sizing and painting, so the two agree. The corners
 * come from the geometry, not the pixels, and WorstCornerDistance holds found corners against
 * them.
 */
#include "testing/symbols.h"

#include <memory>
#include <numbers>
#include <random>

#include "geometry/points.h"

namespace {

// From one module to the next, in pixels.
struct ModuleSteps {
  // y grows downwards, hence the minus: at 90 degrees `unit` is (0, -1), up the screen. Mirroring
  // reverses `right` alone; reversing `down` as well would only be a half turn.
  explicit ModuleSteps(const SymbolScene& scene) {
    const double angle = scene.degrees * std::numbers::pi / 180;
    const PointDouble unit{std::cos(angle), -std::sin(angle)};
    right = (scene.mirrored ? -scene.moduleSize : scene.moduleSize) * unit;
    down = scene.moduleSize * scene.rowHeight * QuarterTurnClockwise(unit);
  }
  PointDouble right, down;
};

// Blurs the rows, and transposes.
std::vector<float> BlurredAcross(const std::vector<float>& levels, int width, double deviation) {
  // Three deviations hold nearly all of a Gaussian: 0.7 gives a reach of 3 and 7 weights. A
  // deviation of 0 gives one weight, set to 1 below because the formula would be 0 / 0.
  const int height = int(levels.size()) / width, reach = int(std::ceil(3 * deviation));
  std::vector<float> weights, result(levels.size());
  float total = 0;
  for (int i = -reach; i <= reach; ++i)
    total += weights.emplace_back(i == 0 ? 1 : std::exp(-i * i / (2 * deviation * deviation)));
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      float sum = 0;
      // Beyond the ends of a row its end pixel is repeated, so the borders do not darken.
      for (int i = -reach; i <= reach; ++i)
        sum += weights[i + reach] * levels[y * width + std::clamp(x + i, 0, width - 1)];
      // In a picture 3 wide and 2 high, x = 2, y = 0 moves from index 2 to 2 * 2 + 0 = 4. Dividing
      // by the total keeps the brightness.
      result[x * height + y] = sum / total;
    }
  }
  return result;
}

}  // namespace

SymbolModules EncodeSymbol(const SymbolContent& content) {
  const std::unique_ptr<zint_symbol, void (*)(zint_symbol*)> symbol(ZBarcode_Create(),
                                                                    ZBarcode_Delete);
  symbol->symbology = content.symbology;
  symbol->option_1 = content.option1;
  symbol->option_2 = content.option2;
  symbol->option_3 = content.option3;
  symbol->input_mode = content.inputMode;
  symbol->eci = content.eci;
  symbol->structapp = content.structuredAppend;
  const auto* const data = reinterpret_cast<const unsigned char*>(content.data.c_str());
  // The size is passed, so zero bytes in the data are kept. Warnings lie below ZINT_ERROR and
  // still give a symbol.
  if (ZBarcode_Encode(symbol.get(), data, int(content.data.size())) >= ZINT_ERROR) return {};

  SymbolModules modules{symbol->rows, symbol->width, {}};
  for (int row = 0; row < modules.rows; ++row) {
    // The lowest bit comes first: column 10 is bit 2 of byte 1.
    for (int column = 0; column < modules.columns; ++column)
      modules.ink.push_back(symbol->encoded_data[row][column / 8] >> column % 8 & 1);
  }
  return modules;
}

std::string MixedText(int length, uint32_t seed, bool withBytes) {
  // First character and count. The set of all bytes must stay last, since leaving out `withBytes`
  // drops the last entry from the draw.
  constexpr std::pair<int, int> kAlphabets[] = {
      {'0', 10}, {'A', 26}, {'a', 26}, {' ', 95}, {0, 256}};
  std::mt19937 random(seed);
  std::string text;
  while (std::ssize(text) < length) {
    const auto [first, count] = kAlphabets[random() % (withBytes ? 5 : 4)];
    for (int run = 1 + random() % 12; run > 0; --run) text += char(first + random() % count);
  }
  // The last run, of 1 to 12 characters, may overshoot.
  return text.substr(0, length);
}

DrawnCorners PaintSymbol(const TestImage& image, const SymbolModules& modules,
                         const SymbolScene& scene) {
  constexpr int kSamples = 4;  // along each side of a pixel
  const auto pixels = WritablePixelsOf<PixelU8>(image);
  const ModuleSteps steps(scene);
  const PointDouble top = modules.columns * steps.right, side = modules.rows * steps.down;
  const PointDouble centre =
      PointDouble{pixels.width - 1.0, pixels.height - 1.0} / 2 + scene.offset;
  const PointDouble origin = centre - (top + side) / 2;
  // Divided by the squared length, so that a dot product counts modules: with a step of (6, 0), a
  // point 15 to the right gives 15 * 6 / 36 = 2.5, in column 2.
  const PointDouble toColumn = steps.right / SquaredLength(steps.right);
  const PointDouble toRow = steps.down / SquaredLength(steps.down);
  const auto inkAt = [&](PointDouble point) {
    const double column = Dot(point - origin, toColumn), row = Dot(point - origin, toRow);
    // Tested before int(), which would round -0.5 to 0 and widen the symbol by a module.
    return column >= 0 && column < modules.columns && row >= 0 && row < modules.rows &&
           modules.at(int(row), int(column));
  };
  for (int y = 0; y < pixels.height; ++y) {
    for (int x = 0; x < pixels.width; ++x) {
      int covered = 0;
      // Pixel x covers x - 0.5 to x + 0.5, with samples at -0.375, -0.125, 0.125 and 0.375 from
      // its centre.
      for (int i = 0; i < kSamples * kSamples; ++i) {
        covered += inkAt(
            {x - 0.5 + (i % kSamples + 0.5) / kSamples, y - 0.5 + (i / kSamples + 0.5) / kSamples});
      }
      // Moves the pixel towards the ink by the share covered: from 215 to 40 with 8 of 16 samples
      // adds -88 and gives 127. Uncovered pixels keep what was there.
      pixels(x, y) +=
          RoundHalfAway(double(scene.ink - pixels(x, y)) * covered / kSamples / kSamples);
    }
  }
  return {ToFloat(origin), ToFloat(origin + top), ToFloat(origin + top + side),
          ToFloat(origin + side)};
}

void BlurAndAddNoise(const TestImage& image, const SymbolScene& scene) {
  const std::vector<uint8_t> sharp = AllPixels<PixelU8>(image);
  // Each pass blurs along rows and transposes, so the second takes the height as its width and
  // restores the layout.
  const std::vector<float> levels =
      BlurredAcross(BlurredAcross({sharp.begin(), sharp.end()}, image->width, scene.blur),
                    image->height, scene.blur);
  std::mt19937 random(scene.seed);
  std::normal_distribution<double> normal;
  const auto pixels = WritablePixelsOf<PixelU8>(image);
  for (int y = 0; y < pixels.height; ++y) {
    for (int x = 0; x < pixels.width; ++x) {
      pixels(x, y) =
          Saturate<uint8_t>(levels[y * pixels.width + x] + scene.noise * normal(random) + 0.5);
    }
  }
}

SymbolPicture DrawSymbol(const SymbolModules& modules, const SymbolScene& scene) {
  const ModuleSteps steps(scene);
  const PointDouble top = modules.columns * steps.right, side = modules.rows * steps.down;
  const auto extent = [&](int given, double a, double b) {
    // The box around the turned symbol plus margins: 21 modules of 6 pixels need 126 + 80 = 206
    // upright and 258 at 45 degrees.
    return given > 0 ? given : RoundHalfAway(std::abs(a) + std::abs(b) + 2 * scene.margin);
  };
  TestImage image = GeneratedImage<PixelU8>(extent(scene.width, top.x, side.x),
                                            extent(scene.height, top.y, side.y),
                                            [&](int, int) { return scene.paper; });
  const DrawnCorners corners = PaintSymbol(image, modules, scene);
  BlurAndAddNoise(image, scene);
  return {std::move(image), corners};
}

double WorstCornerDistance(const DrawnCorners& truth, const PointFloat* found) {
  double worst = 0;
  // Each true corner looks for its own nearest, so the order of the four points in `found` does
  // not matter.
  for (const PointFloat corner : truth) {
    double nearest = kTop<double>;
    for (int i = 0; i < 4; ++i)
      nearest = std::min(nearest, PointLength(ToDouble(found[i]) - ToDouble(corner)));
    worst = std::max(worst, nearest);
  }
  return worst;
}
