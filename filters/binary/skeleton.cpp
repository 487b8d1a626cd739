// Eight passes take turns; each deletes at once all pixels whose neighbourhood has its pattern.
// A pixel is looked at only when its neighbourhood has changed.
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
  void Run(const PassTable& table, int rounds = INT_MAX) {
    table_ = &table;
    ScheduleAll();
    for (int pass = 0, idle = 0; idle < kPasses && rounds > 0;) {
      idle = TakePass(pass) ? 0 : idle + 1;
      pass = (pass + 1) % kPasses;
      if (pass == 0) --rounds;
    }
  }

  Plane<const uint16_t> codes() const { return codes_.plane(); }

 private:
  static constexpr size_t kCostOfPixel = 8, kCostOfDeletion = 256;

  struct Front {
    LargeVector<uint32_t> due[kPasses], doomed, waiting;
  };
  using Band = RowBands<Front>::Band;

  void ScheduleAll() {
    bands_.Advance(size_t(codes().width) * codes().height * kCostOfPixel, [&](Band& band) {
      for (auto& places : band.due) places.clear();
      for (int y = band.begin; y < band.end; ++y) {
        const auto row = codes().line(y);
        for (int x = 0; x < std::ssize(row); ++x) {
          if (row[x] == 0 || row[x] == kSolid) x = EndOfRun(row, x, row[x]) - 1;
          if (const uint8_t passes = (*table_)[row[x]])
            Schedule(codes_.PlaceOf(x, y), passes, /*nextPass=*/0, band);
        }
      }
    });
  }

  // Whether it deletes anything.
  bool TakePass(int pass) {
    size_t due = 0;
    for (const Band& band : bands_) due += band.due[pass].size();
    if (due == 0) return false;
    bands_.Advance(due * kCostOfDeletion, [&](Band& band) {
      band.doomed.clear();
      band.waiting.clear();
      band.doomed.swap(band.due[pass]);
      std::erase_if(band.doomed,
                    [&](uint32_t place) { return !((*table_)[codes_[place]] >> pass & 1); });
      for (const uint32_t place : band.doomed) {
        if (band.Encloses(place)) {
          Delete(place, pass + 1, [&](uint32_t) -> Band& { return band; });
        } else {
          band.waiting.push_back(place);
        }
      }
    });
    bool deletes = false;
    for (const Band& band : bands_) {
      deletes |= !band.doomed.empty();
      for (const uint32_t place : band.waiting) {
        Delete(place, pass + 1,
               [&](uint32_t other) -> Band& { return bands_.WithRow(codes_.RowOf(other)); });
      }
    }
    return deletes;
  }

  // The bits of a table's entry, from that of the next pass on.
  static uint8_t PassesFrom(int nextPass, uint8_t passes) { return std::rotr(passes, nextPass); }

  // For the first of the passes.
  static void Schedule(uint32_t place, uint8_t passes, int nextPass, Band& band) {
    band.due[(nextPass + std::countr_zero(passes)) % kPasses].push_back(place);
  }

  template <class BandOf>
  void Delete(uint32_t place, int nextPass, const BandOf& bandOf) {
    // Held here, as the compiler must expect each write of a code to change the members.
    const PassTable& table = *table_;
    uint16_t* const codes = codes_.cells();
    const uint32_t step = codes_.Move(0, 1);
    if (!(codes[place] & kCentre)) return;
    for (int dy = -1; dy <= 1; ++dy) {
      for (int dx = -1; dx <= 1; ++dx) {
        const uint32_t other = place + dy * step + dx;
        const uint16_t code = codes[other] &= ~BitAt(-dx, -dy);
        if (const uint8_t passes = PassesFrom(nextPass, table[code])) [[unlikely]]
          Schedule(other, passes, nextPass, bandOf(other));
      }
    }
  }

  const PassTable* table_ = nullptr;
  PaddedPlane<uint16_t> codes_;
  RowBands<Front> bands_;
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
  const PaddedPlane<uint8_t> depths(pixels.width, pixels.height);
  std::vector<uint8_t> spare(pixels.width);
  int deepest = 0;
  for (int y = 0; y < pixels.height; ++y) {
    const Plane<uint8_t> row = depths.plane().rows(y, y + 1);
    const auto above = [&](int dx) { return depths.Shifted(dx, -1).rows(y, y + 1); };
    const auto fromAbove = [](uint8_t pixel, uint8_t left, uint8_t middle, uint8_t right) {
      return pixel ? SaturatedSum(std::min(std::min(left, middle), right), 1) : uint8_t{0};
    };
    MapPixels(row, fromAbove, pixels.rows(y, y + 1), above(-1), above(0), above(1));
    row(0, 0) = std::min<uint8_t>(row(0, 0), 1);
    ExtendFromLeft(row.first, spare.data(), row.width);
    deepest = std::max<int>(deepest, std::ranges::max(row.line(0)));
  }
  return deepest;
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
    const int hollowed = method == OVRA_SKELETON_OF_BACKGROUND ? kSolid : 0;
    const auto stays = [=](uint16_t code) {
      return uint8_t(bool(code & kCentre) & (code != hollowed));
    };
    ParallelMapPixels(WritablePixelsOf<PixelU8>(destination), stays, thinning.codes());
  });
}
