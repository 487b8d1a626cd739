/*
 * Fills the corrected image in bands of rows, each row in blocks of up to 256 pixels. For a block,
 * the source positions come from the stored table or from MapCorrectedRow; Locate splits them into
 * whole pixels and fractions, RegionFilter drops those outside the regions, and TakeBilinear or
 * TakeNearest reads the source and puts the fill where nothing was taken. ResampleCorrected
 * chooses the pixel type, fill and blending rule for all of this.
 */
#include "calibration/correction/resample.h"

#include <cstring>

#include "calibration/data/correction_table.h"
#include "frame/parallel.h"

namespace Calibration {
namespace {

constexpr int kBlock = 256;
// How far beyond the outer pixels a source still counts as inside.
constexpr double kMargin = 0.001;

// For a piece of a row: the pixel at or before each source, and the way from there.
struct Cells {
  alignas(64) int32_t x[kBlock], y[kBlock], taken[kBlock];
  alignas(64) double fx[kBlock], fy[kBlock];
};

// A source at or beyond `last` moves to `limit`; one that is not taken gets some pixel too.
KERNEL void Locate(const PointDouble* sources, int count, PointDouble shift, PointDouble last,
                   PointDouble limit, Cells& cells) {
  LANES for (int i = 0; i < count; ++i) {
    const double px = sources[i].x - shift.x, py = sources[i].y - shift.y;
    // A single & keeps the test free of branches for the lanes. A position that is not a number
    // fails its comparisons and is not taken; with `last` at 319, both -0.0005 and 319.0005 still
    // are.
    cells.taken[i] =
        (px > -kMargin) & (py > -kMargin) & (px <= last.x + kMargin) & (py <= last.y + kMargin);
    // Brings each position into 0 to `limit`, and one that is not a number to 0, so the casts
    // below stay in range and there is a pixel to read even when the position is not taken.
    const double x = px >= last.x ? limit.x : px > 0 ? px : 0;
    const double y = py >= last.y ? limit.y : py > 0 ? py : 0;
    cells.x[i] = int32_t(x);
    cells.y[i] = int32_t(y);
    cells.fx[i] = x - int32_t(x);
    cells.fy[i] = y - int32_t(y);
  }
}

class RegionFilter {
 public:
  RegionFilter(const CalibrationData& data, const Resampling& resampling)
      : roi_(resampling.roi),
        shift_(resampling.shift),
        either_(data.options.correctionRegion == OVRA_REGION_EITHER) {
    const uint32_t mode = data.options.correctionRegion;
    if (mode != OVRA_REGION_IMAGE && mode != OVRA_REGION_USER)
      calibration_ = data.calibrationRegion;
    if (mode != OVRA_REGION_IMAGE && mode != OVRA_REGION_CALIBRATION) user_ = data.userRegion;
  }

  void Apply(Cells& cells, int count) const {
    if (!roi_ && !calibration_ && !user_) return;
    for (int i = 0; i < count; ++i) {
      // Regions lie in pixels of the calibrated image, so the shift that Locate took off is put
      // back. The test uses the pixel at or before the source, not the exact position.
      const PointDouble p = PixelCentre({cells.x[i], cells.y[i]}) + shift_;
      const int hits = IsIn(calibration_, p) + IsIn(user_, p);
      cells.taken[i] &= hits >= (either_ ? 1 : 2) && IsIn(roi_, p);
    }
  }

 private:
  Region roi_, calibration_, user_;
  PointDouble shift_;
  bool either_;
};

// Each of the three blends that make a pixel loses its fraction at once.
struct IntegerBlend {
  // The early loss can show: 0 and 1 above 1 and 2, with both fractions 0.5, give 0 and 1, and
  // then 0, where the exact mean is 1.
  static KERNEL_INLINE int32_t Between(int32_t a, int32_t b, double f) {
    return int32_t(b * f + a * (1 - f));
  }
};

struct FloatBlend {
  static KERNEL_INLINE float Between(float a, float b, double f) {
    return float(b * f + a * (1 - f));
  }
};

// The shorter way round between two bytes; the result may leave their range.
struct HueBlend {
  static KERNEL_INLINE int32_t Between(int32_t a, int32_t b, double f) {
    // From 250 to 4 the difference of -246 becomes 10: halfway gives 255, and 0.9 of the way 259,
    // which ColourSample masks to 3.
    const int32_t way = b - a;
    return int32_t((way >= 128 ? way - 256 : way < -127 ? way + 256 : way) * f + a);
  }
};

template <class Rule>
struct GreySample {
  template <class T>
  static KERNEL_INLINE T Of(T a, T b, T c, T d, double fx, double fy) {
    return T(Rule::Between(Rule::Between(a, b, fx), Rule::Between(c, d, fx), fy));
  }
};

template <class ThirdByteRule>
struct ColourSample {
  static KERNEL_INLINE uint32_t Of(uint32_t a, uint32_t b, uint32_t c, uint32_t d, double fx,
                                   double fy) {
    const auto channel = [&]<class Rule>(Rule, int shift) {
      const auto byte = [=](uint32_t pixel) { return int32_t(pixel >> shift & 0xFF); };
      return uint32_t(GreySample<Rule>::Of(byte(a), byte(b), byte(c), byte(d), fx, fy) & 0xFF)
             << shift;
    };
    return channel(IntegerBlend{}, 0) | channel(IntegerBlend{}, 8) | channel(ThirdByteRule{}, 16) |
           channel(IntegerBlend{}, 24);
  }
};

// Fetching is done one by one, so that blending can be done many at a time.
template <class T, class Sample>
KERNEL __attribute__((flatten)) void TakeBilinear(Plane<const T> source, const Cells& cells,
                                                  int count, T fill, T* out) {
  alignas(64) T upper[2 * kBlock], lower[2 * kBlock];
  for (int i = 0; i < count; ++i) {
    // Two pixels are copied from this row and two from the next, without asking whether the cell
    // is taken. Locate must therefore leave x and y at least one short of the last column and row.
    const T* first = &source(cells.x[i], cells.y[i]);
    std::memcpy(&upper[2 * i], first, 2 * sizeof(T));
    std::memcpy(&lower[2 * i], first + source.step, 2 * sizeof(T));
  }
  LANES for (int i = 0; i < count; ++i) {
    out[i] = Sample::Of(upper[2 * i], upper[2 * i + 1], lower[2 * i], lower[2 * i + 1], cells.fx[i],
                        cells.fy[i]);
  }
  LANES for (int i = 0; i < count; ++i) {
    const T sample = out[i];
    out[i] = cells.taken[i] ? sample : fill;
  }
}

template <class T>
void TakeNearest(Plane<const T> source, const Cells& cells, int count, T fill, T* out) {
  for (int i = 0; i < count; ++i) {
    // At the last column or row the fraction is 0, as `limit` equals `last` without blending, so
    // rounding up cannot leave the image.
    const T nearest = source(cells.x[i] + (cells.fx[i] >= 0.5), cells.y[i] + (cells.fy[i] >= 0.5));
    out[i] = cells.taken[i] ? nearest : fill;
  }
}

template <class T, class Sample>
void Resample(const CalibrationData& data, const Resampling& resampling, T fill,
              const GRImage_struct* source, GRImage_struct* destination) {
  const Plane<const T> in = PixelsOf<PixelBits<T>>(source);
  const Plane<T> out = WritablePixelsOf<PixelBits<T>>(destination);
  // A single column or row has no neighbour to blend with, so such images use the nearest pixel.
  const bool bilinear = resampling.bilinear && in.width > 1 && in.height > 1;
  // For 320 columns `last` is 319 and the limit for blending 318.999, which gives cell 318 with
  // neighbour 319.
  const PointDouble last = PixelCentre({in.width - 1, in.height - 1});
  // A blend also reads the next column and row.
  const PointDouble limit = bilinear ? last - PointDouble{kMargin, kMargin} : last;
  const RegionFilter regions(data, resampling);
  const Points* table = data.table.sources.get();

  ParallelRows(out.height, out.width * 2 * sizeof(PointDouble), [&](int begin, int end) {
    alignas(64) PointDouble mapped[kBlock];
    Cells cells;
    for (int y = begin; y < end; ++y) {
      for (int x = 0; x < out.width; x += kBlock) {
        const int count = std::min(kBlock, out.width - x);
        const Point_struct first = {resampling.corner.x + x, resampling.corner.y + y};
        if (!table) MapCorrectedRow(data, first, {mapped, size_t(count)});
        // Indexed by the table's own columns, as the target may be a narrower window. The cast to
        // size_t comes first so that the product is not computed in int.
        Locate(table ? &(*table)[size_t(first.y) * data.table.columns + first.x] : mapped, count,
               resampling.shift, last, limit, cells);
        regions.Apply(cells, count);
        if (bilinear) {
          TakeBilinear<T, Sample>(in, cells, count, fill, &out(x, y));
        } else {
          TakeNearest(in, cells, count, fill, &out(x, y));
        }
      }
    }
  });
}

}  // namespace

void ResampleCorrected(const CalibrationData& data, const Resampling& resampling,
                       const GRImage_struct* source, GRImage_struct* destination) {
  const auto run = [&]<class T, class Sample>(T fill, Sample) {
    Resample<T, Sample>(data, resampling, fill, source, destination);
  };
  if (source->type == OVRA_IMAGE_RGB32)
    return run(resampling.colourFill, ColourSample<IntegerBlend>{});
  if (source->type == OVRA_IMAGE_HSL32) return run(resampling.colourFill, ColourSample<HueBlend>{});
  if (source->type == OVRA_IMAGE_FLOAT) return run(resampling.greyFill, GreySample<FloatBlend>{});
  ForIntegerType(source->type, [&]<class P>(P) {
    // The fill goes through a 32-bit integer and wraps into the pixel type: 300 ends as 44 in a
    // byte, as the tests expect.
    run(ValueOf<P>(Wrapped<int32_t>(resampling.greyFill)), GreySample<IntegerBlend>{});
  });
}

}  // namespace Calibration
