// Eight passes take turns; each deletes at once all pixels whose neighbourhood has its pattern.
// A pixel is looked at again only when its neighbourhood has changed.
#include "filters/binary/skeleton.h"

#include <bit>
#include <climits>
#include <cstring>

#include "filters/binary/row_bands.h"
#include "filters/padded_plane.h"
#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "platform/kernels/runs.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/runtime/large_lists.h"

namespace {

// A neighbourhood is nine bits:  6 3 0
//                                7 4 1
//                                8 5 2
constexpr int BitAt(int dx, int dy) { return 1 << (4 - 3 * dx + dy); }
constexpr int kCentre = BitAt(0, 0), kSolid = 511, kPasses = 8;

struct Pattern {
  int object, background;
};
constexpr Pattern kConnectedPatterns[] = {{308, 73}, {432, 11}, {464, 7},  {216, 38},
                                          {89, 292}, {27, 416}, {23, 448}, {54, 200}};
constexpr Pattern kLoosePatterns[] = {{464, 2},  {216, 4}, {89, 32}, {27, 256},
                                      {23, 128}, {54, 64}, {308, 8}, {432, 1}};
constexpr int kLineEnds[] = {16, 272, 48, 20, 18, 17,  80,  144, 304,
                             52, 22,  19, 25, 88, 208, 400, 24};

// For each neighbourhood, a bit for every pass that deletes its centre.
using PassTable = std::array<uint8_t, kSolid + 1>;

constexpr PassTable TableOf(std::span<const Pattern> patterns, bool prunes) {
  PassTable table{};
  for (int code = 0; code <= kSolid; ++code) {
    for (int pass = 0; pass < kPasses; ++pass) {
      const auto [object, background] = patterns[pass];
      table[code] |= ((code & (object | background)) == object) << pass;
    }
  }
  if (!prunes) return table;
  for (const int code : kLineEnds) table[code] = UINT8_MAX;
  return table;
}
constexpr PassTable kConnectedTable = TableOf(kConnectedPatterns, /*prunes=*/false),
                    kLooseTable = TableOf(kLoosePatterns, /*prunes=*/false),
                    kPruningTable = TableOf(kConnectedPatterns, /*prunes=*/true);

class Thinning {
 public:
  // `image` holds 0 and 1.
  explicit Thinning(const PaddedPlane<uint8_t>& image)
      : codes_(image.plane().width, image.plane().height), bands_(codes_) {
    const auto code = [](auto... pixels) {
      uint16_t bits = 0;
      return ((bits = uint16_t(2 * bits + pixels)), ...);
    };
    const auto at = [&](int dx, int dy) { return image.Shifted(dx, dy); };
    ParallelMapPixels(codes_.plane(), code, at(-1, 1), at(-1, 0), at(-1, -1), at(0, 1), at(0, 0),
                      at(0, -1), at(1, 1), at(1, 0), at(1, -1));
  }

  // Takes rounds of all passes until nothing changes, or as many as are given.
  void Run(const PassTable& table, int rounds = INT_MAX / kPasses) {
    table_ = &table;
    bands_.Run(*this, rounds * kPasses);
  }

  Plane<const uint16_t> codes() const { return codes_.plane(); }

 private:
  struct NoScratch {};
  using Bands = RowBands<NoScratch, /*kStepsAhead=*/kPasses>;
  using Part = Bands::Part;
  friend Bands;

  void Start(int begin, int end, Part& part) const {
    for (int y = begin; y < end; ++y) {
      const auto row = codes().line(y);
      for (int x = 0; x < std::ssize(row); ++x) {
        if (row[x] == 0 || row[x] == kSolid) x = EndOfRun(row, x, row[x]) - 1;
        Schedule(codes_.PlaceOf(x, y), (*table_)[row[x]], /*firstStep=*/0, part);
      }
    }
  }

  void Decide(int pass, Part& part, std::span<const uint32_t>) const {
    const PassTable& table = *table_;
    const uint16_t* const codes = codes_.cells();
    const int bit = pass % kPasses;
    part.places.KeepIf([=, &table](uint32_t place) { return table[codes[place]] >> bit & 1; });
  }

  // Spread deletes the pixel, together with its bits in the codes around it.
  bool Change(const Part& part, size_t index) const { return codes_[part.places[index]] & kCentre; }

  template <int kFirst, int kLast>
  KERNEL_INLINE void Spread(int pass, uint32_t place, Part& part) const {
    // Held here, as the compiler must expect each write of a code to change the members.
    const PassTable& table = *table_;
    uint16_t* const codes = codes_.cells();
    const uint32_t line = codes_.Move(0, 1);
    for (int dy = kFirst; dy <= kLast; ++dy) {
      for (int dx = -1; dx <= 1; ++dx) {
        const uint32_t other = place + dy * line + dx;
        const uint16_t code = codes[other] &= ~BitAt(-dx, -dy);
        Schedule(other, table[code], pass + 1, part);
      }
    }
  }

  // For the first of its passes from the given step on.
  static void Schedule(uint32_t place, uint8_t passes, int firstStep, Part& part) {
    if (passes) [[unlikely]] {
      const int wait = std::countr_zero(std::rotr(passes, firstStep));
      part.DueIn(firstStep + wait).Add(place);
    }
  }

  const PassTable* table_ = nullptr;
  PaddedPlane<uint16_t> codes_;
  Bands bands_;
};

KERNEL_INLINE uint8_t SaturatedSum(uint8_t depth, uint8_t steps) {
  return uint8_t(std::min<uint8_t>(depth, UINT8_MAX - steps) + steps);
}

// depths[x] = min(depths[x - k] + k) over all k from 0 up; `spare` has as much room.
KERNEL void ExtendFromLeft(uint8_t* depths, uint8_t* spare, int width) {
  for (int step = 1; step <= UINT8_MAX && step < width; step *= 2) {
    LANES for (int x = step; x < width; ++x) {
      spare[x] = std::min(depths[x], SaturatedSum(depths[x - step], uint8_t(step)));
    }
    std::memcpy(depths + step, spare + step, width - step);
  }
}

// The steps up or to the left that lead out of a shape, from where it takes the most; at most 255.
int ForwardDepth(const PaddedPlane<uint8_t>& shapes) {
  const Plane<uint8_t> pixels = shapes.plane();
  std::vector<uint8_t> deepest(pixels.height);  // of each row
  ParallelRows(pixels.height, pixels.width, [&](int begin, int end) {
    // The shortest way out spans so many rows at most, which are taken first.
    const int first = std::max(begin - UINT8_MAX, 0);
    const PaddedPlane<uint8_t> depths(pixels.width, 2);  // the present row and the one above
    std::ranges::fill(depths.plane().line((first + 1) % 2), first > 0 ? UINT8_MAX : 0);
    std::vector<uint8_t> spare(pixels.width);
    for (int y = first; y < end; ++y) {
      const Plane<uint8_t> row = depths.plane().rows(y % 2, y % 2 + 1);
      const auto above = [&](int dx) { return depths.Shifted(dx, (y + 1) % 2).rows(0, 1); };
      const auto fromAbove = [](uint8_t pixel, uint8_t left, uint8_t middle, uint8_t right) {
        return pixel ? SaturatedSum(std::min(std::min(left, middle), right), 1) : uint8_t{0};
      };
      MapPixels(row, fromAbove, pixels.rows(y, y + 1), above(-1), above(0), above(1));
      row(0, 0) = std::min<uint8_t>(row(0, 0), 1);  // a step to the left leads out
      ExtendFromLeft(row.first, spare.data(), row.width);
      if (y >= begin) deepest[y] = std::ranges::max(row.line(0));
    }
  });
  return std::ranges::max(deepest);
}

Thinning Thinned(Plane<const uint8_t> source, int method) {
  const bool ofBackground = method == OVRA_SKELETON_OF_BACKGROUND;
  const PaddedPlane<uint8_t> image(source.width, source.height);
  const Plane<uint8_t> pixels = image.plane();
  ParallelMapPixels(
      pixels, [=](uint8_t pixel) { return uint8_t((pixel != 0) != ofBackground); }, source);
  if (ofBackground) {
    for (int y : {0, pixels.height - 1}) std::ranges::fill(pixels.line(y), 1);
    for (int y = 0; y < pixels.height; ++y) pixels(0, y) = pixels(pixels.width - 1, y) = 1;
  }
  Thinning thinning(image);
  // Ends of lines are cut for as many rounds as thick shapes may take, and no more: what is left of
  // a long open line stays.
  if (ofBackground) thinning.Run(kPruningTable, ForwardDepth(image) + 2);
  thinning.Run(method == OVRA_SKELETON_LOOSE ? kLooseTable : kConnectedTable);
  return thinning;
}

}  // namespace

Status SkeletonImpl(const GRImage_struct* source, GRImage_struct* destination, int method) {
  return StatusOf([&] {
    ThrowUnless(source && destination, kNotAnImage);
    ThrowUnless(source->type == OVRA_IMAGE_U8, kTypeNotSupported);
    ThrowUnless(source->border >= 1, kBorderTooSmall);
    ThrowUnless(destination->type == OVRA_IMAGE_U8, kTypeNotSupported);
    ThrowUnless(uint32_t(method) <= OVRA_SKELETON_OF_BACKGROUND, kBadSkeletonMethod);
    if (!HasPixels(source)) return PrepareDestination(source, destination);

    const Thinning thinning = Thinned(PixelsOf<PixelU8>(source), method);
    PrepareDestination(source, destination);
    // Lines of the background also lose the pixels amid eight others.
    const int hollowed = method == OVRA_SKELETON_OF_BACKGROUND ? kSolid : 0;
    const auto stays = [=](uint16_t code) {
      return uint8_t(bool(code & kCentre) & (code != hollowed));
    };
    ParallelMapPixels(WritablePixelsOf<PixelU8>(destination), stays, thinning.codes());
  });
}
