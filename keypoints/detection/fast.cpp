// The segment test. Every pixel gets its score, without a branch: whole vectors of them cost less
// than deciding which pixels need one.
#include <bit>
#include <cstring>

#include "keypoints/detection/search_window.h"
#include "platform/services/regions/rectangles.h"

namespace Detection {
namespace {

constexpr int kRadius = 3, kCirclePixels = 16;
constexpr Point_struct kFastCircleOffsets[kCirclePixels] = {
    {0, 3},  {1, 3},   {2, 2},   {3, 1},   {3, 0},  {3, -1}, {2, -2}, {1, -3},
    {0, -3}, {-1, -3}, {-2, -2}, {-3, -1}, {-3, 0}, {-3, 1}, {-2, 2}, {-1, 3}};
constexpr size_t kMostKeypoints = 65536;

// A pixel's mark is 0 if it is no corner, and otherwise its score plus `lift`.
template <class T>
using MarkOf = std::make_unsigned_t<T>;

struct Marking {
  int threshold, highestScore;
  int lift;  // 1 where a score can be 0
};

Marking MarkingFor(const GRImage_struct* image, int32_t threshold) {
  int maxValue = UINT8_MAX;
  if (image->type != OVRA_IMAGE_U8) {
    maxValue = image->type == OVRA_IMAGE_I16 ? 32768 : UINT16_MAX;
    if (const uint32_t depth = std::min(BitDepthOf(image), 16u)) maxValue = (1 << depth) - 1;
  }
  // Scores stay below the highest value, unless the threshold allows no other.
  return {std::max(threshold, 0), threshold < maxValue ? maxValue - 1 : maxValue, threshold <= 0};
}

// The `outer` extreme, over all arcs of nine pixels, of an arc's `inner` extreme. Two arcs that
// follow each other share eight pixels.
template <class T>
KERNEL_INLINE T BestArc(const T (&circle)[kCirclePixels], T best, auto inner, auto outer) {
  constexpr int kPairs = kCirclePixels / 2;
  T twos[kPairs], fours[kPairs];
#pragma GCC unroll 8
  for (int i = 0; i < kPairs; ++i) twos[i] = inner(circle[2 * i], circle[2 * i + 1]);
#pragma GCC unroll 8
  for (int i = 0; i < kPairs; ++i) fours[i] = inner(twos[i], twos[(i + 1) % kPairs]);
#pragma GCC unroll 8
  for (int i = 0; i < kPairs; ++i) {
    const T eight = inner(fours[i], fours[(i + 2) % kPairs]);
    const T ninth =
        outer(circle[(2 * i + 15) % kCirclePixels], circle[(2 * i + 8) % kCirclePixels]);
    best = outer(best, inner(eight, ninth));
  }
  return best;
}

constexpr auto kLower = [](auto a, auto b) { return a < b ? a : b; };
constexpr auto kHigher = [](auto a, auto b) { return a < b ? b : a; };

// The largest threshold that the pixel passes, or 0.
template <class T>
KERNEL_INLINE MarkOf<T> ArcContrast(const T* centre, std::ptrdiff_t step) {
  T circle[kCirclePixels];
#pragma GCC unroll 16
  for (int i = 0; i < kCirclePixels; ++i)
    circle[i] = centre[kFastCircleOffsets[i].y * step + kFastCircleOffsets[i].x];
  return kHigher(MarkOf<T>(BestArc(circle, *centre, kLower, kHigher) - *centre),
                 MarkOf<T>(*centre - BestArc(circle, *centre, kHigher, kLower)));
}

// Pixels are taken in blocks, so that few are left to scalar code; the last block overlaps.
constexpr int kBlock = 64;

template <class T>
KERNEL __attribute__((flatten)) void MarkCorners(Plane<const T> centres, int y, Marking marking,
                                                 MarkOf<T>* marks) {
  using Mark = MarkOf<T>;
  const Mark threshold = marking.threshold, highest = marking.highestScore, lift = marking.lift;
  const int count = std::min(centres.width, kBlock);
  for (int next = 0; next < centres.width; next += kBlock) {
    const int left = std::min(next, centres.width - count);
    const T* pixels = &centres(left, y);
    Mark* block = marks + left;
    LANES for (int x = 0; x < count; ++x) {
      const Mark contrast = ArcContrast(pixels + x, centres.step);
      block[x] = contrast >= threshold ? Mark(kLower(contrast, highest) + lift) : Mark{0};
    }
  }
}

template <class Mark>
KERNEL __attribute__((flatten)) void KeepPeaks(const Mark* above, const Mark* middle,
                                               const Mark* below, int count, Mark* peaks) {
  LANES for (int x = 0; x < count; ++x) {
    const auto column = [&](int at) { return kHigher(kHigher(above[at], below[at]), middle[at]); };
    const Mark rival = kHigher(kHigher(column(x - 1), column(x + 1)), kHigher(above[x], below[x]));
    peaks[x] = middle[x] > rival ? middle[x] : Mark{0};
  }
}

// `marks` goes on with zeros to the end of a block.
template <class Mark>
void AppendMarked(const Mark* marks, int count, int y, int lift, Corners& corners) {
  constexpr int kBits = 8 * sizeof(Mark), kPerWord = 64 / kBits;
  for (int left = 0; left < count; left += kPerWord) {
    uint64_t word;
    std::memcpy(&word, marks + left, sizeof word);
    while (word) {
      const int lane = std::countr_zero(word) / kBits, x = left + lane;
      corners.push_back({{double(x + kRadius), double(y + kRadius)}, double(marks[x] - lift)});
      word &= ~(uint64_t{kHighest<Mark>} << lane * kBits);
    }
  }
}

template <class T>
Corners SearchRows(Plane<const T> centres, int begin, int end, Marking marking, bool suppresses) {
  using Mark = MarkOf<T>;
  const int width = DivideRoundingUp(centres.width, kBlock) * kBlock;
  const size_t step = size_t(width) + kBlock;  // with zeros on either side of each row
  std::vector<Mark> rows(kBlock + 4 * step);
  Mark *above = &rows[kBlock], *middle = above + step, *below = middle + step;
  Mark* const peaks = below + step;
  const auto moveDownTo = [&](int y) {
    std::swap(above, middle);
    std::swap(middle, below);
    if (y + 1 >= 0 && y + 1 < centres.height)
      MarkCorners(centres, y + 1, marking, below);
    else
      std::fill_n(below, width, 0);
  };
  moveDownTo(begin - 2);
  moveDownTo(begin - 1);
  Corners corners;
  for (int y = begin; y < end && corners.size() < kMostKeypoints; ++y) {
    moveDownTo(y);
    if (suppresses) KeepPeaks(above, middle, below, width, peaks);
    AppendMarked(suppresses ? peaks : middle, centres.width, y, marking.lift, corners);
  }
  return corners;
}

}  // namespace

Corners DetectFastCorners(const GRImage_struct* image, const ROI_struct* roi, int32_t threshold,
                          bool nonMaxSuppression) {
  constexpr size_t kWorkPerByte = 4;
  const RectBounds window = SearchWindow(image, roi, /*inset=*/0);
  const RectBounds inner{window.left + kRadius, window.top + kRadius, window.right - kRadius,
                         window.bottom - kRadius};
  Corners corners;
  ForIntegerType(image->type, [&]<class P>(P) {
    if (IsEmpty(inner) || threshold > kHighest<MarkOf<ValueOf<P>>>) return;
    const auto centres = PartOf(PixelsOf<P>(image), inner);
    const Marking marking = MarkingFor(image, threshold);
    corners = SearchInBands(centres.height, kWorkPerByte * centres.line(0).size_bytes(),
                            [&](int begin, int end) {
                              return SearchRows(centres, begin, end, marking, nonMaxSuppression);
                            });
  });
  corners.resize(std::min(corners.size(), kMostKeypoints));
  LeaveSearchWindow(window, roi, corners);
  return corners;
}

}  // namespace Detection
