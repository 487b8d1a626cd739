#include "filters/binary/segmentation.h"

#include "filters/binary/row_bands.h"
#include "filters/morphology/morphology.h"
#include "filters/padded_plane.h"
#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "frame/regions/labelled_runs.h"
#include "platform/kernels/runs.h"
#include "platform/services/attachments/extra_info.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/runtime/large_lists.h"

namespace {

// Of the labels that are not 0; among equals the first.
template <class T>
T MostFrequent(const std::array<T, 8>& labels) {
  T best = 0;
  std::ptrdiff_t most = 0;
  for (const T label : labels) {
    const auto count = label && label != best ? std::ranges::count(labels, label) : 0;
    if (count > most) best = label, most = count;
  }
  return best;
}

// Labels grow ring by ring; only the pixels of the next ring are looked at. T is unsigned.
template <class T>
class ZoneGrowth {
 public:
  ZoneGrowth(int width, int height)
      : labels_(width, height), open_(width, height), bands_(labels_) {}

  Plane<T> labels() const { return labels_.plane(); }

  // Into the pixels of the U8 `area` that are not 0; without one, into all.
  void Run(const GRImage_struct* area = nullptr) {
    const auto state = [](T own, auto... around) {
      return uint8_t(own ? 0 : (around | ...) ? kInFirstRing : 1);
    };
    const auto at = [&](int dx, int dy) { return labels_.Shifted(dx, dy); };
    ParallelMapPixels(open_.plane(), state, at(0, 0), at(-1, -1), at(0, -1), at(1, -1), at(-1, 0),
                      at(1, 0), at(-1, 1), at(0, 1), at(1, 1));
    if (area) {
      const auto close = [](uint8_t open, uint8_t inside) { return inside ? open : uint8_t{0}; };
      ParallelMapPixels(open_.plane(), close, open_.plane(), PixelsOf<PixelU8>(area));
    }
    bands_.Run(*this);
  }

 private:
  static constexpr uint8_t kInFirstRing = 2;

  struct Scratch {
    LargeVector<T> chosen;  // for each place that is due
    std::vector<T> hidden;
  };
  using Bands = RowBands<Scratch, /*kStepsAhead=*/1>;
  using Part = Bands::Part;
  friend Bands;

  void Start(int begin, int end, Part& part) const {
    const Plane<uint8_t> states = open_.plane();
    for (int y = begin; y < end; ++y) {
      for (int x = 0; x < states.width; ++x) {
        if (states(x, y) != kInFirstRing) {
          x = EndOfRun<uint8_t>(states.line(y), x, states(x, y)) - 1;
          continue;
        }
        part.DueIn(0).Add(labels_.PlaceOf(x, y));
        states(x, y) = 0;
      }
    }
  }

  // Labels of the same ring do not count, so those that have been set already hide meanwhile.
  void Decide(int, Part& part, std::span<const uint32_t> ahead) const {
    part.hidden.clear();
    for (const uint32_t place : ahead) part.hidden.push_back(std::exchange(labels_[place], 0));
    part.chosen.resize(part.places.size());
    const PlaceList& places = part.places;
    const std::span<T> chosen = part.chosen;
    for (size_t i = 0; i < places.size(); ++i) chosen[i] = Choose(places[i]);
    for (size_t i = 0; i < ahead.size(); ++i) labels_[ahead[i]] = part.hidden[i];
  }

  bool Change(const Part& part, size_t index) const {
    labels_[part.places[index]] = part.chosen[index];
    return true;
  }

  // The pixels around it that no ring has had are in the next one.
  template <int kFirst, int kLast>
  KERNEL_INLINE void Spread(int ring, uint32_t place, Part& part) const {
    uint8_t* const open = open_.cells();
    const uint32_t line = open_.Move(0, 1);
    PlaceList& next = part.DueIn(ring + 1);
    uint32_t* end = next.EndWithRoomFor(around_.size());
    for (int dy = kFirst; dy <= kLast; ++dy) {
      for (int dx = -1; dx <= 1; ++dx) {
        if (dx == 0 && dy == 0) continue;
        const uint32_t other = place + dy * line + dx;
        *end = other;
        end += std::exchange(open[other], 0) != 0;
      }
    }
    next.SetEnd(end);
  }

  T Choose(uint32_t place) const {
    T highest = 0, belowLowest = kHighest<T>;  // a label of 0 less 1 wraps to the top
    for (const uint32_t move : around_) {
      const T label = labels_[place + move];
      highest = std::max(highest, label);
      belowLowest = std::min(belowLowest, T(label - 1));
    }
    return belowLowest + 1u == highest ? highest
                                       : Vote(labels_.ColumnOf(place), labels_.RowOf(place));
  }

  // Beyond the edge, columns are mirrored about the outermost one and rows are repeated.
  T Vote(int x, int y) const {
    const Plane<T> at = labels();
    const int left = std::min(std::abs(x - 1), at.width - 1),
              right = x + 1 < at.width ? x + 1 : left;
    const int up = std::max(y - 1, 0), down = std::min(y + 1, at.height - 1);
    return MostFrequent<T>({at(left, up), at(x, up), at(right, up), at(left, y), at(right, y),
                            at(left, down), at(x, down), at(right, down)});
  }

  PaddedPlane<T> labels_;
  PaddedPlane<uint8_t> open_;  // not 0: still to be had by a ring
  std::array<uint32_t, 8> around_ = labels_.Around();
  Bands bands_;
};

constexpr auto kSame = [](auto label) { return label; };

// The cores grow within their particles: across the background, a zone could reach a part behind
// the neck, where the seam would cut a piece off. Labels are painted as floats, which grey
// morphology takes and which hold more of them than its integers.
void PaintZones(const LabelledRuns& cores, const GRImage_struct* particles, GRImage_struct* zones) {
  ThrowUnless(cores.count() <= 1 << std::numeric_limits<float>::digits, kCountTooLarge);
  ZoneGrowth<uint32_t> growth(zones->width, zones->height);
  const Plane<uint32_t> labels = growth.labels();
  ParallelRows(cores.height(), labels.width * sizeof(uint32_t), [&](int first, int last) {
    for (int y = first; y < last; ++y) {
      std::ranges::fill(labels.line(y), 0);
      for (const auto [begin, end, label] : cores.row(y))
        std::fill_n(&labels(begin, y), end - begin, label);
    }
  });
  growth.Run(particles);
  ParallelMapPixels(
      WritablePixelsOf<PixelFloat32>(zones), [](int32_t label) { return float(label); },
      growth.labels());
}

LabelledRuns CoresOf(GRImage_struct* source, int erosions, const StructuringElement& element) {
  const AutoGRImage eroded(OVRA_IMAGE_U8, source->width, source->height, source->border);
  if (erosions > 0) ThrowIfError(MorphologyImpl(source, eroded, element, MorphErosion, erosions));
  return {eroded, /*eightConnected=*/true};
}

}  // namespace

Status SegmentationImpl(const GRImage_struct* source, GRImage_struct* destination) {
  return StatusOf([&] {
    ThrowUnless(source && destination, kNotAnImage);
    ForPixelType<PixelU8, PixelI16>(source->type, [&]<class P>(P) {
      using Bits = PixelBits<std::make_unsigned_t<ValueOf<P>>>;
      ThrowUnless(source->border >= 1, kBorderTooSmall);
      ThrowUnless(destination->type == source->type, kTypesDiffer);
      if (!HasPixels(source)) return PrepareDestination(source, destination);
      ZoneGrowth<ValueOf<Bits>> growth(source->width, source->height);
      ParallelMapPixels(growth.labels(), kSame, PixelsOf<Bits>(source));
      growth.Run();
      PrepareDestination(source, destination);
      ParallelMapPixels(WritablePixelsOf<Bits>(destination), kSame, growth.labels());
    });
  });
}

Status SeparationImpl(GRImage_struct* source, GRImage_struct* destination, int erosions,
                      const StructuringElement& element) {
  return StatusOf([&] {
    ThrowUnless(source && destination, kNotAnImage);
    ThrowUnless(source->type == OVRA_IMAGE_U8, kTypeNotSupported);
    ThrowUnless(destination->type == source->type, kTypesDiffer);
    ThrowUnless(std::max(element.reach(), 1) <= source->border, kBorderTooSmall);

    const AutoGRImage zones(OVRA_IMAGE_FLOAT, source->width, source->height, element.reach());
    const AutoGRImage highestNear(OVRA_IMAGE_FLOAT);
    if (HasPixels(source)) PaintZones(CoresOf(source, erosions, element), source, zones);
    ThrowIfError(GrayMorphologyImpl(zones, highestNear, element, MorphDilation));

    PrepareDestination(source, destination);
    const auto cut = [](uint8_t pixel, float own, float near) {  // without a core there is no zone
      return own > 0 && near > own ? uint8_t{0} : pixel;
    };
    ParallelMapPixels(WritablePixelsOf<PixelU8>(destination), cut, PixelsOf<PixelU8>(source),
                      PixelsOf<PixelFloat32>(zones), PixelsOf<PixelFloat32>(highestNear));
  });
}
