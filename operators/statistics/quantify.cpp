/*
 * Gathers count, sums and extremes for each label of an image and turns them into reports. Measure
 * picks the pixel and label types and collects Moments, Quantify makes reports of them, and
 * CalibrateAreas then replaces the pixel areas where a calibration applies. With labels the global
 * numbers are merged from the regions, so background pixels never enter them; without labels they
 * come from the whole image and there are no regions. Integer images are summed in parallel as
 * long as the sums stay exact, so that results do not depend on how the rows were shared out.
 */
#include "operators/statistics/quantify.h"

#include <mutex>
#include <vector>

#include "frame/parallel.h"
#include "geometry/points.h"
#include "operators/pixelwise/pixel_rows.h"
#include "operators/statistics/moments.h"
#include "operators/statistics/region_areas.h"
#include "platform/kernels/runs.h"

namespace {

// Pixel after pixel.
constexpr auto kAddInOrder = []<class T>(std::span<const T> run, Moments& region) {
  Moments sums = region;  // a copy can stay in registers
  for (const T pixel : run) sums.Add(pixel);
  region = sums;
};

// For integers, whose sums are vector work.
constexpr auto kAddAtOnce = []<class T>(std::span<const T> run, Moments& region) {
  if (run.size() < 16) return kAddInOrder(run, region);
  int64_t sum = 0, squares = 0;
  T low = run[0], high = run[0];
  for (const T pixel : run) {
    sum += pixel;
    // Unsigned, because 65535 * 65535 = 4294836225 overflows int but fits 32 bits unsigned.
    // Negative pixels come out right too, as the product wraps: -3 gives 9.
    squares += uint32_t(pixel) * uint32_t(pixel);
    low = std::min(low, pixel);
    high = std::max(high, pixel);
  }
  region.Add({std::ssize(run), double(sum), double(squares), float(low), float(high)});
};

// Walks each row in runs of equal labels and hands each run to `addRun` whole. The list grows to
// the largest label met, so labels that do not occur keep a count of 0. For the labels 0 0 3 3 1
// the list grows to 3, regions[2] gets two pixels, regions[0] one and regions[1] none.
template <class T, class Label, class AddRun>
std::vector<Moments> SumRuns(Plane<const T> pixels, Plane<const Label> labels, AddRun addRun) {
  std::vector<Moments> regions;
  for (int y = 0; y < pixels.height; ++y) {
    for (int x = 0, end; x < pixels.width; x = end) {
      const Label label = labels(x, y);
      end = EndOfRun(labels.line(y), x, label);
      if (label == 0) continue;
      if (label > regions.size()) regions.resize(label);
      addRun(pixels.line(y).subspan(x, end - x), regions[label - 1]);
    }
  }
  return regions;
}

// Sums may be taken in any order, and so on all cores, only as long as none of them is rounded.
template <class T, class Label>
std::vector<Moments> MomentsByLabel(Plane<const T> pixels, Plane<const Label> labels) {
  if constexpr (std::is_integral_v<T>) {
    std::vector<Moments> regions;
    std::mutex mutex;
    ParallelRows(pixels.height, size_t{8} * pixels.width, [&](int begin, int end) {
      const auto band = SumRuns(pixels.rows(begin, end), labels.rows(begin, end), kAddAtOnce);
      // Bands finish in any order. Each has its own list, as long as its own largest label, so the
      // common one may have to grow before merging.
      const std::lock_guard lock(mutex);
      if (band.size() > regions.size()) regions.resize(band.size());
      for (size_t k = 0; k < band.size(); ++k) regions[k].Add(band[k]);
    });
    // Below 2^53 a double holds each integer exactly. Testing the squares is enough, since no
    // integer exceeds its square in magnitude. At 65535 a region reaches the limit after about 2.1
    // million pixels; then everything is summed again in reading order, as float images always
    // are.
    const auto isExact = [](const Moments& region) { return region.squares < 0x1p53; };
    if (std::ranges::all_of(regions, isExact)) return regions;
  }
  return SumRuns(pixels, labels, kAddInOrder);
}

struct Measured {
  Moments global;
  std::vector<Moments> regions;
};

// Throws when the label type is not supported or the pixels are too many for the reports' int32_t
// count.
Measured Measure(const GRImage_struct* image, const GRImage_struct* labels) {
  Measured measured;
  ForGreyType(image->type, [&]<class P>(P) {
    const PixelOperationRecord record = RecordUnderMask(image, labels);
    const auto pixels = FirstOf<ValueOf<P>>(record);
    if (!labels) {
      measured.global = MomentsOf(pixels);
    } else if (labels->type == OVRA_IMAGE_U8) {
      measured.regions = MomentsByLabel(pixels, SecondOf<uint8_t>(record));
    } else {
      ThrowUnless(IsOneOf<PixelI16, PixelU16>(labels->type), kTypeNotSupported);
      // I16 labels are read as unsigned, so a label of -1 is 65535 and makes the list that long.
      measured.regions = MomentsByLabel(pixels, SecondOf<uint16_t>(record));
    }
  });
  for (const Moments& region : measured.regions) measured.global.Add(region);
  // ReportOf narrows the counts to int32_t. No region has more pixels than all together, so this
  // one test covers them too.
  ThrowUnless(measured.global.count <= INT32_MAX, kSignedCountTooLarge);
  return measured;
}

// The area is in pixels.
QuantifyReport ReportOf(const Moments& moments, const GRImage_struct* image) {
  const bool any = moments.count > 0;
  // Multiplied as double, since width times height may overflow int. The percentage is of the
  // whole image and not of the labelled part.
  const double imagePixels = double(image->width) * image->height;
  return {.mean = float(moments.Mean()),
          .stdDev = float(moments.Deviation()),
          .min = any ? moments.minimum : 0,
          .max = any ? moments.maximum : 0,
          .area = float(moments.count),
          .numPixels = int32_t(moments.count),
          .percent = any ? float(100 * double(moments.count) / imagePixels) : 0};
}

// `finish` makes a Report of a QuantifyReport.
template <class Report, class Finish>
void Quantify(const GRImage_struct* image, const GRImage_struct* labels, Report& global,
              TypedArray1D<Report>& regions, Finish finish) {
  // Measured before anything is written, so that a refused type leaves the caller's reports as
  // they were.
  const Measured measured = Measure(image, labels);
  global = finish(ReportOf(measured.global, image));
  regions.Resize(measured.regions.size());
  std::ranges::transform(measured.regions, regions.begin(), [&](const Moments& region) {
    // A label without pixels gets an all-zero report, because ReportOf would give it a mean of
    // NaN.
    return finish(region.count > 0 ? ReportOf(region, image) : QuantifyReport{});
  });
}

// Half the cross product of the diagonals is the area of the transformed pixel. For a pixel of 2
// by 3 the diagonals are (2, 3) and (-2, 3), which gives 12 / 2 = 6. The sign depends on the
// orientation, hence the absolute value. One pixel stands for all only when the calibration is
// linear.
double PixelAreaOf(const ImageCalibrationView& view) {
  PointDouble corners[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
  for (PointDouble& corner : corners)
    TransformPointByCalibration(corner, view, Towards::kRealWorld, WorldUnits::kReal);
  const auto& [a, b, c, d] = corners;
  return std::abs(Cross(c - a, d - b)) / 2;
}

void CalibrateAreas(const GRImage_struct* image, const GRImage_struct* labels,
                    const ImageCalibrationView& view, QuantifyReport2& global,
                    std::span<QuantifyReport2> regions) {
  if (view.IsLinear()) {
    const double pixelArea = PixelAreaOf(view);
    global.area = float(global.numPixels * pixelArea);
    for (QuantifyReport2& region : regions) region.area = float(region.numPixels * pixelArea);
  } else if (labels) {
    ThrowIfError(QuantifyRegionAreasCalibrated(image, labels, view, regions));
    // Until here the area held a pixel count, which must not be added to real-world areas.
    global.area = 0;
    for (const QuantifyReport2& region : regions) {
      global.area += region.area;
      global.calibrationValid &= region.calibrationValid;
    }
  } else {
    // Without labels the whole image is label 1, so the global report is passed as the only
    // region.
    ThrowIfError(QuantifyRegionAreasCalibrated(image, labels, view, {&global, 1}));
  }
}

}  // namespace

Status QuantifyRegionsImpl(const GRImage_struct* image, const GRImage_struct* labels,
                           QuantifyReport& global, TypedArray1D<QuantifyReport>& regions) {
  return StatusOf([&] {
    Quantify(image, labels, global, regions, [&](QuantifyReport report) {
      // For example, 10 pixels with steps of 0.5 and 0.5 have an area of 2.5.
      if (image->unit != 0) report.area = report.area * image->xStep * image->yStep;
      return report;
    });
  });
}

Status Quantify2Impl(const GRImage_struct* image, const GRImage_struct* labels,
                     QuantifyReport2& global, TypedArray1D<QuantifyReport2>& regions) {
  return StatusOf(
      [&] { return Quantify2Impl(image, labels, ImageCalibrationView(image), global, regions); });
}

Status Quantify2Impl(const GRImage_struct* image, const GRImage_struct* labels,
                     const ImageCalibrationView& view, QuantifyReport2& global,
                     TypedArray1D<QuantifyReport2>& regions) {
  return StatusOf([&] {
    Quantify(image, labels, global, regions, [](const QuantifyReport& report) {
      // Areas start as valid; the calibration step can only clear the flag.
      return QuantifyReport2{report, 1};
    });
    // These exceptions apply to the global report only. An image without pixels would otherwise
    // report 0 percent and a mean of NaN.
    if (!labels) global.percent = 100;
    if (!labels && global.numPixels == 0) global.mean = global.stdDev = 0;
    if (labels && regions.empty()) global.min = global.max = NAN;
    if (view.IsCalibrated()) CalibrateAreas(image, labels, view, global, regions);
  });
}
