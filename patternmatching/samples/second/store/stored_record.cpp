// The stored form of a PatternTemplate2. Its parts follow each other without gaps:
//
//   head       56 bytes, from the record's version to the value range
//   images     the mask, the companion, and whether there is a mask; each since a content version
//   reference  the reported point, and where it counts from
//   flags      whether there is a shift, a rotation and a setup
//   shift      window, flags and contrast, up to three sample tables, the features
//   rotation   sizes, the centre and flags
//              the points for the fine angles, and for each of these a row of values and distances
//              the fine samples: their points at every angle, then as they are learnt
//              the features
//              levels 1 and 2: points, norms and values, for the coarse angles
//              level 3: the ring, then coarse and fine samples as above
//   setup      256 bytes
//
// There is room for all values, but a load only checks them and takes its own from the image.
#include "patternmatching/samples/second/learn/learn_setup.h"
#include "patternmatching/samples/second/option_fields.h"
#include "patternmatching/samples/second/store/sample_tables.h"
#include "patternmatching/store/extra_info.h"
#include "patternmatching/store/stored_pair.h"
#include "patternmatching/store/stored_sample_set.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/rectangles.h"

namespace PatternMatching {
namespace {

constexpr std::pair<int32_t, int32_t> kRecordVersion{2, 2};
constexpr uint32_t kWithMask = 0x90000;
// Padded blocks are laid out in units of kAlignment bytes. Centred 8-bit greys stay between -255
// and 255, which is the range checked for stored values.
constexpr int kAlignment = 32, kLargestValue = 255;

void RequireRotation(bool holds) { ThrowUnless(holds, kPatternBadRotationData); }

// Only a loading pass changes the parts.
class PartStream {
 public:
  // Saving and loading run through the same steps: locals are set from the part, passed through
  // the exchange and then checked. On a load they come back with the stored words. The order of
  // the calls is the stored format, so moving one changes it.
  PartStream(PropertyExchange& exchange, int width, int height)
      : exchange_(exchange), width_(width), height_(height) {}

  void Exchange(ShiftTemplateData2& part) {
    SampleTable* const tables[] = {&part.allSamples, &part.stableSamples, &part.finalSamples};
    int32_t present[3], hasFeatures = 1;
    std::ranges::transform(tables, present, [](auto* table) { return !table->points.empty(); });
    exchange_(part.windowSize, present, part.contrast, hasFeatures);
    // Without a window the first table must be there and the second must not; with one, the second
    // must be there and the first is not looked at. The third is needed in both cases.
    const bool hasGridSamples = part.windowSize != 0 ? present[1] : present[0] && !present[1];
    ThrowUnless(IsWindowSize(part.windowSize) && part.windowSize <= side() &&
                    part.contrast <= kLargestValue && hasGridSamples && present[2] && hasFeatures,
                kPatternBadShiftData);
    // Table reports damage with statuses meant for other parts. They are gathered here and become
    // kPatternBadShiftData, except for lack of memory, which is passed on.
    const Status status = StatusOf([&] {
      for (int i = 0; i < 3; ++i) {
        if (present[i]) Table(tables[i]->points, tables[i]->row);
      }
    });
    ThrowUnless(status == kSuccess, status == kOutOfMemory ? status : kPatternBadShiftData);
    ExchangeTemplateSampleSet(exchange_, part.features, width_, height_);
  }

  void Exchange(RotationTemplateData2& part) {
    // Has to come first: it gives the fine angles their lengths and creates levels 2 and 3, which
    // the calls below rely on.
    Header(part);
    AngleTables(part.angles);
    Exchange(part.fine);
    ThrowUnless(ExchangeTemplateSampleSet(exchange_, part.features, width_, height_),
                kPatternBadRotationRefinement);
    Exchange(part.level1);
    if (part.level2) Exchange(*part.level2);
    if (!part.level3) return;
    Exchange(part.level3->ring);
    Exchange(part.level3->coarse);
    Exchange(part.level3->fine);
  }

 private:
  int side() const { return std::min(width_, height_); }
  bool IsPointCount(int32_t count) const { return count > 0 && count <= int64_t{width_} * height_; }

  // Words that stand for pointers; returns whether all were set.
  bool Pointers(int count) {
    bool all = true;
    for (int i = 0; i < count; ++i) {
      // A save writes 1 for each word. The loop goes on after a zero, so that the stream ends up
      // behind the last word.
      int32_t word = 1;
      exchange_(word);
      all &= word != 0;
    }
    return all;
  }

  template <class T>
  void SetLength(std::vector<T>& list, size_t count, size_t storedSize) {
    if (!exchange_.IsLoading()) return;
    // Runs before the resize, so that a count it throws on allocates nothing. A save skips all
    // this, as its lists have their lengths already.
    exchange_.Require(count, storedSize);
    list.resize(count);
  }

  void Points(std::span<Point_struct> points) {
    for (Point_struct& point : points) {
      exchange_(point);
      ThrowUnless(Contains({0, 0, width_, height_}, point), kNoPatternTemplate);
    }
  }

  // Room for `count` values, which zeros fill where `values` ends.
  template <class T>
  void Values(std::span<const T> values, size_t count, T least, T greatest, Status damaged) {
    uint8_t* block = exchange_.AcquireBlock(count * sizeof(T));
    // Without a block there is nothing to write or check, and the loop is skipped.
    for (size_t i = 0; block && i < count; ++i, block += sizeof(T)) {
      T value = i < values.size() ? values[i] : 0;
      if (exchange_.IsSaving()) std::memcpy(block, &value, sizeof value);
      // In a load this replaces the value by the stored one, which is checked and then dropped.
      // Copying bytes avoids any demand on the block's alignment. A float that is not a number
      // fails both comparisons and so counts as damaged.
      std::memcpy(&value, block, sizeof value);
      ThrowUnless(value >= least && value <= greatest, damaged);
    }
  }

  // A row among `rowCount`; several share their points, and have their distances instead.
  void Table(SamplePoints& points, SampleRow& row, size_t rowCount = 1) {
    auto count = int32_t(points.size());
    exchange_(count);
    ThrowUnless(count > 0, kNoPatternTemplate);
    // Where the caller has set the number of points, the stored count must repeat it. The shift
    // tables are still empty in a load and take their length from here.
    RequireRotation(points.empty() || count == std::ssize(points));
    int32_t pointers[3] = {1, 1, rowCount > 1};
    uint32_t offset = 0;
    exchange_(pointers, offset, row.inverseNorm, row.angle);
    ThrowUnless(row.angle >= 0 && row.angle < 360 && row.inverseNorm > 0 && row.inverseNorm <= 1 &&
                    offset < kAlignment,
                kNoPatternTemplate);
    // The zeros before and after the values add up to 32 bytes whatever the offset: 0 gives none
    // and 32, 12 gives 12 and 20.
    ExchangeZeros(exchange_, offset);
    // The empty span makes a save write zeros, since a load computes the values from the image
    // anyway.
    Values<int16_t>({}, count, -kLargestValue, kLargestValue, kNoPatternTemplate);
    // An angle table with a single row also comes this way, and so stores its points a second time
    // after AngleTables.
    if (rowCount == 1) {
      SetLength(points, count, sizeof(Point_struct));
      Points(points);
    } else {
      Values<float>({}, rowCount, 0, 2, kNoPatternTemplate);
    }
    ExchangeZeros(exchange_, kAlignment - offset);
  }

  void Header(RotationTemplateData2& part) {
    auto angleCount = int32_t(part.angles.rows.size()), count = int32_t(part.angles.points.size());
    // Written for the format and checked in a load, but not kept: the record derives its centre
    // from its size.
    PointFloat centre{float(width_ - 1) / 2, float(height_ - 1) / 2};
    exchange_(angleCount, part.windowSize, part.spareWord, centre, count);
    bool complete = Pointers(2);
    exchange_(part.coarseAngleCount);
    complete &= Pointers(1);
    int32_t hasRing = part.level3.has_value(), hasCoarse = hasRing, hasFine = hasRing;
    int32_t hasLevel1 = 1, hasLevel2 = part.level2.has_value(), hasFeatures = 1;
    exchange_(hasRing, hasCoarse, hasFine, hasLevel1, hasLevel2, hasFeatures);
    // The ring and its coarse and fine samples come together or not at all, and only on top of
    // level 2.
    RequireRotation(complete && hasLevel1 && hasFeatures &&
                    (hasRing ? hasCoarse && hasFine && hasLevel2 : !hasCoarse && !hasFine));
    // The count has to divide 360 because angleStep divides whole numbers: 16 angles would get a
    // step of 22 and end at 352 degrees.
    RequireRotation(DividesOneTurn(angleCount) && IsPointCount(count) && part.windowSize >= 1 &&
                    part.windowSize <= side() && part.coarseAngleCount >= 1 &&
                    part.coarseAngleCount <= angleCount);
    RequireRotation(centre.x > 0 && centre.x < float(width_) && centre.y > 0 &&
                    centre.y < float(height_));
    SetLength(part.angles.points, count, sizeof(Point_struct));
    // Rows differ in stored size, so 1 byte stands as a lower bound for each.
    SetLength(part.angles.rows, angleCount, 1);
    // In a save the flag comes from the part itself, so nothing is created then.
    if (hasLevel2 && !part.level2) part.level2.emplace();
    if (hasRing && !part.level3) part.level3.emplace();
  }

  void AngleTables(MultiAngleSampleTable& table) {
    Points(table.points);
    RequireRotation(Pointers(int(table.rows.size())));
    // The rows share the points written above, so each stores its norm, angle, values and
    // distances only.
    for (SampleRow& row : table.rows) Table(table.points, row, table.rows.size());
  }

  void Exchange(RotatedSampleTables& tables) {
    auto count = int32_t(tables.unturned.points.size()), angleCount = int32_t(tables.turned.size());
    exchange_(count, angleCount);
    // The pointer word is read only once both counts have passed. A failure throws, so the skipped
    // read cannot shift what follows.
    RequireRotation(IsPointCount(count) && DividesOneTurn(angleCount) && Pointers(1));
    Pointers(1 + angleCount);
    SetLength(tables.turned, angleCount, count * sizeof(Point_struct));
    SetLength(tables.unturned.points, count, sizeof(Point_struct));
    for (SamplePoints& points : tables.turned) {
      SetLength(points, count, sizeof(Point_struct));
      // The turned lists precede the unturned points and pass through as whole blocks. After a
      // load FillTurned computes them again from the unturned points, which Table checks.
      exchange_.ExchangeBlock(points.data(), count * sizeof(Point_struct));
    }
    Table(tables.unturned.points, tables.unturned.row);
  }

  void Exchange(MultiAngleSampleTable& table) {
    auto count = int32_t(table.points.size()), rowCount = int32_t(table.rows.size());
    exchange_(count);
    Pointers(1);
    exchange_(rowCount);
    Pointers(3);
    RequireRotation(IsPointCount(count) && DividesOneTurn(rowCount));
    const uint32_t rowBytes = uint32_t(count) * sizeof(int16_t);
    // Rows are padded to a multiple of 32 bytes: 20 points take 40 bytes and get a stride of 64.
    uint32_t stride = DivideRoundingUp(rowBytes, kAlignment) * kAlignment, offset = 0;
    exchange_(stride, offset, table.smallestRange);
    // The subtraction is unsigned, so a stride shorter than the row wraps to a huge number and
    // fails too.
    RequireRotation(stride - rowBytes < kAlignment && offset < kAlignment &&
                    table.smallestRange <= kLargestValue);
    SetLength(table.points, count, sizeof(Point_struct));
    SetLength(table.rows, rowCount, stride);
    Points(table.points);
    // The norms of all rows come before the first values. Zero is accepted here, while Table asks
    // for more than zero.
    for (SampleRow& row : table.rows) {
      exchange_(row.inverseNorm);
      RequireRotation(row.inverseNorm >= 0 && row.inverseNorm <= 1);
    }
    ExchangeZeros(exchange_, offset);
    for (const SampleRow& row : table.rows) {
      // Unlike Table, a save writes the real values here, followed by the padding up to the
      // stride.
      Values<int16_t>(row.values, count, -kLargestValue, kLargestValue, kPatternBadRotationData);
      ExchangeZeros(exchange_, (stride - rowBytes) & ~1u);  // whole values
    }
    ExchangeZeros(exchange_, kAlignment - 1);  // here whatever the offset
  }

  void Exchange(SampleRing& ring) {
    uint32_t offset = 0;
    uint16_t factor = 1, gap = 0;
    exchange_(ring.radius, offset, ring.sumOfSquares, ring.valueRange);
    Pointers(2);
    exchange_(ring.centre);
    Pointers(1);
    exchange_(ring.gridStep, factor, gap);
    const auto [x, y] = ring.centre;
    const int radius = ring.radius;
    // The ring must fit into the template around its centre: with radius 5 and width 21, x may run
    // from 5 to 16.
    RequireRotation(radius >= 1 && x >= radius && y >= radius && x <= width_ - radius &&
                    y <= height_ - radius && ring.sumOfSquares >= 0 && ring.valueRange >= 0 &&
                    offset < kAlignment && ring.gridStep >= 1 && ring.gridStep <= side());
    Points(ring.points);
    ExchangeZeros(exchange_, offset);
    auto table = RingTableOf(ring);
    exchange_(table);
    ExchangeZeros(exchange_, kAlignment - offset);
    // The points must also lie in the square around the centre, up to the radius on each side.
    // This needs the centre and radius checked above.
    for (const Point_struct point : ring.points)
      RequireRotation(Contains({x - radius, y - radius, x + radius + 1, y + radius + 1}, point));
  }

  PropertyExchange& exchange_;
  int width_, height_;
};

// Without a mask, a blank one is stored.
void ExchangeImages(PropertyExchange& exchange, Descriptors& parts, const PatternTemplate2& record,
                    uint32_t version) {
  if (version < kWithMask) return;
  bool hasMask = parts.recordMask != nullptr;
  SharedImage mask = parts.recordMask;
  // The images are stored ahead of the flag, so a mask is always written, and the flag tells a
  // load whether to keep it.
  if (!hasMask && !exchange.IsLoading())
    mask = std::make_shared<AutoGRImage>(OVRA_IMAGE_U8, record.width, record.height);
  ExchangeImage(exchange, mask);
  if (version >= kLearnPattern5Version) ExchangeImage(exchange, parts.recordCompanion);
  exchange(hasMask);
  if (!hasMask || !exchange.IsLoading()) return;
  // A mask is kept only if it is U8 and exactly as large as the template.
  ThrowUnless(mask && (*mask)->type == OVRA_IMAGE_U8 && (*mask)->width == record.width &&
                  (*mask)->height == record.height,
              kPatternBadHeader);
  parts.recordMask = mask;
}

void ExchangeRecord(PropertyExchange& exchange, PatternTemplate2& record, Descriptors& parts,
                    const GRImage_struct* image, uint32_t version) {
  // Copied so that a load can overwrite it and still compare it with the constant below.
  auto recordVersion = kRecordVersion;
  int32_t isShared = 0, hasPixels = 1, strideLeftAndTop[3] = {record.width};
  exchange(recordVersion, record.headerWords, record.spareWord, isShared, record.learnMode,
           hasPixels, record.width, record.height, strideLeftAndTop, record.valueRange);
  ExchangeImages(exchange, parts, record, version);
  int32_t hasShift = record.shift.has_value(), hasRotation = record.rotation.has_value();
  int32_t hasSetup = 1;
  exchange(record.reference, record.referenceIsFromCentre, hasShift, hasRotation, hasSetup);
  // Must precede the parts, whose bounds for points, windows and rings all come from this size. A
  // save passes no image, so only the record's own numbers are checked then.
  ThrowUnless(std::min(record.width, record.height) >= 8 && record.valueRange >= 0 &&
                  (!image || (image->width == record.width && image->height == record.height)),
              kPatternBadHeader);

  PartStream stream(exchange, record.width, record.height);
  // A save finds the part in place, as the flag was taken from it; a load creates it here, before
  // the stream fills it.
  if (hasShift) stream.Exchange(record.shift ? *record.shift : record.shift.emplace());
  if (hasRotation) stream.Exchange(record.rotation ? *record.rotation : record.rotation.emplace());
  if (hasSetup) exchange(record.setup);

  // These checks run after everything has been read, so damage inside a part is reported before a
  // wrong mode or version. A part may be there without being asked for by the mode, but not the
  // other way round.
  ThrowUnless(IsLearnMode(record.learnMode), kPatternBadLearnMode);
  ThrowUnless(recordVersion == kRecordVersion, kPatternTemplateTooOld);
  ThrowUnless(hasShift || !Learns(record.learnMode, kShiftBit), kPatternBadShiftData);
  RequireRotation(hasRotation || !Learns(record.learnMode, kRotationBit));
  ThrowUnless(hasSetup && IsValidLearnSetup2(record.setup), kPatternBadStoredSetup);
}

}  // namespace

Status ExchangeSampledTemplateData(PropertyExchange& exchange, Descriptors& parts,
                                   const GRImage_struct* image, uint32_t version) {
  return StatusOf([&] {
    if (!exchange.IsLoading()) {
      // The exchange takes references that can be written to, but a pass that is not loading
      // leaves the record as it is.
      auto& record = const_cast<PatternTemplate2&>(*parts.learntRecord);
      return ExchangeRecord(exchange, record, parts, nullptr, version);
    }
    ThrowUnless(image, kNotAnImage);
    const auto record = std::make_shared<PatternTemplate2>();
    ExchangeRecord(exchange, *record, parts, image, version);
    // A load needs the image, since the tables get their values from it. The record and the
    // gradients use the same 8-bit pixels.
    const EightBitView pixels(image);
    CompletePatternTemplate2(*record, pixels, TemplateGradientData(pixels));
    // Set last, so that a load that throws leaves the previous record in place.
    parts.learntRecord = record;
  });
}

}  // namespace PatternMatching
