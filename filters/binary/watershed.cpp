// The image is flooded level by level from the top. At each level, the pixels beside higher ones
// come first, in raster order; the flood then runs over the plateaus next to them, and what it does
// not reach starts new zones.
#include "filters/binary/watershed.h"

#include <numeric>
#include <vector>

#include "filters/padded_plane.h"
#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "platform/services/images/pixel_types.h"

namespace {

// A cell holds a zone, a line, or what its pixel waits for. Pixels take their turns in the order of
// 2 x depth for those beside a higher pixel, and 2 x depth + 1 for the others; a cell that waits is
// the complement of its turn.
using Cell = int32_t;
constexpr Cell kLine = 0;
constexpr Cell kQueued = ~0, kFrame = ~0;  // no flood enters a pixel of an even turn

// In the order in which the flood goes on: the sides first.
constexpr Point_struct kNeighbours[] = {{0, -1}, {1, 0}, {0, 1},  {-1, 0},
                                        {1, -1}, {1, 1}, {-1, 1}, {-1, -1}};

template <int kCount>
class Flooding {
 public:
  // `depths` count down from the type's highest level.
  Flooding(const PaddedPlane<uint16_t>& depths, int levels)
      : cells_(depths.plane().width, depths.plane().height),
        sorted_(depths.plane().width, depths.plane().height, /*margin=*/0),
        ends_(2 * levels) {
    for (int i = 0; i < kCount; ++i) moves_[i] = cells_.Move(kNeighbours[i].x, kNeighbours[i].y);
    GiveTurns(depths, std::make_index_sequence<kCount>());
    SortByTurn();
  }

  // Returns the number of zones.
  Cell Run() {
    Cell zones = 0;
    for (size_t turn = 0; turn < ends_.size(); turn += 2) {
      const uint32_t begin = turn ? ends_[turn - 1] : 0, middle = ends_[turn];
      waiting_ = ~Cell(turn + 1);
      for (uint32_t i = begin; i < middle; ++i) {
        PrefetchAround(sorted_[std::min(i + kLookAhead, middle - 1)]);
        Assign(sorted_[i]);
      }
      DrainQueue([&](uint32_t place) { Assign(place); });
      for (uint32_t i = middle; i < ends_[turn + 1]; ++i) {
        if (cells_[sorted_[i]] == waiting_) StartZone(sorted_[i], ++zones);
      }
    }
    return zones;
  }

  Plane<const Cell> labels() const { return cells_.plane(); }

 private:
  static constexpr uint32_t kLookAhead = 16;

  template <size_t... kIndex>
  void GiveTurns(const PaddedPlane<uint16_t>& depths, std::index_sequence<kIndex...>) {
    const auto waiting = [](uint16_t own, auto... around) {
      return ~Cell(2 * own + ((around >= own) & ...));
    };
    const Plane<Cell> inner = cells_.plane();
    ParallelMapPixels(inner, waiting, depths.plane(),
                      depths.Shifted(kNeighbours[kIndex].x, kNeighbours[kIndex].y)...);
    for (int y : {-1, inner.height}) std::fill_n(&inner(-1, y), inner.width + 2, kFrame);
    for (int y = 0; y < inner.height; ++y) inner(-1, y) = inner(inner.width, y) = kFrame;
  }

  void SortByTurn() {
    uint32_t *const ends = ends_.data(), *const sorted = sorted_.cells();
    for (int y = 0; y < labels().height; ++y) {
      for (const Cell cell : labels().line(y)) ++ends[~cell];
    }
    std::exclusive_scan(ends_.begin(), ends_.end(), ends, 0u);
    for (int y = 0; y < labels().height; ++y) {
      uint32_t place = cells_.PlaceOf(0, y);
      for (const Cell cell : labels().line(y)) sorted[ends[~cell]++] = place++;
    }
  }

  void PrefetchAround(uint32_t place) const {
    for (const uint32_t move : {moves_[0], 0u, moves_[2]})
      __builtin_prefetch(&cells_[place + move]);
  }

  // First in, first out; `visit` may add places.
  template <class Visit>
  void DrainQueue(Visit visit) {
    while (!queue_.empty()) {
      taken_.swap(queue_);
      queue_.clear();
      for (size_t i = 0; i < taken_.size(); ++i) {
        PrefetchAround(taken_[std::min(i + kLookAhead, taken_.size() - 1)]);
        visit(taken_[i]);
      }
    }
  }

  void Claim(uint32_t place, Cell mark) {
    for (const uint32_t move : moves_) {
      if (cells_[place + move] != waiting_) continue;
      cells_[place + move] = mark;
      queue_.push_back(place + move);
    }
  }

  void StartZone(uint32_t first, Cell zone) {
    cells_[first] = zone;
    Claim(first, zone);
    DrainQueue([&](uint32_t place) { Claim(place, zone); });
  }

  // A pixel joins the zone beside it. Beside two zones, or beside lines alone, it is a line.
  void Assign(uint32_t place) {
    Cell highest = kLine;
    uint32_t belowLowest = UINT32_MAX;  // lines and cells that wait read as large
    bool opens = false;
    for (const uint32_t move : moves_) {
      const Cell cell = cells_[place + move];
      highest = std::max(highest, cell);
      belowLowest = std::min(belowLowest, uint32_t(cell) - 1);
      opens |= cell == waiting_;
    }
    cells_[place] = belowLowest + 1 == uint32_t(highest) ? highest : kLine;
    if (opens) Claim(place, kQueued);
  }

  PaddedPlane<Cell> cells_;
  PaddedPlane<uint32_t> sorted_;
  std::vector<uint32_t> ends_;  // of each turn in sorted_
  std::array<uint32_t, kCount> moves_;
  std::vector<uint32_t> queue_, taken_;
  Cell waiting_ = 0;  // marks the plateau pixels of the present level
};

// The outermost pixels repeat their neighbours.
void WriteLabels(Plane<const Cell> labels, GRImage_struct* destination) {
  ForIntegerType(
      destination->type, [&]<class P, class T = ValueOf<P>>(P) {
        const Plane<T> out = WritablePixelsOf<P>(destination);
        ParallelMapPixels(
            out.part(1, 1, labels.width, labels.height),
            [](Cell cell) { return Saturate<T>(cell); }, labels);
        for (int y = 1; y <= labels.height; ++y)
          out(0, y) = out(1, y), out(labels.width + 1, y) = out(labels.width, y);
        std::ranges::copy(out.line(1), out.row(0));
        std::ranges::copy(out.line(labels.height), out.row(labels.height + 1));
      });
}

// Without the outermost pixels, which count as deep as can be.
PaddedPlane<uint16_t> DepthsOf(const GRImage_struct* source) {
  PaddedPlane<uint16_t> depths(source->width - 2, source->height - 2);
  const Plane<uint16_t> inner = depths.plane();
  std::fill_n(depths.cells(), size_t(source->width) * source->height, UINT16_MAX);
  ForIntegerType(
      source->type, [&]<class P, class T = ValueOf<P>>(P) {
        ParallelMapPixels(
            inner, [](T pixel) { return uint16_t(kHighest<T> - pixel); },
            PixelsOf<P>(source).part(1, 1, inner.width, inner.height));
      });
  return depths;
}

}  // namespace

Status WatershedTransformImpl(const GRImage_struct* source, GRImage_struct* destination,
                              bool eightConnected, int32_t& zoneCount) {
  return StatusOf([&] {
    ThrowUnless(source && destination, kNotAnImage);
    ThrowUnless(IsInteger(source->type), kTypeNotSupported);
    ThrowUnless(IsInteger(destination->type), kTypesDiffer);
    ThrowUnless(source->width >= 3 && source->height >= 3, kNoPixels);

    const int levels = 1 << 8 * BytesPerPixel(source->type);
    const auto flood = [&](auto flooding) {
      const Cell zones = flooding.Run();
      PrepareDestination(source, destination);
      WriteLabels(flooding.labels(), destination);
      ForgetDeepGreys(destination);
      zoneCount = zones;
    };
    if (eightConnected) return flood(Flooding<8>(DepthsOf(source), levels));
    flood(Flooding<4>(DepthsOf(source), levels));
  });
}
