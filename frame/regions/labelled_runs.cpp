// Until the particles are numbered, the runs form a forest: a run's label is the index of an
// earlier run of its particle, or its own index in the first run known of the particle, the root.
#include "frame/regions/labelled_runs.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <numeric>

#include "frame/parallel.h"
#include "platform/disjoint_sets.h"
#include "platform/services/images/pixel_types.h"

namespace {

constexpr int kWordBits = 64;

// Bit i is set when pixels[i] is not 0.
template <class T>
KERNEL_INLINE uint64_t ObjectBits(const T* pixels) {
  uint8_t flags[kWordBits];
  for (int i = 0; i < kWordBits; ++i) flags[i] = pixels[i] != 0;
  uint64_t word = 0;
  for (int i = 0; i < kWordBits; i += 8) {
    uint64_t eight;
    std::memcpy(&eight, flags + i, sizeof(eight));
    word |= (eight * 0x0102040810204080 >> 56) << i;  // gathers the low bits of the eight bytes
  }
  return word;
}

// Sets a bit in `edges` where a run begins or has ended, and counts the runs of each row. `flipped`
// is 0 for runs of objects, and has all bits set for those of gaps.
template <class T>
KERNEL void FindEdges(Plane<const T> pixels, uint64_t flipped, Plane<uint64_t> edges,
                      uint32_t* runCounts) {
  const int wholeWords = pixels.width / kWordBits;
  const uint64_t flippedRest = flipped & ((uint64_t{1} << pixels.width % kWordBits) - 1);
  for (int y = 0; y < pixels.height; ++y) {
    T rest[kWordBits] = {};  // at least one 0 follows the last column
    std::memcpy(rest, pixels.row(y) + wholeWords * kWordBits, pixels.width % kWordBits * sizeof(T));
    uint64_t before = 0;
    uint32_t count = 0;
    for (int i = 0; i <= wholeWords; ++i) {
      const uint64_t word = i < wholeWords ? ObjectBits(pixels.row(y) + i * kWordBits) ^ flipped
                                           : ObjectBits(rest) ^ flippedRest;
      edges(i, y) = word ^ (word << 1 | before >> (kWordBits - 1));
      count += std::popcount(edges(i, y));
      before = word;
    }
    runCounts[y] = count / 2;
  }
}

// Each run becomes a root; the row's first has the index `index`.
void ListRuns(std::span<const uint64_t> edges, LabelledRun* runs, uint32_t index) {
  size_t next = 0;
  uint64_t word = 0;
  const auto nextEdge = [&] {
    while (word == 0 && next < edges.size()) word = edges[next++];
    if (word == 0) return -1;
    const int column = int(next - 1) * kWordBits + std::countr_zero(word);
    word &= word - 1;
    return column;
  };
  for (int begin; (begin = nextEdge()) >= 0; ++index) runs[index] = {begin, nextEdge(), index};
}

// Halves the path on the way.
uint32_t RootOf(LabelledRun* runs, uint32_t run) {
  run = runs[run].label;
  while (runs[run].label != run) run = runs[run].label = runs[runs[run].label].label;
  return run;
}

// Writes whole blocks past the end of a run and wipes the excess, so that short runs need no loop.
template <class T, class ValueOfLabel>
void PaintRow(std::span<const LabelledRun> runs, std::span<T> row, ValueOfLabel valueOf) {
  std::array<T, 16 / sizeof(T)> block;
  constexpr int kBlock = block.size();
  std::ranges::fill(row, 0);
  for (const auto [begin, end, label] : runs) {
    block.fill(T(valueOf(label)));
    if (end <= std::ssize(row) - kBlock) {
      for (int x = begin; x < end; x += kBlock) std::memcpy(&row[x], &block, sizeof(block));
      std::memset(&row[end], 0, sizeof(block));
    } else {
      std::fill_n(&row[begin], end - begin, block[0]);
    }
  }
}

template <class Body>
void ForBinaryType(uint32_t type, Body body) {
  if (type == PixelI16::kType) type = PixelU16::kType;
  ForPixelType<PixelU8, PixelU16, PixelFloat32>(type, body);
}

}  // namespace

LabelledRuns::LabelledRuns(const GRImage_struct* image, bool eightConnected, Pixels labelled)
    : rowStart_(size_t(image->height) + 1) {
  const int rows = HasPixels(image) ? image->height : 0, words = image->width / kWordBits + 1;
  const auto edgeWords = NewLargeArray<uint64_t>(size_t(words) * rows);
  const Plane<uint64_t> edges{edgeWords.get(), words, words, rows};
  ForBinaryType(image->type, [&]<class P>(P) {
    ParallelRows(rows, image->width * sizeof(ValueOf<P>), [&](int begin, int end) {
      FindEdges(PixelsOf<P>(image).rows(begin, end), labelled == kGaps ? ~uint64_t{0} : 0,
                edges.rows(begin, end), &rowStart_[begin + 1]);
    });
  });

  uint64_t total = 0;
  for (uint32_t& start : rowStart_) start = uint32_t(total += start);
  ThrowUnless(total <= INT32_MAX, kCountTooLarge);
  if (total == 0) return;
  runs_ = NewLargeArray<LabelledRun>(total);

  // Bands of rows join their own runs. If there are many, they also number their own particles.
  constexpr size_t kCostOfRun = 128, kCostOfNumbering = 32;
  const int reach = eightConnected;
  const bool numbersBands = IsWorthSpreading(rows, total * kCostOfNumbering / rows);
  std::vector<uint32_t> found(rows);  // by the first row of each band; 1 if it numbers none
  ParallelRows(rows, total * kCostOfRun / rows, [&](int begin, int end) {
    for (int y = begin; y < end; ++y) {
      ListRuns(edges.line(y), runs_.get(), rowStart_[y]);
      if (y > begin) JoinWithRowAbove(y, reach);
    }
    found[begin] = numbersBands ? NumberParticles(begin, end) : 1;
  });
  if (numbersBands) {
    JoinBands(found, reach);
  } else {
    for (int y = 1; y < rows; ++y) {
      if (found[y] > 0) JoinWithRowAbove(y, reach);
    }
    count_ = int32_t(NumberParticles(0, rows));
  }
}

LabelledRuns::LabelledRuns(PixelRuns runs, bool eightConnected) : rowStart_(1) {
  if (runs.empty()) return;
  ThrowUnless(runs.size() <= INT32_MAX, kCountTooLarge);
  top_ = runs.front().y;
  rowStart_.resize(size_t(runs.back().y - top_) + 2);
  runs_ = NewLargeArray<LabelledRun>(runs.size());
  for (uint32_t index = 0; const auto [begin, end, y] : runs) {
    runs_[index] = {begin, end, index};
    ++index;
    ++rowStart_[y - top_ + 1];
  }
  std::partial_sum(rowStart_.begin(), rowStart_.end(), rowStart_.begin());
  for (int y = 1; y < height(); ++y) JoinWithRowAbove(y, eightConnected);
  count_ = int32_t(NumberParticles(0, height()));
}

// Runs touch when they share a column after one has grown by `reach` on both sides.
template <class Join>
KERNEL_INLINE void LabelledRuns::ForContactsWithRowAbove(int y, int reach, const Join& join) {
  const LabelledRun* const runs = runs_.get();
  const uint32_t first = rowStart_[y], last = rowStart_[y + 1];
  for (uint32_t above = rowStart_[y - 1], run = first; above < first && run < last;) {
    const LabelledRun upper = runs[above], lower = runs[run];
    if (std::max(upper.begin, lower.begin) - reach < std::min(upper.end, lower.end))
      join(above, run);
    above += upper.end <= lower.end;
    run += lower.end <= upper.end;
  }
}

void LabelledRuns::JoinWithRowAbove(int y, int reach) {
  LabelledRun* const runs = runs_.get();
  ForContactsWithRowAbove(y, reach, [=](uint32_t above, uint32_t run) {
    const uint32_t a = RootOf(runs, above), b = RootOf(runs, run);
    runs[std::max(a, b)].label = std::min(a, b);
  });
}

// From 1 up; returns how many there are in these rows, where all their runs must lie. A run's
// parent comes before it and so has its number already.
uint32_t LabelledRuns::NumberParticles(int beginRow, int endRow) {
  LabelledRun* const runs = runs_.get();
  uint32_t count = 0;
  for (uint32_t run = rowStart_[beginRow], end = rowStart_[endRow]; run < end; ++run) {
    const uint32_t parent = runs[run].label, inherited = runs[parent].label;
    count += parent == run;
    runs[run].label = parent == run ? count : inherited;
  }
  return count;
}

// Numbers the particles of all rows, where each band has numbered its own: found[y] of them if it
// begins with row y.
void LabelledRuns::JoinBands(std::span<const uint32_t> found, int reach) {
  std::vector<uint32_t> before(found.size());  // by row: those of the bands above its own
  uint32_t total = 0;
  for (size_t y = 0; y < found.size(); ++y) {
    before[y] = found[y] > 0 || y == 0 ? total : before[y - 1];
    total += found[y];
  }
  if (total == found[0]) {  // no other band has any
    count_ = int32_t(total);
    return;
  }
  DisjointSets particles(total + 1);
  for (int y = 1; y < height(); ++y) {
    if (found[y] == 0) continue;
    ForContactsWithRowAbove(y, reach, [&](uint32_t above, uint32_t run) {
      particles.Join(before[y - 1] + runs_[above].label, before[y] + runs_[run].label);
    });
  }
  std::vector<uint32_t> numbers(total + 1);
  uint32_t count = 0;
  for (uint32_t particle = 1; particle <= total; ++particle) {
    const uint32_t first = particles.Find(particle);
    numbers[particle] = first == particle ? ++count : numbers[first];
  }
  count_ = int32_t(count);
  ParallelRows(height(), all().size_bytes() / height(), [&](int begin, int end) {
    for (int y = begin; y < end; ++y) {
      for (uint32_t run = rowStart_[y]; run < rowStart_[y + 1]; ++run)
        runs_[run].label = numbers[before[y] + runs_[run].label];
    }
  });
}

void LabelledRuns::Paint(GRImage_struct* image, uint32_t largest,
                         std::span<const uint32_t> numbers) const {
  const auto valueOf = [=](uint32_t label) {
    return std::min(numbers.empty() ? label : numbers[label - 1], largest);
  };
  ForBinaryType(image->type, [&]<class P>(P) {
    const auto pixels = WritablePixelsOf<P>(image);
    if (pixels.empty()) return;
    ParallelRows(pixels.height, 2 * pixels.line(0).size_bytes(), [&](int begin, int end) {
      for (int y = begin; y < end; ++y) PaintRow(row(y), pixels.line(y), valueOf);
    });
  });
}
