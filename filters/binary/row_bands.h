// Fronts that spread from pixel to pixel, in bands of rows that advance side by side. Meanwhile a
// band writes to its own rows alone. The pixels of its first and last row reach into its
// neighbours, so they wait until all bands have done the others.
#pragma once

#include <algorithm>
#include <vector>

#include "filters/padded_plane.h"
#include "frame/parallel.h"

// Front is what a band knows of its part of the front.
template <class Front>
class RowBands {
 public:
  struct Band : Front {
    int begin = 0, end = 0;  // rows

    // Whether no neighbour of the pixel lies in another band.
    bool Encloses(uint32_t place) const { return place - firstInner < innerPlaces; }

   private:
    friend RowBands;
    uint32_t firstInner = 0, innerPlaces = 0;
  };

  // For places in planes of this size and margin.
  template <class T>
  explicit RowBands(const PaddedPlane<T>& plane) {
    constexpr int kLeastRows = 16;
    // A front in an image of less than a million pixels is too short to be shared out.
    const auto [first, step, width, rows] = plane.plane();
    const int cores = IsWorthSpreading(rows, width) ? int(GetNumCores()) : 1;
    const int wanted = cores > 1 ? kBandsPerCore * cores : 1;
    rowsOfBand_ = std::max((rows - 1) / wanted + 1, kLeastRows);
    bands_.resize((rows - 1) / rowsOfBand_ + 1);
    int next = 0;
    for (Band& band : bands_) {
      band.begin = next;
      band.end = next = std::min(next + rowsOfBand_, rows);
      // Beyond the first and the last row of all lies the margin, which belongs to nobody else.
      const int firstInner = band.begin > 0 ? band.begin + 1 : 0;
      const int endInner = band.end < rows ? band.end - 1 : rows;
      if (endInner <= firstInner) continue;
      band.firstInner = plane.PlaceOf(0, firstInner);
      band.innerPlaces = plane.PlaceOf(0, endInner) - band.firstInner;
    }
  }

  auto begin() { return bands_.begin(); }
  auto end() { return bands_.end(); }
  Band& WithRow(int y) { return bands_[y / rowsOfBand_]; }

  // Calls advance(band) for each, on all cores where so much work repays it: `bytes` is that of
  // ParallelRows for all bands together.
  template <class Body>
  void Advance(size_t bytes, const Body& advance) {
    const auto part = [&](size_t begin, size_t end) {
      for (size_t i = begin; i < end; ++i) advance(bands_[i]);
    };
    if (!IsWorthSpreading(int(bands_.size()), bytes / bands_.size())) return part(0, bands_.size());
    ThrowIfError(ParallelFor(bands_.size(), WorkClass::kGeneral, part, kBandsPerCore));
  }

 private:
  static constexpr int kBandsPerCore = 2;  // as some have more to do than others

  std::vector<Band> bands_;
  int rowsOfBand_;
};
