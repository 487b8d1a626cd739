/*
 * Gives each pixel of an image the number of a class by classifying the colour histograms of
 * windows around a grid of points. The constructor does all the work in order: it finds the area,
 * makes an HSL copy with a mirrored border, classifies the grid block by block, refines the
 * boundaries if asked and clears what lies outside a shaped region. Threads have their own Window
 * and Neighbours but share the image of numbers and the flags in found_. A shaped region has these
 * flags rebuilt from the pixels, since windows may have set them for classes that no pixel has any
 * more.
 */
#include "classification/segmentation/window_classes.h"

#include <atomic>

#include "classification/sessions/image_regions.h"
#include "filters/morphology/morphology.h"
#include "filters/window/edge_filter.h"
#include "frame/parallel.h"
#include "frame/regions/roi_masks.h"
#include "operators/access/cast.h"
#include "operators/pixelwise/mask.h"
#include "ovra/filters.h"
#include "platform/services/regions/rectangles.h"

namespace Classification {
namespace {

// Of a window, in the layout and the proportions of the session's features.
using Histogram = std::array<double, kColourFeatureCount>;

// Moving this many bytes takes about as long as classifying a window among a few samples.
constexpr size_t kWindowCost = 8 * sizeof(Histogram);

// A scale of 1 keeps the bins in pixels, as grid points store them; Classify passes one that takes
// out the window's size. Luminance bins are divided by their number in either case.
KERNEL void Weigh(const ColourCounts& counts, double scale, Histogram& out) {
  for (uint32_t bin = 0; bin < kFirstLuminanceBin; ++bin) out[bin] = scale * int32_t(counts[bin]);
  for (uint32_t bin = kFirstLuminanceBin; bin < kColourFeatureCount; ++bin)
    out[bin] = scale * (double(int32_t(counts[bin])) / kLuminanceBins);
}

// The centres of blocks that cover [begin, end); those at the ends may be cut. For [0, 10)
// and blocks of 4 they are 0, 4 and 8.
std::vector<int> GridPoints(int begin, int end, int step) {
  // The remainder is split so that blocks reach both ends. For [0, 11) and blocks of 4 the rest is
  // 3, so the centres are 1, 5 and 9 and only the first block is cut; for [0, 8) they are 2 and 6
  // and none is.
  const int half = step / 2, rest = (end - begin) % step;
  std::vector<int> points;
  for (int p = begin + (rest == 0 ? half : std::max(rest - half, 0)); p < end; p += step)
    points.push_back(p);
  return points;
}

struct GridPoint {
  Histogram histogram;  // in pixels
  uint16_t number;
};

// The last two rows of the grid, whose windows pass their classes on to similar neighbours.
class Neighbours {
 public:
  // The factor brings a distance between histograms in pixels to the scale of maxDistance. Only
  // the smallest distance has to be multiplied, and no histogram needs scaling before it is
  // compared.
  Neighbours(const Session& session, const SegmentationSettings& settings, size_t columns)
      : ranges_(session.ranges),
        metric_(WindowMetric(session)),
        factor_(kFullColourBin * (kFullScore / ColourNormaliser(metric_)) /
                (double(settings.options.windowWidth) * settings.options.windowHeight)),
        maxDistance_(settings.maxDistance),
        columns_(columns),
        points_(2 * columns) {}

  // Rows take turns in two halves of the buffer. With 10 columns, row 4 uses entries 0 to 9 and
  // row 5 uses 10 to 19, then row 6 overwrites row 4.
  GridPoint& At(size_t column, size_t row) { return points_[row % 2 * columns_ + column]; }

  // The nearest of the neighbours before this point, if it is near enough.
  const GridPoint* Similar(size_t column, size_t row) {
    // This exit also matters for threads: one that starts in the middle of the grid has no row
    // above in its own buffer, and must not compare with it.
    if (maxDistance_ == 0) return nullptr;
    const GridPoint* nearest = nullptr;
    double least = INFINITY;
    const auto compare = [&](const GridPoint& other) {
      const double distance =
          DistanceOverRanges(metric_, ranges_, At(column, row).histogram, other.histogram);
      // On a tie the earlier candidate stays: the left one first, then those above from left to
      // right.
      if (distance < least) {
        least = distance;
        nearest = &other;
      }
    };
    if (column > 0) compare(At(column - 1, row));
    if (row > 0) {
      // Up to three points of the row above are compared. Of 10 columns, column 0 looks at 0 and
      // 1, column 5 at 4 to 6, and column 9 at 8 and 9.
      const size_t first = column > 0 ? column - 1 : 0, end = std::min(column + 2, columns_);
      for (size_t c = first; c < end; ++c) compare(At(c, row - 1));
    }
    // Without any neighbour the least distance is still infinite, so the test fails and the window
    // is classified by itself.
    return least * factor_ < maxDistance_ ? nearest : nullptr;
  }

 private:
  FeatureRanges ranges_;
  DistanceMetric metric_;
  double factor_, maxDistance_;
  size_t columns_;
  std::vector<GridPoint> points_;
};

}  // namespace

// For one thread.
class WindowClasses::Window {
 public:
  explicit Window(WindowClasses& owner)
      : owner_(owner),
        pixels_(PixelsOf<PixelHSL32>(owner.colours_)),
        width_(int(owner.settings_.options.windowWidth)),
        height_(int(owner.settings_.options.windowHeight)) {}

  const ColourCounts& counts() const { return counts_; }

  // A short move to the right only counts the columns that leave and enter.
  void CentreOn(int x, int y) {
    const int left = x - width_ / 2, top = y - height_ / 2;
    // Below half the width, the two strips hold fewer pixels than the whole window. With a width
    // of 32, a move by 4 counts 8 columns instead of 32, while a move by 20 starts afresh.
    if (top == top_ && left > left_ && left - left_ < width_ / 2) {
      Count(pixels_.part(left_, top, left - left_, height_), -1);
      Count(pixels_.part(left_ + width_, top, left - left_, height_), 1);
    } else {
      counts_ = {};
      Count(pixels_.part(left, top, width_, height_), 1);
    }
    left_ = left;
    top_ = top;
  }

  uint16_t Classify() {
    Weigh(counts_, kFullColourBin / (double(width_) * height_), features_);
    owner_.session_.Classify(features_, result_);
    const std::string_view name = owner_.session_.ClassName(result_.classIndex);
    // A class is accepted only if its score reaches the minimum and its name is neither empty nor
    // that of the outlier class. Everything else becomes unknown.
    const bool accepted = result_.identificationScore >= owner_.settings_.minimumScore &&
                          !name.empty() && name != owner_.session_.ClassName(kOutlierClass);
    const uint16_t number = accepted ? uint16_t(result_.classIndex + 1) : kUnknownNumber;
    // Several threads may set the same flag, hence the atomic access. Reading first avoids writing
    // again to memory that the other threads are reading.
    const std::atomic_ref found(owner_.found_[number]);
    if (!found) found = true;
    return number;
  }

 private:
  void Count(Plane<const HSL_struct> part, int change) {
    for (int y = 0; y < part.height; ++y) {
      for (const HSL_struct pixel : part.line(y)) {
        counts_[kFirstHueBin + pixel.hue] += change;
        counts_[kFirstSaturationBin + pixel.saturation] += change;
        counts_[LuminanceBin(pixel.lightness)] += change;
      }
    }
  }

  WindowClasses& owner_;
  Plane<const HSL_struct> pixels_;
  // The smallest integer matches no real top, so the first call of CentreOn counts the whole
  // window instead of moving from a position that was never counted.
  int width_, height_, left_ = 0, top_ = INT32_MIN;
  ColourCounts counts_;
  Histogram features_;
  ClassificationResult result_;
};

DistanceMetric WindowMetric(const Session& session) {
  session.CheckRanges();
  if (session.engineType() == EngineType::kSupportVectorMachine) return DistanceMetric::kL1;
  ThrowUnless(session.ranges[0].metric >= DistanceMetric::kLInfinity, kClassifierBadMetric);
  return session.ranges[0].metric;
}

WindowClasses::WindowClasses(const Session& session, const GRImage_struct* image,
                             const ROI_struct* roi, const SegmentationSettings& settings)
    : session_(session),
      settings_(settings),
      colours_(OVRA_IMAGE_HSL32),
      numbers_(OVRA_IMAGE_U16, image->width, image->height, /*border=*/1),
      area_(BoundsOf(image)),
      found_(session.classes().size() + 1) {
  const ColorSegmentationOptions_struct& options = settings.options;
  // A plain rectangle is fully described by area_, so only other shapes need the mask applied to
  // the numbers.
  const bool hasRegion = GetROIContourCount(roi) > 0, shaped = hasRegion && !PlainRectangle(roi);
  const AutoGRImage mask(OVRA_IMAGE_U8);
  if (hasRegion) {
    area_ = Intersection(area_, roi->bounds);
    ThrowIfError(ROIToMaskCore(mask, image, roi, UINT8_MAX));
  }
  ThrowIfError(CastImageImpl(image, colours_, OVRA_IMAGE_HSL32));
  // The centre may be any pixel of the image, so windows reach past its edges by up to half their
  // longer side. One 32 wide at x = 0 starts at -16, inside the border.
  ThrowIfError(
      ResizeBorder(colours_, int(std::max(options.windowWidth, options.windowHeight) / 2)));
  ThrowIfError(MirrorBorder(colours_));

  ClassifyGrid();
  if (options.refineEdges && options.windowStep > 1) {
    if (shaped) ThrowIfError(MaskImpl(numbers_, mask, numbers_));
    RefineBoundaries(hasRegion ? mask.get() : nullptr);
  }
  if (!shaped) return;
  // The flags are rebuilt before the last mask, so pixels that it clears count with the number
  // they had until then.
  FindNumbersOfPixels();
  // Refinement works on the whole bounding area and may have written numbers outside the shape
  // again, so an earlier mask does not replace this one.
  ThrowIfError(MaskImpl(numbers_, mask, numbers_));
}

void WindowClasses::ClassifyGrid() {
  const int step = int(settings_.options.windowStep);
  const std::vector<int> xs = GridPoints(area_.left, area_.right, step);
  const std::vector<int> ys = GridPoints(area_.top, area_.bottom, step);
  const Plane<uint16_t> numbers = WritablePixelsOf<PixelU16>(numbers_);
  const auto classifyRows = [&](size_t begin, size_t end) {
    Neighbours neighbours(session_, settings_, xs.size());
    Window window(*this);
    for (size_t row = begin; row < end; ++row) {
      for (size_t column = 0; column < xs.size(); ++column) {
        window.CentreOn(xs[column], ys[row]);
        GridPoint& point = neighbours.At(column, row);
        // This has to come before Similar, which reads the point's own histogram from the buffer.
        // It is stored even if the class is taken over, because later neighbours compare with it.
        Weigh(window.counts(), 1, point.histogram);
        const GridPoint* similar = neighbours.Similar(column, row);
        // A class that is taken over needs no flag, as the window it came from has set it. It can
        // travel on from point to point, each compared with its direct neighbour and not with the
        // window first classified.
        point.number = similar ? similar->number : window.Classify();
        const int x = xs[column] - step / 2, y = ys[row] - step / 2;
        // Blocks at the ends are cut to the area. With a step of 4, the centre 0 gives [-2, 2), of
        // which [0, 2) is filled.
        const auto block = PartOf(numbers, Intersection(area_, {x, y, x + step, y + step}));
        for (int i = 0; i < block.height; ++i) std::ranges::fill(block.line(i), point.number);
      }
    }
  };
  // A row that takes over classes needs the row above it.
  if (settings_.maxDistance > 0) return classifyRows(0, ys.size());
  ParallelRows(int(ys.size()), xs.size() * kWindowCost, classifyRows);
}

void WindowClasses::RefineBoundaries(const GRImage_struct* mask) {
  // Setting the lowest bit makes the side odd, so the box has a centre pixel. A step of 8 gives 5
  // and a step of 4 gives 3, while 2 gives 1, for which the dilation is left out.
  const int side = int(settings_.options.windowStep / 2) | 1;
  const AutoGRImage edges(OVRA_IMAGE_U16);
  const AutoGRImage band(OVRA_IMAGE_U8, numbers_->width, numbers_->height, side / 2);
  ThrowIfError(EdgeFilterImpl(numbers_, mask, edges, OVRA_EDGE_SOBEL));
  // Only whether an edge is zero counts. Its strength depends on the difference of two class
  // numbers, which says nothing about how unlike the classes are.
  MapPixels(
      WritablePixelsOf<PixelU8>(band), [](uint16_t edge) { return uint8_t(edge != 0); },
      PixelsOf<PixelU16>(edges));
  if (side > 1) {
    ThrowIfError(MorphologyImpl(band, band, StructuringElement::Box(side, side), MorphDilation));
  }
  // The band is complete before any number is rewritten, so new numbers do not change which pixels
  // are classified again.
  const Plane<const uint8_t> inBand = PixelsOf<PixelU8>(band);
  const Plane<uint16_t> numbers = WritablePixelsOf<PixelU16>(numbers_);
  const Rect_struct rect = RectOf(area_);
  ParallelRows(rect.height, rect.width * sizeof(Histogram), [&](int begin, int end) {
    Window window(*this);
    for (int y = area_.top + begin; y < area_.top + end; ++y) {
      for (int x = area_.left; x < area_.right; ++x) {
        if (!inBand(x, y)) continue;
        // Going along the line from left to right turns adjoining band pixels into short moves
        // that CentreOn can count by strips. A wide gap makes it count the whole window.
        window.CentreOn(x, y);
        numbers(x, y) = window.Classify();
      }
    }
  });
}

void WindowClasses::FindNumbersOfPixels() {
  // This runs after the parallel loops have ended, so plain writes to the flags are enough here.
  std::ranges::fill(found_, false);
  const auto numbers = PartOf(PixelsOf<PixelU16>(numbers_), area_);
  for (int y = 0; y < numbers.height; ++y) {
    for (const uint16_t number : numbers.line(y)) found_[number] = true;
  }
}

}  // namespace Classification
