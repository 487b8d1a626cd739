// The stages by which a located symbol becomes a matrix of modules.
#pragma once

#include <vector>

#include "codes/matrix/sampling/symbol_region.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/images/scratch_image.h"

// Row after row, without gaps. It keeps its memory when it shrinks.
template <class T>
struct SymbolGrid {
  int rows = 0, columns = 0;
  std::vector<T> values;

  void Resize(int newRows, int newColumns) {
    rows = newRows, columns = newColumns;
    values.resize(size_t(rows) * columns);
  }
  T& at(int row, int column) { return values[size_t(row) * columns + column]; }
  const T& at(int row, int column) const { return values[size_t(row) * columns + column]; }
  Plane<T> plane() { return {values.data(), columns, columns, rows}; }
  Plane<const T> plane() const { return {values.data(), columns, columns, rows}; }
  bool operator==(const SymbolGrid&) const = default;
};

// Grey levels, counted from the lowest of their pixel type.
struct LevelGrid : SymbolGrid<uint16_t> {
  int32_t lowest = 0;  // -32768 for I16, unless limited to a bit depth
  int32_t span = 255;  // or 65535, or what the bit depth allows

  int32_t level(int row, int column) const { return at(row, column) + lowest; }
  // RGB counts as the mean of its colours and HSL as its lightness. Throws kTypeNotSupported for
  // U16, float and complex.
  void Load(const GRImage_struct* image);
};

// Each module is a combination of these. "On" is the colour of the finder pattern.
using ModuleGrid = SymbolGrid<uint8_t>;
inline constexpr uint8_t kModuleOn = 1, kModuleDoubtful = 2;

// One reader's working memory, for any number of symbols of one image.
struct SymbolSamplingImages {
  explicit SymbolSamplingImages(const GRImage_struct* source)
      : work(source->type, 0, 0, /*border=*/1) {}
  // For another thread: nothing is copied.
  SymbolSamplingImages(const SymbolSamplingImages& other) : SymbolSamplingImages(other.work) {}

  AutoGRImage work;  // the symbol, upright
  LevelGrid levels;  // of `work`
  LevelGrid cells;   // a level for each module
  ModuleGrid modules;
};

// Each corner moved inwards by half of 1 / (width - 1) and 1 / (height - 1) of its sides: nearly
// the centres of the corner pixels when `height` x `width` pixels fill the outline.
SymbolCorners CornerPixelCentres(const SymbolCorners& outline, int height, int width);

// Fills `work` and `levels` bilinearly. With a `frameWidth`, pixels further from their edges become
// 0 instead. Failures are thrown.
void ResampleSymbolRegion(const SymbolCorners& outline, const GRImage_struct* source,
                          SymbolSamplingImages& images, int height, int width, int frameWidth = 0);
