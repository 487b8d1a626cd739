// Two sweeps do most of the work with vector code. What can still spread then does so from the
// highest level down, so that no pixel rises twice.
#include "filters/morphology/rising_levels.h"

#include <algorithm>
#include <bit>

#include "platform/kernels/numbers.h"
#include "platform/kernels/runs.h"

namespace {

// A radix heap: it hands out places by falling level, and takes none above the level it has
// reached. A place waits under the highest digit in which its level differs from that one.
template <class Level>
class FallingQueue {
 public:
  explicit FallingQueue(const Level* levels) : levels_(levels) {}

  void Push(uint32_t place) {
    const uint32_t level = levels_[place];
    const int digit = (std::bit_width((level ^ reached_) | 1) - 1) / kDigitBits;
    const int value = level >> digit * kDigitBits & kDigitMask;
    buckets_[digit][value].push_back(place);
    filled_[digit] |= uint64_t{1} << value;
  }

  // Calls visit(place), which may push, until the queue is empty.
  template <class Visit>
  void Drain(Visit visit) {
    std::vector<uint32_t> taken;
    for (int digit; (digit = LowestFilledDigit()) < kDigits; taken.clear()) {
      const int value = std::bit_width(filled_[digit]) - 1, shift = digit * kDigitBits;
      filled_[digit] ^= uint64_t{1} << value;
      taken.swap(buckets_[digit][value]);
      reached_ = uint32_t((((reached_ >> shift & ~kDigitMask) + value + 1) << shift) - 1);
      for (const uint32_t place : taken) {
        if (levels_[place] > reached_) continue;  // it has risen since, and was visited then
        if (digit == 0) {
          visit(place);
        } else {
          Push(place);
        }
      }
      if (taken.capacity() > kLargestKept) taken = std::vector<uint32_t>();
    }
  }

 private:
  static constexpr int kDigitBits = 6,
                       kDigits = DivideRoundingUp<int>(8 * sizeof(Level), kDigitBits);
  static constexpr uint32_t kDigitMask = (1 << kDigitBits) - 1;
  static constexpr size_t kLargestKept = 1024;  // the storage of an empty bucket

  int LowestFilledDigit() const {
    int digit = 0;
    while (digit < kDigits && filled_[digit] == 0) ++digit;
    return digit;
  }

  const Level* levels_;
  uint32_t reached_ = kHighest<Level>;
  std::vector<uint32_t> buckets_[kDigits][kDigitMask + 1];
  uint64_t filled_[kDigits] = {};
};

}  // namespace

template <class Level>
RisingLevels<Level>::RisingLevels(int width, int height, Plane<const int32_t> element)
    : ceiling_(width, height, std::max(element.width, element.height) / 2),
      levels_(width, height, std::max(element.width, element.height) / 2) {
  for (int y = 0; y < element.height; ++y) {
    for (int x = 0; x < element.width; ++x) {
      const Point_struct move{x - element.width / 2, y - element.height / 2};
      if (element(x, y) && (move.x || move.y)) moves_.push_back(move);
    }
  }
}

// Downwards and to the right (1), or back (-1).
template <class Level>
void RisingLevels<Level>::Sweep(int direction) {
  const auto rise = [](Level own, Level given, Level limit) {
    return std::min(std::max(own, given), limit);
  };
  const int width = levels().width, height = levels().height;
  for (int i = 0; i < height; ++i) {
    const int y = direction > 0 ? i : height - 1 - i;
    const Plane<Level> row = levels().rows(y, y + 1), limits = ceiling().rows(y, y + 1);
    bool movesAlongRow = false;
    for (const auto [dx, dy] : moves_) {
      if (dy * direction > 0) MapPixels(row, rise, row, row.part(-dx, -dy, width, 1), limits);
      movesAlongRow |= dy == 0 && dx == direction;
    }
    if (!movesAlongRow) continue;
    Level carried = 0;
    for (int x = direction > 0 ? 0 : width - 1, left = width; left > 0; --left, x += direction)
      row.first[x] = carried = rise(row.first[x], carried, limits.first[x]);
  }
}

template <class Level>
void RisingLevels<Level>::Solve() {
  Sweep(1);
  Sweep(-1);

  Level* const level = levels_.cells();
  const Level* const limit = ceiling_.cells();
  FallingQueue<Level> queue(level);
  const int width = levels().width;
  std::vector<uint8_t> spreads(width);
  const Plane<uint8_t> flags{spreads.data(), 0, width, 1};
  const auto raises = [](uint8_t known, Level own, Level other, Level otherLimit) {
    return uint8_t(known | (std::min(own, otherLimit) > other));
  };
  for (int y = 0; y < levels().height; ++y) {
    std::ranges::fill(spreads, 0);
    for (const auto [dx, dy] : moves_) {
      MapPixels(flags, raises, flags, levels().rows(y, y + 1), levels().part(dx, y + dy, width, 1),
                ceiling().part(dx, y + dy, width, 1));
    }
    for (int x = -1; (x = EndOfRun<uint8_t>(spreads, x + 1, 0)) < width;)
      queue.Push(levels_.PlaceOf(x, y));
  }

  std::vector<uint32_t> moves;
  for (const auto [dx, dy] : moves_) moves.push_back(levels_.Move(dx, dy));
  queue.Drain([&](uint32_t place) {
    const Level own = level[place];
    for (const uint32_t move : moves) {
      const uint32_t other = place + move;
      const Level given = std::min(own, limit[other]);
      if (given <= level[other]) continue;
      level[other] = given;
      queue.Push(other);
    }
  });
}

template class RisingLevels<uint8_t>;
template class RisingLevels<uint16_t>;
template class RisingLevels<uint32_t>;
