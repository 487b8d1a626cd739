/*
 * Overwrites small connected areas of a disparity image in place. Building Areas cuts every row
 * into stretches of valid pixels, then joins stretches of adjacent rows in disjoint sets.
 * FillSmall adds up the pixels of each set and fills those that are small enough. Alikeness is
 * settled before the first fill, so filling cannot change which pixels belong together.
 */
#include "stereo/matching/speckles.h"

#include <vector>

#include "platform/disjoint_sets.h"
#include "stereo/disparity.h"

namespace Stereo {
namespace {

// Valid pixels of a row, each like the one before it.
struct Stretch {
  int begin, end;
};

template <class T>
class Areas {
 public:
  Areas(Plane<T> pixels, T invalid, float largestStep)
      : pixels_(pixels), holes_(invalid, 1), largestStep_(largestStep) {
    // The extra last entry stays kHole, which ends the scan in AddRow at the right edge without a
    // bounds check.
    std::vector<uint8_t> kinds(pixels.width + 1, kHole);
    for (int y = 0; y < pixels.height; ++y) AddRow(pixels.row(y), kinds.data());
    ThrowUnless(stretches_.size() <= UINT32_MAX, kOutOfMemory);
    sets_.Reset(stretches_.size());
    for (int y = 1; y < pixels.height; ++y) JoinToRowAbove(y);
  }

  void FillSmall(uint32_t largestSize, T value) {
    std::vector<size_t> sizes(stretches_.size());
    // Sizes count pixels, not stretches, and gather at the index that Find returns for the whole
    // set.
    for (size_t i = 0; i < sizes.size(); ++i)
      sizes[sets_.Find(i)] += stretches_[i].end - stretches_[i].begin;
    for (int y = 0; y < pixels_.height; ++y) {
      for (size_t i = rowStarts_[y]; i < rowStarts_[y + 1]; ++i) {
        if (sizes[sets_.Find(i)] <= largestSize)
          std::fill(pixels_.row(y) + stretches_[i].begin, pixels_.row(y) + stretches_[i].end,
                    value);
      }
    }
  }

 private:
  enum Kind : uint8_t { kHole, kStarts, kGoesOn };

  KERNEL_INLINE bool Alike(T a, T b) const { return std::abs(float(a) - b) <= largestStep_; }

  KERNEL void Classify(const T* row, uint8_t* kinds) const {
    const Holes<T> holes = holes_;
    const int width = pixels_.width;
    kinds[0] = holes(row[0]) ? kHole : kStarts;
    LANES for (int x = 1; x < width; ++x) {
      const bool goesOn = !holes(row[x - 1]) & Alike(row[x], row[x - 1]);
      // Relies on kGoesOn being kStarts plus one. With a largest step of 16, valid pixels 100,
      // 110, 140 become the stretches [0, 2) and [2, 3).
      kinds[x] = holes(row[x]) ? kHole : kStarts + goesOn;
    }
  }

  void AddRow(const T* row, uint8_t* kinds) {
    Classify(row, kinds);
    for (int x = 0; x < pixels_.width;) {
      const int begin = x++;
      if (kinds[begin] == kHole) continue;
      while (kinds[x] == kGoesOn) ++x;
      stretches_.push_back({begin, x});
    }
    rowStarts_.push_back(stretches_.size());
  }

  void JoinToRowAbove(int y) {
    const T *above = pixels_.row(y - 1), *row = pixels_.row(y);
    size_t upper = rowStarts_[y - 1], lower = rowStarts_[y];
    while (upper < rowStarts_[y] && lower < rowStarts_[y + 1]) {
      const Stretch a = stretches_[upper], b = stretches_[lower];
      const int end = std::min(a.end, b.end);
      int x = std::max(a.begin, b.begin);
      while (x < end && !Alike(above[x], row[x])) ++x;
      if (x < end) sets_.Join(upper, lower);
      // The stretch that ends first cannot meet any later one of the other row. With [0, 4) above
      // [2, 9), the upper index moves on, as the next upper stretch may still meet [2, 9).
      ++(a.end < b.end ? upper : lower);
    }
  }

  Plane<T> pixels_;
  Holes<T> holes_;
  float largestStep_;
  std::vector<Stretch> stretches_;
  std::vector<size_t> rowStarts_ = {0};
  DisjointSets sets_;
};

}  // namespace

template <class T>
void FilterSpeckles(Plane<T> disparity, T invalid,
                    const CorrespondenceFilterOptions_struct& filter) {
  // The range is given in pixels, so it is scaled to the units of the stored disparities.
  Areas<T>(disparity, invalid, float(filter.speckleRange) * kUnitsPerPixel)
      .FillSmall(uint32_t(filter.speckleWindowSize), invalid);
}

template void FilterSpeckles(Plane<int16_t>, int16_t, const CorrespondenceFilterOptions_struct&);
template void FilterSpeckles(Plane<float>, float, const CorrespondenceFilterOptions_struct&);

}  // namespace Stereo
