/*
 * Gives the points of a learnt or loaded template their values, read from the template's 8-bit
 * pixels. CompletePatternTemplate2 sets up one TableFiller on the image and the record's centre,
 * runs it over the shift and rotation parts that exist, and then has the derivatives of each
 * part's features filled from the gradients. The points and the lengths of the row and point lists
 * must be set beforehand, since the lengths decide the angle steps. A 16-bit image has to go
 * through EightBitView first, because the pixels are read as U8.
 */
#include "patternmatching/samples/second/store/sample_tables.h"

#include "geometry/sampling/lerp.h"
#include "geometry/turns.h"
#include "operators/access/eight_bits.h"
#include "patternmatching/samples/halton.h"
#include "platform/kernels/vector_sums.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/raster.h"

namespace PatternMatching {
namespace {

constexpr double kCoarseTurn = 6.2831853071784;  // radians; values depend on these decimals

// The slot of each angle: the sequence's, or the nearest free one.
std::vector<int> ShuffledSlots(int count) {
  std::vector<int> slots;
  std::vector<bool> taken(count);
  for (int i = 0; i < count; ++i) {
    const int wanted = int(ShiftedHalton<2>(i) * float(count - 1));
    int slot = wanted;
    // Tries 1 below, 1 above, 2 below, 2 above and so on: k = 2, 3, 4, 5 give -1, 1, -2, 2. Past
    // an end the clamp only repeats the end slot. The search ends because at most i of the count
    // slots are taken at this point.
    for (int k = 2; taken[slot]; ++k) slot = Limited(wanted + (k % 2 ? k : -k) / 2, 0, count - 1);
    taken[slot] = true;
    slots.push_back(slot);
  }
  return slots;
}

std::vector<float> DistancesBetween(std::span<const SampleRow> rows) {
  const size_t count = rows.size();
  std::vector<float> distances(count * count);
  for (size_t a = 0; a < count; ++a) {
    for (size_t b = 0; b <= a; ++b) {
      const auto dot = float(DotProductI16To64(rows[a].values, rows[b].values));
      const auto set = [&](size_t from, size_t to) {
        // Rounding can carry the correlation of equal rows slightly above 1, so the clamp keeps
        // the distance from turning negative.
        distances[from * count + to] =
            Limited(1 - dot * rows[from].inverseNorm * rows[to].inverseNorm, 0.f, 2.f);
      };
      set(a, b);
      set(b, a);
    }
  }
  return distances;
}

SampleRow Centred(std::span<const uint16_t> greys, float angle = 0) {
  SampleRow row{std::vector<int16_t>(greys.size()), 1, angle};
  row.inverseNorm = float(CenterSamplesU16(greys, row.values));
  return row;
}

class TableFiller {
 public:
  TableFiller(GreyPlane pixels, PointDouble centre) : pixels_(pixels), centre_(centre) {}

  void Fill(ShiftTemplateData2& part) const {
    for (SampleTable* table : {&part.allSamples, &part.stableSamples, &part.finalSamples})
      Fill(*table);
  }

  void Fill(RotationTemplateData2& part) const {
    FillCoarseAngles(part.level1);
    if (part.level2) FillCoarseAngles(*part.level2);
    FillFineAngles(part.angles);
    // Needs the rows that FillFineAngles has just written, with their norms.
    part.distances = DistancesBetween(part.angles.rows);
    FillTurned(part.fine, centre_, /*staysInside=*/true);
    if (!part.level3) return;
    const auto [x, y] = part.level3->ring.centre;
    SampleRingValues(part.level3->ring, pixels_);
    for (RotatedSampleTables* tables : {&part.level3->coarse, &part.level3->fine})
      FillTurned(*tables, {double(x), double(y)}, /*staysInside=*/false);
  }

 private:
  void Fill(SampleTable& table) const { table.row = Centred(GreyValuesAt(pixels_, table.points)); }

  PointDouble Inside(PointDouble p) const {
    return {Limited(p.x, 0.0, pixels_.width - 1.0), Limited(p.y, 0.0, pixels_.height - 1.0)};
  }

  // Of the template turned by so much.
  std::vector<uint16_t> GreysAt(const SamplePoints& points, double radians) const {
    // The turned template shows at a point what the unturned one has at that point turned back,
    // hence the minus sign.
    const CounterClockwiseTurn back(-radians);
    std::vector<uint16_t> greys(points.size());
    std::ranges::transform(points, greys.begin(), [&](Point_struct point) {
      // Corners turn out of the image and take the border's value: in a 21 by 21 template, a
      // corner turned by 45 degrees lands about 4 pixels outside.
      const auto [x, y] = Inside(back.About(centre_, PixelCentre(point)));
      return uint16_t(BilinearSampleU8(x, y, pixels_.first, pixels_.step));
    });
    return greys;
  }

  void FillCoarseAngles(MultiAngleSampleTable& table) const {
    const auto count = int(table.rows.size());
    // The largest range that 8-bit greys can have, so the rows can only lower it.
    table.smallestRange = 255;
    for (int i = 0; i < count; ++i) {
      const std::vector<uint16_t> greys = GreysAt(table.points, i * (kCoarseTurn / count));
      table.smallestRange = std::min(table.smallestRange, int32_t(RangeOfU16(greys)));
      table.rows[i] = Centred(greys, float(i * table.angleStep()));
    }
  }

  void FillFineAngles(MultiAngleSampleTable& table) const {
    int degrees = 0;
    // The angles go up in steps while their rows land in shuffled slots, so a row's angle has to
    // be read from the row and not from its index. Each slot occurs once, so every row is filled.
    for (const int slot : ShuffledSlots(int(table.rows.size()))) {
      table.rows[slot] =
          Centred(GreysAt(table.points, degrees * kDecimalRadiansPerDegree), float(degrees));
      degrees += table.angleStep();
    }
  }

  void FillTurned(RotatedSampleTables& tables, PointDouble pivot, bool staysInside) const {
    Fill(tables.unturned);
    int degrees = 0;
    for (SamplePoints& points : tables.turned) {
      const CounterClockwiseTurn turn(degrees * kDecimalRadiansPerDegree);
      // Starts from the unturned points for each angle, so that rounding to pixels does not add
      // up. Lists that a load has read are replaced here.
      points = tables.unturned.points;
      for (Point_struct& point : points) {
        const PointDouble turned = turn.About(pivot, PixelCentre(point));
        point = NearestPixel(staysInside ? Inside(turned) : turned);
      }
      degrees += tables.angleStep();
    }
  }

  GreyPlane pixels_;
  PointDouble centre_;
};

}  // namespace

EightBitView::EightBitView(const GRImage_struct* image) : image_(image) {
  ThrowUnless(IsInteger(image->type), kTypesDiffer);
  // A U8 image is only pointed to, so it must outlive the view.
  if (image->type == OVRA_IMAGE_U8) return;
  ThrowIfError(ConvertTo8BitByRange(image, copy_.emplace(OVRA_IMAGE_U8)));
  image_ = *copy_;
}

void CompletePatternTemplate2(PatternTemplate2& record, const GRImage_struct* image,
                              const TemplateGradientData& gradients) {
  // The centre comes from the record's size and the clamping from the image's, so the two sizes
  // have to agree.
  const TableFiller filler(PixelsOf<PixelU8>(image), record.centre());
  if (record.shift) {
    filler.Fill(*record.shift);
    FillSampleSetDerivatives(record.shift->features, gradients, image, /*withRotation=*/false);
  }
  if (record.rotation) {
    filler.Fill(*record.rotation);
    FillSampleSetDerivatives(record.rotation->features, gradients, image, /*withRotation=*/true);
  }
}

}  // namespace PatternMatching
