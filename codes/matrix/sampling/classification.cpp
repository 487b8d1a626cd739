/*
 * Turns one level per module into on and doubtful bits, either against a single threshold or, for
 * levels close to it, by comparison with neighbouring modules. The threshold itself can be derived
 * here from ranked levels. The neighbour code knows only light and dark; PrepareSymbolImage swaps
 * the on bit afterwards where dark modules are on. Thresholds are in pixel units while grids hold
 * levels counted from `lowest`, so each public function that takes or returns one converts it.
 */
#include "codes/matrix/sampling/classification.h"

#include "codes/matrix/sampling/cell_sampler.h"

namespace {

// The values that are the `fromBottom`th and the `fromTop`th, counted from 1.
std::pair<int32_t, int32_t> ValuesOfRanks(const LevelGrid& levels, int fromBottom, int fromTop) {
  const int count = int(levels.values.size());
  const int low = Limited(fromBottom, 1, count) - 1, high = count - Limited(fromTop, 1, count);
  if (levels.span > kHighest<uint8_t>) {
    // Selecting reorders the values, hence the copy. The second selection can start from what the
    // first left, as the set of values is the same.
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
  // The value at an index is the first whose running count exceeds that index. For levels 3, 3, 7
  // the count is 2 from 3 on and 3 from 7 on, so index 1 gives 3 and index 2 gives 7.
  const auto valueAt = [&](int index) {
    return int32_t(std::ranges::upper_bound(upTo, index) - upTo.begin());
  };
  return {valueAt(low), valueAt(high)};
}

// Keeps a low `spread` from letting tiny differences settle a module: 20 / 4 = 5 is raised to 9.
constexpr int32_t kLeastContrast = 9;

struct NeighbourRule {
  int32_t middle, margin;  // levels at least so far from the middle need no neighbours
  int32_t contrast;        // of a neighbour that settles a module
};

// Classifies kCount modules of a row side by side. kModuleOn stands for light. The ring of
// neighbours widens until a difference is large enough. Modules near the left or right side have
// fewer neighbours, and are classified one by one.
template <int kCount>
KERNEL_INLINE void ClassifyModules(Plane<const uint16_t> cells, int row, int column,
                                   const NeighbourRule& rule, uint8_t* modules) {
  int32_t centre[kCount], highest[kCount], lowest[kCount], sum[kCount];
  int32_t needsNeighbours[kCount], isOpen[kCount];  // `isOpen` while it needs more of them
  int32_t open = 0;
  LANES_ROLLED for (int i = 0; i < kCount; ++i) {
    centre[i] = cells(column + i, row);
    highest[i] = lowest[i] = sum[i] = 0;
    needsNeighbours[i] = isOpen[i] = std::abs(centre[i] - rule.middle) < rule.margin;
    open |= isOpen[i];
    modules[i] = centre[i] >= rule.middle;
  }
  if (!open) return;

  const auto add = [&](int down, int right) __attribute__((always_inline)) {
    // Only the first module of a run is checked, so longer runs must keep two columns clear on
    // both sides. As unsigned, -1 is huge, and one comparison rejects both ends.
    if (unsigned(row + down) >= unsigned(cells.height) ||
        unsigned(column + right) >= unsigned(cells.width)) {
      return;
    }
    const uint16_t* const neighbours = &cells(column + right, row + down);
    LANES_ROLLED for (int i = 0; i < kCount; ++i) {
      // A settled module adds 0, which freezes its extremes and its sum while others in the run go
      // on.
      const int32_t difference = isOpen[i] ? neighbours[i] - centre[i] : 0;
      highest[i] = std::max(highest[i], difference), lowest[i] = std::min(lowest[i], difference);
      sum[i] += difference;
    }
  };
  const auto addFourTurns = [&](int a, int b) __attribute__((always_inline)) {
    // Quarter turns of one offset: (0, 1) gives the four direct neighbours, (1, 1) the diagonal
    // ones, and (2, -1) to (2, 2) the 16 places around those.
    add(a, b), add(b, -a), add(-a, -b), add(-b, a);
  };
  const auto staysOpen = [&](int32_t limit) __attribute__((always_inline)) {
    int32_t any = 0;
    LANES_ROLLED for (int i = 0; i < kCount; ++i) {
      isOpen[i] &= (highest[i] <= limit) & (lowest[i] >= -limit);
      any |= isOpen[i];
    }
    return any != 0;
  };

  addFourTurns(0, 1);
  if (staysOpen(rule.contrast)) {
    addFourTurns(1, 1);
    if (staysOpen(std::max(rule.contrast / 2, kLeastContrast))) {
      for (int along = -1; along <= 2; ++along) addFourTurns(2, along);
      // Leaves open only modules that equal all neighbours looked at; these become 0 below,
      // neither light nor doubtful.
      staysOpen(0);
    }
  }
  LANES_ROLLED for (int i = 0; i < kCount; ++i) {
    // The larger deviation wins. Neighbours of 180 and 95 around a centre of 100 give 80 - 5 = 75,
    // so the module is dark.
    const int32_t balance = highest[i] + lowest[i];
    const int32_t isLight = (balance < 0) | ((balance == 0) & (sum[i] < 1));
    const int32_t isDoubtful = std::abs(balance) < 10;
    const int32_t found = isOpen[i] ? 0 : isLight * kModuleOn | isDoubtful * kModuleDoubtful;
    modules[i] = uint8_t(needsNeighbours[i] ? found : modules[i]);
  }
}

constexpr int kTogether = 8;

KERNEL void ClassifyInnerModules(Plane<const uint16_t> cells, int row, const NeighbourRule& rule,
                                 uint8_t* modules) {
  // The final run may overlap the one before, which merely writes the same results again: 21
  // columns give runs at 2, 10 and 11. At least 12 columns are needed, or `last` falls below 2.
  const int last = cells.width - 2 - kTogether;
  for (int column = 2; column < last; column += kTogether)
    ClassifyModules<kTogether>(cells, row, column, rule, modules + column);
  ClassifyModules<kTogether>(cells, row, last, rule, modules + last);
}

}  // namespace

CellThreshold EstimateCellThreshold(const LevelGrid& levels, int excluded, int32_t polarity) {
  // The excluded levels lie at the end that is on, so the rank from that end skips them. Of 100
  // levels with 20 excluded and polarity 0, the quarter is 20: the 40th from the bottom and the
  // 20th from the top are taken.
  const int rest = int(levels.values.size()) - excluded, quarter = rest / 2 - rest / 4;
  const auto [low, high] = ValuesOfRanks(levels, quarter + (polarity == 0 ? excluded : 0),
                                         quarter + (polarity == 0 ? 0 : excluded));
  return {(low + high) / 2 + levels.lowest, low + levels.lowest, high + levels.lowest};
}

void ThresholdCellGrid(const LevelGrid& cells, int32_t threshold, int32_t polarity,
                       ModuleGrid& modules) {
  modules.Resize(cells.rows, cells.columns);
  // The doubt comes from the threshold in pixel units, before `lowest` is taken off. Below 20 it
  // is 0 or less, and no level is doubtful.
  const int32_t doubt = threshold / 20, middle = threshold - cells.lowest;
  std::ranges::transform(cells.values, modules.values.begin(), [=](int32_t value) {
    return uint8_t(((value < middle) == (polarity == 0) ? kModuleOn : 0) |
                   (std::abs(value - middle) < doubt ? kModuleDoubtful : 0));
  });
}

void PrepareSymbolImage(const LevelGrid& cells, int32_t threshold, int32_t polarity, int band,
                        int32_t spread, ModuleGrid& modules) {
  modules.Resize(cells.rows, cells.columns);
  const int32_t margin = threshold > 0 ? threshold * 15 / 100 : kHighest<int32_t>;
  const NeighbourRule rule{threshold - cells.lowest, margin, std::max(spread / 4, kLeastContrast)};
  const auto classify = [&](int row, int column) {
    ClassifyModules<1>(cells.plane(), row, column, rule, &modules.at(row, column));
  };
  if (band == 0 && cells.columns >= kTogether + 4) {
    for (int row = 0; row < cells.rows; ++row) {
      ClassifyInnerModules(cells.plane(), row, rule, &modules.at(row, 0));
      for (const int column : {0, 1, cells.columns - 2, cells.columns - 1}) classify(row, column);
    }
  } else {
    ForEachModuleInBand(cells.rows, cells.columns, band, classify);
  }
  // Flips light to dark but keeps the doubtful bit.
  if (polarity == 0) {
    for (uint8_t& module : modules.values) module ^= kModuleOn;
  }
  ForEachModuleInBand(cells.rows, cells.columns, 1,
                      [&](int row, int column) { modules.at(row, column) &= kModuleOn; });
}

void ImposeDataMatrixBorder(ModuleGrid& modules) {
  ForEachModuleInBand(modules.rows, modules.columns, 1, [&](int row, int column) {
    modules.at(row, column) = column == 0 || row == modules.rows - 1 || (row + column) % 2 == 0;
  });
}
