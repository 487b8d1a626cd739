#include "codes/matrix/sampling/classification.h"

#include "codes/matrix/sampling/cell_sampler.h"

namespace {

// The values that are the `fromBottom`th and the `fromTop`th, counted from 1.
std::pair<int32_t, int32_t> ValuesOfRanks(const LevelGrid& levels, int fromBottom, int fromTop) {
  const int count = int(levels.values.size());
  const int low = Limited(fromBottom, 1, count) - 1, high = count - Limited(fromTop, 1, count);
  if (levels.span > kHighest<uint8_t>) {
    std::vector<uint16_t> values = levels.values;
    const auto valueAt = [&](int index) {
      std::ranges::nth_element(values, values.begin() + index);
      return int32_t{values[index]};
    };
    return {valueAt(low), valueAt(high)};
  }
  std::array<int, 256> upTo{};
  for (const uint16_t value : levels.values) ++upTo[value];
  std::partial_sum(upTo.begin(), upTo.end(), upTo.begin());
  const auto valueAt = [&](int index) {
    return int32_t(std::ranges::upper_bound(upTo, index) - upTo.begin());
  };
  return {valueAt(low), valueAt(high)};
}

constexpr int32_t kLeastContrast = 9;

// kModuleOn stands for light. The ring of neighbours widens until a difference is large enough.
uint8_t ClassifyModuleByNeighbours(const LevelGrid& cells, int row, int column, int32_t contrast) {
  int32_t highest = 0, lowest = 0, sum = 0;
  const auto add = [&](int down, int right) {
    if (unsigned(row + down) >= unsigned(cells.rows) ||
        unsigned(column + right) >= unsigned(cells.columns)) {
      return;
    }
    const int32_t difference = cells.at(row + down, column + right) - cells.at(row, column);
    highest = std::max(highest, difference), lowest = std::min(lowest, difference);
    sum += difference;
  };
  const auto addFourTurns = [&](int a, int b) { add(a, b), add(b, -a), add(-a, -b), add(-b, a); };
  const auto isWithin = [&](int32_t limit) { return highest <= limit && lowest >= -limit; };

  addFourTurns(0, 1);
  if (isWithin(contrast)) {
    addFourTurns(1, 1);
    if (isWithin(std::max(contrast / 2, kLeastContrast))) {
      for (int along = -1; along <= 2; ++along) addFourTurns(2, along);
      if (isWithin(0)) return 0;
    }
  }
  const int32_t balance = highest + lowest;
  const bool light = balance < 0 || (balance == 0 && sum < 1);
  return (light ? kModuleOn : 0) | (std::abs(balance) < 10 ? kModuleDoubtful : 0);
}

}  // namespace

CellThreshold EstimateCellThreshold(const LevelGrid& levels, int excluded, int32_t polarity) {
  const int rest = int(levels.values.size()) - excluded, quarter = rest / 2 - rest / 4;
  const auto [low, high] = ValuesOfRanks(levels, quarter + (polarity == 0 ? excluded : 0),
                                         quarter + (polarity == 0 ? 0 : excluded));
  return {(low + high) / 2 + levels.lowest, low + levels.lowest, high + levels.lowest};
}

void ThresholdCellGrid(const LevelGrid& cells, int32_t threshold, int32_t polarity,
                       ModuleGrid& modules) {
  modules.Resize(cells.rows, cells.columns);
  const int32_t doubt = threshold / 20, middle = threshold - cells.lowest;
  std::ranges::transform(cells.values, modules.values.begin(), [=](int32_t value) {
    return uint8_t(((value < middle) == (polarity == 0) ? kModuleOn : 0) |
                   (std::abs(value - middle) < doubt ? kModuleDoubtful : 0));
  });
}

void PrepareSymbolImage(const LevelGrid& cells, int32_t threshold, int32_t polarity, int band,
                        int32_t spread, ModuleGrid& modules) {
  modules.Resize(cells.rows, cells.columns);
  const int32_t margin = threshold * 15 / 100, contrast = std::max(spread / 4, kLeastContrast);
  const uint8_t inversion = polarity == 0 ? kModuleOn : 0;
  ForEachModuleInBand(cells.rows, cells.columns, band, [&](int row, int column) {
    const int32_t above = cells.level(row, column) - threshold;
    const uint8_t light = threshold > 0 && std::abs(above) >= margin
                              ? above >= margin
                              : ClassifyModuleByNeighbours(cells, row, column, contrast);
    modules.at(row, column) = light ^ inversion;
  });
  ForEachModuleInBand(cells.rows, cells.columns, 1,
                      [&](int row, int column) { modules.at(row, column) &= kModuleOn; });
}

void ImposeDataMatrixBorder(ModuleGrid& modules) {
  ForEachModuleInBand(modules.rows, modules.columns, 1, [&](int row, int column) {
    modules.at(row, column) = column == 0 || row == modules.rows - 1 || (row + column) % 2 == 0;
  });
}
