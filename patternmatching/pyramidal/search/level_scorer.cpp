#include "patternmatching/pyramidal/search/level_scorer.h"

#include <cstring>

#include "platform/kernels/vector_sums.h"
#include "platform/services/regions/rectangles.h"

namespace PatternMatching {
namespace {

// Buffers only grow, so that scoring rarely allocates.
template <class T>
T* AtLeast(std::vector<T>& buffer, size_t size) {
  if (buffer.size() < size) buffer.resize(size);
  return buffer.data();
}

// Fills a field: into each cell go a grey value and its right neighbour, and beside the cells the
// sums of the row's values before each one and of their squares. The difference of two of these is
// the sum along a run, however long that is.
//
// The image covers the part `known` of the field, and 0 stands for all other pixels. `values` is
// room for a row of the field and one more value.
template <class T, class Sum>
KERNEL void LoadGreyValues(Plane<const T> image, RectBounds known, bool halved, int16_t* values,
                           Plane<uint32_t> cells, Sum* sums, Sum* squares) {
  const int width = cells.width;
  for (int y = 0; y < cells.height; ++y, sums += width, squares += width) {
    // Rows of the image set only its own columns, so the others stay 0. Below it, all are 0 again.
    if (y == 0 || y == known.bottom) std::fill_n(values, width + 1, 0);
    if (y >= known.top && y < known.bottom) {
      const T* pixels = image.row(y - known.top);
      LANES for (int x = 0; x < image.width; ++x) {
        values[known.left + x] = int16_t(sizeof(T) > 1 && halved ? pixels[x] / 2 : pixels[x]);
      }
    }
    uint32_t* pairs = cells.row(y);
    LANES for (int x = 0; x < width; ++x) {
      pairs[x] = uint16_t(values[x]) | uint32_t(values[x + 1]) << 16;
    }
    Sum sum = 0, square = 0;
    for (int x = 0; x < width; ++x) {
      const int value = values[x];
      sums[x] = sum, squares[x] = square;
      sum += Sum(value), square += Sum(value * value);
    }
  }
}

}  // namespace

LevelPatterns::LevelPatterns(const SearchLevel& level) : degrees_{0} {
  const TemplateLevel& unturned = level.search.learnt.shift->levels[level.index];
  Add(level.search.learnt.kind, unturned, unturned.samples);
}

LevelPatterns::LevelPatterns(const SearchLevel& level, std::vector<int> degrees)
    : degrees_(std::move(degrees)) {
  const LearntTemplate& learnt = level.search.learnt;
  for (const int degree : degrees_) {
    const int entry = learnt.rotation->entryOfDegree[degree];
    held_.push_back(learnt.SamplesOf(level.search.templateImage, level.index, entry));
    Add(learnt.kind, learnt.rotation->levels[level.index][entry], *held_.back());
  }
}

void LevelPatterns::Add(SampleKind kind, const TemplateLevel& level,
                        std::span<const int16_t> samples) {
  ThrowUnless(samples.size() == size_t{level.sampleCount} * ValuesPerSample(kind),
              kNoPatternTemplate);
  const double sum = kind == SampleKind::kGreyValue ? double(SumI16(samples)) : 0;
  patterns_.push_back({&level, samples.data(), sum});
  const auto [left, top, right, bottom] = level.box();
  box_ = {std::min(box_.left, left), std::min(box_.top, top), std::max(box_.right, right),
          std::max(box_.bottom, bottom)};
}

LevelScorer::LevelScorer(const SearchLevel& level)
    : level_(level), halved_(GetEffectiveBitDepth(level.search.templateImage) == 16) {}

void LevelScorer::Score(const LevelPatterns& patterns, const RectBounds& positions) {
  positions_ = positions;
  const int width = positions.right - positions.left, height = positions.bottom - positions.top;
  const size_t step = PaddedColumns(width);
  double* next = AtLeast(scores_, patterns.size() * height * step);
  const ScoreField field = LoadField(patterns.box());
  for (size_t i = 0; i < patterns.size(); ++i, next += height * step) {
    const Plane<double> scores{next, std::ptrdiff_t(step), width, height};
    ScorePositions(field, patterns[i], scores);
    if (!level_.search.context.partialMatches) ZeroPartialMatches(patterns[i].level->box(), scores);
  }
}

// Lays out what the kernel needs of the image. The pattern's box is laid on every position:
//
//   +-- needed: all pixels under it -------+
//   |    +-- bounds of the search area ----|---
//   |    |  +-- positions_ --+             |
//   |    |  |                |             |
//   |    |  +----------------+             |
//   +----|---------------------------------+
//        |
//
// `read` is what both have in common, and `known` the same, counted from the corner of `needed`.
// Only there does the field have values. The rest of `needed` is 0, and what lies to its right only
// serves the padding of the scores, which nobody reads.
ScoreField LevelScorer::LoadField(const LevelBox& box) {
  const int left = positions_.left + box.left, top = positions_.top + box.top;
  const int width = PaddedColumns(positions_.right - positions_.left) + box.right - box.left;
  const int height = positions_.bottom - 1 + box.bottom - top;
  const size_t size = size_t(width) * height;
  const size_t origin = size_t(-box.top) * width - box.left;  // the cell of the first position
  const RectBounds needed{left, top, positions_.right - 1 + box.right, top + height};
  const RectBounds read = Intersection(needed, level_.area.bounds());
  const RectBounds known{read.left - left, read.top - top, read.right - left, read.bottom - top};
  const Plane<uint32_t> cells{AtLeast(cells_, size), width, width, height};
  ScoreField field{width, cells.first + origin};

  if (level_.search.usesGradients()) {
    if (!Covers(read, needed)) std::fill_n(cells.first, size, 0);
    ComputeGradientPairs(level_.image, {read.left, read.top},
                         PlaneAs<GradientPair>(PartOf(cells, known)));
    return field;
  }
  ForIntegerType(level_.image->type, [&]<class P>(P) {
    const auto load = [&](auto& buffer) {
      auto* sums = AtLeast(buffer, 2 * size);
      LoadGreyValues(PartOf(PixelsOf<P>(level_.image), read), known, halved_,
                     AtLeast(row_, width + 1), cells, sums, sums + size);
      return std::pair{sums + origin, sums + size + origin};
    };
    if constexpr (P::kType == OVRA_IMAGE_U8) {
      std::tie(field.sums8, field.squares8) = load(sums8_);
    } else {
      std::tie(field.sums16, field.squares16) = load(sums16_);
    }
  });
  return field;
}

// `whole` holds the positions at which the box lies within the bounds.
void LevelScorer::ZeroPartialMatches(const LevelBox& box, Plane<double> scores) const {
  const RectBounds& bounds = level_.area.bounds();
  const RectBounds whole{bounds.left - box.left, bounds.top - box.top, bounds.right - box.right + 1,
                         bounds.bottom - box.bottom + 1};
  if (Covers(whole, positions_)) return;
  for (int y = 0; y < scores.height; ++y) {
    for (int x = 0; x < scores.width; ++x) {
      if (!Contains(whole, {positions_.left + x, positions_.top + y})) scores(x, y) = 0;
    }
  }
}

RectBounds PositionsAround(const SearchLevel& level, Point_struct centre, int reach) {
  return Intersection(
      {centre.x - reach, centre.y - reach, centre.x + reach + 1, centre.y + reach + 1},
      level.area.bounds());
}

std::vector<Point_struct> PositionsAhead(const SearchLevel& level, Point_struct from,
                                         Point_struct to) {
  const auto [left, top, right, bottom] = level.area.bounds();
  std::vector<Point_struct> ahead;
  AppendForwardNeighbours(from, to, {left, top}, {right - 1, bottom - 1}, ahead);
  return ahead;
}

}  // namespace PatternMatching
