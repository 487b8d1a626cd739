#include "codes/matrix/qr/layout.h"

#include <cstdlib>
#include <mutex>
#include <vector>

namespace qr {
namespace {

constexpr int kTimingLine = 6;
constexpr int kFinderZone = 9;  // with separator and format information

// clang-format off
// By version, and by level in the order M, L, H, Q.
constexpr uint8_t kMicroCodewords[kLastMicroVersion] = {5, 10, 17, 24};
constexpr uint8_t kMicroChecks[kLastMicroVersion][4] = {{2, 2, 2, 2}, {6, 5}, {8, 6}, {10, 8, 0, 14}};

constexpr struct { uint8_t count, length, data; } kModel1Blocks[kLastModel1Version][4] = {
    {{1,  26,  16}, {1,  26,  19}, {1,  26,  9}, {1,  26, 13}},
    {{1,  46,  30}, {1,  46,  36}, {1,  46, 16}, {1,  46, 24}},
    {{1,  72,  44}, {1,  72,  57}, {1,  72, 24}, {1,  72, 36}},
    {{1, 100,  60}, {1, 100,  80}, {1, 100, 34}, {1, 100, 50}},
    {{1, 134,  82}, {1, 134, 108}, {2,  67, 23}, {1, 134, 68}},
    {{2,  85,  53}, {1, 170, 136}, {2,  85, 29}, {2,  85, 43}},
    {{2, 106,  66}, {1, 212, 170}, {3,  70, 24}, {2, 106, 54}},
    {{2, 128,  80}, {2, 128, 104}, {3,  85, 29}, {2, 128, 64}},
    {{2, 153,  93}, {2, 153, 123}, {3, 102, 34}, {3, 102, 52}},
    {{2, 179, 111}, {2, 179, 145}, {4,  89, 31}, {3, 119, 61}},
    {{4, 104,  64}, {2, 208, 168}, {5,  83, 29}, {4, 104, 52}},
    {{4, 119,  73}, {2, 238, 192}, {5,  95, 33}, {4, 119, 61}},
    {{4, 135,  83}, {3, 180, 144}, {6,  90, 32}, {4, 135, 69}},
    {{4, 152,  92}, {3, 203, 163}, {6, 101, 35}, {5, 122, 62}}};

// By level, then by version.
constexpr uint8_t kModel2Blocks[4][kLastVersion] = {
    { 1,  1,  1,  2,  2,  4,  4,  4,  5,  5,  5,  8,  9,  9, 10, 10, 11, 13, 14, 16,
     17, 17, 18, 20, 21, 23, 25, 26, 28, 29, 31, 33, 35, 37, 38, 40, 43, 45, 47, 49},
    { 1,  1,  1,  1,  1,  2,  2,  2,  2,  4,  4,  4,  4,  4,  6,  6,  6,  6,  7,  8,
      8,  9,  9, 10, 12, 12, 12, 13, 14, 15, 16, 17, 18, 19, 19, 20, 21, 22, 24, 25},
    { 1,  1,  2,  4,  4,  4,  5,  6,  8,  8, 11, 11, 16, 16, 18, 16, 19, 21, 25, 25,
     25, 34, 30, 32, 35, 37, 40, 42, 45, 48, 51, 54, 57, 60, 63, 66, 70, 74, 77, 81},
    { 1,  1,  2,  2,  4,  4,  6,  6,  8,  8,  8, 10, 12, 16, 12, 17, 16, 18, 21, 20,
     23, 23, 25, 27, 29, 34, 34, 35, 38, 40, 43, 45, 48, 51, 53, 56, 59, 62, 65, 68}};
constexpr uint8_t kModel2ChecksPerBlock[4][kLastVersion] = {
    {10, 16, 26, 18, 24, 16, 18, 22, 22, 26, 30, 22, 22, 24, 24, 28, 28, 26, 26, 26,
     26, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28},
    { 7, 10, 15, 20, 26, 18, 20, 24, 30, 18, 20, 24, 26, 30, 22, 24, 28, 30, 28, 28,
     28, 28, 30, 30, 26, 28, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30},
    {17, 28, 22, 16, 22, 28, 26, 26, 24, 28, 24, 28, 22, 24, 24, 30, 28, 28, 26, 28,
     30, 24, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30},
    {13, 22, 18, 26, 18, 24, 18, 22, 20, 24, 28, 26, 24, 20, 30, 24, 28, 28, 26, 30,
     28, 30, 30, 30, 30, 28, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30}};

// Between alignment patterns, counted back from the last; only the first gap may differ.
constexpr uint8_t kAlignmentSteps[kLastVersion] = {
     0, 12, 16, 20, 24, 28, 16, 18, 20, 22, 24, 26, 28, 20, 22, 24, 24, 26, 28, 28,
    22, 24, 24, 26, 26, 28, 28, 24, 24, 26, 26, 26, 28, 28, 24, 26, 26, 26, 28, 28};
// clang-format on

DataModule ModuleAt(int row, int column) {
  const int sum = row + column, product = row * column;
  const int remainders[] = {sum % 2,
                            row % 2,
                            column % 3,
                            sum % 3,
                            (row / 2 + column / 3) % 2,
                            product % 2 + product % 3,
                            (product + product % 3) % 2,
                            (sum + product % 3) % 2};
  DataModule module{uint8_t(row), uint8_t(column), 0};
  for (int mask = 0; mask < 8; ++mask) module.masks |= (remainders[mask] == 0) << mask;
  return module;
}

bool IsFinderOrTiming(int row, int column, int size) {
  const int nearer = std::min(row, column), further = std::max(row, column);
  return row == kTimingLine || column == kTimingLine ||
         (nearer < kFinderZone && (further < kFinderZone || further > size - kFinderZone));
}

// Pairs of columns from the right, upwards and downwards by turns.
std::vector<DataModule> Zigzag(int size, int timingColumn, auto isData) {
  std::vector<DataModule> modules;
  bool upward = true;
  for (int right = size - 1; right > 0; right -= 2, upward = !upward) {
    if (right == timingColumn) --right;
    for (int i = 0; i < 2 * size; ++i) {
      const int row = upward ? size - 1 - i / 2 : i / 2, column = right - i % 2;
      if (isData(row, column)) modules.push_back(ModuleAt(row, column));
    }
  }
  return modules;
}

std::vector<DataModule> PlaceMicro(int version) {
  return Zigzag(SizeOfMicroVersion(version), /*timingColumn=*/0, [](int row, int column) {
    return row > 0 && column > 0 && std::max(row, column) >= kFinderZone;
  });
}

std::vector<DataModule> PlaceModel2(int version) {
  const int size = SizeOfVersion(version), last = size - 7;
  // For each row or column, the centre of the alignment patterns that it crosses, or 0.
  std::vector<int> centres(size);
  for (int i = 0, count = version == 1 ? 0 : version / 7 + 2; i < count; ++i) {
    const int centre = i + 1 == count ? kTimingLine : last - i * kAlignmentSteps[version - 1];
    std::fill_n(&centres[centre - 2], 5, centre);
  }
  return Zigzag(size, kTimingLine, [&](int row, int column) {
    const auto [low, high] = std::minmax(centres[row], centres[column]);
    const bool onFinder = low == kTimingLine && (high == kTimingLine || high == last);
    const bool versionInformation =
        version > 6 && std::min(row, column) < kTimingLine && std::max(row, column) > size - 12;
    return !IsFinderOrTiming(row, column, size) && !versionInformation && (low == 0 || onFinder);
  });
}

// Each codeword is a tile of 2 x 4 or 4 x 2 modules; all columns of tiles are read upwards.
std::vector<DataModule> PlaceModel1(int version) {
  const int size = SizeOfVersion(version);
  // Fixed patterns of 4 x 2 modules, one every 8 modules along the lower and the right edge.
  const auto isExtension = [&](int along, int across) {
    return (size - along - 4) / 4 % 2 == 1 && along > 12 && across > size - 3;
  };
  std::vector<DataModule> modules;
  for (int right = size - 1, width; right > 0; right -= width) {
    if (right == kTimingLine) --right;
    width = right >= kFinderZone && right < size - 4 ? 4 : 2;
    for (int bottom = size - 1; bottom >= 0; bottom -= 8 / width) {
      if (bottom == kTimingLine) --bottom;
      if (IsFinderOrTiming(bottom, right, size) || isExtension(right, bottom) ||
          isExtension(bottom, right)) {
        continue;
      }
      for (int bit = 0; bit < 8; ++bit)
        modules.push_back(ModuleAt(bottom - bit / width, right - bit % width));
    }
  }
  modules.erase(modules.begin(), modules.begin() + 4);  // the corner is a fixed pattern
  return modules;
}

}  // namespace

std::span<const DataModule> DataModulesOf(QRModel_enum model, int version) {
  static std::once_flag built[3][kLastVersion];
  static std::vector<DataModule> placements[3][kLastVersion];
  constexpr decltype(&PlaceMicro) kPlace[] = {PlaceMicro, PlaceModel1, PlaceModel2};
  const int kind = model - OVRA_QR_MICRO;
  std::vector<DataModule>& modules = placements[kind][version - 1];
  std::call_once(built[kind][version - 1], [&] { modules = kPlace[kind](version); });
  return modules;
}

BlockLayout BlockLayoutOf(QRModel_enum model, int version, int level) {
  if (model == OVRA_QR_MICRO) {
    const int checks = kMicroChecks[version - 1][level];
    return {1, kMicroCodewords[version - 1] - checks, checks};
  }
  if (model == OVRA_QR_MODEL_1) {
    const auto [count, length, data] = kModel1Blocks[version - 1][level];
    return {count, count * data, length - data};
  }
  const int blocks = kModel2Blocks[level][version - 1];
  const int checks = kModel2ChecksPerBlock[level][version - 1];
  return {blocks, int(DataModulesOf(model, version).size() / 8) - blocks * checks, checks};
}

}  // namespace qr
