/*
 * Passes one pyramid level of a template through a PropertyExchange, with mostly the same
 * statements for saving and loading. The order of the parts matters: the sample count comes first,
 * then the box that gives a loaded level its width and height, and both are needed to check the
 * runs and to size the samples. Whatever contradicts an earlier part throws through RequireSound.
 */
#include "patternmatching/store/stored_level.h"

#include "patternmatching/store/stored_sample_set.h"
#include "platform/kernels/numbers.h"

namespace PatternMatching {
namespace {

// Corners, bounding box, centre, angle, factor and a last value; only the box counts.
void ExchangeGeometry(PropertyExchange& exchange, TemplateLevel& level) {
  const double x = level.width / 2.0, y = level.height / 2.0;
  StoredBox box = ToStoredBox(level.box());
  double corners[] = {-x, -y, x, -y, -x, y, x, y}, rest[] = {-box[0] - x, -box[1] - y, 0, 1, 0};
  exchange(corners, box, rest);
  if (!exchange.IsLoading()) return;
  // Saturating keeps an oversized box from overflowing. A width of 40000 becomes 32767, and the
  // box rebuilt from it then differs from the stored one and is refused, as is a box with
  // fractions or a shifted origin.
  level.width = Saturate<int16_t>(box[2] - box[0]);
  level.height = Saturate<int16_t>(box[3] - box[1]);
  RequireSound(level.width > 0 && level.height > 0 && box == ToStoredBox(level.box()));
}

// Relies on runs sorted by row, since each row takes the consecutive runs that carry its y. A row
// without runs writes a count of 0.
void SaveRows(PropertyExchange& exchange, const TemplateLevel& level) {
  const LevelBox box = level.box();
  auto run = level.runs.begin();
  for (int y = box.top; y < box.bottom; ++y) {
    const auto end =
        std::find_if(run, level.runs.end(), [y](LevelRun next) { return next.y != y; });
    Lumeno::ExchangeCount(exchange, end - run);
    for (; run != end; ++run) {
      uint16_t column = uint16_t(run->x - box.left), length = run->length;
      exchange(column, length);
    }
  }
}

void LoadRows(PropertyExchange& exchange, TemplateLevel& level) {
  const LevelBox box = level.box();
  uint32_t points = 0;
  for (int y = box.top; y < box.bottom; ++y) {
    int end = 0;
    for (uint32_t count = Lumeno::ExchangeCount(exchange, 0); count > 0; --count) {
      uint16_t column = 0, length = 0;
      exchange(column, length);
      // Runs must ascend without overlapping. After a run at column 3 with length 4 the next may
      // start at 7 but not at 6. The sum is computed as int, so it cannot wrap at 16 bits.
      RequireSound(column >= end && length > 0 && column + length <= level.width);
      level.runs.push_back({int16_t(box.left + column), int16_t(y), length});
      end = column + length;
      points += length;
    }
  }
  // Ties the runs to the count that sizes the samples.
  RequireSound(points == level.sampleCount);
  level.runs.shrink_to_fit();
}

void ExchangeFeatureSet(PropertyExchange& exchange, TemplateLevel& level) {
  bool omitted = false, present = true;
  int32_t rows = level.height;
  exchange(omitted, present, rows);
  RequireSound(!omitted && present && rows == level.height);
  if (exchange.IsLoading()) {
    LoadRows(exchange, level);
  } else {
    SaveRows(exchange, level);
  }
  Point_struct centre{level.width / 2, level.height / 2};
  uint32_t points = level.sampleCount;
  exchange(centre, points);
  RequireSound(centre.x == level.width / 2 && centre.y == level.height / 2 &&
               points == level.sampleCount);
}

// Gradient components are stored as floats from -1 to 1.
void ExchangeSamples(PropertyExchange& exchange, TemplateLevel& level, SampleKind kind) {
  const size_t count = size_t{level.sampleCount} * ValuesPerSample(kind);
  // Stands before the resize because a loaded count comes from the stored data.
  exchange.Require(count, sizeof(int16_t));
  if (exchange.IsLoading()) level.samples.resize(count);
  for (int16_t& sample : level.samples) {
    if (kind == SampleKind::kGreyValue) {
      exchange(sample);
    } else {
      auto component = float(double(sample) / kUnitLength);
      exchange(component);
      // NaN fails this comparison too.
      RequireSound(std::abs(component) <= 1);
      // A float holds enough digits for rounding to restore the exact 16-bit value.
      if (exchange.IsLoading()) sample = int16_t(RoundHalfAway(double{component} * kUnitLength));
    }
    // The negation of INT16_MIN does not fit into int16_t.
    RequireSound(sample != INT16_MIN);
  }
}

}  // namespace

void ExchangeTemplateLevel(PropertyExchange& exchange, TemplateLevel& level, SampleKind kind,
                           int index) {
  constexpr int32_t kReservedBytes = 32;  // a later format may move some before the flags
  const bool isGrey = kind == SampleKind::kGreyValue;
  int32_t extension = 0, storedIndex = index;
  // One slot serves both kinds: the norm factor for grey values, the threshold for gradients.
  exchange(level.sampleCount, extension, storedIndex, isGrey ? level.normFactor : level.threshold);
  RequireSound(extension >= 0 && storedIndex == index && level.normFactor >= 0 &&
               level.normFactor <= 1 && level.threshold >= 0);
  ExchangeGeometry(exchange, level);
  if (isGrey) exchange(level.valueRange);
  exchange.Advance(extension);
  exchange(level.samplesDropped);
  ExchangeFeatureSet(exchange, level);
  if (!level.samplesDropped) ExchangeSamples(exchange, level, kind);
  // Bytes skipped before the flag are taken off the reserve: an extension of 8 leaves 24 zeros
  // here, one of 40 leaves none.
  ExchangeZeros(exchange, std::max(kReservedBytes - extension, 0));
}

}  // namespace PatternMatching
