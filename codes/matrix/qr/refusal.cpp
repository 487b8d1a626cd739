#include "codes/matrix/qr/refusal.h"

#include "geometry/sampling/quadrilateral.h"

namespace qr {
namespace {

// Its coordinates run from 0 to 1 along the sides.
PointFloat PointWithin(const SymbolCorners& corners, float right, float down) {
  const auto [a, b, d, c] = corners;
  const PointFloat above = a + right * (b - a), below = c + right * (d - c);
  return above + down * (below - above);
}

SymbolCorners PartWithin(const SymbolCorners& corners, float left, float top, float size) {
  return {PointWithin(corners, left, top), PointWithin(corners, left + size, top),
          PointWithin(corners, left + size, top + size), PointWithin(corners, left, top + size)};
}

// Of a finder or an alignment pattern, `size` modules wide: a square in a frame, with a ring of the
// other colour between them. 0 if more than `mostWrong` modules have the wrong colour.
float PatternContrast(const GRImage_struct* image, const SymbolCorners& corners, int size,
                      int mostWrong, int32_t polarity) {
  const float module = 1 / float(size);
  const SymbolCorners centres = PartWithin(corners, module / 2, module / 2, 1 - module);
  std::vector<float> levels;  // of the modules' centres
  ThrowIfError(ResampleQuadrilateralLevels(image, levels, centres.data(), kBilinear, size, size));
  const auto isInRing = [=](int i) {
    const int middle = size / 2;
    return std::max(std::abs(i / size - middle), std::abs(i % size - middle)) == middle - 1;
  };
  const int count = size * size, ringCount = 8 * (size / 2 - 1);
  float ring = 0, others = 0;
  for (int i = 0; i < count; ++i) (isInRing(i) ? ring : others) += levels[i];
  ring /= float(ringCount), others /= float(count - ringCount);
  if ((ring > others) != (polarity == OVRA_CODE_DARK_ON_LIGHT)) return 0;
  const float middle = (ring + others) / 2;
  int wrong = 0;
  for (int i = 0; i < count; ++i) wrong += (levels[i] > middle) != (isInRing(i) == (ring > others));
  return wrong <= mostWrong ? std::abs(ring - others) : 0;
}

// Whether two thirds of the modules of either timing pattern alternate.
bool HasTimingPattern(const LevelGrid& cells, int32_t polarity) {
  constexpr int kLine = 6, kFirst = 8;
  const int end = cells.rows - kFirst;
  int inRow = 0, inColumn = 0;
  for (int i = kFirst; i < end; ++i) {
    const bool isLight = (i % 2 == 1) == (polarity == OVRA_CODE_DARK_ON_LIGHT);
    const auto fits = [&](int before, int level, int after) {
      return isLight ? 2 * level > before + after : 2 * level < before + after;
    };
    inRow += fits(cells.at(kLine, i - 1), cells.at(kLine, i), cells.at(kLine, i + 1));
    inColumn += fits(cells.at(i - 1, kLine), cells.at(i, kLine), cells.at(i + 1, kLine));
  }
  return 3 * std::max(inRow, inColumn) >= 2 * (end - kFirst);
}

// Whether a quarter of the steps from module to module lead to another colour. About half of them
// do, whatever the data, because a mask breaks up plain areas.
bool HasTexture(const LevelGrid& cells, float contrast) {
  const int least = int(contrast / 4);
  int changes = 0;
  for (int row = 1; row < cells.rows; ++row) {
    for (int column = 1; column < cells.columns; ++column) {
      const int level = cells.at(row, column);
      changes += std::abs(level - cells.at(row - 1, column)) > least;
      changes += std::abs(level - cells.at(row, column - 1)) > least;
    }
  }
  return 2 * changes >= (cells.rows - 1) * (cells.columns - 1);
}

}  // namespace

float FinderContrast(const GRImage_struct* image, const SymbolCorners& corners, int32_t polarity) {
  constexpr int kMostWrong = 24;  // of 49; bent and styled symbols still decode with as many
  return PatternContrast(image, corners, int(kFinderModules), kMostWrong, polarity);
}

float FinderContrast(const GRImage_struct* image, const Hypothesis& place) {
  const float size = kFinderModules / float(place.size), last = 1 - size;
  const auto contrastAt = [&](float left, float top) {
    return FinderContrast(image, PartWithin(place.corners, left, top, size), place.polarity);
  };
  std::array contrasts{contrastAt(0, 0), contrastAt(last, 0), contrastAt(0, last)};
  std::ranges::sort(contrasts);
  return contrasts[1];
}

bool CouldBeSymbol(const GRImage_struct* image, const Hypothesis& place, const LevelGrid& cells,
                   float finderContrast) {
  constexpr int kLeastSizeForTiming = 33;  // one stain can hide both patterns of smaller symbols
  if (place.size < kLeastSizeForTiming) return HasTexture(cells, finderContrast);
  if (HasTimingPattern(cells, place.polarity)) return true;
  // Stains may still lie on both, but hardly on the last alignment pattern too.
  constexpr int kAlignmentSize = 5, kMostWrong = 6, kFromEnd = 9;
  const float module = 1 / float(place.size), first = 1 - kFromEnd * module;
  const SymbolCorners last = PartWithin(place.corners, first, first, kAlignmentSize * module);
  return HasTexture(cells, finderContrast) &&
         PatternContrast(image, last, kAlignmentSize, kMostWrong, place.polarity) > 0;
}

bool LooksEmpty(const GRImage_struct* image, const Hypothesis& place) {
  const float contrast = FinderContrast(image, place);
  if (contrast == 0) return true;
  SymbolSamplingImages images(image);
  ResampleSymbolRegion(place.corners, image, images, place.size, place.size);
  return !HasTexture(images.levels, contrast);
}

}  // namespace qr
