// The stored form of a template. The matcher indexes its tables unchecked, so a load checks them.
#include "geometricmatching/edgepoints/template.h"

#include <numeric>

#include "geometricmatching/scoring/stored_points.h"
#include "geometricmatching/scoring/turn_counts.h"
#include "platform/services/images/pixel_types.h"

namespace GeometricMatching {
namespace {

// Of a record none of whose fields depends on it.
void ExchangeVersionWord(PropertyExchange& exchange) {
  // Storing writes the first format; loading overwrites it with the stored word, and a higher one
  // is refused.
  int32_t version = GHT::kFirstFormat;
  exchange(version);
  ThrowUnless(version <= GHT::kFirstFormat, kDataTooNew);
}

// Fields that follow from others, or have one value only.
void ExchangeKnown(PropertyExchange& exchange, std::initializer_list<uint32_t> values) {
  // Storing writes the value, while loading reads one and refuses the data if it differs. So
  // redundant fields need no member and still have to agree.
  for (const uint32_t value : values) RequireSound(Lumeno::ExchangeCount(exchange, value) == value);
}

}  // namespace

static void ExchangeFields(PropertyExchange& exchange, CoverageCurve& curve) {
  ExchangeVersionWord(exchange);
  exchange(curve.points, curve.directions, curve.centroid);
  ExchangeKnown(exchange, {uint32_t(curve.points.size())});
  RequireSound(curve.points.size() == curve.directions.size());
  // The ways are not stored but derived again, after the check that every point has a direction.
  if (exchange.IsLoading()) curve.FindWays();
}

namespace GHT {
namespace {

constexpr uint32_t kAngleStep = 1, kPointStep = 3, kScaleShift = 3;
constexpr int kLargestScaleUnits = 10 * kUnitScale;

// Serves both directions. Storing reads the lists from the level; loading gathers them in `loaded`
// and adds the pose as a whole at the end. The order of the calls is the stored format.
void ExchangePose(PropertyExchange& exchange, GHTTemplateLevel& level, size_t index) {
  const bool loading = exchange.IsLoading();
  std::vector<GHTTemplateLevel::Entry> loaded;
  ExchangeVersionWord(exchange);
  ExchangeKnown(exchange, {/*records=*/1});
  ExchangeVersionWord(exchange);
  ExchangeKnown(exchange, {kBinCount});
  uint32_t counts[kTableCount] = {};
  for (int table = 0; table < kTableCount; ++table) {
    ExchangeKnown(exchange, {kBinCount});
    for (int bin = 0; bin < kBinCount; ++bin) {
      std::span<const Point_struct> list;
      if (!loading) list = level.Pose(index).Tables(bin, table, table + 1);
      ExchangeVersionWord(exchange);
      const uint32_t count = Lumeno::ExchangeCount(exchange, list.size());
      for (uint32_t i = 0; i < count; ++i, ++counts[table]) {
        Point_struct offset = loading ? Point_struct{} : list[i];
        ExchangeVersionWord(exchange);
        exchange(offset);
        // Checked before the offset is kept, because the votes add it to places without a check.
        RequireSound(IsNear(offset.x) && IsNear(offset.y));
        // The data run table by table, but in memory the tables of one bin lie side by side: with
        // three tables, table 1 of bin 2 is list 7. That lets one span hold several tables of a
        // bin.
        if (loading) loaded.push_back({bin * kTableCount + table, offset});
      }
    }
  }
  // The totals of the tables, which follow from the lists just exchanged.
  ExchangeKnown(exchange, {counts[0], counts[1], counts[2]});
  // A copy, since every pose repeats the level's centre. On loading it is read and dropped; the
  // level gets its own in Exchange.
  Point_struct centre = level.centre;
  // While loading, the pose at this index does not exist yet.
  auto key = loading ? GHTTemplateLevel::PoseKey{} : level.poses[index];
  exchange(centre, key.scaleUnits, key.angle);
  if (loading) level.AddPose(key, loaded);
}

void CheckLoaded(const ImageTemplateModelGHTData& model) {
  const auto liesInside = [&](auto p) {
    // Values above -1 are let through because cutting them to whole numbers gives 0.
    return p.x > -1 && p.y > -1 && p.x < model.size.width && p.y < model.size.height;
  };
  // Work and memory grow with the size, so something that was stored has to vouch for it.
  const auto [width, height] = model.size;
  const GRImage_struct* mask = model.maskImage;
  // Without a mask there must be one correlation point for every four pixels: 100 by 80 needs
  // 2000.
  RequireSound(HasPixels(mask) ? mask->width == width && mask->height == height
                               : model.correlation.points.size() == size_t(width) * height / 4);
  for (const auto& [start, end] : model.angleRanges)
    RequireSound(start >= 0 && start <= end && end <= 360);
  // Lists that are read in parallel need equal lengths. Start factors of at least 1 make sure that
  // SearchedLevels finds a level.
  RequireSound(model.correlation.points.size() == model.correlation.values.size() &&
               std::ranges::all_of(model.correlation.points, liesInside) &&
               std::ranges::all_of(model.correlation.values, IsNear) &&
               std::ranges::all_of(model.learnEdgePoints, liesInside) &&
               model.polarEdgePoints.size() == model.edgeDirections.size() &&
               std::ranges::all_of(model.edgeDirections, [](uint32_t d) { return d <= 360; }) &&
               std::ranges::min(model.startFactors) >= 1);
  // Counted in a mask, so an angle that lies in two ranges counts once.
  const int angleCount = int(AngleMaskOf(model.angleRanges).count());
  size_t halvings = model.pyramidLevels.size();
  // Fewer than 32 levels keep the shift below within its type. Three levels must have the factors
  // 4, 2 and 1.
  RequireSound(angleCount > 0 && halvings > 0 && halvings < 32);
  for (const GHTTemplateLevel& level : model.pyramidLevels)
    RequireSound(level.factor == 1u << --halvings && level.angleCount == angleCount);
}

}  // namespace

// A counting sort by list that keeps the order within each list, so entries may come in any order
// of lists. If 10 offsets are there and the first three lists get 2, 0 and 3, `next` begins 10,
// 12, 12, 15.
void GHTTemplateLevel::AddPose(PoseKey key, std::span<const Entry> entries) {
  std::array<uint32_t, kListsPerPose + 1> next{Lumeno::CheckedCount(offsets.size())};
  for (const Entry& entry : entries) ++next[entry.list + 1];
  std::partial_sum(next.begin(), next.end(), next.begin());
  // Has to happen before the loop below, which moves `next` on as it places the offsets. The first
  // value is left out, as it is the end of the pose before.
  starts.insert(starts.end(), next.begin() + 1, next.end());
  offsets.resize(Lumeno::CheckedCount(offsets.size() + entries.size()));
  for (const Entry& entry : entries) offsets[next[entry.list]++] = entry.offset;
  poses.push_back(key);
}

void GHTTemplateLevel::Exchange(PropertyExchange& exchange) {
  ExchangeVersionWord(exchange);
  const uint32_t count = Lumeno::ExchangeCount(exchange, poses.size());
  for (uint32_t i = 0; i < count; ++i) ExchangePose(exchange, *this, i);
  exchange(scaleCount, angleCount, minimumScaleUnits);
  ExchangeKnown(exchange, {kScaleStep});
  exchange(maximumScaleUnits);
  ExchangeKnown(exchange, {kScaleStep, kAngleStep, kPointStep});
  exchange(centre, centreRemainder, pointCount, factor, parentFactor);
  ExchangeKnown(exchange, {kScaleShift});
  // The scales run from least to most in equal steps with both ends, so a range of four steps has
  // 5. The poses must be just these scales times the angles, multiplied in 64 bits so that large
  // stored numbers cannot overflow.
  RequireSound(minimumScaleUnits >= kScaleStep && minimumScaleUnits <= maximumScaleUnits &&
               maximumScaleUnits <= kLargestScaleUnits &&
               scaleCount == (maximumScaleUnits - minimumScaleUnits) / kScaleStep + 1 &&
               int64_t{scaleCount} * angleCount == count && IsNear(centreRemainder.x) &&
               IsNear(centreRemainder.y));
}

void ImageTemplateModelGHTData::Exchange(PropertyExchange& exchange) {
  const PropertyExchangeVersionScope scope(exchange, formatVersion, kDataTooNew);
  ExchangeOptions(exchange, learnOptions);
  PointDouble extent = PixelCentre({size.width, size.height});
  exchange(extent);
  // Checked before the conversion to int, which is undefined for values out of its range. A NaN
  // fails the comparison.
  RequireSound(extent.x >= 1 && extent.y >= 1 && IsNear(extent.x) && IsNear(extent.y));
  if (exchange.IsLoading()) size = {int(extent.x), int(extent.y)};
  ThrowIfError(DoImagePropertyExchange(maskImage, exchange));
  exchange(originOffset, angleOffset, angleRanges, correlation.points, correlation.values,
           learnEdgePoints, edgeModels, polarEdgePoints, edgeDirections, pyramidLevels,
           subsamplingFactor);
  // Older data lack both fields, so the members keep what they held before.
  if (exchange.IsVersionAtLeast(kFormatWithStartFactors)) {
    ThrowIfError(DoImagePropertyExchange(weightImage, exchange));
    exchange(startFactors);
  }
  if (exchange.IsLoading()) {
    // The check comes first, so that the points about the middle are derived from lists whose
    // sizes agree. They are not stored.
    CheckLoaded(*this);
    aboutMiddle = PointsAboutMiddle::Of(polarEdgePoints);
  }
}

}  // namespace GHT
}  // namespace GeometricMatching
