// The sums of rectangular windows of integer pixels, in a time that is independent of their size.
#pragma once

#include <vector>

#include "filters/window/window_filter.h"

// out = rule(sum of the window, pixel); the sum is an exact double.
template <class T, class Rule>
void MapBoxSums(Plane<const T> in, Plane<T> out, Window window, Rule rule) {
  const Plane<const T> covered = window.Covered(in);
  std::vector<int64_t> columnStore(covered.width), sumStore(out.width);
  const Plane<int64_t> columns{columnStore.data(), 0, covered.width, 1};
  const Plane<int64_t> sums{sumStore.data(), 0, out.width, 1};
  const auto addRow = [&](int y, int sign) {
    const auto add = [=](int64_t sum, T pixel) { return sum + sign * pixel; };
    MapPixels(columns, add, columns, covered.rows(y, y + 1));
  };

  for (int y = 0; y < window.height - 1; ++y) addRow(y, 1);
  for (int y = 0; y < out.height; ++y) {
    addRow(y + window.height - 1, 1);
    int64_t running = 0;
    for (int x = 0; x < window.width - 1; ++x) running += columns.first[x];
    for (int x = 0; x < sums.width; ++x) {
      sums.first[x] = running += columns.first[x + window.width - 1];
      running -= columns.first[x];
    }
    addRow(y, -1);
    const auto finish = [=](int64_t sum, T pixel) { return rule(double(sum), pixel); };
    MapPixels(out.rows(y, y + 1), finish, sums, in.rows(y, y + 1));
  }
}
