// A pixel goes one erosion after the first pixel under its element, so its distance is 1 more than
// the least of theirs. Sweeps down and up lower the distances until that holds: for the usual
// elements the first two settle it, however thick the particles are.
#include "filters/morphology/simple_distance.h"

#include <cstring>

#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "platform/services/images/pixel_types.h"

namespace {

// The largest value a byte holds; greater distances are stored as this one.
constexpr int kFarthest = 255;

// Works in place on a plane it does not own. The caller sets background to 0 and the rest to
// kFarthest before the first sweep; from then on values only fall, so repeated sweeps come to an
// end.
class DistanceSweeps {
 public:
  DistanceSweeps(Plane<uint8_t> distances, const StructuringElement& element)
      : distances_(distances), before_(distances.width), copy_(distances.width) {
    const Footprint footprint(element);
    for (int parity : {0, 1}) {
      const auto cells = footprint.OnRow(parity);
      for (int y = 0; y < cells.height; ++y) {
        for (int x = 0; x < cells.width; ++x) {
          if (cells(x, y)) moves_[parity].push_back({x - cells.width / 2, y - cells.height / 2});
        }
      }
    }
  }

  // Whether anything has changed.
  bool Sweep(bool downwards) {
    bool changed = false;
    // Rows lowered earlier in a sweep feed the later ones, so a distance can cross the whole image
    // in one sweep. The |= still visits each row after a change.
    for (int i = 0; i < distances_.height; ++i)
      changed |= LowerRow(downwards ? i : distances_.height - 1 - i);
    return changed;
  }

 private:
  bool LowerRow(int y) {
    uint8_t* const row = distances_.row(y);
    std::memcpy(before_.data(), row, before_.size());
    for (const auto [dx, dy] : moves_[y % 2]) {
      // Past the top or bottom the edge row stands in. From row 0, a move with dy = -1 lands on
      // row 0 again and is left to the second loop.
      const int other = std::clamp(y + dy, 0, distances_.height - 1);
      if (other != y) Lower(row, distances_.row(other), dx, 1);
    }
    // Moves along the row come last, so that they also spread what the other rows have just given.
    for (const auto [dx, dy] : moves_[y % 2]) {
      if (dx != 0 && std::clamp(y + dy, 0, distances_.height - 1) == y) LowerAlongRow(row, dx);
    }
    return std::memcmp(before_.data(), row, before_.size()) != 0;
  }

  // Takes the move any number of times, by doubling it.
  void LowerAlongRow(uint8_t* row, int dx) {
    // The passes take 1, 2, 4 up to 128 steps, together 255. With dx = 1, the row 255 255 255 0
    // becomes 255 255 1 0, then 3 2 1 0; the pass of 4 changes nothing and ends the loop.
    for (int times = 1; times < kFarthest; times *= 2) {
      std::memcpy(copy_.data(), row, copy_.size());
      Lower(row, copy_.data(), int64_t{dx} * times, uint8_t(times));
      if (std::memcmp(copy_.data(), row, copy_.size()) == 0) return;
    }
  }

  // row[x] = min(row[x], other[x + dx] + cost), where the ends of `other` go on for ever.
  void Lower(uint8_t* row, const uint8_t* other, int64_t dx, uint8_t cost) const {
    // Capping before the addition keeps the sum within a byte: 250 at cost 16 becomes 239 + 16 =
    // 255, where a plain sum would wrap to 10.
    const auto lower = [cost, last = uint8_t(kFarthest - cost)](uint8_t own, uint8_t given) {
      return std::min(own, uint8_t(std::min(given, last) + cost));
    };
    const int width = distances_.width;
    // Cells before `first` would read left of the row, cells from `end` on right of it. At width
    // 10, dx = -3 gives 3 and 10, and dx = 4 gives 0 and 6.
    const int first = int(std::clamp<int64_t>(-dx, 0, width));
    const int end = int(std::clamp<int64_t>(width - dx, 0, width));
    for (int x = 0; x < first; ++x) row[x] = lower(row[x], other[0]);
    for (int x = end; x < width; ++x) row[x] = lower(row[x], other[width - 1]);
    // The move is at least as long as the row, so the end cells have served every pixel and no
    // span is left to map.
    if (first == end) return;
    const Plane<uint8_t> part{row + first, 0, end - first, 1};
    MapPixels(part, lower, part, Plane<const uint8_t>{other + first + dx, 0, part.width, 1});
  }

  Plane<uint8_t> distances_;
  std::vector<Point_struct> moves_[2];  // of even and odd rows
  std::vector<uint8_t> before_, copy_;
};

bool HasBackground(Plane<const uint8_t> pixels) {
  for (int y = 0; y < pixels.height; ++y) {
    if (std::memchr(pixels.row(y), 0, pixels.width)) return true;
  }
  return false;
}

void FillFramesFromEdge(Plane<uint8_t> pixels) {
  for (int y = 0; y < pixels.height; ++y) {
    // Counts from the nearest edge, starting at 1: in a 5 x 4 image, pixel (2, 1) gets min(3, 3,
    // 2) = 2.
    const int limit = std::min({y + 1, pixels.height - y, kFarthest});
    for (int x = 0; x < pixels.width; ++x)
      pixels(x, y) = uint8_t(std::min({x + 1, pixels.width - x, limit}));
  }
}

}  // namespace

Status SimpleDistanceImpl(const GRImage_struct* source, GRImage_struct* destination,
                          const StructuringElement& element) {
  return StatusOf([&] {
    ThrowUnless(source && destination, kNotAnImage);
    ThrowUnless(source->type == OVRA_IMAGE_U8, kTypeNotSupported);
    ThrowUnless(element.reach() <= source->border, kBorderTooSmall);
    ThrowUnless(destination->type == source->type, kTypesDiffer);
    PrepareDestination(source, destination);
    if (!HasPixels(source)) return;

    const auto distances = WritablePixelsOf<PixelU8>(destination);
    // Without any background the sweeps would have no 0 to start from and leave 255 everywhere.
    if (!HasBackground(PixelsOf<PixelU8>(source))) return FillFramesFromEdge(distances);
    if (!element.HasPositions(3)) return ThrowIfError(CopyImagePixels(source, destination));
    DistanceSweeps sweeps(distances, element);
    ParallelMapPixels(
        distances, [](uint8_t pixel) { return uint8_t(pixel ? kFarthest : 0); },
        PixelsOf<PixelU8>(source));
    // One sweep without a change is enough to stop, because each row then already agrees with all
    // the rows it reads.
    for (bool downwards = true; sweeps.Sweep(downwards);) downwards = !downwards;
  });
}
