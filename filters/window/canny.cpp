#include "filters/window/canny.h"

#include <array>
#include <cmath>
#include <cstring>
#include <mutex>
#include <vector>

#include "filters/cells.h"
#include "filters/padded_plane.h"
#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "platform/kernels/window.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/rectangles.h"

namespace {

constexpr int kLargestWindow = 257;
constexpr int kBins = 256;
// Of a pixel, in the bytes of ParallelRows.
constexpr size_t kCostOfRidge = 64, kCostOfCounting = 8, kCostOfFollowing = 8;

// A cell of the ridge map holds the gradient's magnitude, and this bit where that is a maximum
// across the edge.
constexpr uint16_t kRidge = 0x8000, kMagnitude = 0x7FFF;
// The edge map while edges are followed.
constexpr uint8_t kWeak = 1, kStrong = 2;

// Of four times the normal distribution and of its derivative. Each tap is the mean of the curve
// over its pixel.
struct Taps {
  Taps(double sigma, int size) {
    constexpr int kSamples = 11;
    constexpr double kRootOfTwoPi = 2.5066282931;  // results depend on these very decimals
    const double amplitude = 4.0 / (sigma * kRootOfTwoPi), variance = sigma * sigma;
    for (int offset = -size / 2; offset <= size / 2; ++offset) {
      double bell = 0, slope = 0, u = offset - 0.5;
      for (int i = 0; i < kSamples; ++i, u += 0.1) {
        const double height = std::exp(-u * u / (2 * variance));
        bell += amplitude * height;
        slope += -(amplitude / variance) * u * height;
      }
      gaussian.push_back(bell / kSamples);
      derivative.push_back(slope / kSamples);
    }
  }

  std::vector<double> gaussian, derivative;
};

enum class Along { kRow, kColumn };

template <class Out>
void Filter(Plane<const double> in, Plane<Out> out, std::span<const double> weights, Along along) {
  const int size = int(weights.size());
  const auto line =
      TableOf(weights.data(), along == Along::kRow ? size : 1, along == Along::kRow ? 1 : size);
  FoldWindows(
      in, out, TapsOf<double>(line, in.step, ZeroWeights::kKeep), 0.0,
      [](double sum, double pixel, double weight) { return sum + pixel * weight; },
      [](double sum) { return Out(int32_t(LimitedTo<int16_t>(sum))); });
}

// The magnitudes on both sides of a pixel are interpolated between a side and a corner neighbour.
// Masks choose them, since the compiler would turn so many conditions into branches. Where both
// sides are as high as the pixel, the last bits of the two weights decide.
constexpr auto kRidgeCell = [](int gx, int gy, int upLeft, int up, int upRight, int left,
                               int centre, int right, int downLeft, int down, int downRight) {
  const auto choose = [](int mask, int ifSet, int ifClear) {
    return (ifSet & mask) | (ifClear & ~mask);
  };
  const int across = std::abs(gx), along = std::abs(gy), isAcross = -(across >= along);
  const double length = std::max(centre, 1);
  // With std::max and std::min, the compiler would make three divisions of these two.
  const double major = choose(isAcross, across, along) / length;
  const double minor = choose(isAcross, along, across) / length;
  const auto rise = [&](int toRight, int toBelow) {
    const int side = choose(isAcross, choose(toRight, right, left), choose(toBelow, down, up));
    const int corner =
        choose(toBelow, choose(toRight, downRight, downLeft), choose(toRight, upRight, upLeft));
    return (side - centre) * major + (corner - side) * minor;
  };
  const bool isRidge = (rise(gx >> 31, gy >> 31) < 0) & (rise(~gx >> 31, ~gy >> 31) <= 0);
  return centre | isRidge * kRidge;
};

// Works on tiles, so that all steps stay in the cache.
class RidgeFinder {
 public:
  RidgeFinder(Plane<const uint8_t> image, const Taps& taps)
      : image_(image),
        taps_(taps),
        reach_(int(taps.gaussian.size()) / 2),
        grey_(kWidth + DivideRoundingUp(2 * reach_, 8) * 8, kHeight + 2 * reach_, /*margin=*/0),
        smooth_(grey_.plane().width, grey_.plane().height, /*margin=*/0),
        results_(kWidth, 3 * kHeight, /*margin=*/0) {}

  void Run(Plane<uint16_t> ridges, int begin, int end) {
    for (int top = begin, height; top < end; top += height) {
      height = std::min(kHeight - 2, end - top);
      for (int left = 0, width; left < ridges.width; left += width) {
        width = std::min(kWidth - 2, ridges.width - left);
        RunTile(left - 1, top - 1, ridges.part(left, top, width, height));
      }
    }
  }

 private:
  // Of a tile, with the ring of neighbours around it. Its rows start on cache lines.
  static constexpr int kWidth = 256, kHeight = 64;

  void RunTile(int left, int top, Plane<uint16_t> out) {
    const int width = out.width + 2, height = out.height + 2, more = 2 * reach_;
    const Plane<double> grey = grey_.plane().part(0, 0, width + more, height + more);
    const Plane<double> smooth = smooth_.plane().part(0, 0, grey.width, grey.height);
    const auto result = [&](int i) { return results_.plane().part(0, i * kHeight, width, height); };
    const Plane<int32_t> gx = result(0), gy = result(1), magnitudes = result(2);

    Load(left - reach_, top - reach_, grey);
    Filter(grey.rows(reach_, grey.height), smooth.rows(0, height), taps_.gaussian, Along::kColumn);
    Filter(smooth.part(reach_, 0, width, height), gx, taps_.derivative, Along::kRow);
    Filter(grey.part(reach_, 0, width, grey.height), smooth.part(0, 0, width, grey.height),
           taps_.gaussian, Along::kRow);
    Filter(smooth.part(0, reach_, width, height), gy, taps_.derivative, Along::kColumn);
    const auto length = [](double x, double y) {
      return std::min<int32_t>(int32_t(std::sqrt(x * x + y * y)), kMagnitude);
    };
    MapPixels(magnitudes, length, gx, gy);
    const auto at = [&](int x, int y) { return magnitudes.part(x, y, out.width, out.height); };
    // Cells of 16 bits would make the compiler take more pixels at a time than registers hold.
    const Plane<int32_t> cells = gx.part(1, 1, out.width, out.height);
    MapPixels(cells, kRidgeCell, cells, gy.part(1, 1, out.width, out.height), at(0, 0), at(1, 0),
              at(2, 0), at(0, 1), at(1, 1), at(2, 1), at(0, 2), at(1, 2), at(2, 2));
    MapPixels(
        out, [](int32_t cell) { return uint16_t(cell); }, cells);
  }

  // Beyond the image lie its nearest pixels.
  void Load(int left, int top, Plane<double> grey) const {
    const int first = std::max(-left, 0), end = std::min(grey.width, image_.width - left);
    for (int y = 0; y < grey.height; ++y) {
      const int row = std::clamp(top + y, 0, image_.height - 1);
      MapPixels(
          grey.part(first, y, end - first, 1), [](uint8_t pixel) { return double(pixel); },
          image_.part(left + first, row, end - first, 1));
      std::fill_n(grey.row(y), first, image_(0, row));
      std::fill_n(grey.row(y) + end, grey.width - end, image_(image_.width - 1, row));
    }
  }

  Plane<const uint8_t> image_;
  const Taps& taps_;
  int reach_;
  PaddedPlane<double> grey_, smooth_;
  PaddedPlane<int32_t> results_;
};

// The magnitude below which `fraction` of the pixels lie, rounded up to a bin.
double HighThreshold(Plane<const uint16_t> ridges, double fraction) {
  std::vector<uint64_t> counts;
  std::mutex mutex;
  ParallelRows(ridges.height, ridges.width * kCostOfCounting, [&](int begin, int end) {
    std::vector<uint64_t> part(kMagnitude + 1);
    for (int y = begin; y < end; ++y) {
      for (const uint16_t cell : ridges.line(y)) ++part[cell & kMagnitude];
    }
    const std::lock_guard lock(mutex);
    if (counts.empty()) return counts.swap(part);
    for (size_t i = 0; i < part.size(); ++i) counts[i] += part[i];
  });
  int largest = kMagnitude;
  while (counts[largest] == 0) --largest;
  const double wanted = std::min(fraction, 1.0) * (double(ridges.width) * ridges.height);
  if (!(wanted > 0)) return 0;
  int magnitude = 0;
  for (uint64_t below = counts[0]; double(below) < wanted;) below += counts[++magnitude];
  return double(largest) / kBins * (magnitude * kBins / (largest + 1) + 1);
}

// Makes the weak pixels beside strong ones strong, and goes on from those that lie in `reach`, some
// rows of the map.
class EdgeFollower {
 public:
  EdgeFollower(Plane<uint8_t> map, Plane<uint8_t> reach)
      : map_(map),
        first_(reach.first),
        end_(reach.row(reach.height)),
        around_{-map.step - 1, -map.step, -map.step + 1, -1, 1,
                map.step - 1,  map.step,  map.step + 1},
        starts_(map.width) {}

  // Starts at the strong pixels of one row. Few of them have weak neighbours.
  void FollowFrom(int y) {
    const auto isStart = [](uint8_t pixel, auto... around) {
      return uint8_t((pixel == kStrong) & ((around == kWeak) | ...));
    };
    const auto at = [&](int dx, int dy) { return map_.part(dx, y + dy, map_.width, 1); };
    MapPixels(Plane<uint8_t>{starts_.data(), 0, map_.width, 1}, isStart, at(0, 0), at(-1, -1),
              at(0, -1), at(1, -1), at(-1, 0), at(1, 0), at(-1, 1), at(0, 1), at(1, 1));
    const uint8_t *start = starts_.data(), *const end = start + starts_.size();
    for (; (start = static_cast<const uint8_t*>(std::memchr(start, true, end - start))); ++start)
      SpreadFrom(map_.row(y) + (start - starts_.data()));
    // In the order in which they joined, so that the processor need not wait for one to begin the
    // next.
    for (size_t i = 0; i < count_; ++i) {
      if (joined_[i] >= first_ && joined_[i] < end_) SpreadFrom(joined_[i]);
    }
    count_ = 0;
  }

 private:
  // Writes to every neighbour, since the processor could not guess which of them are weak.
  void SpreadFrom(uint8_t* pixel) {
    if (joined_.size() < count_ + around_.size()) joined_.resize(2 * (count_ + around_.size()));
    uint8_t** end = &joined_[count_];
    for (const std::ptrdiff_t offset : around_) {
      const bool joins = pixel[offset] == kWeak;
      *end = pixel + offset;
      end += joins;
      pixel[offset] += joins * (kStrong - kWeak);
    }
    count_ = end - joined_.data();
  }

  Plane<uint8_t> map_;
  uint8_t *first_, *end_;
  std::array<std::ptrdiff_t, 8> around_;
  std::vector<uint8_t> starts_;
  std::vector<uint8_t*> joined_;
  size_t count_ = 0;
};

// Makes the weak pixels that are joined to strong ones strong.
void FollowEdges(Plane<uint8_t> map) {
  std::vector<uint8_t> waits(map.height);
  ParallelRows(map.height, map.width * kCostOfFollowing, [&](int begin, int end) {
    // Edges in the first and last row of a band reach into its neighbours, so they wait.
    waits[begin] = waits[end - 1] = true;
    EdgeFollower follower(map, map.rows(begin + 1, end - 1));
    for (int y = begin + 1; y < end - 1; ++y) follower.FollowFrom(y);
  });
  EdgeFollower follower(map, map);
  for (int y = 0; y < map.height; ++y) {
    if (waits[y]) follower.FollowFrom(y);
  }
}

// In the map, which has a margin of 0, the edges become kStrong.
void FindEdges(Plane<const uint16_t> ridges, Plane<uint8_t> map, double high, double ratio) {
  const int strongFrom = kRidge + int(high), weakAbove = kRidge + Saturate<int16_t>(high * ratio);
  const auto grade = [=](uint16_t cell) {
    const uint8_t ifRidge = cell >= strongFrom ? kStrong : kWeak * (cell > weakAbove);
    return cell < kRidge ? uint8_t{0} : ifRidge;
  };
  ParallelMapPixels(map, grade, ridges);
  FollowEdges(map);
}

}  // namespace

Status CannyEdgeFilterImpl(const GRImage_struct* source, GRImage_struct* destination, double sigma,
                           double upperThreshold, double lowerThreshold, int windowSize) {
  return StatusOf([&] {
    ThrowUnless(source && destination, kNotAnImage);
    ThrowUnless(source->type == OVRA_IMAGE_U8, kTypeNotSupported);
    ThrowUnless(destination->type == source->type, kTypesDiffer);
    ThrowUnless(windowSize % 2 != 0, kWindowSizeNotOdd);
    ThrowUnless(windowSize >= 1 && windowSize <= kLargestWindow, kBadKernelSize);
    ThrowUnless(sigma > 0, kInternalError);

    const Taps taps(sigma, windowSize);
    const AutoGRImage ridgeImage(OVRA_IMAGE_U16, source->width, source->height);
    const auto ridges = WritablePixelsOf<PixelU16>(ridgeImage);
    // The first column and row and the last two hold no edges.
    const RectBounds inside =
        Intersection(BoundsOf(source), {1, 1, source->width - 2, source->height - 2});
    ParallelRows(IsEmpty(inside) ? 0 : ridges.height, ridges.width * kCostOfRidge,
                 [&](int begin, int end) {
                   RidgeFinder(PixelsOf<PixelU8>(source), taps).Run(ridges, begin, end);
                 });

    const PaddedPlane<uint8_t> map(inside.right - inside.left, inside.bottom - inside.top);
    if (!IsEmpty(inside)) {
      FindEdges(PartOf(ridges, inside), map.plane(), HighThreshold(ridges, upperThreshold),
                lowerThreshold);
    }

    PrepareDestination(source, destination);
    ForPartsAround(inside, BoundsOf(source), [&](const RectBounds& part) {
      const uint8_t noEdge = 0;
      ThrowIfError(FillImageRect(destination, part, &noEdge));
    });
    ParallelMapPixels(
        PartOf(WritablePixelsOf<PixelU8>(destination), inside),
        [](uint8_t pixel) { return pixel == kStrong ? uint8_t{255} : uint8_t{0}; }, map.plane());
  });
}
