// Every scan works in place and sees what it has already changed, so its order binds.
#include "filters/window/edge_thinning.h"

#include <algorithm>
#include <array>
#include <vector>

#include "platform/kernels/runs.h"

namespace {

// Clockwise.
enum Neighbour { kUp, kUpRight, kRight, kDownRight, kDown, kDownLeft, kLeft, kUpLeft };
using Ring = std::array<uint8_t, 8>;

// The order must be that of Neighbour, which indexes the result. `p` must not be an outermost
// pixel, since all eight neighbours are read.
Ring RingAround(const uint8_t* p, std::ptrdiff_t step) {
  return {p[-step], p[1 - step], p[1], p[step + 1], p[step], p[step - 1], p[-1], p[-step - 1]};
}

// `first` and `second` lie along the flank; each corner is between one of them and the outside.
bool IsFlank(int centre, int outside, int inside, int first, int second, int firstCorner,
             int secondCorner) {
  // A flank borders on nothing outside and is no higher than its inner neighbour.
  if (outside != 0 || centre > inside) return false;
  // Together the two returns ask the same of both ends: the pixel along the flank is at least as
  // high, or the corner there is empty. Otherwise removing the centre could cut off a corner pixel
  // that touches it.
  if (centre <= first && (secondCorner == 0 || centre <= second)) return true;
  return firstCorner == 0 && (centre <= second || secondCorner == 0);
}

bool IsWeak(int centre, const Ring& n) {
  return IsFlank(centre, n[kLeft], n[kRight], n[kUp], n[kDown], n[kUpLeft], n[kDownLeft]) ||
         IsFlank(centre, n[kRight], n[kLeft], n[kUp], n[kDown], n[kUpRight], n[kDownRight]) ||
         IsFlank(centre, n[kUp], n[kDown], n[kLeft], n[kRight], n[kUpLeft], n[kUpRight]) ||
         IsFlank(centre, n[kDown], n[kUp], n[kLeft], n[kRight], n[kDownLeft], n[kDownRight]) ||
         centre <= std::ranges::min(n);
}

enum class Pattern : uint8_t { kOther, kRedundant, kEnd };

// By the set of neighbours that are not 0.
constexpr auto kPatterns = [] {
  // Bit i of the index stands for neighbour i. Sets that are not added stay kOther, which is 0.
  std::array<Pattern, 256> table{};
  const auto add = [&](Pattern pattern, std::initializer_list<Neighbour> neighbours) {
    // Four quarter turns, each also mirrored left to right, so one entry below covers up to eight
    // sets. {kRight, kDown} gives bits 2 and 4, or 20, and mirrored bits 6 and 4, or 80.
    for (int turn = 0; turn < 8; turn += 2) {
      int turned = 0, mirrored = 0;
      for (const int neighbour : neighbours) {
        turned |= 1 << (turn + neighbour) % 8;
        mirrored |= 1 << (turn + 8 - neighbour) % 8;
      }
      table[turned] = table[mirrored] = pattern;
    }
  };
  add(Pattern::kRedundant, {kDownLeft, kDown, kDownRight});
  add(Pattern::kRedundant, {kRight, kDown});
  add(Pattern::kRedundant, {kRight, kDown, kDownRight});
  add(Pattern::kRedundant, {kRight, kDown, kDownLeft});
  add(Pattern::kRedundant, {kRight, kDownLeft, kDown, kDownRight});
  add(Pattern::kRedundant, {kLeft, kRight, kDownLeft, kDown, kDownRight});
  add(Pattern::kRedundant, {kUpRight, kRight, kDown, kDownLeft});
  add(Pattern::kRedundant, {kUpRight, kRight, kDownLeft, kDown, kDownRight});
  add(Pattern::kEnd, {});
  add(Pattern::kEnd, {kDownRight});
  add(Pattern::kEnd, {kDown});
  add(Pattern::kEnd, {kDown, kDownRight});
  return table;
}();
// The counts also show that no set was added under both kinds, since a later entry would overwrite
// an earlier one.
static_assert(std::ranges::count(kPatterns, Pattern::kRedundant) == 40);
static_assert(std::ranges::count(kPatterns, Pattern::kEnd) == 17);

Pattern PatternOf(const Ring& ring) {
  int set = 0;
  for (int i = 0; i < 8; ++i) set |= (ring[i] != 0) << i;
  return kPatterns[set];
}

bool RemoveFlanksOfRow(Plane<uint8_t> pixels, int y) {
  // Without the last column; the search below starts at x + 1 and so leaves out column 0. Both
  // lack neighbours on one side.
  const std::span<const uint8_t> row = pixels.line(y).first(pixels.width - 1);
  bool removed = false;
  for (int x = 0; (x = EndOfRun(row, x + 1, {})) < std::ssize(row);) {
    if (!IsWeak(row[x], RingAround(&row[x], pixels.step))) continue;
    pixels(x, y) = 0;
    removed = true;
  }
  return removed;
}

// Only a row in or next to which something has changed is scanned again.
void RemoveFlanks(Plane<uint8_t> pixels) {
  std::vector<uint8_t> due(pixels.height, true);
  for (bool removed = true; removed;) {
    removed = false;
    for (int y = 1; y < pixels.height - 1; ++y) {
      if (due[y]) due[y] = RemoveFlanksOfRow(pixels, y);
      // The row below is then scanned later in this same sweep, the row above in the next one. The
      // loop ends because each further sweep needs a pixel to have been removed.
      if (due[y]) due[y - 1] = due[y + 1] = removed = true;
    }
  }
}

// An end holds `mark` until the last window around it has passed. A mark of 0 keeps the ends.
bool RemovePatterns(Plane<uint8_t> pixels, uint8_t mark) {
  bool removed = false;
  for (int y = 1; y < pixels.height - 1; ++y) {
    uint8_t *const row = pixels.row(y), *const above = pixels.row(y - 1);
    for (int x = 1; x < pixels.width - 1; ++x) {
      if (row[x]) {
        const Pattern pattern = PatternOf(RingAround(row + x, pixels.step));
        if (pattern == Pattern::kRedundant) {
          row[x] = 0;
          removed = true;
        } else if (pattern == Pattern::kEnd && mark) {
          // The mark is not 0, so the windows that follow still count the end as a neighbour. Were
          // it cleared at once, a line running in the direction of the scan could vanish in a
          // single pass.
          row[x] = mark;
        }
      }
      // The window around (x, y) is the last to read (x - 1, y - 1). Strengths are 0 or at least
      // the threshold, so only an end can equal a mark above 0.
      if (above[x - 1] == mark) above[x - 1] = 0;
    }
  }
  // Ends don't count as removed, so lines lose their ends only in as many passes as redundant
  // pixels call for.
  return removed;
}

}  // namespace

void ThinEdges(Plane<uint8_t> strengths, uint8_t threshold) {
  if (strengths.width < 3 || strengths.height < 3) return;
  // Flanks go first, by comparing strengths; the patterns afterwards look only at which pixels are
  // not 0.
  RemoveFlanks(strengths);
  while (RemovePatterns(strengths, uint8_t(std::max(threshold - 1, 0)))) continue;
}
